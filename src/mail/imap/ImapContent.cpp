// Fetching headers, texts and parts. Their literals pass through line by line, and may have any
// size.
#include <algorithm>

#include "mail/imap/IMAP.h"
#include "runtime/codec/CodecErrors.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoPartId{315, "A valid PartId is required for this Action."};
constexpr Failure kBadByteRange{kBadArgument, "EndByte lies before StartByte."};
constexpr std::uint64_t kAllTheRest = 4294967295;

// Of "BODY[1]<0>" or "BODY[HEADER.FIELDS (To)]": what a server repeats as it was asked.
std::string_view ItemStem(std::string_view name) {
    return name.substr(0, name.find_first_of(" <"));
}

// The name that stands before a literal.
std::string_view LastItemName(std::string_view line) {
    line = Trimmed(line);
    const bool hasSection = line.ends_with(']') || line.ends_with('>');
    return line.substr(line.find_last_of(" (", hasSection ? line.rfind('[') : line.npos) + 1);
}

bool IsJisCharset(std::string_view charset) {
    return EqualsNoCase(charset, "iso-2022-jp");
}

bool IsTransferEncoded(std::string_view encoding) {
    const TransferEncoding code = TransferEncodingCode(encoding);
    return code == TransferEncoding::Base64 || code == TransferEncoding::QuotedPrintable ||
           code == TransferEncoding::UuEncode;
}

}  // namespace

// --- The commands ---

int IMAP::FetchMessageText() {
    return RunCommand([this] {
        messageText.Clear();
        RETURN_IF_ERROR(CheckLocalFileOverwrite());
        RETURN_IF_ERROR(EnsureSession());
        const bool writesHeaders = IsLocalFileOpen() && options_.includesHeaders;
        const bool decodes = options_.decodesParts && options_.decodesText;
        RETURN_IF_ERROR(writesHeaders || decodes ? PinLastMessage() : 0);
        RETURN_IF_ERROR(writesHeaders ? FetchHeaders(true) : 0);
        RETURN_IF_ERROR(decodes && !message_.hasStructure ? RequestMessageInfo()
                                                          : PrepareMessageSet());
        std::string range;
        RETURN_IF_ERROR(options_.peekMode ? FormatByteRange(range) : 0);
        const std::string section = range.empty() ? "TEXT" : "";
        const std::string item = options_.peekMode ? "BODY[" + section + "]" : "RFC822.TEXT";
        RETURN_IF_ERROR(
            FetchContent({.kind = ContentFetch::Kind::Text,
                          .item = item,
                          .encoding = message_.contentEncoding.Data(),
                          .charset = message_.charset.Data(),
                          .isRange = !range.empty(),
                          .toFile = IsLocalFileOpen()},
                         WithUid(options_.peekMode ? BodyItem(section) + range : item)));
        return FinishLocalFile();
    });
}

int IMAP::FetchMessagePart(const char* partId) {
    return RunCommand([this, id = std::string(partId)] {
        messageText.Clear();
        RETURN_IF_ERROR(CheckLocalFileOverwrite());
        RETURN_IF_ERROR(EnsureSession());
        RETURN_IF_ERROR(FetchPart(id));
        return FinishLocalFile();
    });
}

int IMAP::FetchPart(const std::string& partId) {
    RETURN_IF_ERROR(CheckSelected());
    if (partId.empty()) {
        return ReportFailure(kNoPartId);
    }
    ContentFetch fetch{.kind = ContentFetch::Kind::Part,
                       .item = "BODY[" + partId + "]",
                       .toFile = IsLocalFileOpen()};
    const bool writesHeaders = fetch.toFile && options_.includesHeaders;
    RETURN_IF_ERROR(writesHeaders || options_.decodesParts ? PinLastMessage() : 0);
    if (options_.decodesParts) {
        RETURN_IF_ERROR(FetchMessageInfo());
        const auto part = std::ranges::find_if(
            message_.parts, [&](const ImapPart& known) { return known.id.EqualsNoCase(partId); });
        const bool isListed = part != message_.parts.end();
        fetch.encoding = (isListed ? part->contentEncoding : message_.contentEncoding).View();
        fetch.charset = (isListed ? part->charset : message_.charset).View();
    }
    RETURN_IF_ERROR(writesHeaders ? FetchPartHeaders(partId, true) : 0);
    RETURN_IF_ERROR(CheckMessageSet());
    std::string range;
    RETURN_IF_ERROR(FormatByteRange(range));
    fetch.isRange = !range.empty();
    return FetchContent(std::move(fetch), BodyItem(partId) + range);
}

