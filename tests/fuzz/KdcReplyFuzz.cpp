// Replies of a KDC, one after the other as far as they are whole elements; and the same bytes as
// the decrypted part of a reply, which no guessed cipher text would reach.
#include <cstdlib>

#include "auth/kerberos/KerberosExchange.h"
#include "pki/Hex.h"
#include "pki/asn1/DerElement.h"

namespace {

class Run : private KerberosLog {
public:
    explicit Run(int encType) {
        profile_.SetUser("alice@EXAMPLE.TEST");
        profile_.currentEncType = encType;
        if (exchange_.Start() != 0) {
            std::abort();
        }
    }
    // Nobody without the nonce and the keys may get as far as a token.
    bool Take(std::string_view reply) {
        const int code = exchange_.ProcessReply(reply, !exchange_.NeedsTcp());
        if (exchange_.IsComplete()) {
            std::abort();
        }
        return code == 0;
    }

private:
    void Log(int, std::string_view, const char*) override {}
    void LogMessage(KdcDirection, const char*, std::string_view) override {}

    ObjectBase owner_;
    KerberosProfile profile_;
    KerberosExchange exchange_{profile_, owner_, *this};
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    Run run(EncType::kDesCbcMd5);
    for (std::string_view rest = input; !rest.empty();) {
        const std::size_t length = DerElementSize(rest) > 0 ? DerElementSize(rest) : rest.size();
        rest = run.Take(rest.substr(0, length)) ? rest.substr(length) : "";
    }

    KerberosKey key;
    key.type = EncType::kRc4Hmac;
    ByteString cipherText;
    if (KrbStringToKey({}, key) != 0 ||
        KrbEncrypt(key, KeyUsage::AsReply, input, cipherText) != 0) {
        std::abort();
    }
    const std::string part = Element(0x30, Element(0xA2, Element(4, cipherText.View())));
    Run(key.type).Take(
        Element(0x6B, Element(0x30, Element(0xA5, Element(0x61, "")) + Element(0xA6, part))));

    // What a part with the right nonce would lead to.
    if (KdcReplyPart reply; reply.Parse(input) == 0) {
        KerberosCredential credential;
        credential.key.type = reply.keyType;
        (void)credential.key.bytes.Assign(reply.key);
        (void)KrbBuildTgsRequest({}, "service", credential, cipherText);
        (void)KrbBuildGssToken({}, credential, cipherText);
    }
    return 0;
}
