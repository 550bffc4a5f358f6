// Whether a receipt is the partner's confirmation of one message.
#pragma once

#include <optional>
#include <string>

#include "as2/ReceiptRecord.h"
#include "as2/sender/ContentMic.h"
#include "as2/sender/SenderOptions.h"
#include "mime/cms/CertificateList.h"

// What was asked of the receipt when the message left. No handler can change it.
struct ReceiptExpectation {
    bool AsksForSignature() const;
    bool AsksForMic() const;

    bool isRequested = false;
    bool comesLater = false;  // so the reply need not have it
    std::string mdnOptions;
    ContentMic mic;
    std::optional<std::string> messageId;
};

// It raises no event. Failures leave their text with the owner.
class ReceiptCheck {
public:
    ReceiptCheck(ReceiptRecord& receipt, const SenderOptions& options, ObjectBase& owner)
        : receipt_(receipt), options_(options), owner_(owner) {}

    // 502 for a signed receipt of another kind than PKCS#7.
    [[nodiscard]] int CheckProtocol();
    // Of a signed receipt, whose fields are then those that were signed. With no candidates only
    // `acceptsAnySigner` lets it pass. `signer` becomes the DER of the certificate.
    [[nodiscard]] int VerifySignature(const CertificateList& candidates, bool acceptsAnySigner,
                                      ByteString& signer);
    // All the rest, for a receipt that is unsigned or has passed VerifySignature.
    [[nodiscard]] int Judge(const ReceiptExpectation& expected);

private:
    int ParseMdn(const ReceiptExpectation& expected, bool checksMic);
    int CheckDisposition(const std::string& disposition);
    int CheckMic(const ContentMic& sent);
    int CheckWarning(const std::string& disposition);

    ReceiptRecord& receipt_;
    const SenderOptions& options_;
    ObjectBase& owner_;
};
