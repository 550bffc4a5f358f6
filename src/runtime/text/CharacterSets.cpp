#include "runtime/text/CharacterSets.h"

#include <algorithm>
#include <cstring>

#include "platform/text/text.h"

namespace {

constexpr std::uint8_t kFirstKana = 0xA1;
constexpr std::uint8_t kVoicedMark = 0xDE;
constexpr std::uint8_t kSemiVoicedMark = 0xDF;

// The Shift-JIS codes of the full-width forms of the bytes 0xA1 to 0xDF.
constexpr std::uint16_t kFullWidthKana[] = {
    0x8142, 0x8175, 0x8176, 0x8141, 0x8145, 0x8392, 0x8340, 0x8342,  // A1
    0x8344, 0x8346, 0x8348, 0x8383, 0x8385, 0x8387, 0x8362, 0x815B,  // A9
    0x8341, 0x8343, 0x8345, 0x8347, 0x8349, 0x834A, 0x834C, 0x834E,  // B1
    0x8350, 0x8352, 0x8354, 0x8356, 0x8358, 0x835A, 0x835C, 0x835E,  // B9
    0x8360, 0x8363, 0x8365, 0x8367, 0x8369, 0x836A, 0x836B, 0x836C,  // C1
    0x836D, 0x836E, 0x8371, 0x8374, 0x8377, 0x837A, 0x837D, 0x837E,  // C9
    0x8380, 0x8381, 0x8382, 0x8384, 0x8386, 0x8388, 0x8389, 0x838A,  // D1
    0x838B, 0x838C, 0x838D, 0x838F, 0x8393, 0x814A, 0x814B,          // D9
};
static_assert(std::size(kFullWidthKana) == kSemiVoicedMark - kFirstKana + 1);

constexpr bool IsBetween(std::uint8_t byte, std::uint8_t first, std::uint8_t last) {
    return byte >= first && byte <= last;
}

}  // namespace

bool Utf8ToUtf16(std::string_view utf8, ByteString& out) {
    const std::size_t valid = platform::ValidUtf8Length(utf8);
    return out.AssignAsWideN(utf8.substr(0, valid), platform::kUtf8CodePage) == 0 &&
           valid == utf8.size();
}

bool Utf16ToUtf8(std::string_view utf16, ByteString& out) {
    // Bytes from the wire may start at an odd address, UTF-16 units may not.
    ByteString aligned;
    if (aligned.Assign(utf16) != 0) {
        return false;
    }
    const std::u16string_view units = aligned.WideView();
    const std::size_t valid = platform::ValidUtf16Length(units);
    return out.AssignFromWideN(units.data(), static_cast<std::int64_t>(valid),
                               platform::kUtf8CodePage) == 0 &&
           valid * 2 == utf16.size();
}

bool IsSevenBit(std::string_view text) {
    constexpr std::uint64_t kHighBits = 0x8080808080808080;
    while (text.size() >= sizeof(std::uint64_t)) {
        std::uint64_t block = 0;
        std::memcpy(&block, text.data(), sizeof block);
        if ((block & kHighBits) != 0) {
            return false;
        }
        text.remove_prefix(sizeof block);
    }
    return std::all_of(text.begin(), text.end(),
                       [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

bool HalfWidthKanaToFullWidth(const char* text, std::uint8_t& lead, std::uint8_t& trail) {
    const auto kana = static_cast<std::uint8_t>(text[0]);
    if (!IsBetween(kana, kFirstKana, kSemiVoicedMark)) {
        lead = 0;
        trail = kana;
        return false;
    }
    const std::uint16_t code = kFullWidthKana[kana - kFirstKana];
    lead = static_cast<std::uint8_t>(code >> 8);
    trail = static_cast<std::uint8_t>(code);

    const auto mark = static_cast<std::uint8_t>(text[1]);
    const bool isHaRow = IsBetween(kana, 0xCA, 0xCE);
    if (mark == kVoicedMark && kana == 0xB3) {
        trail = 0x94;  // VU lies at the end of the row, not beside U
        return true;
    }
    if (mark == kVoicedMark && (isHaRow || IsBetween(kana, 0xB6, 0xC4))) {
        trail += 1;
        return true;
    }
    if (mark == kSemiVoicedMark && isHaRow) {
        trail += 2;
        return true;
    }
    return false;
}
