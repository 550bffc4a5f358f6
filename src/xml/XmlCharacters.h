// The classes of characters that the parser and its paths tell apart.
#pragma once

#include <array>
#include <cstdint>

namespace xml {

enum CharacterClass : std::uint8_t {
    kWhitespace = 1,
    kNameStart = 2,
    kDigit = 4,
    kNameOther = 8,     // minus, dot and middle dot: in a name, but not at its start
    kTextStop = 16,     // ends a run of character data
    kSingleQuote = 32,  // these two and "&" end a run of a quoted value
    kDoubleQuote = 64,
    kAmpersand = 128,

    kNameCharacter = kNameStart | kDigit | kNameOther,
};

inline constexpr std::array<std::uint8_t, 256> kClasses = [] {
    std::array<std::uint8_t, 256> classes{};
    const auto add = [&](int first, int last, int characterClass) {
        for (int c = first; c <= last; ++c) {
            classes[static_cast<std::size_t>(c)] |= static_cast<std::uint8_t>(characterClass);
        }
    };
    for (const int c : {'\t', '\n', '\f', '\r', ' '}) {
        add(c, c, kWhitespace);
    }
    add('A', 'Z', kNameStart);
    add('a', 'z', kNameStart);
    add(':', ':', kNameStart);
    add('_', '_', kNameStart);
    add(0xC0, 0xD6, kNameStart);
    add(0xD8, 0xF6, kNameStart);
    add(0xF8, 0xFF, kNameStart);
    add('0', '9', kDigit);
    add('-', '.', kNameOther);
    add(0xB7, 0xB7, kNameOther);
    for (const int c : {'<', '>', '\n'}) {
        add(c, c, kTextStop);
    }
    add('&', '&', kTextStop | kAmpersand);
    add('\'', '\'', kSingleQuote);
    add('"', '"', kDoubleQuote);
    return classes;
}();

// Whether the character belongs to one of the classes.
constexpr bool IsAny(char c, unsigned classes) {
    return (kClasses[static_cast<unsigned char>(c)] & classes) != 0;
}

}  // namespace xml
