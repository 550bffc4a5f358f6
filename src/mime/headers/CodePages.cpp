#include "mime/headers/CodePages.h"

#include <cstdint>

#include "platform/text/text.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

std::size_t Utf8Length(std::string_view text) {
    std::size_t length = 1;
    const bool isLead = static_cast<std::uint8_t>(text[0]) >= 0xC0;
    while (isLead && length < 4 && length < text.size() && (text[length] & 0xC0) == 0x80) {
        ++length;
    }
    return length;
}

std::size_t Iso2022JpLength(std::string_view text) {
    if (text.starts_with("\x1B(B") || text.starts_with("\x1B(J")) {
        return 3;
    }
    const std::size_t end = text[0] == '\x1B' ? text.find_first_of("\x1B \t\r\n", 1) : text.npos;
    return end != text.npos && text[end] == '\x1B' ? end : 1;
}

std::size_t CharacterLength(std::string_view text, int codePage) {
    const auto lead = static_cast<std::uint8_t>(text[0]);
    const char second = text.size() > 1 ? text[1] : '\0';
    // No double-byte page has a second byte below the digits.
    const bool isPair = lead > 0x80 && static_cast<std::uint8_t>(second) >= '0';
    switch (codePage) {
        case 0:
        case 65001:
            return Utf8Length(text);
        case kShiftJisCodePage:
            return isPair && (lead <= 0x9F || lead >= 0xE0) ? 2 : 1;
        case 20932:  // EUC-JP
            return !isPair ? 1 : lead == 0x8F ? 3 : 2;
        case 54936:  // GB18030
            return !isPair ? 1 : IsAsciiDigit(second) ? 4 : 2;
        case 936:
        case 949:
        case 950:
        case 1361:
        case 20936:
        case 20949:
        case 51936:
        case 51949:
            return isPair ? 2 : 1;
        case 50220:
        case 50221:
        case 50222:
            return Iso2022JpLength(text);
        case 1200:  // UTF-16
            return (second & 0xFC) == 0xD8 ? 4 : 2;
        case 1201:
            return (lead & 0xFC) == 0xD8 ? 4 : 2;
        case 12000:  // UTF-32
        case 12001:
            return 4;
        default:
            return 1;
    }
}

}  // namespace

int CodePageOfCharset(std::string_view charset) {
    constexpr std::size_t kLongestName = 64;
    charset = charset.substr(0, charset.find('*'));
    return charset.size() > kLongestName ? kNoCodePage
                                         : CharsetToCodePage(ByteString(charset).Data());
}

int ConvertCodePage(std::string_view bytes, int source, int target, ByteString& out) {
    const std::uint32_t from = platform::ResolveCodePage(static_cast<std::uint32_t>(source));
    const std::uint32_t to = platform::ResolveCodePage(static_cast<std::uint32_t>(target));
    if (source < 0 || target < 0 || from == to) {
        return out.Assign(bytes);
    }
    ByteString wide;
    int result = wide.AssignAsWideN(bytes, from);
    if (result == 0) {
        result = out.AssignFromWideN(wide.WideView().data(), wide.Length() / 2, to);
    }
    return result == kConversionFailed ? out.Assign(bytes) : result;
}

std::string_view TakeCharacter(std::string_view& text, int codePage) {
    const std::string_view character = text.substr(0, CharacterLength(text, codePage));
    text.remove_prefix(character.size());
    return character;
}
