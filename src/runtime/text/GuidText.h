// The text form of GUIDs, as in "33221100-5544-7766-8899-aabbccddeeff".
#pragma once

#include <cstdint>

#include "runtime/ByteString.h"

// The first three groups are little-endian numbers. Writes 36 characters and a NUL.
void FormatGuid(char (&out)[37], const std::uint8_t (&guid)[16]);

// The text of 128 random bits: unlike a GUID by the book it marks no version or variant.
[[nodiscard]] int NewGuidText(ByteString& out);
