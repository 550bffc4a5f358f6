// Draws the content key of one message, and encrypts it for every recipient.
#pragma once

#include "mime/cms/CertificateList.h"
#include "mime/cms/CmsEnvelopedData.h"
#include "mime/cms/ContentCipher.h"
#include "runtime/LogSink.h"

struct EncryptionOptions {
    std::string_view algorithm;  // an identifier
    int keyBits = 0;             // for RC2
    bool useOaep = false;
    std::string_view oaepHash;      // empty: SHA-1
    std::string_view oaepMaskHash;  // empty: the same
    const char* oaepParams = "";    // the label, in hexadecimal
    bool byKeyIdentifier = false;
    LogSink* log = nullptr;
};

class CmsEncryptor : public ObjectBase {
public:
    // The texts of the options are borrowed.
    explicit CmsEncryptor(const EncryptionOptions& options) : options_(options) {}

    // Fills the record and starts the cipher. 191 without a recipient, 194 for a DSA key or an
    // unknown algorithm, 198 for a missing key identifier, 220 for a key that cannot encrypt.
    [[nodiscard]] int Start(CertificateList& recipientCerts, CmsEnvelopedData& envelope,
                            ContentCipher& cipher);

private:
    int LoadRecipients(CertificateList& recipientCerts, std::vector<CertificatePtr>& certificates);
    int ReportUnknownAlgorithm();
    int EncryptKey(const X509Certificate& certificate, std::string_view key,
                   KeyTransRecipientInfo& recipient);
    int ChooseOaep(KeyTransRecipientInfo& recipient);

    EncryptionOptions options_;
};
