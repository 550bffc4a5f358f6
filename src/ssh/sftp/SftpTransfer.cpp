/*
 * Drives one file through its requests as a state machine that does not block. Advance repeats
 * Step while the state changes; apart from the start and the moving of data, a step needs the
 * answer to the single request in control_. The usual path is an optional query, the open, the
 * data, and the close, with the times set before or after the close depending on the version. The
 * derived direction supplies the local side and the data. Failures meet in Fail, which still
 * closes an open handle on the server before the transfer finishes.
 */
#include "ssh/sftp/SftpTransfer.h"

#include "ssh/sftp/SftpEvents.h"

using namespace sftp_message;

SftpTransfer::SftpTransfer(SftpClient& client, SftpTransferOrder order, int direction)
    : client_(client), order_(std::move(order)), direction_(direction) {}

// --- The machine ---

bool SftpTransfer::IsReady() const {
    // An interrupt wakes a query or a move at once. During the opening it has to wait for the
    // answer, since that may bring a handle which must be closed.
    return state_ == State::Start || control_.IsAnswered() ||
           (isInterrupted_ && (state_ == State::Querying || state_ == State::Moving)) ||
           (state_ == State::Moving && IsAttended() && CanMove());
}

void SftpTransfer::Advance() {
    // Starting from Finished lets the first round run. A step that leaves the state as it was has
    // nothing more to do for now, so the loop ends.
    for (State before = State::Finished; state_ != before && !IsFinished();) {
        before = state_;
        if (const int code = Step(); code != 0) {
            Fail(code);
        }
    }
}

// Of a file that is open, has been opened by an answer that waits here, or is being closed.
std::string_view SftpTransfer::GivenHandle() const {
    // The view points into handle_ or into the waiting answer, so it is good only until either
    // changes.
    if (hasHandle_ || state_ == State::Closing) {
        return handle_;
    }
    ByteReader answer(state_ == State::Opening && control_.IsAnswered() ? control_.Answer() : "");
    const bool isOpened = answer.U8() == kHandle;
    answer.U32();  // the id
    return isOpened ? answer.Text() : "";
}

bool SftpTransfer::HasNewHandle() {
    if (isHandleKnown_) {
        return false;
    }
    isHandleKnown_ = !GivenHandle().empty();
    return isHandleKnown_;
}

bool SftpTransfer::IsMixedWith(const SftpTransfer& other) const {
    // Two transfers of the same path may share a handle. For different paths it counts even while
    // the other one is closing, if this open was sent first: an open with id 7 was answered before
    // a close with id 9 could free the handle.
    if (GivenHandle().empty() || GivenHandle() != other.GivenHandle() ||
        order_.remotePath == other.order_.remotePath) {
        return false;
    }
    // A handle may be used again once it is closed, and servers answer in order.
    return state_ != State::Closing &&
           (other.state_ != State::Closing ||
            (state_ == State::Opening && control_.Id() < other.control_.Id()));
}

int SftpTransfer::Step() {
    // Nothing is open on the server yet, so no close is needed. The comparison relies on the order
    // of the states in the enum.
    if (isInterrupted_ && state_ < State::Opening) {
        Abandon();
        return 0;
    }
    if (state_ == State::Start) {
        return Begin();
    }
    // Stands before the check for an answer, because control_ has none while data move: the
    // direction keeps those requests itself.
    if (state_ == State::Moving) {
        return MoveData();
    }
    if (!control_.IsAnswered()) {
        return 0;
    }
    switch (state_) {
        case State::Querying:
            return OnAttributes();
        case State::Opening:
            return OnHandle();
        case State::Closing:
            return OnClosed();
        case State::Measuring:
            OnMeasured();
            return 0;
        case State::Removing:
            Finish();
            return 0;
        // Only SettingTimes gets here. With the handle still open the close follows; otherwise the
        // close came earlier and this was the last request.
        default: {
            SftpAnswer answer;
            RETURN_IF_ERROR(TakeAnswer(sftp_expect::kAttributesSet, answer));
            hasHandle_ ? SendClose() : Finish();
            return 0;
        }
    }
}

int SftpTransfer::TakeAnswer(const SftpExpectation& expected, SftpAnswer& answer) {
    return client_.CheckAnswer(std::move(control_), expected, answer);
}

void SftpTransfer::Abandon() {
    if (IsFinished()) {
        return;
    }
    (void)CloseLocalSide(false);  // the failure that led here is the one to tell
    // SendClose sets both control_ and the state, so they are overwritten after it: the close is
    // sent, but its answer is not awaited.
    if (hasHandle_) {
        SendClose();
    }
    control_ = {};
    state_ = State::Finished;
}

