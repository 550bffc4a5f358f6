// The extensions of certificates and requests (RFC 5280, section 4.2), and the values of those
// that hosts set by name.
#pragma once

#include <span>
#include <vector>

#include "pki/asn1/DerReader.h"
#include "pki/asn1/DerWriter.h"
#include "runtime/ListedValue.h"

namespace Oid {
inline constexpr std::string_view kSubjectKeyIdentifier = "2.5.29.14";
inline constexpr std::string_view kKeyUsage = "2.5.29.15";
inline constexpr std::string_view kSubjectAltName = "2.5.29.17";
inline constexpr std::string_view kBasicConstraints = "2.5.29.19";
inline constexpr std::string_view kAuthorityKeyIdentifier = "2.5.29.35";
inline constexpr std::string_view kExtendedKeyUsage = "2.5.29.37";
}  // namespace Oid

// Also carries an attribute of an extended certificate, whose value is a SET.
struct X509Extension {
    ByteString oid;
    bool critical = false;
    ByteString value;  // the OCTET STRING with its header

    [[nodiscard]] int Parse(std::string_view der);
    [[nodiscard]] int CopyFrom(const X509Extension& source);
    // The extension's own DER, inside the value.
    std::string_view Content() const;
};
using ExtensionList = std::vector<X509Extension>;

// Adds all that the reader has left to the list.
[[nodiscard]] int ReadExtensions(DerReader reader, ExtensionList& list);
int EncodeExtension(const X509Extension& extension, DerWriter& writer);
// All of them inside one element.
int EncodeExtensions(std::span<const X509Extension> list, DerWriter& writer,
                     std::uint8_t tag = DerTag::kSequence);

// The bits are the first byte of the key usage: 0x80 for signatures, 0x04 for certificates.
// They count when they are above 0.
constexpr bool MakesAuthority(int keyUsageBits) {
    return keyUsageBits > 0 && (keyUsageBits & 0x04) != 0;
}
[[nodiscard]] int KeyUsageText(int bits, ByteString& text);
// The names of that text and of RFC 5280, in pieces between , ; & | / + or "and". 432 for a piece
// that has none.
[[nodiscard]] int KeyUsageBitsFromText(std::string_view text, int& bits);
ValueList ListKeyUsages();
// Both give the OCTET STRING, or nothing for no bits and the empty text. 445 for a use that is not
// a dotted identifier.
[[nodiscard]] int EncodeKeyUsageValue(int bits, ByteString& out);
[[nodiscard]] int EncodeExtendedKeyUsageValue(std::string_view oids, ByteString& out);
const X509Extension* FindExtension(std::span<const X509Extension> list, std::string_view oid);
// An empty value adds nothing. `content` is wrapped into the OCTET STRING.
[[nodiscard]] int AddExtension(std::string_view oid, bool critical, std::string_view content,
                               ExtensionList& list);

// What a host wants in a new certificate.
struct CustomExtension {
    std::string_view oid;
    std::string_view content;
    bool critical = false;
};
struct ExtensionSettings {
    std::string_view subjectAltNames = {};
    std::string_view extendedKeyUsage = {};  // identifiers between commas
    int keyUsageBits = 0;
    std::span<const CustomExtension> custom = {};  // each replaces one of the same kind
};
// Whoever may sign certificates is marked as a CA. Adds to the list; on failure the text says which
// extension it was.
[[nodiscard]] int BuildExtensionList(const ExtensionSettings& settings, ExtensionList& list,
                                     ByteString& errorText);
