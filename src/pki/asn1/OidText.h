// Object identifiers travel as dotted text; here they turn into the content of an element and back.
// An arc may have 128 bits, as those under 2.25 do, and an identifier 256 arcs.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Whatever is not a digit ends an arc, and fewer than two arcs give a zero byte. 445 beyond the
// limits.
[[nodiscard]] int EncodeOid(std::string_view text, ByteString& content);
// An empty content reads as "0". 446 beyond the limits, and for an arc that is cut off or padded.
[[nodiscard]] int DecodeOid(std::string_view content, ByteString& text);

// Whether the text is an identifier that reads back as it was written: two or more numbers
// between dots, the first two within their ranges.
bool IsDottedOid(std::string_view text);
