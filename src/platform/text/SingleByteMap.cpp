/*
 * Converts single-byte text both ways: reading indexes a table of units by the byte, writing
 * searches a second array that lists the bytes in order of their units.
 */
#include "platform/text/SingleByteMap.h"

#include "platform/text/utf8.h"

namespace platform {

void SingleByteMap::ToUtf16(std::string_view in, Utf16Output& out) const {
    for (const char byte : in) {
        out.Put(units_[static_cast<unsigned char>(byte)]);
    }
}

void SingleByteMap::FromUtf16(std::u16string_view in, ByteOutput& out) const {
    for (const char16_t unit : in) {
        if (unit < 0x80 && units_[unit] == unit) {
            out.Put(static_cast<char>(unit));
            continue;
        }
        const int byte = FindByte(unit);
        // The question mark of an EBCDIC page is not 0x3F.
        out.Put(static_cast<char>(byte >= 0 ? byte : std::max(FindByte(u'?'), 0)));
    }
}

int SingleByteMap::FindByte(char16_t unit) const {
    // Equal units are sorted by byte, so a unit that two bytes share goes to the lower one. U+FFFD
    // is refused because it marks bytes without a character.
    const auto at = std::lower_bound(
        bytesByUnit_.begin(), bytesByUnit_.end(), unit,
        [this](std::uint8_t byte, char16_t wanted) { return units_[byte] < wanted; });
    const bool found = at != bytesByUnit_.end() && units_[*at] == unit && unit != kReplacement;
    return found ? *at : -1;
}

}  // namespace platform
