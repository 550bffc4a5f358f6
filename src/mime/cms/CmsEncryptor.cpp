/*
 * Builds an EnvelopedData and starts the cipher for its content. Start gathers all recipient
 * certificates first, then makes one random content key and vector, encrypts that key for each
 * recipient and writes the cipher's identifier and parameters into the envelope. The cipher starts
 * last, with the same key and vector, so the envelope describes what the content needs. One bad
 * recipient stops the whole work, and a failure after the reset leaves the envelope half filled.
 */
#include "mime/cms/CmsEncryptor.h"

#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/symmetric/Random.h"
#include "mime/cms/AlgorithmNames.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/cms/CmsOids.h"
#include "mime/cms/MicAlgorithm.h"

namespace {

constexpr const char* kCategory = "ENCRYPT";
constexpr std::int32_t kKeyIdentifierVersion = 2;
constexpr Failure kCannotEncrypt{kCmsCryptoFailed, "Unable to encrypt data"};
constexpr Failure kDsaRecipient{
    kCmsUnknownAlgorithm,
    "The encryption certificate is a DSA certificate and cannot be used "
    "for encryption. Please specify an RSA certificate."};

// RC2 needs its version beside the vector, both in a SEQUENCE; other ciphers write the vector
// alone, or nothing when they have none. CmsDecryptor::ReadAlgorithm expects the same shapes.
int EncodeCipherParameters(const ContentAlgorithm& algorithm, std::string_view iv,
                           ByteString& parameters) {
    DerWriter writer;
    if (algorithm.rc2Version != 0) {
        writer.DerAppendInteger(algorithm.rc2Version);
        writer.DerAppendString(iv);
        writer.DerWrapContents(DerTag::kSequence);
    } else if (!iv.empty()) {
        writer.DerAppendString(iv);
    }
    return writer.Finish(parameters);
}

}  // namespace

int CmsEncryptor::Start(CertificateList& recipientCerts, CmsEnvelopedData& envelope,
                        ContentCipher& cipher) {
    std::vector<CertificatePtr> certificates;
    RETURN_IF_ERROR(LoadRecipients(recipientCerts, certificates));
    const ContentAlgorithm* algorithm = FindContentAlgorithm(options_.algorithm, options_.keyBits);
    if (algorithm == nullptr) {
        return ReportUnknownAlgorithm();
    }
    SecretString key;
    ByteString iv;
    // The table row, not the option, gives the lengths from here on: 256 bits make 32 random
    // bytes.
    RETURN_IF_ERROR(RandomBytes(algorithm->keyBits / 8, key));
    RETURN_IF_ERROR(RandomBytes(algorithm->ivLength, iv));

    // Recipients left from an earlier message would otherwise stay in the list.
    envelope = {};
    for (const CertificatePtr& certificate : certificates) {
        const auto index = envelope.recipientInfos.size();
        KeyTransRecipientInfo& recipient = envelope.recipientInfos.emplace_back();
        RETURN_IF_ERROR(EncryptKey(*certificate, key.View(), recipient));
        DumpRecipientInfo(options_.log, kCategory, recipient, index);
    }
    AlgorithmIdentifier& identifier = envelope.contentEncryptionAlgorithm;
    RETURN_IF_ERROR(envelope.contentType.Assign(Oid::kData));
    RETURN_IF_ERROR(identifier.oid.Assign(algorithm->oid));
    RETURN_IF_ERROR(EncodeCipherParameters(*algorithm, iv.View(), identifier.parameters));

    LogEnvelope(options_.log, kCategory, envelope);
    LogText(options_.log, 1,
            {"Using encryption algorithm: \"", OidToAlgorithmName(algorithm->oid), "\""},
            kCategory);
    return cipher.Start(*algorithm, true, key.View(), iv.View());
}

