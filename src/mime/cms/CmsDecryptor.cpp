/*
 * Opens an EnvelopedData with our certificates. InitDecryptor reads the cipher and its
 * initialization vector, picks a recipient that matches one of our certificates, checks how the
 * content key was encrypted, tries each matching private key on it and starts the cipher. The
 * order matters: ReadAlgorithm sets algorithm_ and iv_, on which the later steps rely without a
 * check. With random filling, a block that yields no key doesn't stop the work; the cipher starts
 * with a random key, and RandomKeyUsed tells so.
 */
#include "mime/cms/CmsDecryptor.h"

#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/cipher/CipherErrors.h"
#include "mime/cms/CmsErrors.h"
#include "mime/cms/CmsLog.h"
#include "mime/cms/CmsOids.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr const char* kCategory = "DECRYPT";
constexpr int kUsualIvLength = 8;
constexpr Failure kNoRecipientInfos{kCmsDecodingFailed, "No RecipientInfos specified"};
constexpr Failure kNotOaep{kCmsDecodingFailed, "S/MIME message was not encrypted with RSAES-OAEP."};

}  // namespace

int CmsDecryptor::InitDecryptor(ContentCipher& cipher) {
    LogText(options_.log, 1, {"Initializing decryptor"}, kCategory);
    LogEnvelope(options_.log, kCategory, envelope_);
    for (std::size_t index = 0; index < envelope_.recipientInfos.size(); ++index) {
        DumpRecipientInfo(options_.log, kCategory, envelope_.recipientInfos[index], index);
    }
    RETURN_IF_ERROR(ReadAlgorithm());
    // An envelope with only other kinds of recipients passes here and fails below for want of a
    // certificate.
    if (envelope_.recipientInfos.empty() && !envelope_.hasOtherRecipients) {
        return ReportFailure(kNoRecipientInfos);
    }
    const Choice choice = FindRecipient();
    if (choice.certificate == nullptr) {
        return ReportFailure(kNoDecryptionCertificate);
    }
    LogChoice(choice);
    recipient_ = choice.recipient;
    const KeyTransRecipientInfo& recipient = envelope_.recipientInfos[recipient_];
    RETURN_IF_ERROR(CheckKeyTransport(recipient));
    SecretString key;
    int code = DecryptKey(recipient, choice.keys, key);
    code = code != 0 ? code : cipher.Start(*algorithm_, false, key.View(), iv_);
    return code == 0
               ? 0
               : ReportFailure(kCannotDecrypt.code, {kCannotDecrypt.text, std::to_string(code)});
}

void CmsDecryptor::ReportRecipients() {
    (void)ReadAlgorithm();  // for the key size: recipients are reported whatever the cipher
    for (const KeyTransRecipientInfo& recipient : envelope_.recipientInfos) {
        Notify(recipient);
    }
}

// On success algorithm_ is never null: an unknown cipher takes the usual length of 8, which isn't
// 0, and so ends in the error about the vector. iv_ is a view, not a copy.
int CmsDecryptor::ReadAlgorithm() {
    const std::string_view oid = envelope_.contentEncryptionAlgorithm.oid.View();
    DerReader parameters(envelope_.contentEncryptionAlgorithm.parameters.View());
    algorithm_ = FindContentAlgorithm(oid, 0);
    std::int32_t version = 0;
    // RC2 keeps its version, which stands for the key size, and the vector in a SEQUENCE. Enter
    // moves the same reader inside, and after the version it stands at the vector, where the
    // common code below goes on.
    if (oid == Oid::kRc2Cbc && parameters.Enter(DerTag::kSequence, parameters) == 0 &&
        parameters.ReadInteger(version) == 0) {
        algorithm_ = FindRc2Version(version);
    }
    // An AES variant that the table lacks is reported as unknown at once, and so is a nonzero RC2
    // version that it lacks.
    if (algorithm_ == nullptr && (oid.starts_with(Oid::kAesArc) || version != 0)) {
        return ReportFailure(kUnknownCryptoAlgorithm);
    }
    const int ivLength = algorithm_ == nullptr ? kUsualIvLength : algorithm_->ivLength;
    if (ivLength == 0) {
        return 0;
    }
    if (algorithm_ == nullptr || parameters.ReadContent(DerTag::kOctetString, iv_) != 0 ||
        std::ssize(iv_) != ivLength) {
        return ReportFailure(kCmsDecodingFailed, {"Length of initialization vector must be ",
                                                  std::to_string(ivLength), "."});
    }
    return 0;
}

void CmsDecryptor::Notify(const KeyTransRecipientInfo& recipient) const {
    if (options_.events != nullptr) {
        // The hex texts are temporaries that end with this call, so a handler must copy what it
        // keeps.
        options_.events->OnRecipientInfo(recipient.issuerText.c_str(),
                                         HexText(recipient.serialDer).c_str(),
                                         HexText(recipient.subjectKeyId, false).c_str(),
                                         envelope_.contentEncryptionAlgorithm.oid.Data());
    }
}

