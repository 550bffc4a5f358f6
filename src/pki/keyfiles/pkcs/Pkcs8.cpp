/*
 * Converts between KeyMaterial and the DER or PEM of PKCS#8 private keys and public key infos.
 * Reading a private key takes the version and the algorithm first; the algorithm's identifier sets
 * the kind of the key, ReadKey picks the reader by it, and the key is completed last. Writing one
 * starts from a completed copy, whose kind picks the writer of the algorithm and the key. Password
 * protection is a layer around the plain DER: it comes off before parsing and goes on after
 * encoding.
 */
#include "pki/keyfiles/pkcs/Pkcs8.h"

#include "pki/asn1/AlgorithmIdentifier.h"
#include "pki/keyfiles/KeyCompletion.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/TraditionalKeys.h"
#include "pki/keyfiles/pkcs/Pbe.h"
#include "pki/keyfiles/pkcs/PkcsAttribute.h"
#include "pki/x509/PublicKeyInfo.h"

namespace {

using Kind = KeyMaterial::Kind;

constexpr std::string_view kPrivateTag = "PRIVATE KEY";
constexpr std::string_view kPublicTag = "PUBLIC KEY";

// --- Reading ---

int ReadAttributes(DerReader attributes, KeyMaterial& key) {
    while (!attributes.AtEnd()) {
        PkcsAttribute attribute;
        RETURN_IF_ERROR(attribute.Read(attributes));
        RETURN_IF_ERROR(key.AddAttribute(attribute.oid.View(), attribute.value));
    }
    return 0;
}

// What may follow the key: its attributes, and its public octets.
int ReadOptionalFields(DerReader& fields, KeyMaterial& key) {
    while (!fields.AtEnd()) {
        // Fields with other tags are stepped over, and so are public octets behind an RSA key.
        DerElement field;
        RETURN_IF_ERROR(fields.Read(field));
        if (field.tag == DerTag::ContextConstructed(0)) {
            RETURN_IF_ERROR(ReadAttributes(DerReader(field.content), key));
        } else if (field.tag == DerTag::Context(1) && key.kind == Kind::OctetCurve) {
            // A BIT STRING, but there are files that lack its count of unused bits.
            const bool hasCount = std::ssize(field.content) == key.GetKeyLength() + 1;
            // With a key length of 32, a content of 33 bytes loses its first byte and one of 32
            // bytes is taken whole.
            RETURN_IF_ERROR(key.okp.PublicOctets.Replace(field.content.substr(hasCount ? 1 : 0)));
        }
    }
    return 0;
}

// The octets lie in an OCTET STRING of their own inside the one that holds the key, so two layers
// come off.
int ReadOctetKey(std::string_view oid, DerReader& fields, KeyMaterial& key) {
    DerReader wrapped;
    std::string_view octets;
    key.okp.curveId = CurveIdFromOid(oid);
    RETURN_IF_ERROR(fields.Enter(DerTag::kOctetString, wrapped));
    RETURN_IF_ERROR(wrapped.ReadContent(DerTag::kOctetString, octets));
    RETURN_IF_ERROR(key.okp.PrivateOctets.Replace(octets));
    RETURN_IF_ERROR(ReadOptionalFields(fields, key));
    // Comes after the optional fields, so that the check sees public octets they brought along.
    return key.okp.HasPrivateKey() && key.okp.Check(false) ? 0 : kDerMalformed;
}

// The OCTET STRING wraps a complete RSA private key structure, which the reader of traditional
// keys takes as it is.
int ReadRsaKey(DerReader& fields, KeyMaterial& key) {
    std::string_view wrapped;
    RETURN_IF_ERROR(fields.ReadContent(DerTag::kOctetString, wrapped));
    RETURN_IF_ERROR(ReadRsaPrivateKey(wrapped, key.rsa));
    return ReadOptionalFields(fields, key);
}

// `fields` stands behind the algorithm.
int ReadKey(std::string_view der, std::string_view oid, DerReader& fields, KeyMaterial& key) {
    key.kind = PublicKeyOidToKind(oid);
    switch (key.kind) {
        case Kind::Rsa:
            return ReadRsaKey(fields, key);
        // The DSA and EC readers get the whole structure instead of `fields`, so nothing behind
        // such a key passes through ReadOptionalFields.
        case Kind::Dsa:
            return ReadDsaPrivateKey(der, key.dsa);
        case Kind::PrimeCurve:
            return ReadEcPrivateKey(der, key.ec);
        case Kind::OctetCurve:
            return ReadOctetKey(oid, fields, key);
        default:
            return kDerMalformed;
    }
}

// --- Writing: for each family, the content of its algorithm and then its key ---

void CloseAlgorithmAndOpenKey(DerWriter& writer) {
    // The writers of each family are entered with the algorithm's SEQUENCE open and return with
    // the key's OCTET STRING open. EncodePkcs8PrivateKey closes that one and the outer SEQUENCE,
    // so a new writer must keep this balance.
    writer.DerCloseConstructed();
    writer.DerOpenConstructed(DerTag::kOctetString);
}

int WriteRsaKeyInfo(const RsaKeyParts& rsa, DerWriter& writer) {
    SecretString key;
    RETURN_IF_ERROR(WriteRsaKey(rsa, false, key));
    writer.DerAppendOid(Oid::kRsa);
    // RSA takes no parameters, but its identifier must carry an explicit NULL.
    writer.DerAppendEmpty(DerTag::kNull);
    CloseAlgorithmAndOpenKey(writer);
    return writer.Append(key.View());
}

// The domain parameters go into the algorithm and X alone into the key. Y is left out, as it
// follows from them: G to the power of X, modulo P.
int WriteDsaKeyInfo(const DsaKeyParts& dsa, DerWriter& writer) {
    writer.DerAppendOid(Oid::kDsa);
    writer.DerOpenConstructed();
    writer.DerAppendUnsignedInteger(dsa.P.View());
    writer.DerAppendUnsignedInteger(dsa.Q.View());
    writer.DerAppendUnsignedInteger(dsa.G.View());
    writer.DerCloseConstructed();
    CloseAlgorithmAndOpenKey(writer);
    return writer.DerAppendUnsignedInteger(dsa.X.View());
}

int WriteEcKeyInfo(const EcKeyParts& ec, DerWriter& writer) {
    SecretString scalar;
    ByteString point;
    RETURN_IF_ERROR(ec.EncodePublicPoint(false, point));
    // The scalar has a fixed width in this structure. On a 32-byte curve, a D of 31 bytes gets one
    // zero byte in front.
    RETURN_IF_ERROR(LeftPadBytes(ec.D.View(), CurveKeyLength(ec.curveId), scalar));
    writer.DerAppendOid(Oid::kEcPublicKey);
    writer.DerAppendOid(OidFromCurveId(ec.curveId));
    CloseAlgorithmAndOpenKey(writer);
    writer.DerOpenConstructed();
    // The version of the inner EC structure, not that of PKCS#8. The curve is not repeated in
    // there, since the algorithm already names it.
    writer.DerAppendInteger(1);
    writer.DerAppendString(scalar.View());
    writer.DerOpenConstructed(DerTag::ContextConstructed(1));
    writer.DerAppendBitString(point.View());
    writer.DerCloseConstructed();
    return writer.DerCloseConstructed();
}

// Without the public octets: OpenSSL refuses the version of the structure that has them.
int WriteOkpKeyInfo(const EcKeyParts& okp, DerWriter& writer) {
    // WriteAlgorithmAndKey sends every kind it has no case for here, so the curve has to be
    // checked before its identifier is looked up.
    if (!IsKnownCurve(okp.curveId) || IsPrimeCurve(okp.curveId)) {
        return -1;
    }
    writer.DerAppendOid(OidFromCurveId(okp.curveId));
    CloseAlgorithmAndOpenKey(writer);
    return writer.DerAppendString(okp.PrivateOctets.View());
}

int WriteAlgorithmAndKey(const KeyMaterial& key, DerWriter& writer) {
    switch (key.kind) {
        case Kind::Rsa:
            return WriteRsaKeyInfo(key.rsa, writer);
        case Kind::Dsa:
            return WriteDsaKeyInfo(key.dsa, writer);
        case Kind::PrimeCurve:
            return WriteEcKeyInfo(key.ec, writer);
        default:
            return WriteOkpKeyInfo(key.okp, writer);
    }
}

// Certificates are not written for such keys, so their writer doesn't know them.
int WriteMontgomeryPublicKey(const KeyMaterial& key, DerWriter& writer) {
    // The public octets come from a completed copy, as the caller's key is const and may hold its
    // private part alone.
    KeyMaterial complete;
    RETURN_IF_ERROR(CopyCompleted(key, complete));
    writer.DerAppendOid(OidFromCurveId(key.okp.curveId));
    // Wraps all that has been written so far, so `writer` must be empty on entry. This call makes
    // the identifier the algorithm's SEQUENCE; the one at the end puts that and the BIT STRING
    // into the outer SEQUENCE.
    writer.DerWrapContents(DerTag::kSequence);
    writer.DerAppendBitString(complete.okp.PublicOctets.View());
    return writer.DerWrapContents(DerTag::kSequence);
}

}  // namespace

