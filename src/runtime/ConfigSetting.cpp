#include "runtime/ConfigSetting.h"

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
    if (rest.starts_with('"')) {
        rest.remove_prefix(1);
    }
    rest = rest.substr(0, rest.find_last_not_of(' ') + 1);
    if (rest.ends_with('"')) {
        rest.remove_suffix(1);
    }
    return value.Assign(rest);
}

// Collects the name up to the equals sign or the end; an index in brackets may stand anywhere in
// it.
int ConfigSetting::ParseName(std::string_view text, std::size_t& position) {
    bool inIndex = false;
    for (; position < text.size() && text[position] != '='; ++position) {
        const char c = text[position];
        if (inIndex) {
            if (c == ']' || c == ')') {
                inIndex = false;
                index = StrToInt(indexText.Data());
                indexText.StripChar(' ');
            } else {
                RETURN_IF_ERROR(indexText.AppendChar(c));
            }
        } else if (c == '[' || c == '(') {
            inIndex = true;
            indexText.Clear();
        } else {
            RETURN_IF_ERROR(name.AppendChar(c));
        }
    }
    return 0;
}

std::int64_t ConfigSetting::GetInt64() const {
    const bool hex = value.CharAt(0) == '0' && ToLowerAscii(value.CharAt(1)) == 'x';
    return hex ? HexStrToInt64(value.Data() + 2) : StrToInt64(value.Data());
}
