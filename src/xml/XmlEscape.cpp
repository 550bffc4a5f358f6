#include "xml/XmlEscape.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::array<bool, 256> MakeMarkupBytes() {
    std::array<bool, 256> bytes{};
    for (const char c : {'<', '>', '&', '\'', '"'}) {
        bytes[static_cast<unsigned char>(c)] = true;
    }
    return bytes;
}
constexpr std::array<bool, 256> kMarkupBytes = MakeMarkupBytes();

std::string_view EntityOf(char c) {
    switch (c) {
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '&':
            return "&amp;";
        case '\'':
            return "&apos;";
        default:
            return "&quot;";
    }
}

}  // namespace

int XmlEscape(std::string_view text, ByteString& out) {
    const auto isMarkup = [](char c) { return kMarkupBytes[static_cast<unsigned char>(c)]; };
    const char* at = text.data();
    const char* const end = at + text.size();
    while (true) {
        const char* const special = std::find_if(at, end, isMarkup);
        RETURN_IF_ERROR(out.Append(at, special - at));
        if (special == end) {
            return 0;
        }
        RETURN_IF_ERROR(out.Append(EntityOf(*special)));
        at = special + 1;
    }
}