int ReadPrivateKeyInfo(std::string_view der, NamedKey& key) {
    DerReader fields;
    AlgorithmIdentifier algorithm;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.ReadInteger(key.id));
    RETURN_IF_ERROR(algorithm.Read(fields));
    RETURN_IF_ERROR(key.name.AssignString(algorithm.oid));
    // Both views are needed: some families read on from `fields`, others start again from the
    // whole `der`.
    RETURN_IF_ERROR(ReadKey(der, algorithm.oid.View(), fields, key.key));
    return CompleteReadKey(key.key);
}

int ReadPublicKeyInfo(std::string_view der, KeyMaterial& key) {
    PublicKeyInfo info;
    RETURN_IF_ERROR(ParsePublicKeyInfo(der, info));
    // An info can parse and still name an algorithm without a kind here. That counts as malformed,
    // so no empty key is handed out as a success.
    return info.key.kind == Kind::None ? kDerMalformed : key.CopyFrom(info.key);
}

int ReadPkcs8(KeyMaterial& key, std::string_view bytes, bool isBase64, KeyFilePassword* password) {
    SecretString der;
    // A private copy, because base64 and encryption are both undone in place.
    RETURN_IF_ERROR(der.Assign(bytes));
    if (isBase64) {
        RETURN_IF_ERROR(der.Base64DecodeInPlace(false));
    }
    if (password != nullptr) {
        RETURN_IF_ERROR(ReadEncryptedPkcs8(der, der.View(), *password));
    }
    // The caller's key is not touched until the whole structure has been read. The version and the
    // algorithm's name are dropped with this temporary.
    NamedKey named;
    RETURN_IF_ERROR(ReadPrivateKeyInfo(der.View(), named));
    return key.CopyFrom(named.key);
}

