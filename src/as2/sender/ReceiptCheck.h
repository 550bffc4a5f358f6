// Whether a receipt is the partner's confirmation of one message.
#pragma once

#include <memory>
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

    ReceiptRules rules;
    bool acceptsAnySigner = false;  // where none is known
    std::shared_ptr<const CertificateList> signers;
    int signersFailure = 0;  // to load them
    std::string signersText;
};

// It raises no event. Failures leave their text with the owner.
class ReceiptCheck {
public:
    ReceiptCheck(ReceiptRecord& receipt, const ReceiptExpectation& expected, ObjectBase& owner)
        : receipt_(receipt), expected_(expected), owner_(owner) {}

    // 502 for a signed receipt of another kind than PKCS#7.
    [[nodiscard]] int CheckProtocol();
    // Of a signed receipt, whose fields are then those that were signed. `signer` becomes the DER
    // of the certificate.
    [[nodiscard]] int VerifySignature(ByteString& signer);
    // All the rest, for a receipt that is unsigned or has passed VerifySignature.
    [[nodiscard]] int Judge();

private:
    int ParseMdn(bool checksMic);
    int CheckDisposition(const std::string& disposition);
    int CheckMic(const ContentMic& sent);
    int CheckWarning(const std::string& disposition);

    ReceiptRecord& receipt_;
    const ReceiptExpectation& expected_;
    ObjectBase& owner_;
};
