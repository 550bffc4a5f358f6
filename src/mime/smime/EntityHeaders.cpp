/*
 * Finds where the headers of an entity or of a multipart's part end, and reads from their fields
 * which S/MIME layer, transfer encoding and line-end treatment apply. SplitHeaders and the Peek
 * functions share EmptyLineSearch, then let a predicate decide whether the lines before the empty
 * one are headers at all; if not, an empty block makes every byte content. The other functions
 * take header lines and look only at parsed fields.
 */
#include "mime/smime/EntityHeaders.h"

#include <algorithm>

#include "mime/headers/HeaderFields.h"
#include "mime/headers/HeaderParameters.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kMostHeaderBytes = 65536;

constexpr struct {
    std::string_view smimeType;
    EntityKind kind;
} kSmimeTypes[] = {
    {"enveloped-data", EntityKind::Enveloped},
    {"compressed-data", EntityKind::Compressed},
    {"signed-data", EntityKind::SignedData},
};

// Looks for the first empty line in a text that grows, and sees each byte once.
class EmptyLineSearch {
public:
    // Call it again with the same text, grown at its end. `lineStart_` stays put while a line is
    // incomplete, so one that arrives in pieces is judged whole: after "A: b\r\n\r" it is 6 and
    // `searched_` is 7, and a further "\n" then gives 6 bytes of lines and a length of 8.
    bool Find(std::string_view text, HeaderBlock& block) {
        text = text.substr(0, kMostHeaderBytes);
        for (std::size_t end; (end = text.find('\n', searched_)) != std::string_view::npos;) {
            const std::string_view line = text.substr(lineStart_, end - lineStart_);
            if (line.empty() || line == "\r") {
                block = {text.substr(0, lineStart_), end + 1};
                return true;
            }
            searched_ = lineStart_ = end + 1;
        }
        searched_ = text.size();
        return false;
    }

private:
    std::size_t lineStart_ = 0;
    std::size_t searched_ = 0;
};

int PeekToEmptyLine(FilterInputStream& stream, HeaderBlock& block) {
    block = {};
    EmptyLineSearch search;
    std::string_view bytes;
    for (std::size_t seen = 0; seen < kMostHeaderBytes; seen = bytes.size()) {
        // Asks for one byte more than was seen; getting no more means that the stream has ended.
        // The block then stays empty, as it does when the limit is reached.
        RETURN_IF_ERROR(stream.Peek(seen + 1, bytes));
        if (bytes.size() == seen || search.Find(bytes, block)) {
            break;
        }
    }
    return 0;
}

bool AreEntityHeaders(std::string_view lines) {
    constexpr std::string_view kPrefix = "Content-";
    if (!IsHeaderBlock(lines)) {
        return false;
    }
    for (HeaderField field; NextHeaderField(lines, field);) {
        if (EqualsNoCase(field.name.substr(0, kPrefix.size()), kPrefix)) {
            return true;
        }
    }
    return false;
}

// Partners that sign a bare document leave out its empty line. EDIFACT is full of colons, but the
// only name that it can put in front of one is that of its service string.
bool ArePartHeaders(std::string_view lines) {
    const auto isNameChar = [](char c) {
        return IsAsciiLetter(c) || IsAsciiDigit(c) || c == '-' || c == '_' || c == '.';
    };
    for (HeaderField field; NextHeaderLine(lines, field);) {
        // "UNB+UNOC:3" fails on the "+" in front of its colon, so a part with such a line is
        // content from its first byte.
        const bool isField = field.hasColon && !field.name.empty() && field.name != "UNA" &&
                             std::ranges::all_of(field.name, isNameChar);
        if (!isField && !field.text.empty()) {
            return false;
        }
    }
    return true;
}

}  // namespace

int EntityType::Parse(std::string_view headers) {
    *this = {};
    HeaderField field;
    if (!FindHeaderField(headers, "Content-Type", field)) {
        return 0;
    }
    ByteString mediaType;
    RETURN_IF_ERROR(StripComments(field.mainValue, mediaType));
    ParameterValue value;
    RETURN_IF_ERROR(FindHeaderParameter(field.parameters, "micalg", value));
    micalg = std::move(value.text);
    if (mediaType.EqualsNoCase("multipart/signed")) {
        kind = EntityKind::MultipartSigned;
        return FindBoundary(field.parameters, true, boundary);
    }
    if (mediaType.EqualsNoCase("application/pkcs7-mime") ||
        mediaType.EqualsNoCase("application/x-pkcs7-mime")) {
        ParameterValue smimeType;
        RETURN_IF_ERROR(FindHeaderParameter(field.parameters, "smime-type", smimeType));
        for (const auto& row : kSmimeTypes) {
            // Keeps `kind` when the row does not match, so a missing or unknown smime-type leaves
            // it at Content.
            kind = smimeType.text.EqualsNoCase(row.smimeType) ? row.kind : kind;
        }
    }
    return 0;
}

TransferEncoding TransferEncodingOf(std::string_view headers) {
    HeaderField field;
    // Without the field the encoding is 7bit, the default of MIME.
    return FindHeaderField(headers, "Content-Transfer-Encoding", field)
               ? TransferEncodingCode(field.mainValue)
               : TransferEncoding::SevenBit;
}

bool MayChangeLineEnds(std::string_view headers) {
    constexpr std::string_view kMultipart = "multipart/";
    HeaderField field;
    if (FindHeaderField(headers, "Content-Transfer-Encoding", field)) {
        const TransferEncoding encoding = TransferEncodingCode(field.mainValue);
        // A label decides alone; the media type counts only when there is none.
        return encoding == TransferEncoding::SevenBit || encoding == TransferEncoding::EightBit;
    }
    const std::string_view type = FindHeaderField(headers, "Content-Type", field)
                                      ? Trimmed(field.mainValue)
                                      : std::string_view();
    // Without a Content-Type the empty `type` is no multipart and the answer is true; for
    // "multipart/mixed" it is false.
    return !EqualsNoCase(type.substr(0, kMultipart.size()), kMultipart) ||
           EqualsNoCase(type, "multipart/report");
}

HeaderBlock SplitHeaders(std::string_view entity) {
    HeaderBlock block;
    // A rejected block is replaced whole, so that its length is 0 too and a caller who skips that
    // many bytes loses no content.
    return EmptyLineSearch().Find(entity, block) && AreEntityHeaders(block.lines) ? block
                                                                                  : HeaderBlock{};
}

int PeekHeaders(FilterInputStream& stream, HeaderBlock& block) {
    RETURN_IF_ERROR(PeekToEmptyLine(stream, block));
    block = AreEntityHeaders(block.lines) ? block : HeaderBlock{};
    return 0;
}

int PeekPartHeaders(FilterInputStream& stream, HeaderBlock& block) {
    RETURN_IF_ERROR(PeekToEmptyLine(stream, block));
    // A part that starts with its empty line has no lines to reject, so the block keeps the length
    // of that line: 2 with CR LF.
    block = ArePartHeaders(block.lines) ? block : HeaderBlock{};
    return 0;
}
