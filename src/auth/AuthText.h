// Small tools for the texts that logins are made of, and for their traces.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "runtime/SecretString.h"
#include "runtime/text/TextHelpers.h"

// `out` becomes the parts in a row, without growing on the way: they may be secrets. None may lie
// in `out`.
[[nodiscard]] int JoinParts(TextPieces parts, ByteString& out);
// `out` becomes the base64 of the parts in a row, on one line.
[[nodiscard]] int EncodeBase64Line(TextPieces parts, ByteString& out);
[[nodiscard]] int DecodeBase64Line(std::string_view text, ByteString& out);

// MD5 of the parts with ":" between them, as 16 bytes or as 32 lower-case digits.
[[nodiscard]] int Md5OfFields(TextPieces fields, ByteString& digest);
[[nodiscard]] int Md5Hex(TextPieces fields, ByteString& digits);

// A printf form, cut at 1,023 characters.
std::string FormatText(const char* format, ...) __attribute__((format(printf, 1, 2)));

// "DOMAIN\user", cut at its first backslash; without one there is no domain.
struct AccountName {
    AccountName() = default;
    explicit AccountName(std::string_view text);

    std::string domain;
    std::string user;
};
