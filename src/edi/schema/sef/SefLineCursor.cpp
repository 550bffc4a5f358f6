/*
 * Splits one line into tokens and turns unexpected ones into errors that name the line and column.
 * Reading shares one position, which moves forward except where PeekToken puts it back. It never
 * passes the end of the line, so each substr here starts in range, and a caller sees the end as an
 * empty token.
 */
#include "edi/schema/sef/SefLineCursor.h"

#include <algorithm>
#include <string>

#include "edi/schema/SchemaLoad.h"
#include "runtime/text/TextHelpers.h"

namespace {

bool IsTokenDelimiter(char c) {
    return !IsAsciiLetter(c) && !IsAsciiDigit(c);
}

}  // namespace

bool IsSingleDelimiter(std::string_view token) {
    return token.size() == 1 && IsTokenDelimiter(token[0]);
}

bool IsWordToken(std::string_view token) {
    return !token.empty() && !IsSingleDelimiter(token);
}

int ToInt(std::string_view text) {
    return StrToInt(std::string(text).c_str());
}

std::string_view SefLineCursor::ReadToken() {
    while (!AtEnd() && IsBlankChar(line_[position_])) {
        ++position_;
    }
    const std::size_t start = position_;
    while (!AtEnd() && !IsTokenDelimiter(line_[position_])) {
        ++position_;
    }
    // A delimiter is a token of its own: AA~B gives AA, ~ and B. Without this step it would read
    // as empty, which callers take for the end of the line.
    if (position_ == start && !AtEnd()) {
        ++position_;
    }
    return line_.substr(start, position_ - start);
}

std::string_view SefLineCursor::PeekToken() {
    const std::size_t position = position_;
    const std::string_view token = ReadToken();
    position_ = position;
    return token;
}

bool SefLineCursor::TakeToken(std::string_view wanted) {
    if (PeekToken() != wanted) {
        return false;
    }
    (void)ReadToken();
    return true;
}

int SefLineCursor::ReadInt() {
    // A sign is a delimiter, so before -5 the result is 0 and the dash stays unread.
    return IsWordToken(PeekToken()) ? ToInt(ReadToken()) : 0;
}

std::string_view SefLineCursor::ReadUntil(char delimiter) {
    const std::size_t start = position_;
    const std::size_t end = std::min(line_.find(delimiter, start), line_.size());
    position_ = std::min(end + 1, line_.size());
    return line_.substr(start, end - start);
}

std::string_view SefLineCursor::ReadDigits(std::size_t skipCount) {
    const std::size_t start = std::min(position_ + skipCount, line_.size());
    position_ = start;
    while (!AtEnd() && IsAsciiDigit(line_[position_])) {
        ++position_;
    }
    return line_.substr(start, position_ - start);
}

int SefLineCursor::ReadRequired(std::string_view what, std::string_view& token) {
    token = ReadToken();
    return Require(token, what);
}

// Ignores case, unlike TakeToken, and uses up the token even when it does not match.
int SefLineCursor::ReadExpected(std::string_view expected) {
    return Expect(ReadToken(), expected);
}

int SefLineCursor::ReadMarkedId(char& mark, std::string_view& id) {
    (void)TakeToken("[");
    id = ReadToken();
    // An empty id is no delimiter, so the end of the line passes here without an error; behind a
    // mark it is refused. Without a mark, `mark` keeps the caller's value.
    if (!IsSingleDelimiter(id)) {
        return 0;
    }
    mark = id[0];
    return ReadRequired("ID", id);
}

int SefLineCursor::Require(std::string_view token, std::string_view what) {
    return token.empty()
               ? ReportError("Premature end of line/file while parsing " + std::string(what))
               : 0;
}

int SefLineCursor::Expect(std::string_view token, std::string_view expected) {
    RETURN_IF_ERROR(Require(token, expected));
    if (EqualsNoCase(token, expected)) {
        return 0;
    }
    std::string text = "Expected '";
    text.append(expected).append("' but found '").append(token).append("'.");
    return ReportError(text);
}

int SefLineCursor::ReportError(std::string_view text) {
    std::string message(text);
    // The column is the number of characters read so far, so it lies behind a token that was read
    // and then refused.
    message +=
        " Line " + std::to_string(lineNumber_) + ", Column " + std::to_string(position_) + ".";
    return ReportToOwner(kSchemaError, message);
}
