// The functions of a system library, loaded when they are first needed and kept until the process
// ends. Only a success is remembered: a moment without descriptors or memory would last for ever.
#pragma once

#include <atomic>
#include <mutex>

#include <openssl/crypto.h>

#include "platform/system.h"

namespace platform {

inline constexpr char kLibSsl[] = "libssl.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION);
inline constexpr char kLibCrypto[] = "libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION);

// OpenLibrary for libssl, libcrypto and what may load them. A host can export an OpenSSL of its
// own, as Node does, which every library then finds first: the system's two are loaded so that they
// find each other. Where something else has loaded them before, they call the host's for ever, and
// crash on what it has made: then this answers the host, whose OpenSSL takes their place.
void* OpenSystemLibrary(const char* name);

template <typename Functions>
class SystemLibrary {
public:
    // `bind` answers whether it found all of them.
    using Bind = bool (*)(void* library, Functions& functions);
    constexpr SystemLibrary(const char* name, Bind bind) : name_(name), bind_(bind) {}

    // Null when the library, or one of the functions, is missing.
    const Functions* Load() {
        if (!isLoaded_.load(std::memory_order_acquire)) {
            const std::lock_guard guard(lock_);
            isLoaded_.store(isLoaded_ || BindAll(), std::memory_order_release);
        }
        return isLoaded_ ? &functions_ : nullptr;
    }

private:
    bool BindAll() {
        void* const library = OpenSystemLibrary(name_);
        const bool isBound = library != nullptr && bind_(library, functions_);
        if (!isBound) {
            CloseLibrary(library);
        }
        return isBound;
    }

    const char* name_;
    Bind bind_;
    std::mutex lock_;
    std::atomic<bool> isLoaded_{false};
    Functions functions_{};
};

}  // namespace platform
