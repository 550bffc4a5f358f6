#include "ftp/FtpReplyReader.h"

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
