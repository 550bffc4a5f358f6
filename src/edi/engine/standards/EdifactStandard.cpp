/*
 * Keeps the delimiters and the syntax version of an EDIFACT interchange, and reads and builds its
 * headers with them. A UNA sets the delimiters; the UNB after it gives the syntax version, which
 * selects the envelope table and decides whether the default repetition separator applies. A
 * separator named by a host or read from a UNA outranks that version rule, so the two flags must
 * be settled before the UNB is parsed.
 */
#include "edi/engine/standards/EdifactStandard.h"

#include "edi/engine/parser/EdiTokenizer.h"
#include "edi/engine/standards/EnvelopeDefinitions.h"
#include "runtime/text/TextHelpers.h"

namespace {

int SyntaxVersionIn(const EdiSegment& header) {
    const EdiElement syntax = header.GetElement(0);
    const EdiComponentValue version = syntax ? syntax.GetComponent(1) : EdiComponentValue();
    return version ? StrToInt(version.Value().data()) : 0;
}

}  // namespace

// Spaces and bytes beyond the text both read as '\0', so a short advice is no error. "UNA:+.? '"
// gives ':', '+', '.', '?', no repetition separator and the apostrophe as terminator.
void ParseServiceStringAdvice(std::string_view text, EdiDelimiters& delimiters) {
    const auto read = [text](std::size_t position) {
        return position < text.size() && text[position] != ' ' ? text[position] : '\0';
    };
    delimiters.componentSeparator = read(3);
    delimiters.elementSeparator = read(4);
    delimiters.decimalMark = read(5) == ',' ? ',' : '.';
    delimiters.releaseCharacter = read(6);
    delimiters.repetitionSeparator = read(7);
    const char last = read(8);
    // A line break in the ninth byte ends a shorter advice and is not its terminator.
    delimiters.segmentTerminator = last == '\r' || last == '\n' ? '\0' : last;
}

void EdifactStandard::Restart() {
    EdiStandard::Restart();
    syntaxVersion_ = 1;
    (void)agency_.Assign("UN");
    repetitionNamed_ = false;
    serviceStringRead_ = false;
}

void EdifactStandard::BeginInterchange() {
    EdiStandard::BeginInterchange();
    serviceStringRead_ = false;
}

void EdifactStandard::SetDelimiters(const EdiDelimiters& delimiters) {
    EdiDelimiters given = delimiters;
    if (given.repetitionSeparator == ' ') {
        given.repetitionSeparator = '\0';
    }
    // Compared before delimiters_ is overwritten. A host that passes the current separator again
    // names nothing new, and once named it stays so until Restart.
    repetitionNamed_ =
        repetitionNamed_ || given.repetitionSeparator != delimiters_.repetitionSeparator;
    delimiters_ = given;
    delimitersBefore_.reset();  // what a host chooses stays
}

// Before that version an asterisk was plain text.
void EdifactStandard::DropRepetitions(int syntaxVersion, EdiDelimiters& delimiters) const {
    if (syntaxVersion < 4) {
        delimiters.repetitionSeparator = '\0';
    }
}

EdiDelimiters EdifactStandard::NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const {
    delimiters = EdiStandard::NamedBy(header, delimiters);
    // Only the default separator of the table depends on the version; a different one stays.
    if (delimiters.repetitionSeparator == Table().delimiters.repetitionSeparator) {
        DropRepetitions(SyntaxVersionIn(header), delimiters);
    }
    return delimiters;
}

EdiDelimiters EdifactStandard::ChosenFor(const EdiSegment& header) const {
    EdiDelimiters chosen = delimiters_;
    if (!repetitionNamed_) {
        DropRepetitions(SyntaxVersionIn(header), chosen);
    }
    return chosen;
}

int EdifactStandard::ParseHeader(std::string_view text, EdiSegment& segment, bool& found) {
    found = false;
    if (text.starts_with("UNA")) {
        // Only the first advice saves the delimiters, so a second one cannot replace them with
        // those of the first.
        delimitersBefore_ = delimitersBefore_.value_or(delimiters_);
        ParseServiceStringAdvice(text, delimiters_);
        serviceStringRead_ = true;
        return 0;
    }
    if (!text.starts_with("UNB")) {
        return 0;
    }
    // In "UNB+UNOC:3+" the byte after the first component separator gives 3. A missing separator
    // or a byte that is no digit gives 0, which counts as older than 4.
    const std::size_t separator = text.find(delimiters_.componentSeparator);
    const char version = separator < text.size() - 1 ? text[separator + 1] : '0';
    syntaxVersion_ = IsAsciiDigit(version) ? version - '0' : 0;
    if (!serviceStringRead_ && !repetitionNamed_) {
        // An earlier interchange of version 3 may have cleared the separator, so the default is
        // put back before the version decides.
        delimiters_.repetitionSeparator = Table().delimiters.repetitionSeparator;
        DropRepetitions(syntaxVersion_, delimiters_);
    }
    serviceStringRead_ = false;
    found = true;
    return EdiTokenizer::ReadHeader(text, delimiters_, GetEnvelopeDefinition("UNB"), segment);
}

// Joins version and release of the message, "D" and "96A", to "D96A"; BuildTransactionHeader
// splits it again after the first character.
int EdifactStandard::CheckHeader(EdiSegment& segment) {
    if (segment.Tag() != Tag(Envelope::TransactionHeader)) {
        return 0;
    }
    const EdiElement identifier = segment.GetElement(1);
    const EdiComponentValue version = identifier ? identifier.GetComponent(1) : EdiComponentValue();
    if (version) {
        std::string text(version.Value());
        const EdiComponentValue release = version.Next();
        text += release ? release.Value() : "";
        SetVersion(text);
    }
    return 0;
}

const SchemaSegment* EdifactStandard::GetEnvelopeDefinition(std::string_view tag) const {
    return FindEnvelopeDefinition(
        syntaxVersion_ < 4 ? EnvelopeTable::EdifactSyntax3 : EnvelopeTable::EdifactSyntax4, tag,
        ChecksQualifiers());
}

int EdifactStandard::GetServiceStringAdvice(const EdiDelimiters& delimiters,
                                            ByteString& out) const {
    const auto shown = [](char delimiter) { return delimiter == 0 ? ' ' : delimiter; };
    const char bytes[] = {'U',
                          'N',
                          'A',
                          shown(delimiters.componentSeparator),
                          shown(delimiters.elementSeparator),
                          delimiters.decimalMark,
                          shown(delimiters.releaseCharacter),
                          shown(delimiters.repetitionSeparator),
                          delimiters.segmentTerminator};
    // Without a terminator the ninth byte is left out, and ParseServiceStringAdvice then reads
    // '\0' for it again.
    return out.Assign(bytes, delimiters.segmentTerminator == 0 ? 8 : 9);
}

int EdifactStandard::BuildInterchangeHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("UNB"));
    return 0;
}

int EdifactStandard::BuildGroupHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("UNG"));
    return 0;
}

int EdifactStandard::BuildTransactionHeader(const SchemaTransactionSet* schema,
                                            std::string_view type, EdiSegment& segment) {
    RETURN_IF_ERROR(BindTransactionHeader(schema, segment));
    RETURN_IF_ERROR(segment.SetComponentValue(1, 0, type));
    const std::string_view version = version_.View();
    if (!version.empty()) {
        RETURN_IF_ERROR(segment.SetComponentValue(1, 1, version.substr(0, 1)));
    }
    if (version.size() >= 4) {
        RETURN_IF_ERROR(segment.SetComponentValue(1, 2, version.substr(1, 3)));
    }
    return segment.SetComponentValue(1, 3, agency_.View());
}
