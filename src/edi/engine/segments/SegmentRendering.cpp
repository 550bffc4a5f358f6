/*
 * Writes one segment as text: its tag, then elements between separators or fields of fixed width,
 * then the terminator. RenderSegment chooses the layout and runs a SegmentRenderer, which goes
 * down from elements over repetitions and components to sub-components and appends everything to
 * one shared output. Empty parts at the end of a delimited level are dropped unless keepAll is
 * set. Each step answers 0 or an error, and the first error ends the work; what was appended
 * before it stays in the output.
 */
#include "edi/engine/segments/SegmentRendering.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "edi/schema/SchemaModel.h"

namespace {

constexpr Failure kNoElementSeparator{
    1099, "The output has no element separator, or one that is also another delimiter."};
constexpr Failure kReleasedTerminator{
    1099, "The release character of the output also ends its segments."};
constexpr Failure kNoComponentSeparator{
    1099, "The document contains components, but the output has no separator for them."};
constexpr Failure kWrongBinaryLength{1099,
                                     "The element before a binary one does not have its length."};
constexpr Failure kNoSubComponentSeparator{
    1099, "The document contains sub-components, but the output has no separator for them."};

// For values that cannot be escaped, and that only the end of an element can cut.
EdiDelimiters OutermostOf(const EdiDelimiters& delimiters) {
    // The separators of inner levels and the release character are not carried over but take their
    // defaults.
    return {.segmentTerminator = delimiters.segmentTerminator,
            .elementSeparator = delimiters.elementSeparator};
}

// Keeps references to the segment, the delimiters and the output, so all three must outlive it.
// The binary element is counted from 1: with 3 the element at index 2 is meant, and 0 matches
// none.
class SegmentRenderer {
public:
    SegmentRenderer(const EdiSegment& segment, const EdiDelimiters& delimiters, bool keepAll,
                    int binaryElement, ByteString& out)
        : segment_(segment),
          delimiters_(delimiters),
          keepAll_(keepAll),
          binaryElement_(binaryElement),
          out_(out) {}

    int WriteElements(bool isHl7Header);
    int WriteRecord();

private:
    int WriteElementAt(int index);
    int WriteElement(const EdiElement& element);
    int WriteRepetition(const EdiElement& element);
    int WriteComponent(const EdiComponentValue& component);
    int WriteValue(const SchemaElement* definition, std::string_view value);
    int WriteBinary(int index);
    // What the element before it says; 0 when that is no number.
    std::size_t AnnouncedLength(int index) const;

    int WriteRecordElement(int index);
    int WriteField(const SchemaElement& definition, std::string_view value);

    // Readers would take a byte that is a wider delimiter too for that one.
    int Separate(char separator, bool isWider, const Failure& missing) {
        // Checked only when a separator is really due. A document without components can therefore
        // be written with delimiters that have none for them.
        return separator == '\0' || isWider || separator == delimiters_.releaseCharacter
                   ? segment_.ReportToOwner(missing)
                   : out_.AppendChar(separator);
    }
    const SchemaElement* DefinitionAt(int index) const {
        const SchemaSegment* definition = segment_.Definition();
        return definition == nullptr ? nullptr : definition->GetElement(index);
    }

