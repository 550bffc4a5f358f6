// Any bytes as a receipt with its headers. Whatever passes as the partner's says what he signed.
#include <string>

#include "as2/sender/ReceiptCheck.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const auto partner = [] {
        auto list = std::make_shared<CertificateList>();
        if (list->Add({.store = TEST_DATA "/as2/keys/partner.crt",
                       .type = StoreType::PemFile,
                       .subject = "*"}) != 0) {
            std::abort();
        }
        return list;
    }();
    const std::string whole(data, data + size);
    const std::size_t end = std::min(whole.find("\r\n\r\n"), whole.size());
    ReceiptRecord receipt;
    if (receipt.Load(whole.substr(0, end), whole.substr(std::min(end + 4, whole.size()))) != 0) {
        return 0;
    }
    ReceiptExpectation expected;
    expected.isRequested = true;
    expected.mic = {"abc=", MicAlgorithm::Sha256};
    expected.messageId = "1@us";
    expected.mdnOptions = receipt.isSigned ? SenderOptions().mdnOptions.View() : "";
    expected.signers = partner;
    ObjectBase owner;
    ReceiptCheck check(receipt, expected, owner);
    ByteString signer;
    if (receipt.isSigned && (check.CheckProtocol() != 0 || check.VerifySignature(signer) != 0)) {
        return 0;
    }
    const int code = check.Judge();
    // Every seed that the partner has signed is a refusal, or has another MIC.
    if (receipt.isSigned && code == 0) {
        std::abort();
    }
    return 0;
}
