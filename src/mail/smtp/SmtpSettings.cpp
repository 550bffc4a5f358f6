// The fields of the message, and the settings.
#include "mail/smtp/SMTP.h"
#include "mime/headers/HeaderEncoding.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/SettingTable.h"

namespace {

// The text may be the field's own.
template <class Encode>
int StoreEncoded(ByteString& field, Encode encode) {
    ByteString encoded;
    RETURN_IF_ERROR(encode(encoded));
    field = std::move(encoded);
    return 0;
}

}  // namespace

void SMTP::Reset() {
    Init();
    choices_ = {};
    message_.headers.Reset();
    message_.recipients.RemoveAnswers();
    MailMessage fresh;
    message_.recipients.width = fresh.recipients.width;
    message_.recipients.japanese = false;
    message_.priority = message_.importance = message_.sensitivity = 0;
    message_.date = std::move(fresh.date);
    message_.messageId = std::move(fresh.messageId);
    message_.messageIdAlgorithm = std::move(fresh.messageIdAlgorithm);
}

void SMTP::ResetHeaders() {
    message_.ResetComposition();
    returnPath.Clear();
    preamble_.Clear();
    attachedFile_.reset();
}

const char* SMTP::FormatRecipients(int type) {
    ByteString& text = recipientTexts_.at(type);
    SetLastErrorCode(message_.recipients.Format(type, text));
    return text.Data();
}

int SMTP::SetReplyTo(const char* text) {
    return StoreEncoded(message_.replyTo, [&](ByteString& out) {
        return EncodeHeaderTextJp(out, text, message_.recipients.width, message_.IsJapanese());
    });
}

int SMTP::SetSubject(const char* text) {
    return StoreEncoded(message_.subject, [&](ByteString& out) {
        return EncodeSubjectTextJp(out, text, message_.recipients.width, message_.IsJapanese());
    });
}

const char* SMTP::GetMessageDate() const {
    return WithoutStar(message_.date).data();
}

int SMTP::SetMessageDate(const char* text) {
    return StoreEncoded(message_.date, [&](ByteString& out) {
        return FoldHeaderText(out, text, message_.recipients.width);
    });
}

const char* SMTP::GetMessageId() const {
    return WithoutStar(message_.messageId).data();
}

int SMTP::SetOtherHeaders(const char* text) {
    return StoreEncoded(message_.extraHeaders,
                        [&](ByteString& out) { return AppendWithCrLf(out, text); });
}

const char* SMTP::GetHeadersString() {
    SetLastErrorCode(message_.BuildHeaders(false));
    return message_.headerText.Data();
}

int SMTP::StoreText(std::string_view text) {
    ByteString lines;
    RETURN_IF_ERROR(AppendWithCrLf(lines, text));
    ByteString body;
    RETURN_IF_ERROR(message_.EncodeBody(body, lines.View()));
    ReplaceBody(std::move(body));
    return 0;
}

int SMTP::GetMessageBytes(std::string_view& bytes) const {
    bytes = message_.body.View();
    return 0;
}

int SMTP::SetMessageBytes(std::string_view bytes) {
    ByteString body;
    RETURN_IF_ERROR(body.Assign(bytes));
    ReplaceBody(std::move(body));
    return 0;
}

const SettingTable& SMTP::GetSettingTable() const {
    constexpr auto kOptions = &SMTP::choices_;
    constexpr auto kMessage = &SMTP::message_;
    static constexpr SettingRow kRows[] = {
        FieldSetting<kOptions, &SmtpOptions::allowEmptyTo>(
            "AllowEmptyTo", "False", "A message may lack a recipient of the type To"),
        FieldSetting<kMessage, &MailMessage::charset>(
            "Charset", "",
            "Charset that the texts are in; labels the body and encodes the headers"),
        FunctionSetting<&SMTP::ConfigCharsetMode>(
            "CharsetMode", "0",
            "1: the texts are Shift-JIS, and travel as ISO-2022-JP; set it before them"),
        FieldSetting<kOptions, &SmtpOptions::hello>(
            "Hello", "", "Argument of EHLO and HELO; becomes the machine's name when it is empty"),
        FieldSetting<kOptions, &SmtpOptions::keepQueue>(
            "KeepQueue", "False", "A sent queue file is renamed to \".sent\" and not deleted"),
        FunctionSetting<&SMTP::ConfigHeaderLength>(
            "MaxHeaderLength", "72",
            "Where header values are folded as they are set; 0 for nowhere"),
        FunctionSetting<&SMTP::ConfigHeadersString>("MessageHeadersString", kReadOnly,
                                                    "Composes the header block"),
        FieldSetting<kMessage, &MailMessage::messageIdAlgorithm>(
            "MessageIdAlgorithm", "SHA1", "Digest of generated ids: MD5, SHA1 or SHA256"),
        FunctionSetting<&SMTP::ConfigOtherHeaders>("OtherHeaders", "",
                                                   "The same as the property of that name"),
        FieldSetting<&SMTP::returnPath>("ReturnPath", "",
                                        "Sender of the envelope, in place of the From address"),
        FieldSetting<kOptions, &SmtpOptions::sendRset>("SendRSET", "True",
                                                       "RSET goes before every message"),
        FieldSetting<kOptions, &SmtpOptions::stopOnBccErrors>(
            "StopOnBCCErrors", "False",
            "False: a refused Bcc recipient raises an Error, and the others get the mail. True: it "
            "ends the send"),
        FieldSetting<kOptions, &SmtpOptions::stopOnCcErrors>("StopOnCcErrors", "True",
                                                             "The same for Cc"),
        FieldSetting<kOptions, &SmtpOptions::stopOnToErrors>("StopOnToErrors", "True",
                                                             "The same for To"),
    };
    static const SettingTable kTable{"Mail senders", kRows, &MailClient::GetSettingTable()};
    return kTable;
}

int SMTP::ConfigCharsetMode(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(ConfigFrom(MailClient::GetSettingTable(), request, reply));
    message_.recipients.japanese = CharsetMode() == 1;
    return 0;
}

int SMTP::ConfigHeaderLength(const ConfigSetting& request, ByteString& reply) {
    auto width = static_cast<std::uint16_t>(message_.recipients.width);
    RETURN_IF_ERROR(ConfigValue(width, request, reply));
    message_.recipients.width = width;
    return 0;
}

int SMTP::ConfigHeadersString(const ConfigSetting& request, ByteString& reply) {
    if (!request.isQuery) {
        return ReportUnknownSetting(reply);
    }
    RETURN_IF_ERROR(message_.BuildHeaders(false));
    return reply.AssignString(message_.headerText);
}

int SMTP::ConfigOtherHeaders(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignString(GetOtherHeaders())
                           : SetOtherHeaders(request.value.Data());
}
