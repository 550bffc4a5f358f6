// The texts of SMTP, without a socket.
#pragma once

#include <string>

#include "runtime/ByteString.h"
#include "runtime/Errors.h"

inline constexpr Failure kLongMailLine{
    161, "A line is longer than the 998 bytes that its transfer encoding carries."};

// One line of a reply.
struct SmtpReplyLine {
    enum class Kind { NotFinal, Done, WantsMore, Refused };

    explicit SmtpReplyLine(std::string_view line);

    Kind kind;
    bool isPreliminary;     // 1xx, without a hyphen
    std::string_view text;  // behind the code and its separator
};

// What follows "FROM:" for a From header value. A return path goes before its address, and a value
// that starts with the byte 7 stands for the rest of it, as it is.
std::string ReversePath(std::string_view from, std::string_view returnPath);

// Whether a body in wire form has a line of one full stop, which would end it early.
bool HasEndOfDataLine(std::string_view body);

// Appends the text with CR LF for every lone CR and LF.
[[nodiscard]] int AppendWithCrLf(ByteString& out, std::string_view text);
