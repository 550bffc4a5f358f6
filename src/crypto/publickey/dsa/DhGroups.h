// The safe primes of finite-field Diffie-Hellman; the generator is 2 for all of them.
#pragma once

#include <string_view>

enum class DhFamily {
    Modp,   // RFC 2409 and RFC 3526
    Ffdhe,  // RFC 7919
    Export  // 512 bits, for the temporary keys of very old TLS peers
};

struct DhGroup {
    DhFamily family;
    int bits;
    std::string_view prime;  // upper-case hex digits
};

// The group of exactly so many bits; the smallest one of the family when there is none.
const DhGroup& FindDhGroup(DhFamily family, int bits);
