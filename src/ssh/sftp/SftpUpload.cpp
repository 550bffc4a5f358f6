// The direction to the server. It has succeeded when every write and the close are acknowledged.
#include <deque>

#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/sftp/SftpEvents.h"
#include "ssh/sftp/SftpTransfer.h"

int OpenLocalForUpload(ObjectBase& owner, const std::string& name, std::uint64_t startByte,
                       File& file) {
    if (name.empty()) {
        return owner.ReportFailure(kSftpNoFileName,
                                   "You must set LocalFile before attempting to upload.");
    }
    ByteString path;
    int code = PathToUtf8(name, owner.GetCodePage(), path);
    // A path that cannot be converted skips the open and keeps its own code; both failures are
    // reported the same way below.
    code = code != 0 ? code : file.OpenRead(path.View(), static_cast<std::int64_t>(startByte));
    return code == 0 ? 0
                     : owner.ReportFailure(
                           code, DescribeFileFailure(
                                     "Cannot upload file: LocalFile does not exist.", name));
}

namespace {

constexpr SftpExpectation kWritten{"Write remote file"};
constexpr Failure kEndsEarly{kFileTooShort,
                             "Cannot upload file: the data has ended before its length."};
constexpr Failure kStartsBehindEnd{kFileTooShort,
                                   "Cannot upload file: LocalFile ends before StartByte."};
constexpr Failure kNoLocalTimes{kSftpBadAttributes, "The local file cannot be opened."};
constexpr std::uint64_t kPollMillis = 20;  // of a file that may still grow

// Reads local data in blocks, converts line ends if asked, and keeps several writes under way.
// Move first takes the acknowledgements that have come, oldest first, then sends while MaySend
// allows it. A block goes from ReadLocal through NextBlock to SendWrite, which appends it to
// writes_; once reported, its buffer returns to spareBlocks_ for reuse. The transfer is complete
// when all is sent and writes_ is empty.
class SftpUpload final : public SftpTransfer {
public:
    SftpUpload(SftpClient& client, SftpTransferOrder order)
        : SftpTransfer(client, std::move(order), sftp_events::kUpload) {}

    // 0 means that a read is due at once. If nothing may be sent, only an answer can help, so no
    // time is given.
    std::uint64_t WakeAt() const override { return MaySend() ? nextReadTicks_ : kNever; }

private:
    // The counts are taken when the write is sent, so a report made on its acknowledgement is not
    // ahead of it.
    struct Write {
        SftpRequest request{};
        ByteString block{};
        std::uint64_t bytesSent = 0;  // with this block
        std::uint64_t bytesRead = 0;  // of the local side, by then
    };

    int Prepare() override;
    bool WantsAttributes() const override {
        // Appending needs the remote size as its first offset, and creating needs to know whether
        // the file exists. Neither needs an answer with attributes, since the file may be missing.
        return order_.appends || OpenMode() == SftpOpenMode::CreateNew;
    }
    bool NeedsAttributes() const override { return false; }
    SftpOpenMode OpenMode() const override;
    int OnOpened(const SftpAttributes& remote) override;
    int Move(bool& isComplete) override;
    bool CanMove() const override;
    int CloseLocalSide(bool succeeded) override;
    bool AppendRemoteTimes(SshWriter& request) override;

    // A single upload without AsyncTransfer tells of its blocks as they leave, and lets many leave.
    bool ReportsWhenSent() const { return !order_.settings.pipelines && !order_.isQueued; }
    bool MaySend() const;
    // A cancel counts as having sent everything, so the writes under way are still awaited and the
    // file is closed in order.
    bool HasSentAll() const { return IsCancelled() || (hasReadAll_ && converted_.empty()); }
    int PositionStream();
    int ReadLocal(ByteString& block);
    int NextBlock(ByteString& block);
    int SendWrite();
    int TakeAcknowledgement();
    void Report(const Write& write);
    void ExtendRealTime();

