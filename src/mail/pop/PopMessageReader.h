// Takes a message out of the bytes that follow the "+OK" of RETR or TOP, in any cutting.
//
// Only CR LF ends a line, and only at the start of such a line does a full stop mean anything: the
// sender of the mail chooses all other bytes.
#pragma once

#include "mail/LineCutter.h"

class PopMessageReader {
public:
    enum class Kind { HeaderLine, EndOfHeaders, BodyPiece, End };
    // Valid until the next call, and as long as the input.
    struct Item {
        Kind kind = Kind::End;
        LineCutter::Piece line;  // without a doubled full stop; a header line is whole
    };

    explicit PopMessageReader(std::size_t longestPiece) : cutter_(longestPiece) {}

    // False when it needs more input. Behind the End it has taken nothing.
    bool Next(std::string_view& input, Item& item);
    // From now on the lines of the body come whole too.
    void JoinBodyLines() { joinsBodyLines_ = true; }

private:
    bool Join(LineCutter::Piece& piece, bool startsLine);

    LineCutter cutter_;
    std::string joined_;
    bool joinsBodyLines_ = false;
    bool inHeaders_ = true;
    bool atLineStart_ = true;
    bool ended_ = false;
};
