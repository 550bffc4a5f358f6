#include "pki/x509/DistinguishedName.h"

#include <algorithm>

#include "pki/asn1/DerReader.h"
#include "pki/asn1/OidText.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kCommonName = "2.5.4.3";
constexpr std::string_view kEmailAddress = "1.2.840.113549.1.9.1";
constexpr std::string_view kDomainComponent = "0.9.2342.19200300.100.1.25";

struct AttributeRow {
    std::string_view name, oid;
    bool isShown = true;
};
constexpr AttributeRow kAttributes[] = {
    {"C", "2.5.4.6"},
    {"SERIALNUMBER", "2.5.4.5"},
    {"PostalCode", "2.5.4.17"},
    {"S", "2.5.4.8"},
    {"L", "2.5.4.7"},
    {"STREET", "2.5.4.9"},
    {"O", "2.5.4.10"},
    {"OU", "2.5.4.11"},
    {"CN", kCommonName},
    {"SN", "2.5.4.4"},
    {"G", "2.5.4.42"},
    {"I", "2.5.4.43"},
    {"E", kEmailAddress},
    {"T", "2.5.4.12"},
    {"UID", "0.9.2342.19200300.100.1.1"},
    // Taken from hosts, which know the names that they are shown.
    {"ST", "2.5.4.8", false},
    {"EMAIL", kEmailAddress, false},
    {"EMAILADDRESS", kEmailAddress, false},
    {"TITLE", "2.5.4.12", false},
    {"DC", kDomainComponent, false},
};

// Reads the first attribute of the next RDN.
int ReadAttribute(DerReader& name, ByteString& oid, ByteString& value) {
    DerReader fields;
    DerElement string;
    RETURN_IF_ERROR(name.Enter(DerTag::kSet, fields));
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadOid(oid));
    RETURN_IF_ERROR(fields.Read(string));
    RETURN_IF_ERROR(value.Assign(string.content));
    return string.tag == DerTag::kBmpString ? value.Utf16BeToUtf8() : 0;
}

int AppendAttributeText(std::string_view oid, ByteString& value, ByteString& text) {
    RETURN_IF_ERROR(value.ReplaceAll("\"", "\\\""));
    const std::string_view quote = NeedsDnQuoting(value.View()) ? "\"" : "";
    RETURN_IF_ERROR(text.Append(text.IsEmpty() ? "" : ", "));
    RETURN_IF_ERROR(text.Append(AttributeOidToShortName(oid)));
    RETURN_IF_ERROR(text.AppendChar('='));
    RETURN_IF_ERROR(text.Append(quote));
    RETURN_IF_ERROR(AppendNameText(value.View(), text));
    return text.Append(quote);
}

// Up to the first comma outside quotes.
std::size_t ValueLength(std::string_view text) {
    bool quoted = false;
    std::size_t at = 0;
    for (; at < text.size() && (quoted || text[at] != ','); at++) {
        if (text[at] == '"' && (at == 0 || text[at - 1] != '\\')) {
            quoted = !quoted;
        }
    }
    return at;
}

int AddPair(std::string_view keyText, std::string_view valueText, PackedStringList& pairs) {
    ByteString key, value;
    RETURN_IF_ERROR(key.Assign(keyText));
    RETURN_IF_ERROR(key.ReplaceAll(" ", ""));
    key.ToUpper();
    // Quotes around a value that needs none belong to the value.
    if (valueText.starts_with('"') && valueText.ends_with('"') && NeedsDnQuoting(valueText, true)) {
        RETURN_IF_ERROR(value.Assign(valueText.substr(1, valueText.size() - 2)));
        RETURN_IF_ERROR(value.ReplaceAll("\\\"", "\""));
    } else {
        RETURN_IF_ERROR(value.Assign(valueText));
    }
    RETURN_IF_ERROR(pairs.Add(AttributeShortNameToOid(key.View())));
    return pairs.Add(value.View());
}

bool IsPrintableChar(char c) {
    return IsAsciiLetter(c) || IsAsciiDigit(c) ||
           std::string_view(" '()+,-./:=?").find(c) != std::string_view::npos;
}