// The first recipient that is exactly one of ours; else the last one by serial number alone.
CmsDecryptor::Choice CmsDecryptor::FindRecipient() const {
    const CertificateList& ours = *options_.certificates;
    Choice choice;
    bool isExact = false;
    for (std::size_t index = 0; index < envelope_.recipientInfos.size() && !isExact; ++index) {
        const KeyTransRecipientInfo& recipient = envelope_.recipientInfos[index];
        if (index < kMostNotices) {
            Notify(recipient);
        }
        // A handler may have added a certificate for this recipient just now, so comparing comes
        // after the notice, and Count() is asked each time.
        for (int entry = 0; entry < ours.Count(); ++entry) {
            const CertificatePtr certificate = ours.CertificateAt(entry);
            const auto match =
                certificate == nullptr ? CmsPartyId::Match::None : recipient.Compare(*certificate);
            if (match == CmsPartyId::Match::None ||
                (isExact && match != CmsPartyId::Match::Exact)) {
                continue;
            }
            // Before an exact match, each match replaces the choice and its keys; after it, only
            // other exact ones add keys. With entry A matching by serial number, then B and C
            // exactly, the choice is B's certificate with the keys of B and C.
            if (!isExact) {
                choice = {index, certificate, {}};
            }
            choice.keys.push_back(ours.KeyAt(entry));
            isExact = match == CmsPartyId::Match::Exact;
        }
    }
    return choice;
}

bool CmsDecryptor::IsOurs(const KeyTransRecipientInfo& recipient) const {
    const CertificateList& ours = *options_.certificates;
    for (int entry = 0; entry < ours.Count(); ++entry) {
        const CertificatePtr certificate = ours.CertificateAt(entry);
        if (certificate != nullptr && recipient.Compare(*certificate) != CmsPartyId::Match::None) {
            return true;
        }
    }
    return false;
}

void CmsDecryptor::LogChoice(const Choice& choice) const {
    LogSink* const log = options_.log;
    if (log == nullptr) {
        return;
    }
    const TbsCertificate& ours = choice.certificate->tbs;
    const ByteString& encryptedKey = envelope_.recipientInfos[choice.recipient].encryptedKey;
    LogText(log, 1, {"RecipientInfo ", std::to_string(choice.recipient), " Matched"}, kCategory);
    LogText(log, 1, {"Matched Issuer      : ", NormalizedName(ours.subject.View())}, kCategory);
    LogText(log, 1, {"Matched SerialNumber: ", ours.serialHex.View()}, kCategory);
    LogText(log, 1, {"Encryption algorithm: ", DescribeAlgorithm(algorithm_->oid)}, kCategory);
    LogText(log, 3, {"EncryptedKey        : ", DescribeBytes(encryptedKey.View(), "")}, kCategory);
}

int CmsDecryptor::CheckKeyTransport(const KeyTransRecipientInfo& recipient) {
    const ByteString& oid = recipient.keyEncryptionAlgorithm.oid;
    isOaep_ = recipient.IsOaep();
    if (!isOaep_ && !oid.Equals(Oid::kRsa)) {
        return ReportFailure(kCmsUnknownAlgorithm,
                             {"Unrecognized secret key encryption algorithm (OID: ", oid.View(),
                              "). Please use RSA."});
    }
    return !isOaep_ && options_.requireOaep ? ReportFailure(kNotOaep) : 0;
}

// A certificate that we have renewed ourselves often has the issuer and the number of the old one,
// so they don't tell which key is meant. All are tried, whichever was good.
int CmsDecryptor::DecryptKey(const KeyTransRecipientInfo& recipient,
                             const std::vector<KeyPtr>& ours, SecretString& key) {
    // Random bytes of the cipher's key length, 32 for a 256-bit key, stand in until a block yields
    // a key. If none does and filling is on, the content is decrypted to garbage instead of an
    // error being returned here.
    RETURN_IF_ERROR(RandomBytes(algorithm_->keyBits / 8, key));
    keyWasGood_ = 0;
    // Stays when there is no key to try. One success is enough: a 0 followed by an error gives 0,
    // and the loop still goes through every key.
    int code = RsaKey::kNoPrivateKey;
    for (const KeyPtr& one : ours) {
        const int tried = DecryptKeyWith(one, recipient, key);
        code = code == 0 ? 0 : tried;
    }
    return code;
}

// A block that holds no key leaves the present one. With random filling that is no failure.
int CmsDecryptor::DecryptKeyWith(const KeyPtr& ours, const KeyTransRecipientInfo& recipient,
                                 SecretString& key) {
    // This error depends on our key, not on the message, so random filling doesn't hide it.
    if (ours == nullptr || ours->kind != KeyMaterial::Kind::Rsa || !ours->HasPrivateKey()) {
        return RsaKey::kNoPrivateKey;
    }
    RsaKey rsa;
    RETURN_IF_ERROR(rsa.SetKey(ours->rsa));
    const std::string_view encrypted = recipient.encryptedKey.View();
    if (!isOaep_ && options_.useRandomFilling) {
        // Or-ed, so that a later key which fails doesn't wipe out the mark of an earlier one. The
        // outcome shows only in that mark, not in the result.
        keyWasGood_ |= rsa.DecryptOr(encrypted, {key.Bytes(), key.View().size()});
        return 0;
    }
    const OaepParameters oaep = recipient.GetOaepParameters();
    SecretString decrypted;
    const int code = rsa.Decrypt(encrypted, decrypted, isOaep_ ? &oaep : nullptr);
    // A key of another length counts as none: 24 bytes won't do for a 128-bit cipher. Without
    // random filling that gives kCipherKeySize.
    if (code == 0 && decrypted.Length() == key.Length()) {
        keyWasGood_ = ~Limb{0};
        return key.Replace(decrypted.View());
    }
    return options_.useRandomFilling ? 0 : (code != 0 ? code : kCipherKeySize);
}
