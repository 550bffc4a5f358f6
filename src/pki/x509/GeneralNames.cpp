#include "pki/x509/GeneralNames.h"

#include <algorithm>

#include "pki/asn1/OidText.h"
#include "pki/x509/DistinguishedName.h"
#include "pki/x509/X509Extension.h"
#include "platform/network/IpAddress.h"
#include "runtime/codec/Escapes.h"
#include "runtime/codec/Punycode.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Addresses, identifiers and directory names are also shown when they were written as plain text,
// as they are in older certificates of our hosts.

int ShowString(const DerElement& name, ByteString& text) {
    return text.Assign(name.content);
}

int ShowAddress(const DerElement& name, ByteString& text) {
    const std::string address = platform::FormatIpAddress(name.content);
    return address.empty() ? ShowString(name, text) : text.Assign(address);
}

int ShowOid(const DerElement& name, ByteString& text) {
    const bool isText = name.content.find_first_not_of("0123456789.") == std::string_view::npos;
    return isText ? ShowString(name, text) : name.ToOidText(text);
}

int ShowDirectoryName(const DerElement& name, ByteString& text) {
    return name.IsConstructed() ? DistinguishedNameToText(name.content, text)
                                : ShowString(name, text);
}

int WriteString(std::string_view text, int number, DerWriter& writer) {
    return writer.DerAppendString(text, DerTag::Context(number));
}

// Names of hosts, mailboxes and addresses of documents are ASCII (RFC 5280, 7.2 to 7.5).

int AppendHost(std::string_view host, ByteString& name) {
    constexpr std::size_t kLongestLabel = 63;  // RFC 1034, 3.1
    ByteString ascii;
    RETURN_IF_ERROR(AppendIdnHostName(ascii, host));
    for (std::string_view rest = ascii.View(); !rest.empty();) {
        RETURN_IF_ERROR(TakeUntil(rest, '.').size() > kLongestLabel ? kDerCannotEncode : 0);
    }
    return name.AppendString(ascii);
}

int AppendPercented(std::string_view text, ByteString& name) {
    static constexpr ByteSet kAscii = [] {
        ByteSet set{};
        std::fill_n(set.begin(), 128, true);
        return set;
    }();
    std::string encoded(text.size() * 3, 0);
    const char* const end = EncodePercent(text, kAscii, encoded.data());
    return name.Append(encoded.data(), end - encoded.data());
}

int WriteDnsName(std::string_view text, int number, DerWriter& writer) {
    ByteString name;
    writer.Fail(AppendHost(text, name));
    return WriteString(name.View(), number, writer);
}

int WriteMailbox(std::string_view text, int number, DerWriter& writer) {
    const std::string_view account = text.substr(0, text.rfind('@') + 1);
    ByteString name(account);
    writer.Fail(IsSevenBit(account) ? 0 : kDerCannotEncode);  // it has no other form
    writer.Fail(AppendHost(text.substr(account.size()), name));
    return WriteString(name.View(), number, writer);
}

// The host becomes Punycode, and the rest percent signs (RFC 3987, 3.1).
int WriteUri(std::string_view text, int number, DerWriter& writer) {
    std::string_view scheme = text.substr(0, text.find("//") + 2), rest = text;
    ByteString name;
    if (scheme.ends_with("//")) {
        rest.remove_prefix(scheme.size());
        const std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
        const std::string_view account = authority.substr(0, authority.rfind('@') + 1);
        std::string_view host = authority.substr(account.size());
        host = host.substr(0, host.find(':'));
        rest.remove_prefix(account.size() + host.size());
        writer.Fail(AppendPercented(scheme, name));
        writer.Fail(AppendPercented(account, name));
        writer.Fail(AppendHost(host, name));
    }
    writer.Fail(AppendPercented(rest, name));
    return WriteString(name.View(), number, writer);
}

int WriteAddress(std::string_view text, int number, DerWriter& writer) {
    const std::string bytes = platform::ParseIpAddress(Trimmed(text));
    return bytes.empty() ? writer.Fail(kDerCannotEncode) : WriteString(bytes, number, writer);
}

int WriteOid(std::string_view text, int number, DerWriter& writer) {
    return IsDottedOid(Trimmed(text)) ? writer.DerAppendOid(Trimmed(text), DerTag::Context(number))
                                      : writer.Fail(kDerCannotEncode);
}

