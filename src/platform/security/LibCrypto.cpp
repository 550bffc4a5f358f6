#include "platform/security/LibCrypto.h"

#include "platform/security/SystemLibrary.h"

namespace platform {

namespace {

bool Bind(void* library, LibCrypto& crypto) {
#define BIND_FUNCTION(name) &&BindSymbol(library, #name, crypto.name)
    // The host's OpenSSL may stand in, but the anchors are where the system's own looks for them.
    return true LIBCRYPTO_FUNCTIONS(BIND_FUNCTION) &&
           BindSymbol(OpenLibrary(kLibCrypto), "X509_get_default_cert_file",
                      crypto.X509_get_default_cert_file);
#undef BIND_FUNCTION
}

constinit SystemLibrary<LibCrypto> library(kLibCrypto, Bind);

}  // namespace

const LibCrypto* LibCrypto::Load() {
    return library.Load();
}

}  // namespace platform
