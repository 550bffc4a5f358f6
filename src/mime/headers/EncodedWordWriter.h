// Writes the B words of RFC 2047. A text is in the charset that labels it already; only the
// Japanese forms convert, from Shift-JIS to ISO-2022-JP. Every function appends.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// How a text becomes words.
struct WordStyle {
    // At most 42 bytes of ISO-2022-JP fit into the 75 characters of a word.
    static constexpr int kLongestJapaneseChunk = 42;

    static WordStyle Japanese(int chunkSize = kLongestJapaneseChunk) {
        return {"ISO-2022-JP", chunkSize, "\r\n\t", true};
    }
    // Of the text that goes in.
    int CodePage() const;

    std::string_view charset;
    int chunkSize = 0;  // bytes in a word; 0 for as many as fit beside the name of the charset
    std::string_view separator = "\r\n ";
    bool fromShiftJis = false;
};

// The whole text as words, cut between characters.
[[nodiscard]] int AppendWords(ByteString& out, std::string_view text, const WordStyle& style);
// The same; with an empty charset the bytes are appended as they are.
[[nodiscard]] int AppendEncodedWordsB(ByteString& out, std::string_view bytes,
                                      std::string_view charset, int chunkSize = 0);
[[nodiscard]] inline int AppendIso2022JpWord(ByteString& out, std::string_view shiftJis) {
    return AppendWords(out, shiftJis, WordStyle::Japanese());
}

// Cuts the text into lines at blanks after `width` bytes, and encodes those with 8-bit bytes.
// Without a charset it only folds. The chunk size holds for the last line.
[[nodiscard]] int EncodeHeaderWords(ByteString& out, std::string_view text, int width,
                                    std::string_view charset, int chunkSize = 0);
[[nodiscard]] inline int EncodeHeaderWordsStr(ByteString& out, const char* text, int width,
                                              std::string_view charset) {
    return EncodeHeaderWords(out, ViewOf(text), width, charset);
}

// White space and name="value", behind the ";" that the caller wrote. A value with 8-bit bytes
// becomes words inside the quotes, in the Japanese mode or when there is a charset.
[[nodiscard]] int WriteHeaderParameter(ByteString& out, std::string_view name,
                                       std::string_view value, bool japanese,
                                       std::string_view charset, int chunkSize = 0);
