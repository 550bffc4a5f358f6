#include "runtime/text/GuidText.h"

#include "platform/system.h"

void FormatGuid(char (&out)[37], const std::uint8_t (&guid)[16]) {
    // The byte behind each pair of digits; -1 is a hyphen.
    static constexpr std::int8_t kOrder[] = {3,  2, 1, 0,  -1, 5,  4,  -1, 7,  6,
                                             -1, 8, 9, -1, 10, 11, 12, 13, 14, 15};
    char* at = out;
    for (const std::int8_t index : kOrder) {
        if (index < 0) {
            *at++ = '-';
            continue;
        }
        *at++ = "0123456789abcdef"[guid[index] >> 4];
        *at++ = "0123456789abcdef"[guid[index] & 15];
    }
    *at = 0;
}

int NewGuidText(ByteString& out) {
    std::uint8_t guid[16];
    char text[37];
    platform::FillRandom(guid, sizeof guid);
    FormatGuid(text, guid);
    return out.AssignStr(text);
}
