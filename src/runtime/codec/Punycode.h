// Punycode (RFC 3492) and the ASCII form of international host names.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/ByteString.h"

// Both append to `out`. They return -1 for an overflow, and decoding also for malformed text.
[[nodiscard]] int PunycodeEncode(std::u32string_view codePoints, ByteString& out);
[[nodiscard]] int PunycodeDecode(std::string_view text, std::u32string& out);

// Appends the host name with each label that is not ASCII as "xn--" and its Punycode, in small
// letters. Letters that are written as two characters stay two. 434 when the name is not text of
// the code page. The work grows with the square of a label's length, so strangers' names need a
// limit: -1 for a label of more characters.
[[nodiscard]] int AppendIdnHostName(ByteString& out, std::string_view hostName,
                                    std::uint32_t codePage = 0,
                                    std::size_t longestLabel = SIZE_MAX);