    const EdiSegment& segment_;
    const EdiDelimiters& delimiters_;
    const bool keepAll_;
    const int binaryElement_;
    ByteString& out_;
};

// --- With separators ---

int SegmentRenderer::WriteElements(bool isHl7Header) {
    // In an HL7 header the first field is the separator itself. The loop writes that anyway, so it
    // starts with the second: "MSH", then "|", then "^~\&".
    const int first = isHl7Header ? 1 : 0;
    const int count = keepAll_ ? segment_.ElementCount() : segment_.TrimmedElementCount();
    for (int i = first; i < count; ++i) {
        // The character behind the tag can differ from the one between elements.
        const char separator = i == first ? delimiters_.TagEnd() : delimiters_.elementSeparator;
        RETURN_IF_ERROR(
            Separate(separator, delimiters_.IsSegmentTerminator(separator), kNoElementSeparator));
        // The encoding characters are not filled: a blank added to them would be one more.
        RETURN_IF_ERROR(isHl7Header && i == first
                            ? EscapeValue(segment_.GetElement(i).Value(), OutermostOf(delimiters_),
                                          segment_.Owner(), out_)
                            : WriteElementAt(i));
    }
    return 0;
}

int SegmentRenderer::WriteElementAt(int index) {
    if (index + 1 == binaryElement_) {
        return WriteBinary(index);
    }
    const SchemaElement* definition = DefinitionAt(index);
    std::string_view value;
    // A plain value whose definition is a composite still takes the long way, where
    // WriteRepetition looks at its components.
    if (!segment_.GetPlainValue(index, value) ||
        (definition != nullptr && definition->IsComposite())) {
        return WriteElement(segment_.GetElement(index));
    }
    // As most are, and without the detour over handles.
    const bool isBinary = definition != nullptr && definition->dataType == SchemaDataType::B &&
                          value.find('\0') == std::string_view::npos;
    // Bytes whose length the element before them announces go out unescaped: after "5" the value
    // "a*b*c" stays as it is. If the length does not match, this is no error here, unlike in
    // WriteBinary, and the value is formatted like others.
    return isBinary && AnnouncedLength(index) == value.size() ? out_.Append(value)
                                                              : WriteValue(definition, value);
}

// Its readers count bytes instead of looking for delimiters. They would take what follows for a
// part of it, or a part for what follows.
int SegmentRenderer::WriteBinary(int index) {
    const std::string_view value = segment_.GetElement(index).Value();
    const std::size_t announced = AnnouncedLength(index);
    // Also the case for the first element and for an announced "0": without a usable length the
    // value is written as ordinary text.
    if (announced == 0) {
        return WriteValue(DefinitionAt(index), value);
    }
    return announced == value.size() ? out_.Append(value)
                                     : segment_.ReportToOwner(kWrongBinaryLength);
}

std::size_t SegmentRenderer::AnnouncedLength(int index) const {
    std::string_view digits;
    if (index == 0 || !segment_.GetPlainValue(index - 1, digits)) {
        return 0;
    }
    std::size_t length = 0;
    const char* const end = digits.data() + digits.size();
    const std::from_chars_result read = std::from_chars(digits.data(), end, length);
    // The whole value has to be a number: "007" gives 7, but "12a", "-5", an empty value and one
    // too large for size_t give 0.
    return read.ec == std::errc() && read.ptr == end ? length : 0;
}

int SegmentRenderer::WriteElement(const EdiElement& element) {
    int left = keepAll_ ? element.RepetitionCount() : element.TrimmedRepetitionCount();
    // With nothing left the element is still passed on once, since an empty value may need
    // formatting. A trimmed count of 1 goes through the loop instead, because empty repetitions
    // may follow the first.
    if (left == 0 || (keepAll_ && left == 1)) {
        return WriteRepetition(element);
    }
    const char separator = delimiters_.repetitionSeparator;
    const bool isWider =
        separator == delimiters_.elementSeparator || delimiters_.IsSegmentTerminator(separator);
    for (EdiElement each = element.FirstRepetition(); left > 0; each = each.NextRepetition()) {
        RETURN_IF_ERROR(WriteRepetition(each));
        // Separators stand only between repetitions, so three of them get two. The count goes down
        // here and nowhere else in the loop.
        RETURN_IF_ERROR(--left > 0 ? Separate(separator, isWider, kNoRepeatDelimiter) : 0);
    }
    return 0;
}

int SegmentRenderer::WriteRepetition(const EdiElement& element) {
    // A composite goes on to the loop even without components, and then writes nothing.
    if (!element.IsComposite() && !element.FirstComponent()) {
        return WriteValue(element.Definition(), element.Value());
    }
    const char separator = delimiters_.componentSeparator;
    const bool isWider = delimiters_.EndsElement(separator);
    int left = keepAll_ ? element.ComponentCount() : element.TrimmedComponentCount();
    for (EdiComponentValue child = element.FirstComponent(); left > 0; child = child.Next()) {
        RETURN_IF_ERROR(WriteComponent(child));
        RETURN_IF_ERROR(--left > 0 ? Separate(separator, isWider, kNoComponentSeparator) : 0);
    }
    return 0;
}

int SegmentRenderer::WriteComponent(const EdiComponentValue& component) {
    // Documents may have parts where the schema knows of none, and the other way round.
    if (!component.FirstSubComponent()) {
        // The definition of a composite describes its parts and not a single value, so the value
        // is written without one.
        return WriteValue(component.IsComposite() ? nullptr : component.Definition(),
                          component.Value());
    }
    const char separator = delimiters_.subComponentSeparator;
    const bool isWider = delimiters_.EndsComponent(separator);
    int left = keepAll_ ? component.SubComponentCount() : component.TrimmedSubComponentCount();
    for (EdiComponentValue child = component.FirstSubComponent(); left > 0; child = child.Next()) {
        // Calls itself for the children; one without children of its own ends in WriteValue.
        RETURN_IF_ERROR(WriteComponent(child));
        RETURN_IF_ERROR(--left > 0 ? Separate(separator, isWider, kNoSubComponentSeparator) : 0);
    }
    return 0;
}

int SegmentRenderer::WriteValue(const SchemaElement* definition, std::string_view value) {
    // An empty value that the schema requires still reaches FormatValue, along with its
    // definition.
    const bool isLeftOut = value.empty() && (definition == nullptr || definition->IsOptional());
    return isLeftOut ? 0 : FormatValue(definition, value, delimiters_, segment_.Owner(), out_);
}

// --- Records, in which only its position tells a field from others ---

int SegmentRenderer::WriteRecord() {
    const SchemaSegment* definition = segment_.Definition();
    const int defined = definition == nullptr ? 0 : definition->ElementCount();
    // Runs to the larger count. Fields that the segment lacks must be written too, or all later
    // ones would move forward; elements beyond the schema must be seen, so that one with a value
    // is reported and not lost. Without a definition the elements simply follow each other.
    for (int i = 0; i < std::max(defined, segment_.ElementCount()); ++i) {
        if (i >= defined && defined > 0 && segment_.HasValueAt(i)) {
            return segment_.ReportToOwner(
                1099, "Element " + std::string(segment_.GetElement(i).GetName()) +
                          " is not defined in the schema, but is present.");
        }
        RETURN_IF_ERROR(i < defined ? WriteRecordElement(i) : WriteElementAt(i));
    }
    return 0;
}

int SegmentRenderer::WriteRecordElement(int index) {
    // Never null here: WriteRecord calls this only for an index below the definition's element
    // count.
    const SchemaElement& definition = *DefinitionAt(index);
    const EdiElement element = segment_.GetElement(index);
    // Counts only up to the last repetition with a value, so empty ones behind the first do no
    // harm.
    if (element && element.TrimmedRepetitionCount() > 1) {
        return segment_.ReportToOwner(kNoRepeatDelimiter);
    }
    const EdiElement first = element ? element.FirstRepetition() : element;
    // A missing element still becomes a field, with an empty value, to hold its place.
    if (!first || first.ComponentCount() <= 1) {
        return WriteField(definition, first ? first.Value() : std::string_view());
    }
    if (first.ComponentCount() > definition.ComponentCount()) {
        return segment_.ReportToOwner(kNoComponentSeparator);
    }
    EdiComponentValue child = first.FirstComponent();
    // Goes by the schema and not by the children: with three defined components and two present,
    // the third is written as an empty field. Next is not called on a child that is already
    // missing.
    for (const SchemaElement& field : definition.components) {
        RETURN_IF_ERROR(WriteField(field, child ? child.Value() : std::string_view()));
        child = child ? child.Next() : child;
    }
    return 0;
}

int SegmentRenderer::WriteField(const SchemaElement& definition, std::string_view value) {
    const std::int64_t width = definition.GetMaxLength();
    const auto length = static_cast<std::int64_t>(value.size());
    // A negative width means no limit: the value is neither checked here nor padded below.
    if (width >= 0 && length > width) {
        return segment_.ReportToOwner(1099, "Value for field " + definition.id + " has length (" +
                                                std::to_string(length) + ") outside of range [" +
                                                std::to_string(definition.minLength) + "," +
                                                std::to_string(width) + "].");
    }
    const std::int64_t start = out_.Length();
    // Only for numbers of fixed width. With a width of 6, "-42" gets the sign, 6 - 3 = 3 zeros and
    // its digits, which makes "-00042". Padding with blanks is not needed then.
    if (definition.dataType == SchemaDataType::N && value.starts_with('-') &&
        definition.minLength == width) {
        // Here the sign takes the place of a digit.
        RETURN_IF_ERROR(out_.AppendChar('-'));
        RETURN_IF_ERROR(out_.AppendRepeat(width - length, '0'));
        return EscapeValue(value.substr(1), delimiters_, segment_.Owner(), out_);
    }
    // Unlike in WriteValue, an empty field is not formatted even if it is required: it becomes
    // blanks.
    RETURN_IF_ERROR(value.empty() ? 0 : WriteValue(&definition, value));
    // Measured on the output, because formatting and escaping can change the length. "ABC" written
    // unchanged into a width of 10 leaves 7 blanks.
    const std::int64_t missing = width - (out_.Length() - start);
    return missing > 0 ? out_.AppendRepeat(missing, ' ') : 0;
}

}  // namespace

