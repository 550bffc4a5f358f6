// One command of a line protocol, with the copy that traces and transcripts get.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "runtime/SecretString.h"

// The text of the failure; each protocol has its own code for it.
inline constexpr char kLineBreakInCommand[] = "Line break in a command.";

// CR, LF or NUL: with one of these, what follows would be a command of its own.
inline bool HasLineBreak(std::string_view text) {
    return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos;
}

class CommandLine {
public:
    static constexpr std::size_t kNoSecret = std::string_view::npos;

    // The command and, unless it is empty, a blank and the argument. From the position
    // `secretStart` of that line on, the copy has a "*" for each byte.
    explicit CommandLine(std::string_view command, std::string_view argument = {},
                         std::size_t secretStart = kNoSecret);
    static CommandLine WithSecretArgument(std::string_view command, std::string_view argument) {
        return CommandLine(command, argument, command.size() + 1);
    }

    // For a text that a host has written itself: behind the first word of a line that is one of
    // these commands, in any case.
    static std::size_t FindSecret(std::string_view text, std::span<const std::string_view> logins);

    // Such a line must not be sent.
    bool HasLineBreak() const { return ::HasLineBreak(Bytes().substr(0, Bytes().size() - 2)); }
    // Both end with CR LF.
    std::string_view Bytes() const { return bytes_.View(); }
    std::string_view MaskedBytes() const { return masked_; }
    // The copy without its line end.
    std::string Trace() const { return masked_.substr(0, masked_.size() - 2); }

private:
    SecretString bytes_;
    std::string masked_;
};
