/*
 * Tidies header text and classifies a MIME entity by it. The line helpers look only at the
 * characters, while the lookups go through the header parsers. The predicates build on those
 * lookups and ask for a parameter where the media type alone does not decide. No state is kept
 * between calls.
 */
#include "as2/receiver/EntityText.h"

#include <algorithm>
#include <new>

#include "as2/As2Text.h"
#include "as2/exchange/CemRequestRecord.h"
#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderParameters.h"
#include "mime/smime/EntityHeaders.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kRelatedType = "multipart/related";

}  // namespace

std::string OneLine(std::string_view text) {
    std::string line(text);
    // Each character is replaced on its own, so CR LF becomes two blanks and the length stays the
    // same.
    std::ranges::replace_if(
        line, [](char c) { return c == '\r' || c == '\n' || c == '\0'; }, ' ');
    return line;
}

bool NextNonEmptyLine(std::string_view& text, std::string_view& line) {
    // With only line breaks left, the search gives npos, and min turns that into the whole length.
    // From "\r\nA: 1\r\nB: 2" the line is "A: 1", and "\r\nB: 2" remains for the next call.
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(line.size());
    return !line.empty();
}

std::string WithoutEmptyLines(std::string_view headers) {
    std::string lines;
    for (std::string_view line; NextNonEmptyLine(headers, line);) {
        lines.append(line).append("\r\n");
    }
    return lines;
}

std::string HeaderValueOf(std::string_view headers, std::string_view field) {
    HeaderField found;
    std::string value(FindHeaderField(headers, field, found) ? Trimmed(found.value) : "");
    // A folded value becomes one line: "a,\r\n b" gives "a, b", as the blank of the fold stays.
    std::erase_if(value, [](char c) { return c == '\r' || c == '\n'; });
    return value;
}

std::string ParameterOf(std::string_view headers, std::string_view field, std::string_view name) {
    HeaderField found;
    ParameterValue value;
    if (FindHeaderField(headers, field, found) &&
        FindHeaderParameter(found.parameters, name, value) != 0) {
        throw std::bad_alloc();  // as the string would: an empty text must not pass for the value
    }
    return std::string(value.text.View());
}

bool IsCertificateExchange(std::string_view headers) {
    const std::string type = MediaTypeOf(headers);
    // The related form counts only if its type parameter names the exchange; other related
    // messages are payloads with attachments.
    return type == kCemMediaType ||
           (type == kRelatedType &&
            EqualsNoCase(ParameterOf(headers, "Content-Type", "type"), kCemMediaType));
}

bool IsReceipt(std::string_view headers) {
    constexpr std::string_view kReport = "disposition-notification";
    const std::string type = MediaTypeOf(headers);
    // A multipart/report can carry other reports too, so its report-type has to decide.
    return type == "message/disposition-notification" ||
           (type == "multipart/report" &&
            EqualsNoCase(ParameterOf(headers, "Content-Type", "report-type"), kReport));
}

bool IsRelatedMultipart(std::string_view headers) {
    return MediaTypeOf(headers) == kRelatedType;
}

bool IsUnknownSmime(std::string_view headers) {
    const std::string type = MediaTypeOf(headers);
    EntityType known;
    // A failed parse and the kind Content both count as unknown. A certs-only entity is exempt,
    // whatever the parse says of it.
    return (type == "application/pkcs7-mime" || type == "application/x-pkcs7-mime") &&
           (known.Parse(headers) != 0 || known.kind == EntityKind::Content) &&
           !EqualsNoCase(ParameterOf(headers, "Content-Type", "smime-type"), "certs-only");
}
