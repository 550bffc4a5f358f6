#include "ftp/FtpReplyReader.h"

#include <algorithm>
#include <charconv>

#include "runtime/text/TextHelpers.h"

using Found = FtpReplyReader::Found;

Found FtpReplyReader::Next(std::string& line) {
    const std::size_t before = openCode_.empty() ? 0 : innerText_.size();
    std::string_view next;
    while (lines_.Next(next)) {
        if (before + next.size() > kLongestReply) {
            return Found::TooLong;
        }
        if (!next.empty()) {
            line = next;
            return Classify(line);
        }
    }
    // One byte more, for the CR of a line that just fits.
    return before + UnreadBytes() > kLongestReply + 1 ? Found::TooLong : Found::Nothing;
}

Found FtpReplyReader::Classify(std::string_view line) {
    if (openCode_.empty()) {
        innerText_.clear();
        if (line.size() > 3 && line[3] == '-') {
            openCode_ = line.substr(0, 3);
            return Found::InnerLine;
        }
    } else if (!line.starts_with(openCode_) || (line.size() > 3 && line[3] != ' ')) {
        innerText_.append(line).append("\r\n");
        return Found::InnerLine;
    }
    openCode_.clear();
    return line.starts_with('1') ? Found::Preliminary : Found::Final;
}

bool TellsOfMissingFile(std::string_view line, bool mayLackCommand) {
    static constexpr std::string_view kDenials[] = {"denied",  "permission", "privilege",
                                                    "allowed", "busy",       "in use",
                                                    "locked",  "being used", "another process"};
    static constexpr std::string_view kAbsences[] = {"no such", "not found", "no file", "not exist",
                                                     "cannot find"};
    const auto names = [text = LowerCased(line)](std::string_view word) {
        return text.find(word) != text.npos;
    };
    const bool saysSo = std::ranges::any_of(kAbsences, names);
    if (mayLackCommand && (!saysSo || names("command"))) {
        return false;
    }
    // 450 is for files that are there but cannot be had now; some give it for any refusal.
    return (line.starts_with("550") || (line.starts_with("450") && saysSo)) &&
           std::ranges::none_of(kDenials, names);
}

std::optional<std::int64_t> AnnouncedSize(std::string_view line) {
    const std::size_t open = line.rfind('(');
    std::int64_t size = 0;
    const char* const end = line.data() + line.size();
    if (open == line.npos) {
        return std::nullopt;
    }
    const auto [rest, error] = std::from_chars(line.data() + open + 1, end, size);
    return error == std::errc() && std::string_view(rest, end).starts_with(" bytes)")
               ? std::optional(size)
               : std::nullopt;
}

bool ReadQuotedPath(std::string_view line, std::string& path) {
    path.clear();
    for (std::size_t open = line.find('"'); open != line.npos;) {
        const std::size_t close = line.find('"', open + 1);
        if (close == line.npos) {
            break;
        }
        path += line.substr(open + 1, close - open - 1);
        if (!line.substr(close + 1).starts_with('"')) {
            return true;
        }
        path += '"';
        open = close + 1;
    }
    return false;
}
