#include "platform/security/LibCrypto.h"

#include "platform/system.h"

namespace platform {

namespace {

bool BindAll(LibCrypto& crypto) {
    void* library = OpenLibrary("libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION));
#define BIND_FUNCTION(name) &&BindSymbol(library, #name, crypto.name)
    return library != nullptr LIBCRYPTO_FUNCTIONS(BIND_FUNCTION);
#undef BIND_FUNCTION
}

}  // namespace

const LibCrypto* LibCrypto::Load() {
    static LibCrypto crypto;
    static const bool loaded = BindAll(crypto);
    return loaded ? &crypto : nullptr;
}

}  // namespace platform
