// The values of Content-Transfer-Encoding. Hosts know them by these numbers.
#pragma once

#include <cstdint>
#include <string_view>

enum class TransferEncoding {
    SevenBit,
    QuotedPrintable,
    Base64,
    EightBit,
    Binary,
    UuEncode,
    Unknown
};

const char* TransferEncodingName(TransferEncoding encoding);
// Comments and white space don't count, and the start of a word is enough; none at all is 7bit.
TransferEncoding TransferEncodingCode(std::string_view text);
// A guess, for parts that are not decoded yet; 0 for an unknown encoding.
std::int64_t EstimateDecodedSize(TransferEncoding encoding, std::int64_t encodedSize);
