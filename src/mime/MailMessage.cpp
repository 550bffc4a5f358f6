#include "mime/MailMessage.h"

#include <algorithm>
#include <array>

#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr std::string_view kAddressFields[] = {"To",
                                               "Cc",
                                               "Bcc",
                                               "From",
                                               "Sender",
                                               "Reply-To",
                                               "Resent-To",
                                               "Resent-Cc",
                                               "Resent-Bcc",
                                               "Resent-From",
                                               "Resent-Sender",
                                               "Return-Receipt-To",
                                               "Disposition-Notification-To"};

bool IsAddressField(std::string_view name) {
    return std::any_of(std::begin(kAddressFields), std::end(kAddressFields),
                       [name](std::string_view field) { return EqualsNoCase(field, name); });
}

int AppendFolded(ByteString& out, std::string_view line) {
    constexpr int kWidth = 72;
    const std::string_view text = line.substr(0, line.find_last_not_of(" \t\r\n") + 1);
    ByteString lines;
    RETURN_IF_ERROR(FoldHeaderText(lines, text, kWidth));
    RETURN_IF_ERROR(AppendHeaderText(out, lines.View()));
    return out.Append("\r\n");
}

// Servers refuse lines like the "References" of a long exchange, or lose the mail later.
int FoldLongLines(ByteString& block) {
    if (!HasLongLine(block.View())) {
        return 0;
    }
    ByteString folded;
    for (std::string_view rest = block.View(); !rest.empty();) {
        const std::string_view line =
            rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
        RETURN_IF_ERROR(HasLongLine(line) ? AppendFolded(folded, line) : folded.Append(line));
        rest.remove_prefix(line.size());
    }
    block = std::move(folded);
    return 0;
}

std::string_view WordOf(int code, const std::array<std::string_view, 3>& words) {
    return code >= 1 && code <= 3 ? words[code - 1] : "";
}

}  // namespace

std::string_view WithoutStar(const ByteString& field) {
    return field.View().substr(field.Length() > 1 && field.StartsWith("*") ? 1 : 0);
}

void MailMessage::ResetComposition() {
    recipients.Clear();
    headers.Reset();
    for (ByteString* text : {&from, &subject, &replyTo, &dispositionNotificationTo,
                             &returnReceiptTo, &extraHeaders, &body, &headerText}) {
        text->Clear();
    }
    priority = importance = sensitivity = 0;
    date = ByteString("*");
    messageId = ByteString("*");
}

int MailMessage::EncodeHeaderText(std::string_view text) {
    ByteString encoded;
    RETURN_IF_ERROR(EncodeHeaderTextJp(encoded, text, recipients.width, IsJapanese()));
    from = std::move(encoded);
    return 0;
}

int MailMessage::BuildHeaders(bool generateId) {
    headers.Reset();
    headerText.Recycle();
    bodyEncoding.reset();
    if (extraHeaders.StartsWith("\r\n")) {
        RETURN_IF_ERROR(AddExtraHeaders());
    } else {
        RETURN_IF_ERROR(AddStandardHeaders(generateId));
        RETURN_IF_ERROR(AddExtraHeaders());
        RETURN_IF_ERROR(AddMimeHeaders());
    }
    RETURN_IF_ERROR(headers.FormatLines(headerText));
    RETURN_IF_ERROR(headerText.Append(headers.Count() == 0 ? "\r\n" : "\r\n\r\n"));
    return FoldLongLines(headerText);
}

