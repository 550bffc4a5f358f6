#include "mail/pop/POP.h"

#include "mime/TransferEncoding.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/SettingTable.h"

namespace {

constexpr struct {
    std::string_view header;
    ByteString POP::*field;
    bool hasEncodedWords;
} kHeaderTexts[] = {
    {"Cc", &POP::messageCc, true},           {"Date", &POP::messageDate, false},
    {"From", &POP::messageFrom, true},       {"Reply-To", &POP::messageReplyTo, true},
    {"Subject", &POP::messageSubject, true}, {"To", &POP::messageTo, true},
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
    // Before decoding, since a decoded name may hold commas and brackets.
    recipients_.japanese = GetCodePage() == kShiftJisCodePage;
    RETURN_IF_ERROR(recipients_.Set(HeaderValue("To"), kRecipientTo));
    RETURN_IF_ERROR(recipients_.Set(HeaderValue("Cc"), kRecipientCc));
    for (const auto& row : kHeaderTexts) {
        ByteString& text = this->*row.field;
        RETURN_IF_ERROR(text.AssignStr(HeaderValue(row.header)));
        if (row.hasEncodedWords && autoDecodeSubject_) {
            RETURN_IF_ERROR(DecodeEncodedWords(text, static_cast<int>(GetCodePage())));
        }
    }
    return wasJis ? 0 : ConvertText();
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
