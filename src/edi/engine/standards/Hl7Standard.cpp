/*
 * Reads the HL7 headers, takes the delimiters from each of them and supplies definitions for the
 * envelope segments that have to be built. ParseHeader adopts the delimiters before it splits the
 * header; CheckHeader then takes the version from the parsed MSH. NamedBy gets the delimiters from
 * a segment that is already split. The tag of the first header is kept until Restart or
 * BeginInterchange clears it, and it decides whether the interchange has a trailer.
 */
#include "edi/engine/standards/Hl7Standard.h"

#include "edi/engine/parser/EdiTokenizer.h"
#include "edi/engine/standards/EnvelopeDefinitions.h"

void Hl7Standard::Restart() {
    EdiStandard::Restart();
    firstHeaderTag_.Clear();
}

void Hl7Standard::BeginInterchange() {
    EdiStandard::BeginInterchange();
    firstHeaderTag_.Clear();
}

// An HL7 header names neither the terminator nor the escape style, so both are set here whatever
// the caller passes.
void Hl7Standard::SetDelimiters(const EdiDelimiters& delimiters) {
    delimiters_ = delimiters;
    delimiters_.segmentTerminator = '\r';
    delimiters_.escapeStyle = EscapeStyle::Hl7;
}

bool Hl7Standard::HasInterchangeTrailer() const {
    return firstHeaderTag_.Equals(Tag(Envelope::InterchangeHeader));
}

bool Hl7Standard::SegmentHasElements(const EdiSegment& segment) const {
    return segment.ElementCount() > 0;
}

EdiDelimiters Hl7Standard::NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const {
    const auto valueAt = [&header](int index) {
        return index < header.ElementCount() ? header.ValueAt(index) : std::string_view();
    };
    if (valueAt(0).size() == 1) {
        delimiters.elementSeparator = valueAt(0).front();
    }
    // Without encoding characters the given delimiters stay. A short list clears the rest: "^~"
    // sets the component and repetition separators and turns the other two into '\0'.
    const std::string_view encoding = valueAt(1);
    for (std::size_t i = 0; i < std::size(kEncodingCharacters) && !encoding.empty(); ++i) {
        delimiters.*kEncodingCharacters[i] = i < encoding.size() ? encoding[i] : '\0';
    }
    return delimiters;
}

int Hl7Standard::ParseHeader(std::string_view text, EdiSegment& segment, bool& found) {
    const std::string_view tag = text.substr(0, 3);
    const Envelope which = Classify(tag);
    // All fields of FHS and BHS behind the encoding characters are optional.
    const std::size_t shortest = which == Envelope::TransactionHeader ? 10 : 8;
    // Relies on Envelope listing the headers before the trailers. The minimum length also keeps
    // text[3] and the substr calls below within the text.
    found = which <= Envelope::TransactionHeader && text.size() >= shortest;
    if (!found) {
        return 0;
    }
    // Only the first header counts: a BHS or MSH behind an FHS does not change the answer of
    // HasInterchangeTrailer.
    if (firstHeaderTag_.IsEmpty()) {
        RETURN_IF_ERROR(firstHeaderTag_.Assign(tag));
    }
    const char separator = text[3];
    // If no second separator follows, find returns npos and the whole rest of the text is taken.
    const std::string_view encoding = text.substr(4, text.find(separator, 4) - 4);
    const auto read = [encoding](std::size_t position) {
        return position < encoding.size() ? encoding[position] : '\0';
    };
    EdiDelimiters delimiters = delimiters_;
    delimiters.elementSeparator = separator;
    delimiters.componentSeparator = read(0);
    delimiters.repetitionSeparator = read(1);
    delimiters.releaseCharacter = read(2);
    delimiters.subComponentSeparator = read(3);
    // Has to come before ReadHeader, which is given delimiters_ and not this copy.
    ChangeDelimiters(delimiters);

    // The encoding characters must not be read as delimiters.
    std::string header(tag);
    // Two empty elements take the place of the delimiters: "MSH|^~\&|APP" becomes "MSH|||APP",
    // which splits into "", "" and "APP". The real values "|" and "^~\&" are put in afterwards, so
    // APP stays at index 2.
    header.append(2, separator).append(text.substr(4 + encoding.size()));
    RETURN_IF_ERROR(
        EdiTokenizer::ReadHeader(header, delimiters_, GetEnvelopeDefinition(tag), segment));
    RETURN_IF_ERROR(segment.SetElementValue(0, {&separator, 1}));
    return segment.SetElementValue(1, encoding);
}

int Hl7Standard::CheckHeader(EdiSegment& segment) {
    if (segment.Tag() != Tag(Envelope::TransactionHeader)) {
        return 0;
    }
    if (segment.ElementCount() < 12) {
        return ReportToOwner(1102, "Invalid segment: Missing elements in MSH or MSH too short.");
    }
    // Index 11 is MSH-12, as index 0 holds the field separator. Of a version with components, such
    // as 2.5^DEU, only 2.5 is kept.
    const EdiElement version = segment.GetElement(11);
    const EdiComponentValue first = version.FirstComponent();
    SetVersion(first ? first.Value() : version.Value());
    return 0;
}

const SchemaSegment* Hl7Standard::GetEnvelopeDefinition(std::string_view tag) const {
    return FindEnvelopeDefinition(EnvelopeTable::Hl7, tag, false);
}

int Hl7Standard::BuildInterchangeHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("FHS"));
    return 0;
}

int Hl7Standard::BuildGroupHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("BHS"));
    return 0;
}

int Hl7Standard::BuildTransactionHeader(const SchemaTransactionSet*, std::string_view,
                                        EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("MSH"));
    return 0;
}

// Trailers keep the values that they have: what they count is the sender's business.

int Hl7Standard::BuildInterchangeTrailer(const EdiSegment&, EdiSegment& trailer, int) {
    trailer.BindDefinition(GetEnvelopeDefinition("FTS"));
    return trailer.SetTag("FTS");
}

int Hl7Standard::BuildGroupTrailer(const EdiSegment&, EdiSegment& trailer, int) {
    trailer.BindDefinition(GetEnvelopeDefinition("BTS"));
    return trailer.SetTag("BTS");
}

// HL7 data has no such segment; TXE is the tag of the trailer that is built to close a message.
int Hl7Standard::BuildTransactionTrailer(const SchemaTransactionSet*, const EdiSegment&,
                                         EdiSegment& trailer, int) {
    trailer.BindDefinition(GetEnvelopeDefinition("TXE"));
    return trailer.SetTag("TXE");
}
