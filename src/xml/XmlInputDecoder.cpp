#include "xml/XmlInputDecoder.h"

#include <algorithm>
#include <charconv>

#include "platform/text/utf8.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint32_t kByteOrderMark = 0xFEFF;
constexpr const char* kEncodingNames[] = {"ASCII",    "UTF-8",    "UTF-16LE",
                                          "UTF-16BE", "UTF-32LE", "UTF-32BE"};

constexpr bool IsAscii(char byte) {
    return static_cast<unsigned char>(byte) < 0x80;
}

}  // namespace

void XmlInputDecoder::SetEncoding(std::string_view name) {
    if (IsWide() && EqualsNoCase(name, IsUtf16() ? "UTF-16" : "UTF-32")) {
        return;
    }
    encoding_ = XmlEncoding::None;
    for (int i = 1; i < static_cast<int>(std::size(kEncodingNames)); ++i) {
        if (EqualsNoCase(name, kEncodingNames[i])) {
            encoding_ = static_cast<XmlEncoding>(i);
        }
    }
}

const char* XmlInputDecoder::EncodingName() const {
    return kEncodingNames[static_cast<int>(encoding_)];
}

void XmlInputDecoder::Restart() {
    atStart_ = true;
    bytesExpected_ = 0;
    bytesCollected_ = 0;
    partial_ = 0;
    highSurrogate_ = 0;
}

int XmlInputDecoder::Convert(std::string_view bytes, ByteString& out,
                             std::vector<std::uint32_t>* references) {
    references_ = references;
    if (bytes.empty()) {
        return 0;
    }
    if (IsWide()) {
        return ConvertWide(bytes, out);
    }
    if (encoding_ == XmlEncoding::Utf8) {
        return ConvertUtf8(bytes, out);
    }
    atStart_ = false;
    return out.Append(bytes);
}

int XmlInputDecoder::ConvertUtf8(std::string_view bytes, ByteString& out) {
    const char* at = bytes.data();
    const char* const end = at + bytes.size();
    while (at != end) {
        const auto byte = static_cast<std::uint8_t>(*at);
        if (bytesExpected_ > 0) {
            if ((byte & 0xC0) != 0x80) {
                bytesExpected_ = 0;
                RETURN_IF_ERROR(AppendCharacter(platform::kReplacement, out));
                continue;
            }
            ++at;
            partial_ = partial_ << 6 | (byte & 0x3F);
            if (--bytesExpected_ == 0) {
                // A longer form of an ASCII character must not become markup.
                RETURN_IF_ERROR(
                    AppendCharacter(partial_ < 0x80 ? platform::kReplacement : partial_, out));
            }
        } else if (byte < 0xC0) {
            // A continuation byte that continues nothing stays as it is.
            const char* const run = at++;
            at = std::find_if_not(at, end, IsAscii);
            atStart_ = false;
            RETURN_IF_ERROR(out.Append(run, at - run));
        } else {
            ++at;
            bytesExpected_ = byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
            partial_ = byte & (0x3FU >> bytesExpected_);
        }
    }
    return 0;
}

int XmlInputDecoder::ConvertWide(std::string_view bytes, ByteString& out) {
    for (const char byte : bytes) {
        // Looked up anew for each byte, since the byte-order mark may swap the order.
        const bool utf16 = IsUtf16();
        const bool bigEndian =
            encoding_ == XmlEncoding::Utf16Be || encoding_ == XmlEncoding::Utf32Be;
        const std::uint32_t value = static_cast<std::uint8_t>(byte);
        partial_ = bigEndian ? partial_ << 8 | value : partial_ | value << (8 * bytesCollected_);
        if (++bytesCollected_ < (utf16 ? 2 : 4)) {
            continue;
        }
        const std::uint32_t unit = partial_;
        bytesCollected_ = 0;
        partial_ = 0;
        RETURN_IF_ERROR(utf16 ? AcceptUtf16Unit(unit, out) : AppendCharacter(unit, out));
    }
    return 0;
}

int XmlInputDecoder::AcceptUtf16Unit(std::uint32_t unit, ByteString& out) {
    if (atStart_ && unit == 0xFFFE) {
        encoding_ = encoding_ == XmlEncoding::Utf16Le ? XmlEncoding::Utf16Be : XmlEncoding::Utf16Le;
        atStart_ = false;
        return 0;
    }
    const std::uint32_t high = highSurrogate_;
    highSurrogate_ = 0;
    if (high != 0) {
        if (platform::IsLowSurrogate(unit)) {
            return AppendCharacter(platform::JoinSurrogates(high, unit), out);
        }
        RETURN_IF_ERROR(AppendCharacter(platform::kReplacement, out));
    }
    if (platform::IsHighSurrogate(unit)) {
        highSurrogate_ = unit;
        return 0;
    }
    return AppendCharacter(unit, out);
}

int XmlInputDecoder::AppendCharacter(std::uint32_t character, ByteString& out) {
    const bool atStart = atStart_;
    atStart_ = false;
    if (character < 0x80) {
        return out.AppendChar(static_cast<char>(character));
    }
    if (atStart && character == kByteOrderMark) {
        return 0;
    }
    if (character > 0x10FFFF || platform::IsHighSurrogate(character) ||
        platform::IsLowSurrogate(character)) {
        character = platform::kReplacement;
    }
    if (references_ != nullptr) {
        references_->push_back(static_cast<std::uint32_t>(out.Length()));
    }
    char reference[16] = {'&', '#'};
    char* end = std::to_chars(reference + 2, reference + 14, character).ptr;
    *end++ = ';';
    return out.Append(reference, end - reference);
}
