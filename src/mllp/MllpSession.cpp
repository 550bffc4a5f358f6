/*
 * Runs one MLLP conversation over a socket. Send builds a frame from the input data or file,
 * passes it to the sender and, in version 2, can wait for the answer, while OnDataIn feeds the
 * receiver, whose callbacks raise events and update the state that those waits look at. An
 * acknowledgement arrives only as positive or negative, so it is matched to its message by
 * counting with `asked_`, `answered_` and `givenUp_`. Event handlers run inside these calls and
 * may send or close, so methods that go on after an event compare the socket's connection serial
 * with the one they started with.
 */
#include "mllp/MllpSession.h"

#include <algorithm>
#include <string>
#include <utility>

#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kNegativeAnswer{670,
                                  "Negative commit acknowledgement (NAK) received from server."};
constexpr Failure kNeedsTimeout{702,
                                "This operation cannot be performed in a non-blocking manner."};
constexpr Failure kNotConnected{1117, "Action impossible while not connected."};
constexpr Failure kDropped{1120, "Connection dropped by remote host."};
constexpr Failure kNoAnswer{-1,
                            "Timeout. The peer may speak version 1 of MLLP, which has no commit "
                            "acknowledgements: see Version."};

// A peer that leaves so many acknowledgements untaken is not read until it takes them.
constexpr std::size_t kMostUnsentAcknowledgements = 1024;

}  // namespace

// Enters a Waiter from the stack of Send into the list and takes it out on every way out, early
// error returns included, so that no pointer outlives its Waiter. A copy would take it out too
// early, hence none can be made.
class MllpSession::WaiterScope {
public:
    WaiterScope(std::vector<Waiter*>& waiters, Waiter& waiter)
        : waiters_(waiters), waiter_(waiter) {
        waiters_.push_back(&waiter_);
    }
    WaiterScope(const WaiterScope&) = delete;
    WaiterScope& operator=(const WaiterScope&) = delete;
    ~WaiterScope() { std::erase(waiters_, &waiter_); }

private:
    std::vector<Waiter*>& waiters_;
    Waiter& waiter_;
};

// The settings are held by reference and must outlive the session. A handler that changes them
// therefore affects an exchange that is already running.
MllpSession::MllpSession(const MllpSettings::Values& settings, TcpSocket& client)
    : settings_(settings), socket_(client), component_(client) {}

MllpSession::MllpSession(const MllpSettings::Values& settings, DaemonConnection& connection,
                         ObjectBase& server)
    : settings_(settings), socket_(connection), connection_(&connection), component_(server) {}

// --- Sending ---

int MllpSession::SetInputData(std::string_view bytes) {
    // PrepareFrame prefers the file whenever one is named, so new data would never be sent if the
    // name stayed.
    if (!bytes.empty()) {
        inputFile_.Clear();
    }
    return inputData_.Assign(bytes);
}

int MllpSession::Send() {
    std::shared_ptr<MllpFrame> frame;
    RETURN_IF_ERROR(PrepareFrame(frame));
    // Described now, because handlers that run before this is logged may replace the input.
    const std::string source = DescribeSource(*frame);
    socket_.ClearInterruptRequest();
    socket_.StartTimeoutClock();
    if (connection_ == nullptr && !holdsReading_) {
        socket_.SetAcceptData(true);  // a Connect that waits holds it through its events
    }
    RETURN_IF_ERROR(TakeWhatCameBefore(*frame));
    // Read only after TakeWhatCameBefore, which delivers data to handlers; the waits below compare
    // against this value to notice a close.
    const std::uint64_t serial = socket_.ConnectionSerial();
    const bool isAnswered = settings_.version == 2;
    // The number is the message's place in the order of acknowledgements: with `asked_` at 3 the
    // message becomes 3, and OnAckIn settles it when `answered_` has reached 3. Under version 1 it
    // is kNever, which the count does not reach.
    Waiter waiter{isAnswered ? asked_++ : kNever, std::string(FindControlId(frame->Start())), {}};
    const WaiterScope scope(waiters_, waiter);
    if (isAnswered) {
        answers_.NoteSent(waiter.controlId);
    }

    // Before any event, whose handler may change the content or send a message of its own.
    RETURN_IF_ERROR(HandleFault(sender_.Send(frame)));
    Log(1, "Beginning outgoing data transfer.");
    Log(2, source.c_str());
    // With a timeout of 0 this does not wait for the output; OnWritable flushes what is left.
    int code = socket_.GetTimeout() != 0 ? WaitUntilSent(frame, serial) : 0;
    if (code == 0 && isAnswered && !socket_.IsReceiving() && CanBeAnswered(waiter)) {
        code = WaitForAnswer(waiter, serial);
    }
    if (code == 0) {
        Log(1, "Sent data successfully.");
    } else if (isAnswered && !waiter.positive && serial == socket_.ConnectionSerial()) {
        // A frame that has started may still be acknowledged, so its number stays in the count and
        // is only given up. One that never started must leave the count, or each later
        // acknowledgement would go to the wrong message. After a close, OnClosed has already
        // settled the count, hence the check of the serial.
        frame->IsStarted() ? GiveUp(waiter) : Forget(waiter);
    }
    return code;
}

