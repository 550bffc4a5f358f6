/*
 * Turns the received bytes into header lines, the end of the headers, pieces of the body and the
 * end of the message. Next takes pieces from the cutter and removes the full stop at the start of
 * a line, while Join gathers header lines, and body lines if asked, until they are whole. What is
 * begun stays in the members, so a line may span several calls.
 */
#include "mail/pop/PopMessageReader.h"

#include <utility>

bool PopMessageReader::Next(std::string_view& input, Item& item) {
    LineCutter::Piece& piece = item.line;
    while (!ended_) {
        if (!cutter_.Next(input, piece)) {
            return false;
        }
        const bool startsLine = std::exchange(atLineStart_, piece.EndsLine());
        if (startsLine && piece.text.starts_with('.')) {
            ended_ = piece.bytes == ".\r\n";
            piece.text.remove_prefix(1);
            piece.bytes.remove_prefix(1);
        }
        // A message that ends within its headers gives EndOfHeaders first, as the stripped full
        // stop leaves an empty line, and End on the next call.
        if (ended_ && !inHeaders_) {
            break;
        }
        if ((inHeaders_ || joinsBodyLines_) && !Join(piece, startsLine)) {
            continue;
        }
        item.kind = !inHeaders_          ? Kind::BodyPiece
                    : piece.text.empty() ? Kind::EndOfHeaders
                                         : Kind::HeaderLine;
        inHeaders_ = item.kind == Kind::HeaderLine;
        return true;
    }
    item = {};
    return true;
}

// True when the piece has become a whole line.
bool PopMessageReader::Join(LineCutter::Piece& piece, bool startsLine) {
    if (startsLine && piece.EndsLine()) {
        return true;
    }
    // A new line empties the buffer, and a continuing piece keeps what is there.
    joined_.resize(startsLine ? 0 : joined_.size());
    joined_ += piece.bytes;
    if (!piece.EndsLine()) {
        return false;
    }
    // The text leaves out the CR LF that the bytes include. Both point into joined_, so the next
    // join overwrites them.
    piece = {std::string_view(joined_).substr(0, joined_.size() - 2), joined_};
    return true;
}
