/*
 * Converts between UTF-8 and UTF-16 and measures how much of a text is well formed. A reader
 * decodes one character from the start of a view and says how many bytes or units it took; the
 * callers advance by that length and ask again. Malformed input does not stop a conversion but
 * becomes U+FFFD, while the two length functions stop where the reader reports an invalid
 * character. Runs of ASCII in UTF-8 bypass the reader.
 */
#include "platform/text/utf8.h"

#include <cstdint>
#include <cstring>

#include "platform/text/text.h"

namespace platform {

namespace {

// The length is at least 1 even for a malformed character, so the loops advance. Test `valid`, not
// the value: a correctly encoded U+FFFD is valid.
struct Character {
    char32_t value;
    std::size_t length;  // bytes or units that it takes in the text
    bool valid;
};

// The length of the run of ASCII that starts at `at`. Business texts are mostly that.
std::size_t AsciiRun(std::string_view text, std::size_t at) {
    constexpr std::uint64_t kTopBits = 0x8080808080808080;
    const std::size_t start = at;
    for (std::uint64_t block; text.size() - at >= sizeof(block); at += sizeof(block)) {
        // Copied, since the address need not be aligned for a 64-bit read.
        std::memcpy(&block, text.data() + at, sizeof(block));
        if ((block & kTopBits) != 0) {
            break;
        }
    }
    // Counts the last few bytes, and the ASCII in front of the byte that stopped the block loop.
    while (at < text.size() && static_cast<unsigned char>(text[at]) < 0x80) {
        ++at;
    }
    return at - start;
}

// The character at the start of `text`, which begins with a byte above 0x7F. A malformed one ends
// before the first byte that cannot belong to it, so that this byte is read again.
Character ReadMultiByte(std::string_view text) {
    const auto byteAt = [&](std::size_t at) { return static_cast<unsigned char>(text[at]); };
    const unsigned lead = byteAt(0);
    // 0x80 to 0xBF only continue a character, 0xC0 and 0xC1 could only start overlong forms, and
    // leads above 0xF4 pass U+10FFFF.
    if (lead < 0xC2 || lead > 0xF4) {
        return {kReplacement, 1, false};
    }
    const std::size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    // The second byte alone tells overlong forms, surrogates and values above U+10FFFF.
    unsigned lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    // Keeps the payload bits of the lead. For E2 82 AC the mask is 0x0F, and the value goes 0x2,
    // 0x82, 0x20AC.
    char32_t value = lead & (0x7F >> length);
    for (std::size_t at = 1; at < length; ++at) {
        // The size test comes first, as the others read the byte. E2 82 41 gives one replacement
        // of length 2, and 41 is then read as "A".
        if (at == text.size() || byteAt(at) < lowest || byteAt(at) > highest) {
            return {kReplacement, at, false};
        }
        value = value << 6 | (byteAt(at) & 0x3F);
        lowest = 0x80;
        highest = 0xBF;
    }
    return {value, length, true};
}

// The text must not be empty. A lone surrogate takes one unit, so whatever follows it is read on
// its own.
Character ReadUnits(std::u16string_view text) {
    const char16_t first = text[0];
    if (IsHighSurrogate(first) && text.size() > 1 && IsLowSurrogate(text[1])) {
        return {JoinSurrogates(first, text[1]), 2, true};
    }
    if (IsHighSurrogate(first) || IsLowSurrogate(first)) {
        return {kReplacement, 1, false};
    }
    return {first, 1, true};
}

}  // namespace

void Utf8ToUtf16(std::string_view in, Utf16Output& out) {
    for (std::size_t at = 0; at < in.size();) {
        if (const std::size_t run = AsciiRun(in, at); run > 0) {
            out.PutRun(in.data() + at, run);
            at += run;
            continue;
        }
        const Character character = ReadMultiByte(in.substr(at));
        at += character.length;
        if (character.value < 0x10000) {
            out.Put(static_cast<char16_t>(character.value));
        } else {
            // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 offset: U+1F600 gives 0xD83D
            // and 0xDE00.
            out.Put(static_cast<char16_t>(0xD7C0 + (character.value >> 10)));
            out.Put(static_cast<char16_t>(0xDC00 + (character.value & 0x3FF)));
        }
    }
}

void Utf16ToUtf8(std::u16string_view in, ByteOutput& out) {
    for (std::size_t at = 0; at < in.size();) {
        if (in[at] < 0x80) {
            out.Put(static_cast<char>(in[at++]));
            continue;
        }
        const Character character = ReadUnits(in.substr(at));
        at += character.length;
        const char32_t value = character.value;
        const auto putTrail = [&](int shift) {
            out.Put(static_cast<char>(0x80 | (value >> shift & 0x3F)));
        };
        if (value < 0x800) {
            out.Put(static_cast<char>(0xC0 | value >> 6));
        } else if (value < 0x10000) {
            out.Put(static_cast<char>(0xE0 | value >> 12));
            putTrail(6);
        } else {
            out.Put(static_cast<char>(0xF0 | value >> 18));
            putTrail(12);
            putTrail(6);
        }
        putTrail(0);
    }
}

std::size_t ValidUtf8Length(std::string_view text) {
    std::size_t at = 0;
    // Skipping ASCII before the test leaves ReadMultiByte a view that is not empty and starts
    // above 0x7F, as it requires.
    while ((at += AsciiRun(text, at)) < text.size()) {
        const Character character = ReadMultiByte(text.substr(at));
        if (!character.valid) {
            break;
        }
        at += character.length;
    }
    return at;
}

std::size_t ValidUtf16Length(std::u16string_view text) {
    std::size_t at = 0;
    while (at < text.size()) {
        const Character character = ReadUnits(text.substr(at));
        if (!character.valid) {
            break;
        }
        at += character.length;
    }
    return at;
}

}  // namespace platform
