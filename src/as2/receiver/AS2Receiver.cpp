#include "as2/receiver/AS2Receiver.h"

#include "as2/As2Text.h"
#include "as2/receiver/ReceiptTexts.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr Failure kNoRequest{704, "No request present."};
constexpr Failure kBadHeaderIndex{kBadArgument, kInvalidRequestHeaderIndex};

}  // namespace

AS2Receiver::AS2Receiver() {
    SetUserAgent("Quorvel EDI AS2Receiver Component");
}

// --- Where a request begins ---

void AS2Receiver::StartNewRequest() {
    request_ = {};
    if (std::exchange(headersCameWithBody_, false)) {
        headers_.SetCount(0);
    }
    for (ByteString* text : {&as2From, &as2To, &messageId, &mdnTo, &subject, &debugInfo_}) {
        text->Clear();
    }
    compressionFormat = 0;
    edi.Reset();
    receipt.Reset();
    cem.Reset();
    cemKind = CemKind::None;
    certificates_.ForgetChoice();
    ShowHiddenProfile();
    log.Forget();
}

int AS2Receiver::GetRequestData(std::string_view& bytes) const {
    bytes = requestData_.View();
    return 0;
}

int AS2Receiver::SetRequestData(std::string_view bytes) {
    RETURN_IF_ERROR(RequireIdle());
    body_.reset();
    // First, since the bytes may be those of the last payload.
    const int code = requestData_.Assign(bytes);
    // What was written last is read. An empty value only removes itself, while the file is unread.
    if (!bytes.empty() || hasReadFile_) {
        options_.requestFile.clear();
    }
    if (request_.wasRead) {
        StartNewRequest();
    }
    request_.status = processing_status::kNothingProcessed;
    if (code != 0) {
        return ReportFailure(code, "Can not init request.");
    }
    if (options_.requestFile.empty()) {
        body_ = std::make_unique<IncomingBody>(requestData_.View());
    }
    return 0;
}

int AS2Receiver::SetRequestFile(std::string_view path) {
    RETURN_IF_ERROR(RequireIdle());
    const bool replacesBody = !path.empty() || body_ == nullptr || body_->IsFile();
    options_.requestFile = path;
    hasReadFile_ = false;
    if (replacesBody) {
        body_.reset();
        if (request_.wasRead) {
            StartNewRequest();
        }
    }
    return 0;
}

int AS2Receiver::OpenRequestFile() {
    body_ = std::make_unique<IncomingBody>();
    hasReadFile_ = true;
    ByteString path;
    if (PathToUtf8(options_.requestFile, GetCodePage(), path) == 0 &&
        body_->OpenFile(path.View())) {
        return 0;
    }
    const std::string cause = FileCauseInBrackets();
    body_.reset();
    return ReportFailure(751, {"Can not open request file: ", options_.requestFile, cause});
}

// --- Its headers ---

// Between ReadRequest and ParseRequest the host may mend the headers of the present request.
int AS2Receiver::BeginHeaderChange() {
    RETURN_IF_ERROR(RequireIdle());
    if (request_.wasParsed) {
        StartNewRequest();
    }
    return 0;
}

int AS2Receiver::SetRequestHeaderCount(int count) {
    if (count < 0) {
        return ReportFailure(kBadHeaderIndex);
    }
    RETURN_IF_ERROR(BeginHeaderChange());
    headers_.SetCount(count);
    headersCameWithBody_ = headersCameWithBody_ && count > 0;
    return 0;
}

int AS2Receiver::SetRequestHeader(int index, std::string RequestHeader::*field, const char* text) {
    std::string copy(ViewOf(text));  // it may be a text of the last request
    RETURN_IF_ERROR(BeginHeaderChange());
    if (index >= headers_.Count()) {
        return ReportFailure(kBadHeaderIndex);
    }
    headers_.Change(index).*field = std::move(copy);
    return 0;
}

int AS2Receiver::SetRequestHeadersText(const char* text) {
    const std::string copy(ViewOf(text));
    RETURN_IF_ERROR(BeginHeaderChange());
    if (copy.empty()) {
        return 0;
    }
    headers_.ParseHeaderBlock(copy);
    headersCameWithBody_ = false;
    request_.status = processing_status::kNothingProcessed;
    return ExtractRequestFields();
}

