/*
 * Recognises an interchange by its STX, takes the message version from MHD and supplies the
 * definitions for headers that have to be built. Trailers are left to EdiStandard.
 */
#include "edi/engine/standards/TradacomsStandard.h"

#include "edi/engine/parser/EdiTokenizer.h"
#include "edi/engine/standards/EnvelopeDefinitions.h"

int TradacomsStandard::ParseHeader(std::string_view text, EdiSegment& segment, bool& found) {
    found = text.starts_with("STX");
    return found
               ? EdiTokenizer::ReadHeader(text, delimiters_, GetEnvelopeDefinition("STX"), segment)
               : 0;
}

int TradacomsStandard::CheckHeader(EdiSegment& segment) {
    const EdiElement type = segment.GetElement(1);
    // The version is the second component of the second element: MHD=1+ORDHDR:9 gives 9. If either
    // is absent, the version set before stays.
    if (segment.Tag() == Tag(Envelope::TransactionHeader) && type && type.GetComponent(1)) {
        SetVersion(type.GetComponent(1).Value());
    }
    return 0;
}

const SchemaSegment* TradacomsStandard::GetEnvelopeDefinition(std::string_view tag) const {
    return FindEnvelopeDefinition(EnvelopeTable::Tradacoms, tag, false);
}

int TradacomsStandard::BuildInterchangeHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("STX"));
    return 0;
}

int TradacomsStandard::BuildGroupHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("BAT"));
    return 0;
}

// The type is not used here; X12Standard, by contrast, writes it after the same binding call.
int TradacomsStandard::BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view,
                                              EdiSegment& segment) {
    return BindTransactionHeader(schema, segment);
}
