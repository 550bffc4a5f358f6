// The two integers of a DSA or ECDSA signature in DER.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Finds the contents of SEQUENCE { INTEGER, INTEGER }, zero bytes in front included. False for
// anything else; bytes behind the integers don't count.
bool DerReadIntegerPair(std::string_view der, std::string_view& first, std::string_view& second);

// Appends the sequence for two unsigned big-endian numbers.
[[nodiscard]] int DerWriteIntegerPair(std::string_view first, std::string_view second,
                                      ByteString& out);
