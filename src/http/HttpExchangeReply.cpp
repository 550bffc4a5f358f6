// The response's side.
#include "http/HttpExchange.h"

namespace {

constexpr char kCannotWrite[] = "Error writing to LocalFile.";

// These two mean that the connection broke off without an orderly end.
bool IsAbruptClose(int code) {
    return code == platform::kConnectionReset || code == platform::kConnectionAborted;
}

}  // namespace

// The first byte proves that the server has heard the request, so a later close is no longer
// forgiven. While isReceiving_ is set, a close from within a handler cannot pass for the end of
// the body.
void HttpExchange::Receive(std::string_view bytes) {
    if (HasFailed()) {
        return;
    }
    mayBeUnheard_ = false;
    isReceiving_ = true;
    const int code = Parse(bytes);
    isReceiving_ = false;
    // A code other than 0 also comes from a reading that was stopped on purpose, and costs just
    // the connection. If a handler has closed or replaced that already, the abort would hit the
    // wrong one.
    if (code != 0 && !IsConnectionLost()) {
        client_.Abort(0);
    }
}

int HttpExchange::FailReply(int code, std::string_view text) {
    // The code still reaches Receive, which drops the connection, but the client records no
    // failure.
    return isComplete_ ? code : Fail(code, text);
}

// EndByClose goes first, since it may complete a reply that ends with the connection, and isSent_
// depends on that. A whole reply plus the confirmed arrival of the request then count as sent.
void HttpExchange::OnClosed(int code, bool byPeer, bool isConfirmed) {
    const bool hasArrived = isOnItsWay_ && isConfirmed;
    if (!IsOver()) {
        EndByClose(code, byPeer, sendsBody_ && hasArrived);
    }
    isSent_ |= isComplete_ && hasArrived;
}

// Whoever has a whole message may have stored it, and would store its repetition too.
void HttpExchange::EndByClose(int code, bool byPeer, bool mayBeTaken) {
    // Code 0 is an orderly close, which counts here just when the peer made it; a reset or an
    // abort counts in either case.
    if (mayBeUnheard_ && !mayBeTaken && (code == 0 ? byPeer : IsAbruptClose(code))) {
        isUnheard_ = true;
    } else if (code == 0 && byPeer && !isReceiving_ && EndsAtClose()) {
        // EndResponse raises events, so the exchange is marked as receiving here just as in
        // Receive.
        isReceiving_ = true;
        EndResponse();
        isReceiving_ = false;
    } else if (code == 0 || (IsAbruptClose(code) && !EndsAtClose())) {
        // A reply with an end of its own was cut off. Where the close itself marks the end, a
        // reset keeps its own code in the branch below, because the body may be incomplete.
        client_.Fail(kHttpConnectionClosed);
    } else {
        Fail(code, client_.DescribeResult(code));
    }
}

int HttpExchange::OnInterimReply() {
    client_.Observe(HttpStep::InterimReply);
    return client_.CheckOperation();
}

int HttpExchange::OnStatusLine(std::string_view line, std::string_view version, int code,
                               std::string_view reason) {
    client_.LogJoinedVerbose("Response Received");
    client_.LogJoinedVerbose("Status Line: ", line);
    return SetStatus(line, version, code, reason);
}

int HttpExchange::SetStatus(std::string_view line, std::string_view version, int code,
                            std::string_view reason) {
    RETURN_IF_ERROR(client_.CheckOperation());
    client_.SetPauseAfterReply(false);
    // The fields are filled before the step and the event are reported, so that handlers see the
    // new reply. The event also needs the stored copies for their terminating zero, which a view
    // does not promise.
    response_.statusLine = line;
    response_.version = version;
    response_.statusCode = code;
    response_.reason = reason;
    client_.Observe(HttpStep::Received);
    client_.FireStatus(response_.version.c_str(), code, response_.reason.c_str());
    return client_.CheckOperation();
}

