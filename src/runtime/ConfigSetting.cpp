#include "runtime/ConfigSetting.h"

#include <algorithm>

int ConfigSetting::Parse(const char* text) {
    name.Clear();
    value.Clear();
    indexText.Clear();
    index = -1;
    isQuery = false;
    if (text == nullptr) {
        return 0;
    }
    const std::string_view request(text);
    std::size_t position = 0;
    RETURN_IF_ERROR(ParseName(request, position));
    if (position == request.size()) {
        isQuery = true;
        return 0;
    }
    std::string_view rest = request.substr(position + 1);
    if (rest.empty()) {
        return 0;
    }
    name.StripChar(' ');
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    rest = rest.substr(0, rest.find_last_not_of(' ') + 1);
    if (rest == "\"") {
        return value.Assign(rest);  // alone it is the value, such as a delimiter
    }
    if (rest.starts_with('"')) {
        rest.remove_prefix(1);
    }
    if (rest.ends_with('"')) {
        rest.remove_suffix(1);
    }
    return value.Assign(rest);
}

// Collects the name up to the equals sign or the end. An index in brackets may stand anywhere in
// it; one that is never closed counts for nothing.
int ConfigSetting::ParseName(std::string_view text, std::size_t& position) {
    std::size_t indexStart = std::string_view::npos;
    for (; position < text.size() && text[position] != '='; ++position) {
        const char c = text[position];
        if (indexStart == std::string_view::npos) {
            if (c == '[' || c == '(') {
                indexStart = position + 1;
            } else {
                RETURN_IF_ERROR(name.AppendChar(c));
            }
        } else if (c == ']' || c == ')') {
            RETURN_IF_ERROR(indexText.Assign(text.substr(indexStart, position - indexStart)));
            index = StrToInt(indexText.Data());
            indexText.StripChar(' ');
            indexStart = std::string_view::npos;
        }
    }
    return 0;
}

std::int64_t ConfigSetting::GetInt64() const {
    const bool hex = value.CharAt(0) == '0' && ToLowerAscii(value.CharAt(1)) == 'x';
    return hex ? HexStrToInt64(value.Data() + 2) : StrToInt64(value.Data());
}