// What has come so far answers what was sent before; a close that has come would lose the message.
int MllpSession::TakeWhatCameBefore(MllpFrame& frame) {
    // If message 0 timed out, `givenUp_` is 1 and `answered_` is 0, so an acknowledgement is still
    // owed. The next Send then delivers what has arrived, and drops the connection if the late
    // acknowledgement is not among it.
    if (socket_.IsReceiving() || (!OwesAnswer() && !socket_.MayHaveBeenClosed())) {
        return 0;
    }
    if (frame.KeepContent() != 0) {  // handlers may set the next one
        return socket_.ReportFailure(kOutOfMemory);
    }
    RETURN_IF_ERROR(socket_.DeliverArrived());
    if (OwesAnswer()) {  // it would pass for the answer to this one
        socket_.Abort(0);
        return socket_.ReportFailure(kNotConnected);
    }
    return 0;
}

int MllpSession::PrepareFrame(std::shared_ptr<MllpFrame>& frame) {
    const bool isAccepted = connection_ == nullptr || connection_->IsAccepted();
    if (!socket_.IsConnected() || !isAccepted || isCut_ || closesAfterAnswer_) {
        return socket_.ReportFailure(kNotConnected);
    }
    // With a timeout of 0, Send may return before the frame has left. A client may not send a file
    // that way; a server's connection may, and HandleFault reports a later read error through an
    // event. A second message is refused while one is unsent, with a code that tells whether that
    // one is a file.
    if (socket_.GetTimeout() == 0) {
        if (!inputFile_.IsEmpty() && connection_ == nullptr) {
            return socket_.ReportFailure(kNeedsTimeout);
        }
        if (sender_.HasUnsentMessage()) {
            return sender_.HasUnsentFile() ? socket_.ReportFailure(kBusySendingFile)
                                           : socket_.ReportSocketError(kWouldBlock);
        }
    }
    frame = std::make_shared<MllpFrame>(settings_, inputData_.View());
    if (inputFile_.IsEmpty()) {
        return 0;
    }
    (void)frame->OpenFile(inputFile_.View(), CodePage());
    return ReportFileFailure(frame->Failure());
}

int MllpSession::ReportFileFailure(const MllpFrame::FileFault& fault) {
    if (fault.code == 0) {
        return 0;
    }
    const bool isMissing = fault.code == kFileCannotOpen;
    return socket_.ReportFailure(
        fault.code, {isMissing ? "Cannot open file for reading." : "Error reading file.", " (",
                     fault.file, ")"});
}

std::string MllpSession::DescribeSource(const MllpFrame& frame) const {
    if (settings_.logLevel < 2) {
        return {};
    }
    return frame.IsFile()
               ? "Sending data from the input file \"" + std::string(inputFile_.View()) + "\"."
               : "Sending data from InputData (" + std::to_string(inputData_.Length()) + " bytes).";
}