int IMAP::FetchMessagePartHeaders(const char* partId) {
    return RunConnected([this, id = std::string(partId)] {
        return FetchPartHeaders(id, HasLocalFile() && options_.includesHeaders);
    });
}

int IMAP::FetchHeaders(bool toFile) {
    headers_.Reset();
    headerText_.Clear();
    RETURN_IF_ERROR(PrepareMessageSet());
    const std::string item = options_.peekMode ? "BODY[HEADER]" : "RFC822.HEADER";
    return FetchContent({.kind = ContentFetch::Kind::Headers, .item = item, .toFile = toFile},
                        WithUid(options_.peekMode ? BodyItem("HEADER") : item));
}

int IMAP::FetchPartHeaders(const std::string& partId, bool toFile) {
    headers_.Reset();
    headerText_.Clear();
    RETURN_IF_ERROR(PrepareMessageSet());
    return FetchContent({.kind = ContentFetch::Kind::Headers,
                         .item = "BODY[" + partId + ".MIME]",
                         .toFile = toFile},
                        BodyItem(partId + ".MIME"));
}

int IMAP::FetchContent(ContentFetch fetch, const std::string& request) {
    fetch_ = std::move(fetch);
    RETURN_IF_ERROR(
        SendTaggedCommand(OnMessages("FETCH", asked_.messageSet) + request, Takes::Content));
    // Servers answer OK for a message that somebody else has removed.
    return fetch_.hasArrived && !fetch_.isMissing ? 0 : ReportFailure(kMessageGone);
}

std::string IMAP::BodyItem(const std::string& section) const {
    return (options_.peekMode ? "BODY.PEEK[" : "BODY[") + section + "]";
}

std::string IMAP::WithUid(const std::string& item) const {
    return options_.alwaysReturnsUids ? "(" + item + " UID)" : item;
}

int IMAP::FormatByteRange(std::string& range) {
    const auto first = static_cast<std::uint64_t>(options_.startByte);
    const auto last = static_cast<std::uint64_t>(options_.endByte);
    if (first == 0 && last == 0) {
        return 0;
    }
    if (last != 0 && last < first) {
        return ReportFailure(kBadByteRange);
    }
    const std::uint64_t start = first == 0 ? 0 : first - 1;
    const std::uint64_t count = last == 0 ? kAllTheRest : last - start;
    range = "<" + std::to_string(start) + "." + std::to_string(count) + ">";
    return 0;
}

int IMAP::CheckLocalFileOverwrite() {
    using Mode = DownloadFile::Mode;
    return HasLocalFile() ? OpenLocalFile(options_.overwrite ? Mode::Replace : Mode::CreateNew) : 0;
}

// --- The responses ---

bool IMAP::IsContentItem(std::string_view name) const {
    return EqualsNoCase(ItemStem(name), ItemStem(fetch_.item));
}

int IMAP::StartLiteral() {
    if (!IsContentItem(LastItemName(reader_.LineBeforeLiteral())) ||
        !Untagged(reader_.Response()).keyword.Is("FETCH")) {
        return 0;
    }
    reader_.PassLiteralThrough();
    return BeginContent();
}

int IMAP::TakeQuotedContent(Untagged& response) {
    for (ImapCursor pairs(response.rest.Next()); const ImapValue name = pairs.Next();) {
        const ImapValue value = pairs.Next();
        fetch_.isMissing |= value.IsNil() && IsContentItem(name.raw);
        if (value.kind == ImapValue::Kind::Quoted && IsContentItem(name.raw)) {
            const std::string text = value.Text();
            RETURN_IF_ERROR(BeginContent());
            RETURN_IF_ERROR(
                text.empty() ? 0 : TakeContent({text, text}, std::ssize(text), std::ssize(text)));
            RETURN_IF_ERROR(EndContent());
        }
    }
    return 0;
}

bool IMAP::DecodesTransfer() const {
    return options_.decodesParts && IsTransferEncoded(fetch_.encoding) &&
           (fetch_.kind == ContentFetch::Kind::Part || options_.decodesText);
}

// Decoded bytes may be a picture, in which an escape byte means nothing.
bool IMAP::ConvertsJis() const {
    return expectsJis_ && (!DecodesTransfer() || IsJisCharset(fetch_.charset));
}

