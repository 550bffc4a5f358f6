/*
 * Tests whether bytes are text of a code page, and carries delimiter bytes into form text and
 * back. Under UTF-8 a delimiter becomes the character with its number, which is narrowed to a byte
 * again on the way in. Under other code pages the bytes pass unchanged.
 */
#include "edi/translate/FormCharacters.h"

namespace {

constexpr std::uint32_t kLatin1CodePage = 28591;
constexpr char16_t kReplacement = 0xFFFD;

bool IsUtf8(std::uint32_t codePage) {
    return platform::ResolveCodePage(codePage) == platform::kUtf8CodePage;
}

}  // namespace

bool IsTextOfCodePage(std::string_view text, std::uint32_t codePage) {
    if (codePage == platform::kUtf8CodePage) {
        return platform::ValidUtf8Length(text) == text.size();
    }
    ByteString wide;
    return wide.AssignAsWideN(text, codePage) == 0 &&
           wide.WideView().find(kReplacement) == std::u16string_view::npos;
}

std::string DelimitersAsText(std::string_view bytes, std::uint32_t codePage) {
    if (!IsUtf8(codePage)) {
        return std::string(bytes);
    }
    std::u16string units(bytes.size(), 0);
    platform::ToUtf16(kLatin1CodePage, bytes, units.data(), units.size());
    // Latin-1 characters take at most two bytes in UTF-8: 0x1D stays one byte, 0xE9 becomes C3 A9.
    std::string text(2 * bytes.size(), '\0');
    text.resize(platform::FromUtf16(platform::kUtf8CodePage, units, text.data(), text.size()));
    return text;
}

bool TextAsDelimiters(std::string_view text, std::uint32_t codePage, std::string& bytes) {
    if (!IsUtf8(codePage) || !IsTextOfCodePage(text, platform::kUtf8CodePage)) {
        bytes = text;
        return true;
    }
    std::u16string units(text.size(), 0);
    units.resize(platform::ToUtf16(platform::kUtf8CodePage, text, units.data(), units.size()));
    bytes.clear();
    for (const char16_t& unit : units) {
        // Units up to 0xFF are narrowed as they are, so a real question mark never reaches the
        // test for '?', the sign of a failed conversion.
        char byte = static_cast<char>(unit);
        // The document may have been written with the code page 1252.
        if (unit > 0xFF &&
            (platform::FromUtf16(kWesternCodePage, {&unit, 1}, &byte, 1) != 1 || byte == '?')) {
            return false;
        }
        bytes.push_back(byte);
    }
    return true;
}
