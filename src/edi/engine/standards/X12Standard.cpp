/*
 * Reads the delimiters and version out of the ISA, checks the interchange header and builds the
 * headers ISA, GS and ST. ParseHeader splits the ISA and adopts its delimiters; CheckHeader then
 * validates it, and on a GS replaces the version with that of the group. Two switches, cleared by
 * Restart, affect this: one lets ISA11 name a repetition separator, the other tolerates values of
 * unusual length. Element indexes are one below the X12 numbers, so index 15 is ISA16.
 */
#include "edi/engine/standards/X12Standard.h"

#include <algorithm>

#include "edi/engine/parser/EdiTokenizer.h"
#include "edi/engine/standards/EnvelopeDefinitions.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr int kHeaderElements = 16;

// A blank stands for none: it would cut up all texts.
char SeparatorAt(const EdiSegment& header, int index) {
    const std::string_view text =
        index < header.ElementCount() ? header.ValueAt(index) : std::string_view();
    return text.empty() || text.front() == ' ' ? '\0' : text.front();
}

bool IsDigits(std::string_view text, std::size_t length) {
    return text.size() == length && std::all_of(text.begin(), text.end(), IsAsciiDigit);
}

// Before version 004000 the date of a group had no century.
bool HasOldDate(const EdiSegment& group) {
    // Index 3 is GS04, the date, and index 7 is GS08, the version.
    if (group.ElementCount() < 8 || group.GetElement(3).Value().size() != 6) {
        return false;
    }
    const std::string_view version = group.GetElement(7).Value().substr(0, 6);
    // Comparing as text works because both sides have six digits: "003040" is older than "004000",
    // "004010" is not. A suffix as in 004010X098A1 has been cut off above.
    return IsDigits(version, 6) && version < "004000";
}

}  // namespace

void X12Standard::Restart() {
    EdiStandard::Restart();
    isa11IsSeparator_ = false;
    unusualHeader_ = false;
}

bool X12Standard::AllowsRepetition() const {
    return StrToInt(version_.Data()) >= 402;
}

EdiDelimiters X12Standard::NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const {
    delimiters.componentSeparator = SeparatorAt(header, 15);
    // ISA12 is read from the header itself, not from version_. With the flag set, 00501 gives 501
    // and lets ISA11 name the separator; 00401 gives 401 and does not.
    const bool mayRepeat = isa11IsSeparator_ && header.ElementCount() > 11 &&
                           StrToInt(header.ValueAt(11).data()) >= kOldestX12VersionWithRepetitions;
    const char isa11 = SeparatorAt(header, 10);
    // A 'U' in ISA11 is the older standards identifier, not a separator.
    delimiters.repetitionSeparator = mayRepeat && isa11 != 'U' ? isa11 : '\0';
    return delimiters;
}

int X12Standard::ParseHeader(std::string_view text, EdiSegment& segment, bool& found) {
    found = text.starts_with("ISA");
    if (!found) {
        return 0;
    }
    EdiDelimiters delimiters = delimiters_;
    delimiters.elementSeparator = text.size() > 3 ? text[3] : '\0';
    // The terminator is whatever character ends the text. A line break is not taken as one and
    // leaves '\0'.
    const char last = text.back();
    delimiters.segmentTerminator = last == '\r' || last == '\n' ? '\0' : last;
    // These stand in the header as values.
    delimiters.componentSeparator = '\0';
    delimiters.repetitionSeparator = '\0';
    RETURN_IF_ERROR(
        EdiTokenizer::ReadHeader(text, delimiters, GetEnvelopeDefinition("ISA"), segment));
    if (segment.ElementCount() < kHeaderElements) {
        // The tag is what leads CheckHeader to the length check. The handler's delimiters and
        // version are still untouched here.
        return segment.SetTag("ISA");  // CheckHeader reports it
    }
    SetVersion(segment.GetElement(11).Value());
    delimiters = NamedBy(segment, delimiters);
    // The segment was read without component and repetition separators, so it needs the full set
    // now, as does the handler for the segments that follow.
    segment.SetDelimiters(delimiters);
    SetDelimiters(delimiters);
    return 0;
}

