// HL7 version 2: FHS and FTS frame the interchange, BHS and BTS the group, MSH begins a message.
//
// Each header names its own delimiters: its first element is the field separator and the second
// the encoding characters, so element n is field n of the standard. Messages have no trailer, and
// an interchange may do without FHS and FTS; the parser builds what is missing.
#pragma once

#include "edi/engine/standards/EdiStandard.h"

// In the order in which the second field of an HL7 header names them.
inline constexpr char EdiDelimiters::*kEncodingCharacters[] = {
    &EdiDelimiters::componentSeparator, &EdiDelimiters::repetitionSeparator,
    &EdiDelimiters::releaseCharacter, &EdiDelimiters::subComponentSeparator};

class Hl7Standard final : public EdiStandard {
public:
    Hl7Standard() : EdiStandard(TableOf(StandardId::Hl7)) {}

    void Restart() override;
    void BeginInterchange() override;
    void SetDelimiters(const EdiDelimiters& delimiters) override;
    // Only when the first header was an FHS.
    bool HasInterchangeTrailer() const override;
    bool SegmentHasElements(const EdiSegment& segment) const override;

    EdiDelimiters NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const override;
    int ParseHeader(std::string_view text, EdiSegment& segment, bool& found) override;
    int CheckHeader(EdiSegment& segment) override;
    const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const override;
    int BuildInterchangeHeader(EdiSegment& segment) override;
    int BuildGroupHeader(EdiSegment& segment) override;
    int BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                               EdiSegment& segment) override;
    int BuildInterchangeTrailer(const EdiSegment& header, EdiSegment& trailer, int count) override;
    int BuildGroupTrailer(const EdiSegment& header, EdiSegment& trailer, int count) override;
    int BuildTransactionTrailer(const SchemaTransactionSet* schema, const EdiSegment& header,
                                EdiSegment& trailer, int count) override;

private:
    ByteString firstHeaderTag_;
};