int MailMessage::AddStandardHeaders(bool generateId) {
    ByteString to;
    ByteString cc;
    // AddHeader takes the escapes out again by the same code page.
    const int codePage = WordStyle{charset.View()}.CodePage();
    RETURN_IF_ERROR(recipients.FormatHeader(kRecipientTo, to, codePage));
    RETURN_IF_ERROR(recipients.FormatHeader(kRecipientCc, cc, codePage));
    std::string_view id = WithoutStar(messageId);
    if (generateId) {
        RETURN_IF_ERROR(GetMessageId(id));
    }
    // Of these a mail may have only one (RFC 5322, 3.6), and the host's own is the one that counts.
    const auto unlessGiven = [this](const ByteString& field, std::string_view name,
                                    std::string_view made) {
        HeaderField given;
        const bool isGiven =
            FindHeaderField(extraHeaders.View(), name, given) && !given.value.empty();
        return field.StartsWith("*") && isGiven ? "" : made;
    };
    const std::pair<std::string_view, std::string_view> fields[] = {
        {"To", to.View()},
        {"From", from.View()},
        {"Subject", subject.View()},
        {"Reply-To", replyTo.View()},
        {"Date", unlessGiven(date, "Date", ResolveDateHeader(true, date))},
        {"Message-Id", unlessGiven(messageId, "Message-Id", id)},
        {"Cc", cc.View()},
        {"Disposition-Notification-To", dispositionNotificationTo.View()},
        {"Return-Receipt-To", returnReceiptTo.View()},
        {"Priority", WordOf(priority, {"Normal", "Urgent", "Non-Urgent"})},
        {"Importance", WordOf(importance, {"High", "Normal", "Low"})},
        {"Sensitivity", WordOf(sensitivity, {"Personal", "Private", "Company-Confidential"})},
    };
    for (const auto& [name, value] : fields) {
        RETURN_IF_ERROR(AddHeader(name, value));
    }
    return 0;
}

// A body whose type or encoding the host gives is the host's, and goes as it is.
int MailMessage::AddMimeHeaders() {
    const bool hasType = headers.IndexOf("Content-Type") >= 0;
    if (!hasType && headers.IndexOf("Content-Transfer-Encoding") < 0) {
        bodyEncoding = ChooseBodyEncoding();
    }
    ByteString type;
    if (!hasType && (IsJapanese() || !charset.IsEmpty())) {
        RETURN_IF_ERROR(type.Assign("text/plain; charset="));
        RETURN_IF_ERROR(IsJapanese() ? type.Append("iso-2022-jp")
                                     : AppendQuotedString(type, charset.View()));
    }
    if ((!type.IsEmpty() || bodyEncoding) && headers.IndexOf("MIME-Version") < 0) {
        RETURN_IF_ERROR(AddHeader("MIME-Version", "1.0"));
    }
    RETURN_IF_ERROR(AddHeader("Content-Type", type.View()));
    return bodyEncoding
               ? AddHeader("Content-Transfer-Encoding", TransferEncodingName(*bodyEncoding))
               : 0;
}

std::optional<TransferEncoding> MailMessage::ChooseBodyEncoding() const {
    if (textEncoding || body.IsEmpty()) {
        return textEncoding;
    }
    if (HasLongLine(body.View())) {
        return EncodingForLongLines(body.View());
    }
    const bool isLabelled = !charset.IsEmpty() && HasHighBitBytes(body.View());
    return isLabelled ? std::optional(TransferEncoding::EightBit) : std::nullopt;
}

int MailMessage::AddHeader(std::string_view name, std::string_view value) {
    if (value.empty() || name.empty()) {
        return 0;
    }
    ByteString safeName;
    RETURN_IF_ERROR(safeName.Assign(name));
    BlankLineEnds(safeName);
    ByteString line;
    RETURN_IF_ERROR(AppendHeaderText(line, value));
    if (charset.IsEmpty() || IsPlainHeaderText(line.View())) {
        return headers.AddLine(safeName.View(), line.View());
    }
    ByteString encoded;
    const auto encode = IsAddressField(name) ? EncodeAddressRuns : EncodeTextRuns;
    RETURN_IF_ERROR(encode(encoded, line.View(), {charset.View()}, 0));
    return headers.AddLine(safeName.View(), encoded.View());
}

