/*
 * Turns bytes into hex digits or percent escapes and back. The encoders pass a whole block to
 * EncodeHex or EncodePercent and mark it as read; the decoders keep in members what a block
 * boundary cuts, a first digit or a started escape, so that input may be split anywhere. Digits
 * are written and read through tables filled at compile time. No writer checks the room behind its
 * output pointer, so the bounds from MostOutput have to cover the worst case.
 */
#include "runtime/codec/Escapes.h"

#include <algorithm>
#include <cstring>

#include "runtime/codec/Codecs.h"
#include "runtime/text/TextHelpers.h"

namespace {

using HexPairs = std::array<std::array<char, 2>, 256>;

// Entry 0x4F holds '4' and 'F', so that a byte costs one look-up and one copy of two characters.
constexpr HexPairs MakeHexPairs(std::string_view digits) {
    HexPairs pairs{};
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        pairs[i] = {digits[i / 16], digits[i % 16]};
    }
    return pairs;
}
constexpr HexPairs kLowerPairs = MakeHexPairs("0123456789abcdef");
constexpr HexPairs kUpperPairs = MakeHexPairs("0123456789ABCDEF");

constexpr std::array<std::int8_t, 256> MakeHexValues() {
    std::array<std::int8_t, 256> values{};
    for (std::size_t i = 0; i < values.size(); ++i) {
        values[i] = static_cast<std::int8_t>(HexDigitValue(static_cast<char>(i)));
    }
    return values;
}

// Lanes of one register; the compiler has them for every processor.
using Bytes16 = std::uint8_t __attribute__((vector_size(16)));
using Pairs8 = std::uint16_t __attribute__((vector_size(16)));
using Words2 = std::uint64_t __attribute__((vector_size(16)));
using Bytes8 = std::uint8_t __attribute__((vector_size(8)));

class HexEncoder : public BlockCodec {
public:
    int Convert(Block& block) override {
        block.out = EncodeHex({block.in, block.end}, true, block.out);
        block.in = block.end;
        return 0;
    }
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize * 2; }
};

// Skips whatever is no digit. An odd number of digits is a text that was cut.
class HexDecoder : public BlockCodec {
public:
    int Convert(Block& block) override {
        while (block.in < block.end) {
            // Runs start only between pairs. With a first digit pending, the lanes would join the
            // wrong neighbours.
            if (high_ < 0) {
                // Comes back when fewer than sixteen characters are left or one of the next
                // sixteen is no digit. The table then takes single characters until a pair is
                // complete, and the next run is tried.
                DecodeRuns(block);
                if (block.in == block.end) {
                    break;
                }
            }
            const int value = kHexValues[static_cast<unsigned char>(*block.in++)];
            if (value < 0) {
                continue;
            }
            if (high_ < 0) {
                high_ = value;
                continue;
            }
            *block.out++ = static_cast<char>(high_ * 16 + value);
            high_ = -1;
        }
        // A pending digit waits for the next block and is an error only when none follows.
        return block.last && high_ >= 0 ? kCodecReadFailed : 0;
    }
    // The extra byte is for a digit held from the block before: one more character then completes
    // a byte, though 1 / 2 is 0.
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize / 2 + 1; }

private:
    // Sixteen digits at a time, up to the first other character.
    static void DecodeRuns(Block& block) {
        for (; block.end - block.in >= 16; block.in += 16, block.out += 8) {
            Bytes16 characters;
            std::memcpy(&characters, block.in, 16);
            // The lanes are unsigned and wrap, so one comparison checks both bounds: '/' lies just
            // below '0' and becomes 255, which is not below 10.
            const Bytes16 number = characters - '0';
            // Setting bit 0x20 makes upper-case letters lower-case, so 'A' and 'a' both give 0.
            const Bytes16 letter = (characters | 0x20) - 'a';
            // A comparison fills a lane with ones where it holds and with zeros elsewhere, which
            // makes it a mask.
            const auto isNumber = reinterpret_cast<Bytes16>(number < 10);
            const auto isLetter = reinterpret_cast<Bytes16>(letter < 6);
            const auto isDigit = reinterpret_cast<Words2>(isNumber | isLetter);
            // One foreign character among the sixteen ends the run before anything is written or
            // `in` moves, so Convert sees the same characters again.
            if ((isDigit[0] & isDigit[1]) != ~std::uint64_t{0}) {
                return;
            }
            const Bytes16 values = (number & isNumber) | ((letter + 10) & isLetter);
            // The first digit of a pair is the low byte of its lane.
            const auto pairs = reinterpret_cast<Pairs8>(values);
            // "4F" is the lane 0x0F04. Shifted left by 4 it gives 0xF040, shifted right by 8 it
            // gives 0x000F; together 0xF04F, of which the conversion keeps the low byte 0x4F. This
            // needs a little-endian processor.
            const auto bytes = __builtin_convertvector(pairs << 4 | pairs >> 8, Bytes8);
            std::memcpy(block.out, &bytes, 8);
        }
    }

    int high_ = -1;  // the first digit of a pair
};