int ReadPemKeyText(KeyMaterial& key, std::string_view text) {
    // The private block wins if the text holds both.
    const bool isPrivate = text.find(kPrivateTag) != std::string_view::npos;
    SecretString der;
    RETURN_IF_ERROR(DecodePemSection(text, isPrivate ? kPrivateTag : kPublicTag, der));
    return isPrivate ? ReadPkcs8(key, der.View(), false, nullptr)
                     : ReadPublicKeyInfo(der.View(), key);
}

int WriteKeyInfo(const KeyMaterial& key, bool armour, SecretString& out, bool publicOnly) {
    if (key.kind == Kind::None) {
        return kKeyFileOtherForm;
    }
    if (key.HasPrivateKey() && !publicOnly) {
        return EncodePkcs8PrivateKey(key, out, armour);
    }
    DerWriter writer;
    // Reached by public keys, and by private ones when only the public part is wanted.
    RETURN_IF_ERROR(key.kind == Kind::OctetCurve && IsMontgomeryCurve(key.okp.curveId)
                        ? WriteMontgomeryPublicKey(key, writer)
                        : EncodePublicKeyInfo(key, writer));
    return FinishKeyStructure(writer, armour, kPublicTag, out);
}

int EncodePkcs8PrivateKey(const KeyMaterial& key, SecretString& out, bool armour) {
    KeyMaterial complete;
    RETURN_IF_ERROR(CopyCompletedPrivate(key, complete));
    // No program reads what such a key would become, so its owner might lose it.
    if (complete.kind == Kind::Rsa && (complete.rsa.P.IsEmpty() || complete.rsa.Q.IsEmpty())) {
        return kKeyNotPrivate;
    }
    DerWriter writer;
    writer.DerOpenConstructed();
    // Version 0 goes with a structure that has no public octets; version 1 would announce them.
    writer.DerAppendInteger(0);
    writer.DerOpenConstructed();
    RETURN_IF_ERROR(WriteAlgorithmAndKey(complete, writer));
    writer.DerCloseConstructed();
    writer.DerCloseConstructed();
    return FinishKeyStructure(writer, armour, kPrivateTag, out);
}

int ExportPkcs8PrivateKey(const KeyMaterial& key, std::string_view password, SecretString& out) {
    if (password.empty()) {
        return EncodePkcs8PrivateKey(key, out, true);
    }
    SecretString der;
    // Encryption works on the DER, so the inner encoding must not be armoured. The armour goes
    // around the encrypted result.
    RETURN_IF_ERROR(EncodePkcs8PrivateKey(key, der, false));
    return WriteEncryptedPkcs8(der.View(), password, out);
}
