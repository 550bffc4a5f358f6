// The direction from the server. Answers may come short and in any order; they are stored and
// reported in the order of the file.
#include <deque>

#include "runtime/io/DownloadFile.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"
#include "ssh/sftp/SftpEvents.h"
#include "ssh/sftp/SftpTransfer.h"

namespace {

constexpr Failure kNoLocalFile{kSftpNoFileName,
                               "You must set LocalFile before attempting to download."};
constexpr Failure kNothingToResume{
    kSftpNoFileName, "Cannot download file: LocalFile does not exist and StartByte > 0"};
constexpr Failure kLocalFileExists{
    1108, "Cannot download file: LocalFile exists and Overwrite is set to false."};
constexpr Failure kStreamNotPositioned{
    kFileSeekFailed, "Cannot download file: the stream cannot seek to StartByte."};
constexpr Failure kStartsBehindEnd{kFileTooShort,
                                   "Cannot download file: RemoteFile ends before StartByte."};
constexpr Failure kEndsEarly{kFileTooShort,
                             "Cannot download file: RemoteFile has ended before its length."};
constexpr Failure kBadDataLength{
    kSftpBadAnswer, "Received invalid response from server (no data, or more than was asked for)."};
constexpr SftpExpectation kRead{"Read remote file", sftp_message::kData, SftpStatus::EndOfFile};
constexpr std::uint32_t kSmallestBlock = 4096;

class SftpDownload final : public SftpTransfer {
public:
    SftpDownload(SftpClient& client, SftpTransferOrder order)
        : SftpTransfer(client, std::move(order), sftp_events::kDownload) {}

private:
    struct Read {
        SftpRequest request;
        std::uint32_t length;
    };

    int Prepare() override;
    bool WantsAttributes() const override { return true; }
    bool NeedsAttributes() const override { return !order_.settings.pipelines; }
    SftpOpenMode OpenMode() const override { return SftpOpenMode::Read; }
    int OnOpened(const SftpAttributes& remote) override;
    int Move(bool& isComplete) override;
    bool CanMove() const override {
        return lengthCheck_.IsSent() ? lengthCheck_.IsAnswered()
                                     : reads_.empty() || reads_.front().request.IsAnswered();
    }
    int CloseLocalSide(bool succeeded) override;
    void AfterEnd() override;

    int OpenLocalForDownload();
    Read AskFor(std::uint64_t offset, std::uint32_t length);
    std::size_t ReadDepth() const;
    void SendReads();
    int TakeRead(bool& isComplete);
    int TakeLength(bool& isComplete);
    void FillGap(std::uint32_t received, std::uint32_t asked);
    int Deliver(std::string_view bytes, bool isLast);
    int Store(std::string_view bytes);
    int ReportNotStored(int code);

