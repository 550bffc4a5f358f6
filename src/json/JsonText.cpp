#include "json/JsonText.h"

#include "platform/text/text.h"
#include "platform/text/utf8.h"
#include "runtime/text/TextHelpers.h"

namespace {

// The UTF-16 unit of a \uXXXX at the start of the text; -1 when there is none.
int ReadUnit(std::string_view text) {
    if (text.size() < 6 || !text.starts_with("\\u")) {
        return -1;
    }
    int unit = 0;
    for (const char digit : text.substr(2, 4)) {
        if (!IsHexDigit(digit)) {
            return -1;
        }
        unit = unit * 16 + HexDigitValue(digit);
    }
    return unit;
}

// Decodes the \uXXXX at the start of the text, or two that form one character. Sets the number of
// bytes read; 0 when it is no such escape, or the code page is unknown.
int AppendUnicodeEscape(std::string_view text, std::uint32_t codePage, ByteString& out,
                        std::size_t& used) {
    used = 0;
    const int unit = ReadUnit(text);
    if (unit < 0) {
        return 0;
    }
    if (unit < 0x80) {
        used = 6;
        return out.AppendChar(static_cast<char>(unit));
    }
    char16_t units[2] = {static_cast<char16_t>(unit), 0};
    std::size_t count = 1;
    if (const int next = platform::IsHighSurrogate(unit) ? ReadUnit(text.substr(6)) : -1;
        platform::IsLowSurrogate(next)) {
        units[count++] = static_cast<char16_t>(next);
    }
    char bytes[32];
    const std::size_t length = platform::FromUtf16(codePage, {units, count}, bytes, sizeof bytes);
    used = length == 0 ? 0 : 6 * count;
    return out.Append(bytes, static_cast<std::int64_t>(length));
}

}  // namespace

int AppendJsonDecoded(std::string_view text, std::uint32_t codePage, ByteString& out) {
    while (true) {
        const std::size_t backslash = text.find('\\');
        if (backslash == std::string_view::npos || backslash + 1 == text.size()) {
            return out.Append(text);
        }
        RETURN_IF_ERROR(out.Append(text.substr(0, backslash)));
        text.remove_prefix(backslash);
        std::size_t used = 0;
        if (const std::size_t letter = kJsonEscapeLetters.find(text[1]);
            letter != std::string_view::npos) {
            RETURN_IF_ERROR(out.AppendChar(kJsonEscapedCharacters[letter]));
            used = 2;
        } else {
            RETURN_IF_ERROR(AppendUnicodeEscape(text, codePage, out, used));
        }
        if (used == 0) {
            RETURN_IF_ERROR(out.Append(text.substr(0, 2)));
            used = 2;
        }
        text.remove_prefix(used);
    }
}