int AS2Receiver::ReadHeaders() {
    request_.wasRead = true;
    if (body_ == nullptr) {
        return ReportFailure(kNoRequest);
    }
    if (headers_.Count() == 0 && !body_->HadHeaderBlock()) {
        std::string block;
        RETURN_IF_ERROR(ReportResultOf(*this, *body_, body_->ReadHeaderBlock(block)));
        headersCameWithBody_ = true;
        headers_.ParseHeaderBlock(block);
        request_.status = processing_status::kNothingProcessed;
    }
    return ExtractRequestFields();
}

int AS2Receiver::ExtractRequestFields() {
    RETURN_IF_ERROR(UnquoteHeaderText(headers_.Get(kAs2FromHeader), as2From));
    RETURN_IF_ERROR(UnquoteHeaderText(headers_.Get(kAs2ToHeader), as2To));
    RETURN_IF_ERROR(messageId.Assign(headers_.Get("Message-Id")));
    RETURN_IF_ERROR(mdnTo.Assign(headers_.Get("Disposition-Notification-To")));
    RETURN_IF_ERROR(subject.Assign(headers_.Get("Subject")));
    request_.as2Version = headers_.Get(kAs2VersionHeader);
    request_.deliveryOption = headers_.Get("Receipt-delivery-option");
    const std::string_view asked = headers_.Get("Disposition-Notification-Options");
    request_.requestedProtocol = ExtractOptionValue(asked, "signed-receipt-protocol");
    request_.requestedMicAlgorithms = ExtractOptionValue(asked, "signed-receipt-micalg");
    return 0;
}

int AS2Receiver::ReadRequest() {
    return RunExclusively([&] {
        const bool opensFile = !options_.requestFile.empty();
        if (request_.wasParsed || (opensFile && request_.wasRead)) {
            StartNewRequest();
        }
        AddDebugInfo({"[AS2Receiver] Reading request.\r\n"});
        RETURN_IF_ERROR(opensFile ? OpenRequestFile() : 0);
        const int code = ReadHeaders();
        AddDebugInfo({"[AS2Receiver] Finished reading request.\r\n"});
        return code;
    });
}

int AS2Receiver::PrepareRequest() {
    return RunExclusively([&] {
        if (request_.wasParsed) {
            StartNewRequest();
        }
        RETURN_IF_ERROR(ReadHeaders());
        StartLog();
        return 0;
    });
}

// --- Its log ---

bool AS2Receiver::ResolveLogName(std::string_view name, ByteString& out) {
    return EqualsNoCase(name, "AS2From") ? out.Append(EscapeFileName(as2From.View())) == 0
                                         : As2Agent::ResolveLogName(name, out);
}

void AS2Receiver::StartLog() {
    if (log.Create() != 0) {
        log.ReportWriteFailure(std::string(log.LastErrorText()));
    }
    LogStatus({FormatLogEntryHeader()});
}

// --- What it has brought ---

int AS2Receiver::Report(const Verdict& verdict) {
    return verdict ? ReportFailure(verdict->code, verdict->text) : 0;
}

int AS2Receiver::GetEdiData(std::string_view& bytes) {
    bytes = {};
    const int code = request_.payload == nullptr ? 0 : request_.payload->ReadAll(bytes);
    return ReportResult(*this, code,
                        code == kOutOfMemory.code ? kOutOfMemory.text : "Can't read from file");
}

int AS2Receiver::GetAttachmentCount() const {
    return request_.attachments == nullptr ? 0 : request_.attachments->Count();
}

int AS2Receiver::GetAttachmentData(int index, std::string_view& bytes) {
    return Report(request_.attachments->Read(index, bytes));
}

const char* AS2Receiver::GetReceiptMic() {
    if (std::string text = FormatReceivedContentMic(options_, request_); text != receiptMicText_) {
        receiptMicText_ = std::move(text);
    }
    return receiptMicText_.c_str();
}