int HttpExchange::OnHeader(const HeaderLine& header, std::string_view line) {
    std::string& text = response_.headerText;
    // An empty line means that the version has no header text to pass on, so one is put together
    // from name and value. The stored text stays unmasked; masking concerns the log.
    if (line.empty()) {
        text.append(header.name).append(": ").append(header.value).append("\r\n");
    } else {
        text.append(line).append("\r\n");
    }
    if (Logs(3)) {
        const std::string masked = line.empty() ? std::string(header.name) + ':' +
                                                      MaskHeaderValue(header.name, header.value)
                                                : MaskHeaderLines(line);
        Log(3, {masked}, "ResponseHeaders");
    }
    RETURN_IF_ERROR(client_.CheckOperation());
    RETURN_IF_ERROR(client_.ProcessResponseHeader(header.name, header.value));
    return client_.FailWithLastError(InterpretHeader(header.name, header.value));
}

int HttpExchange::InterpretHeader(std::string_view name, std::string_view value) {
    const HttpOptions& options = client_.order_.options;
    if (EqualsNoCase(name, "Location") && options.followRedirects != RedirectMode::Never) {
        response_.location = Trimmed(value);
    } else if (EqualsNoCase(name, "Connection") || EqualsNoCase(name, "Proxy-Connection")) {
        // Collected with |=, because the header may come more than once and a later one must not
        // undo a "close". With both tokens present, Finish lets "close" win.
        mustClose_ |= HasToken(value, "close");
        offersKeepAlive_ |= HasToken(value, "keep-alive");
    } else if (EqualsNoCase(name, "Content-Encoding") && options.allowCompression) {
        // A coding that is not known sets up no decoder and is no failure.
        if (const std::optional<ContentCoding> coding = FindContentCoding(value)) {
            decoder_.emplace(*coding);
            response_.inflated = true;
        }
    } else if (EqualsNoCase(name, "WWW-Authenticate")) {
        return client_.TakeServerChallenges(value);
    } else if (EqualsNoCase(name, "Proxy-Authenticate")) {
        return client_.TakeProxyChallenges(value);
    }
    return 0;
}

// The answer to an NTLM challenge counts only on the connection that the challenge came on.
bool HttpExchange::MustFinishUpload() const {
    // A 200 lets the upload run on, and a 401 for Basic stops it. A 401 for NTLM with a challenge
    // lets it run on if a retry is left and the connection stays, since breaking off would lose
    // that connection.
    const int status = response_.statusCode;
    const HttpLogin& login = status == 407 ? client_.proxy_ : client_.server_;
    const bool isChallenge =
        (status == 401 || status == 407) && login.UsesTokens() && !login.challenge.empty();
    return status < 300 || (isChallenge && login.CanRetry() && !mustClose_);
}

int HttpExchange::OnHeadersEnd(const BodyFraming& framing) {
    response_.contentLength = framing.length;
    isChunked_ = framing.chunked;
    // The order matters: the headers have been read by now, MustFinishUpload needs mustClose_ from
    // them, and isForOutput_ builds on isLast_.
    isRefused_ = !MustFinishUpload();
    isLast_ = client_.ChooseSequel() == HttpClient::Sequel::None;
    isForOutput_ = isLast_ && response_.IsSuccess() && client_.action_->kind != HttpAction::Head;
    // With both, somebody on the way may have seen another end than we do.
    mustClose_ |= framing.chunked && framing.length >= 0;
    // Behind a 101 the bytes belong to the protocol that was switched to, no longer to HTTP.
    if (response_.statusCode == 101) {
        client_.SetAcceptData(false);
    }
    if (isLast_ && client_.observer_ != nullptr) {
        RETURN_IF_ERROR(client_.FailWithLastError(client_.observer_->OnLastHead()));
    }
    if (framing.hasBody && !response_.IsRedirect()) {
        client_.NotifyStartTransfer(kHttpDownload);
    }
    return client_.CheckOperation();
}

