#include "net/CommandLine.h"

#include <algorithm>
#include <new>

#include "runtime/text/TextHelpers.h"

CommandLine::CommandLine(std::string_view command, std::string_view argument,
                         std::size_t secretStart) {
    if (bytes_.AppendAll({command, argument.empty() ? "" : " ", argument, "\r\n"}) != 0) {
        throw std::bad_alloc();  // as ByteString does: an empty line would pass for the command
    }
    const std::string_view line = Bytes().substr(0, Bytes().size() - 2);
    masked_ = line.substr(0, secretStart);
    masked_.resize(line.size(), '*');
    masked_ += "\r\n";
}

std::size_t CommandLine::FindSecret(std::string_view text,
                                    std::span<const std::string_view> logins) {
    for (std::size_t at = text.find_first_not_of(" \t\r\n"); at != text.npos;
         at = text.find_first_not_of(" \t\r\n", text.find('\n', at))) {
        const std::string_view word = text.substr(at, text.find_first_of(" \t\r\n", at) - at);
        const auto isWord = [word](std::string_view name) { return EqualsNoCase(word, name); };
        if (std::ranges::any_of(logins, isWord)) {
            return at + word.size() + 1;
        }
    }
    return kNoSecret;
}
