#include "auth/Directives.h"

#include <algorithm>

#include "runtime/text/Quoting.h"
#include "runtime/text/TextHelpers.h"

bool DirectiveReader::Next(std::string_view& name, std::string& value) {
    const std::size_t equals = rest_.find('=');
    if (equals == rest_.npos) {
        return false;
    }
    name = rest_.substr(0, equals);
    name = Trimmed(name.substr(name.rfind(',') + 1));
    rest_ = Trimmed(rest_.substr(equals + 1));
    if (rest_.starts_with('"')) {
        value = ReadQuoted();
    } else {
        const std::size_t end = std::min(rest_.find(','), rest_.size());
        value = Trimmed(rest_.substr(0, end));
        rest_.remove_prefix(end);
    }
    return true;
}

std::string DirectiveReader::ReadQuoted() {
    std::string value;
    std::size_t at = 1;
    for (; at < rest_.size() && rest_[at] != '"'; at++) {
        if (rest_[at] == '\\' && at + 1 < rest_.size()) {
            at++;
        }
        value += rest_[at];
    }
    rest_.remove_prefix(std::min(at + 1, rest_.size()));
    return value;
}

std::string SaslGetDirective(std::string_view text, std::string_view name) {
    DirectiveReader reader(text);
    std::string_view found;
    for (std::string value; reader.Next(found, value);) {
        if (found == name) {
            return value;
        }
    }
    return {};
}

std::string QuoteDirective(std::string_view value) {
    return '"' + EscapeQuotes(value) + '"';
}
