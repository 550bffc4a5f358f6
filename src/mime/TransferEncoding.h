// The values of Content-Transfer-Encoding. Hosts know them by these numbers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

enum class TransferEncoding {
    SevenBit,
    QuotedPrintable,
    Base64,
    EightBit,
    Binary,
    UuEncode,
    Unknown,
    Last = Unknown,
};

const char* TransferEncodingName(TransferEncoding encoding);
// Comments and white space don't count, and the start of a word is enough; none at all is 7bit.
TransferEncoding TransferEncodingCode(std::string_view text);
// Finds a line of more than the 998 bytes that SMTP carries (RFC 5321), in any cutting.
class LineLengthCheck {
public:
    // False once there was one.
    bool Pass(std::string_view bytes);
    // The same at the end of the text.
    bool PassEnd() const { return length_ <= kLongestLine; }

private:
    static constexpr std::size_t kLongestLine = 998;

    std::size_t length_ = 0;  // with its CR
    bool endsWithCr_ = false;
};
bool HasLongLine(std::string_view text);
constexpr bool CarriesAnyLine(TransferEncoding encoding) {
    return encoding == TransferEncoding::QuotedPrintable || encoding == TransferEncoding::Base64;
}
// For a text with such lines: the shorter of the two that carry them.
TransferEncoding EncodingForLongLines(std::string_view text);

// A guess, for parts that are not decoded yet; 0 for an unknown encoding.
std::int64_t EstimateDecodedSize(TransferEncoding encoding, std::int64_t encodedSize);
