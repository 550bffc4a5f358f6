// Quoted-printable (RFC 2045), for codec streams, texts in memory and the stages of messages.
#pragma once

#include "runtime/codec/BlockCodec.h"

// CR LF is a line end; a lone CR or LF is escaped like other control characters.
class QuotedPrintableEncoder : public BlockCodec {
public:
    // A line holds 75 characters and "=". MIME bodies keep lines of 76 that end there anyway.
    explicit QuotedPrintableEncoder(bool keepsFullLines = false)
        : longestWholeLine_(keepsFullLines ? 76 : 75) {}

    [[nodiscard]] int Convert(Block& block) override;
    std::int64_t MostOutput(std::int64_t inputSize) const override;

private:
    void CopyPlain(Block& block);

    int longestWholeLine_;
    int column_ = 0;
};

struct QuotedPrintableRules {
    bool lenient;         // "=" before anything unexpected stays as it is, else it is an error
    bool joinsLines;      // "=" at the end of a line is a soft line break
    bool normalLineEnds;  // a lone LF becomes CR LF
};
inline constexpr QuotedPrintableRules kQuotedPrintableStream{false, true, true};
inline constexpr QuotedPrintableRules kQuotedPrintableLenient{true, true, true};
inline constexpr QuotedPrintableRules kQuotedPrintableBody{false, true, false};
inline constexpr QuotedPrintableRules kQuotedPrintableText{true, false, false};

class QuotedPrintableDecoder : public BlockCodec {
public:
    explicit QuotedPrintableDecoder(const QuotedPrintableRules& rules) : rules_(rules) {}

    // -1 for a malformed escape.
    [[nodiscard]] int Convert(Block& block) override;
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize * 2 + 8; }

private:
    void CopyPlain(Block& block) const;
    bool DecodeEscape(Block& block) const;
    bool DecodeSplitEscape(Block& block) const;

    QuotedPrintableRules rules_;
    bool followsCr_ = false;  // the last byte of the block before was a CR
};
