/*
 * Fills, reads, writes and compares the name by which a message refers to a certificate. TakeFrom
 * and Read start from an empty record and set one of the two forms, and whether subjectKeyId is
 * empty then decides which form Encode and Compare use. The issuer is kept both as text and as
 * DER, so that it can be written back and compared byte for byte, with the text as the fallback.
 */
#include "mime/cms/CmsPartyId.h"

#include <algorithm>

#include "crypto/publickey/KeyParts.h"
#include "mime/cms/CmsErrors.h"
#include "pki/x509/DistinguishedName.h"

namespace {

constexpr std::uint8_t kKeyIdentifierTag = DerTag::Context(0);
// A stranger's names are compared in pairs, so the work for one pair must be small.
constexpr std::size_t kLongestRespeltName = 1024;

// Both are empty when the certificate lacks it, or it is malformed.
std::string_view SerialOf(const X509Certificate& certificate) {
    // The stored element includes its tag and length, which are taken off so that the result can
    // be compared with serialDer.
    DerElement serial;
    return BerReadHeader(certificate.tbs.serialElement, serial) ? serial.content : "";
}

std::string_view KeyIdentifierOf(const X509Certificate& certificate) {
    const X509Extension* extension = certificate.FindExtension(Oid::kSubjectKeyIdentifier);
    DerElement value;
    // The extension holds an OCTET STRING of its own: from 04 14 and twenty bytes, the twenty
    // bytes remain.
    return extension != nullptr && BerReadHeader(extension->Content(), value) ? value.content : "";
}

}  // namespace

int CmsPartyId::TakeFrom(const X509Certificate& certificate, bool byKeyIdentifier) {
    *this = {};
    if (byKeyIdentifier) {
        subjectKeyId = KeyIdentifierOf(certificate);
        // On failure both forms are empty, so the record names nobody.
        return subjectKeyId.empty() ? kNoKeyIdentifier.code : 0;
    }
    issuerText = certificate.tbs.issuer.View();
    issuerDer = certificate.tbs.issuerDer;
    serialDer = SerialOf(certificate);
    return 0;
}

int CmsPartyId::Read(DerReader& reader) {
    *this = {};
    std::string_view content;
    if (reader.NextIs(kKeyIdentifierTag)) {
        RETURN_IF_ERROR(reader.ReadContent(kKeyIdentifierTag, content));
        subjectKeyId = content;
        return 0;
    }
    DerReader fields;
    DerElement issuer;
    ByteString text;
    RETURN_IF_ERROR(reader.Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.Read(DerTag::kSequence, issuer));
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kInteger, content));
    // A name that cannot be turned into text makes the whole read fail, although its DER is at
    // hand.
    RETURN_IF_ERROR(DistinguishedNameToText(issuer.encoding, text));
    issuerText = text.View();
    issuerDer = issuer.encoding;
    serialDer = content;
    return 0;
}

int CmsPartyId::Encode(DerWriter& writer) const {
    if (!subjectKeyId.empty()) {
        return writer.DerAppendString(subjectKeyId, kKeyIdentifierTag);
    }
    writer.DerOpenConstructed();
    // The original bytes are preferred, because a name encoded anew from text may use other string
    // types and no longer match. The text serves when no DER is there.
    if (issuerDer.empty()) {
        EncodeNameFromText(issuerText, writer);
    } else {
        writer.Append(issuerDer);
    }
    writer.DerAppendString(serialDer, DerTag::kInteger);
    return writer.DerCloseConstructed();
}

CmsPartyId::Match CmsPartyId::Compare(const X509Certificate& certificate) const {
    if (!subjectKeyId.empty()) {
        return subjectKeyId == KeyIdentifierOf(certificate) ? Match::Exact : Match::None;
    }
    // SerialOf gives an empty result for a malformed certificate, so without this test an empty
    // serial number would match it.
    if (serialDer.empty() ||
        SignificantBytes(serialDer) != SignificantBytes(SerialOf(certificate))) {
        return Match::None;
    }
    if (issuerDer == certificate.tbs.issuerDer) {
        return Match::Exact;
    }
    // The longer of the two names counts: 1024 bytes are still normalized, and 1025 end here with
    // the weaker match.
    if (std::max(issuerText.size(), certificate.tbs.issuer.View().size()) > kLongestRespeltName) {
        return Match::SerialNumber;
    }
    const std::string issuer = NormalizedName(issuerText);
    // Texts that are no names normalize to nothing, so two of them must not count as equal.
    return !issuer.empty() && issuer == NormalizedName(certificate.tbs.issuer.View())
               ? Match::Exact
               : Match::SerialNumber;
}

std::string NormalizedName(std::string_view text) {
    ByteString name;
    return NormalizeDistinguishedName(text, name) == 0 ? std::string(name.View()) : std::string();
}
