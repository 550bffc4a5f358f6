#include "http/platform/WorkerLink.h"

#include <new>
#include <utility>

#include "http/platform/PlatformHttpErrors.h"
#include "runtime/Errors.h"

// A task that has begun is waited for even after a stop: it refers to the worker's stack.
int WorkerLink::Ask(const Task& task) {
    std::unique_lock lock(mutex_);
    result_ = kPlatformCancelled;
    if (!isStopped_) {
        task_ = &task;
        callersBell.Ring();
        changed_.wait(lock, [&] { return task_ == nullptr && !isRunning_; });
    }
    return isStopped_ ? kPlatformCancelled : result_;
}

void WorkerLink::SayEnded() {
    const std::lock_guard lock(mutex_);
    hasEnded_ = true;
    callersBell.Ring();
}

void WorkerLink::RunTask() {
    std::unique_lock lock(mutex_);
    const Task* task = std::exchange(task_, nullptr);
    if (task == nullptr) {
        return;
    }
    isRunning_ = true;
    lock.unlock();
    int result = kOutOfMemory.code;
    try {
        result = (*task)();
    } catch (const std::bad_alloc&) {
        // The worker must get its answer, and the result says what has happened.
    }
    lock.lock();
    result_ = result;
    isRunning_ = false;
    changed_.notify_one();
}

void WorkerLink::Stop() {
    const std::lock_guard lock(mutex_);
    isStopped_ = true;
    task_ = nullptr;
    changed_.notify_one();
    workersBell.Ring();
}

bool WorkerLink::IsStopped() {
    const std::lock_guard lock(mutex_);
    return isStopped_;
}

bool WorkerLink::HasEnded() {
    const std::lock_guard lock(mutex_);
    return hasEnded_;
}