    DownloadFile file_;
    LineEndConverter converter_;
    SftpAttributes remote_;
    SftpRequest lengthCheck_;   // after an early end
    std::deque<Read> reads_;    // without gaps, from `offset_` to `askedUpTo_`
    std::uint64_t offset_ = 0;  // of the next byte to store
    std::uint64_t askedUpTo_ = 0;
    std::uint64_t limit_ = UINT64_MAX;  // the offset at which the host wants no more
    std::uint32_t blockSize_ = 0;
    const std::uint64_t startTicks_ = platform::Ticks();
    std::uint64_t roundTripMillis_ = 0;
};

int SftpDownload::Prepare() {
    const SftpSettings& settings = order_.settings;
    offset_ = askedUpTo_ = order_.startByte;
    blockSize_ = static_cast<std::uint32_t>(settings.maxFileData);
    if (settings.transferredDataLimit > 0) {
        limit_ = offset_ + static_cast<std::uint64_t>(settings.transferredDataLimit);
    }
    if (settings.textMode) {
        converter_ = {settings.serverEol, settings.localEol};
    }
    return 0;
}

int SftpDownload::OnOpened(const SftpAttributes& remote) {
    remote_ = remote;
    roundTripMillis_ = (platform::Ticks() - startTicks_) / 2;  // the attributes, and the handle
    if (order_.stream != nullptr) {
        const auto start = static_cast<std::int64_t>(order_.startByte);
        const bool isPlaced = start == 0 || order_.stream->Seek(start, 0) >= 0;
        return isPlaced ? 0 : client_.ReportFailure(kStreamNotPositioned);
    }
    if (order_.localFile.empty()) {  // then the events alone bring the data
        return order_.isQueued ? client_.ReportFailure(kNoLocalFile) : 0;
    }
    return OpenLocalForDownload();
}

int SftpDownload::OpenLocalForDownload() {
    using Mode = DownloadFile::Mode;
    const std::string& name = order_.localFile;
    const Mode mode = order_.startByte > 0 ? Mode::Resume
                      : order_.overwrites  ? Mode::Replace
                                           : Mode::CreateNew;
    ByteString path;
    if (PathToUtf8(name, client_.GetCodePage(), path) == 0 &&
        file_.Open(path.View(), mode, static_cast<std::int64_t>(order_.startByte)) == 0) {
        return 0;
    }
    const std::string cause = FileCauseInBrackets();
    if (mode == Mode::CreateNew && PathExists(path.View())) {
        return client_.ReportFailure(kLocalFileExists);
    }
    if (mode == Mode::Resume && !PathExists(path.View())) {
        return client_.ReportFailure(kNothingToResume);
    }
    return client_.ReportFailure(
        306, {"Cannot create file: Could not find a part of the path '", name, "'.", cause});
}

SftpDownload::Read SftpDownload::AskFor(std::uint64_t offset, std::uint32_t length) {
    request_.Clear();
    request_.U8(sftp_message::kRead).Text(handle_).U64(offset).U32(length);
    return {client_.SendRequest(request_.View()), length};
}

std::size_t SftpDownload::ReadDepth() const {
    constexpr std::size_t kLeastBytes = 2 * 1024 * 1024;
    return UsesTextFlag() ? 1 : LimitDepth(Depth(), kLeastBytes, roundTripMillis_);
}

// Beyond the size that the server gave, one read at a time looks for the real end.
void SftpDownload::SendReads() {
    const std::size_t depth = ReadDepth();
    // Those that are answered in turn are as good as done.
    const auto done = static_cast<std::size_t>(
        std::ranges::find_if(reads_, [](const Read& read) { return !read.request.IsAnswered(); }) -
        reads_.begin());
    const std::size_t most = depth == 1 ? 1 : depth + std::min(done, depth);
    while (IsGoingOn() && askedUpTo_ < limit_ && !lengthCheck_.IsSent() &&
           (reads_.empty() || (reads_.size() < most && askedUpTo_ < remote_.size))) {
        reads_.push_back(AskFor(askedUpTo_, blockSize_));
        askedUpTo_ += blockSize_;
    }
}

int SftpDownload::Move(bool& isComplete) {
    if (lengthCheck_.IsAnswered()) {
        return TakeLength(isComplete);
    }
    // The next requests leave first, so that the server works while we store.
    SendReads();
    client_.Flush();
    while (!isComplete && IsGoingOn() && !reads_.empty() && CanMove()) {
        RETURN_IF_ERROR(TakeRead(isComplete));
    }
    isComplete |= IsCancelled();
    if (!isComplete) {
        SendReads();
    }
    return 0;
}

int SftpDownload::TakeRead(bool& isComplete) {
    Read read = std::move(reads_.front());
    reads_.pop_front();
    SftpAnswer answer;
    RETURN_IF_ERROR(client_.CheckAnswer(std::move(read.request), kRead, answer));
    if (!IsGoingOn()) {  // by a handler of the log
        return 0;
    }
    if (answer.isStatus) {
        // Some files have more than their size says, so only now is it known.
        if (offset_ == order_.startByte && remote_.size < offset_ && remote_.HasSize()) {
            return client_.ReportFailure(kStartsBehindEnd);
        }
        // A converted text may be shorter.
        if (offset_ < remote_.size && !UsesTextFlag()) {
            reads_.clear();
            lengthCheck_ =
                client_.SendRequest(StatRequest(client_.Version(), order_.remotePath).View());
            return 0;
        }
        isComplete = true;
        return Deliver({}, true);
    }
    std::string_view data = answer.fields.Text();
    if (data.empty() || data.size() > read.length) {
        return client_.ReportFailure(kBadDataLength);
    }
    const auto received = static_cast<std::uint32_t>(data.size());
    data = data.substr(0, std::min<std::uint64_t>(received, limit_ - offset_));
    offset_ += data.size();
    isComplete = offset_ == limit_;
    RETURN_IF_ERROR(Deliver(data, isComplete));
    if (received < read.length && !isComplete && IsGoingOn()) {
        FillGap(received, read.length);
    }
    return 0;
}

// A file that was cut, or is being written anew, has changed. Else the server's length is no exact
// one, as of files that it makes or converts while they are read.
int SftpDownload::TakeLength(bool& isComplete) {
    SftpAnswer answer;
    SftpAttributes now;
    isComplete =
        client_.CheckAnswer(std::move(lengthCheck_), sftp_expect::kAttributes, answer) == 0 &&
        now.Decode(answer.fields, client_.Version()) && now.size == remote_.size &&
        now.modifiedTime == remote_.modifiedTime;
    return isComplete ? Deliver({}, true) : client_.ReportFailure(kEndsEarly);
}

void SftpDownload::FillGap(std::uint32_t received, std::uint32_t asked) {
    if (reads_.empty()) {
        askedUpTo_ = offset_;
        return;
    }
    reads_.push_front(AskFor(offset_, asked - received));
    // Else every block from a server with a smaller limit would cost a round trip.
    if (asked == blockSize_ && received >= kSmallestBlock) {
        blockSize_ = received;
    }
}

int SftpDownload::Deliver(std::string_view bytes, bool isLast) {
    const std::string_view converted = converter_.Convert(bytes, isLast);
    if (!bytes.empty() || !converted.empty()) {
        RETURN_IF_ERROR(Store(converted));
        ReportBlock(offset_, offset_, remote_.size, converted);
    }
    return 0;
}

int SftpDownload::Store(std::string_view bytes) {
    int code = 0;
    if (order_.stream != nullptr) {
        code = StreamAdapter{.hostStream = order_.stream}.WriteAll(bytes.data(), std::ssize(bytes));
    } else if (!order_.localFile.empty()) {
        code = file_.Write(bytes);
    }
    return code == 0 ? 0 : ReportNotStored(code);
}

int SftpDownload::ReportNotStored(int code) {
    return client_.ReportFailure(
        code, DescribeFileFailure("Cannot download file: the data could not be written.",
                                  order_.stream == nullptr ? order_.localFile : ""));
}

int SftpDownload::CloseLocalSide(bool succeeded) {
    reads_.clear();
    if (succeeded) {
        // After Cancel: the offset has counted what the converter still holds.
        RETURN_IF_ERROR(client_.IsAlive() ? Store(converter_.Convert({}, true)) : 0);
        if (const int code = file_.IsOpen() ? file_.Finish() : 0; code != 0) {
            return ReportNotStored(code);
        }
    } else if (FirstFailure().code == kSftpRefused && order_.settings.pipelines &&
               (file_.WasCreated() || file_.WasEmptied())) {
        file_.Remove();
    }
    file_.Close();
    CloseStream();
    return 0;
}

void SftpDownload::AfterEnd() {
    const std::string& name = order_.localFile;
    if (!order_.settings.preservesFileTime || order_.stream != nullptr || name.empty()) {
        return;
    }
    if (const int code = SetFileTimesByName(name, remote_.modifiedTime, remote_.accessTime,
                                            remote_.creationTime, client_.GetCodePage())) {
        client_.Raise(
            sftp_events::kError, code,
            JoinPieces({"Failed to set the file time.(file:", name, ")", FileCauseInBrackets()})
                .c_str(),
            name.c_str(), order_.remoteFile.c_str());
    }
}

}  // namespace

std::unique_ptr<SftpTransfer> MakeSftpDownload(SftpClient& client, SftpTransferOrder order) {
    return std::make_unique<SftpDownload>(client, std::move(order));
}