void SftpTransfer::Fail(int code) {
    // Only the first failure is kept, with its text, as a later one would replace the client's
    // last error. A failure while closing thus does not hide the cause.
    if (failure_.code == 0) {
        failure_.Set(code, client_.LastErrorText());
        (void)CloseLocalSide(false);
    }
    hasHandle_ ? SendClose() : Finish();
}

// --- Opening ---

int SftpTransfer::Begin() {
    // The local side comes first, so a local file that cannot be opened fails before any request
    // is sent.
    RETURN_IF_ERROR(Prepare());
    if (order_.remoteFile.empty()) {
        return client_.ReportFailure(kNoRemoteFile);
    }
    if (WantsAttributes()) {
        state_ = State::Querying;
        control_ = client_.SendRequest(StatRequest(client_.Version(), order_.remotePath).View());
    } else {
        SendOpen();
    }
    return 0;
}

int SftpTransfer::OnAttributes() {
    SftpAnswer answer;
    const int code = TakeAnswer(sftp_expect::kAttributes, answer);
    if (code == 0) {
        remote_.Decode(answer.fields, client_.Version());
        RETURN_IF_ERROR(client_.CheckFields(answer));
        // Attributes that arrive prove that the file exists. A refusal lets the open go ahead
        // unless the direction needs the attributes.
        if (OpenMode() == SftpOpenMode::CreateNew) {
            return client_.ReportFailure(kRemoteFileExists);
        }
    } else if (code != kSftpRefused || NeedsAttributes()) {
        return code;
    }
    SendOpen();
    return 0;
}

// Under the text flag a server ignores offsets, so a resumed transfer goes without it.
bool SftpTransfer::UsesTextFlag() const {
    return order_.settings.textMode && client_.Version() >= 4 &&
           (order_.startByte == 0 || order_.appends);
}

void SftpTransfer::SendOpen() {
    state_ = State::Opening;
    control_ = client_.SendRequest(
        OpenRequest(client_.Version(), order_.remotePath, OpenMode(), UsesTextFlag()).View());
}

int SftpTransfer::OnHandle() {
    SftpAnswer answer;
    if (const int code = TakeAnswer(sftp_expect::kOpened, answer); code != 0) {
        // Most servers do not say that this is why.
        const bool mayExist =
            OpenMode() == SftpOpenMode::CreateNew &&
            (answer.status == SftpStatus::Failure || answer.status == SftpStatus::FileExists);
        return mayExist ? client_.ReportFailure(
                              code, JoinPieces({client_.LastErrorText(),
                                                " Overwrite is off, and the file may exist."}))
                        : code;
    }
    handle_ = answer.fields.Text();
    // hasHandle_ is set only after this check, so only a handle that was read properly gets a
    // close.
    RETURN_IF_ERROR(client_.CheckFields(answer));
    hasHandle_ = true;
    state_ = State::Moving;
    // After an interrupt during the opening the local side stays unopened and no start is raised;
    // the next step in Moving goes straight to the close.
    if (IsAttended()) {
        RETURN_IF_ERROR(OnOpened(remote_));
        hasStarted_ = true;
        client_.Raise(sftp_events::kStartTransfer, direction_, order_.localFile.c_str(),
                      order_.remoteFile.c_str());
    }
    return 0;
}

// --- Moving ---

std::size_t SftpTransfer::Depth() const {
    return static_cast<std::size_t>(
        order_.settings.pipelines ? std::max(order_.settings.maxOutstanding, 1) : 1);
}

// What is under way beyond the capacity of the path piles up in the server, and OpenSSH copies the
// whole pile for each packet that it adds: with 16 MiB of reads it sends at a tenth of its speed.
std::size_t SftpTransfer::LimitDepth(std::size_t depth, std::size_t leastBytes,
                                     std::uint64_t roundTripMillis) const {
    constexpr std::size_t kMostBytes = 8 * 1024 * 1024;
    constexpr std::size_t kBytesPerMillisecond = 200 * 1024;
    // At 10 ms this is 2,048,000 bytes, or 62 blocks of 32768 for one file, and 12 each when five
    // share the path. From 41 ms on the cap of 8 MiB holds.
    const std::size_t bytes =
        std::clamp<std::size_t>(roundTripMillis * kBytesPerMillisecond, leastBytes, kMostBytes);
    constexpr std::size_t kAlwaysAllowed = 8;
    const auto files = static_cast<std::size_t>(
        order_.isQueued ? std::max(order_.settings.simultaneousTransfers, 1) : 1);
    const auto blockSize = static_cast<std::size_t>(order_.settings.maxFileData);
    return std::min(depth, std::max(bytes / files / blockSize, kAlwaysAllowed));
}

