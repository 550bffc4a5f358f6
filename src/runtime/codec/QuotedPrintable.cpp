#include "runtime/codec/QuotedPrintable.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "runtime/codec/Codecs.h"
#include "runtime/codec/Escapes.h"

namespace {

constexpr int kSoftBreakColumn = 75;

constexpr bool IsBlank(char c) {
    return c == ' ' || c == '\t';
}

constexpr ByteSet MakePlainBytes() {
    ByteSet plain{};
    for (std::size_t i = 33; i < 127; ++i) {
        plain[i] = i != '=';
    }
    plain[' '] = plain['\t'] = true;  // unless a line end follows
    return plain;
}
constexpr ByteSet kPlainBytes = MakePlainBytes();

bool IsPlain(char c) {
    return kPlainBytes[static_cast<unsigned char>(c)];
}

// Marks the bytes of the word that have the value. Only the first mark is sure to be right.
constexpr std::uint64_t MarkBytes(std::uint64_t word, char value) {
    constexpr std::uint64_t kOnes = 0x0101010101010101;
    const std::uint64_t difference = word ^ kOnes * static_cast<unsigned char>(value);
    return (difference - kOnes) & ~difference & kOnes << 7;
}

// The length of the line end at the position; 0 when there is none.
int LineEndLength(const char* at, const char* end) {
    if (at < end && *at == '\n') {
        return 1;
    }
    return end - at >= 2 && at[0] == '\r' && at[1] == '\n' ? 2 : 0;
}

}  // namespace

// --- Encoding ---

std::int64_t QuotedPrintableEncoder::MostOutput(std::int64_t inputSize) const {
    const std::int64_t characters = inputSize * 3;
    return characters + (characters / (kSoftBreakColumn - 2) + 2) * 3;
}

// Copies characters that need no look at what surrounds them, but for a CR behind them.
void QuotedPrintableEncoder::CopyPlain(Block& block) {
    const char* in = block.in;
    char* out = block.out;
    const auto room = std::min<std::ptrdiff_t>(kSoftBreakColumn - column_, block.end - in - 1);
    const char* stop = in + std::max<std::ptrdiff_t>(room, 0);
    while (in < stop && IsPlain(*in) && in[1] != '\r') {
        *out++ = *in++;
    }
    column_ += static_cast<int>(in - block.in);
    block.in = in;
    block.out = out;
}

int QuotedPrintableEncoder::Convert(Block& block) {
    while (block.in < block.end) {
        CopyPlain(block);
        const auto left = block.end - block.in;
        // Blanks and full lines depend on the two bytes that follow.
        if (left < 3 && !block.last) {
            return 0;
        }
        const char* in = block.in;
        if (left >= 2 && in[0] == '\r' && in[1] == '\n') {
            *block.out++ = '\r';
            *block.out++ = '\n';
            block.in += 2;
            column_ = 0;
            continue;
        }
        const bool endsLine = left == 1 || (left >= 3 && in[1] == '\r' && in[2] == '\n');
        const bool isPlain = IsPlain(*in) && !(endsLine && IsBlank(*in));
        const int width = isPlain ? 1 : 3;
        if (column_ + width > (endsLine ? longestWholeLine_ : kSoftBreakColumn)) {
            for (const char c : {'=', '\r', '\n'}) {
                *block.out++ = c;
            }
            column_ = 0;
        }
        if (isPlain) {
            *block.out++ = *in;
        } else {
            block.out = WriteEscape('=', *in, block.out);
        }
        column_ += width;
        ++block.in;
    }
    return 0;
}

// --- Decoding ---

// Up to the next escape or, where line ends matter, line feed.
void QuotedPrintableDecoder::CopyPlain(Block& block) const {
    const char special = rules_.normalLineEnds ? '\n' : '=';
    while (block.end - block.in >= 8) {
        std::uint64_t word = 0;
        std::memcpy(&word, block.in, 8);
        std::memcpy(block.out, &word, 8);
        const std::uint64_t marks = MarkBytes(word, '=') | MarkBytes(word, special);
        const int plain = marks == 0 ? 8 : std::countr_zero(marks) / 8;
        block.in += plain;
        block.out += plain;
        if (plain < 8) {
            return;
        }
    }
    while (block.in < block.end && *block.in != '=' && *block.in != special) {
        *block.out++ = *block.in++;
    }
}

// An escape whose digits were wrapped to the next line: "==", line end, two digits.
bool QuotedPrintableDecoder::DecodeSplitEscape(Block& block) const {
    const char* in = block.in;
    const int lineEnd = block.end - in >= 2 && in[1] == '=' ? LineEndLength(in + 2, block.end) : 0;
    const char* digits = in + 2 + lineEnd;
    if (!rules_.joinsLines || lineEnd == 0 || block.end - digits < 2) {
        return false;
    }
    const int byte = HexPairToByte(digits[0], digits[1]);
    if (byte < 0) {
        return false;
    }
    *block.out++ = static_cast<char>(byte);
    block.in = digits + 2;
    return true;
}

bool QuotedPrintableDecoder::DecodeEscape(Block& block) const {
    const char* in = block.in;
    const auto left = block.end - in;
    if (left >= 3) {
        if (const int byte = HexPairToByte(in[1], in[2]); byte >= 0) {
            *block.out++ = static_cast<char>(byte);
            block.in += 3;
            return true;
        }
    }
    const int lineEnd = LineEndLength(in + 1, block.end);
    if (left == 1 || (rules_.joinsLines && lineEnd > 0)) {
        block.in += 1 + lineEnd;
        return true;
    }
    if (DecodeSplitEscape(block)) {
        return true;
    }
    if (rules_.lenient) {
        *block.out++ = *block.in++;
        *block.out++ = *block.in++;
        return true;
    }
    return false;
}

int QuotedPrintableDecoder::Convert(Block& block) {
    constexpr std::ptrdiff_t kLongestEscape = 6;  // a split one
    const char* const start = block.in;
    while (true) {
        CopyPlain(block);
        const auto left = block.end - block.in;
        if (left == 0) {
            break;
        }
        if (*block.in == '\n') {
            if (block.in == start ? !followsCr_ : block.in[-1] != '\r') {
                *block.out++ = '\r';
            }
            *block.out++ = *block.in++;
            continue;
        }
        if (left < kLongestEscape && !block.last) {
            break;
        }
        if (!DecodeEscape(block)) {
            return -1;
        }
    }
    if (block.in > start) {
        followsCr_ = block.in[-1] == '\r';
    }
    return 0;
}

// --- Factories ---

std::unique_ptr<Codec> MakeQuotedPrintableEncoder() {
    return std::make_unique<QuotedPrintableEncoder>();
}

std::unique_ptr<Codec> MakeQuotedPrintableDecoder(bool lenient) {
    return std::make_unique<QuotedPrintableDecoder>(lenient ? kQuotedPrintableLenient
                                                            : kQuotedPrintableStream);
}
