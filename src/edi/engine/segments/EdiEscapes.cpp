/*
 * Turns escaped text into plain bytes, either by the rule that the byte behind a release character
 * is literal, or by the HL7 rule of sequences between two escape characters. EscapeTracker serves
 * callers that go byte by byte, while UnescapeInPlace rewrites one whole value.
 * KeepsReleaseCharacters reads the text before that and shares the measure of an HL7 sequence with
 * it, so both agree on where a sequence ends.
 */
#include "edi/engine/segments/EdiEscapes.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::string_view kDelimiterLetters = "FSTRE";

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

// The length of the sequence that an escape character at the start of the text begins; 0 for none.
std::size_t Hl7SequenceLength(std::string_view text, const EdiDelimiters& delimiters) {
    for (std::size_t i = 1; i < text.size(); ++i) {
        if (text[i] == delimiters.releaseCharacter) {
            return i == 1 ? 0 : i + 1;
        }
        if (delimiters.EndsSubComponent(text[i])) {
            break;
        }
    }
    return 0;
}

// The byte that a sequence stands for, given what is between its escape characters; 0 for none.
char Hl7SequenceByte(std::string_view name, const EdiDelimiters& delimiters) {
    if (name.size() == 1 && Contains(kDelimiterLetters, name[0])) {
        return DelimiterOf(name[0], delimiters);
    }
    // A 0 makes UnescapeHl7 keep the sequence as text, which also happens when the delimiter it
    // names is itself 0.
    return name == "X0D" ? '\r' : name == "X0A" ? '\n' : '\0';
}

// Resolves the escape that the text begins with, and answers how many bytes that took.
std::size_t UnescapeHl7(std::string_view text, const EdiDelimiters& delimiters, char*& out) {
    const std::size_t length = Hl7SequenceLength(text, delimiters);
    if (length == 0) {
        const bool releases = text.size() > 1 && (text[1] == delimiters.releaseCharacter ||
                                                  delimiters.EndsSubComponent(text[1]));
        *out++ = text[releases ? 1 : 0];
        return releases ? 2 : 1;
    }
    if (const char byte = Hl7SequenceByte(text.substr(1, length - 2), delimiters)) {
        *out++ = byte;
    } else {
        std::memmove(out, text.data(), length);
        out += length;
    }
    return length;
}

}  // namespace

bool EscapeTracker::Takes(char byte, const EdiDelimiters& delimiters) {
    // An escape ends with this byte unless the last lines below carry it on as a sequence.
    const State before = std::exchange(state_, State::None);
    if (delimiters.escapeStyle != EscapeStyle::Hl7 || byte == delimiters.releaseCharacter) {
        return true;
    }
    if (delimiters.EndsSubComponent(byte)) {
        // A sequence that was never closed hides nothing, nor does the end of a path as C:\ .
        return before == State::Begun && !delimiters.IsSegmentTerminator(byte);
    }
    state_ = State::Sequence;
    return true;
}

std::size_t UnescapeInPlace(char* text, std::size_t length, const EdiDelimiters& delimiters) {
    const bool hl7 = delimiters.escapeStyle == EscapeStyle::Hl7;
    const char release = delimiters.releaseCharacter;
    const void* const first = length == 0 ? nullptr : std::memchr(text, release, length);
    if (first == nullptr) {
        return length;
    }
    // The bytes before the first release character are already in place. From there out never
    // passes the read position, because no escape grows: with ? as release character, A?+B becomes
    // A+B and gives 3.
    std::size_t at = static_cast<std::size_t>(static_cast<const char*>(first) - text);
    char* out = text + at;
    while (at < length) {
        if (text[at] != release) {
            *out++ = text[at++];
        } else if (hl7) {
            at += UnescapeHl7({text + at, length - at}, delimiters, out);
        } else if (++at < length) {
            *out++ = text[at++];
        }
    }
    return static_cast<std::size_t>(out - text);
}

bool KeepsReleaseCharacters(std::string_view text, const EdiDelimiters& delimiters) {
    if (delimiters.escapeStyle != EscapeStyle::Hl7) {
        return false;
    }
    const char release = delimiters.releaseCharacter;
    for (std::size_t at = text.find(release); at < text.size(); at = text.find(release, at)) {
        const std::size_t length = Hl7SequenceLength(text.substr(at), delimiters);
        const std::string_view next = text.substr(at + 1, 1);
        // These two escapes resolve to a release character, which could not be told from a literal
        // one afterwards.
        if (next.starts_with(release) || (length == 3 && next == "E")) {
            return false;
        }
        at += std::max<std::size_t>(length, 1);
    }
    return true;
}
