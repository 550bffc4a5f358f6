/*
 * Makes, reads and writes one signer record together with its attributes. Create encodes the
 * signed attributes once, keeps those bytes and signs their digest; Encode later writes the very
 * same bytes. Parse also keeps the element as it was received, beside the decoded attributes, so
 * GetSignedHash works alike for a record that was made and one that was read. Three attribute
 * types are held decoded and the others as whole elements, so ReadValue and CmsAttribute::Encode
 * have to stay mirror images.
 */
#include "mime/cms/CmsSignerInfo.h"

#include "crypto/publickey/rsa/RsaKey.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsOids.h"
#include "mime/cms/RsaParameterFields.h"
#include "pki/x509/Signatures.h"
#include "pki/x509/X509Time.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr std::uint8_t kSignedAttributesTag = DerTag::ContextConstructed(0);
constexpr std::uint8_t kUnsignedAttributesTag = DerTag::ContextConstructed(1);
constexpr std::int32_t kIssuerAndSerialVersion = 1;
constexpr std::int32_t kKeyIdentifierVersion = 3;

// A message digest loses its tag and length because Encode puts them back. Values of other types
// keep theirs, since Encode appends them unchanged.
int ReadValue(const ByteString& type, const DerElement& value, ByteString& text) {
    if (type.Equals(Oid::kContentType)) {
        return value.ToOidText(text);
    }
    if (type.Equals(Oid::kSigningTime)) {
        return ReadTimeValue(value.content, value.tag, text);
    }
    return text.Assign(type.Equals(Oid::kMessageDigest) ? value.content : value.encoding);
}

int ReadAttributes(std::string_view content, std::vector<CmsAttribute>& attributes) {
    for (DerReader reader(content); !reader.AtEnd();) {
        // Tested before the next element is read: 256 attributes pass, and a 257th makes the
        // record malformed.
        if (attributes.size() == CmsSignerInfo::kMostAttributes) {
            return kDerMalformed;
        }
        DerElement element;
        RETURN_IF_ERROR(reader.Read(element));
        RETURN_IF_ERROR(attributes.emplace_back().Parse(element.encoding));
    }
    return 0;
}

// The trailer field is written although it is the default: partners have always got it.
int EncodePssParameters(const DigestRow& digest, ByteString& parameters) {
    DerWriter writer;
    writer.DerOpenConstructed();
    // SHA-1 is the default for both the hash and the mask, and DER leaves defaults out. For any
    // other digest both fields are needed, and both name the same digest.
    if (digest.id != MicAlgorithm::Sha1) {
        WriteHashField(digest.oid, false, writer);
        WriteMaskField(digest.oid, writer);
    }
    writer.DerOpenConstructed(DerTag::ContextConstructed(2));
    // The salt is declared to be as long as the digest, 32 bytes with SHA-256. The signature must
    // be made with that same length, or a receiver who goes by these parameters refuses it.
    writer.DerAppendInteger(digest.length);
    writer.DerCloseConstructed();
    writer.DerOpenConstructed(DerTag::ContextConstructed(3));
    writer.DerAppendInteger(1);
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
    return writer.Finish(parameters);
}

}  // namespace

int CmsAttribute::Parse(std::string_view der) {
    values.Clear();
    DerReader fields;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadOid(type));
    // From here on the reader stands inside the SET, so the loop ends with the last value. An
    // empty SET gives an attribute without values, which callers have to expect.
    RETURN_IF_ERROR(fields.Enter(DerTag::kSet, fields));
    while (!fields.AtEnd()) {
        DerElement value;
        ByteString text;
        RETURN_IF_ERROR(fields.Read(value));
        RETURN_IF_ERROR(ReadValue(type, value, text));
        RETURN_IF_ERROR(values.Add(text.View()));
    }
    return 0;
}

