// The request's side.
#include "http/HttpExchange.h"

#include <algorithm>

namespace {

// The step of the progress events when the caller has set no chunk size.
constexpr std::size_t kUsualPieceSize = 16384;
// For the answer to the question how to log in.
constexpr std::uint64_t kLongestQuestionMillis = 10000;

}  // namespace

// The serial is that of the connection at the start; once the client's differs, the exchange
// counts its connection as lost. A silent end may be forgiven in two cases: a question for the
// challenge, and a kept connection that carries no login.
HttpExchange::HttpExchange(HttpClient& client)
    : client_(client),
      response_(client.response_),
      serial_(client.ConnectionSerial()),
      mayBeUnheard_(client.action_->asksForChallenge ||
                    (serial_ == client.keptConnection_ && !client.connectionHasLogin_)) {}

bool HttpExchange::HasFailed() const {
    return client_.HasFailed();
}

int HttpExchange::Send() {
    const RequestBody& body = client_.body_;
    const bool withBody = client_.HasBody() && !client_.action_->asksForChallenge;
    // Begin still hears of an empty body through withBody, while sendsBody_ asks whether blocks
    // and upload events are to follow.
    sendsBody_ = withBody && (body.Length() > 0 || body.HasSource() || FramesEmptyBody());
    client_.Observe(HttpStep::Sending);
    int code = Begin(client_.Method(), withBody);
    client_.SetAcceptData(true);
    if (code == 0) {
        code = sendsBody_ ? SendBody() : SendWithoutBody();
    }
    if (code == 0) {
        client_.Observe(HttpStep::Sent);
    }
    // A stopped upload is no failure yet. WaitForResponse reads the reply first and then decides.
    return code == kUploadStopped ? client_.CheckOperation() : client_.FailWithLastError(code);
}

int HttpExchange::SendWithoutBody() {
    RETURN_IF_ERROR(client_.CheckOperation());
    // The empty last block lets out a head that Begin has held back for the first block.
    RETURN_IF_ERROR(SendBlock({}, true));
    isSent_ = true;
    if (client_.order_.options.alwaysFireStartTransfer) {
        client_.NotifyStartTransfer(kHttpUpload);
        client_.NotifyEndTransfer(kHttpUpload);
    }
    return client_.CheckOperation();
}

int HttpExchange::SendBody() {
    const RequestBody& body = client_.body_;
    client_.LogJoinedVerbose("Preparing PostData");
    client_.NotifyStartTransfer(kHttpUpload);
    client_.LogJoinedVerbose("Sending Body");
    if (body.IsInPostData()) {
        Trace(body.PostData());
    }
    client_.sentBody_.Recycle();
    // Stands before the first block, so that no byte of the body has left when the exchange ends
    // as unheard. The flag is set before the close, which makes IsOver true and keeps OnClosed
    // from recording a failure.
    if (mayBeUnheard_ && client_.IsSilent()) {  // the handlers have taken too long
        isUnheard_ = true;
        client_.CloseConnection();
        return kUploadStopped;
    }
    // Outside the loop, because an empty body that needs framing must still send one block.
    RETURN_IF_ERROR(SendNextBlock());
    while (!body.IsAtEnd()) {
        RETURN_IF_ERROR(TakeEarlyReply());
        RETURN_IF_ERROR(SendNextBlock());
    }
    isSent_ = true;
    client_.NotifyEndTransfer(kHttpUpload);
    return client_.CheckOperation();
}

// A block holds whole pieces, and many of them leave in one send.
int HttpExchange::SendNextBlock() {
    RETURN_IF_ERROR(client_.CheckOperation());
    RequestBody& body = client_.body_;
    const HttpOptions& options = client_.order_.options;
    // Read before Next and used after the send, for it must describe this block and not the one
    // that follows.
    const bool isPostData = body.IsInPostData();
    const bool hasOwnSize = options.useChunkedEncoding && options.chunkSize > 0;
    pieceSize_ = hasOwnSize ? static_cast<std::size_t>(options.chunkSize) : kUsualPieceSize;
    sourceName_ = body.SourceName();
    // Rounds down to whole pieces. Were kBlockSize 65536, a chunk size of 3000 would give 21
    // pieces, or 63000 bytes; a chunk size above kBlockSize gives one piece.
    const std::size_t pieces = std::max<std::size_t>(RequestBody::kBlockSize / pieceSize_, 1);
    std::string_view block;
    if (const int code = body.Next(block, pieces * pieceSize_); code != 0) {
        return Fail(code, RequestBody::Describe(code));
    }
    RETURN_IF_ERROR(client_.CheckOperation());
    RETURN_IF_ERROR(SendBlock(block, body.IsAtEnd()));
    if (!block.empty() && (isPostData || options.keepsTranscript)) {
        client_.LogBytes(block, "RequestBody");
    }
    if (options.keepsTranscript && client_.sentBody_.Append(block) != 0) {
        return client_.Fail(kOutOfMemory);
    }
    return 0;
}

