/*
 * Turns numeric references into characters, and characters into the bytes of a code page by way of
 * UTF-16. What the parser refuses comes out as 0.
 */
#include "xml/XmlReferences.h"

#include <charconv>

#include "platform/text/text.h"

namespace xml {

char32_t ParseCharacterNumber(std::string_view name) {
    const int base = name.starts_with("#x") ? 16 : 10;
    name.remove_prefix(base == 16 ? 2 : 1);
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), number, base);
    // The digits must reach the end of the text. The last test refuses the surrogates: 0xDFFF &
    // 0xFFFFF800 is 0xD800.
    const bool valid = error == std::errc() && end == name.data() + name.size() &&
                       number <= 0x10FFFF && (number & 0xFFFFF800U) != 0xD800;
    return valid ? number : 0;
}

int AppendCharacterIn(std::uint32_t codePage, char32_t character, ByteString& out) {
    if (character < 0x80) {
        return out.AppendChar(static_cast<char>(character));
    }
    char16_t units[2] = {static_cast<char16_t>(character), 0};
    if (character >= 0x10000) {
        // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000: 0x1F600 gives 0xD83D here and
        // 0xDE00 below.
        units[0] = static_cast<char16_t>(0xD7C0 + (character >> 10));
        units[1] = static_cast<char16_t>(0xDC00 | (character & 0x3FF));
    }
    char bytes[32];  // enough for one character and the shifts of the ISO 2022 pages
    const std::size_t length =
        platform::FromUtf16(codePage, {units, character < 0x10000 ? 1U : 2U}, bytes, sizeof bytes);
    return length == 0 ? kConversionFailed : out.Append(bytes, static_cast<std::int64_t>(length));
}

}  // namespace xml