    File file_;
    StreamAdapter local_;
    LineEndConverter converter_;
    std::string converted_;  // what is read and not yet sent
    std::deque<Write> writes_;
    std::vector<ByteString> spareBlocks_;
    std::uint64_t offset_ = 0;
    std::uint64_t total_ = 0;
    std::uint64_t bytesRead_ = 0;
    std::uint64_t bytesSent_ = 0;
    std::uint64_t realTimeEndTicks_ = 0;
    std::uint64_t nextReadTicks_ = 0;
    const std::uint64_t startTicks_ = platform::Ticks();
    std::uint64_t roundTripMillis_ = 0;
    bool isOpen_ = false;  // on both sides
    bool hasReadAll_ = false;
};

// Also at 0, since a failed upload has left it anywhere; but one that cannot seek may serve then.
int SftpUpload::PositionStream() {
    local_.hostStream = order_.stream;
    if (local_.Seek(static_cast<std::int64_t>(order_.startByte), 0) >= 0 || order_.startByte == 0) {
        return 0;
    }
    const std::string text =
        JoinPieces({"Failed to skip '", std::to_string(static_cast<std::int32_t>(order_.startByte)),
                    "' bytes for upload stream."});
    constexpr int kNotSkipped = 305;
    client_.Raise(sftp_events::kError, kNotSkipped, text.c_str(), order_.localFile.c_str(),
                  order_.remoteFile.c_str());
    return client_.ReportFailure(kNotSkipped, text);
}

int SftpUpload::Prepare() {
    if (order_.stream != nullptr) {
        RETURN_IF_ERROR(PositionStream());
    } else {
        RETURN_IF_ERROR(OpenLocalForUpload(client_, order_.localFile, order_.startByte, file_));
        local_.file = &file_;
    }
    // A size that cannot be told, reported as negative, counts as 0.
    const auto size = static_cast<std::uint64_t>(std::max<std::int64_t>(local_.GetSize(), 0));
    if (!order_.settings.uploadsInRealTime) {
        // A stream or a device of no size may still have data.
        if (size < order_.startByte && (size > 0 || file_.IsRegular())) {
            return client_.ReportFailure(kStartsBehindEnd);
        }
        // With 1000 bytes and a start at 400, 600 remain. The minimum keeps the unsigned
        // difference from wrapping where a source of no size starts further on. In real time the
        // total stays 0, so no percentage is given.
        total_ = size - std::min(size, order_.startByte);
    }
    if (order_.settings.textMode) {
        converter_ = {order_.settings.localEol, order_.settings.serverEol};
    }
    return 0;
}

SftpOpenMode SftpUpload::OpenMode() const {
    // The order decides: appending outranks a start byte, and a start byte outranks overwriting.
    // With StartByte 100 the existing file is written into even if overwrites is set.
    if (order_.appends) {
        return SftpOpenMode::Append;
    }
    if (order_.startByte > 0) {
        return SftpOpenMode::WriteExisting;
    }
    return order_.overwrites ? SftpOpenMode::Replace : SftpOpenMode::CreateNew;
}

int SftpUpload::OnOpened(const SftpAttributes& remote) {
    // When appending, the start byte skips local data only; the remote offset begins at the end of
    // the remote file.
    offset_ = order_.appends ? remote.size : order_.startByte;
    // Measured from construction, so it includes the local preparation and any query for
    // attributes, and is rather too long than too short.
    roundTripMillis_ = platform::Ticks() - startTicks_;
    isOpen_ = true;
    ExtendRealTime();
    return 0;
}

void SftpUpload::ExtendRealTime() {
    if (order_.settings.uploadsInRealTime) {
        const auto seconds =
            static_cast<std::uint64_t>(std::max(order_.settings.realTimeAgeSeconds, 0));
        realTimeEndTicks_ = platform::Ticks() + seconds * 1000;
    }
}

bool SftpUpload::MaySend() const {
    constexpr std::size_t kLeastBytes = 512 * 1024;
    // Where blocks are reported as they leave, the depth starts from 128 instead of the host's
    // setting. LimitDepth can still cut it: with blocks of 32768 and no measurable delay, 512 KiB
    // allow 16.
    const std::size_t depth = ReportsWhenSent() ? SftpSettings::kMostOutstanding : Depth();
    return isOpen_ && IsGoingOn() && !HasSentAll() &&
           writes_.size() < LimitDepth(depth, kLeastBytes, roundTripMillis_);
}

bool SftpUpload::CanMove() const {
    // Answers are taken from the front only, so a later one that comes early does not make the
    // transfer ready. With no writes left, having sent all is enough to complete.
    return (writes_.empty() ? HasSentAll() : writes_.front().request.IsAnswered()) ||
           (MaySend() && platform::Ticks() >= nextReadTicks_);
}

int SftpUpload::Move(bool& isComplete) {
    // Attendance is tested in each round, because the report of an acknowledged block can lead a
    // handler to interrupt.
    while (IsAttended() && !writes_.empty() && writes_.front().request.IsAnswered()) {
        RETURN_IF_ERROR(TakeAcknowledgement());
    }
    // A pause sets nextReadTicks_ ahead and so ends the loop, as does the end of the data through
    // HasSentAll.
    while (MaySend() && (nextReadTicks_ == 0 || platform::Ticks() >= nextReadTicks_)) {
        RETURN_IF_ERROR(SendWrite());
    }
    isComplete = writes_.empty() && HasSentAll();
    return 0;
}

// No bytes are the end, or in real time a pause.
int SftpUpload::ReadLocal(ByteString& block) {
    std::int64_t count = 0;
    RETURN_IF_ERROR(block.SetLength(order_.settings.maxFileData));
    if (const int code = local_.Read(block.Data(), block.Length(), count); code != 0) {
        return client_.ReportFailure(
            code, DescribeFileFailure("Cannot upload file: the data could not be read.",
                                      order_.stream == nullptr ? order_.localFile : ""));
    }
    bytesRead_ += static_cast<std::uint64_t>(count);
    nextReadTicks_ = 0;
    // Data push the real-time deadline back. No bytes before that deadline mean another try in 20
    // ms; after it they are the end. Without real time the deadline is 0, so the first empty read
    // ends the data.
    if (count > 0) {
        ExtendRealTime();
    } else if (const std::uint64_t now = platform::Ticks(); now < realTimeEndTicks_) {
        nextReadTicks_ = now + kPollMillis;
        if (writes_.empty()) {
            client_.NoteTransfer();  // the silence is ours, not the server's
        }
    } else if (bytesRead_ < total_) {
        return client_.ReportFailure(kEndsEarly);
    } else {
        hasReadAll_ = true;
    }
    return block.SetLength(count);
}

// Longer line ends make more of a block than one write may carry.
int SftpUpload::NextBlock(ByteString& block) {
    // What an earlier read left over goes out before anything new is read. If 32768 bytes grow to
    // 33768, the first write carries 32768 and the next 1000.
    if (converted_.empty()) {
        RETURN_IF_ERROR(ReadLocal(block));
        if (!converter_.IsActive()) {
            return 0;
        }
        // The read above may just have set hasReadAll_, so the converter learns in this same call
        // that no more text follows.
        converted_ = converter_.Convert(block.View(), hasReadAll_);
    }
    const auto most = static_cast<std::size_t>(order_.settings.maxFileData);
    RETURN_IF_ERROR(block.Assign(std::string_view(converted_).substr(0, most)));
    converted_.erase(0, most);
    return 0;
}

int SftpUpload::SendWrite() {
    Write write;
    if (!spareBlocks_.empty()) {
        write.block = std::move(spareBlocks_.back());
        spareBlocks_.pop_back();
    }
    RETURN_IF_ERROR(NextBlock(write.block));
    const std::string_view bytes = write.block.View();
    // The end, a pause, or a conversion that gave nothing yet. No write is queued and the offset
    // stays, but the buffer is kept.
    if (bytes.empty()) {
        spareBlocks_.push_back(std::move(write.block));
        return 0;
    }
    request_.Clear();
    request_.U8(sftp_message::kWrite).Text(handle_).U64(offset_);
    // The length ends the header and the data go as a second part, so they need not be copied into
    // request_.
    write.request =
        client_.SendRequest(request_.U32(static_cast<std::uint32_t>(bytes.size())).View(), bytes);
    offset_ += bytes.size();
    write.bytesSent = bytesSent_ += bytes.size();
    write.bytesRead = bytesRead_;
    client_.FlushIfWorthwhile();
    // Once reported, the buffer is free again, and the queued write holds just its request and
    // counts.
    if (ReportsWhenSent()) {
        Report(write);
        spareBlocks_.push_back(std::move(write.block));
    }
    writes_.push_back(std::move(write));
    return 0;
}

int SftpUpload::TakeAcknowledgement() {
    Write write = std::move(writes_.front());
    writes_.pop_front();
    SftpAnswer answer;
    // The write has already left the queue. If it was refused, the code leads to Fail, which drops
    // the remaining ones through CloseLocalSide.
    RETURN_IF_ERROR(client_.CheckAnswer(std::move(write.request), kWritten, answer));
    if (!ReportsWhenSent()) {
        Report(write);
        spareBlocks_.push_back(std::move(write.block));
    }
    return 0;
}

void SftpUpload::Report(const Write& write) {
    if (IsGoingOn()) {
        // Progress compares the local bytes read with the local total, since conversion can make
        // the bytes sent differ in number.
        ReportBlock(write.bytesSent, write.bytesRead, total_, write.block.View());
    }
}

int SftpUpload::CloseLocalSide(bool /*succeeded*/) {
    isOpen_ = false;
    // After success the queue is empty already; otherwise the open requests are dropped
    // unanswered. A second call does no harm, as CloseStream closes the stream only once.
    writes_.clear();
    file_.Close();
    CloseStream();
    return 0;
}

bool SftpUpload::AppendRemoteTimes(SshWriter& request) {
    if (!order_.settings.preservesFileTime || order_.stream != nullptr) {
        return false;
    }
    constexpr std::uint32_t kTimes =
        SftpAttributes::kAccessTime | SftpAttributes::kCreateTime | SftpAttributes::kModifyTime;
    SftpAttributes times;
    // Assumes failure until the times are both read and encoded. A failure raises an error event
    // but does not fail the upload: the caller goes on without setting times.
    const Failure* failure = &kNoLocalTimes;
    if (GetFileTimesByName(order_.localFile, times.modifiedTime, times.accessTime,
                           times.creationTime, client_.GetCodePage()) == 0) {
        failure = times.Encode(kTimes, client_.Version(), request);
    }
    if (failure != nullptr) {
        client_.Raise(
            sftp_events::kError, failure->code,
            JoinPieces({"Failed to set remote file times. (", failure->text, ")"}).c_str(),
            order_.localFile.c_str(), order_.remoteFile.c_str());
    }
    return failure == nullptr;
}

}  // namespace

std::unique_ptr<SftpTransfer> MakeSftpUpload(SftpClient& client, SftpTransferOrder order) {
    return std::make_unique<SftpUpload>(client, std::move(order));
}
