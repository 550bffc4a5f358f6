// Transfers from the server: socket, inflater, and then a file, a stream, events or lines.
#pragma once

#include <functional>
#include <optional>

#include "ftp/FtpTransfer.h"
#include "ftp/LineSplitter.h"
#include "runtime/io/DownloadFile.h"

class FtpIncomingTransfer : public FtpTransfer {
public:
    bool HasWork() const final { return GoesOn() && data_.IsDrainedAfterTls(); }
    void Work() final { data_.DoClose(0); }

protected:
    FtpIncomingTransfer(const Session& session, bool restarts)
        : FtpTransfer(session, Direction::Download, restarts) {}

    // The content, in pieces that are not empty.
    virtual void Take(std::string_view bytes) = 0;
    bool HasReceived() const { return hasReceived_; }

private:
    void Receive(std::string_view bytes) final;
    void CheckEnd() final;

    bool hasReceived_ = false;
};

class FtpDownload final : public FtpIncomingTransfer {
public:
    // Without an expected size, PercentDone is 0. Sizes bind only where the type is binary.
    FtpDownload(const Session& session, std::optional<std::int64_t> expectedSize, bool isBinary)
        : FtpIncomingTransfer(session, true),
          expectedSize_(expectedSize),
          isBinary_(isBinary),
          count_(Offset()) {}

    // The file with this name in UTF-8; for an empty one the download stream, if there is one. A
    // failure is the LocalFailure.
    void Open(std::string_view fileName);
    void CheckSize(std::string_view announcement) override;

private:
    enum class Target : std::uint8_t { Events, File, Stream };

    void Take(std::string_view bytes) override;
    void CloseLocal(bool isWhole) override;
    int Store(std::string_view bytes);

    const std::optional<std::int64_t> expectedSize_;
    const bool isBinary_;
    std::int64_t count_;
    Target target_ = Target::Events;
    DownloadFile file_;
};

class FtpListingTransfer final : public FtpIncomingTransfer {
public:
    FtpListingTransfer(const Session& session, std::function<void(std::string_view)> onLine)
        : FtpIncomingTransfer(session, false), onLine_(std::move(onLine)) {}

    bool MayDoWithoutData() const override { return !HasReceived() && !data_.HasUnreadInput(); }

private:
    void Take(std::string_view bytes) override;
    void CloseLocal(bool isWhole) override;
    bool Fits(std::string_view line);

    const std::function<void(std::string_view)> onLine_;
    LineSplitter lines_;
};
