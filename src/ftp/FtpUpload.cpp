/*
 * Sends a file or stream in blocks, compressed if the codec is in use. Each Work reads a block
 * once the last one is out, sends what the socket takes, and closes the connection when the source
 * is used up. The phase goes from Content through Rest to Closing, and pending_ holds the bytes
 * still to send. A real-time upload stays in Content while its source may still grow.
 */
#include "ftp/FtpUpload.h"

#include "platform/system.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kReadFailed{144, "Error reading from local file."};
constexpr Failure kCannotOpen{145, "Can't open LocalFile for reading."};
constexpr char kCannotCompress[] = "The data could not be compressed for MODE Z.";

constexpr std::int64_t kReadSize = 256 * 1024;
constexpr std::uint64_t kLookAgainMillis = 20;

}  // namespace

FtpUpload::FtpUpload(const Session& session)
    : FtpTransfer(session, Direction::Upload, true),
      isRealTime_(choices_.realTimeUpload),
      eventBlockSize_(choices_.uploadBlockSize),
      block_(new char[kReadSize]),
      read_(Offset()),
      reported_(Offset()) {}

StreamAdapter FtpUpload::Source() {
    return {choices_.uploadStream, IsFile() ? &file_ : nullptr};
}

void FtpUpload::Open(std::string_view fileName) {
    fileName_ = fileName;
    platform::SetError(0);  // a file that is too short has no cause
    if (!IsFile()) {
        MoveToOffset(*choices_.uploadStream);
    } else if (file_.OpenRead(fileName) != 0) {
        return FailLocally(kCannotOpen.code, DescribeFileFailure(kCannotOpen.text, fileName));
    } else if (Offset() > 0 && file_.Seek(Offset(), 0) < 0) {
        return FailAndTell(kFileSeekFailed,
                           DescribeFileFailure("Error opening local file.", fileName).c_str());
    }
    size_ = Source().GetSize();
    // An offset equal to the size passes and sends no content: with a size of 100, 100 is accepted
    // and 101 fails.
    if (size_ > 0 && Offset() > size_ && !isRealTime_) {
        FailReading();
    }
}

bool FtpUpload::HasWork() const {
    return IsUnderWay() && isAccepted_ && data_.IsReadyToSend() &&
           (nextLook_ == 0 || platform::Ticks() >= nextLook_);
}

void FtpUpload::Work() {
    if (pending_.empty() && phase_ == Phase::Content) {
        ReadBlock();
    }
    // One call can go through all three steps. GoesOn is asked again before each, since reading,
    // sending and event handlers can end the transfer.
    if (GoesOn() && !pending_.empty()) {
        SendPending();
    }
    if (GoesOn() && pending_.empty() && phase_ == Phase::Rest) {
        Close();
    }
}

void FtpUpload::FailReading() {
    FailLocally(kReadFailed.code, DescribeFileFailure(kReadFailed.text, fileName_));
}

void FtpUpload::ReadBlock() {
    nextLook_ = 0;
    platform::SetError(0);
    if (isRealTime_) {
        size_ = Source().GetSize();
        if (size_ < 0 && IsFile()) {
            return FailReading();
        }
    }
    // With a known size, just the remainder is asked for: 300000 bytes with 262144 read leave
    // 37856. The max gives 0 rather than a negative count when a growing file has shrunk. With an
    // unknown size, full blocks are read until one comes back empty; with a known one, an empty
    // read is a failure.
    const bool isSized = size_ > 0 || isRealTime_;
    const std::int64_t wanted =
        isSized ? std::min(std::max(size_, read_) - read_, kReadSize) : kReadSize;
    std::int64_t count = 0;
    if (wanted > 0 &&
        (Source().Read(block_.get(), wanted, count) != 0 || (isSized && count == 0))) {
        return FailReading();
    }
    control_.NoteTransfer();
    if (count == 0) {
        return OnSourceDry();
    }
    read_ += std::min(count, INT64_MAX - read_);
    lastGrowth_ = 0;
    pending_ = {block_.get(), static_cast<std::size_t>(count)};
    if (codec_.inUse) {
        FailLocally(codec_.Compress(pending_, pending_), kCannotCompress);
    }
}

void FtpUpload::OnSourceDry() {
    ReportUpTo(read_, true);
    const std::uint64_t now = platform::Ticks();
    // The wait counts from the first empty read, and ReadBlock resets it when data comes. With a
    // limit of 5 seconds and a first empty read at tick 1000, it looks again until tick 6000; a
    // limit of 0 or less ends the content at once.
    lastGrowth_ = lastGrowth_ == 0 ? now : lastGrowth_;
    const auto ageLimit = static_cast<std::uint64_t>(std::max(choices_.realTimeAgeLimitSeconds, 0));
    if (isRealTime_ && now < lastGrowth_ + 1000 * ageLimit) {
        nextLook_ = now + kLookAgainMillis;
        return;
    }
    phase_ = Phase::Rest;
    if (codec_.inUse) {
        FailLocally(codec_.Finish(pending_), kCannotCompress);
    }
}

void FtpUpload::SendPending() {
    std::size_t sent = 0;
    const int code = data_.SendOnce({&pending_, 1}, sent);
    pending_.remove_prefix(sent);
    if (code != 0 && code != kWouldBlock) {
        return OnClosed(code, data_.LastErrorText());
    }
    control_.NoteTransfer();
    // Compressed bytes left over cannot be subtracted from a count of source bytes, so progress
    // then waits until all are out. Uncompressed, 262144 read and 62144 pending report up to
    // 200000.
    if (!codec_.inUse || pending_.empty()) {
        ReportUpTo(read_ - std::ssize(pending_), false);
    }
}

// What fills no block waits for more, unless `restToo`.
void FtpUpload::ReportUpTo(std::int64_t count, bool restToo) {
    // With blocks of 1000 and a count of 2500, this reports 1000 and 2000, and 2500 as well with
    // restToo. A handler may end the transfer, hence GoesOn in each round.
    while (GoesOn() && count - reported_ >= (restToo ? 1 : eventBlockSize_)) {
        reported_ += std::min<std::int64_t>(eventBlockSize_, count - reported_);
        ReportProgress(reported_, isRealTime_ ? -1 : size_ > 0 ? PercentOf(reported_, size_) : 0);
    }
}

void FtpUpload::Close() {
    // Set before the wait, so that CheckEnd takes the close as the proper end.
    phase_ = Phase::Closing;
    const int code = data_.CloseAndWait();
    // Noted here too, because OnClosed ignores its code if the transfer has ended already.
    FailConnection(code, data_.LastErrorText());
    OnClosed(code, data_.LastErrorText());
    control_.NoteTransfer();
}

void FtpUpload::CheckEnd() {
    // A connection that ends in an earlier phase has cut the content short, even if it closed
    // without an error.
    if (phase_ != Phase::Closing) {
        FailConnection(platform::kConnectionAborted,
                       DescribeSocketError(platform::kConnectionAborted));
    }
}

void FtpUpload::CloseLocal(bool /*isWhole*/) {
    file_.Close();
    CloseStream(IsFile() ? nullptr : choices_.uploadStream);
}
