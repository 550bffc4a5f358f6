/*
 * Marks the delimiters in a table of 256 bits and walks its own copy of the text with one
 * position, writing NUL over the delimiter behind a token, so that tokens are plain pointers into
 * that copy.
 */
#include "runtime/text/Tokenizer.h"

void Tokenizer::Start(const char* delimiters) {
    delimiters_.reset();
    for (const char c : ViewOf(delimiters)) {
        delimiters_.set(static_cast<unsigned char>(c));
    }
    position_ = 0;
    status_ = 0;
    skipEmpty_ = true;
}

void Tokenizer::Reset() {
    text_.Clear();
    Start(" \r\n\t");
}

int Tokenizer::SetText(std::string_view text, const char* delimiters) {
    // Both may be tokens of this very tokenizer, so the old text has to last until here.
    Start(delimiters);
    return text_.Assign(text);
}

const char* Tokenizer::NextToken() {
    const int length = text_.Length();
    char* text = text_.Data();
    while (skipEmpty_ && position_ < length && IsDelimiter(text[position_])) {
        ++position_;
    }
    // With skipping off, "a,,b" gives "a", "" and "b", but "a," gives only "a".
    if (position_ >= length) {
        status_ = kNoMoreTokens;
        return kEmptyText;
    }
    const char* token = text + position_;
    while (position_ < length && !IsDelimiter(text[position_])) {
        ++position_;
    }
    if (position_ < length) {
        text[position_++] = 0;
    }
    return token;
}