void SftpTransfer::ReportBlock(std::uint64_t position, std::uint64_t done, std::uint64_t total,
                               std::string_view block) {
    __extension__ using Wide = unsigned __int128;
    // The wide type keeps the product with 100 from overflowing. 50 of 200 gives 25, 300 of 200 is
    // held at 100, and an unknown total gives -1.
    const int percent =
        total == 0 ? -1 : static_cast<int>(Wide{std::min(done, total)} * 100 / total);
    client_.Raise(sftp_events::kTransfer, direction_, order_.localFile.c_str(),
                  order_.remoteFile.c_str(), static_cast<std::int64_t>(position), percent, block,
                  &isCancelled_);
}

int SftpTransfer::MoveData() {
    bool isComplete = false;
    RETURN_IF_ERROR(IsAttended() ? Move(isComplete) : 0);
    if (!isComplete && !isInterrupted_) {
        return 0;
    }
    // The local side closes before the remote one, so its failure still counts as a failure of the
    // transfer. From version 4 on the times go by handle and so must precede the close; earlier
    // versions set them in OnClosed.
    RETURN_IF_ERROR(CloseLocalSide(!isInterrupted_));
    if (client_.Version() < 4 || !SendTimes()) {
        SendClose();
    }
    return 0;
}

// --- Closing ---

void SftpTransfer::CloseStream() {
    // hasStarted_ is tested before the exchange, so a call before the start does not mark the
    // stream as closed.
    if (hasStarted_ && !std::exchange(isStreamClosed_, true) && order_.stream != nullptr &&
        order_.closesStream && client_.IsAlive()) {
        order_.stream->Close();
    }
}

bool SftpTransfer::SendTimes() {
    SshWriter request = SetAttributesRequest(client_.Version(), order_.remotePath, handle_);
    if (isInterrupted_ || failure_.code != 0 || !AppendRemoteTimes(request)) {
        return false;
    }
    state_ = State::SettingTimes;
    control_ = client_.SendRequest(request.View());
    return true;
}

void SftpTransfer::SendClose() {
    // Cleared before the answer comes, so a failure while closing makes Fail finish instead of
    // sending a second close.
    hasHandle_ = false;
    state_ = State::Closing;
    control_ = client_.SendRequest(SshWriter(kClose).Text(handle_).View());
}

// A server may find out only now that it cannot store an upload.
int SftpTransfer::OnClosed() {
    SftpAnswer answer;
    const int code = TakeAnswer(sftp_expect::kClosed, answer);
    RETURN_IF_ERROR(direction_ == sftp_events::kUpload ? code : 0);
    if (client_.Version() >= 4 || !SendTimes()) {
        End();
    }
    return 0;
}

// An empty file that a failed upload has created would refuse the next one.
void SftpTransfer::End() {
    // Only a file that this transfer was to create may be removed. The other modes can have worked
    // on one that was there before.
    if (OpenMode() != SftpOpenMode::CreateNew || (failure_.code == 0 && !isInterrupted_)) {
        return Finish();
    }
    state_ = State::Measuring;
    control_ = client_.SendRequest(StatRequest(client_.Version(), order_.remotePath).View());
}

void SftpTransfer::OnMeasured() {
    SftpAnswer answer;
    SftpAttributes left;
    // The file goes only if its size is known to be zero; a refusal, unreadable attributes or any
    // data leave it in place.
    if (TakeAnswer(sftp_expect::kAttributes, answer) != 0 ||
        !left.Decode(answer.fields, client_.Version()) || !left.HasSize() || left.size > 0) {
        return Finish();
    }
    state_ = State::Removing;
    control_ = client_.SendRequest(SshWriter(kRemove).Text(order_.remotePath).View());
}

void SftpTransfer::Finish() {
    state_ = State::Finished;
    if (failure_.code != 0 || !hasStarted_ || (isInterrupted_ && !order_.settings.pipelines)) {
        return;
    }
    // Taken before the event, since a handler may call Interrupt, which must not cost a complete
    // transfer its AfterEnd.
    const bool isWhole = !isInterrupted_;
    client_.Raise(sftp_events::kEndTransfer, direction_, order_.localFile.c_str(),
                  order_.remoteFile.c_str());
    if (isWhole) {
        AfterEnd();
    }
}
