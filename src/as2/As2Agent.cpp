/*
 * Keeps the payload record consistent, feeds the log of a message, and turns a receipt from the
 * host into partner names and a message id. Log text goes through WriteLog, which checks the
 * category before it hands the text to `log`. That object calls back: ResolveLogName fills in
 * names in its templates, while OnLogData and OnLogFailure raise events. SetMdnText decodes the
 * new headers with the content already held, so SetReceiptContent has to come first.
 */
#include "as2/As2Agent.h"

#include "as2/As2Text.h"
#include "as2/profiles/FileNameText.h"
#include "pki/stores/StoreErrors.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoMessageIdInReceipt{611, "Was not able to find a MessageId."};
// In the order of LogCategory, whose value is the index here. The assertion compares only the
// counts, so a new category needs its word at the same position.
constexpr std::string_view kCategoryWords[] = {"status",  "errors",  "mdn",
                                               "payload", "request", "etag"};
static_assert(std::size(kCategoryWords) == static_cast<std::size_t>(LogCategory::Count));

}  // namespace

int EdiDataRecord::SetData(std::string_view bytes) {
    // Copied first: if this fails, the input file is still in place.
    RETURN_IF_ERROR(data.Assign(bytes));
    return bytes.empty() ? 0 : DropInputFile();
}

int EdiDataRecord::SetInputFile(std::string_view path) {
    if (path.empty()) {
        return DropInputFile();
    }
    RETURN_IF_ERROR(inputFile.Assign(path));
    RETURN_IF_ERROR(fileName.Assign(FileNameOf(inputFile.View())));
    // Marks the name as derived from the path. SetFileName clears the mark, so DropInputFile knows
    // which names it may replace.
    hasNameOfFile_ = true;
    return 0;
}

int EdiDataRecord::SetFileName(std::string_view name) {
    hasNameOfFile_ = false;
    return fileName.Assign(name);
}

int EdiDataRecord::DropInputFile() {
    inputFile.Clear();
    // Reads and clears the mark in one step. After SetInputFile("/in/a.edi"), dropping the file
    // brings back "rfc1767.edi"; with SetFileName("b.edi") in between, "b.edi" stays.
    return std::exchange(hasNameOfFile_, false) ? fileName.Assign(kUsualFileName) : 0;
}

As2Agent::As2Agent() {
    Http().maxTransferredData = kMostReceiptBytes;
}

// No server can make us keep more than a receipt needs.
void As2Agent::TakeOrder() {
    HttpClient::TakeOrder();
    // Set after the base call, so that these values have the last word in the order.
    Order().options.maxTransferredData = kMostReceiptBytes;
    Order().options.refusesLongReplies = true;
}

void As2Agent::OnOperationEnding(int code) {
    HttpClient::OnOperationEnding(code);
    // The base path of the log survives this, so a later write appends to the same files.
    log.CloseFiles();
}

// --- The log ---

bool As2Agent::IsLogOptionOn(LogCategory category) const {
    // Compares with lower-case words, which is why ConfigLogOptions lowers the host's text:
    // "Errors,MDN" is stored as "errors,mdn".
    return logOptions_.Contains("all") ||
           logOptions_.Contains(kCategoryWords[static_cast<int>(category)]);
}

int As2Agent::CreateLog() {
    return ReportResultOf(*this, log, log.Create());
}

void As2Agent::WriteLog(LogCategory category, std::string_view extension, TextPieces text) {
    if (IsLogOptionOn(category)) {
        log.Write(extension, JoinPieces(text));
    }
}

void As2Agent::LogReceipt() {
    if (IsLogOptionOn(LogCategory::Mdn)) {
        log.Write(".log", FormatLogEntryHeader());
        WriteReceipt();
    }
}

// Goes through WriteLog's check although LogReceipt has made it already, because
// ExtractLogIdsFromMdn calls this without one.
void As2Agent::WriteReceipt() {
    WriteLog(LogCategory::Mdn, ".mdn", {MaskSecretHeaders(receipt.headersText.View()), "\r\n"});
    WriteLog(LogCategory::Mdn, ".mdn", {receipt.content.View()});
}

