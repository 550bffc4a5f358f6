// The ways out: a post, a certificate exchange, a file.
#include "as2/sender/AS2Sender.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kNoRequestId{619, "Invalid request id."};
constexpr char kNoPayload[] = "sent";  // no digest equals it

// The last line of the status log, or none.
std::string_view DescribeOutcome(const ReceiptExpectation& expected) {
    if (expected.comesLater) {
        return "Verification of receipt is pending an asynchronous MDN.";
    }
    if (!expected.isRequested) {
        return "";
    }
    return expected.AsksForSignature() ? "The MDN was signed and was successfully verified."
                                       : "The MDN was successfully verified.";
}

}  // namespace

// Every kind of message goes through here: BeginMessage clears what the last one left, and if it
// refuses the partner, the work does not start.
template <class Work>
int AS2Sender::RunMessage(Work work) {
    return RunExclusively([&] {
        RETURN_IF_ERROR(BeginMessage());
        return work();
    });
}

void AS2Sender::OnOperationEnding(int code) {
    // The base class goes first, while outgoing_ still exists. After that the spool, the headers
    // and the expectation are gone.
    As2Agent::OnOperationEnding(code);
    outgoing_.reset();
}

int AS2Sender::Post() {
    return RunMessage([&] {
        if (restartDirectory.IsEmpty()) {
            return BuildAndPost(CemKind::None);
        }
        // Post starts a new restartable transfer, so an etag from an earlier one must not count.
        // PostRestartable keeps it.
        etag_.Clear();
        return RunRestartable();
    });
}

int AS2Sender::PostRestartable() {
    return RunMessage([&] { return RunRestartable(); });
}

int AS2Sender::SendCemRequest(const char* requestId) {
    return SendExchange(CemKind::Request, requestId);
}

int AS2Sender::SendCemResponse(const char* requestId) {
    return IsEmptyStr(requestId) ? ReportFailure(kNoRequestId)
                                 : SendExchange(CemKind::Response, requestId);
}

int AS2Sender::SendExchange(CemKind kind, const char* requestId) {
    // Checked here already, because the lines below change the exchange before RunMessage takes
    // the instance for itself. If the entries cannot be prepared, BeginMessage has not run and the
    // last receipt is still there.
    RETURN_IF_ERROR(RequireIdle());
    RETURN_IF_ERROR(cem.requestId.AssignStr(requestId));
    cem.SetCodePage(GetCodePage());
    RETURN_IF_ERROR(ReportResultOf(*this, cem, cem.PrepareEntries(kind)));
    return RunMessage([&] { return BuildAndPost(kind); });
}

int AS2Sender::InterruptPost() {
    return DoAction(HttpAction::Interrupt);
}

int AS2Sender::BuildAndPost(CemKind exchange) {
    RETURN_IF_ERROR(BuildRequest(exchange, true));
    const int code = SpoolRequest();
    // A spool failure is logged like a failed post. A failure of BuildRequest has returned above
    // without that.
    return code != 0 ? LogPostFailure(code) : PostRequest();
}

// --- One request, and what follows it ---

int AS2Sender::RunRequest(HttpAction action, std::string_view headers, Sequel sequel) {
    Order().request.otherHeaders = headers;
    // The sequel gets the result of the action and decides the final one. It is captured by value,
    // so it does not depend on this call's frame.
    return RunAction(action, [this, sequel](int code) { return (this->*sequel)(code); });
}

int AS2Sender::PostRequest() {
    // The request only points into outgoing_, which therefore has to live until the operation
    // ends; OnOperationEnding is what drops it.
    Order().request.postStream = &outgoing_->spool;
    return RunRequest(HttpAction::Post, outgoing_->headers, &AS2Sender::FinishPost);
}

int AS2Sender::FinishPost(int code) {
    if (code != 0) {
        const std::string cause =
            IsEmptyStr(LastErrorText()) ? DescribeResult(code) : LastErrorText();
        // Stores the text that LogPostFailure reads back as the last error, so this has to come
        // first.
        ReportFailure(code, {"Error posting data: [", std::to_string(code), "] ", cause});
        return LogPostFailure(code);
    }
    LogStatus({"\r\nTransmission was successful.\r\n"});
    code = LoadReply();
    code = code != 0 ? code : ProcessReceipt(outgoing_->expected);
    if (code != 0) {
        return LogPostFailure(code);
    }
    // Once a post has succeeded, the remembered payload can no longer match a new one. An empty
    // record stays empty.
    payloadOfEtag_ = payloadOfEtag_.empty() ? "" : kNoPayload;
    LogStatus({DescribeOutcome(outgoing_->expected)});
    return 0;
}

int AS2Sender::LoadReply() {
    using enum ReceiptRecord::Coding;
    const HttpResponse& reply = Response();
    // If HTTP has already inflated the data, the receipt must not undo the announced encoding a
    // second time.
    return ReportResultOf(
        *this, receipt,
        receipt.Load(reply.headerText, reply.data.View(), reply.inflated ? Undone : AsAnnounced));
}

int AS2Sender::LogPostFailure(int code) {
    const std::string text = LastErrorText();  // the calls of a handler replace it
    AddDebugInfo({"[AS2Sender] ERROR: ", text, "\r\n"});
    LogStatus({"\r\n\r\nFAILURE: ", text});
    WriteLog(LogCategory::Errors, ".err", {"FAILURE: ", text});
    // Reported once more, so that the host finds this failure and not what a handler has left.
    return ReportFailure(code, text);
}

// --- Without a post ---

int AS2Sender::PostToFile(const std::string& path) {
    return RunMessage([&] {
        const bool includesHead = options_.includeHeaders;
        RETURN_IF_ERROR(BuildRequest(CemKind::None, true));
        RETURN_IF_ERROR(SpoolRequest());
        // The length is known only after SpoolRequest, since encoding and encryption change the
        // size of the payload.
        Order().request.otherHeaders =
            "Content-Length: " + std::to_string(outgoing_->spool.GetLength()) + "\r\n" +
            outgoing_->headers;
        SecretString head;
        messageHeaders_.Clear();
        // With the head included, it goes into the file ahead of the body. Otherwise the file
        // holds the body alone, and the host finds the headers in messageHeaders_.
        RETURN_IF_ERROR(includesHead ? BuildRequestHead("POST", false, true, head)
                                     : BuildRequestHeaders(false, messageHeaders_));
        return WriteRequestFile(path, head.View());
    });
}

int AS2Sender::WriteRequestFile(const std::string& path, std::string_view head) {
    File file;
    // Reads the system's last error, so it has to run directly after the failing call.
    const auto check = [&](int code) {
        return code == 0 ? 0
                         : ReportFailure(code, {"Can not write file ", path, ": ",
                                                DescribeSystemError(platform::LastError())});
    };
    RETURN_IF_ERROR(check(file.OpenWrite(path)));
    RETURN_IF_ERROR(check(file.Write(head)));
    RETURN_IF_ERROR(outgoing_->spool.ForEachBlock(
        [&](std::string_view block) { return check(file.Write(block)); }));
    // Finishing can fail too, and the file counts as written only after that.
    return check(file.Finish());
}

int AS2Sender::FetchUrl(const std::string& url) {
    RETURN_IF_ERROR(RequireIdle());
    RETURN_IF_ERROR(SetUrl(url));
    // Not a message: BeginMessage does not run, so the last receipt and its MIC stay.
    return RunExclusively([&] { return RunAction(HttpAction::Get); });
}
