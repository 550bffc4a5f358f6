/*
 * Reads extensions from DER and writes them back, and turns key usage bits into text and text into
 * bits. ReadExtensions hands each element to X509Extension::Parse, which keeps the value with its
 * header so that EncodeExtension can append it unchanged. For a new certificate,
 * BuildExtensionList runs the steps of kBuildSteps in order on one shared list. The table
 * kKeyUsages serves KeyUsageText, KeyUsageBitsFromText and ListKeyUsages, so a changed row changes
 * all three.
 */
#include "pki/x509/X509Extension.h"

#include <algorithm>

#include "pki/asn1/OidText.h"
#include "pki/x509/GeneralNames.h"
#include "runtime/lists/PackedStringList.h"
#include "runtime/text/TextHelpers.h"

namespace {

struct KeyUsageRow {
    int bit;
    // Ends in a comma and a blank, which KeyUsageText and ListKeyUsages cut off by length; a new
    // row must end the same way.
    std::string_view text;
    std::string_view names[4];  // in lower case, without blanks
};
// Hosts know the bits by these texts, though RFC 5280 gives some of them other meanings.
constexpr KeyUsageRow kKeyUsages[] = {
    {0x80, "Digital Signatures, ", {"digitalsignatures", "digitalsignature"}},
    {0x40, "Key Authentication, ", {"keyauthentication", "nonrepudiation", "contentcommitment"}},
    {0x20, "Key Encryption, ", {"keyencryption", "keyencipherment"}},
    {0x10, "Data Encryption, ", {"dataencryption", "dataencipherment"}},
    {0x08, "Key Agreement, ", {"keyagreement"}},
    {0x04, "Certificate Signing, ", {"certificatesigning", "keycertsign"}},
    {0x02, "Key Signing, ", {"keysigning", "crlsigning", "crlsign"}},
    {0x01, "Encryption Only, ", {"encryptiononly", "encipheronly"}},
};

// Looks for names anywhere in the piece, so one piece can give several bits:
// "digitalsignaturekeyencipherment" gives 0x80 | 0x20 = 0xA0. The result is 0 when no name occurs.
int KeyUsageBitsIn(std::string_view piece) {
    int bits = 0;
    for (const KeyUsageRow& row : kKeyUsages) {
        const bool isNamed = std::ranges::any_of(row.names, [&](std::string_view name) {
            // Rows with fewer than four names end in empty ones, and an empty name would be found
            // in every piece.
            return !name.empty() && piece.find(name) != piece.npos;
        });
        bits |= isNamed ? row.bit : 0;
    }
    return bits;
}

int AddSubjectAltNames(const ExtensionSettings& settings, ExtensionList& list) {
    if (settings.subjectAltNames.empty()) {
        return 0;
    }
    ByteString der;
    RETURN_IF_ERROR(EncodeSubjectAltNames(settings.subjectAltNames, der));
    // This encoder gives the whole extension with its identifier, not just the value, so it is
    // parsed instead of going through AddValue.
    return list.emplace_back().Parse(der.View());
}

// The value is one that an Encode function made.
int AddValue(std::string_view oid, bool critical, ByteString value, ExtensionList& list) {
    // Empty means that the setting was not given, which is no error.
    if (!value.IsEmpty()) {
        list.push_back({ByteString(oid), critical, std::move(value)});
    }
    return 0;
}

int AddKeyUsage(const ExtensionSettings& settings, ExtensionList& list) {
    ByteString value;
    RETURN_IF_ERROR(EncodeKeyUsageValue(settings.keyUsageBits, value));
    RETURN_IF_ERROR(AddValue(Oid::kKeyUsage, true, std::move(value), list));
    // Bits 0x06 contain 0x04, so basic constraints join the key usage; 0x80 adds the key usage
    // alone. With no bits neither is added.
    return MakesAuthority(settings.keyUsageBits)
               ? AddExtension(Oid::kBasicConstraints, true, "\x30\x03\x01\x01\xFF", list)
               : 0;
}

int AddExtendedKeyUsage(const ExtensionSettings& settings, ExtensionList& list) {
    ByteString value;
    RETURN_IF_ERROR(EncodeExtendedKeyUsageValue(settings.extendedKeyUsage, value));
    return AddValue(Oid::kExtendedKeyUsage, false, std::move(value), list);
}

int AddCustomExtensions(const ExtensionSettings& settings, ExtensionList& list) {
    for (const CustomExtension& custom : settings.custom) {
        if (!IsDottedOid(custom.oid)) {
            return kDerCannotEncode;
        }
        // Removes every entry of that kind, whether built by an earlier step, in the list from the
        // start or custom itself. Of two custom extensions with the same identifier the later one
        // therefore stays.
        std::erase_if(list, [&](const X509Extension& own) { return own.oid.Equals(custom.oid); });
        RETURN_IF_ERROR(AddExtension(custom.oid, custom.critical, custom.content, list));
    }
    return 0;
}

struct BuildStep {
    int (*add)(const ExtensionSettings&, ExtensionList&);
    std::string_view failure;
};
// The custom step has to be last, since it can only replace what is already in the list. A custom
// key usage leaves the basic constraints that AddKeyUsage derived from the bits.
constexpr BuildStep kBuildSteps[] = {
    {AddSubjectAltNames, "Failed to encode SubjectAltNames extension."},
    {AddKeyUsage, "Failed to encode KeyUsage extension."},
    {AddExtendedKeyUsage, "Failed to encode ExtendedKeyUsage extension."},
    {AddCustomExtensions, "Failed to encode Custom extension."},
};

}  // namespace

