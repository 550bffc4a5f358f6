// Cuts a stream of bytes into lines, and long lines into pieces, which are the same however the
// bytes arrive. It takes nothing from its input behind the piece that it gives, so that the caller
// may read on by other rules, and copies only a line that two blocks share.
#pragma once

#include <string>
#include <string_view>

class LineCutter {
public:
    enum class LineEnd { CrLf, AlsoLoneLf };
    // Valid until the next call, and as long as the input.
    struct Piece {
        std::string_view text;
        std::string_view bytes;  // the text with its line end
        bool EndsLine() const { return bytes.size() > text.size(); }
    };

    explicit LineCutter(std::size_t longestText, LineEnd lineEnd = LineEnd::CrLf)
        : longestText_(longestText), lineEnd_(lineEnd) {}

    // False when the input is used up before a piece is complete.
    bool Next(std::string_view& input, Piece& piece);
    // At the end of the stream: what is held, which no line end has followed.
    Piece TakeRest();

private:
    bool Cut(std::string_view window, std::size_t searchStart, Piece& piece) const;

    std::size_t longestText_;
    LineEnd lineEnd_;
    std::string held_;
    std::size_t given_ = 0;  // of the held bytes, by the last call
};
