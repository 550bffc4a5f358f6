// The replies of an FTP server (RFC 959, section 4.2), line by line, from bytes in any cutting.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "ftp/LineSplitter.h"

class FtpReplyReader {
public:
    static constexpr std::size_t kLongestReply = std::size_t{16} << 20;

    enum class Found : std::uint8_t {
        Nothing,
        InnerLine,    // of a reply that goes on
        Preliminary,  // the last line of a 1xx reply
        Final,
        TooLong,
    };

    void Add(std::string_view bytes) { lines_.Add(bytes); }
    std::size_t UnreadBytes() const { return lines_.Rest().size(); }
    // Empty lines are passed over.
    Found Next(std::string& line);
    // The lines between the first and the last one of the latest reply, each with CR LF.
    const std::string& InnerText() const { return innerText_; }

private:
    Found Classify(std::string_view line);

    LineSplitter lines_;
    std::string openCode_;  // of the reply that goes on
    std::string innerText_;
};

// The text behind the code of a reply line.
inline std::string_view ReplyText(std::string_view line) {
    return line.substr(std::min<std::size_t>(line.size(), 4));
}

// Whether a refusal means that there is no such file. Others refuse the command, or this user. Some
// servers give 550 for a command that they lack, so then only the words count.
bool TellsOfMissingFile(std::string_view line, bool mayLackCommand = false);

// The size of the file that a 1xx reply names, as in "150 Opening data connection (120 bytes)."
std::optional<std::int64_t> AnnouncedSize(std::string_view line);

// The name between quotes in a reply to PWD, where a doubled quote is one. False without a name.
bool ReadQuotedPath(std::string_view line, std::string& path);
