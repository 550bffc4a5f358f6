/*
 * Maps charset names to code pages, converts between pages by way of UTF-16, and takes single
 * characters off the front of a text. ISO-2022-JP is measured here, other pages by the platform.
 */
#include "mime/headers/CodePages.h"

#include <cstdint>

#include "platform/text/multibyte.h"
#include "platform/text/text.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

// An escape to double bytes, four bytes of text and the next escape give a length of 7. If white
// space or the end comes before another escape, the escape byte counts alone, so a broken stretch
// cannot swallow the text behind it.
std::size_t Iso2022JpLength(std::string_view text) {
    if (text.starts_with("\x1B(B") || text.starts_with("\x1B(J")) {
        return 3;
    }
    const std::size_t end = text[0] == '\x1B' ? text.find_first_of("\x1B \t\r\n", 1) : text.npos;
    return end != text.npos && text[end] == '\x1B' ? end : 1;
}

bool IsIso2022Jp(int codePage) {
    return codePage >= 50220 && codePage <= 50222;
}

}  // namespace

int CodePageOfCharset(std::string_view charset) {
    constexpr std::size_t kLongestName = 64;
    // `iso-8859-1*en` is looked up as `iso-8859-1`.
    charset = charset.substr(0, charset.find('*'));
    if (EqualsNoCase(charset, "utf8")) {  // no registered name, but a common one
        return platform::kUtf8CodePage;
    }
    return charset.size() > kLongestName ? kNoCodePage
                                         : CharsetToCodePage(ByteString(charset).Data());
}

bool IsConvertible(int codePage) {
    return codePage >= 0 && platform::IsKnownCodePage(static_cast<std::uint32_t>(codePage));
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
        // The length is in bytes, the call wants 16-bit units.
        result = out.AssignFromWideN(wide.WideView().data(), wide.Length() / 2, to);
    }
    // Only a failed conversion falls back to the bytes; other errors reach the caller.
    return result == kConversionFailed ? out.Assign(bytes) : result;
}

std::string_view TakeCharacter(std::string_view& text, int codePage) {
    const std::size_t length =
        IsIso2022Jp(codePage)
            ? Iso2022JpLength(text)
            : platform::CharacterLength(static_cast<std::uint32_t>(codePage), text);
    const std::string_view character = text.substr(0, length);
    // Uses the size of the view, which substr has cut to what is left, not the measured length.
    text.remove_prefix(character.size());
    return character;
}