// Notifications move the frame on, and never this wait, which may lie deep in the stack.
int MllpSession::WaitUntilSent(const std::shared_ptr<MllpFrame>& frame, std::uint64_t serial) {
    const auto isOpen = [&] { return serial == socket_.ConnectionSerial(); };
    // The sender must have passed on the whole frame and the socket must have written it out. The
    // qualified call asks TcpSocket itself, past any override.
    const auto isOut = [&] { return frame->IsSent() && !socket_.TcpSocket::HasUnsentOutput(); };
    // While a receive loop runs, CloseAfterFault leaves the connection of a departed peer open, so
    // the serial does not change yet and `isCut_` has to end the wait.
    const auto isLost = [&] {
        return socket_.HasFailedWhileReceiving() || (isCut_ && socket_.IsReceiving());
    };
    const int code = socket_.WaitUntil([&] { return !isOpen() || isOut() || isLost(); });
    // Looked at before the code of the wait: a frame that was passed on in full, with no output
    // lost in the close, counts as sent even though the connection is gone.
    if (!isOpen()) {
        RETURN_IF_ERROR(ReportFileFailure(frame->Failure()));
        return frame->IsSent() && !lostOutput_ ? 0 : socket_.ReportFailure(kDropped);
    }
    if (code == 0) {
        return isOut() ? 0 : socket_.ReportFailure(kDropped);
    }
    // Nothing of the frame is on the wire, so it can be taken back and the connection stays
    // usable.
    if (!frame->IsStarted()) {
        sender_.Withdraw(frame);
        return code;
    }
    // Half a frame would merge with the next one.
    return socket_.AbortAfterFailure(code, code);
}

// Under version 1 the answer is known by the control id alone.
bool MllpSession::CanBeAnswered(const Waiter& waiter) const {
    return !answers_.IsVersion1() || !waiter.controlId.empty();
}

// What comes meanwhile does not extend the wait: a peer that mistakes our acknowledgements for
// messages answers each of them.
int MllpSession::WaitForAnswer(const Waiter& waiter, std::uint64_t serial) {
    if (!answers_.IsVersion1()) {
        Log(1, "MLLP version 2 protocol in use; must wait for a commit acknowledgement.");
    }
    const std::uint64_t start = platform::Ticks();
    // Measured from the start of this wait. A timeout of 30 means 30000 ticks in seconds and 30 in
    // milliseconds; 0 or less never makes it late. It is read anew each time, so a change by a
    // handler takes effect at once.
    const auto isLate = [&] {
        const std::uint64_t unit = socket_.Settings().timeoutInMilliseconds ? 1 : 1000;
        const int timeout = std::max(socket_.GetTimeout(), 0);
        return timeout != 0 && platform::Ticks() - start >= unit * static_cast<unsigned>(timeout);
    };
    const auto isOpen = [&] { return serial == socket_.ConnectionSerial(); };
    // A message that carries our control id is enough only if the peer is known to speak version 1
    // or the connection has closed. Until then the commit acknowledgement may still follow, and it
    // decides.
    const auto isAnswered = [&] {
        return waiter.positive || (waiter.answer && (answers_.IsVersion1() || !isOpen()));
    };
    // OnAckIn and NoteAnswer fill in the waiter through `waiters_` while this runs, although it is
    // const here.
    int code = socket_.WaitUntil([&] { return isAnswered() || !isOpen() || isLate(); });
    if (code == 0 && !isAnswered() && isOpen()) {
        (void)socket_.DeliverArrived();  // a slow handler may have kept us from looking
        code = isAnswered() || !isOpen() ? 0 : socket_.ReportFailure(kTimedOut);
    }
    if (code != 0) {
        return ReportNoAnswer();
    }
    if (!isAnswered()) {
        return socket_.ReportFailure(kDropped);
    }
    const bool positive = waiter.positive.value_or(waiter.answer.value_or(false));
    if (!waiter.positive) {
        Log(1, "The peer speaks version 1 of MLLP, and has answered with a message.");
    } else {
        Log(1, positive ? "Received a positive commit acknowledgement (ACK)."
                        : "Received a negative commit acknowledgement (NAK).");
    }
    return positive ? 0 : socket_.ReportFailure(kNegativeAnswer);
}

int MllpSession::ReportNoAnswer() {
    // Both ways return the same code. Only the text differs: the hint at version 1 is left out
    // after an interruption, or when the peer has shown that it speaks version 2.
    if (!socket_.WasInterrupted() && !answers_.IsVersion2()) {
        return socket_.ReportFailure(kNoAnswer);
    }
    return kNoAnswer.code;  // the text is that of the wait
}

void MllpSession::GiveUp(const Waiter& waiter) {
    // The maximum keeps the mark from moving back when nested Sends fail from the inside out:
    // giving up message 2 sets it to 3, and giving up message 1 afterwards leaves it there.
    givenUp_ = std::max(givenUp_, waiter.message + 1);
}

// The message has never left, so those behind it move up.
void MllpSession::Forget(const Waiter& waiter) {
    // With `asked_` at 3, forgetting message 1 makes it 2, turns a waiter for message 2 into one
    // for 1, and lowers `givenUp_` only if it was above 1. Waiters with kNever have no place in
    // the order and keep it.
    --asked_;
    givenUp_ -= givenUp_ > waiter.message ? 1 : 0;
    for (Waiter* other : waiters_) {
        other->message -= other->message > waiter.message && other->message != kNever ? 1 : 0;
    }
}

