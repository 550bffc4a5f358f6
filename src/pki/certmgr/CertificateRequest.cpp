/*
 * Reads a PKCS #10 request into its fields, checks its signature, and builds an encoded name from
 * text. Parse copies the bytes into encoded and splits the signed wrapper, then ParseSignedPart
 * and ParseAttribute fill in the rest, partly as views into that copy. IsSigned works on those
 * fields, so it needs a successful Parse first. BuildNameFromOidPairs stands apart and shares no
 * state with them.
 */
#include "pki/certmgr/CertificateRequest.h"

#include "pki/asn1/OidText.h"
#include "pki/keyfiles/Pem.h"
#include "pki/x509/DistinguishedName.h"
#include "pki/x509/Signatures.h"
#include "platform/security/credentials.h"

namespace {

std::string_view WithoutOuterSpaces(std::string_view text) {
    // Text of spaces alone becomes empty: npos is cut to the size here, and npos + 1 wraps to 0
    // below.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

}  // namespace

int CertificateRequest::Parse(std::string_view text) {
    // The marker is also part of the armour with "NEW" in front.
    if (IsSingleBerElement(text) ||
        DecodePemText(encoded, "CERTIFICATE REQUEST", text, "", false) != 0) {
        RETURN_IF_ERROR(encoded.Assign(text));
    }
    DerReader fields;
    RETURN_IF_ERROR(DerReader(encoded.View()).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(ReadSignedFields(fields, signedPart, signatureAlgorithm, signature));
    return ParseSignedPart();
}

int CertificateRequest::ParseSignedPart() {
    DerReader fields;
    DerElement name, key;
    RETURN_IF_ERROR(DerReader(signedPart).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadInteger(version));
    RETURN_IF_ERROR(fields.Read(DerTag::kSequence, name));
    RETURN_IF_ERROR(fields.Read(DerTag::kSequence, key));
    subjectDer = name.encoding;
    publicKeyDer = key.encoding;
    RETURN_IF_ERROR(DistinguishedNameToText(subjectDer, subject));
    RETURN_IF_ERROR(ParsePublicKeyInfo(publicKeyDer, publicKey));

    // Without attributes this reader stays empty and the loop below doesn't run.
    DerReader list;
    if (!fields.AtEnd()) {  // some programs leave out an empty list
        RETURN_IF_ERROR(fields.Enter(DerTag::ContextConstructed(0), list));
    }
    while (!list.AtEnd()) {
        DerReader attribute;
        RETURN_IF_ERROR(list.Enter(DerTag::kSequence, attribute));
        RETURN_IF_ERROR(ParseAttribute(attribute));
    }
    return 0;
}

int CertificateRequest::ParseAttribute(DerReader fields) {
    Attribute& attribute = attributes.emplace_back();
    DerReader values;
    DerElement first;
    RETURN_IF_ERROR(fields.ReadOid(attribute.oid));
    RETURN_IF_ERROR(fields.Enter(DerTag::kSet, values));
    // An attribute without values is kept in the list, with an empty value.
    if (values.AtEnd()) {
        return 0;
    }
    RETURN_IF_ERROR(values.Read(first));
    attribute.value = first.encoding;
    if (!attribute.oid.Equals(Oid::kExtensionRequest)) {
        return 0;
    }
    return first.tag == DerTag::kSequence ? ReadExtensions(DerReader(first.content), extensions)
                                          : kDerMalformed;
}

// libcrypto knows the algorithms that we don't.
bool CertificateRequest::IsSigned() const {
    return VerifySignature(signedPart, signature,
                           SignatureOidToHashName(signatureAlgorithm.oid.View()),
                           publicKey.key) == 0 ||
           platform::IsRequestSigned(encoded.View());
}

int BuildNameFromOidPairs(std::string_view pairs, ByteString& der) {
    DerWriter writer;
    writer.DerOpenConstructed();
    while (!pairs.empty()) {
        const std::size_t equals = pairs.find('=');
        const std::string_view oid = WithoutOuterSpaces(pairs.substr(0, equals));
        if (equals == pairs.npos || !IsDottedOid(oid)) {
            return kBadSubjectPairs;
        }
        const std::size_t end = std::min(pairs.find(',', equals), pairs.size());
        EncodeNameAttribute(oid, WithoutOuterSpaces(pairs.substr(equals + 1, end - equals - 1)),
                            writer);
        // Skips the comma too. The cut keeps the last pair from removing more than is left.
        pairs.remove_prefix(std::min(end + 1, pairs.size()));
    }
    writer.DerCloseConstructed();
    return writer.Finish(der);
}
