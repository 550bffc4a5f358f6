#include "platform/security/LibCrypto.h"

#include "platform/security/SystemLibrary.h"

namespace platform {

namespace {

bool Bind(void* library, LibCrypto& crypto) {
#define BIND_FUNCTION(name) &&BindSymbol(library, #name, crypto.name)
    return true LIBCRYPTO_FUNCTIONS(BIND_FUNCTION);
#undef BIND_FUNCTION
}

constinit SystemLibrary<LibCrypto> library("libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION),
                                           Bind);

}  // namespace

const LibCrypto* LibCrypto::Load() {
    return library.Load();
}

}  // namespace platform
