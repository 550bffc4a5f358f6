// X12Reader, EDIFACTReader, TRADACOMSReader, VDAReader and HL7Reader: one set of tables, and a line
// for each component with its standard.
#include "component/Exports.h"
#include "components/edi/ReaderCore.h"
#include "edi/engine/EdiEvents.h"

namespace {

// Ties the index of every indexed row below to GetElementCount, so the limit moves with the
// current segment and is 0 while there is none. The message and kBadArgument belong to an index
// outside that range. The getters of ReaderCore also answer positions without an element by
// themselves, with an empty text or 0.
constexpr IndexRange kElements = Range<&ReaderCore::GetElementCount>(
    "Invalid ElementIndex (out of bounds).", kBadArgument, false);

// The table serves all five readers, so a changed row changes each of them. A row with one
// function can only be read; one with two can also be written. Several rows depend on earlier
// writes: to read component 2 in repetition 1 of element 4, a host writes 1 to ElementRepeatIndex
// and 2 to ComponentIndex, both at index 4, and then reads ComponentValue at index 4. With
// BuildDOM 3 there is no tree, so NodeName, NodeTag and NodeType describe the segment of the
// latest event, and TransactionCode is empty.
constexpr PropertyRow kProperties[] = {
    Property<&ReaderCore::GetBuildDom, &ReaderCore::SetBuildDom>(
        1, "BuildDOM",
        "What the document tree keeps: 0 everything, 1 the current interchange, 2 the current "
        "transaction, 3 nothing; inside events, the elements can be read with 3 only"),
    Property<&ReaderCore::GetStandardVersion>(
        2, "StandardVersion", "Version of the standard, as the latest header names it"),
    Property<&ReaderCore::GetFullSegment>(
        3, "FullSegment", "Inside an event, the text of its segment as it was read"),
    Property<&ReaderCore::GetInputData, &ReaderCore::SetInputBytes>(
        4, "InputData",
        "The text that Parse reads when no InputFile is named; its last segment needs its "
        "terminator"),
    Property<&ReaderCore::GetInputFile, &ReaderCore::SetInputFile>(
        5, "InputFile", "Path of the file that Parse reads, until InputData is written"),
    Property<&ReaderCore::BytesParsed>(6, "BytesParsed",
                                       "Bytes read since the start of the file or the last Reset"),
    Property<&ReaderCore::GetSchemaFormat, &ReaderCore::SetSchemaFormat>(
        7, "SchemaFormat",
        "Format of the files that LoadSchema reads: 0 found by itself, 1 compiled, 2 XSD, 3 SEF, 4 "
        "records (.py), 5 XML configuration (.config), 6 JSON"),
    Property<&ReaderCore::GetNodeChildCount>(8, "NodeChildCount", "Children of the selected node"),
    Property<&ReaderCore::GetElementCount>(9, "ElementCount", "Elements of the current segment"),
    IndexedProperty<&ReaderCore::GetComponentCount>(
        10, "ComponentCount", kElements, "Components of the element's selected repetition"),
    IndexedProperty<&ReaderCore::GetComponentIndex, &ReaderCore::SetComponentIndex>(
        11, "ComponentIndex", kElements, "Selects a component, from 0"),
    IndexedProperty<&ReaderCore::GetComponentName>(12, "ComponentName", kElements,
                                                   "Name of the selected component"),
    IndexedProperty<&ReaderCore::GetComponentDescription>(
        13, "ComponentDescription", kElements, "What the schema says about the selected component"),
    IndexedProperty<&ReaderCore::GetComponentSchemaName>(
        14, "ComponentSchemaName", kElements, "Name that the schema gives the selected component"),
    IndexedProperty<&ReaderCore::GetComponentDataType>(
        15, "ComponentDataType", kElements,
        "None, ID, A, AN, N, DT, TM, R or B: the type of the selected component in the schema"),
    IndexedProperty<&ReaderCore::GetComponentValue>(
        16, "ComponentValue", kElements,
        "Value of the selected component; of the element when it has none, or when the schema "
        "calls it simple and `ComponentIndex` has not been written"),
    IndexedProperty<&ReaderCore::GetElementDataType>(
        17, "ElementDataType", kElements,
        "Composite, or the type of the element in the schema, as in ComponentDataType"),
    IndexedProperty<&ReaderCore::GetElementName>(18, "ElementName", kElements,
                                                 "Name of the element, such as BEG01"),
    IndexedProperty<&ReaderCore::GetElementRepeatCount>(
        19, "ElementRepeatCount", kElements, "Repetitions of the element; 0 when it occurs once"),
    IndexedProperty<&ReaderCore::GetElementRepeatIndex, &ReaderCore::SetElementRepeatIndex>(
        20, "ElementRepeatIndex", kElements, "Selects a repetition, from 0"),
    IndexedProperty<&ReaderCore::GetElementDescription>(21, "ElementDescription", kElements,
                                                        "What the schema says about the element"),
    IndexedProperty<&ReaderCore::GetElementSchemaName>(22, "ElementSchemaName", kElements,
                                                       "Name that the schema gives the element"),
    IndexedProperty<&ReaderCore::GetElementValue>(23, "ElementValue", kElements,
                                                  "Value of the element's selected repetition"),
    Property<&ReaderCore::GetXPath, &ReaderCore::SetXPath>(
        24, "XPath", "Selects a node of the document tree: /IX[1]/FG[1]/TX[@ST01=850]/N1Loop1[2]"),
    Property<&ReaderCore::GetNodeName>(
        25, "NodeName", "IX, FG, TX, or the name of the loop or segment that is selected"),
    Property<&ReaderCore::GetSegmentNumber>(26, "SegmentNumber",
                                            "Position of the current segment in the input, from 1"),
    Property<&ReaderCore::GetNodeType>(
        27, "NodeType",
        "0 the root, 1 interchange, 2 functional group, 3 transaction, 7 segment, 8 loop; without "
        "a tree also 4 and 5 interchange header and trailer, 11 and 10 those of a group, 6 and 9 "
        "those of a transaction"),
    Property<&ReaderCore::GetNodeTag>(28, "NodeTag", "Segment tag of the selected node"),
    Property<&ReaderCore::GetTransactionCode>(
        29, "TransactionCode", "Document type of the transaction that holds the selected node"),
};

// The quoted name is what hosts see, and it may differ from the function: DumpDOM runs DumpAll,
// and TrySetXPath runs TrySelectPath. The numbers are given by hand and have gaps at 1, 10 and 13;
// number 7 is taken by a row without a name or function. A document that arrives in three parts
// needs InputData and Parse three times, then CheckEndOfInput once, since Parse does not report an
// unfinished end. HasXPath only answers, while TrySetXPath also moves the selection that the node
// and element properties read. Reset keeps the schemas, so LoadSchema need not be repeated for the
// next document.
constexpr MethodRow kMethods[] = {
    Method<&ReaderCore::CompileSchema>(2, "CompileSchema", {"xsdFile", "outputFile"},
                                       "Writes an XSD schema as a file that loads faster"),
    Method<&ReaderCore::ConfigText>(3, "Config", {"request", "reply"},
                                    "Reads (Name) or changes (Name=Value) a setting"),
    Method<&ReaderCore::GetSchemaListing>(4, "PrintSchemas", {"text"},
                                          "Lists the loops and segments of the loaded schemas"),
    Method<&ReaderCore::DumpAll>(5, "DumpDOM", {"text"}, "Shows the document tree"),
    Method<&ReaderCore::CheckEndOfInput>(
        6, "CheckEndOfInput", {},
        "Fails when the input ended inside a segment, or an envelope never got its trailer. An HL7 "
        "or VDA message has none: warns of what its schema still requires, and raises its "
        "EndTransaction"),
    MissingMethod<702>(7),
    Method<&ReaderCore::HasXPath>(8, "HasXPath", {"path", "found"},
                                  "Tells whether the document tree has such a node"),
    Method<&ReaderCore::LoadSchema>(9, "LoadSchema", {"file"},
                                    "Loads the schema of one or more documents"),
    Method<&ReaderCore::Parse>(
        11, "Parse", {},
        "Reads InputFile from its start; else InputData, as the next part of one document. 0 does "
        "not mean that the input is complete: call CheckEndOfInput"),
    Method<&ReaderCore::Reset>(
        12, "Reset", {},
        "Forgets input and document. BuildDOM, AllowShortISA, UseSchemaId, PreserveWhitespace, "
        "ResolveXPathOnSet and Encoding get their defaults; schemas and other settings stay"),
    Method<&ReaderCore::TrySelectPath>(14, "TrySetXPath", {"path", "found"},
                                       "Selects a node if there is one"),
};

// Makes the description of one reader at compile time. The standard enters only through the type
// given to CreateEngine: the constructor of StandardReader selects it, so an object has its
// standard before a host can call it.
template <StandardId kStandard>
constexpr ComponentType ReaderType(const char* name) {
    // The values are matched by position: name, factory, properties, methods, events. Both tables
    // are constants of this file and last as long as the program, as do the names, which are
    // literals.
    return {name, CreateEngine<StandardReader<kStandard>>, kProperties, kMethods,
            edi_events::kInputEvents};
}

}  // namespace

