// The built-in definitions of envelope segments: constant tables, expanded when they are first
// asked for and then shared by the whole process.
#pragma once

#include <memory>
#include <string_view>

#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaModel.h"

enum class EnvelopeTable {
    X12,
    X12Variants,  // an ISA whose values have any length, a GS whose date has no century
    EdifactSyntax3,
    EdifactSyntax4,
    Tradacoms,
    Vda,
    Hl7,
};

// Null for a tag that the table does not have. With code lists, the values of ISA, GS, UNB and UNG
// are limited to the published ones.
const SchemaSegment* FindEnvelopeDefinition(EnvelopeTable table, std::string_view tag,
                                            bool withCodes);

// The codes that belong to an element of the envelope by its exact name; null when there are none.
std::shared_ptr<const SchemaCodeList> FindEnvelopeCodes(StandardId standard, std::string_view name);