void MllpSession::OnAckIn(bool positive) {
    answers_.NoteAcknowledgement();
    // The acknowledgement belongs to the oldest unanswered message, and is counted even if nobody
    // waits for that one any more. A surplus one settles no waiter but still raises the event.
    if (answered_ < asked_) {
        for (Waiter* waiter : waiters_) {
            if (waiter->message == answered_) {
                waiter->positive = positive;
            }
        }
        ++answered_;
    }
    // Emptied before the event, so that acknowledgements postponed by its handler start a new
    // list. The old ones go out afterwards in their order, and only while the same connection is
    // open.
    const std::vector<bool> postponed = std::exchange(postponed_, {});
    const std::uint64_t serial = socket_.ConnectionSerial();
    Raise(mllp_events::kAckIn, positive ? 1 : 0);
    for (const bool ours : postponed) {
        if (serial == socket_.ConnectionSerial()) {
            receiver_.Acknowledge(ours);
        }
    }
}

void MllpSession::OnStartTransfer() {
    answers_.StartMessage();
    Raise(mllp_events::kStartTransfer);
}

void MllpSession::OnTransfer(std::int64_t messageBytes, std::string_view content) {
    if (settings_.version == 2) {
        answers_.AddContent(content);
    }
    Raise(mllp_events::kTransfer, messageBytes, content);
}

void MllpSession::OnEndTransfer() {
    if (settings_.version == 2) {
        NoteAnswer();
    }
    // Set before the event, so that a close during its handler is put off by PostponeClose.
    // NoteAnswer runs earlier because it may change what `answers_` says about the peer's version.
    owesAnswer_ = settings_.version == 2 && WantsAcknowledgements();
    Raise(mllp_events::kEndTransfer);
    // The handler may have switched to version 1, which has no acknowledgements. The `&=` also
    // keeps a flag that was cleared meanwhile from being set again.
    owesAnswer_ &= settings_.version == 2;
}

void MllpSession::NoteAnswer() {
    const Hl7Answer answer = answers_.FindAnswerToUs();
    for (Waiter* waiter : waiters_) {
        if (answer.isOne && waiter->controlId == answer.controlId) {
            waiter->answer = answer.positive;
        }
    }
    // Can be set without a matching waiter. It makes PostponesAcknowledgement hold back our
    // acknowledgement of this message.
    isAnswer_ = answer.isOne || answers_.IsTalkingPastUs();
    if (isAnswer_) {
        answers_.NoteAnswer();
    }
}

// A peer of version 1 would take it for a message and answer that. Later ones wait behind it.
bool MllpSession::PostponesAcknowledgement(bool positive) {
    if (!isAnswer_ && postponed_.empty()) {
        return false;
    }
    // Nothing will be sent for now, so a close must not be put off for it.
    owesAnswer_ = false;
    postponed_.push_back(positive);
    return true;
}

void MllpSession::SendAcknowledgement(bool positive) {
    owesAnswer_ = false;
    // Half a frame is on the wire, and the byte would land inside its content.
    if (isCut_) {
        return;
    }
    HandleFault(sender_.SendAcknowledgement(settings_, positive));
    // Reading stops at 1024 unsent acknowledgements, which bounds the queue for a peer that sends
    // but does not read. OnWritable resumes it at 1023.
    if (sender_.UnsentAcknowledgements() >= kMostUnsentAcknowledgements) {
        holdsReading_ = true;
        socket_.SetAcceptData(false);
    }
}

void MllpSession::OnWritable() {
    HandleFault(sender_.Flush());
    if (holdsReading_ && sender_.UnsentAcknowledgements() < kMostUnsentAcknowledgements) {
        holdsReading_ = false;
        socket_.SetAcceptData(true);
    }
}

