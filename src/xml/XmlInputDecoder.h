// Turns the bytes of a document into the 8-bit text that the parser reads: every character outside
// ASCII becomes a reference «&#N;». Characters may be cut anywhere between two blocks.
//
// A sequence that breaks off becomes «&#65533;», and the byte that broke it is read afresh, so that
// it cannot hide the markup behind it.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "runtime/ByteString.h"

enum class XmlEncoding : std::uint8_t {
    None,  // bytes of the host's code page, taken as they are
    Utf8,
    Utf16Le,
    Utf16Be,
    Utf32Le,
    Utf32Be,
    Charset,  // any other that can be converted
};

class XmlInputDecoder {
public:
    // "UTF-16" and "UTF-32" keep the byte order that is in use. An unknown name means None, and so
    // does that of the code page into which the text goes.
    void SetEncoding(std::string_view name, std::uint32_t targetCodePage = 0);
    XmlEncoding Encoding() const { return encoding_; }
    const char* EncodingName() const;
    bool IsUtf16() const {
        return encoding_ == XmlEncoding::Utf16Le || encoding_ == XmlEncoding::Utf16Be;
    }
    bool IsWide() const {  // UTF-16 or UTF-32
        return encoding_ > XmlEncoding::Utf8 && encoding_ != XmlEncoding::Charset;
    }

    // Forgets a character that was begun and expects the start of a document.
    void Restart();
    // Appends the converted text, and to `references` the position of every reference written.
    [[nodiscard]] int Convert(std::string_view bytes, ByteString& out,
                              std::vector<std::uint32_t>* references);

private:
    int ConvertUtf8(std::string_view bytes, ByteString& out);
    int ConvertWide(std::string_view bytes, ByteString& out);
    int ConvertCharset(std::string_view bytes, ByteString& out);
    int AcceptUtf16Unit(std::uint32_t unit, ByteString& out);
    int AppendCharacter(std::uint32_t character, ByteString& out);

    XmlEncoding encoding_ = XmlEncoding::None;
    bool atStart_ = true;
    std::uint8_t bytesExpected_ = 0;   // of a UTF-8 sequence
    std::uint8_t bytesCollected_ = 0;  // of a unit of UTF-16 or UTF-32
    std::uint32_t partial_ = 0;
    std::uint32_t highSurrogate_ = 0;
    std::uint32_t codePage_ = 0;  // of the charset
    std::uint8_t cutLength_ = 0;  // of the character that the last block has cut
    char cut_[4] = {};
    std::vector<std::uint32_t>* references_ = nullptr;
};
