#include "platform/security/SystemLibrary.h"

#include <string_view>

#include <dlfcn.h>

namespace platform {

namespace {

bool HostExportsOtherOpenSsl() {
    for (const char* name : {"SSL_new", "EVP_MD_fetch"}) {
        Dl_info found{};
        if (dladdr(dlsym(RTLD_DEFAULT, name), &found) != 0) {
            const std::string_view path = found.dli_fname;
            const std::string_view file = path.substr(path.rfind('/') + 1);
            if (file != kLibSsl && file != kLibCrypto) {
                return true;
            }
        }
    }
    return false;
}

// The function that libcrypto allocates with is its own, unless calls between its functions end in
// the host.
bool CallsItself(void* libCrypto) {
    decltype(&CRYPTO_get_mem_functions) getFunctions = nullptr;
    CRYPTO_malloc_fn own = nullptr;
    CRYPTO_malloc_fn called = nullptr;
    if (BindSymbol(libCrypto, "CRYPTO_get_mem_functions", getFunctions) &&
        BindSymbol(libCrypto, "CRYPTO_malloc", own)) {
        getFunctions(&called, nullptr, nullptr);
    }
    return called == own;
}

}  // namespace

void* OpenSystemLibrary(const char* name) {
    if (!HostExportsOtherOpenSsl()) {
        return OpenLibrary(name);
    }
    // It brings libcrypto, whose functions are found through it. Only here: sanitizers end the
    // process at this flag, and a library loaded with it does not see a malloc that the host has
    // put in the place of the C library's.
    void* const libSsl = dlopen(kLibSsl, RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
    if (name != std::string_view(kLibSsl) && name != std::string_view(kLibCrypto)) {
        return OpenLibrary(name);
    }
    if (libSsl == nullptr) {
        SetError(kModuleNotFound);
        return nullptr;
    }
    return CallsItself(libSsl) ? libSsl : OpenLibrary(nullptr);
}

}  // namespace platform
