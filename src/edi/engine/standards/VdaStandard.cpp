/*
 * Wraps VDA records in an envelope that the data itself lacks and cuts each record into fields.
 * ParseHeader finds no header, so the envelope comes from the Build methods.
 * BuildTransactionHeader takes version and control number from the first record; CheckHeader sets
 * the version again from TXS and clears it at TXE.
 */
#include "edi/engine/standards/VdaStandard.h"

#include "edi/engine/standards/EnvelopeDefinitions.h"

int VdaStandard::ParseHeader(std::string_view, EdiSegment&, bool& found) {
    found = false;
    return 0;
}

int VdaStandard::CheckHeader(EdiSegment& segment) {
    if (segment.Tag() == "TXS") {
        SetVersion(segment.ElementCount() > 1 ? segment.GetElement(1).Value() : "");
        return 0;
    }
    if (segment.Tag() == "TXE") {
        SetVersion("");
        return 0;
    }
    const SchemaSegment* definition = segment.Definition();
    // Only a record that still stands whole in one element is cut, and only if its definition has
    // several fields to fill.
    if (segment.ElementCount() != 1 || definition == nullptr || definition->ElementCount() < 2) {
        return 0;
    }
    const bool padded = definition->GetRecordLength() >= 0;
    // A copy, because the first pass of the loop overwrites element 0.
    const std::string record(segment.GetElement(0).Value());
    std::size_t position = 0;
    for (int i = 0; i < definition->ElementCount(); ++i) {
        const std::int64_t length = definition->GetElement(i)->GetMaxLength();
        const std::size_t wanted = length < 0 ? record.size() : static_cast<std::size_t>(length);
        // With lengths 3, 2 and 6, "51101ABC" gives "511", "01" and "ABC", the last padded to six
        // characters if the record length is fixed. The position advances by what was really read,
        // so it never passes the end and a short record yields empty fields. A negative length
        // takes all that is left.
        std::string field = record.substr(position, wanted);
        position += field.size();
        if (padded) {
            field.resize(wanted, ' ');
        }
        RETURN_IF_ERROR(segment.SetElementValue(i, field));
    }
    return 0;
}

const SchemaSegment* VdaStandard::GetEnvelopeDefinition(std::string_view tag) const {
    return FindEnvelopeDefinition(EnvelopeTable::Vda, tag, false);
}

int VdaStandard::BuildInterchangeHeader(EdiSegment& segment) {
    segment.Reset(GetEnvelopeDefinition("IXS"));
    return 0;
}

int VdaStandard::BuildGroupHeader(EdiSegment&) {
    return 0;
}

int VdaStandard::BuildTransactionHeader(const SchemaTransactionSet*, std::string_view type,
                                        EdiSegment& segment) {
    // Copied before Reset, which gives the segment over to TXS.
    const std::string record(segment.ElementCount() == 1 ? segment.GetElement(0).Value() : "");
    const bool hasRecord = segment.ElementCount() == 1;
    segment.Reset(GetEnvelopeDefinition("TXS"));
    if (!hasRecord) {
        return 0;
    }
    // Characters 4 and 5 are the version: "51102" gives "02". A shorter record leaves the previous
    // version in place.
    if (record.size() >= 5) {
        SetVersion(record.substr(3, 2));
    }
    RETURN_IF_ERROR(segment.SetElementValue(0, type));
    RETURN_IF_ERROR(segment.SetElementValue(1, version_.View()));
    // Characters 29 to 33 become the control number, the third element of TXS.
    return segment.SetElementValue(2, record.size() >= 33 ? record.substr(28, 5) : "");
}

int VdaStandard::BuildInterchangeTrailer(const EdiSegment&, EdiSegment& trailer, int) {
    trailer.Reset(GetEnvelopeDefinition("IXE"));
    return 0;
}

int VdaStandard::BuildTransactionTrailer(const SchemaTransactionSet*, const EdiSegment&,
                                         EdiSegment& trailer, int) {
    trailer.Reset(GetEnvelopeDefinition("TXE"));
    return 0;
}
