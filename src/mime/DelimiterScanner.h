// The one reader of the delimiter lines of a multipart body (RFC 2046).
//
// It is fed blocks of any size and gives the same content for every cutting. A delimiter is a line
// that starts with "--" and the boundary and goes on with its end, "-", a blank or a TAB. The line
// end before it belongs to it; when the first delimiter line ends with a bare LF, only the LF does.
// So the content between two delimiters is exactly what a signature covers.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

class DelimiterScanner {
public:
    enum class Found {
        Nothing,    // the input is used up
        Content,    // of the preamble, or of a part with its headers
        Delimiter,  // with all of its line
        Closing,    // everything behind it is passed over
    };

    // The boundary is one of FindBoundary: it holds no CR or LF.
    explicit DelimiterScanner(std::string_view boundary);

    // Takes the next thing from the front of the input; `last` says that no input follows it.
    // `content` is never empty with Found::Content, and lies in the input or in the scanner.
    Found Next(std::string_view& input, bool last, std::string_view& content);

private:
    enum class State { InContent, Matching, BehindDash, InDelimiterLine, Closed };

    std::size_t FindLineEndOfCandidate(std::string_view input) const;
    std::string_view TakeContent(std::string_view& input);
    std::string_view Match(std::string_view& input, bool last);
    bool SkipDelimiterLine(std::string_view& input);
    void StartMatching(std::size_t at);

    std::string pattern_;  // CR LF, "--" and the boundary
    State state_ = State::Matching;
    // What is held back is always a piece of the pattern, so nothing is copied.
    std::size_t heldFrom_ = 0;
    std::size_t heldTo_ = 0;
    bool followsCr_ = false;
    bool sawDelimiter_ = false;
    bool takesCr_ = true;
};
