// Cuts a records grammar, which is written in a small part of Python, into tokens: words, quoted
// strings and single punctuation characters. Blanks and comments lie between them.
//
// A file is read once, front to back. Errors name the line and the column of the last character
// that was handed out, and their texts go to the owner.
#pragma once

#include <string>
#include <string_view>

#include "runtime/ObjectBase.h"
#include "runtime/encoder/CodecStream.h"

class SchemaTextReader : public RootObject {
public:
    static constexpr int kNone = -1;

    explicit SchemaTextReader(ObjectBase* owner) { SetOwner(owner); }

    // A failure is one of the codes of CodecErrorText.
    [[nodiscard]] int Open(std::string_view path);

    int Peek();  // kNone at the end, as Get
    int Get();
    // Without a token at the end of the file: AtEnd() tells it from an empty string.
    [[nodiscard]] int NextToken(std::string& token);
    bool AtEnd() const { return atEnd_; }

    // The same, but fails when there is no token or an empty one; `what` is the item that the
    // message names.
    [[nodiscard]] int ReadRequired(std::string_view what, std::string& token);
    // Reads the next token, which must be this one.
    [[nodiscard]] int ReadExpected(std::string_view expected);
    [[nodiscard]] int Require(std::string_view token, std::string_view what);
    [[nodiscard]] int Expect(std::string_view token, std::string_view expected);
    // Moves behind the next token that equals the word without regard to case.
    [[nodiscard]] int SkipPast(std::string_view word, std::string_view what);
    int ReportError(std::string_view text);

private:
    int ReadByte();
    void SkipBlanksAndComments();
    [[nodiscard]] int ReadQuoted(int quote, std::string& token);
    int ReportPrematureEnd(std::string_view what);

    CodecFileStream stream_;
    std::string_view block_;  // what the stream gave, with `position_` bytes used
    std::size_t position_ = 0;
    int held_ = kNone;
    int line_ = 1;
    int column_ = -1;
    bool atEnd_ = false;
};