int CmsEncryptor::LoadRecipients(CertificateList& recipientCerts,
                                 std::vector<CertificatePtr>& certificates) {
    if (recipientCerts.IsEmpty()) {
        return ReportFailure(kNoRecipients);
    }
    for (int index = 0; index < recipientCerts.Count(); ++index) {
        // Checked here for a text with the position, counted from 1: slot 0 is "Certificate 1".
        if (recipientCerts.GetAt(index) == nullptr) {
            return ReportFailure(kCmsNoRecipient,
                                 {"Certificate ", std::to_string(index + 1), " was null"});
        }
        const int code = recipientCerts.GetOwnCertificate(index, certificates.emplace_back());
        RETURN_IF_ERROR(ReportResultOf(*this, recipientCerts, code));
        // EncryptKey would refuse this key too, as it isn't RSA, but only with the general text.
        if (certificates.back()->tbs.publicKey.algorithm.oid.Equals(Oid::kDsa)) {
            return ReportFailure(kDsaRecipient);
        }
    }
    return 0;
}

int CmsEncryptor::ReportUnknownAlgorithm() {
    // The identifier is named only if a size was given and the cipher isn't RC2, whose sizes share
    // one identifier; there the size may be what the table lacks.
    if (options_.keyBits <= 0 || options_.algorithm == Oid::kRc2Cbc) {
        return ReportFailure(kUnknownCryptoAlgorithm);
    }
    return ReportFailure(kCmsUnknownAlgorithm,
                         {"Unsupported encryption algorithm \" ", options_.algorithm, " \"."});
}

int CmsEncryptor::EncryptKey(const X509Certificate& certificate, std::string_view key,
                             KeyTransRecipientInfo& recipient) {
    const std::string subject = NormalizedName(certificate.tbs.subject.View());
    LogText(options_.log, 1, {"Encrypting with certificate: \"", subject, "\""}, kCategory);
    if (recipient.TakeFrom(certificate, options_.byKeyIdentifier) != 0) {
        return ReportFailure(kNoKeyIdentifier);
    }
    // CMS ties the version to how the recipient is named: 2 by key identifier, 0 by issuer and
    // serial number.
    recipient.version = options_.byKeyIdentifier ? kKeyIdentifierVersion : 0;
    RETURN_IF_ERROR(options_.useOaep ? ChooseOaep(recipient)
                                     : recipient.keyEncryptionAlgorithm.oid.Assign(Oid::kRsa));
    // Read back from the recipient after ChooseOaep has filled it, so the key is encrypted with
    // what the message will say. For v1.5 null is passed instead.
    const OaepParameters oaep = recipient.GetOaepParameters();
    const KeyMaterial& publicKey = certificate.tbs.publicKey.key;
    RsaKey rsa;
    if (publicKey.kind != KeyMaterial::Kind::Rsa || rsa.SetKey(publicKey.rsa) != 0 ||
        rsa.Encrypt(key, recipient.encryptedKey, options_.useOaep ? &oaep : nullptr) != 0) {
        return ReportFailure(kCannotEncrypt);
    }
    return 0;
}

int CmsEncryptor::ChooseOaep(KeyTransRecipientInfo& recipient) {
    // An empty hash means sha1, and an empty mask hash follows the hash: "sha256" alone gives
    // SHA-256 for both, while "sha256" with a mask hash of "sha1" keeps them apart.
    const std::string_view hash =
        AlgorithmNameToOid(options_.oaepHash.empty() ? "sha1" : options_.oaepHash);
    const std::string_view maskHash =
        options_.oaepMaskHash.empty() ? hash : AlgorithmNameToOid(options_.oaepMaskHash);
    // Others can be computed too, but not named in the message: nobody could decrypt it.
    if (MicAlgorithmFromOid(hash) == MicAlgorithm::None ||
        MicAlgorithmFromOid(maskHash) == MicAlgorithm::None) {
        return ReportFailure(kCannotEncrypt);
    }
    LogText(options_.log, 2, {options_.oaepParams}, kCategory);
    RETURN_IF_ERROR(recipient.keyEncryptionAlgorithm.oid.Assign(Oid::kRsaesOaep));
    RETURN_IF_ERROR(recipient.oaepHashAlgorithm.oid.Assign(hash));
    RETURN_IF_ERROR(recipient.oaepMaskHashAlgorithm.oid.Assign(maskHash));
    // The label is given in hex: "0a0b" makes two bytes.
    return recipient.oaepLabel.AppendHexDecoded(options_.oaepParams);
}
