#include "edi/engine/segments/SegmentRendering.h"

#include "edi/engine/segments/EdiEscapes.h"
#include "edi/schema/SchemaModel.h"

namespace {

// The letter between the two escape characters of HL7; 0 for a byte that needs none.
char Hl7EscapeLetter(char byte, const EdiDelimiters& delimiters) {
    const struct {
        char delimiter, letter;
    } kLetters[] = {{delimiters.elementSeparator, 'F'},
                    {delimiters.componentSeparator, 'S'},
                    {delimiters.subComponentSeparator, 'T'},
                    {delimiters.repetitionSeparator, 'R'},
                    {delimiters.releaseCharacter, 'E'}};
    for (const auto& entry : kLetters) {
        if (byte == entry.delimiter && byte != 0) {
            return entry.letter;
        }
    }
    return 0;
}

int AppendHl7(std::string_view value, const EdiDelimiters& delimiters, ByteString& out) {
    const char escape = delimiters.releaseCharacter;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] == escape) {
            const std::size_t length = Hl7FormattingLength(value.substr(i), delimiters);
            if (length != 0) {
                RETURN_IF_ERROR(out.Append(value.substr(i, length)));
                i += length - 1;
                continue;
            }
        }
        const char letter = Hl7EscapeLetter(value[i], delimiters);
        if (letter != 0) {
            const char sequence[] = {escape, letter, escape};
            RETURN_IF_ERROR(out.Append(sequence, 3));
        } else if (value[i] == '\r') {
            RETURN_IF_ERROR(out.AppendChar(escape));
            RETURN_IF_ERROR(out.Append("X0D"));
            RETURN_IF_ERROR(out.AppendChar(escape));
        } else {
            RETURN_IF_ERROR(out.AppendChar(value[i]));
        }
    }
    return 0;
}

int ReportDelimiter(char byte, ObjectBase* owner) {
    if (owner == nullptr) {
        return 1099;
    }
    const std::string_view shown(&byte, 1);
    return owner->ReportFailure(
        1099, {"A delimiter is present in the document (", shown,
               "), but no release character has been set, or this standard does not support it. If "
               "the standard allows for a release character, define it, or remove the delimiter (",
               shown, ") from the values to translate this document."});
}

int RenderComponentValue(const EdiComponentValue& component, const EdiDelimiters& delimiters,
                         bool keepAll, ObjectBase* owner, ByteString& out) {
    // Documents may have parts where the schema knows of none, and the other way round.
    if (!component.FirstSubComponent()) {
        const SchemaElement* definition =
            component.IsComposite() ? nullptr : component.Definition();
        const bool optional = definition == nullptr || definition->IsOptional();
        return optional && component.Value().empty()
                   ? 0
                   : FormatValue(definition, component.Value(), delimiters, owner, out);
    }
    int left = keepAll ? component.SubComponentCount() : component.TrimmedSubComponentCount();
    for (EdiComponentValue child = component.FirstSubComponent(); left > 0; child = child.Next()) {
        RETURN_IF_ERROR(RenderComponentValue(child, delimiters, keepAll, owner, out));
        if (--left > 0) {
            RETURN_IF_ERROR(out.AppendChar(delimiters.subComponentSeparator));
        }
    }
    return 0;
}

int RenderElement(const EdiElement& element, const EdiDelimiters& delimiters, bool keepAll,
                  ObjectBase* owner, ByteString& out) {
    int left = keepAll ? element.RepetitionCount() : element.TrimmedRepetitionCount();
    if (left == 0 || (keepAll && left == 1)) {
        return RenderElementValue(element, delimiters, keepAll, owner, out);
    }
    for (EdiElement each = element.FirstRepetition(); left > 0; each = each.NextRepetition()) {
        RETURN_IF_ERROR(RenderElementValue(each, delimiters, keepAll, owner, out));
        if (--left > 0) {
            RETURN_IF_ERROR(out.AppendChar(delimiters.repetitionSeparator));
        }
    }
    return 0;
}

// In records without separators only its position tells a field from others.
int RenderField(const SchemaElement& definition, std::string_view value,
                const EdiDelimiters& delimiters, ByteString& out) {
    const std::int64_t start = out.Length();
    RETURN_IF_ERROR(value.empty() ? 0 : FormatValue(&definition, value, delimiters, nullptr, out));
    const std::int64_t missing = definition.GetMaxLength() - (out.Length() - start);
    return missing > 0 ? out.AppendRepeat(missing, ' ') : 0;
}

