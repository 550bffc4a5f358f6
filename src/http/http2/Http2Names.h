// The words for the numbers of HTTP/2.
#pragma once

#include <cstdint>
#include <string>

// As in "0x8 (CANCEL)"; a code without a name counts as an internal error.
std::string Http2ErrorName(std::uint32_t code);
const char* Http2ErrorDescription(std::uint32_t code);

// For the status line of a response, which has none of its own.
const char* HttpReasonPhrase(int statusCode);
