// Makes the codecs of the library. `codePage` 0 is the system code page.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/codec/Codec.h"

// RFC 4648. A line length of 0 writes one line; the URL alphabet has no padding and no lines.
std::unique_ptr<Codec> MakeBase64Encoder(bool urlAlphabet, int lineLength);
// Strict decoding answers 26 for a character outside the alphabet, else such characters are
// dropped.
std::unique_ptr<Codec> MakeBase64Decoder(bool urlAlphabet, bool strict);
std::unique_ptr<Codec> MakeBase32Encoder(bool extendedHex);
std::unique_ptr<Codec> MakeBase32Decoder(bool extendedHex);

// RFC 2045. Lenient decoding passes malformed escapes through, else they give -1.
std::unique_ptr<Codec> MakeQuotedPrintableEncoder();
std::unique_ptr<Codec> MakeQuotedPrintableDecoder(bool lenient);

// Percent encoding. `extraUnreserved` stays as it is besides letters, digits and "-._~".
std::unique_ptr<Codec> MakeUrlEncoder(std::string_view extraUnreserved);
std::unique_ptr<Codec> MakeUrlDecoder();

std::unique_ptr<Codec> MakeHexEncoder();
std::unique_ptr<Codec> MakeHexDecoder();

// `parts` is the number of part files, 0 for a single file without part lines.
std::unique_ptr<Codec> MakeUuEncoder(std::string_view fileName, std::string_view mode, int parts);
// Name (without folders) and mode of the begin line are stored, unless null, before the first byte
// of output is there.
std::unique_ptr<Codec> MakeUuDecoder(bool strictLines, ByteString* fileName, ByteString* mode);
// `size` is the length of the whole input, which the first line tells.
std::unique_ptr<Codec> MakeYencEncoder(std::string_view fileName, std::uint64_t size);
std::unique_ptr<Codec> MakeYencDecoder(ByteString* fileName);

// A whole text of UTF-8, without the prefix of host names.
std::unique_ptr<Codec> MakePunycodeEncoder();
std::unique_ptr<Codec> MakePunycodeDecoder();

std::unique_ptr<Codec> MakeEntityEncoder();
std::unique_ptr<Codec> MakeEntityDecoder();
std::unique_ptr<Codec> MakeUtf8Encoder(std::uint32_t codePage);  // from the code page to UTF-8
std::unique_ptr<Codec> MakeUtf8Decoder(std::uint32_t codePage);
// The modified form is that of IMAP mailbox names.
std::unique_ptr<Codec> MakeUtf7Encoder(bool modified, std::uint32_t codePage);
std::unique_ptr<Codec> MakeUtf7Decoder(bool modified, std::uint32_t codePage);
std::unique_ptr<Codec> MakeJisEncoder();  // Shift-JIS to ISO-2022-JP
std::unique_ptr<Codec> MakeJisDecoder();