int MailMessage::AddExtraHeaders() {
    if (extraHeaders.IsEmpty()) {
        return 0;
    }
    while (extraHeaders.EndsWith("\n") || extraHeaders.EndsWith("\r")) {
        extraHeaders.Chop();
    }
    RETURN_IF_ERROR(extraHeaders.Append("\r\n"));
    std::string_view rest = extraHeaders.View().substr(extraHeaders.StartsWith("\r\n") ? 2 : 0);
    for (HeaderField field; NextHeaderLine(rest, field);) {
        if (field.hasColon && !field.name.empty()) {
            std::string_view value = field.text.substr(field.text.find(':', field.name.size()) + 1);
            value.remove_prefix(value.starts_with(' ') ? 1 : 0);
            RETURN_IF_ERROR(AddHeader(field.name, value));
        } else {
            RETURN_IF_ERROR(headers.AppendToLastValue("\r\n"));
            RETURN_IF_ERROR(headers.AppendToLastValue(field.text));
        }
    }
    return 0;
}

int MailMessage::GetMessageId(std::string_view& id) {
    if (messageId.StartsWith("*")) {
        RETURN_IF_ERROR(GenerateMessageId());
    } else if (!messageId.IsEmpty() &&
               !(messageId.StartsWith("<") && messageId.Contains("@") && messageId.Contains(">"))) {
        ByteString whole(messageId.StartsWith("<") ? "" : "<");
        RETURN_IF_ERROR(whole.AppendString(messageId));
        if (whole.EndsWith(">")) {
            whole.Chop();
        }
        RETURN_IF_ERROR(whole.Contains("@") ? 0 : AppendSenderDomain(whole));
        RETURN_IF_ERROR(whole.AppendChar('>'));
        messageId = std::move(whole);
    }
    id = WithoutStar(messageId);
    return 0;
}

int MailMessage::GenerateMessageId() {
    constexpr int kSeedLength = 32;
    const auto digestOf = messageIdAlgorithm.EqualsNoCase("md5")      ? Md5Digest
                          : messageIdAlgorithm.EqualsNoCase("sha256") ? Sha256Digest
                                                                      : Sha1Digest;
    ByteString digest;
    RETURN_IF_ERROR(RandomBytes(kSeedLength, digest));
    RETURN_IF_ERROR(digestOf(digest, digest.Data(), digest.Length()));
    RETURN_IF_ERROR(messageId.Assign("*<"));
    RETURN_IF_ERROR(messageId.AppendHexLower(digest.Data(), digest.Length()));
    RETURN_IF_ERROR(AppendSenderDomain(messageId));
    return messageId.AppendChar('>');
}

// With its "@". It comes from the address, since a display name may hold one too.
int MailMessage::AppendSenderDomain(ByteString& out) const {
    ByteString field;  // with its name encoded: in some charsets a byte of it passes for a quote
    RETURN_IF_ERROR(charset.IsEmpty() ? field.AssignString(from)
                                      : EncodeAddressRuns(field, from.View(), {charset.View()}));
    AddressList senders;
    senders.japanese = IsJapanese();
    RETURN_IF_ERROR(senders.Set(field.View(), 0));
    for (const MailAddress& sender : senders) {
        const std::string_view address = sender.address.View();
        if (const std::size_t at = address.rfind('@'); at != std::string_view::npos) {
            const auto end = std::find_if(address.begin() + at, address.end(), [](unsigned char c) {
                return c <= ' ' || c >= 0x80 || c == '>';
            });
            return out.Append(std::string_view(address.begin() + at, end));
        }
    }
    return 0;
}

int MailMessage::EncodeBody(ByteString& out, std::string_view text) const {
    if (!IsJapanese()) {
        return out.AppendDotStuffed(text);
    }
    ByteString converted;
    RETURN_IF_ERROR(ShiftJisToIso2022Jp(converted, text));
    return out.AppendDotStuffed(converted.View());
}
