// Reading what stands behind a release character.
//
// In most standards the next byte is literal. HL7 has sequences: an escape character, bytes that
// are no delimiters, and a second escape character. Those for delimiters, CR and LF are read as
// these bytes; all others (\.br\, \X41\, the \temp\ of a path) stay in the value as they are, and
// so does an escape character that begins none. Only directly before a delimiter or a second escape
// character does it make that byte literal, and the end of a segment is never escaped.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "edi/engine/segments/EdiDelimiters.h"

// Follows an escape byte by byte, to tell which bytes cannot be delimiters.
class EscapeTracker {
public:
    bool IsActive() const { return state_ != State::None; }
    void Begin() { state_ = State::Begun; }
    void Reset() { state_ = State::None; }
    // Whether the byte belongs to the active escape. If not, it has its usual meaning.
    bool Takes(char byte, const EdiDelimiters& delimiters);

private:
    enum class State : std::uint8_t { None, Begun, Sequence };
    State state_ = State::None;
};

// Resolves the escapes of one value in place and returns its new length.
std::size_t UnescapeInPlace(char* text, std::size_t length, const EdiDelimiters& delimiters);

// Whether the text is HL7, and no release character in its values can have come from an escape.
bool KeepsReleaseCharacters(std::string_view text, const EdiDelimiters& delimiters);
