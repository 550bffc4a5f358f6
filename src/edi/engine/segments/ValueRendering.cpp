// Single values as EDI text: escaped and filled.
#include <algorithm>

#include "edi/engine/segments/SegmentRendering.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNulInValue{1099, "A value contains a NUL byte, which EDI cannot hold."};

int ReportByte(char byte, ObjectBase* owner) {
    if (owner == nullptr) {
        return 1099;
    }
    if (byte == '\0') {
        return owner->ReportFailure(kNulInValue);
    }
    const std::string_view shown(&byte, 1);
    return owner->ReportFailure(
        1099, {"A delimiter is present in the document (", shown,
               "), but no release character has been set, or this standard does not support it. If "
               "the standard allows for a release character, define it, or remove the delimiter (",
               shown, ") from the values to translate this document."});
}

bool IsLineEnd(char byte) {
    return byte == '\r' || byte == '\n';
}

// Where lines are segments, readers take either line end for the end of one.
[[gnu::always_inline]] inline bool NeedsEscape(char byte, const EdiDelimiters& delimiters) {
    const char terminator = delimiters.segmentTerminator;
    if (static_cast<unsigned char>(byte) > '\r') {
        return delimiters.IsAnyDelimiter(byte);
    }
    return delimiters.IsAnyDelimiter(byte) || byte == '\0' ||
           (IsLineEnd(byte) && (terminator == '\0' || IsLineEnd(terminator)));
}

// --- HL7 ---

// .br, .sp2, .in-4 and their like, without the dot. Some senders write them in capitals.
bool IsFormattingCommand(std::string_view text) {
    const std::string name = LowerCased(text.substr(0, 2));
    if (name == "br" || name == "fi" || name == "nf" || name == "ce") {
        return text.size() == 2;
    }
    return (name == "sp" || name == "in" || name == "ti" || name == "sk") &&
           text.find_first_not_of(" +-0123456789", 2) == std::string_view::npos;
}

// What stands between the two escape characters.
bool IsWellFormedSequence(std::string_view text) {
    const std::string_view rest = text.substr(1);
    switch (text.front()) {
        case 'H':
        case 'N':
        case 'P':  // a truncation character, since HL7 2.7
            return rest.empty();
        case 'X':
        case 'C':
        case 'M':
            return !rest.empty() && rest.size() % 2 == 0 &&
                   std::all_of(rest.begin(), rest.end(), IsHexDigit);
        case '.':
            return IsFormattingCommand(rest);
        default:
            return text.front() == 'Z';
    }
}

// Of a formatting or character sequence at the start of the text, which begins with the escape
// character; 0 for anything else, such as the folder in C:\Charts\a.pdf.
std::size_t SequenceLength(std::string_view text, const EdiDelimiters& delimiters) {
    std::size_t end = 1;
    while (end < text.size() && !NeedsEscape(text[end], delimiters)) {
        ++end;
    }
    const bool isClosed = end > 1 && end < text.size() && text[end] == delimiters.releaseCharacter;
    return isClosed && IsWellFormedSequence(text.substr(1, end - 1)) ? end + 1 : 0;
}

std::string_view Hl7EscapeOf(char byte, const EdiDelimiters& delimiters) {
    return byte == delimiters.releaseCharacter        ? "E"
           : byte == delimiters.elementSeparator      ? "F"
           : byte == delimiters.componentSeparator    ? "S"
           : byte == delimiters.subComponentSeparator ? "T"
           : byte == delimiters.repetitionSeparator   ? "R"
           : byte == '\n'                             ? "X0A"
                                                      : "X0D";
}

// Writes the start of the text, which needs an escape, and takes it off.
int AppendEscape(std::string_view& text, const EdiDelimiters& delimiters, ByteString& out) {
    const char byte = text.front();
    const char release = delimiters.releaseCharacter;
    const bool isHl7 = delimiters.escapeStyle == EscapeStyle::Hl7;
    const std::size_t kept = isHl7 && byte == release ? SequenceLength(text, delimiters) : 0;
    const std::string_view taken = text.substr(0, std::max<std::size_t>(kept, 1));
    text.remove_prefix(taken.size());
    if (kept != 0) {
        return out.Append(taken);
    }
    RETURN_IF_ERROR(out.AppendChar(release));
    if (!isHl7) {
        return out.AppendChar(byte);
    }
    RETURN_IF_ERROR(out.Append(Hl7EscapeOf(byte, delimiters)));
    return out.AppendChar(release);
}

}  // namespace

int EscapeValue(std::string_view value, const EdiDelimiters& delimiters, ObjectBase* owner,
                ByteString& out) {
    while (true) {
        std::size_t plain = 0;
        while (plain < value.size() && !NeedsEscape(value[plain], delimiters)) {
            ++plain;
        }
        RETURN_IF_ERROR(out.Append(value.substr(0, plain)));
        value.remove_prefix(plain);
        if (value.empty()) {
            return 0;
        }
        if (value.front() == '\0' || delimiters.releaseCharacter == '\0') {
            return ReportByte(value.front(), owner);
        }
        RETURN_IF_ERROR(AppendEscape(value, delimiters, out));
    }
}

int FormatValue(const SchemaElement* definition, std::string_view value,
                const EdiDelimiters& delimiters, ObjectBase* owner, ByteString& out) {
    const SchemaDataType type = definition == nullptr ? SchemaDataType::None : definition->dataType;
    const auto missing = [&] {
        return std::max<std::int64_t>(
            definition->minLength - static_cast<std::int64_t>(value.size()), 0);
    };
    // Zeros would turn a missing number into a value.
    if (type == SchemaDataType::N && !value.empty()) {
        if (value.starts_with('-')) {  // the sign does not count as a digit
            RETURN_IF_ERROR(EscapeValue("-", delimiters, owner, out));
            value.remove_prefix(1);
        }
        RETURN_IF_ERROR(missing() > 0 ? out.AppendRepeat(missing(), '0') : 0);
    }
    RETURN_IF_ERROR(EscapeValue(value, delimiters, owner, out));
    const bool isFilled = type == SchemaDataType::ID || type == SchemaDataType::AN;
    return isFilled && missing() > 0 ? out.AppendRepeat(missing(), ' ') : 0;
}
