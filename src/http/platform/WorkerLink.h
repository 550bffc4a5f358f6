// All that the worker's thread and the caller's share. The worker asks the caller's thread to do
// something, and waits for the answer; the caller can tell it to stop.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "platform/network/Doorbell.h"

class WorkerLink {
public:
    using Task = std::function<int()>;

    platform::Doorbell callersBell;  // there is a task, or the worker has ended
    platform::Doorbell workersBell;  // it is to stop

    // --- The worker. ---
    // The task's result; 12017 without running it once the worker is to stop.
    int Ask(const Task& task);
    void SayEnded();

    // --- The caller. ---
    void RunTask();
    void Stop();
    bool IsStopped();
    bool HasEnded();

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    const Task* task_ = nullptr;  // until the caller takes it
    bool isRunning_ = false;
    int result_ = 0;
    bool isStopped_ = false;
    bool hasEnded_ = false;
};
