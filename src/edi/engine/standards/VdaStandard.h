// VDA: records of fixed length without delimiters, each with a three-digit type and a two-digit
// version. The data has no envelope, so the parser builds one around it: IXS, TXS, TXE, IXE.
#pragma once

#include "edi/engine/standards/EdiStandard.h"

class VdaStandard final : public EdiStandard {
public:
    VdaStandard() : EdiStandard(TableOf(StandardId::Vda)) {}

    int ParseHeader(std::string_view text, EdiSegment& segment, bool& found) override;
    // Also cuts every record into the fields of its definition.
    int CheckHeader(EdiSegment& segment) override;
    const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const override;
    int BuildInterchangeHeader(EdiSegment& segment) override;
    int BuildGroupHeader(EdiSegment& segment) override;
    // The text of the first record stands in the segment's only element.
    int BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                               EdiSegment& segment) override;
    int BuildInterchangeTrailer(const EdiSegment& header, EdiSegment& trailer, int count) override;
    int BuildTransactionTrailer(const SchemaTransactionSet* schema, const EdiSegment& header,
                                EdiSegment& trailer, int count) override;
};
