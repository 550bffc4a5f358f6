// Small tools for the lines of HTTP heads.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

// Takes a line off the text, which ends with LF or CR LF.
std::string_view TakeLine(std::string_view& text);
// The digits at the start of the text, at most INT_MAX; 0 without any.
int LeadingNumber(std::string_view text);
// Whether the list, with commas between its words, has this one, in any case.
bool HasToken(std::string_view list, std::string_view word);

constexpr bool IsBlankOrControl(char c) {
    return static_cast<unsigned char>(c) <= ' ' || c == 0x7F;
}
constexpr bool HasBlankOrControl(std::string_view text) {
    return std::ranges::any_of(text, IsBlankOrControl);
}

struct HeaderLine {
    std::string_view name;  // empty in a line that continues the one before it
    std::string_view value;
};
// Cuts at the first colon outside double quotes, and drops the blanks around it.
HeaderLine SplitHttpHeader(std::string_view line);

// No CR, LF or NUL.
bool IsSafeHeaderValue(std::string_view value);
// No NUL, no empty line, and no CR but before an LF.
bool IsSafeHeaderBlock(std::string_view lines);
// Makes a text that has a line end with exactly one CR LF.
void NormalizeHeaderBlockEnd(std::string& lines);
bool HasHeader(std::string_view lines, std::string_view name);
// The lines without the headers of that name, and those headers alone.
std::string WithoutHeader(std::string_view lines, std::string_view name);
std::string OnlyHeader(std::string_view lines, std::string_view name);

// Whether the value is an authorization or a cookie: whoever has those of a session has its rights.
bool IsSecretHeader(std::string_view name);

// For logs: one "x" for each character behind the scheme word.
std::string MaskAuthorization(std::string_view value);
// The same for any header: both authorization headers, cookies, and the passwords of URLs.
std::string MaskHeaderValue(std::string_view name, std::string_view value);
// The same for header lines, which may follow a request line.
std::string MaskHeaderLines(std::string_view lines);
// What is not printable becomes "0x" and its number.
std::string PrintableCopy(std::string_view bytes);
