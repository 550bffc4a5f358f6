/*
 * Splits a certificate into its signed part, algorithm and signature, and turns single fields into
 * text on request. The object owns a copy of the DER, and the views in it and in its `tbs` point
 * into that copy, so `encoded` must not change after parsing. The text methods replace what the
 * caller passed. Those for extensions share one helper, in which a missing extension gives empty
 * text and no error.
 */
#include "pki/x509/X509Certificate.h"

#include "crypto/symmetric/hash/HashObject.h"
#include "pki/x509/GeneralNames.h"
#include "pki/x509/X509Time.h"
#include "runtime/text/TextHelpers.h"

namespace {

// The content of a primitive element, in hex.
int ShowContent(std::string_view der, std::uint8_t tag, ByteString& text) {
    std::string_view content;
    RETURN_IF_ERROR(DerReader(der).ReadContent(tag, content));
    return text.AppendHexLower(content.data(), std::ssize(content));
}

int ShowOids(std::string_view der, ByteString& text) {
    DerReader list;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, list));
    for (ByteString oid; !list.AtEnd();) {
        RETURN_IF_ERROR(list.ReadOid(oid));
        // Several OIDs become a list such as "1.3.6.1.5.5.7.3.1, 1.3.6.1.5.5.7.3.2".
        RETURN_IF_ERROR(text.Append(text.IsEmpty() ? "" : ", "));
        RETURN_IF_ERROR(text.AppendString(oid));
    }
    return 0;
}

// When `show` fails halfway, what it had written is dropped, so the caller sees either the full
// text or none.
template <class Show>
int ShowExtension(const X509Extension* extension, ByteString& text, Show show) {
    text.Recycle();
    const int code = extension == nullptr ? 0 : show(extension->Content());
    if (code != 0) {
        text.Recycle();
    }
    return code;
}

}  // namespace

// The reader is taken by value, so the caller's own position doesn't move. There must be exactly
// three elements, the last a bit string.
int ReadSignedFields(DerReader fields, std::string_view& signedPart, AlgorithmIdentifier& algorithm,
                     std::string_view& signature) {
    DerElement first, second, third;
    for (DerElement* element : {&first, &second, &third}) {
        RETURN_IF_ERROR(fields.Read(*element));
    }
    if (third.tag != DerTag::kBitString || !fields.AtEnd()) {
        return kDerMalformed;
    }
    // The whole encoding with tag and length, because that is what the signature covers.
    signedPart = first.encoding;
    RETURN_IF_ERROR(algorithm.ParseDer(second.encoding));
    return third.ToBitString(signature);
}

int X509Certificate::ParseBytes(std::string_view der, CertificatePtr& certificate) {
    DerElement element;
    RETURN_IF_ERROR(DerReader(der).Read(element));
    auto parsed = std::make_shared<X509Certificate>();
    // Only the first element is kept, so bytes after it are ignored. The copy has to be made
    // before Parse, whose views point into it.
    RETURN_IF_ERROR(parsed->encoded.Assign(element.encoding));
    RETURN_IF_ERROR(parsed->Parse());
    // Assigned only after everything succeeded; on an error the caller's pointer is untouched.
    certificate = std::move(parsed);
    return 0;
}

int X509Certificate::Parse() {
    DerReader fields;
    RETURN_IF_ERROR(DerReader(encoded.View()).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(ReadSignedFields(fields, tbsEncoded, signatureAlgorithm, signature));
    return tbs.Parse(tbsEncoded);
}

int X509Certificate::Thumbprint(std::string_view hashName, ByteString& text) const {
    text.Recycle();
    // The name is matched without regard to case, and the spelling from this list is the one used
    // for hashing. Any other name gives empty text and still 0.
    for (const std::string_view known : {"MD5", "SHA1", "SHA256"}) {
        if (EqualsNoCase(hashName, known)) {
            RETURN_IF_ERROR(HashBufferByName(encoded.Data(), encoded.Length(), known, text));
            return text.HexEncodeInPlace(true);
        }
    }
    return 0;
}

int X509Certificate::SerialNumberText(ByteString& text) const {
    text.Recycle();
    // Shows the content as encoded, so a serial of 00 C1 keeps its sign byte here, unlike in
    // `serialHex`.
    return ShowContent(tbs.serialElement, DerTag::kInteger, text);
}

int X509Certificate::ValidityText(Validity which, std::string_view format, ByteString& text) const {
    text.Recycle();
    ByteString utc;
    RETURN_IF_ERROR(utc.AssignString(which == Validity::NotBefore ? tbs.notBefore : tbs.notAfter));
    // The stored time has no zone, so "20250131120000" becomes "20250131120000Z" to be parsed as
    // UTC.
    RETURN_IF_ERROR(utc.AppendChar('Z'));
    return ParseTimeText(format, utc.View(), text, true) ? 0 : kDerMalformed;
}

bool X509Certificate::IsOutsideValidity() const {
    // Nonzero on either side: not yet valid, or expired.
    return CompareWithValidity(tbs.notBefore.View(), tbs.notAfter.View()) != 0;
}

const X509Extension* X509Certificate::FindExtension(std::string_view oid) const {
    // The leading colons are needed, since the member of the same name hides the free function.
    return ::FindExtension(tbs.extensions, oid);
}

// Returns the first byte of the bits, where the first usage is the highest bit: digitalSignature
// with keyEncipherment is 0x80 + 0x20 = 0xA0. A ninth bit, decipherOnly, would be in the next byte
// and is not included. An absent, unreadable or empty extension gives 0, so the three can't be
// told apart.
int X509Certificate::ReadKeyUsageBits() const {
    const X509Extension* extension = FindExtension(Oid::kKeyUsage);
    std::string_view bits;
    if (extension == nullptr || DerReader(extension->Content()).ReadBitString(bits) != 0 ||
        bits.empty()) {
        return 0;
    }
    return static_cast<std::uint8_t>(bits.front());
}

int X509Certificate::SubjectAltNamesText(bool withPrefixes, ByteString& text) const {
    return ShowExtension(FindExtension(Oid::kSubjectAltName), text, [&](std::string_view der) {
        return GeneralNamesToText(der, text, withPrefixes);
    });
}

int X509Certificate::ExtendedKeyUsageText(ByteString& text) const {
    return ShowExtension(FindExtension(Oid::kExtendedKeyUsage), text,
                         [&](std::string_view der) { return ShowOids(der, text); });
}

int X509Certificate::SubjectKeyIdentifierText(ByteString& text) const {
    return ShowExtension(
        FindExtension(Oid::kSubjectKeyIdentifier), text,
        [&](std::string_view der) { return ShowContent(der, DerTag::kOctetString, text); });
}