int CmsAttribute::Encode(DerWriter& writer) const {
    writer.DerOpenConstructed();
    writer.DerAppendOid(type.View());
    writer.DerOpenConstructed(DerTag::kSet);
    // Undoes ReadValue: the identifier, the time and the digest get their tags back, while all
    // other values already are whole elements.
    for (const std::string_view value : values) {
        if (type.Equals(Oid::kContentType)) {
            writer.DerAppendOid(value);
        } else if (type.Equals(Oid::kSigningTime)) {
            WriteTimeValue(value, writer);
        } else if (type.Equals(Oid::kMessageDigest)) {
            writer.DerAppendString(value);
        } else {
            writer.Append(value);
        }
    }
    writer.DerCloseConstructed();
    return writer.DerCloseConstructed();
}

int CmsAttribute::CopyFrom(const CmsAttribute& source) {
    RETURN_IF_ERROR(type.AssignString(source.type));
    return values.Assign(source.values);
}

// RSA goes with every digest that FindDigest knows; a prime curve also needs an ECDSA identifier
// in the digest's row. Other kinds of key are refused.
int CheckSigningKey(const KeyMaterial& key, MicAlgorithm digest) {
    const DigestRow* row = FindDigest(digest);
    const bool canSign =
        row != nullptr && (key.kind == KeyMaterial::Kind::Rsa ||
                           (key.kind == KeyMaterial::Kind::PrimeCurve && !row->ecdsaOid.empty()));
    return canSign ? 0 : kCmsUnknownAlgorithm;
}

// The order of the steps matters: GetSignedHash reads both the digest algorithm and the encoded
// attributes, so these must be in place before it. Without attributes the content digest itself
// gets signed. After an error the record is only partly filled.
int CmsSignerInfo::Create(std::string_view contentDigest, std::string_view contentType,
                          const X509Certificate& certificate, const KeyMaterial& key,
                          const SignerOptions& options) {
    *this = {};
    RETURN_IF_ERROR(CheckSigningKey(key, options.digest));
    // Not null, because CheckSigningKey has just found the same row.
    const DigestRow& digest = *FindDigest(options.digest);
    RETURN_IF_ERROR(TakeFrom(certificate, options.byKeyIdentifier));
    version = options.byKeyIdentifier ? kKeyIdentifierVersion : kIssuerAndSerialVersion;
    RETURN_IF_ERROR(digestAlgorithm.oid.Assign(digest.oid));
    if (options.withAttributes) {
        RETURN_IF_ERROR(AddSignedAttributes(contentDigest, contentType));
    }
    ByteString hash;
    RETURN_IF_ERROR(GetSignedHash(contentDigest, hash));
    if (key.kind == KeyMaterial::Kind::Rsa) {
        return SignWithRsa(hash.View(), digest, key, options.usePss);
    }
    // An ECDSA identifier names the hash as well, so it comes from the digest's row. SignWithRsa
    // uses one identifier for all digests.
    RETURN_IF_ERROR(signatureAlgorithm.oid.Assign(digest.ecdsaOid));
    return SignHash(hash.View(), digest.name, key, signature);
}

// In this order they are also sorted as DER wants a set.
int CmsSignerInfo::AddSignedAttributes(std::string_view contentDigest,
                                       std::string_view contentType) {
    ByteString now;
    RETURN_IF_ERROR(FormatDateOffsetDays(0, kCompactTimeFormat, now));
    const std::pair<std::string_view, std::string_view> attributes[] = {
        {Oid::kContentType, contentType},
        {Oid::kSigningTime, now.View()},
        {Oid::kMessageDigest, contentDigest}};
    DerWriter writer;
    writer.DerOpenConstructed(kSignedAttributesTag);
    // The decoded list and the encoding are filled from the same values in one pass, so they
    // cannot differ.
    for (const auto& [type, value] : attributes) {
        CmsAttribute& attribute = signedAttributes.emplace_back();
        RETURN_IF_ERROR(attribute.type.Assign(type));
        RETURN_IF_ERROR(attribute.values.Add(value));
        attribute.Encode(writer);
    }
    writer.DerCloseConstructed();
    return writer.Finish(signedAttributesDer);
}

int CmsSignerInfo::SignWithRsa(std::string_view hash, const DigestRow& digest,
                               const KeyMaterial& key, bool usePss) {
    RsaKey rsa;
    RETURN_IF_ERROR(rsa.SetKey(key.rsa));
    RETURN_IF_ERROR(rsa.Sign(hash, digest.name, signature, usePss));
    RETURN_IF_ERROR(signatureAlgorithm.oid.Assign(usePss ? Oid::kRsassaPss : Oid::kRsa));
    // Plain RSA leaves the parameters empty, and Encode then writes NULL. With PSS the receiver
    // needs the hash, the mask and the salt length from them.
    return usePss ? EncodePssParameters(digest, signatureAlgorithm.parameters) : 0;
}

