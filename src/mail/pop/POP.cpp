#include "mail/pop/POP.h"

#include "mime/TransferEncoding.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/SettingTable.h"

namespace {

constexpr int kNoRecipients = -1;

constexpr struct {
    std::string_view header;
    ByteString POP::*field;
    bool hasEncodedWords = true;
    int recipientKind = kNoRecipients;
} kHeaderTexts[] = {
    {"To", &POP::messageTo, true, kRecipientTo}, {"Cc", &POP::messageCc, true, kRecipientCc},
    {"Date", &POP::messageDate, false},          {"From", &POP::messageFrom},
    {"Reply-To", &POP::messageReplyTo},          {"Subject", &POP::messageSubject},
};

int GetCharsetParameter(std::string_view contentType, ByteString& charset) {
    ParameterValue value;
    RETURN_IF_ERROR(FindHeaderParameter(contentType, "charset", value));
    charset = std::move(value.text);
    return 0;
}

}  // namespace

void POP::Reset() {
    Init();
    autoDecodeSubject_ = true;
}

void POP::ClearMessage() {
    PopClient::ClearMessage();
    headers_.Reset();
    recipients_.Clear();
    for (const auto& row : kHeaderTexts) {
        (this->*row.field).Clear();
    }
}

int POP::FinishMessage(bool wasJis) {
    recipients_.japanese = GetCodePage() == kShiftJisCodePage;
    recipients_.readsGroups = true;
    for (const auto& row : kHeaderTexts) {
        ByteString& text = this->*row.field;
        if (row.recipientKind == kNoRecipients) {
            RETURN_IF_ERROR(text.AssignStr(HeaderValue(row.header)));
        } else {
            RETURN_IF_ERROR(JoinAddressHeaders(row.header, text));
            // Before decoding, since a decoded name may hold commas and brackets.
            RETURN_IF_ERROR(recipients_.Set(text.View(), row.recipientKind));
        }
        if (row.hasEncodedWords && autoDecodeSubject_) {
            RETURN_IF_ERROR(DecodeEncodedWords(text, static_cast<int>(GetCodePage())));
        }
    }
    return wasJis ? 0 : ConvertText();
}

// Some programs write one of them for each recipient.
int POP::JoinAddressHeaders(std::string_view name, ByteString& list) const {
    for (const HeaderList::Entry& header : headers_) {
        if (header.name.EqualsNoCase(name) && !header.value.IsEmpty()) {
            RETURN_IF_ERROR(list.AppendAll({list.IsEmpty() ? "" : ", ", header.value.View()}));
        }
    }
    return 0;
}

int POP::ConvertText() {
    const TransferEncoding encoding =
        TransferEncodingCode(HeaderValue("Content-Transfer-Encoding"));
    if (encoding == TransferEncoding::Base64 || encoding == TransferEncoding::QuotedPrintable) {
        return 0;  // still ASCII, whatever the charset
    }
    ByteString charset;
    RETURN_IF_ERROR(GetCharsetParameter(HeaderValue("Content-Type"), charset));
    return ConvertFromCharset(messageText_, charset.View());
}

const SettingTable& POP::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FieldSetting<&POP::allowTerminationOctetInBody_>("AllowTerminationOctetInBody", "False",
                                                         "Is stored, and changes nothing"),
        FieldSetting<&POP::autoDecodeSubject_>(
            "AutoDecodeSubject", "True",
            "Decodes the encoded words of MessageSubject, MessageFrom and the like"),
        FieldSetting<&POP::getsMessageSize_>(
            "GetMessageSize", "False",
            "Retrieve asks for the size first, so that Transfer has a percentage"),
    };
    static const SettingTable kTable{"POP", kRows, &PopClient::GetSettingTable()};
    return kTable;
}
