#include "xml/XmlEscape.h"

namespace {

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
    while (!text.empty()) {
        const std::size_t special = text.find_first_of("<>&'\"");
        RETURN_IF_ERROR(out.Append(text.substr(0, special)));
        if (special == std::string_view::npos) {
            break;
        }
        RETURN_IF_ERROR(out.Append(EntityOf(text[special])));
        text.remove_prefix(special + 1);
    }
    return 0;
}
