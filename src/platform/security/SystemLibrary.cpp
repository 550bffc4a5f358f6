#include "platform/security/SystemLibrary.h"

#include <string_view>

#include <dlfcn.h>

namespace platform {

namespace {

// What the process exports is found before what a library brings along.
bool HostExportsOtherOpenSsl() {
    for (const char* name : {"SSL_new", "EVP_MD_fetch"}) {
        Dl_info found{};
        if (dladdr(dlsym(RTLD_DEFAULT, name), &found) != 0) {
            const std::string_view path = found.dli_fname;
            const std::string_view file = path.substr(path.rfind('/') + 1);
            if (file != "libssl.so.3" && file != "libcrypto.so.3") {
                return true;
            }
        }
    }
    return false;
}

}  // namespace

void* OpenOpenSslLibrary(const char* name) {
    if (!HostExportsOtherOpenSsl()) {
        return OpenLibrary(name);
    }
    // Only here: sanitizers end the process at this flag, and a library loaded with it does not see
    // a malloc that the host has put in the place of the C library's.
    void* library = dlopen(name, RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
    if (library == nullptr) {
        SetError(kModuleNotFound);
    }
    return library;
}

}  // namespace platform
