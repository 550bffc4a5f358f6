#include "mail/pop/POP.h"

#include <algorithm>

#include "mime/ReceivedAddresses.h"
#include "mime/TransferEncoding.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/EncodedWords.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/SettingTable.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kTextType = "text/";

enum class Holds { Plain, Words, Addresses };
constexpr int kNoRecipients = -1;

constexpr struct {
    std::string_view header;
    ByteString POP::*field;
    Holds holds;
    int recipientKind = kNoRecipients;
} kHeaderTexts[] = {
    {"To", &POP::messageTo, Holds::Addresses, kRecipientTo},
    {"Cc", &POP::messageCc, Holds::Addresses, kRecipientCc},
    {"Date", &POP::messageDate, Holds::Plain},
    {"From", &POP::messageFrom, Holds::Addresses},
    {"Reply-To", &POP::messageReplyTo, Holds::Addresses},
    {"Subject", &POP::messageSubject, Holds::Words},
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
    for (const auto& row : kHeaderTexts) {
        ByteString& text = this->*row.field;
        const char* value = HeaderValue(row.header);
        RETURN_IF_ERROR(row.holds == Holds::Addresses
                            ? ReadAddresses(row.header, row.recipientKind, text)
                        : row.holds == Holds::Words ? DecodeWords(text, ViewOf(value))
                                                    : text.AssignStr(value));
    }
    RETURN_IF_ERROR(IsShiftJis() ? DecodeHeaderValues() : 0);
    return wasJis ? 0 : ConvertText();
}

int POP::DecodeWords(ByteString& out, std::string_view text) {
    if (!decodesWords_) {
        return IsShiftJis() ? DecodeIso2022JpWords(out, text) : out.Append(text);
    }
    TraceUnknownCharset(FindUnknownCharset(text));
    return DecodeWordsAppend(out, text, static_cast<int>(GetCodePage()));
}

int POP::ReadAddresses(std::string_view name, int kind, ByteString& text) {
    ByteString field;
    RETURN_IF_ERROR(JoinAddressHeaders(name, field));
    AddressList others;
    AddressList& list = kind == kNoRecipients ? others : recipients_;
    list.japanese = IsShiftJis();
    const auto decode = [this](ByteString& out, std::string_view words) {
        return DecodeWords(out, words);
    };
    RETURN_IF_ERROR(ReadAddressField(field.View(), kind, decode, list, text));
    return decodesWords_ || IsShiftJis() ? 0 : text.AssignString(field);
}

// In code page 932 the list of headers shows Japanese as well.
int POP::DecodeHeaderValues() {
    for (int index = 0; index < headers_.Count(); ++index) {
        HeaderList::Entry& header = *headers_.At(index);
        const auto* row = std::ranges::find_if(kHeaderTexts, [&](const auto& known) {
            return header.name.EqualsNoCase(known.header);
        });
        if (row == std::end(kHeaderTexts) || row->holds == Holds::Plain) {
            continue;
        }
        AddressList ignored;
        ignored.japanese = true;
        ByteString decoded;
        RETURN_IF_ERROR(row->holds == Holds::Words
                            ? DecodeIso2022JpWords(decoded, header.value.View())
                            : ReadAddressField(header.value.View(), kRecipientTo,
                                               DecodeIso2022JpWords, ignored, decoded));
        header.value = std::move(decoded);
    }
    return 0;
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
    const std::string_view type = ViewOf(HeaderValue("Content-Type"));
    if (!EqualsNoCase(Trimmed(type).substr(0, kTextType.size()), kTextType)) {
        return 0;  // bytes, whatever their sender calls them
    }
    const TransferEncoding encoding =
        TransferEncodingCode(HeaderValue("Content-Transfer-Encoding"));
    if (encoding == TransferEncoding::Base64 || encoding == TransferEncoding::QuotedPrintable) {
        return 0;  // still ASCII, whatever the charset
    }
    ByteString charset;
    RETURN_IF_ERROR(GetCharsetParameter(type, charset));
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
