/*
 * Writes header text and parameters that hold 8-bit bytes as base64 encoded words, and leaves
 * 7-bit text readable. EncodeHeaderWords folds a text into pieces and WriteHeaderParameter quotes
 * a single value; both hand what needs encoding to AppendWords, directly or through its short
 * forms. AppendWords converts Shift-JIS if asked, then lets the cutter deliver chunks that end
 * between characters, and wraps each as one word. An error midway leaves in the output what was
 * appended so far.
 */
#include "mime/headers/EncodedWordWriter.h"

#include <algorithm>

#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderFolding.h"
#include "runtime/codec/Iso2022Jp.h"
#include "runtime/text/CharacterSets.h"

namespace {

constexpr std::string_view kAsciiEscape = "\x1B(B";

// Cuts a text into chunks that can each be decoded alone. A chunk takes at least one character.
class ChunkCutter {
public:
    ChunkCutter(std::string_view text, int codePage, std::size_t limit)
        : rest_(text), codePage_(codePage), limit_(limit) {}

    bool AtEnd() const { return rest_.empty(); }

    // With a limit of 42, a run of double bytes gives 18 characters: 3 bytes of escape, 36 of text
    // and 3 to return to ASCII.
    int Next(ByteString& chunk) {
        // A word must not depend on the one before, so the escape in force is repeated, unless the
        // text brings its own.
        RETURN_IF_ERROR(chunk.Assign(rest_.starts_with('\x1B') ? "" : shift_));
        for (bool isFirst = true; !AtEnd(); isFirst = false) {
            // Tries the next character on a copy; if it does not fit, this cutter stays in front
            // of it and its shift is unchanged.
            ChunkCutter after = *this;
            const std::string_view character = after.Take();
            const std::size_t closing = after.shift_.empty() ? 0 : kAsciiEscape.size();
            if (!isFirst && chunk.View().size() + character.size() + closing > limit_) {
                break;
            }
            RETURN_IF_ERROR(chunk.Append(character));
            *this = after;
        }
        return shift_.empty() ? 0 : chunk.Append(kAsciiEscape);
    }

private:
    // In ISO-2022-JP an escape goes with the character behind it.
    std::string_view Take() {
        if (codePage_ < 50220 || codePage_ > 50222) {
            return TakeCharacter(rest_, codePage_);
        }
        std::size_t length = 0;
        if (rest_.starts_with('\x1B')) {
            length = rest_.starts_with("\x1B$(") ? 4 : 3;
            shift_ = rest_.starts_with(kAsciiEscape) ? "" : rest_.substr(0, length);
        }
        // An escape directly followed by another one, or by the end, is taken alone.
        if (length < rest_.size() && rest_[length] != '\x1B') {
            length += shift_.starts_with("\x1B$") ? 2 : 1;
        }
        const std::string_view character = rest_.substr(0, length);
        rest_.remove_prefix(character.size());
        return character;
    }

    std::string_view rest_;
    int codePage_;
    std::size_t limit_;
    std::string_view shift_;  // the escape in force, unless it is that of ASCII
};

// Up to the last blank of the first stretch of blanks after `width` bytes that more text follows.
std::size_t SegmentLength(std::string_view text, int width) {
    // Starting at 1 or later keeps the result above zero. The rest after a cut begins with a
    // blank, and a width of 0 would otherwise find that same blank forever.
    for (auto at = static_cast<std::size_t>(std::max(width, 1)); at + 1 < text.size(); ++at) {
        if (IsBlankOrTab(text[at]) && !IsBlankOrTab(text[at + 1])) {
            return at;
        }
    }
    return text.size();
}

}  // namespace

int WordStyle::CodePage() const {
    // The charset names what the words will hold, which is not what goes in when the text is still
    // Shift-JIS.
    const int codePage = fromShiftJis ? kShiftJisCodePage : CodePageOfCharset(charset);
    // Quotes, brackets and folds are single bytes: read as UTF-16 or UTF-32, a fold would be torn.
    const bool isWide =
        codePage == 1200 || codePage == 1201 || codePage == 12000 || codePage == 12001;
    return isWide ? kNoCodePage : codePage;
}

