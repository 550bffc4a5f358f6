#include "pki/x509/Issuing.h"

#include <utility>

#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/hash/HashState.h"
#include "pki/asn1/OidText.h"
#include "pki/keyfiles/KeyGeneration.h"
#include "pki/x509/DistinguishedName.h"
#include "pki/x509/Signatures.h"
#include "pki/x509/X509Time.h"
#include "runtime/ByteOrder.h"
#include "runtime/time/DateTime.h"

namespace {

int ChooseAlgorithm(const KeyMaterial& key, std::string_view hashName,
                    AlgorithmIdentifier& algorithm) {
    const EcKeyParts& curve = key.kind == KeyMaterial::Kind::OctetCurve ? key.okp : key.ec;
    const std::string_view oid = SignatureOidForKey(key.kind, hashName, curve.curveId);
    if (!IsDottedOid(oid)) {
        return key.kind == KeyMaterial::Kind::Rsa ? kUnknownAlgorithm : kSignatureFailed;
    }
    return algorithm.oid.Assign(oid);
}

int EncodeName(std::string_view der, std::string_view text, DerWriter& writer) {
    return der.empty() ? EncodeNameFromText(text, writer) : writer.Append(der);
}

int EncodeSerial(std::uint32_t serial, DerWriter& writer) {
    std::uint8_t bytes[4];
    StoreBig(bytes, serial);
    return writer.DerAppendUnsignedInteger({reinterpret_cast<const char*>(bytes), sizeof bytes});
}

int EncodeSubjectKey(const CertificateOrder& order, DerWriter& writer) {
    if (!order.publicKeyDer.empty()) {
        return writer.Append(order.publicKeyDer);
    }
    return order.subjectKey == nullptr ? kNoSigningKey
                                       : EncodePublicKeyInfo(*order.subjectKey, writer);
}

bool IsSelfSigned(const CertificateOrder& order) {
    return order.issuer.empty() && order.issuerDer.empty();
}

// The hash of the bits of a SubjectPublicKeyInfo.
int MakeKeyIdentifier(std::string_view publicKeyDer, ByteString& identifier) {
    DerReader fields;
    std::string_view bits;
    RETURN_IF_ERROR(DerReader(publicKeyDer).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.Skip());
    RETURN_IF_ERROR(fields.ReadBitString(bits));
    return HashBufferByName(bits.data(), std::ssize(bits), "SHA1", identifier);
}

int FindIssuerKeyIdentifier(const CertificateOrder& order, ByteString& identifier) {
    if (!order.issuerKeyIdentifier.empty()) {
        return identifier.Assign(order.issuerKeyIdentifier);
    }
    DerWriter key;
    RETURN_IF_ERROR(EncodePublicKeyInfo(*order.issuerKey, key));
    return MakeKeyIdentifier(key.View(), identifier);
}

int AddKeyIdentifiers(const CertificateOrder& order, std::string_view publicKeyDer,
                      ExtensionList& list) {
    ByteString subject, issuer;
    RETURN_IF_ERROR(MakeKeyIdentifier(publicKeyDer, subject));
    RETURN_IF_ERROR(IsSelfSigned(order) ? issuer.AssignString(subject)
                                        : FindIssuerKeyIdentifier(order, issuer));
    DerWriter ownValue, issuerValue;
    ownValue.DerAppendString(subject.View());
    issuerValue.DerOpenConstructed();
    issuerValue.DerAppendString(issuer.View(), DerTag::Context(0));
    issuerValue.DerCloseConstructed();
    for (const auto& [oid, value] : {std::pair(Oid::kSubjectKeyIdentifier, &ownValue),
                                     std::pair(Oid::kAuthorityKeyIdentifier, &issuerValue)}) {
        RETURN_IF_ERROR(FindExtension(list, oid) != nullptr
                            ? 0
                            : AddExtension(oid, false, value->View(), list));
    }
    return 0;
}

int EncodeOrder(const CertificateOrder& order, const AlgorithmIdentifier& algorithm,
                DerWriter& writer) {
    DerWriter serial, subject, issuer, key;
    RETURN_IF_ERROR(EncodeSerial(order.serial, serial));
    RETURN_IF_ERROR(EncodeName(order.subjectDer, order.subject, subject));
    RETURN_IF_ERROR(
        EncodeName(IsSelfSigned(order) ? subject.View() : order.issuerDer, order.issuer, issuer));
    RETURN_IF_ERROR(EncodeSubjectKey(order, key));

    TbsCertificate tbs;
    tbs.version = 2;
    tbs.serialElement = serial.View();
    tbs.subjectDer = subject.View();
    tbs.issuerDer = issuer.View();
    tbs.publicKeyDer = key.View();
    RETURN_IF_ERROR(tbs.signatureAlgorithm.CopyFrom(algorithm));
    RETURN_IF_ERROR(FormatDateOffsetDays(order.notBeforeDays, kCompactTimeFormat, tbs.notBefore));
    RETURN_IF_ERROR(FormatDateOffsetDays(order.notAfterDays, kCompactTimeFormat, tbs.notAfter));
    for (const X509Extension& extension : order.extensions) {
        RETURN_IF_ERROR(tbs.extensions.emplace_back().CopyFrom(extension));
    }
    RETURN_IF_ERROR(AddKeyIdentifiers(order, key.View(), tbs.extensions));
    return EncodeTbsCertificate(tbs, writer);
}

// Signs what the writer holds, and puts it into one sequence with algorithm and signature.
int AppendSignature(const AlgorithmIdentifier& algorithm, bool isCertificate,
                    const KeyMaterial& key, DerWriter& writer) {
    ByteString signature;
    RETURN_IF_ERROR(
        SignData(writer.View(), SignatureOidToHashName(algorithm.oid.View()), key, signature));
    if (isCertificate) {
        EncodeSignatureAlgorithm(algorithm, writer);
    } else {
        algorithm.Encode(writer, false);
    }
    writer.DerAppendBitString(signature.View());
    return writer.DerWrapContents(DerTag::kSequence);
}

void EncodeAttributes(std::span<const RequestAttribute> attributes, DerWriter& writer) {
    writer.DerOpenConstructed(DerTag::ContextConstructed(0));
    for (const RequestAttribute& attribute : attributes) {
        writer.DerOpenConstructed();
        writer.DerAppendOid(attribute.oid);
        writer.DerAppendString(attribute.value, DerTag::kSet);
        writer.DerCloseConstructed();
    }
    writer.DerCloseConstructed();
}

}  // namespace

