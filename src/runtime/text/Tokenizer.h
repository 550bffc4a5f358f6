// Cuts a text into tokens, in place in its own copy. Tokens stay valid until the next SetText.
#pragma once

#include <bitset>
#include <string_view>

#include "runtime/ByteString.h"

class Tokenizer {
public:
    static constexpr int kNoMoreTokens = 111;

    Tokenizer() { Reset(); }

    // With a null delimiter text nothing delimits, and the whole text is one token. Turns
    // SetSkipEmpty on again.
    [[nodiscard]] int SetText(std::string_view text, const char* delimiters);
    // No text; blanks, CR, LF and tabs delimit.
    void Reset();

    // On (the default): runs of delimiters count as one. Off: each ends a token, maybe an empty
    // one.
    void SetSkipEmpty(bool skip) { skipEmpty_ = skip; }

    // The empty text and status kNoMoreTokens when none is left.
    const char* NextToken();
    bool AtEnd() const { return position_ >= text_.Length(); }
    int Status() const { return status_; }

private:
    void Start(const char* delimiters);
    bool IsDelimiter(char byte) const { return delimiters_[static_cast<unsigned char>(byte)]; }

    ByteString text_;
    std::bitset<256> delimiters_;
    int position_ = 0;
    int status_ = 0;
    bool skipEmpty_ = true;
};