int CmsSignerInfo::GetSignedHash(std::string_view contentDigest, ByteString& hash) const {
    // An element with nothing inside is not empty here: it still has the two bytes A0 00, and is
    // hashed as 31 00.
    if (signedAttributesDer.IsEmpty()) {
        return hash.Assign(contentDigest);
    }
    // The attributes are stored under the tag [0] but hashed under that of a SET (RFC 5652,
    // section 5.4). Only the first byte differs, as the length stays the same. It is changed in a
    // copy, because Encode must still write the [0].
    ByteString asSet;
    RETURN_IF_ERROR(asSet.AssignString(signedAttributesDer));
    asSet.Bytes()[0] = DerTag::kSet;
    return DigestWithOid(asSet.View(), digestAlgorithm.oid.View(), hash);
}

int CmsSignerInfo::Parse(std::string_view der) {
    *this = {};
    DerReader fields;
    DerElement element;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadInteger(version));
    RETURN_IF_ERROR(CmsPartyId::Read(fields));
    RETURN_IF_ERROR(digestAlgorithm.Read(fields));
    if (fields.NextIs(kSignedAttributesTag)) {
        RETURN_IF_ERROR(fields.Read(element));
        // The received bytes are kept since the signature covers them: encoding the decoded
        // attributes anew could give other bytes and so another hash.
        RETURN_IF_ERROR(signedAttributesDer.Assign(element.encoding));
        RETURN_IF_ERROR(ReadAttributes(element.content, signedAttributes));
    }
    RETURN_IF_ERROR(signatureAlgorithm.Read(fields));
    RETURN_IF_ERROR(fields.Read(element));
    RETURN_IF_ERROR(signature.Assign(element.content));
    if (!fields.NextIs(kUnsignedAttributesTag)) {
        return 0;
    }
    RETURN_IF_ERROR(fields.Read(element));
    return ReadAttributes(element.content, unsignedAttributes);
}

int CmsSignerInfo::Encode(DerWriter& writer) const {
    // A record that neither Create nor Parse has filled has version 0 and is refused here, as is a
    // parsed one with a version other than 1 or 3.
    if (version != kIssuerAndSerialVersion && version != kKeyIdentifierVersion) {
        return writer.Fail(kDerMissing);
    }
    writer.DerOpenConstructed();
    writer.DerAppendInteger(version);
    CmsPartyId::Encode(writer);
    digestAlgorithm.Encode(writer, true);
    // Written as stored, for the signature covers exactly these bytes. Without signed attributes
    // this appends nothing, and the optional field is left out.
    writer.Append(signedAttributesDer.View());
    // ECDSA has no parameters, not even NULL (RFC 5758, section 3.2).
    const bool isRsa = signatureAlgorithm.oid.Equals(Oid::kRsa);
    signatureAlgorithm.Encode(writer, isRsa || !signatureAlgorithm.parameters.IsEmpty());
    writer.DerAppendString(signature.View());
    return writer.DerCloseConstructed();
}

int CmsSignerInfo::CopyFrom(const CmsSignerInfo& source) {
    CmsPartyId::operator=(source);
    version = source.version;
    RETURN_IF_ERROR(digestAlgorithm.CopyFrom(source.digestAlgorithm));
    RETURN_IF_ERROR(signedAttributesDer.AssignString(source.signedAttributesDer));
    // CopyList replaces its target only when all copies have succeeded, but the fields before it
    // are already changed then. After an error the record is a mixture and must not be used.
    RETURN_IF_ERROR(CopyList(source.signedAttributes, signedAttributes));
    RETURN_IF_ERROR(signatureAlgorithm.CopyFrom(source.signatureAlgorithm));
    RETURN_IF_ERROR(signature.AssignString(source.signature));
    return CopyList(source.unsignedAttributes, unsignedAttributes);
}