void As2Agent::LogRequestHeaders(std::string_view headers) {
    WriteLog(LogCategory::Request, logHeadersToSeparateFile_ ? ".headers" : ".req",
             {WithEmptyLine(MaskSecretHeaders(headers))});
}

void As2Agent::AddDebugInfo(TextPieces text) {
    (void)debugInfo_.Append(JoinPieces(text));  // not worth a failure
}

// A failed append looks like an unknown name to ExpandTemplate, which then leaves %MessageId% in
// the text.
bool As2Agent::ResolveLogName(std::string_view name, ByteString& out) {
    if (EqualsNoCase(name, "MessageId")) {
        return AppendMessageIdLogName(quoteEncodedMessageId_, out) == 0;
    }
    return EqualsNoCase(name, "CustomData") && out.AppendString(customData_) == 0;
}

int As2Agent::AppendMessageIdLogName(bool inBraces, ByteString& out) {
    const std::string_view id = WithoutAngleBrackets(messageId.View());
    if (id.empty()) {
        // Gives a file name even before there is an id: "{NULL}" with braces, "NULL" without.
        RETURN_IF_ERROR(encodedMessageId_.Assign("NULL"));
    } else {
        RETURN_IF_ERROR((hashLogNames_ ? HashLogName : EncodeFileNameText)(id, encodedMessageId_));
    }
    return out.AppendAll({inBraces ? "{" : "", encodedMessageId_.View(), inBraces ? "}" : ""});
}

// Hosts may read the message up to a NUL, which a block of a stream lacks.
void As2Agent::OnLogData(const char* type, std::string_view bytes) {
    if (Sink() != nullptr) {
        const std::string terminated(bytes);
        RaiseEvent(kAs2LogEvent, type, std::string_view(terminated));
    }
}

void As2Agent::OnLogFailure(const char* text) {
    FireError(kAs2LogFailed, text);
}

// --- A receipt from the host ---

int As2Agent::SetReceiptContent(std::string_view bytes) {
    RETURN_IF_ERROR(RequireIdle());
    return receipt.SetContent(bytes);
}

int As2Agent::SetMdnText(const char* headers) {
    return RunExclusively([&] {
        // Empty headers remove only the header text; the names and the message id stay as they
        // are.
        if (IsEmptyStr(headers)) {
            return receipt.SetHeadersText("");
        }
        // What cannot be decoded names no message, and that is the failure to report.
        (void)receipt.Load(headers, receipt.content.View());
        return ExtractLogIdsFromMdn();
    });
}

int As2Agent::ExtractLogIdsFromMdn() {
    if (receipt.headersText.IsEmpty()) {
        return 0;
    }
    OnShowingReceipt();
    // The receipt comes from the other side.
    const HeaderList& headers = receipt.headers;
    // The partner's "from" is our "to": a receipt from B to A sets as2To to B and as2From to A.
    RETURN_IF_ERROR(UnquoteHeaderValue(headers.GetValue(headers.IndexOf(kAs2FromHeader)), as2To));
    RETURN_IF_ERROR(UnquoteHeaderValue(headers.GetValue(headers.IndexOf(kAs2ToHeader)), as2From));
    RETURN_IF_ERROR(messageId.AssignString(receipt.originalMessageId));
    RETURN_IF_ERROR(hashLogNames_ ? HashLogName(messageId.View(), encodedMessageId_) : 0);
    if (!messageId.IsEmpty()) {
        return 0;
    }
    // Opens a log only if there is none, so that the note below has a file to go to. A failure
    // here is reported but does not replace the 611. The text is copied because ReportWriteFailure
    // records a new failure on the same object.
    if (!log.IsOpen() && log.Create() != 0) {
        log.ReportWriteFailure(std::string(log.LastErrorText()));
    }
    constexpr char kNote[] = "Could not parse Message Id in MDN.";
    LogStatus({kNote});
    WriteLog(LogCategory::Errors, ".err", {kNote});
    WriteReceipt();
    return ReportFailure(kNoMessageIdInReceipt);
}