int X509Extension::Parse(std::string_view der) {
    DerReader fields;
    DerElement element;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadOid(oid));
    RETURN_IF_ERROR(fields.Read(element));
    // The flag is optional and false by default, so the element after the identifier is either the
    // flag or already the value. The reset matters when the object held another extension before.
    critical = false;
    if (element.tag == DerTag::kBoolean) {
        critical = !element.content.empty() && element.content.front() != 0;
        RETURN_IF_ERROR(fields.Read(element));
    }
    // The tag is not checked, which lets the SET of an attribute through as well.
    return value.Assign(element.encoding);
}

int X509Extension::CopyFrom(const X509Extension& source) {
    critical = source.critical;
    RETURN_IF_ERROR(oid.AssignString(source.oid));
    return value.AssignString(source.value);
}

// The view points into `value` and lasts only as long as that stays unchanged. A header that
// cannot be read gives an empty view.
std::string_view X509Extension::Content() const {
    DerElement element;
    return BerReadHeader(value.View(), element) ? element.content : std::string_view();
}

// Works on its own copy of the reader, so the caller's position does not move. At the first
// malformed element it stops, and the entries added so far stay in the list.
int ReadExtensions(DerReader reader, ExtensionList& list) {
    for (DerElement element; !reader.AtEnd();) {
        RETURN_IF_ERROR(reader.Read(element));
        RETURN_IF_ERROR(list.emplace_back().Parse(element.encoding));
    }
    return 0;
}

int EncodeExtension(const X509Extension& extension, DerWriter& writer) {
    writer.DerOpenConstructed();
    writer.DerAppendOid(extension.oid.View());
    // DER leaves out a flag that has its default value, so false is not written.
    if (extension.critical) {
        writer.DerAppendBoolean(true);
    }
    writer.Append(extension.value.View());
    return writer.DerCloseConstructed();
}

// An empty list still writes an element, one without content.
int EncodeExtensions(std::span<const X509Extension> list, DerWriter& writer, std::uint8_t tag) {
    writer.DerOpenConstructed(tag);
    for (const X509Extension& extension : list) {
        EncodeExtension(extension, writer);
    }
    return writer.DerCloseConstructed();
}

int KeyUsageText(int bits, ByteString& text) {
    text.Recycle();
    for (const KeyUsageRow& row : kKeyUsages) {
        if ((bits & row.bit) != 0) {
            RETURN_IF_ERROR(text.Append(row.text));
        }
    }
    // Takes off the separator behind the last text: 0xA0 gives "Digital Signatures, Key
    // Encryption".
    return text.SetLength(text.Length() - 2);
}

