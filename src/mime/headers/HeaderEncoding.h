// Whole header values with encoded words where they need them, so that a reader gets the same text
// back: plain words stay, and white space sets the encoded ones off. Every function appends.
#pragma once

#include <cstddef>
#include <string_view>

#include "mime/headers/EncodedWordWriter.h"
#include "runtime/ByteString.h"

// For free text, such as a subject, whose only line ends are folds. Each run of words that are not
// plain is encoded with the blanks inside it, on a new line when the present one is longer than
// `longestLead`.
[[nodiscard]] int EncodeTextRuns(ByteString& out, std::string_view text, const WordStyle& style,
                                 std::size_t longestLead = 0);
// For a list of addresses: display names, which lose their quotes, and comments are encoded, but
// never an address.
[[nodiscard]] int EncodeAddressRuns(ByteString& out, std::string_view text, const WordStyle& style,
                                    std::size_t longestLead = 0);

// An address header and a text header, folded at the width. In the Japanese mode Shift-JIS becomes
// ISO-2022-JP words; otherwise they are EncodeHeaderWords.
[[nodiscard]] int EncodeHeaderTextJp(ByteString& out, std::string_view text, int width,
                                     bool japanese, std::string_view charset = {});
[[nodiscard]] int EncodeSubjectTextJp(ByteString& out, std::string_view text, int width,
                                      bool japanese, std::string_view charset = {});