int IssueCertificate(const CertificateOrder& order, CertificatePtr& certificate) {
    const KeyMaterial* signer = IsSelfSigned(order) ? order.subjectKey : order.issuerKey;
    if (signer == nullptr) {
        return kNoSigningKey;
    }
    AlgorithmIdentifier algorithm;
    DerWriter writer;
    RETURN_IF_ERROR(ChooseAlgorithm(*signer, order.hashName, algorithm));
    RETURN_IF_ERROR(EncodeOrder(order, algorithm, writer));
    RETURN_IF_ERROR(AppendSignature(algorithm, true, *signer, writer));
    return X509Certificate::ParseBytes(writer.View(), certificate);
}

int MakeKeyCertificate(const KeyMaterial& key, CertificatePtr& certificate) {
    constexpr std::string_view kName = "CN=pem_cert";
    KeyMaterial standIn;
    if (!key.HasPrivateKey()) {
        RETURN_IF_ERROR(GenerateKeyByName("RSA", 1024, standIn));
    }
    return IssueCertificate({.subject = kName,
                             .subjectKey = &key,
                             .issuer = kName,
                             .issuerKey = key.HasPrivateKey() ? &key : &standIn,
                             .hashName = "SHA1"},
                            certificate);
}

int BuildCertificateRequest(const KeyMaterial& key, std::string_view subject,
                            std::string_view hashName, std::span<const RequestAttribute> attributes,
                            ByteString& out, std::string_view subjectDer) {
    AlgorithmIdentifier algorithm;
    RETURN_IF_ERROR(ChooseAlgorithm(key, hashName, algorithm));
    DerWriter writer;
    writer.DerAppendInteger(0);
    EncodeName(subjectDer, subject, writer);
    EncodePublicKeyInfo(key, writer);
    EncodeAttributes(attributes, writer);
    RETURN_IF_ERROR(writer.DerWrapContents(DerTag::kSequence));
    RETURN_IF_ERROR(AppendSignature(algorithm, false, key, writer));
    return writer.Finish(out);
}
