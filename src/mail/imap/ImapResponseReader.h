// Cuts the bytes of an IMAP server into responses, in any cutting and without a socket.
//
// A response is a line, and after each literal that a line announces, a further line. Literals are
// read by their count, so nothing inside one can pass for the server's words. Nor can anything
// behind a lone LF, which a careless server may leave in a quoted subject.
#pragma once

#include "mail/LineCutter.h"
#include "mail/imap/ImapValue.h"

class ImapResponseReader {
public:
    static constexpr std::size_t kLargestResponse = 64 << 20;
    static constexpr int kDeepestNesting = 256;
    static constexpr std::size_t kLongestLiteralPiece = 64 << 10;

    enum class Step {
        NeedsInput,
        LiteralStart,  // Line() announces a literal
        LiteralPiece,  // a line of it, or a part of a long one
        LiteralEnd,
        Response,  // Line() has completed it
        TooLarge,  // the reader is of no further use
    };

    Step Next(std::string_view& input);
    // After LiteralStart: this literal may have any size, and is empty in Response().
    void PassLiteralThrough();

    // All are valid until the next step.
    std::string_view Line() const { return line_; }
    // At LiteralStart: the line up to the length.
    std::string_view LineBeforeLiteral() const { return line_.substr(0, line_.rfind('{')); }
    const LineCutter::Piece& Piece() const { return piece_; }
    // So far, with its literals, and without its last line end.
    std::string_view Response() const { return response_; }
    std::int64_t LiteralLength() const { return literalLength_; }
    std::int64_t LiteralBytesGiven() const { return literalGiven_; }

    static bool IsNestedTooDeeply(std::string_view response);

private:
    Step ReadLine(std::string_view& input);
    Step ReadLiteral(std::string_view& input);
    bool CarriesData() const;

    LineCutter lines_{kLargestResponse};
    LineCutter literalLines_{kLongestLiteralPiece, LineCutter::LineEnd::AlsoLoneLf};
    std::string response_;
    std::string_view line_;
    LineCutter::Piece piece_;
    bool startsResponse_ = true;
    bool carriesData_ = false;
    bool inLiteral_ = false;
    bool gathersLiteral_ = true;
    std::int64_t literalLength_ = 0;
    std::int64_t literalTaken_ = 0;  // from the input
    std::int64_t literalGiven_ = 0;
};
