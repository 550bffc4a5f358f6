/*
 * Measures characters in multi-byte pages and steps over those that a conversion could not read.
 * The tracker's two calls alternate: first comes the stretch that was converted, whose escapes
 * leave a pair flag behind, then the remaining text, from which one character is removed. In the
 * Japanese pages a removed pair is also recoded as Shift-JIS, so that the caller can try it under
 * that page.
 */
#include "platform/text/multibyte.h"

#include <algorithm>

#include "platform/text/text.h"

namespace platform {

namespace {

// Their texts have the rows of NEC and IBM, which the system converts from Shift-JIS alone.
constexpr bool IsJapanese(std::uint32_t codePage) {
    return codePage == 20932 || codePage == 51932 || (codePage >= 50220 && codePage <= 50222);
}

constexpr bool IsIso2022(std::uint32_t codePage) {
    return codePage >= 50220 && codePage <= 50227;
}

std::size_t Utf8Length(std::string_view text) {
    std::size_t length = 1;
    const bool isLead = static_cast<std::uint8_t>(text[0]) >= 0xC0;
    while (isLead && length < 4 && length < text.size() && (text[length] & 0xC0) == 0x80) {
        ++length;
    }
    return length;
}

constexpr bool IsJisByte(std::uint8_t byte) {
    return byte > 0x20 && byte < 0x7F;
}

}  // namespace

// The result can exceed the bytes at hand, as 4 for a UTF-32 text with one byte left, so clamp it
// before cutting the text.
std::size_t CharacterLength(std::uint32_t codePage, std::string_view text) {
    const auto lead = static_cast<std::uint8_t>(text[0]);
    const auto second = static_cast<std::uint8_t>(text.size() > 1 ? text[1] : '\0');
    // No double-byte page has a second byte below the digits, and those of EUC have ASCII alone.
    const bool isPair = lead > 0x80 && second >= '0';
    const bool isEucPair = lead > 0x80 && second > 0x80;
    switch (codePage) {
        case 0:
        case kUtf8CodePage:
            return Utf8Length(text);
        case kShiftJis:
        case 10001:
            // Leads from 0xA0 to 0xDF stand alone: 0xB1 0x41 is two characters, 0x82 0xA0 is one.
            return isPair && (lead <= 0x9F || lead >= 0xE0) ? 2 : 1;
        case 20932:  // EUC-JP
        case 51932:
            return !isEucPair ? 1 : lead == 0x8F ? 3 : 2;
        case 54936:  // GB18030
            return !isPair ? 1 : second <= '9' ? 4 : 2;
        case 936:
        case 949:
        case 950:
        case 951:
        case 1361:
        case 10002:
        case 20002:
            return isPair ? 2 : 1;
        case 10003:
        case 10008:
        case 20936:
        case 20949:
        case 51936:
        case 51949:
            return isEucPair ? 2 : 1;
        case 1200:  // UTF-16
            // Little-endian text has the high byte second; 0xD8 to 0xDB there opens a surrogate
            // pair.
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

// A lead byte covers two rows: trails below 0x9F belong to the odd one, the others to the even
// one. 0x82 0xA0 gives row (0x82 - 0x70) * 2 = 0x24 and cell 0xA0 - 0x7E = 0x22. Trails skip 0x7F,
// so from 0x80 on one more is subtracted.
void ShiftJisPairToJis(std::uint8_t& lead, std::uint8_t& trail) {
    const int row = (lead - (lead < 0xA0 ? 0x70 : 0xB0)) * 2;
    if (trail < 0x9F) {
        lead = static_cast<std::uint8_t>(row - 1);
        trail = static_cast<std::uint8_t>(trail - (trail < 0x80 ? 0x1F : 0x20));
    } else {
        lead = static_cast<std::uint8_t>(row);
        trail = static_cast<std::uint8_t>(trail - 0x7E);
    }
}

void JisPairToShiftJis(std::uint8_t& row, std::uint8_t& cell) {
    if (row % 2 == 0) {
        cell = static_cast<std::uint8_t>(cell + 0x7E);
    } else {
        cell = static_cast<std::uint8_t>(cell + (cell < 96 ? 0x1F : 0x20));
    }
    // Row 94 gets lead 0x9F and row 95 gets 0xE0, which leaves out the single bytes between.
    row = static_cast<std::uint8_t>((row + 1) / 2 + (row < 95 ? 0x70 : 0xB0));
}

void UnknownCharacters::Pass(std::string_view converted) {
    if (!IsIso2022(codePage_)) {
        return;
    }
    // The Japanese form names a set, the others shift into the one that is named.
    const std::size_t last = converted.find_last_of(IsJapanese(codePage_) ? "\x1B" : "\x0E\x0F");
    // Without an escape in this stretch, the state from earlier ones still holds.
    if (last != converted.npos) {
        inPairs_ = converted[last] == '\x0E' || converted.substr(last).starts_with("\x1B$");
    }
}

void UnknownCharacters::Take(std::string_view& text) {
    auto row = static_cast<std::uint8_t>(text[0]);
    auto cell = static_cast<std::uint8_t>(text.size() > 1 ? text[1] : '\0');
    std::size_t length = std::min(CharacterLength(codePage_, text), text.size());
    if (inPairs_) {
        length = IsJisByte(row) && IsJisByte(cell) ? 2 : 1;
    } else if (length == 2 && cell < 0x80) {
        length = 1;  // rather a stray byte before a letter, or before a quote
    }
    text.remove_prefix(length);
    hasShiftJis_ = length == 2 && IsJapanese(codePage_);
    if (hasShiftJis_) {
        // EUC pairs are JIS pairs with the high bits set; those of ISO-2022 have them clear
        // already.
        row &= 0x7F;
        cell &= 0x7F;
        JisPairToShiftJis(row, cell);
        shiftJis_[0] = static_cast<char>(row);
        shiftJis_[1] = static_cast<char>(cell);
    }
}

}  // namespace platform
