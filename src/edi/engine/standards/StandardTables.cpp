/*
 * Keeps what differs between the standards as constant data, one table for each syntax, and hands
 * a table out by its StandardId. The handler classes pass theirs to the EdiStandard constructor
 * and override only what needs code. Tags run from the outer header to the inner one and then back
 * out through the trailers. Element positions count from 1, whereas GetElement and SetElementValue
 * count from 0.
 */
#include "edi/engine/standards/EdiStandard.h"
#include "edi/engine/standards/EdifactPackage.h"

namespace {

// ISA13, GS06 and ST02 hold the control numbers and ST01 the type. X12Standard therefore writes
// the type to index 0. The delimiters are only a start: ParseHeader replaces them with those of
// the ISA.
constexpr StandardTable kX12{
    .id = StandardId::X12,
    .tags = {"ISA", "GS", "ST", "SE", "GE", "IEA"},
    .delimiters = {.segmentTerminator = '~',
                   .elementSeparator = '*',
                   .componentSeparator = '>',
                   .repetitionSeparator = '^'},
    .controlNumbers = {13, 6, 2},
    .controlNumbersOptional = false,
    .transactionTypeElement = 1,
    .typeHasTriggerEvent = false,
    .headerInData = true,
    .interchangeTrailer = true,
    .transactionHeader = true,
    .transactionTrailer = true,
    .trailerControlNumber = true,
    .repetition = true,
    .fixedTagLength = -1,
    .headerLayout = SegmentLayout::X12Header,
    .binarySegments = {{{"BIN", 2}, {"BDS", 3}}},
};

// In UNH+1+ORDERS:D:96A:UN the control number 1 is element 1, and the composite that begins with
// the type ORDERS is element 2.
constexpr StandardTable kEdifact{
    .id = StandardId::Edifact,
    .tags = {"UNB", "UNG", "UNH", "UNT", "UNE", "UNZ"},
    .delimiters = {.segmentTerminator = '\'',
                   .elementSeparator = '+',
                   .componentSeparator = ':',
                   .repetitionSeparator = '*',
                   .releaseCharacter = '?'},
    .controlNumbers = {5, 5, 1},
    .controlNumbersOptional = false,
    .transactionTypeElement = 2,
    .typeHasTriggerEvent = false,
    .headerInData = true,
    .interchangeTrailer = true,
    .transactionHeader = true,
    .transactionTrailer = true,
    .trailerControlNumber = true,
    .repetition = true,
    .fixedTagLength = -1,
    .serviceString = "UNA",
    .countsMessages = true,
    .binarySegments = {{{EdifactPackage::kObject, 1}}},
};

// In MHD=1+ORDHDR:9 the '=' ends the tag, element 1 is the control number and element 2 begins
// with the type. TradacomsStandard takes the version, 9, from the second component.
constexpr StandardTable kTradacoms{
    .id = StandardId::Tradacoms,
    .tags = {"STX", "BAT", "MHD", "MTR", "EOB", "END"},
    .delimiters = {.segmentTerminator = '\'',
                   .elementSeparator = '+',
                   .componentSeparator = ':',
                   .releaseCharacter = '?',
                   .tagSeparator = '='},
    .controlNumbers = {0, 0, 1},
    .controlNumbersOptional = false,
    .transactionTypeElement = 2,
    .typeHasTriggerEvent = false,
    .headerInData = true,
    .interchangeTrailer = true,
    .transactionHeader = true,
    .transactionTrailer = true,
    .trailerControlNumber = false,
    .repetition = true,
    .fixedTagLength = -1,
    .countsMessages = true,
    .textMayBeBuffer = true,
};

// These tags do not occur in the data; VdaStandard builds the segments. Type and control number
// are elements 1 and 3 of TXS, which BuildTransactionHeader fills at indexes 0 and 2. A record too
// short for a control number leaves it empty, so it has to be optional.
constexpr StandardTable kVda{
    .id = StandardId::Vda,
    .tags = {"IXS", "", "TXS", "TXE", "", "IXE"},
    .delimiters = {},
    .controlNumbers = {0, 0, 3},
    .controlNumbersOptional = true,
    .transactionTypeElement = 1,
    .typeHasTriggerEvent = false,
    .headerInData = false,
    .interchangeTrailer = false,
    .transactionHeader = false,
    .transactionTrailer = false,
    .trailerControlNumber = false,
    .repetition = false,
    .fixedTagLength = 3,
    .textMayBeBuffer = true,
};

// Positions equal the HL7 field numbers because the field separator counts as element 1: MSH-9 is
// the type with its trigger event, as in ADT^A01, and MSH-10 the control number. Designators must
// follow the order in which the members are declared.
constexpr StandardTable kHl7{
    .id = StandardId::Hl7,
    .tags = {"FHS", "BHS", "MSH", "TXE", "BTS", "FTS"},
    .delimiters = {.segmentTerminator = '\r',
                   .elementSeparator = '|',
                   .componentSeparator = '^',
                   .subComponentSeparator = '&',
                   .repetitionSeparator = '~',
                   .releaseCharacter = '\\',
                   .escapeStyle = EscapeStyle::Hl7},
    .controlNumbers = {11, 11, 10},
    .controlNumbersOptional = true,
    .transactionTypeElement = 9,
    .typeHasTriggerEvent = true,
    .headerInData = true,
    .interchangeTrailer = true,  // when the first header is an FHS
    .transactionHeader = true,
    .transactionTrailer = false,
    .trailerControlNumber = false,
    .repetition = false,
    .fixedTagLength = -1,
    .headerLayout = SegmentLayout::Hl7Header,
    .everyHeaderNamesDelimiters = true,
    .segmentsAreLines = true,
    .envelopesAreOptional = true,
    .lastElementMayBeEmpty = true,
    .textMayBeBuffer = true,
};

}  // namespace

// The XML and JSON forms share the X12 table, so the id in the result can differ from the one
// asked for. The tables are static, and the reference stays valid for the whole run.
const StandardTable& TableOf(StandardId id) {
    switch (id) {
        case StandardId::Edifact:
            return kEdifact;
        case StandardId::Tradacoms:
            return kTradacoms;
        case StandardId::Vda:
            return kVda;
        case StandardId::Hl7:
            return kHl7;
        case StandardId::X12:
        case StandardId::XmlInput:
        case StandardId::JsonInput:
            break;
    }
    return kX12;
}