int WriteDirectoryName(std::string_view text, int number, DerWriter& writer) {
    writer.DerOpenConstructed(DerTag::ContextConstructed(number));
    EncodeNameFromText(text, writer);
    return writer.DerCloseConstructed();
}

struct NameKind {
    int number;
    std::string_view prefix;
    int (*show)(const DerElement& name, ByteString& text);
    int (*write)(std::string_view text, int number, DerWriter& writer);
};
constexpr int kOtherName = 0, kDirectoryName = 4;
constexpr NameKind kNameKinds[] = {
    {1, "email:", ShowString, WriteMailbox},
    {2, "dns:", ShowString, WriteDnsName},
    {kDirectoryName, "dirname:", ShowDirectoryName, WriteDirectoryName},
    {6, "uri:", ShowString, WriteUri},
    {7, "ip:", ShowAddress, WriteAddress},
    {8, "rid:", ShowOid, WriteOid},
};

const NameKind* KindOfItem(std::string_view item) {
    const auto* kind = std::find_if(std::begin(kNameKinds), std::end(kNameKinds),
                                    [&](const NameKind& k) { return item.starts_with(k.prefix); });
    return kind == std::end(kNameKinds) ? nullptr : kind;
}

bool FindOtherNameValue(const DerElement& name, DerElement& value) {
    DerReader fields(name.content), wrapper;
    return fields.Skip() == 0 && fields.Enter(DerTag::ContextConstructed(0), wrapper) == 0 &&
           fields.AtEnd() && wrapper.Read(value) == 0;
}

int AppendName(const DerElement& name, bool withPrefixes, ByteString& text) {
    const auto append = [&](std::string_view prefix, std::string_view shown) {
        if (!text.IsEmpty()) {
            RETURN_IF_ERROR(text.Append(withPrefixes ? "," : ", "));
        }
        RETURN_IF_ERROR(text.Append(withPrefixes ? prefix : ""));
        return AppendNameText(shown, text);
    };
    const int number = name.tag & 0x0F;
    if (DerElement value; number == kOtherName && FindOtherNameValue(name, value)) {
        return append("", value.content);
    }
    for (const NameKind& kind : kNameKinds) {
        if (kind.number == number) {
            ByteString shown;
            RETURN_IF_ERROR(kind.show(name, shown));
            return append(kind.prefix, shown.View());
        }
    }
    return 0;
}

// Takes the text up to the next comma. The attributes of a directory name stay together.
std::string_view TakeItem(std::string_view& text) {
    const NameKind* kind = KindOfItem(Trimmed(text));
    std::size_t end = text.find(',');
    while (kind != nullptr && kind->number == kDirectoryName && end != std::string_view::npos) {
        const std::size_t nextEnd = text.find(',', end + 1);
        const std::string_view next = Trimmed(text.substr(0, nextEnd).substr(end + 1));
        if (next.substr(0, next.find('=')).find(':') != std::string_view::npos || next.empty()) {
            break;
        }
        end = nextEnd;
    }
    const std::string_view item = text.substr(0, end);
    text.remove_prefix(std::min(item.size() + 1, text.size()));
    return Trimmed(item);
}

}  // namespace

int GeneralNamesToText(std::string_view der, ByteString& text, bool withPrefixes) {
    text.Recycle();
    DerReader names;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, names));
    for (DerElement name; !names.AtEnd();) {
        RETURN_IF_ERROR(names.Read(name));
        RETURN_IF_ERROR(AppendName(name, withPrefixes, text));
    }
    return 0;
}

int AppendSubjectAltNames(std::string_view text, DerWriter& writer) {
    writer.DerOpenConstructed();
    writer.DerAppendOid(Oid::kSubjectAltName);
    writer.DerOpenConstructed(DerTag::kOctetString);
    writer.DerOpenConstructed();
    bool hasName = false;
    while (!text.empty()) {
        const std::string_view item = TakeItem(text);
        if (const NameKind* kind = KindOfItem(item)) {
            kind->write(item.substr(kind->prefix.size()), kind->number, writer);
            hasName = true;
        }
    }
    // An empty list is not allowed (RFC 5280), and whoever forgot the prefixes should hear of it.
    writer.Fail(hasName ? 0 : kDerCannotEncode);
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
    return writer.DerCloseConstructed();
}

int EncodeSubjectAltNames(std::string_view text, ByteString& out) {
    DerWriter writer;
    AppendSubjectAltNames(text, writer);
    return writer.Finish(out);
}