int RenderSegment(const EdiSegment& segment, const EdiDelimiters& delimiters, SegmentLayout layout,
                  bool keepAll, ByteString& out, int binaryElement) {
    // A blank stands for a tag that the input did not have.
    RETURN_IF_ERROR(segment.Tag() == " " ? 0 : out.Append(segment.Tag()));
    // Compared again after the elements, to see whether anything followed the tag.
    const std::int64_t tagEnd = out.Length();
    // The header of an X12 interchange carries the component separator as a value, which must not
    // be escaped as a delimiter. This copy has to live as long as the renderer, which only refers
    // to it.
    const EdiDelimiters counting =
        layout == SegmentLayout::X12Header ? OutermostOf(delimiters) : delimiters;
    SegmentRenderer renderer(segment, counting, keepAll, binaryElement, out);
    RETURN_IF_ERROR(layout == SegmentLayout::Record
                        ? renderer.WriteRecord()
                        : renderer.WriteElements(layout == SegmentLayout::Hl7Header));
    // Many readers of HL7 pass over a segment without fields. Without a definition it is text.
    const bool isText = segment.ElementCount() == 0 && segment.Definition() == nullptr;
    // A segment "PV1" whose fields are all empty is thus written as "PV1|".
    if (out.Length() == tagEnd && !isText && delimiters.escapeStyle == EscapeStyle::Hl7 &&
        delimiters.elementSeparator != 0) {
        RETURN_IF_ERROR(out.AppendChar(delimiters.elementSeparator));
    }
    if (delimiters.segmentTerminator == 0) {
        return 0;
    }
    // Readers would take such a terminator for the start of an escape and run on into the next
    // segment. The error comes after the elements were appended.
    return delimiters.segmentTerminator == delimiters.releaseCharacter
               ? segment.ReportToOwner(kReleasedTerminator)
               : out.AppendChar(delimiters.segmentTerminator);
}
