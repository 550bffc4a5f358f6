// The functions of a system library, loaded when they are first needed and kept until the process
// ends. Only a success is remembered: a moment without descriptors or memory would last for ever.
#pragma once

#include <atomic>
#include <mutex>

#include "platform/system.h"

namespace platform {

// OpenLibrary for libssl and libcrypto, which then find each other also in a host that exports an
// OpenSSL of its own, as Node does.
void* OpenOpenSslLibrary(const char* name);

template <typename Functions>
class SystemLibrary {
public:
    // `bind` answers whether it found all of them.
    using Bind = bool (*)(void* library, Functions& functions);
    using Open = void* (*)(const char* name);
    constexpr SystemLibrary(const char* name, Bind bind, Open open = OpenLibrary)
        : name_(name), bind_(bind), open_(open) {}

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
        void* const library = open_(name_);
        const bool isBound = library != nullptr && bind_(library, functions_);
        if (!isBound) {
            CloseLibrary(library);
        }
        return isBound;
    }

    const char* name_;
    Bind bind_;
    Open open_;
    std::mutex lock_;
    std::atomic<bool> isLoaded_{false};
    Functions functions_{};
};

}  // namespace platform