// Each further message of the set replaces the one before.
int IMAP::BeginContent() {
    fetch_.isArriving = fetch_.hasArrived = true;
    if (fetch_.IsOfHeaders()) {
        headers_.Reset();
        headerText_.Clear();
        fetch_.headerLineStart = 0;
        return fetch_.toFile ? Notify(mail_events::kStartTransfer, mail_events::kReceived) : 0;
    }
    fetch_.text.Clear();
    if (fetch_.toFile && !IsLocalFileOpen()) {
        RETURN_IF_ERROR(ReopenLocalFile());
        // The last message is the one that stays, and these are its headers.
        RETURN_IF_ERROR(options_.includesHeaders ? WriteLocalFile(headerText_.View()) : 0);
        RETURN_IF_ERROR(options_.includesHeaders ? EndHeadersInFile() : 0);
    }
    fetch_.decoder.emplace(
        DecodesTransfer() ? TransferEncodingCode(fetch_.encoding) : TransferEncoding::Binary,
        ConvertsJis(), fetch_.isRange);
    return Notify(mail_events::kStartTransfer, mail_events::kReceived);
}

int IMAP::TakeContent(const LineCutter::Piece& piece, std::int64_t count, std::int64_t total) {
    if (!fetch_.IsOfHeaders()) {
        return StoreBodyChunk(piece.bytes, count, total);
    }
    if (static_cast<std::uint64_t>(count) > ImapResponseReader::kLargestResponse) {
        return ReportTooLarge();
    }
    RETURN_IF_ERROR(headerText_.Append(piece.bytes));
    return piece.EndsLine() || count == total ? ReceiveHeaderLine(count, total) : 0;
}

int IMAP::ReceiveHeaderLine(std::int64_t count, std::int64_t total) {
    const std::string_view bytes = headerText_.View().substr(fetch_.headerLineStart);
    fetch_.headerLineStart += bytes.size();
    const std::size_t endLength = bytes.ends_with("\r\n") ? 2 : bytes.ends_with('\n') ? 1 : 0;
    ByteString line(bytes.substr(0, bytes.size() - endLength));
    Trace(mail_events::kReceived, line.View());
    const char* value = line.SplitHeaderLine();
    RETURN_IF_ERROR(headers_.AddLine(line.Data(), ViewOf(value)));
    if (fetch_.toFile) {
        RETURN_IF_ERROR(WriteLocalFile(bytes));
        RETURN_IF_ERROR(NotifyTransfer(count, total, bytes));
    }
    return Notify(mail_events::kHeader, line.Data(), value);
}

// Some servers leave out the empty line, and the text would go on with the headers.
int IMAP::EndHeadersInFile() {
    const std::string_view text = headerText_.View();
    const bool hasIt = text == "\r\n" || text.ends_with("\n\r\n") || text.ends_with("\n\n");
    RETURN_IF_ERROR(text.empty() || text.ends_with('\n') ? 0 : WriteLocalFile("\r\n"));
    return hasIt ? 0 : WriteLocalFile("\r\n");
}

int IMAP::StoreBodyChunk(std::string_view bytes, std::int64_t count, std::int64_t total) {
    if (const int code = fetch_.decoder->Decode(bytes, count == total); code != 0) {
        return ReportFailure(code, CodecErrorText(code));
    }
    RETURN_IF_ERROR(fetch_.toFile ? WriteLocalFile(bytes) : fetch_.text.Append(bytes));
    return NotifyTransfer(count, total, bytes);
}

int IMAP::EndContent() {
    fetch_.isArriving = false;
    if (fetch_.IsOfHeaders()) {
        RETURN_IF_ERROR(fetch_.toFile ? EndHeadersInFile() : 0);
        return fetch_.toFile ? Notify(mail_events::kEndTransfer, mail_events::kReceived) : 0;
    }
    const bool isInItsCharset = (DecodesTransfer() || !IsTransferEncoded(fetch_.encoding)) &&
                                !(ConvertsJis() && IsJisCharset(fetch_.charset));
    RETURN_IF_ERROR(isInItsCharset ? ConvertFromCharset(fetch_.text, fetch_.charset) : 0);
    messageText = std::move(fetch_.text);
    RETURN_IF_ERROR(FinishLocalFile());
    return Notify(mail_events::kEndTransfer, mail_events::kReceived);
}