// A constexpr variable at namespace level is visible in its own file only, unless extern is added
// as here. Its value is fixed at compile time, so it does not depend on the order in which files
// are initialised.
extern constexpr ComponentType kX12Reader = ReaderType<StandardId::X12>("X12Reader");
// The component name is written twice, as a bare word here and as a string in the constant above.
// Nothing in this file compares the two, so a renaming has to change both.
EXPORT_COMPONENT(X12Reader, kX12Reader)

extern constexpr ComponentType kEDIFACTReader = ReaderType<StandardId::Edifact>("EDIFACTReader");
EXPORT_COMPONENT(EDIFACTReader, kEDIFACTReader)

extern constexpr ComponentType kTRADACOMSReader =
    ReaderType<StandardId::Tradacoms>("TRADACOMSReader");
EXPORT_COMPONENT(TRADACOMSReader, kTRADACOMSReader)

extern constexpr ComponentType kVDAReader = ReaderType<StandardId::Vda>("VDAReader");
// A VDA message has no trailer that could close it. Its EndTransaction comes from CheckEndOfInput,
// so hosts of this reader need that call after the last Parse even when the input is complete.
EXPORT_COMPONENT(VDAReader, kVDAReader)

extern constexpr ComponentType kHL7Reader = ReaderType<StandardId::Hl7>("HL7Reader");
// HL7 messages also lack a trailer and need CheckEndOfInput in the same way. Fields whose type
// varies between messages may count as simple in the schema; ComponentValue then gives the whole
// field until ComponentIndex is written, even if only with 0.
EXPORT_COMPONENT(HL7Reader, kHL7Reader)
