// Walks over one line of a SEF file. A token is a run of letters and digits, or one other
// character; blanks between tokens count for nothing.
//
// The line is borrowed, and all texts returned are parts of it. After its end they are empty.
#pragma once

#include <string_view>

#include "runtime/ObjectBase.h"

bool IsSingleDelimiter(std::string_view token);  // one character, neither letter nor digit
bool IsWordToken(std::string_view token);        // neither empty nor a single delimiter
// An optional sign and digits up to the first other character; 0 without them. Values wrap.
int ToInt(std::string_view text);

class SefLineCursor : public RootObject {
public:
    SefLineCursor(std::string_view line, int lineNumber, ObjectBase* owner)
        : line_(line), lineNumber_(lineNumber) {
        SetOwner(owner);
    }

    char PeekChar() const { return AtEnd() ? '\0' : line_[position_]; }
    bool AtEnd() const { return position_ >= line_.size(); }

    std::string_view ReadToken();
    // The next token, which stays in place.
    std::string_view PeekToken();
    // Reads the next token if it equals the text.
    bool TakeToken(std::string_view wanted);
    // The number in the next token; 0, with the token left in place, when that is a delimiter.
    int ReadInt();
    // The text before the delimiter, which is skipped; without one, the rest of the line.
    std::string_view ReadUntil(char delimiter);
    // Skips characters and reads the digits that follow.
    std::string_view ReadDigits(std::size_t skipCount);

    // Read the next token: any but an empty one, or exactly the expected one.
    [[nodiscard]] int ReadRequired(std::string_view what, std::string_view& token);
    [[nodiscard]] int ReadExpected(std::string_view expected);
    // What follows "[" begins with an id, which may have the mark of its usage before it: !TD5.
    [[nodiscard]] int ReadMarkedId(char& mark, std::string_view& id);
    [[nodiscard]] int Require(std::string_view token, std::string_view what);
    [[nodiscard]] int Expect(std::string_view token, std::string_view expected);
    int ReportError(std::string_view text);

private:
    std::string_view line_;
    std::size_t position_ = 0;
    int lineNumber_;
};
