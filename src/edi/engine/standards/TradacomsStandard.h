// TRADACOMS: STX, BAT, MHD, MTR, EOB, END. The delimiters are always those of the handler, and
// trailers carry counts but no control numbers.
#pragma once

#include "edi/engine/standards/EdiStandard.h"

class TradacomsStandard final : public EdiStandard {
public:
    TradacomsStandard() : EdiStandard(TableOf(StandardId::Tradacoms)) {}

    int ParseHeader(std::string_view text, EdiSegment& segment, bool& found) override;
    int CheckHeader(EdiSegment& segment) override;
    const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const override;
    int BuildInterchangeHeader(EdiSegment& segment) override;
    int BuildGroupHeader(EdiSegment& segment) override;
    int BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                               EdiSegment& segment) override;
};
