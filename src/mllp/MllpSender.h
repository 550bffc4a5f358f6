// Puts frames and acknowledgements on one connection, whole and in order. It sends from the
// caller's bytes and keeps only what the socket does not take; it never waits and raises no event.
#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <string_view>

#include "mllp/MllpSettings.h"
#include "net/tcp/TcpSocket.h"
#include "runtime/io/File.h"

// What is still to go of one frame.
class MllpFrame {
public:
    // The content is borrowed until KeepContent.
    MllpFrame(const MllpSettings::Values& settings, std::string_view content);
    MllpFrame(const MllpFrame&) = delete;
    MllpFrame& operator=(const MllpFrame&) = delete;

    // Of the file layer.
    struct FileFault {
        int code = 0;
        std::string file;  // with the cause
    };

    // Makes the file the content, and reads its first block.
    [[nodiscard]] int OpenFile(std::string_view name, std::uint32_t codePage);
    [[nodiscard]] int KeepContent();

    // What is known of the content, before anything is sent.
    std::string_view Start() const { return body_; }
    bool IsFile() const { return isFile_; }
    bool IsStarted() const { return head_.empty(); }
    bool IsSent() const { return tail_.empty(); }
    const FileFault& Failure() const { return failure_; }

private:
    friend class MllpSender;

    int Check(int code);
    int ReadBlock();
    int FillBlock();
    void Consume(std::size_t count);

    char marks_[3];
    std::string_view head_{marks_, 1};
    std::string_view body_;
    std::string_view tail_{marks_ + 1, 2};
    ByteString kept_;
    File file_;                 // open until its end is read
    std::int64_t missing_ = 0;  // what it had more at the start, and must still bring
    std::string fileName_;
    FileFault failure_;
    bool isFile_ = false;
    bool isAcknowledgement_ = false;
};

class MllpSender {
public:
    // What has stopped the sending. The rest of the queue is dropped.
    struct Fault {
        int code = 0;  // of the socket, which has its text, or of the file
        MllpFrame::FileFault ofFile{};
        bool lostMessage = false;  // else only acknowledgements
        bool lostFile = false;
    };

    explicit MllpSender(TcpSocket& socket) : socket_(socket) {}

    [[nodiscard]] Fault Send(const std::shared_ptr<MllpFrame>& frame);
    [[nodiscard]] Fault SendAcknowledgement(const MllpSettings::Values& settings, bool positive);
    // When the socket has room again.
    [[nodiscard]] Fault Flush();

    // Takes a message back of which no byte has gone.
    void Withdraw(const std::shared_ptr<MllpFrame>& frame) { queue_.remove(frame); }
    void Clear();

    bool IsIdle() const { return queue_.empty(); }
    bool HasUnsentMessage() const { return queue_.size() > acknowledgements_; }
    bool HasUnsentFile() const;
    std::size_t UnsentAcknowledgements() const { return acknowledgements_; }

private:
    Fault SendQueued();
    Fault Fail(int code, const MllpFrame::FileFault& ofFile = {});

    TcpSocket& socket_;
    std::list<std::shared_ptr<MllpFrame>> queue_;
    std::size_t acknowledgements_ = 0;
    bool flushing_ = false;  // under TLS a send may raise events
};
