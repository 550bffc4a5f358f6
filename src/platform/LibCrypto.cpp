/*
 * Opens the libcrypto that matches the headers' library version at run time and fills a table of
 * its functions, which Load shares with all callers.
 */
#include "platform/LibCrypto.h"

#include "platform/system.h"

namespace platform {

namespace {

template <class Function>
bool Bind(void* library, const char* name, Function& function) {
    function = reinterpret_cast<Function>(FindSymbol(library, name));
    return function != nullptr;
}

bool BindAll(LibCrypto& crypto) {
    void* library = OpenLibrary("libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION));
#define BIND_FUNCTION(name) &&Bind(library, #name, crypto.name)
    return library != nullptr LIBCRYPTO_FUNCTIONS(BIND_FUNCTION);
#undef BIND_FUNCTION
}

}  // namespace

const LibCrypto* LibCrypto::Load() {
    static LibCrypto crypto;
    // Runs once, even with several threads; one missing function makes every call return null.
    static const bool loaded = BindAll(crypto);
    return loaded ? &crypto : nullptr;
}

}  // namespace platform