int RenderElementAt(const EdiSegment& segment, int index, const EdiDelimiters& delimiters,
                    bool keepAll, ByteString& out) {
    std::string_view value;
    const SchemaSegment* bound = segment.Definition();
    const SchemaElement* definition = bound == nullptr ? nullptr : bound->GetElement(index);
    if (delimiters.elementSeparator == 0 && definition != nullptr) {
        return RenderField(*definition, segment.GetElement(index).Value(), delimiters, out);
    }
    const bool isPlain = segment.GetPlainValue(index, value) &&
                         (definition == nullptr || !definition->IsComposite());
    if (!isPlain) {
        return RenderElement(segment.GetElement(index), delimiters, keepAll, segment.Owner(), out);
    }
    // As most are, and without the detour over handles.
    const bool isLeftOut = value.empty() && (definition == nullptr || definition->IsOptional());
    return isLeftOut ? 0 : FormatValue(definition, value, delimiters, segment.Owner(), out);
}

}  // namespace

int EscapeValue(std::string_view value, const EdiDelimiters& delimiters, ObjectBase* owner,
                ByteString& out) {
    if (delimiters.escapeStyle == EscapeStyle::Hl7 && delimiters.releaseCharacter != 0) {
        return AppendHl7(value, delimiters, out);
    }
    std::size_t written = 0;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (!delimiters.IsAnyDelimiter(value[i])) {
            continue;
        }
        RETURN_IF_ERROR(out.Append(value.substr(written, i - written)));
        written = i;
        if (delimiters.releaseCharacter == 0) {
            return ReportDelimiter(value[i], owner);
        }
        RETURN_IF_ERROR(out.AppendChar(delimiters.releaseCharacter));
    }
    return out.Append(value.substr(written));
}

int FormatValue(const SchemaElement* definition, std::string_view value,
                const EdiDelimiters& delimiters, ObjectBase* owner, ByteString& out) {
    if (definition == nullptr) {
        return EscapeValue(value, delimiters, owner, out);
    }
    const auto missing =
        static_cast<std::int64_t>(definition->minLength) - static_cast<std::int64_t>(value.size());
    switch (definition->dataType) {
        case SchemaDataType::ID:
            RETURN_IF_ERROR(out.Append(value));
            return missing > 0 ? out.AppendRepeat(missing, ' ') : 0;
        case SchemaDataType::AN:
            RETURN_IF_ERROR(EscapeValue(value, delimiters, owner, out));
            return missing > 0 ? out.AppendRepeat(missing, ' ') : 0;
        case SchemaDataType::N: {
            if (value.empty()) {
                return 0;  // zeros would turn a missing number into a value
            }
            // The sign does not count as a digit.
            const bool negative = value.starts_with('-');
            if (negative) {
                RETURN_IF_ERROR(out.AppendChar('-'));
                value.remove_prefix(1);
            }
            const std::int64_t zeros = missing + (negative ? 1 : 0);
            if (zeros > 0) {
                RETURN_IF_ERROR(out.AppendRepeat(zeros, '0'));
            }
            return out.Append(value);
        }
        case SchemaDataType::None:
        case SchemaDataType::A:
            return EscapeValue(value, delimiters, owner, out);
        default:
            return out.Append(value);
    }
}

int RenderElementValue(const EdiElement& element, const EdiDelimiters& delimiters, bool keepAll,
                       ObjectBase* owner, ByteString& out) {
    if (!element.IsComposite() && !element.FirstComponent()) {
        return element.IsOptional() && element.Value().empty()
                   ? 0
                   : FormatValue(element.Definition(), element.Value(), delimiters, owner, out);
    }
    int left = keepAll ? element.ComponentCount() : element.TrimmedComponentCount();
    for (EdiComponentValue child = element.FirstComponent(); left > 0; child = child.Next()) {
        RETURN_IF_ERROR(RenderComponentValue(child, delimiters, keepAll, owner, out));
        if (--left > 0) {
            RETURN_IF_ERROR(out.AppendChar(delimiters.componentSeparator));
        }
    }
    return 0;
}

int RenderSegment(const EdiSegment& segment, const EdiDelimiters& delimiters, int firstElement,
                  bool keepAll, ByteString& out) {
    RETURN_IF_ERROR(out.Append(segment.Tag()));
    const int count = keepAll ? segment.ElementCount() : segment.TrimmedElementCount();
    for (int i = firstElement; i < count; ++i) {
        const char separator =
            i == firstElement ? delimiters.TagEnd() : delimiters.elementSeparator;
        if (separator != 0) {
            RETURN_IF_ERROR(out.AppendChar(separator));
        }
        // The encoding characters of an HL7 header: a blank added to them would be one more.
        const bool namesDelimiters = i == firstElement && i > 0;
        RETURN_IF_ERROR(namesDelimiters ? out.Append(segment.GetElement(i).Value())
                                        : RenderElementAt(segment, i, delimiters, keepAll, out));
    }
    return delimiters.segmentTerminator == 0 ? 0 : out.AppendChar(delimiters.segmentTerminator);
}
