// Reads the encoded words of RFC 2047, as in "=?utf-8?Q?caf=C3=A9?=". What is no complete word
// stays as it is. Decoded text is a stranger's: it may hold any byte, line ends too.
//
// Code pages are those of CodePages.h; with a negative one, or an unknown charset, the decoded
// bytes are not converted.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

enum class DecodedLineEnds { Keep, Blank };  // Blank: for text that becomes a header line again

// Appends the text with its words decoded. White space between two words, and behind the last one
// at the end of the text, goes; neighbours of one charset are converted together.
[[nodiscard]] int DecodeWordsAppend(ByteString& out, std::string_view text, int codePage,
                                    DecodedLineEnds lineEnds = DecodedLineEnds::Keep);
[[nodiscard]] int DecodeWordsInto(ByteString& out, std::string_view text, int codePage);
[[nodiscard]] inline int DecodeEncodedWords(ByteString& text, int codePage) {
    return DecodeWordsInto(text, text.View(), codePage);
}
// The first charset in the words of the text that cannot be converted; empty when all can.
std::string_view FindUnknownCharset(std::string_view text);
// Replaces `out` by the decoded text, in which every fold has become its last blank or TAB.
[[nodiscard]] int UnfoldAndDecodeHeader(ByteString& out, std::string_view text, int codePage);
// A text that is exactly one word becomes its bytes, without conversion.
[[nodiscard]] int DecodeEncodedWord(ByteString& word);

// Appends the text with its ISO-2022-JP words as Shift-JIS; other words stay encoded.
[[nodiscard]] int DecodeIso2022JpWords(ByteString& out, std::string_view text);
// Replaces `out` by the text with all words decoded but not converted, and joined closely.
[[nodiscard]] int DecodeJisHeaderValue(std::string_view text, ByteString& out);
