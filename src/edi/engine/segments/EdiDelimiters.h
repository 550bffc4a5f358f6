// The separator bytes of one syntax. A plain value: copy it freely.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

// How a delimiter inside a value is written.
enum class EscapeStyle : std::uint8_t {
    Release,  // the release character makes the next byte literal
    Hl7,      // sequences between two release characters: \F\ \S\ \T\ \R\ \E\ \X0D\ .
};

// 0 means that the standard has no such delimiter. The tests compare with the fields as they are,
// so a NUL byte matches every delimiter that is not in use: what a NUL in the input does follows
// from this, and the tokenizers rely on it.
struct EdiDelimiters {
    char segmentTerminator = 0;  // none: CR and LF end segments
    char elementSeparator = 0;
    char componentSeparator = 0;
    char subComponentSeparator = 0;
    char repetitionSeparator = 0;
    char releaseCharacter = 0;
    char tagSeparator = 0;   // ends the tag in place of the element separator (TRADACOMS "=")
    char decimalMark = '.';  // "." or ",": only a UNA tells it, and nothing is split by it
    EscapeStyle escapeStyle = EscapeStyle::Release;

    bool operator==(const EdiDelimiters& other) const {
        return std::memcmp(this, &other, sizeof other) == 0;
    }

    // What ends the tag: the tag separator, or the element separator when none is set.
    constexpr char TagEnd() const { return tagSeparator != 0 ? tagSeparator : elementSeparator; }

    constexpr bool IsSegmentTerminator(char byte) const {
        return byte == segmentTerminator ||
               (segmentTerminator == 0 && (byte == '\r' || byte == '\n'));
    }
    // The end of an element's repetition behind the tag, where the tag separator is plain text.
    constexpr bool EndsRepetition(char byte) const {
        return IsSegmentTerminator(byte) || byte == elementSeparator || byte == repetitionSeparator;
    }
    constexpr bool EndsElement(char byte) const { return EndsRepetition(byte) || byte == TagEnd(); }
    // HL7 also has lines of text where a segment would begin, with any punctuation in them.
    constexpr bool EndsTag(char byte) const {
        return escapeStyle == EscapeStyle::Hl7 ? IsSegmentTerminator(byte) || byte == TagEnd()
                                               : EndsElement(byte);
    }
    constexpr bool EndsComponent(char byte) const {
        return EndsElement(byte) || byte == componentSeparator;
    }
    constexpr bool EndsSubComponent(char byte) const {
        return EndsComponent(byte) || byte == subComponentSeparator;
    }
    // Whether a writer has to escape the byte.
    constexpr bool IsAnyDelimiter(char byte) const {
        return byte == segmentTerminator || byte == elementSeparator ||
               byte == repetitionSeparator || byte == releaseCharacter ||
               byte == componentSeparator || byte == subComponentSeparator || byte == TagEnd();
    }
    constexpr bool IsEmpty() const {
        return (segmentTerminator | elementSeparator | componentSeparator | subComponentSeparator |
                repetitionSeparator | releaseCharacter | tagSeparator) == 0;
    }
};

// A tag of HL7 has three capitals or digits. A shorter line, or one with other characters, is text.
inline constexpr std::size_t kHl7TagLength = 3;
constexpr bool MayBeginHl7Tag(std::string_view text) {
    const auto isCapital = [](char byte) { return byte >= 'A' && byte <= 'Z'; };
    return text.empty() || (isCapital(text.front()) && std::ranges::all_of(text, [&](char byte) {
                                return isCapital(byte) || (byte >= '0' && byte <= '9');
                            }));
}
constexpr bool IsHl7Tag(std::string_view text) {
    return text.size() == kHl7TagLength && MayBeginHl7Tag(text);
}
