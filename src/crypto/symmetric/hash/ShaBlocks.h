// The compression functions of SHA-1 and SHA-2 (FIPS 180-4) in all their forms; cpu.h chooses one.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Fractional parts of the cube roots of the first 80 primes. SHA-256 uses the upper halves of the
// first 64.
extern const std::uint64_t kSha512RoundConstants[80];
extern const std::array<std::uint32_t, 64> kSha256RoundConstants;

void Sha1Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
void Sha256Blocks(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
void Sha512Blocks(std::uint64_t* state, const std::uint8_t* data, std::size_t count);

#if defined(__x86_64__)
void Sha1BlocksShaNi(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
void Sha256BlocksShaNi(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
void Sha512BlocksAvx2(std::uint64_t* state, const std::uint8_t* data, std::size_t count);
void Sha512BlocksAvx512(std::uint64_t* state, const std::uint8_t* data, std::size_t count);
#endif
