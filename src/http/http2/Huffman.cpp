#include "http/http2/Huffman.h"

#include <array>
#include <cstdint>

namespace {

constexpr std::size_t kEndOfString = 256;
constexpr std::size_t kSymbolCount = kEndOfString + 1;
constexpr unsigned kLongestCode = 30;

// The code is canonical: the lengths alone say all about it.
constexpr std::uint8_t kLengths[kSymbolCount] = {
    13, 23, 28, 28, 28, 28, 28, 28, 28, 24, 30, 28, 28, 30, 28, 28, 28, 28, 28, 28, 28, 28, 30, 28,
    28, 28, 28, 28, 28, 28, 28, 28, 6,  10, 10, 12, 13, 6,  8,  11, 10, 10, 8,  11, 8,  6,  6,  6,
    5,  5,  5,  6,  6,  6,  6,  6,  6,  6,  7,  8,  15, 6,  12, 10, 13, 6,  7,  7,  7,  7,  7,  7,
    7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  8,  7,  8,  13, 19, 13, 14, 6,
    15, 5,  6,  5,  6,  5,  6,  6,  6,  5,  7,  7,  6,  6,  6,  5,  6,  7,  6,  5,  5,  6,  7,  7,
    7,  7,  7,  15, 11, 14, 13, 28, 20, 22, 20, 20, 22, 22, 22, 23, 22, 23, 23, 23, 23, 23, 24, 23,
    24, 24, 22, 23, 24, 23, 23, 23, 23, 21, 22, 23, 22, 23, 23, 24, 22, 21, 20, 22, 22, 23, 23, 21,
    23, 22, 22, 24, 21, 22, 23, 23, 21, 21, 22, 21, 23, 22, 23, 23, 20, 22, 22, 22, 23, 22, 22, 23,
    26, 26, 20, 19, 22, 23, 22, 25, 26, 26, 26, 27, 27, 26, 24, 25, 19, 21, 26, 27, 27, 26, 27, 24,
    21, 21, 26, 26, 28, 27, 27, 27, 20, 24, 20, 21, 22, 21, 21, 23, 22, 22, 25, 25, 24, 24, 26, 23,
    26, 27, 26, 26, 27, 27, 27, 27, 27, 28, 27, 27, 27, 27, 27, 26, 30};

struct CanonicalCode {
    std::array<std::uint32_t, kSymbolCount> codeOf{};
    std::array<std::uint16_t, kSymbolCount> symbols{};  // in the order of their codes
    // The codes of one length are consecutive numbers.
    struct Range {
        std::uint32_t firstCode = 0, firstSymbol = 0, count = 0;
    };
    std::array<Range, kLongestCode + 1> ranges{};
};

constexpr CanonicalCode BuildHuffmanTables() {
    CanonicalCode table;
    std::uint32_t code = 0, position = 0;
    for (unsigned length = 1; length <= kLongestCode; ++length, code <<= 1) {
        CanonicalCode::Range& range = table.ranges[length] = {code, position, 0};
        for (std::uint16_t symbol = 0; symbol < kSymbolCount; ++symbol) {
            if (kLengths[symbol] == length) {
                table.codeOf[symbol] = code++;
                table.symbols[position++] = symbol;
                ++range.count;
            }
        }
    }
    return table;
}

constexpr CanonicalCode kCode = BuildHuffmanTables();
// So every run of that many bits holds a code.
static_assert(kCode.codeOf[kEndOfString] == (1u << kLongestCode) - 1);

}  // namespace

void HuffmanEncode(std::string_view bytes, std::string& out) {
    std::uint64_t bits = 0;
    unsigned count = 0;
    for (const char c : bytes) {
        const auto symbol = static_cast<unsigned char>(c);
        bits = bits << kLengths[symbol] | kCode.codeOf[symbol];
        for (count += kLengths[symbol]; count >= 8; count -= 8) {
            out += static_cast<char>(bits >> (count - 8));
        }
    }
    if (count > 0) {
        out += static_cast<char>(bits << (8 - count) | 0xFFu >> count);
    }
}

bool HuffmanDecode(std::string_view coded, std::string& out) {
    std::uint32_t code = 0;
    unsigned length = 0;
    for (const char byte : coded) {
        for (int bit = 7; bit >= 0; --bit) {
            code = code << 1 | (static_cast<unsigned char>(byte) >> bit & 1u);
            const CanonicalCode::Range& range = kCode.ranges[++length];
            if (code - range.firstCode >= range.count) {
                continue;
            }
            const std::uint16_t symbol = kCode.symbols[range.firstSymbol + code - range.firstCode];
            if (symbol == kEndOfString) {
                return false;
            }
            out += static_cast<char>(symbol);
            code = length = 0;
        }
    }
    return length < 8 && code == (1u << length) - 1;
}
