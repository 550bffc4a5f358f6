// The texts that the writer makes: escaped strings and clean numbers.
#include <algorithm>

#include "json/JsonDocument.h"
#include "json/JsonText.h"
#include "platform/text/text.h"
#include "runtime/text/TextHelpers.h"

namespace {

int AppendUnit(unsigned unit, ByteString& out) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    const char escape[] = {'\\',
                           'u',
                           kDigits[unit >> 12 & 15],
                           kDigits[unit >> 8 & 15],
                           kDigits[unit >> 4 & 15],
                           kDigits[unit & 15]};
    return out.Append(escape, sizeof escape);
}

bool NeedsEscape(char c, bool escapeSlash) {
    return static_cast<unsigned char>(c) < 0x20 || c == '"' || c == '\\' ||
           (c == '/' && escapeSlash);
}

int AppendEscape(char c, ByteString& out) {
    const std::size_t letter = kJsonEscapedCharacters.find(c);
    if (letter == std::string_view::npos) {
        return AppendUnit(static_cast<unsigned char>(c), out);
    }
    RETURN_IF_ERROR(out.AppendChar('\\'));
    return out.AppendChar(kJsonEscapeLetters[letter]);
}

// Escapes what JSON syntax asks for and copies all other bytes.
int AppendSyntaxEscaped(std::string_view text, bool escapeSlash, ByteString& out) {
    std::size_t copied = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (NeedsEscape(text[i], escapeSlash)) {
            RETURN_IF_ERROR(out.Append(text.substr(copied, i - copied)));
            RETURN_IF_ERROR(AppendEscape(text[i], out));
            copied = i + 1;
        }
    }
    return out.Append(text.substr(copied));
}

// Text of the default page should be UTF-8, but may be Latin-1 in fact: bytes that are not valid
// UTF-8 stand for the character with their number.
int AppendDefaultPageEscaped(std::string_view text, bool escapeSlash, ByteString& out) {
    while (!text.empty()) {
        const std::size_t valid = platform::ValidUtf8Length(text);
        RETURN_IF_ERROR(AppendSyntaxEscaped(text.substr(0, valid), escapeSlash, out));
        text.remove_prefix(valid);
        if (!text.empty()) {
            RETURN_IF_ERROR(AppendUnit(static_cast<unsigned char>(text.front()), out));
            text.remove_prefix(1);
        }
    }
    return 0;
}

}  // namespace

int JsonDocument::EscapeString(std::string_view text, std::uint32_t codePage, bool escapeSlash,
                               ByteString& out) {
    if (codePage == platform::kUtf8CodePage) {
        return AppendSyntaxEscaped(text, escapeSlash, out);
    }
    if (codePage == 0) {
        return AppendDefaultPageEscaped(text, escapeSlash, out);
    }
    // Decoded as a whole: in some pages the second byte of a character looks like a backslash.
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(text, codePage));
    for (const char16_t unit : wide.WideView()) {
        if (unit >= 0x7F) {
            RETURN_IF_ERROR(AppendUnit(unit, out));
        } else if (const char c = static_cast<char>(unit); NeedsEscape(c, escapeSlash)) {
            RETURN_IF_ERROR(AppendEscape(c, out));
        } else {
            RETURN_IF_ERROR(out.AppendChar(c));
        }
    }
    return 0;
}

int JsonDocument::NormalizeNumber(std::string_view text, ByteString& out) {
    text = Trimmed(text);
    if (text.empty()) {
        return 0;
    }
    const std::size_t first = std::min(text.find_first_not_of("-0"), text.size());
    const std::string_view rest = text.substr(first);
    if (rest.empty()) {
        return out.AppendChar('0');
    }
    if (text.substr(0, first).find('-') != std::string_view::npos) {
        RETURN_IF_ERROR(out.AppendChar('-'));
    }
    // JSON has no ".5", but EDI numbers come that way.
    if (rest.front() == '.' || rest.front() == 'e' || rest.front() == 'E') {
        RETURN_IF_ERROR(out.AppendChar('0'));
    }
    return out.Append(rest);
}