int HttpExchange::OnResponseBody(std::string_view bytes) {
    RETURN_IF_ERROR(client_.CheckOperation());
    if (response_.IsRedirect()) {
        // Nobody wants it, and a new connection is cheaper than a body without a bound.
        if (isChunked_ || client_.negotiatedVersion_ == "2.0") {
            // Read to its end and dropped, yet still counted, so that an endless body meets the
            // limit.
            response_.bytesReceived += std::ssize(bytes);
            return client_.IsReplyTooLarge(response_.bytesReceived)
                       ? client_.Fail(kHttpReplyTooLarge)
                       : 0;
        }
        // Counts as complete without its body. The returned code makes Receive drop the
        // connection, while the action goes on to the next address.
        isComplete_ = true;
        return kReadingStopped;
    }
    response_.bytesReceived += std::ssize(bytes);
    if (!decoder_) {
        return Deliver(bytes);
    }
    // A decoder can take in bytes without giving out a block, and the progress is to be reported
    // even then.
    bool hasDelivered = false;
    const int code = decoder_->Feed(bytes, [&](std::string_view block) {
        hasDelivered = true;
        return Deliver(block);
    });
    if (code != 0) {
        return Fail(code, ViewOf(decoder_->ErrorText()));
    }
    return hasDelivered ? 0 : Deliver({});  // the progress alone
}

int HttpExchange::Deliver(std::string_view bytes) {
    if (!bytes.empty()) {
        client_.LogBytes(bytes, "ResponseBody");
        RETURN_IF_ERROR(client_.CheckOperation());
        RETURN_IF_ERROR(Store(bytes));
    }
    // The body of a refused login is stored like others, but raises no progress events.
    if (response_.statusCode != 401 && response_.statusCode != 407) {
        client_.FireTransferProgress(kHttpDownload, response_.bytesReceived,
                                     response_.PercentDone(), bytes);
    }
    return client_.CheckOperation();
}

int HttpExchange::Store(std::string_view bytes) {
    // Counts decoded bytes and checks before storing, so a small compressed reply that unpacks to
    // a huge one is stopped too.
    if (client_.IsReplyTooLarge(storedBytes_ += std::ssize(bytes))) {
        return client_.Fail(kHttpReplyTooLarge);
    }
    if (HttpObserver* observer = client_.observer_; observer != nullptr) {
        // An observer takes the place of file, stream and memory. Bodies that a retry or redirect
        // will follow are dropped.
        return isLast_ ? client_.FailWithLastError(observer->OnLastBody(bytes)) : 0;
    }
    // Opened with the first block and not with the headers; for an empty body the call from
    // EndResponse does it.
    if (isForOutput_ && !output_.IsOpen()) {
        RETURN_IF_ERROR(OpenOutput());
    }
    if (output_.IsOpen()) {
        return CheckOutput(output_.Write(bytes), kCannotWrite);
    }
    return FailWithEvent(response_.KeepData(bytes, client_.order_.options.maxTransferredData),
                         kHttpCannotKeepData);
}

int HttpExchange::OpenOutput() {
    HttpRequest& request = client_.order_.request;
    const HttpOptions& options = client_.order_.options;
    // If no stream is open after this, Store falls back to keeping the data in memory.
    if (request.localFile.Length() == 0) {
        client_.OpenOutputStream(output_);
    } else if (output_.OpenFile(request.localFile, options.append,
                                options.createLocalFileAttributes) != 0) {
        return CheckOutput(kHttpCannotOpenLocalFile.code, kHttpCannotOpenLocalFile.text);
    }
    return 0;
}

int HttpExchange::FailWithEvent(int code, const char* text) {
    if (code != 0) {
        Fail(code, text);
        // The failure is recorded before the event, so a handler already finds the client failed.
        client_.FireError(code, text);
    }
    return code;
}

int HttpExchange::CheckOutput(int code, const char* text) {
    // The text lives until the call returns, so FailWithEvent must not keep the pointer.
    return code == 0 ? 0 : FailWithEvent(code, output_.DescribeFailure(text).c_str());
}

int HttpExchange::EndResponse() {
    RETURN_IF_ERROR(client_.CheckOperation());
    if (const int code = decoder_ ? decoder_->Finish() : 0; code != 0) {
        return Fail(code, decoder_->ErrorText());
    }
    // An empty body leaves an empty file, not that of an earlier reply.
    RETURN_IF_ERROR(isForOutput_ ? Store({}) : 0);
    // Closing can fail as writing can, so it comes before the reply is called complete.
    RETURN_IF_ERROR(CheckOutput(output_.Close(), kCannotWrite));
    // Set before the event: if its handler closes the connection, OnClosed finds the exchange
    // over.
    isComplete_ = true;
    if (!response_.IsRedirect()) {
        client_.NotifyEndTransfer(kHttpDownload);
    }
    return 0;
}