class UrlEncoder : public BlockCodec {
public:
    explicit UrlEncoder(std::string_view extraUnreserved) {
        for (std::size_t i = 0; i < unreserved_.size(); ++i) {
            const char c = static_cast<char>(i);
            unreserved_[i] = IsAsciiLetter(c) || IsAsciiDigit(c) ||
                             std::string_view("-._~").find(c) != std::string_view::npos;
        }
        for (const char c : extraUnreserved) {
            const auto byte = static_cast<unsigned char>(c);
            // Extra characters count only from 33 to 127, so that spaces, control characters and
            // bytes from 0x80 stay escaped whatever the caller passes. The default set cannot be
            // reduced.
            unreserved_[byte] = unreserved_[byte] || (byte > 32 && byte < 128);
        }
    }
    int Convert(Block& block) override {
        block.out = EncodePercent({block.in, block.end}, unreserved_, block.out);
        block.in = block.end;
        return 0;
    }
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize * 3; }

private:
    ByteSet unreserved_{};
};

// Joins lines, also inside an escape. A "%" without two digits is dropped, and what follows stays.
class UrlDecoder : public BlockCodec {
public:
    int Convert(Block& block) override {
        while (block.in < block.end) {
            const char c = *block.in;
            if (c == '\r' && block.end - block.in == 1 && !block.last) {
                // The "\r" stays unread, so that it is seen again together with the character
                // behind it.
                break;  // the line end may go on in the next block
            }
            ++block.in;
            // Of "\r\n" this skips the "\r", and the next round skips the "\n". A "\r" without
            // "\n" is an ordinary character.
            if (c == '\n' || (c == '\r' && block.in < block.end && *block.in == '\n')) {
                continue;
            }
            // While an escape is open, a "%" is just its next character: "%%41" gives "%41".
            if (length_ > 0) {
                Collect(c, block.out);
            } else if (c == '%') {
                escape_[length_++] = c;
            } else {
                *block.out++ = Plain(c);
            }
        }
        // The text ended inside an escape: "%4" gives "4", and a lone "%" gives nothing.
        if (block.last && length_ == 2) {
            *block.out++ = Plain(escape_[1]);
        }
        return 0;
    }
    // An escape held from the block before can add to the output: with "%4" held, the single
    // character "z" writes "4z".
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize + 2; }

private:
    static char Plain(char c) { return c == '+' ? ' ' : c; }

    void Collect(char c, char*& out) {
        escape_[length_++] = c;
        if (length_ < 3) {
            return;
        }
        length_ = 0;
        // The two characters of a bad escape are treated like plain text, so "%zz" gives "zz" and
        // "%+1" gives " 1".
        if (const int byte = HexPairToByte(escape_[1], escape_[2]); byte >= 0) {
            *out++ = static_cast<char>(byte);
            return;
        }
        *out++ = Plain(escape_[1]);
        *out++ = Plain(escape_[2]);
    }

    char escape_[3] = {};
    int length_ = 0;
};

}  // namespace

// constinit guarantees that the table is filled before dynamic initialisation starts, so
// initialisers of other globals may use it.
constinit const std::array<std::int8_t, 256> kHexValues = MakeHexValues();

char* EncodeHex(std::string_view bytes, bool lowerCase, char* out) {
    const HexPairs& pairs = lowerCase ? kLowerPairs : kUpperPairs;
    for (const char byte : bytes) {
        std::memcpy(out, pairs[static_cast<unsigned char>(byte)].data(), 2);
        out += 2;
    }
    return out;
}

std::string HexText(std::string_view bytes, bool lowerCase) {
    std::string text(2 * bytes.size(), '\0');
    EncodeHex(bytes, lowerCase, text.data());
    return text;
}

// An empty text counts as hex, for zero bytes.
bool IsHexText(std::string_view text) {
    return text.size() % 2 == 0 && std::all_of(text.begin(), text.end(), IsHexDigit);
}

// The index has to be unsigned: a negative char would read in front of the set.
char* EncodePercent(std::string_view text, const ByteSet& unreserved, char* out) {
    for (const char c : text) {
        if (unreserved[static_cast<unsigned char>(c)]) {
            *out++ = c;
        } else {
            out = WriteEscape('%', c, out);
        }
    }
    return out;
}

std::unique_ptr<Codec> MakeHexEncoder() {
    return std::make_unique<HexEncoder>();
}

std::unique_ptr<Codec> MakeHexDecoder() {
    return std::make_unique<HexDecoder>();
}

std::unique_ptr<Codec> MakeUrlEncoder(std::string_view extraUnreserved) {
    return std::make_unique<UrlEncoder>(extraUnreserved);
}

std::unique_ptr<Codec> MakeUrlDecoder() {
    return std::make_unique<UrlDecoder>();
}
