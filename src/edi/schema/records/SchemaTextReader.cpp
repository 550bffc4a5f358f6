/*
 * Turns a file into tokens through three layers. ReadByte takes bytes from the blocks of the
 * stream, Peek and Get add one held byte of lookahead, and NextToken builds tokens from these two.
 * The other methods check or skip tokens and report a mismatch or an early end. Open has to
 * succeed before anything is read.
 */
#include "edi/schema/records/SchemaTextReader.h"

#include "edi/schema/SchemaLoad.h"
#include "runtime/text/TextHelpers.h"

namespace {

// kNone is ruled out first, because the cast would turn it into an ordinary character. The dot
// keeps a module name such as a.b in one token.
bool IsWordByte(int byte) {
    const char c = static_cast<char>(byte);
    return byte != SchemaTextReader::kNone &&
           (IsAsciiLetter(c) || IsAsciiDigit(c) || c == '.' || c == '_');
}

bool IsBlankByte(int byte) {
    return byte != SchemaTextReader::kNone && IsBlankChar(static_cast<char>(byte));
}

}  // namespace

int SchemaTextReader::Open(std::string_view path) {
    const int code = stream_.Open(path, CodecAccess::Read);
    return code == 0 ? 0 : ReportToOwner(code, CodecErrorText(code, path));
}

int SchemaTextReader::ReadByte() {
    if (position_ == block_.size()) {
        // The view shows the block of the stream, so it is replaced as soon as its bytes are given
        // back. An empty block means the end.
        stream_.Consume(position_);
        block_ = stream_.Peek();
        position_ = 0;
        if (block_.empty()) {
            atEnd_ = true;
            return kNone;
        }
    }
    const char byte = block_[position_++];
    if (byte == '\n') {
        ++line_;
        column_ = -1;
    }
    // By way of unsigned char a byte 0xFF comes out as 255 and is not mistaken for kNone, which is
    // -1.
    return static_cast<unsigned char>(byte);
}

int SchemaTextReader::Peek() {
    // kNone in held_ means that nothing is held or that the file has ended; atEnd_ tells the two
    // apart and keeps the stream from being asked again.
    if (held_ == kNone && !atEnd_) {
        held_ = ReadByte();
    }
    return held_;
}

int SchemaTextReader::Get() {
    const int byte = Peek();
    held_ = kNone;
    column_ += byte == kNone ? 0 : 1;
    return byte;
}

void SchemaTextReader::SkipBlanksAndComments() {
    while (IsBlankByte(Peek()) || Peek() == '#') {
        if (Get() == '#') {
            while (Peek() != '\n' && Peek() != kNone) {
                (void)Get();
            }
        }
    }
}

int SchemaTextReader::NextToken(std::string& token) {
    token.clear();
    SkipBlanksAndComments();
    const int first = Get();
    if (first == kNone) {
        return 0;
    }
    // Texts with apostrophes, as the description of a file, stand in the other quotes.
    if (first == '\'' || first == '"') {
        return ReadQuoted(first, token);
    }
    token.push_back(static_cast<char>(first));
    // Only word characters join up, so (4,9) gives five tokens.
    while (IsWordByte(first) && IsWordByte(Peek())) {
        token.push_back(static_cast<char>(Get()));
    }
    return 0;
}

int SchemaTextReader::ReadQuoted(int quote, std::string& token) {
    // A backslash has no special meaning, and line breaks are kept. A text in triple quotes comes
    // out as an empty token, the text and another empty token.
    for (int byte = Get(); byte != quote; byte = Get()) {
        if (byte == kNone) {
            return ReportPrematureEnd("quoted string");
        }
        token.push_back(static_cast<char>(byte));
    }
    return 0;
}

int SchemaTextReader::ReadRequired(std::string_view what, std::string& token) {
    RETURN_IF_ERROR(NextToken(token));
    return Require(token, what);
}

int SchemaTextReader::ReadExpected(std::string_view expected) {
    std::string token;
    RETURN_IF_ERROR(NextToken(token));
    return Expect(token, expected);
}

int SchemaTextReader::Require(std::string_view token, std::string_view what) {
    return token.empty() ? ReportPrematureEnd(what) : 0;
}

int SchemaTextReader::Expect(std::string_view token, std::string_view expected) {
    RETURN_IF_ERROR(Require(token, expected));
    if (EqualsNoCase(token, expected)) {
        return 0;
    }
    std::string text = "Expected '";
    text.append(expected).append("' but found '").append(token).append("'.");
    return ReportError(text);
}

int SchemaTextReader::SkipPast(std::string_view word, std::string_view what) {
    std::string token;
    while (!EqualsNoCase(token, word)) {
        RETURN_IF_ERROR(NextToken(token));
        // An empty string in the file also gives an empty token and must not stop the search.
        if (token.empty() && AtEnd()) {
            return ReportPrematureEnd(what);
        }
    }
    return 0;
}

int SchemaTextReader::ReportPrematureEnd(std::string_view what) {
    std::string text = "Premature end of file while parsing ";
    text.append(what).append(".");
    return ReportError(text);
}

int SchemaTextReader::ReportError(std::string_view text) {
    std::string message(text);
    message += " Line " + std::to_string(line_) + ", Column " + std::to_string(column_) + ".";
    return ReportToOwner(kSchemaError, message);
}
