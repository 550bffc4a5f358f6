// Texts on their way into a header line: folded, and never able to end the line.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ByteString.h"

constexpr bool IsBlankOrTab(char c) {
    return c == ' ' || c == '\t';
}
constexpr bool IsFoldChar(char c) {
    return IsBlankOrTab(c) || c == '\r' || c == '\n';
}
// Whether every byte is printable ASCII, TAB, CR or LF.
bool IsPlainHeaderText(std::string_view text);

// Makes a blank of every CR, LF and NUL from that position on.
void BlankLineEnds(ByteString& text, int start = 0);
// Appends the text with a blank for every CR, LF and NUL that is no part of a fold. Whatever goes
// into a header line passes here.
[[nodiscard]] int AppendHeaderText(ByteString& out, std::string_view text);
// Appends the text between double quotes, with a backslash before quotes and backslashes. The code
// page tells which bytes are the second half of a character.
[[nodiscard]] int AppendQuotedString(ByteString& out, std::string_view text, int codePage = 0);

// Appends the text with blanks for its line ends, broken before the first blank or TAB after
// `width` bytes. Width 0 adds no folds and keeps those that are there.
[[nodiscard]] int FoldHeaderText(ByteString& out, std::string_view text, int width);
// Appends the text without CR and LF; the white space of its folds stays.
[[nodiscard]] int AppendUnfolded(ByteString& out, std::string_view text);
