#include "edi/engine/segments/EdiEscapes.h"

#include <cstring>

namespace {

constexpr std::string_view kDelimiterLetters = "FSTRE";
constexpr std::string_view kFormattingLetters = ".HNXCMZ";

char DelimiterOf(char letter, const EdiDelimiters& delimiters) {
    switch (letter) {
        case 'F':
            return delimiters.elementSeparator;
        case 'S':
            return delimiters.componentSeparator;
        case 'T':
            return delimiters.subComponentSeparator;
        case 'R':
            return delimiters.repetitionSeparator;
        default:
            return delimiters.releaseCharacter;
    }
}

bool Contains(std::string_view letters, char byte) {
    return letters.find(byte) != std::string_view::npos;
}

}  // namespace

bool EscapeTracker::Takes(char byte, const EdiDelimiters& delimiters) {
    const State before = state_;
    state_ = State::None;
    switch (before) {
        case State::Begun:
            if (delimiters.escapeStyle == EscapeStyle::Hl7) {
                if (delimiters.IsSegmentTerminator(byte)) {
                    return false;  // a value that ends with a path, as in C:\DATA\ .
                }
                if (Contains(kDelimiterLetters, byte)) {
                    state_ = State::Letter;
                } else if (Contains(kFormattingLetters, byte)) {
                    state_ = State::Sequence;
                }
            }
            return true;
        case State::Letter:
            return byte == delimiters.releaseCharacter;
        case State::Sequence:
            if (byte == delimiters.releaseCharacter) {
                return true;
            }
            if (delimiters.EndsSubComponent(byte)) {
                return false;  // never closed: the escape ended with its first byte
            }
            state_ = State::Sequence;
            return true;
        default:
            return false;
    }
}

std::size_t Hl7FormattingLength(std::string_view text, const EdiDelimiters& delimiters) {
    if (text.size() < 3 || !Contains(kFormattingLetters, text[1])) {
        return 0;
    }
    for (std::size_t i = 2; i < text.size(); ++i) {
        if (text[i] == delimiters.releaseCharacter) {
            return i + 1;
        }
        if (delimiters.EndsSubComponent(text[i])) {
            return 0;
        }
    }
    return 0;
}

std::size_t UnescapeInPlace(char* text, std::size_t length, const EdiDelimiters& delimiters) {
    const bool hl7 = delimiters.escapeStyle == EscapeStyle::Hl7;
    const char release = delimiters.releaseCharacter;
    const void* const first = length == 0 ? nullptr : std::memchr(text, release, length);
    if (first == nullptr) {
        return length;
    }
    std::size_t out = static_cast<std::size_t>(static_cast<const char*>(first) - text);
    for (std::size_t i = out; i < length; ++i) {
        if (text[i] != release) {
            text[out++] = text[i];
            continue;
        }
        const std::string_view rest(text + i, length - i);
        if (hl7 && rest.size() >= 3 && rest[2] == release && Contains(kDelimiterLetters, rest[1])) {
            text[out++] = DelimiterOf(rest[1], delimiters);
            i += 2;
        } else if (const std::size_t kept = hl7 ? Hl7FormattingLength(rest, delimiters) : 0) {
            if (rest.substr(1, kept - 2) == "X0D") {
                text[out++] = '\r';
            } else {
                std::memmove(text + out, text + i, kept);
                out += kept;
            }
            i += kept - 1;
        } else if (rest.size() > 1) {
            text[out++] = text[++i];
        } else if (hl7) {
            text[out++] = release;
        }
    }
    return out;
}
