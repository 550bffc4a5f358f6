/*
 * Escapes text in runs: everything up to the next markup character is appended in one piece, then
 * the entity for that character, until a run reaches the end. A table built at compile time
 * decides where a run stops, and XmlEntityOf has to know an entity for each character in it.
 */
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

std::size_t PlainXmlLength(std::string_view text) {
    const auto isMarkup = [](char c) { return kMarkupBytes[static_cast<unsigned char>(c)]; };
    return static_cast<std::size_t>(std::find_if(text.begin(), text.end(), isMarkup) -
                                    text.begin());
}

}  // namespace

std::string_view XmlEntityOf(char c) {
    switch (c) {
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '&':
            return "&amp;";
        case '\'':
            return "&apos;";
        // Any character without a case of its own ends here, so only the five may be passed.
        default:
            return "&quot;";
    }
}

int XmlEscape(std::string_view text, ByteString& out) {
    while (true) {
        const std::size_t plain = PlainXmlLength(text);
        RETURN_IF_ERROR(out.Append(text.substr(0, plain)));
        if (plain == text.size()) {
            return 0;
        }
        RETURN_IF_ERROR(out.Append(XmlEntityOf(text[plain])));
        text.remove_prefix(plain + 1);
    }
}
