#include "mime/headers/EncodedWords.h"

#include <algorithm>

#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kNone = std::string_view::npos;

struct Word {
    std::string_view before;  // the text since the last word
    std::string_view text;
    std::string_view charset;
    char letter = 0;  // in upper case
    std::string_view payload;

    bool HasKnownLetter() const { return letter == 'B' || letter == 'Q'; }

    // Every letter but B is read as Q.
    int AppendBytes(ByteString& out) const {
        ByteString bytes;
        RETURN_IF_ERROR(bytes.Assign(payload));
        if (letter == 'B') {
            RETURN_IF_ERROR(bytes.Base64DecodeInPlace(false));
        } else {
            std::replace(bytes.Data(), bytes.Data() + bytes.Length(), '_', ' ');
            RETURN_IF_ERROR(bytes.QuotedPrintableDecodeInPlace());
        }
        return out.AppendString(bytes);
    }
};

// Takes the text through its next word. Without one it stays, and the result is false.
bool NextWord(std::string_view& text, Word& word) {
    for (std::size_t start = text.find("=?"); start != kNone; start = text.find("=?", start + 1)) {
        const std::size_t mark = text.find_first_of("? \t\r\n", start + 2);
        if (mark == kNone || text.size() - mark < 3) {
            return false;
        }
        if (text[mark] != '?' || !IsAsciiLetter(text[mark + 1]) || text[mark + 2] != '?') {
            continue;
        }
        const std::size_t end = text.find("?=", mark + 3);
        if (end == kNone) {
            return false;  // nor can a later word end
        }
        word = {text.substr(0, start), text.substr(start, end + 2 - start),
                text.substr(start + 2, mark - start - 2), ToUpperAscii(text[mark + 1]),
                text.substr(mark + 3, end - mark - 3)};
        text.remove_prefix(end + 2);
        return true;
    }
    return false;
}

// Gathers the bytes of neighbouring words: other writers cut them inside a character.
class WordJoiner {
public:
    WordJoiner(ByteString& out, int codePage, DecodedLineEnds lineEnds)
        : out_(out), codePage_(codePage), lineEnds_(lineEnds) {}

    int AddWord(const Word& word) {
        if (!IsBlankBehindWord(word.before)) {
            RETURN_IF_ERROR(AddText(word.before));
        } else if (!EqualsNoCase(word.charset, charset_)) {
            RETURN_IF_ERROR(Flush());
        }
        charset_ = word.charset;
        followsWord_ = true;
        return word.AppendBytes(bytes_);
    }
    int AddText(std::string_view text) {
        RETURN_IF_ERROR(Flush());
        followsWord_ = false;
        return out_.Append(text);
    }
    int Finish(std::string_view rest) { return IsBlankBehindWord(rest) ? Flush() : AddText(rest); }

private:
    bool IsBlankBehindWord(std::string_view text) const {
        return followsWord_ && Trimmed(text).empty();
    }
    int Flush() {
        if (bytes_.IsEmpty()) {
            return 0;
        }
        ByteString converted;
        RETURN_IF_ERROR(
            ConvertCodePage(bytes_.View(), CodePageOfCharset(charset_), codePage_, converted));
        if (lineEnds_ == DecodedLineEnds::Blank) {
            BlankLineEnds(converted);
        }
        bytes_.Recycle();
        return out_.AppendString(converted);
    }

    ByteString& out_;
    int codePage_;
    DecodedLineEnds lineEnds_;
    ByteString bytes_;
    std::string_view charset_;
    bool followsWord_ = false;
};

}  // namespace

int DecodeWordsAppend(ByteString& out, std::string_view text, int codePage,
                      DecodedLineEnds lineEnds) {
    WordJoiner joiner(out, codePage, lineEnds);
    for (Word word; NextWord(text, word);) {
        if (word.HasKnownLetter()) {
            RETURN_IF_ERROR(joiner.AddWord(word));
        } else {
            RETURN_IF_ERROR(joiner.AddText(word.before));
            RETURN_IF_ERROR(joiner.AddText(word.text));
        }
    }
    return joiner.Finish(text);
}

int DecodeWordsInto(ByteString& out, std::string_view text, int codePage) {
    ByteString decoded;
    RETURN_IF_ERROR(DecodeWordsAppend(decoded, text, codePage));
    out = std::move(decoded);
    return 0;
}

std::string_view FindUnknownCharset(std::string_view text) {
    for (Word word; NextWord(text, word);) {
        if (word.HasKnownLetter() && !IsConvertible(CodePageOfCharset(word.charset))) {
            return word.charset;
        }
    }
    return {};
}

int UnfoldAndDecodeHeader(ByteString& out, std::string_view text, int codePage) {
    ByteString unfolded;
    for (std::size_t feed = text.find('\n'); feed != kNone; feed = text.find('\n')) {
        const std::size_t next = std::min(text.find_first_not_of(" \t", feed + 1), text.size());
        if (next == feed + 1) {
            RETURN_IF_ERROR(unfolded.Append(text.substr(0, next)));
        } else {
            const std::size_t lineEnd = feed > 0 && text[feed - 1] == '\r' ? feed - 1 : feed;
            RETURN_IF_ERROR(unfolded.AppendAll(
                {text.substr(0, lineEnd), text.substr(next - 1, next < text.size() ? 1 : 0)}));
        }
        text.remove_prefix(next);
    }
    RETURN_IF_ERROR(unfolded.Append(text));
    return DecodeWordsInto(out, unfolded.View(), codePage);
}

int DecodeEncodedWord(ByteString& word) {
    std::string_view rest = word.View();
    Word found;
    if (!NextWord(rest, found) || found.text != word.View() || !found.HasKnownLetter()) {
        return 0;
    }
    return DecodeEncodedWords(word, kNoCodePage);
}

int DecodeIso2022JpWords(ByteString& out, std::string_view text) {
    ByteString jis;
    const auto flush = [&] {
        const ByteString gathered = std::move(jis);
        jis.Clear();
        return Iso2022JpToShiftJis(out, gathered.View());
    };
    bool followsWord = false;
    for (Word word; NextWord(text, word);) {
        if (!followsWord || !Trimmed(word.before).empty()) {
            RETURN_IF_ERROR(flush());
            RETURN_IF_ERROR(out.Append(word.before));
        }
        followsWord = EqualsNoCase(word.charset, "ISO-2022-JP");
        if (!followsWord) {
            RETURN_IF_ERROR(flush());
            RETURN_IF_ERROR(out.Append(word.text));
        } else if (word.HasKnownLetter()) {
            RETURN_IF_ERROR(word.AppendBytes(jis));
        }
    }
    RETURN_IF_ERROR(flush());
    return out.Append(text);
}

int DecodeJisHeaderValue(std::string_view text, ByteString& out) {
    ByteString decoded;
    bool isFirst = true;
    for (Word word; NextWord(text, word); isFirst = false) {
        RETURN_IF_ERROR(decoded.Append(isFirst ? word.before : Trimmed(word.before)));
        RETURN_IF_ERROR(word.AppendBytes(decoded));
        text.remove_prefix(text.starts_with(' ') ? 1 : 0);
    }
    RETURN_IF_ERROR(decoded.Append(text));
    decoded.TrimWhitespace();
    out = std::move(decoded);
    return 0;
}
