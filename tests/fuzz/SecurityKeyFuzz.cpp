// Any bytes as the text of a key on a token, and as the DER inside one.
#include <cstdlib>

#include <dlfcn.h>

#include "pki/keyfiles/Pem.h"
#include "pki/stores/CertStore.h"
#include "pki/stores/token/SecurityKeyText.h"

namespace {

// Every machine has it, and nothing here needs it.
constexpr char kModule[] = "libBrokenLocale.so.1";

void Read(std::string_view text) {
    CertificatePtr certificate;
    KeyPtr key;
    if (ReadSecurityKeyText(text, certificate, key) != 0) {
        return;
    }
    ByteString written;
    CertStore store;
    if (WriteSecurityKeyText(*key, written) != 0) {
        std::abort();
    }
    if (store.Open(written.View()) == 0) {
        store.HasPrivateKey();
        store.GetPublicKeyText();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    Read(input);
    if (ByteString block; WritePem(input, kSecurityKeyTag, block) == 0) {
        Read(kModule + ("\n" + std::string(block.View())));
    }
    if (dlopen(kModule, RTLD_NOW | RTLD_NOLOAD) != nullptr) {
        std::abort();
    }
    return 0;
}
