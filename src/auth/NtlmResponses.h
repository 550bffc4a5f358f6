// The hashes and responses of NTLM version 1.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/SecretString.h"

// 16 bytes each.
[[nodiscard]] int NtlmNtHash(std::string_view password, std::uint32_t codePage, ByteString& hash);
[[nodiscard]] int NtlmLmHash(std::string_view password, ByteString& hash);

// 24 bytes, from a hash and the first 8 bytes of the challenge.
[[nodiscard]] int NtlmDesResponse(std::string_view hash, std::string_view challenge,
                                  ByteString& response);

struct NtlmResponses {
    ByteString lm;
    ByteString nt;

    // The session response where the flags ask for it, which alone uses the client's challenge;
    // else the plain ones. Challenges have 8 bytes.
    [[nodiscard]] int Compute(std::uint32_t flags, std::string_view password,
                              std::uint32_t codePage, std::string_view serverChallenge,
                              std::string_view clientChallenge);
};

// Sets the lowest bit so that the byte has an odd number of ones, as in the keys of DES.
std::uint8_t WithOddParity(std::uint8_t byte);
