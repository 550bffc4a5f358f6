#include "mime/headers/HeaderFolding.h"

#include <algorithm>

#include "mime/headers/CodePages.h"

namespace {

bool EndsLine(char c) {
    return c == '\r' || c == '\n' || c == '\0';
}

// A line of white space alone is no fold: some readers take it for the end of the headers.
bool StartsWithFold(std::string_view text) {
    if (!text.starts_with("\r\n")) {
        return false;
    }
    const std::size_t next = text.find_first_not_of(" \t", 2);
    return next > 2 && next < text.size() && !EndsLine(text[next]);
}

}  // namespace

bool IsPlainHeaderText(std::string_view text) {
    return std::all_of(text.begin(), text.end(),
                       [](char c) { return (c >= ' ' && c <= '~') || IsFoldChar(c); });
}

void BlankLineEnds(ByteString& text, int start) {
    std::replace_if(text.Data() + start, text.Data() + text.Length(), EndsLine, ' ');
}

int AppendHeaderText(ByteString& out, std::string_view text) {
    const int start = out.Length();
    RETURN_IF_ERROR(out.Append(text));
    for (int at = start; at < out.Length(); ++at) {
        if (StartsWithFold(out.View().substr(at))) {
            ++at;
        } else if (EndsLine(out.CharAt(at))) {
            out.Data()[at] = ' ';
        }
    }
    return 0;
}

int AppendQuotedString(ByteString& out, std::string_view text, int codePage) {
    RETURN_IF_ERROR(out.AppendChar('"'));
    while (!text.empty()) {
        const std::string_view character = TakeCharacter(text, codePage);
        RETURN_IF_ERROR(
            out.AppendAll({character == "\"" || character == "\\" ? "\\" : "", character}));
    }
    return out.AppendChar('"');
}

int FoldHeaderText(ByteString& out, std::string_view text, int width) {
    if (width == 0) {
        return AppendHeaderText(out, text);
    }
    std::int64_t countdown = width;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char c = EndsLine(text[at]) ? ' ' : text[at];
        if (--countdown < 1 && IsBlankOrTab(c)) {
            if (at + 1 == text.size()) {
                break;
            }
            RETURN_IF_ERROR(out.Append("\r\n"));
            countdown = width;
        }
        RETURN_IF_ERROR(out.AppendChar(c));
    }
    return 0;
}

int AppendUnfolded(ByteString& out, std::string_view text) {
    const int start = out.Length();
    RETURN_IF_ERROR(out.Append(text));
    const char* end = std::remove_if(out.Data() + start, out.Data() + out.Length(),
                                     [](char c) { return c == '\r' || c == '\n'; });
    return out.SetLength(end - out.Data());
}