// A peer that takes all we send never makes us wait, and waiting is where replies are read and
// the deadline is met.
int HttpExchange::TakeEarlyReply() {
    client_.DrainEvents();
    if (MustStopUpload()) {
        return kUploadStopped;
    }
    const bool isLate =
        client_.Settings().absoluteTimeout && platform::Ticks() >= client_.Clock().deadline;
    return isLate ? client_.Fail(kTimedOut) : 0;
}

// With 40000 bytes in pieces of 16384, the events report 16384, 32768 and 40000 more than before.
// The piece size must be above 0, or the loop would not end.
int HttpExchange::ReportProgress(std::size_t count, std::size_t pieceSize) {
    for (std::size_t done = 0; done < count; done += pieceSize) {
        bytesSent_ += static_cast<std::int64_t>(std::min(pieceSize, count - done));
        client_.OnTransferProgress(bytesSent_, 0);
        RETURN_IF_ERROR(client_.CheckOperation());
    }
    return 0;
}

void HttpExchange::Trace(std::string_view bytes) {
    if (client_.order_.options.debugTrace) {
        client_.FireTransfer(kHttpUpload, std::ssize(bytes), -1, bytes);
    }
}

// While another instance's handler works, the last bytes leave, and the reply and the close may
// come before this wait sees any of it.
int HttpExchange::WaitUntilSent() {
    // Set before the flush, since a close that comes during it or during the wait needs the flag
    // to count the request as arrived.
    isOnItsWay_ = true;
    int code = Flush();
    if (code == 0 && client_.HasUnsentOutput()) {
        code = WaitToSend([&] { return !client_.HasUnsentOutput(); });
    }
    // OnClosed may have set isSent_ meanwhile; then the stop that the wait reports no longer
    // matters.
    return isSent_ && !HasFailed() ? 0 : code;
}

int HttpExchange::StopUpload(int code, std::string_view text) {
    uploadFailure_ = code;
    uploadFailureText_ = text;
    return kUploadStopped;
}

// A server may refuse the body and close at once: its reply is then still there to be read.
int HttpExchange::StopUploadAfterSend(int code) {
    // An error that has a socket description is kept for later, in case a reply explains it.
    // Others end the action at once.
    return DescribeSocketError(code) != nullptr ? StopUpload(code, client_.LastErrorText())
                                                : client_.FailWithLastError(code);
}

int HttpExchange::WaitForResponse() {
    client_.Observe(HttpStep::Waiting);
    RETURN_IF_ERROR(client_.CheckOperation());
    // The limit concerns the status line alone: once that is there, isUnanswered stays false and
    // the rest of the reply may take longer.
    const std::uint64_t tiredAt = EndOfPatience();
    const auto isUnanswered = [&] {
        return response_.statusLine.empty() && platform::Ticks() >= tiredAt;
    };
    const int code = client_.WaitUntil(
        [&] { return IsOver() || IsConnectionLost() || isUnanswered(); }, tiredAt);
    RETURN_IF_ERROR(client_.FailWithLastError(code));
    RETURN_IF_ERROR(client_.CheckOperation());
    // Neither over nor lost means that patience has run out. As above, the flag goes first, so
    // that the abort is not taken for a failure.
    if (!IsOver() && !IsConnectionLost()) {
        isUnheard_ = true;
        client_.Abort(0);
    }
    if (isUnheard_) {
        return client_.CheckOperation();
    }
    // A whole 200 after a broken upload yields the recorded cause, whereas a whole 413 counts as
    // the answer and returns 0.
    if (isComplete_ && !isSent_ && response_.statusCode < 300 && uploadFailure_ != 0) {
        return Fail(uploadFailure_, uploadFailureText_);
    }
    const bool isWhole = isComplete_ && !response_.statusLine.empty();
    return isWhole && (isSent_ || response_.statusCode >= 300)
               ? 0
               : client_.Fail(kHttpConnectionClosed);
}

// Some servers never answer HEAD. They are to get the message while there is time for it.
std::uint64_t HttpExchange::EndOfPatience() const {
    if (!client_.action_->asksForChallenge) {
        return kNever;
    }
    const std::uint64_t now = platform::Ticks();
    // The larger of the two keeps the unsigned difference from wrapping when the deadline has
    // passed. With 8000 ms left the wait is 4000, with 60000 left it is capped at 10000.
    const std::uint64_t left = std::max(client_.CallersDeadline(), now) - now;
    return now + std::min(left / 2, kLongestQuestionMillis);
}

bool HttpExchange::Finish() {
    output_.Close();  // still open only after a failure
    const bool isOld = response_.version == "HTTP/1.0" && !offersKeepAlive_;
    // Release stands last, so it is asked only when nothing else speaks against keeping the
    // connection. An HTTP/1.0 reply needs an explicit keep-alive.
    return isComplete_ && isSent_ && !mustClose_ && !isOld && !IsConnectionLost() && Release();
}