int AppendWords(ByteString& out, std::string_view text, const WordStyle& style) {
    ByteString converted;
    if (style.fromShiftJis) {
        RETURN_IF_ERROR(ShiftJisToIso2022Jp(converted, text));
        text = converted.View();
    }
    // For UTF-8 this gives 3 * 59 / 4 = 44 bytes, which become 60 of base64 and a word of 72
    // characters. It is signed because a name of over 64 characters makes it negative; the limit
    // is then 1, which means one character in each word.
    const auto fitting = 3 * (64 - static_cast<std::int64_t>(style.charset.size())) / 4;
    const auto limit = style.chunkSize > 0 ? style.chunkSize : std::max<std::int64_t>(fitting, 1);
    // Goes by the charset and not by style.CodePage(), as the text has been converted by now.
    ChunkCutter cutter(text, CodePageOfCharset(style.charset), static_cast<std::size_t>(limit));
    ByteString chunk;
    for (std::string_view separator; !cutter.AtEnd(); separator = style.separator) {
        RETURN_IF_ERROR(cutter.Next(chunk));
        RETURN_IF_ERROR(out.AppendAll({separator, "=?"}));
        RETURN_IF_ERROR(AppendHeaderText(out, style.charset));
        RETURN_IF_ERROR(out.Append("?B?"));
        RETURN_IF_ERROR(out.AppendBase64(chunk.Data(), chunk.Length()));
        RETURN_IF_ERROR(out.Append("?="));
    }
    return 0;
}

int AppendEncodedWordsB(ByteString& out, std::string_view bytes, std::string_view charset,
                        int chunkSize) {
    return charset.empty() ? out.Append(bytes) : AppendWords(out, bytes, {charset, chunkSize});
}

int EncodeHeaderWords(ByteString& out, std::string_view text, int width, std::string_view charset,
                      int chunkSize) {
    if (charset.empty() || IsSevenBit(text)) {
        return FoldHeaderText(out, text, width);
    }
    ByteString oneLine;
    RETURN_IF_ERROR(oneLine.Assign(text));
    BlankLineEnds(oneLine);
    // After plain text, the piece ` Köln` becomes a fold and the word for `Köln`; after an encoded
    // piece the blank goes into the word as well.
    bool followsWords = false;
    for (std::string_view rest = oneLine.View(); !rest.empty();) {
        const bool isFirst = rest.size() == text.size();
        std::string_view segment = rest.substr(0, SegmentLength(rest, width));
        rest.remove_prefix(segment.size());
        const bool isEncoded = HasHighBitBytes(segment);
        if (!isFirst) {
            RETURN_IF_ERROR(out.Append("\r\n "));
            // The fold stands for the blank, except between two words, where readers drop it.
            segment.remove_prefix(isEncoded && followsWords ? 0 : 1);
        }
        RETURN_IF_ERROR(
            isEncoded ? AppendEncodedWordsB(out, segment, charset, rest.empty() ? chunkSize : 0)
                      : out.Append(segment));
        followsWords = isEncoded;
    }
    return 0;
}

int WriteHeaderParameter(ByteString& out, std::string_view name, std::string_view value,
                         bool japanese, std::string_view charset, int chunkSize) {
    ByteString text;
    // Without a charset to name, 8-bit bytes can only go out as they are.
    if (IsSevenBit(value) || (!japanese && charset.empty())) {
        RETURN_IF_ERROR(AppendHeaderText(text, value));
        RETURN_IF_ERROR(out.AppendAll({" ", name, "="}));
        return AppendQuotedString(out, text.View());
    }
    RETURN_IF_ERROR(text.Assign(value));
    BlankLineEnds(text);
    RETURN_IF_ERROR(out.AppendAll({japanese ? "\r\n\t" : " ", name, "=\""}));
    // The value needs no escapes inside the quotes, since base64 has neither quotes nor
    // backslashes. The Japanese form ignores the charset and the chunk size.
    RETURN_IF_ERROR(japanese ? AppendIso2022JpWord(out, text.View())
                             : AppendEncodedWordsB(out, text.View(), charset, chunkSize));
    return out.AppendChar('"');
}
