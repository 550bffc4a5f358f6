// Random values on top of platform::FillRandom, which serves all keys, nonces and salts.
#pragma once

#include <cstdint>

#include "runtime/ByteString.h"

// Fills the string with strong random bytes.
[[nodiscard]] int RandomBytes(int length, ByteString& out);

// A sequence without any secrecy, shared by the whole process, for fillers that need none: padding
// and check values.
void SeedRand(std::uint32_t seed);
std::uint32_t Rand();
