#include "as2/As2Text.h"

#include <algorithm>

#include "crypto/symmetric/hash/HashObject.h"
#include "http/HttpText.h"
#include "http/HttpUrl.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/codec/Escapes.h"
#include "runtime/text/GuidText.h"
#include "runtime/text/Quoting.h"
#include "runtime/text/TextHelpers.h"

int AppendHeaderValueQuoted(std::string_view value, ByteString& out) {
    if (value.find_first_of(" \\\"") == value.npos) {
        return out.Append(value);
    }
    return out.AppendAll({"\"", EscapeQuotes(value), "\""});
}

int UnquoteHeaderValue(std::string_view value, ByteString& out) {
    return value.empty() ? 0 : UnquoteHeaderText(value, out);
}

int UnquoteHeaderText(std::string_view value, ByteString& out) {
    if (!value.starts_with('"')) {
        return out.Assign(value);
    }
    value = Trimmed(value).substr(1);
    value.remove_suffix(value.ends_with('"') ? 1 : 0);
    std::string plain;
    for (std::size_t at = 0; at < value.size(); ++at) {
        const std::string_view pair = value.substr(at, 2);
        at += pair == "\\\"" || pair == "\\\\" ? 1 : 0;
        plain += value[at];
    }
    return out.Assign(plain);
}

int GetHeaderValueParameter(std::string_view value, std::string_view name, ByteString& out) {
    ParameterValue parameter;
    RETURN_IF_ERROR(
        FindHeaderParameter(value, name, parameter, kNoCodePage, UnquotedValue::KeepsBlanks));
    out = std::move(parameter.text);
    return 0;
}

std::string_view WithoutAngleBrackets(std::string_view id) {
    id.remove_prefix(id.starts_with('<') ? 1 : 0);
    id.remove_suffix(id.ends_with('>') ? 1 : 0);
    return id;
}

std::string MediaTypeOf(std::string_view headers) {
    HeaderField field;
    ByteString type;
    if (FindHeaderField(headers, "Content-Type", field) &&
        StripComments(field.mainValue, type) != 0) {
        throw std::bad_alloc();  // an empty text must not pass for the type
    }
    type.ToLower();
    return std::string(type.View());
}

std::string WithEmptyLine(std::string_view headers) {
    std::string block(headers);
    while (!block.ends_with("\r\n\r\n")) {
        block += "\r\n";
    }
    return block;
}

int NewMessageIdAt(std::string_view domain, ByteString& id) {
    constexpr std::string_view kForbidden = "\"()<>[]:;@,. \t\r\n";
    std::string safe(domain);
    std::ranges::replace_if(
        safe, [&](char c) { return kForbidden.find(c) != kForbidden.npos; }, '_');
    ByteString guid;
    RETURN_IF_ERROR(NewGuidText(guid));
    id.Clear();
    return id.AppendAll({guid.View(), "@", safe});
}

std::string EscapeFileName(std::string_view text) {
    std::string name;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < ' ' || byte == 0x7F || c == '/' || c == '\\' || (c == '.' && name.empty())) {
            char escape[3];
            name.append(escape, WriteEscape('%', c, escape));
        } else {
            name += c;
        }
    }
    return name;
}

int HashLogName(std::string_view text, ByteString& out) {
    RETURN_IF_ERROR(Sha1Digest(out, text.data(), std::ssize(text)));
    return out.HexEncodeInPlace(true);
}

int SanitizeFileNameText(std::string_view text, bool stopsAtDot, ByteString& out) {
    for (const char c : stopsAtDot ? text.substr(0, text.find('.')) : text) {
        if (IsAsciiLetter(c) || IsAsciiDigit(c) || c == '_' || c == '-') {
            RETURN_IF_ERROR(out.AppendChar(c));
        }
    }
    return 0;
}

std::string MaskedUrl(std::string_view url) {
    return MaskUrlPassword(url, '*');
}

std::string MaskSecretHeaders(std::string_view headers) {
    std::string masked(headers);
    std::string_view rest = headers;
    for (HeaderField field; NextHeaderField(rest, field);) {
        const bool isSecret = !field.value.empty() && IsSecretHeader(field.name);
        if (isSecret || field.value.find("://") != field.value.npos) {
            masked.replace(
                static_cast<std::size_t>(field.value.data() - headers.data()), field.value.size(),
                isSecret ? std::string(field.value.size(), '*') : MaskedUrl(field.value));
        }
    }
    return masked;
}
