// A transfer to the server: a file or a stream, the deflater, the socket. Nothing is read before
// the server has taken the command, and what the socket does not take is kept, so a source need not
// seek.
#pragma once

#include <memory>

#include "ftp/FtpTransfer.h"
#include "runtime/io/StreamAdapter.h"

class FtpUpload final : public FtpTransfer {
public:
    explicit FtpUpload(const Session& session);

    // The file with this name in UTF-8; for an empty one the upload stream. A failure is the
    // LocalFailure.
    void Open(std::string_view fileName);

    bool HasWork() const override;
    std::uint64_t WakeAt() const override { return nextLook_ == 0 ? kNever : nextLook_; }
    void Work() override;

private:
    enum class Phase : std::uint8_t { Content, Rest, Closing };

    void CheckEnd() override;
    void CloseLocal(bool isWhole) override;
    bool IsFile() const { return !fileName_.empty(); }
    StreamAdapter Source();
    void ReadBlock();
    void FailReading();
    void OnSourceDry();
    void SendPending();
    void Close();
    void ReportUpTo(std::int64_t count, bool restToo);

    const bool isRealTime_;
    const int eventBlockSize_;
    std::unique_ptr<char[]> block_;
    File file_;
    std::string fileName_;  // empty for a stream
    Phase phase_ = Phase::Content;
    std::string_view pending_;  // in the block, or in the deflater
    std::int64_t size_ = 0;     // not above 0: unknown
    std::int64_t read_;
    std::int64_t reported_;
    // While a real-time upload waits for its file to grow; 0 otherwise.
    std::uint64_t nextLook_ = 0;
    std::uint64_t lastGrowth_ = 0;
};
