// An address as the system's calls take and give it. For the sources of this folder only.
#pragma once

#include <sys/socket.h>

#include "platform/network/address.h"

namespace platform {

struct NativeAddress {
    sockaddr_storage storage{};
    socklen_t length = sizeof storage;

    NativeAddress() = default;
    explicit NativeAddress(const Address& address);

    sockaddr* Get() { return reinterpret_cast<sockaddr*>(&storage); }
};

// `native` is of one of the two internet families.
Address FromNative(const sockaddr* native);

}  // namespace platform
