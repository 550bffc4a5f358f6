// One action on the platform path, as the caller's thread sees it. A second client does the work on
// a thread of its own; events, stored replies and calls of host streams all happen here.
#pragma once

#include <thread>

#include "http/platform/WorkerClient.h"
#include "http/reply/ReplyOutput.h"

class PlatformHttpWorker final : private WorkerHost {
public:
    // The value of the message with which the worker asks for the caller's thread.
    static constexpr std::intptr_t kMessage = 1147;

    explicit PlatformHttpWorker(HttpClient& client) : client_(client) {}
    ~PlatformHttpWorker();

    // Returns when the thread has been joined.
    [[nodiscard]] int RunRequest();
    void HandleMessage();
    // Only tells the worker to stop: it may be waiting for the handler that calls this.
    void CloseHandles() { link_.Stop(); }

private:
    int CopySettings();
    int TakeProxyAccount();
    int CopySocketSettings();
    void ThreadMain();
    int WaitForWorker();
    int FinishReply();
    int Check();
    int SetWinInetErrorText(int code);

    int OnStatus(const char* text) override;
    int OnHead(const HttpResponse& response) override;
    int OnBody(std::string_view bytes) override;
    int ReadBody(std::span<char> buffer, std::size_t& count) override;
    int RewindBody() override;
    std::uint64_t Deadline() const override { return client_.Clock().deadline; }
    int TakeHeaders(std::string_view lines);
    int Write(std::string_view bytes);

    HttpClient& client_;
    WorkerJob job_;
    WorkerLink link_;
    std::thread thread_;
    std::string_view unreadBody_;
    ReplyOutput output_;
};
