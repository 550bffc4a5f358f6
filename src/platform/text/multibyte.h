// Characters of several bytes, in the pages where one may be the second half of another.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace platform {

inline constexpr std::uint32_t kShiftJis = 932;

// The bytes of the first character in a text that is not empty, also of one that the page lacks.
// What only looks like a lead byte counts alone. Pages that switch by escapes count as single-byte.
std::size_t CharacterLength(std::uint32_t codePage, std::string_view text);

// The arithmetic between a Shift-JIS double-byte code and its JIS X 0208 pair.
void ShiftJisPairToJis(std::uint8_t& lead, std::uint8_t& trail);
void JisPairToShiftJis(std::uint8_t& row, std::uint8_t& cell);

// Follows a text that the system converts, and takes the characters on which it stops.
class UnknownCharacters {
public:
    explicit UnknownCharacters(std::uint32_t codePage) : codePage_(codePage) {}

    // The escapes in the converted text decide how long the next character is.
    void Pass(std::string_view converted);
    // Takes the character from the front of the text.
    void Take(std::string_view& text);
    // What that character is in Shift-JIS, which has more of them; empty outside Japanese pages.
    std::string_view InShiftJis() const { return {shiftJis_, hasShiftJis_ ? 2U : 0U}; }

private:
    std::uint32_t codePage_;
    bool inPairs_ = false;
    bool hasShiftJis_ = false;
    char shiftJis_[2] = {};
};

}  // namespace platform