// Where only acknowledgements are lost, the peer has gone: its close follows its last message.
int MllpSession::HandleFault(const MllpSender::Fault& fault) {
    if (fault.code == 0 || !fault.lostMessage) {
        return fault.code;
    }
    const std::uint64_t serial = socket_.ConnectionSerial();
    ReportFileFailure(fault.ofFile);
    // Kept because the event and the close below may replace the socket's last error; it is put
    // back for the handler's caller and again at the end.
    const std::string text = socket_.LastErrorText();
    isCut_ = true;  // nothing may follow the frame, whatever the handlers try
    // Only an event can tell of a file whose Send has long returned.
    if (fault.lostFile && connection_ != nullptr && socket_.GetTimeout() == 0) {
        const std::string id = connection_->IdText();
        const std::string& file = fault.ofFile.file;
        OnError(fault.code, ("[" + id + "] Error reading/sending file data." +
                             (file.empty() ? "" : " (" + file + ")"))
                                .c_str());
        socket_.SetErrorText(text);
    }
    // The handler of the error event may have closed the connection already, and a new one must
    // not suffer for the old fault.
    if (serial == socket_.ConnectionSerial()) {
        CloseAfterFault(fault);
    }
    return socket_.ReportFailure(fault.code, text);
}

// A peer that has gone counts its messages as sent, so they are delivered first. A receive loop
// that is running does that, and then meets the close by itself.
void MllpSession::CloseAfterFault(const MllpSender::Fault& fault) {
    // A file that cannot be read is our own fault, so it leads to an abort even if the socket has
    // failed as well.
    const bool hasPeerGone = fault.ofFile.code == 0 && (socket_.GetSocket().Failure() != 0 ||
                                                        fault.code == platform::kNotConnected);
    if (!hasPeerGone) {
        socket_.Abort(fault.code);
    } else if (!socket_.IsReceiving()) {
        socket_.DoClose(fault.code);
    }
}

// --- Receiving ---

void MllpSession::OnDataIn(std::string_view bytes) {
    receiver_.ProcessData(bytes);
    // Restarted with every arrival, so the limit applies to silence inside a frame and not to the
    // length of the whole transfer.
    RestartReceiveClock();
    // Carries out a close that PostponeClose put off, now that the receiver has dealt with the
    // bytes. With `owesAnswer_` cleared first, PostponeClose no longer puts it off.
    if (closesAfterAnswer_ && socket_.IsAlive()) {
        owesAnswer_ = false;
        socket_.DoClose(0);
    }
}

void MllpSession::RestartReceiveClock() {
    // Outside a frame, or with a limit of 0 or less, the 0 seconds mean that there is no deadline.
    const int seconds = receiver_.IsInFrame() ? std::max(settings_.receiveTimeoutSeconds, 0) : 0;
    receiveDeadline_ = WaitClock::After(seconds, false);
}

void MllpSession::CheckReceiveTimeout() {
    if (receiveDeadline_ == kNever || platform::Ticks() < receiveDeadline_) {
        return;
    }
    // The peer is not to blame for bytes that we have not got round to.
    if (settings_.receiveTimeoutSeconds <= 0 || socket_.IsReceiving() || socket_.HasUnreadInput()) {
        return RestartReceiveClock();
    }
    // The frame and the deadline are gone before the event, so a handler that gets back here does
    // not report the same timeout twice.
    receiver_.Abandon();
    receiveDeadline_ = kNever;
    OnError(kMllpFramingError,
            connection_ == nullptr
                ? "Receive Timeout. Server failed to send full data block; data received as part "
                  "of the current incoming transfer may be invalid and will be ignored."
                : "Receive Timeout. Client failed to send full data block; data received as part "
                  "of the current incoming transfer may be invalid and will be ignored.");
}

void MllpSession::OnClosed() {
    // Noted for WaitUntilSent, which looks at it after the close to tell a sent frame from a lost
    // one.
    lostOutput_ = socket_.TcpSocket::HasUnsentOutput();
    receiver_.Abandon();
    sender_.Clear();
    receiveDeadline_ = kNever;
    holdsReading_ = isCut_ = owesAnswer_ = closesAfterAnswer_ = false;
    // The marks catch up with `asked_` instead of going back to 0, because Sends of the closed
    // connection may still be on the stack. If it is 5, the next message gets 5 and cannot be
    // mistaken for an old waiter's 4.
    givenUp_ = answered_ = asked_;
    answers_ = {};
    postponed_.clear();
}

// --- Events ---

void MllpSession::OnError(int code, const char* text) {
    RaiseEither(kErrorEvent, daemon_events::kError, code, text);
}

void MllpSession::Log(int level, const char* text) {
    if (level <= settings_.logLevel) {
        RaiseEither(kLogEvent, daemon_events::kLog, level, text, level == 1 ? "INFO" : "VERBOSE");
    }
}