// "Digital Signature and cRLSign" becomes "digitalsignature,crlsign" and gives 0x80 | 0x02 = 0x82.
// Empty pieces are skipped, so an empty text gives 0. `bits` is written only when every piece has
// been understood.
int KeyUsageBitsFromText(std::string_view text, int& bits) {
    ByteString names(text);
    names.ToLower();
    // "and" counts only with blanks around it, so this must come before the blanks are removed and
    // after the change to lower case.
    for (const char* separator : {" and ", ";", "&", "|", "/", "+"}) {
        RETURN_IF_ERROR(names.ReplaceAll(separator, ","));
    }
    RETURN_IF_ERROR(names.ReplaceAll(" ", ""));
    int found = 0;
    for (std::string_view rest = names.View(); !rest.empty();) {
        if (const std::string_view piece = TakeUntil(rest, ','); !piece.empty()) {
            const int named = KeyUsageBitsIn(piece);
            RETURN_IF_ERROR(named == 0 ? kBadArgument : 0);
            found |= named;
        }
    }
    bits = found;
    return 0;
}

ValueList ListKeyUsages() {
    ValueList list;
    for (const KeyUsageRow& row : kKeyUsages) {
        ByteString bit;
        (void)bit.Format("Bit 0x%02x", row.bit);
        std::string meaning(bit.View());
        // The first of the names is this text.
        for (const std::string_view other : std::span(row.names).subspan(1)) {
            meaning.append(other.empty() ? "" : ", also ").append(other);
        }
        list.push_back({std::string(row.text.substr(0, row.text.size() - 2)), meaning});
    }
    return list;
}

const X509Extension* FindExtension(std::span<const X509Extension> list, std::string_view oid) {
    const auto found =
        std::ranges::find_if(list, [&](const X509Extension& e) { return e.oid.Equals(oid); });
    return found == list.end() ? nullptr : &*found;
}

int AddExtension(std::string_view oid, bool critical, std::string_view content,
                 ExtensionList& list) {
    DerWriter writer;
    ByteString value;
    writer.DerAppendString(content);
    RETURN_IF_ERROR(writer.Finish(value));
    list.push_back({ByteString(oid), critical, std::move(value)});
    return 0;
}

int EncodeKeyUsageValue(int bits, ByteString& out) {
    DerWriter writer;
    if (bits > 0) {
        const char byte = static_cast<char>(bits);
        // Built from the inside out: the bit string comes first, then the OCTET STRING around it.
        // The eight rows of the table fit into one byte.
        writer.DerAppendBitString({&byte, 1});
        writer.DerWrapContents(DerTag::kOctetString);
    }
    return writer.Finish(out);
}

int EncodeExtendedKeyUsageValue(std::string_view oids, ByteString& out) {
    DerWriter writer;
    if (!oids.empty()) {
        PackedStringList pieces;
        RETURN_IF_ERROR(SplitTrimmed(ByteString(oids).Data(), ",", pieces));
        for (const std::string_view oid : pieces) {
            // The loop goes on after a bad identifier; the writer keeps the failure, and Finish
            // returns it.
            writer.Fail(IsDottedOid(oid) ? 0 : kDerCannotEncode);
            writer.DerAppendOid(oid);
        }
        writer.DerWrapContents(DerTag::kSequence);
        writer.DerWrapContents(DerTag::kOctetString);
    }
    return writer.Finish(out);
}

// Stops at the first step that fails and returns its code. What earlier steps added stays in the
// list, and `errorText` is touched only on failure.
int BuildExtensionList(const ExtensionSettings& settings, ExtensionList& list,
                       ByteString& errorText) {
    for (const BuildStep& step : kBuildSteps) {
        if (const int code = step.add(settings, list); code != 0) {
            RETURN_IF_ERROR(errorText.Assign(step.failure));
            return code;
        }
    }
    return 0;
}
