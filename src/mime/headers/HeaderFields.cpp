#include "mime/headers/HeaderFields.h"

#include <algorithm>

#include "mime/headers/HeaderFolding.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kNone = std::string_view::npos;

bool IsControl(char c) {
    return static_cast<unsigned char>(c) < ' ';
}

std::string_view TakeFoldedLine(std::string_view& text) {
    const bool isEmptyLine = text.starts_with('\n') || text.starts_with("\r\n");
    std::size_t end = text.find('\n');
    while (!isEmptyLine && end != kNone && end + 1 < text.size() && IsBlankOrTab(text[end + 1])) {
        end = text.find('\n', end + 1);
    }
    std::string_view line = text.substr(0, end);
    text.remove_prefix(end == kNone ? text.size() : end + 1);
    if (line.ends_with('\r')) {
        line.remove_suffix(1);
    }
    return line;
}

std::size_t FindColon(std::string_view line) {
    bool quoted = false;
    for (std::size_t at = 0; at < line.size(); ++at) {
        quoted = quoted != (line[at] == '"');
        if (line[at] == ':' && !quoted) {
            return at;
        }
    }
    return kNone;
}

// Folds, TABs and the escapes of ISO-2022-JP are text; other control characters end the main value.
bool EndsMainValue(std::string_view value, std::size_t at) {
    const char c = value[at];
    if (c == '\r') {
        return !value.substr(at).starts_with("\r\n");
    }
    return c == ';' || (IsControl(c) && c != '\n' && c != '\t' && c != '\x1B');
}

void SplitValue(HeaderField& field) {
    std::string_view& value = field.value;
    value.remove_prefix(std::min(value.find_first_not_of(" \t\r\n"), value.size()));
    std::size_t at = 0;
    while (at < value.size() && !EndsMainValue(value, at)) {
        ++at;
    }
    field.mainValue = value.substr(0, at);
    while (at < value.size() && (IsControl(value[at]) || value[at] == ' ' || value[at] == ';')) {
        ++at;
    }
    field.parameters = value.substr(at);
}

}  // namespace

int HeaderField::AppendFullValue(ByteString& out) const {
    RETURN_IF_ERROR(out.Append(mainValue));
    if (parameters.empty()) {
        return 0;
    }
    RETURN_IF_ERROR(out.Append("; "));
    return out.Append(parameters);
}

bool NextHeaderLine(std::string_view& text, HeaderField& field) {
    if (text.empty()) {
        return false;
    }
    field = {};
    field.text = TakeFoldedLine(text);
    if (field.text.empty() || field.text[0] == ' ' || IsControl(field.text[0])) {
        field.value = field.text;
    } else {
        const std::size_t colon = FindColon(field.text);
        field.hasColon = colon != kNone;
        field.name = Trimmed(field.text.substr(0, colon));
        field.value = field.text.substr(field.hasColon ? colon + 1 : field.text.size());
    }
    SplitValue(field);
    return true;
}

bool NextHeaderField(std::string_view& text, HeaderField& field) {
    const bool endsWithLineEnd = text.ends_with('\n');
    while (NextHeaderLine(text, field)) {
        if (field.hasColon && !field.name.empty()) {
            return !field.value.empty() || !text.empty() || endsWithLineEnd;
        }
    }
    return false;
}

bool FindHeaderField(std::string_view headers, std::string_view name, HeaderField& field) {
    for (HeaderField next; NextHeaderField(headers, next);) {
        if (EqualsNoCase(next.name, name)) {
            field = next;
            return true;
        }
    }
    return false;
}

int GetHeaderParameter(std::string_view headers, std::string_view name, ByteString& value) {
    HeaderField field;
    if (!FindHeaderField(headers, name, field)) {
        return 0;
    }
    ByteString found;  // the headers may lie in `value`
    RETURN_IF_ERROR(field.AppendFullValue(found));
    value = std::move(found);
    return 0;
}

bool IsHeaderBlock(std::string_view text) {
    if (text.empty()) {
        return false;
    }
    for (HeaderField field; NextHeaderLine(text, field);) {
        const bool isField = field.hasColon && !field.name.empty() && IsPlainHeaderText(field.name);
        if (!isField && !field.text.empty()) {
            return false;
        }
    }
    return true;
}

bool HasMimeHeaders(std::string_view buffer) {
    const std::size_t end = buffer.find("\r\n\r\n");
    return end != kNone && IsHeaderBlock(buffer.substr(0, end));
}

int StripComments(std::string_view text, ByteString& out) {
    ByteString kept;
    while (!text.empty()) {
        const std::size_t open = std::min(text.find('('), text.size());
        RETURN_IF_ERROR(kept.Append(text.substr(0, open)));
        const std::size_t close = text.find(')', open);
        text.remove_prefix(close == kNone ? text.size() : close + 1);
    }
    kept.TrimWhitespace();
    out = std::move(kept);
    return 0;
}

void SanitizeFileName(ByteString& name) {
    if (name.Equals("..")) {
        name.Chop();
    }
    const bool isFolder = name.Equals(".");
    const auto isUnsafe = [isFolder](char c) {
        return isFolder || IsControl(c) || std::string_view("\\/\":?*<>|").find(c) != kNone;
    };
    std::replace_if(name.Data(), name.Data() + name.Length(), isUnsafe, '_');
}
