// Finds the recipient of an EnvelopedData that is one of ours, and decrypts the content key.
#pragma once

#include <vector>

#include "mime/cms/CertificateList.h"
#include "mime/cms/CmsEnvelopedData.h"
#include "mime/cms/ContentCipher.h"
#include "mime/cms/SmimeDecodeEvents.h"
#include "runtime/LogSink.h"

struct DecryptOptions {
    const CertificateList* certificates = nullptr;  // borrowed; a handler may add to it
    bool requireOaep = false;
    bool useRandomFilling = true;
    SmimeDecodeEvents* events = nullptr;
    LogSink* log = nullptr;
};

class CmsDecryptor : public ObjectBase {
public:
    // The record is borrowed.
    CmsDecryptor(const CmsEnvelopedData& envelope, const DecryptOptions& options)
        : envelope_(envelope), options_(options) {}

    // A message may have a hundred thousand recipients, and each notice takes its handler's time.
    static constexpr std::size_t kMostNotices = 256;

    // With random filling, a v1.5 block that holds no key of the right length gives 0 as well.
    [[nodiscard]] int InitDecryptor(ContentCipher& cipher);
    // Gives the notice for every recipient, and decrypts nothing.
    void ReportRecipients();

    int KeyBits() const { return algorithm_ == nullptr ? 0 : algorithm_->keyBits; }
    bool IsOaep() const { return isOaep_; }
    // The index of the one that was used; others may be ours as well.
    std::size_t Recipient() const { return recipient_; }
    bool IsOurs(const KeyTransRecipientInfo& recipient) const;
    // Nothing that a peer can see may depend on this before the content is read and judged.
    bool RandomKeyUsed() const { return keyWasGood_ == 0; }

private:
    struct Choice {
        std::size_t recipient = 0;
        CertificatePtr certificate;
        std::vector<KeyPtr> keys;  // of all that have its issuer and number
    };

    int ReadAlgorithm();
    void Notify(const KeyTransRecipientInfo& recipient) const;
    Choice FindRecipient() const;
    void LogChoice(const Choice& choice) const;
    int CheckKeyTransport(const KeyTransRecipientInfo& recipient);
    int DecryptKey(const KeyTransRecipientInfo& recipient, const std::vector<KeyPtr>& ours,
                   SecretString& key);
    int DecryptKeyWith(const KeyPtr& ours, const KeyTransRecipientInfo& recipient,
                       SecretString& key);

    const CmsEnvelopedData& envelope_;
    DecryptOptions options_;
    const ContentAlgorithm* algorithm_ = nullptr;
    std::string_view iv_;
    bool isOaep_ = false;
    std::size_t recipient_ = 0;
    Limb keyWasGood_ = ~Limb{0};
};