std::uint8_t StringTagFor(std::string_view oid, std::string_view value) {
    constexpr std::string_view kMailbox = "0.9.2342.19200300.100.1.3";
    constexpr std::string_view kUnstructuredName = "1.2.840.113549.1.9.2";
    if (IsSevenBit(value) && (oid == kEmailAddress || oid == kDomainComponent || oid == kMailbox ||
                              oid == kUnstructuredName)) {
        return DerTag::kIa5String;
    }
    // Bytes of some other code page have no right type, and a UTF8String of them is refused.
    if (std::all_of(value.begin(), value.end(), IsPrintableChar) ||
        ByteString(value).Utf8ToUtf16Le() != 0) {
        return DerTag::kPrintableString;
    }
    return DerTag::kUtf8String;
}

}  // namespace

std::string_view AttributeOidToShortName(std::string_view oid) {
    for (const AttributeRow& row : kAttributes) {
        if (row.isShown && row.oid == oid) {
            return row.name;
        }
    }
    return oid;
}

std::string_view AttributeShortNameToOid(std::string_view name) {
    for (const AttributeRow& row : kAttributes) {
        if (EqualsNoCase(row.name, name)) {
            return row.oid;
        }
    }
    return name;
}

bool NeedsDnQuoting(std::string_view value, bool inner) {
    if (inner) {
        value = value.size() < 2 ? "" : value.substr(1, value.size() - 2);
    }
    return value.find_first_of(",+=#<>\"") != std::string_view::npos || value.starts_with(' ') ||
           value.ends_with(' ');
}

int AppendNameText(std::string_view name, ByteString& out) {
    for (std::size_t zero; (zero = name.find('\0')) != std::string_view::npos;) {
        RETURN_IF_ERROR(out.Append(name.substr(0, zero)));
        RETURN_IF_ERROR(out.Append("\\00"));
        name.remove_prefix(zero + 1);
    }
    return out.Append(name);
}

int DistinguishedNameToText(std::string_view der, ByteString& text) {
    text.Recycle();
    DerReader name;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, name));
    for (ByteString oid, value; !name.AtEnd();) {
        RETURN_IF_ERROR(ReadAttribute(name, oid, value));
        RETURN_IF_ERROR(AppendAttributeText(oid.View(), value, text));
    }
    return 0;
}

int FindCommonName(std::string_view der, ByteString& value) {
    DerReader name;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, name));
    for (ByteString oid; !name.AtEnd();) {
        RETURN_IF_ERROR(ReadAttribute(name, oid, value));
        if (oid.Equals(kCommonName)) {
            return 0;
        }
    }
    value.Clear();
    return 0;
}

int SplitDistinguishedName(std::string_view text, PackedStringList& pairs) {
    pairs.Clear();
    while (text.find_first_not_of(' ') != std::string_view::npos) {
        const std::string_view key = TakeUntil(text, '=');
        const std::string_view value = text.substr(0, ValueLength(text));
        text.remove_prefix(std::min(value.size() + 1, text.size()));
        RETURN_IF_ERROR(AddPair(key, value, pairs));
    }
    return 0;
}

int EncodeNameAttribute(std::string_view oid, std::string_view value, DerWriter& writer) {
    writer.DerOpenConstructed(DerTag::kSet);
    writer.DerOpenConstructed();
    writer.DerAppendOid(oid);
    writer.DerAppendString(value, StringTagFor(oid, value));
    writer.DerCloseConstructed();
    return writer.DerCloseConstructed();
}

int EncodeNameFromText(std::string_view text, DerWriter& writer) {
    PackedStringList pairs;
    RETURN_IF_ERROR(writer.Fail(SplitDistinguishedName(text, pairs)));
    writer.DerOpenConstructed();
    for (auto item = pairs.begin(); item != pairs.end(); ++item) {
        const std::string_view oid = *item, value = *++item;
        if (!IsDottedOid(oid)) {
            return writer.Fail(kDerCannotEncode);
        }
        EncodeNameAttribute(oid, value, writer);
    }
    return writer.DerCloseConstructed();
}