int X12Standard::CheckHeader(EdiSegment& segment) {
    if (segment.Tag() == "ISA") {
        return CheckInterchangeHeader(segment);
    }
    if (segment.Tag() != "GS") {
        return 0;
    }
    if (segment.ElementCount() <= 7) {
        return ReportToOwner(
            1101, "Invalid segment: Missing elements in GS. Cannot parse version value.");
    }
    // From here on the version of the group replaces the one from ISA12.
    SetVersion(segment.GetElement(7).Value());
    return 0;
}

int X12Standard::CheckInterchangeHeader(const EdiSegment& segment) const {
    // Has to come first: the date and time checks below rely on indexes 8 and 9.
    if (segment.ElementCount() < kHeaderElements) {
        return ReportToOwner(1102, "Invalid segment: Missing elements in ISA or ISA too short.");
    }
    // The first value of wrong length ends the check; a value of 8 characters where 10 are
    // required reports "(8) outside of range [10,10]". Accepting unusual headers skips only this
    // loop, not the checks of date and time.
    for (int i = 0; i < segment.ElementCount() && !unusualHeader_; ++i) {
        const SchemaElement* definition = segment.GetElement(i).Definition();
        const auto length = static_cast<int>(segment.GetElement(i).Value().size());
        if (definition != nullptr &&
            (length > definition->maxLength || length < definition->minLength)) {
            const std::string range = std::to_string(length) + ") outside of range [" +
                                      std::to_string(definition->minLength) + "," +
                                      std::to_string(definition->maxLength) + "].";
            return ReportToOwner(1099,
                                 "Value for field " + definition->id + " has length (" + range);
        }
    }
    if (!IsDigits(segment.GetElement(8).Value(), 6)) {
        return ReportToOwner(1103, "ISA09 contains invalid date.");
    }
    if (!IsDigits(segment.GetElement(9).Value(), 4)) {
        return ReportToOwner(1104, "ISA10 contains invalid time.");
    }
    return 0;
}

const SchemaSegment* X12Standard::GetEnvelopeDefinition(std::string_view tag) const {
    return FindEnvelopeDefinition(EnvelopeTable::X12, tag, ChecksQualifiers());
}

// Picks the looser variant for an unusual ISA or a GS with a six-digit date, without binding it to
// the segment. A segment without a definition gives null.
const SchemaSegment* X12Standard::DefinitionToCheck(const EdiSegment& segment) const {
    // By the definition: the XML and JSON forms have other tags for their headers.
    const SchemaSegment* definition = segment.Definition();
    const std::string_view tag = definition == nullptr ? "" : std::string_view(definition->tag);
    return (unusualHeader_ && tag == "ISA") || (tag == "GS" && HasOldDate(segment))
               ? FindEnvelopeDefinition(EnvelopeTable::X12Variants, tag, ChecksQualifiers())
               : definition;
}

int X12Standard::BuildInterchangeHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("ISA"));
    const char separator = delimiters_.componentSeparator;
    // A missing separator is written as an empty value, not as a NUL character.
    RETURN_IF_ERROR(segment.SetElementValue(15, {&separator, separator == 0 ? 0U : 1U}));
    // NamedBy reads this 'U' as no repetition separator.
    return segment.SetElementValue(10, "U");
}

// GS08 comes from the current version, so that has to be set before the group is built.
int X12Standard::BuildGroupHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("GS"));
    return segment.SetElementValue(7, version_.View());
}

int X12Standard::BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                                        EdiSegment& segment) {
    RETURN_IF_ERROR(BindTransactionHeader(schema, segment));
    // Follows the binding, which prepares the segment that receives ST01.
    return segment.SetElementValue(0, type);
}
