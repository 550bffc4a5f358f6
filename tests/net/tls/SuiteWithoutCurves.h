#pragma once

#include <cstdint>

#include "peers/Process.h"

// A TLS 1.2 suite by OpenSSL's name and by its number.
struct NamedSuite {
    const char* name;
    std::uint16_t id;
};

// Some machines have a libssl that was built without DHE; key transport by RSA stands in there.
inline NamedSuite SuiteWithoutCurves() {
    constexpr NamedSuite kDhe{"DHE-RSA-AES128-GCM-SHA256", 0x009E};
    const bool hasDhe =
        peers::Run({{"openssl", "ciphers", "kDHE"}}).output.find(kDhe.name) != std::string::npos;
    return hasDhe ? kDhe : NamedSuite{"AES128-GCM-SHA256", 0x009C};
}
