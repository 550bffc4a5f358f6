#include "http/HttpText.h"

#include <algorithm>
#include <climits>

#include "auth/AuthText.h"
#include "http/HttpUrl.h"
#include "runtime/text/TextHelpers.h"

namespace {

bool IsAuthorizationHeader(std::string_view name) {
    return EqualsNoCase(name, "Authorization") || EqualsNoCase(name, "Proxy-Authorization");
}

bool IsCookieHeader(std::string_view name) {
    return EqualsNoCase(name, "Cookie") || EqualsNoCase(name, "Set-Cookie");
}

// Calls `visit(name, line, whole)` for each line: `whole` has its line end, and a line that
// continues a header comes with the name of that header.
template <class Visitor>
void ForEachHeaderLine(std::string_view lines, Visitor&& visit) {
    std::string_view name;
    while (!lines.empty()) {
        const std::string_view before = lines;
        const std::string_view line = TakeLine(lines);
        if (const HeaderLine header = SplitHttpHeader(line); !header.name.empty()) {
            name = header.name;
        }
        visit(name, line, before.substr(0, before.size() - lines.size()));
    }
}

// The lines of the headers that have this name, or of all others.
std::string SelectHeader(std::string_view lines, std::string_view wanted, bool hasName) {
    std::string kept;
    ForEachHeaderLine(lines, [&](std::string_view name, std::string_view, std::string_view whole) {
        if (EqualsNoCase(name, wanted) == hasName) {
            kept += whole;
        }
    });
    return kept;
}

}  // namespace

std::string_view TakeLine(std::string_view& text) {
    const std::string_view line = TakeUntil(text, '\n');
    return line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
}

int LeadingNumber(std::string_view text) {
    std::int64_t number = 0;
    for (std::size_t i = 0; i < text.size() && IsAsciiDigit(text[i]); ++i) {
        number = std::min<std::int64_t>(number * 10 + (text[i] - '0'), INT_MAX);
    }
    return static_cast<int>(number);
}

bool HasToken(std::string_view list, std::string_view word) {
    while (!list.empty()) {
        if (EqualsNoCase(Trimmed(TakeUntil(list, ',')), word)) {
            return true;
        }
    }
    return false;
}

HeaderLine SplitHttpHeader(std::string_view line) {
    if (!line.empty() && static_cast<unsigned char>(line.front()) <= ' ') {
        return {{}, line.substr(1)};
    }
    bool quoted = false;
    for (std::size_t i = 0; i < line.size(); ++i) {
        quoted ^= line[i] == '"';
        if (line[i] == ':' && !quoted) {
            const std::size_t value = std::min(line.find_first_not_of(" \t", i + 1), line.size());
            // Some servers leave a blank before the colon too.
            return {Trimmed(line.substr(0, i)), line.substr(value)};
        }
    }
    return {line, {}};
}

bool IsSafeHeaderValue(std::string_view value) {
    return std::ranges::none_of(value, [](char c) { return c == '\r' || c == '\n' || c == 0; });
}

bool IsSafeHeaderBlock(std::string_view lines) {
    while (!lines.empty()) {
        const std::string_view line = TakeLine(lines);
        if (line.empty() || !IsSafeHeaderValue(line)) {
            return false;
        }
    }
    return true;
}

void NormalizeHeaderBlockEnd(std::string& lines) {
    while (lines.ends_with('\n')) {
        lines.resize(lines.size() - (lines.ends_with("\r\n") ? 2 : 1));
    }
    if (!lines.empty()) {
        lines += "\r\n";
    }
}

bool HasHeader(std::string_view lines, std::string_view wanted) {
    bool isThere = false;
    ForEachHeaderLine(lines, [&](std::string_view name, std::string_view, std::string_view) {
        isThere |= EqualsNoCase(name, wanted);
    });
    return isThere;
}

std::string WithoutHeader(std::string_view lines, std::string_view name) {
    return SelectHeader(lines, name, false);
}

std::string OnlyHeader(std::string_view lines, std::string_view name) {
    return SelectHeader(lines, name, true);
}

bool IsSecretHeader(std::string_view name) {
    return IsAuthorizationHeader(name) || IsCookieHeader(name);
}

// A value of one word is all secret.
std::string MaskAuthorization(std::string_view value) {
    const std::size_t blank = Trimmed(value).find(' ');
    const std::size_t shown = blank == value.npos ? 0 : blank + 1;
    return std::string(value.substr(0, shown)).append(value.size() - shown, 'x');
}

std::string MaskHeaderValue(std::string_view name, std::string_view value) {
    if (IsAuthorizationHeader(name)) {
        return MaskAuthorization(value);
    }
    if (IsCookieHeader(name)) {
        return std::string(value.size(), 'x');
    }
    const bool isUrl = EqualsNoCase(name, "Location") || EqualsNoCase(name, "Referer");
    return isUrl ? MaskUrlPassword(value) : std::string(value);
}

std::string MaskHeaderLines(std::string_view lines) {
    std::string masked;
    ForEachHeaderLine(lines,
                      [&](std::string_view name, std::string_view line, std::string_view whole) {
                          const HeaderLine header = SplitHttpHeader(line);
                          masked += line.substr(0, line.size() - header.value.size());
                          if (header.name.empty() && IsSecretHeader(name)) {
                              masked.append(header.value.size(), 'x');
                          } else {
                              masked += MaskHeaderValue(name, header.value);
                          }
                          masked += whole.substr(line.size());
                      });
    return masked;
}

std::string PrintableCopy(std::string_view bytes) {
    std::string text;
    for (const char c : bytes) {
        const auto byte = static_cast<unsigned char>(c);
        if (c == '\r' || c == '\n' || (byte >= 0x20 && byte <= 0x7F)) {
            text += c;
        } else {
            text += FormatText("0x%x", byte);
        }
    }
    return text;
}
