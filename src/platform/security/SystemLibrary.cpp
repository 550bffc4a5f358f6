#include "platform/security/SystemLibrary.h"

#include <string_view>

#include <dlfcn.h>

namespace platform {

namespace {

constexpr std::string_view kLibSsl = "libssl.so.3";
constexpr std::string_view kLibCrypto = "libcrypto.so.3";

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

// Only beside another OpenSSL: sanitizers end the process at this flag, and a library loaded with
// it does not see a malloc that the host has put in the place of the C library's.
bool OpenForItself(std::string_view name) {
    return dlopen(name.data(), RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND) != nullptr;
}

// False when somebody else has loaded it: libssl must then be bound as that is, or the two crash.
bool OpenLibCryptoForItself() {
    static constinit std::mutex lock;
    static constinit bool isOpen = false;
    const std::lock_guard guard(lock);
    if (!isOpen && dlopen(kLibCrypto.data(), RTLD_NOW | RTLD_NOLOAD) == nullptr) {
        isOpen = OpenForItself(kLibCrypto);
    }
    return isOpen;
}

}  // namespace

void* OpenSystemLibrary(const char* name) {
    if (HostExportsOtherOpenSsl() && OpenLibCryptoForItself() && name == kLibSsl &&
        !OpenForItself(kLibSsl)) {
        SetError(kModuleNotFound);
        return nullptr;
    }
    return OpenLibrary(name);
}

}  // namespace platform
