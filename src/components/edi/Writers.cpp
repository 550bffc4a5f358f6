// X12Writer, EDIFACTWriter, TRADACOMSWriter, VDAWriter and HL7Writer: one set of tables, and a line
// for each component with its standard.
#include "component/Exports.h"
#include "edi/engine/EdiEvents.h"
#include "edi/engine/writer/EdiWriter.h"

namespace {

// What hosts call, where it is not the engine's own operation.
class WriterCore : public EdiWriter {
public:
    int StartInterchange(const char* version) { return StartInterchangeHeader(version); }
    int StartTransaction(const char* code) { return StartTransactionHeader(code); }
    int StartSegment(const char* tag) { return EdiWriter::StartSegment({.path = tag}); }
    int WriteElement(BinaryText value) {
        return WriteElementValue(BinaryIsNext() ? value : WithoutEnd(value));
    }
    int WriteComponent(BinaryText value) { return WriteComponentString(WithoutEnd(value)); }
    int WriteTransaction(BinaryText text) {
        return WriteTransactionData(WithoutEnd(Standard().TextIn(text)));
    }

private:
    // Some hosts count the NUL that ends a text. Any other is a part of it.
    static std::string_view WithoutEnd(std::string_view text) {
        return text.substr(0, text.find_last_not_of('\0') + 1);
    }
};

template <StandardId kStandard>
class StandardWriter final : public WriterCore {
public:
    StandardWriter() { (void)SelectStandard(static_cast<int>(kStandard)); }
};

constexpr PropertyRow kProperties[] = {
    Property<&EdiWriter::GetFileWriteMode, &EdiWriter::SetFileWriteMode>(
        1, "FileWriteMode", "What happens to an existing output file: 0 refuse it, 1 overwrite it"),
    Property<&EdiWriter::GetOutputData>(
        2, "OutputData", "The document, when OutputFile is empty; kept until the next one starts"),
    Property<&EdiWriter::GetOutputFile, &EdiWriter::SetOutputFile>(
        3, "OutputFile", "Path of the file to write, one document each"),
    Property<&EdiWriter::GetSchemaFormat, &EdiWriter::SetSchemaFormat>(
        4, "SchemaFormat",
        "Format of the schema files: 0 automatic, 1 binary, 2 XSD, 3 SEF, 4 records grammar, 5 XML "
        "configuration, 6 JSON"),
    Property<&EdiWriter::GetSuffix, &EdiWriter::SetSuffix>(
        5, "Suffix",
        "What follows each segment: 0 nothing, 1 CR, 2 LF, 3 CR LF; fixed while a document is "
        "open"),
};

constexpr MethodRow kMethods[] = {
    Method<&EdiEngine::CompileSchema>(2, "CompileSchema", {"xsdFile", "outputFile"},
                                      "Compiles an XSD schema into a file that loads faster"),
    Method<&ObjectBase::ConfigText>(3, "Config", {"request", "reply"},
                                    "Reads (Name) or writes (Name=Value) a setting"),
    Method<&EdiWriter::EndFunctionalGroup>(
        4, "EndFunctionalGroup", {}, "Ends the group, and the transaction that is open in it"),
    Method<&EdiWriter::EndInterchange>(5, "EndInterchange", {},
                                       "Ends every open level and closes the output"),
    Method<&EdiWriter::EndTransaction>(6, "EndTransaction", {},
                                       "Writes the trailer of the transaction, with its count"),
    Method<&EdiEngine::GetSchemaListing>(7, "PrintSchemas", {"listing"},
                                         "Lists the loaded schemas"),
    Method<&EdiWriter::CountPendingElement>(8, "EndElement", {},
                                            "Ends the element that StartElement began"),
    Method<&EdiWriter::Flush>(9, "FlushSegment", {},
                              "Writes the open segment now, and not when the next one starts"),
    Method<&EdiWriter::Flush>(10, "EndSegment", {}, "The same as FlushSegment"),
    Method<&EdiEngine::LoadSchema>(11, "LoadSchema", {"path"},
                                   "Loads the schema that segments are checked with"),
    Method<&EdiWriter::StartRepetition>(
        13, "RepeatElement", {}, "Starts the next repetition of the open or else the last element"),
    Method<&EdiWriter::ResetState>(
        14, "Reset", {},
        "Drops an open document, and gives the properties their defaults; settings, delimiters and "
        "schemas stay"),
    Method<&EdiWriter::StartComponent>(16, "SkipComponent", {}, "Leaves a component empty"),
    Method<&EdiWriter::SkipElement>(17, "SkipElement", {}, "Leaves an element empty"),
    Method<&EdiWriter::StartElement>(18, "StartElement", {},
                                     "Begins an element that is written in components"),
    Method<&EdiWriter::StartFunctionalGroupHeader>(
        19, "StartFunctionalGroup", {}, "Begins a group; write the elements of its header next"),
    Method<&WriterCore::StartInterchange>(
        20, "StartInterchange", {"version"},
        "Begins a document; write the elements of the interchange header next"),
    Method<&WriterCore::StartSegment>(21, "StartSegment", {"tag"},
                                      "Begins a segment of the transaction"),
    Method<&WriterCore::StartTransaction>(
        22, "StartTransaction", {"code"},
        "Begins a transaction; write the elements of its header next"),
    Method<&WriterCore::WriteComponent>(23, "WriteComponentString", {"value"},
                                        "Writes the next component of the open element"),
    Method<&WriterCore::WriteElement>(24, "WriteElementString", {"value"},
                                      "Writes the next element of the segment"),
    Method<&WriterCore::WriteTransaction>(25, "WriteTransaction", {"text"},
                                          "Writes a transaction that is EDI text already"),
};

constexpr const EventType* kEvents[] = {&kErrorEvent, &edi_events::kOutput,
                                        &edi_events::kWriterWarning};

template <StandardId kStandard>
constexpr ComponentType WriterType(const char* name) {
    return {name, CreateEngine<StandardWriter<kStandard>>, kProperties, kMethods, kEvents};
}

}  // namespace

extern constexpr ComponentType kX12Writer = WriterType<StandardId::X12>("X12Writer");
extern constexpr ComponentType kEDIFACTWriter = WriterType<StandardId::Edifact>("EDIFACTWriter");
extern constexpr ComponentType kTRADACOMSWriter =
    WriterType<StandardId::Tradacoms>("TRADACOMSWriter");
extern constexpr ComponentType kVDAWriter = WriterType<StandardId::Vda>("VDAWriter");
extern constexpr ComponentType kHL7Writer = WriterType<StandardId::Hl7>("HL7Writer");

EXPORT_COMPONENT(X12Writer, kX12Writer)
EXPORT_COMPONENT(EDIFACTWriter, kEDIFACTWriter)
EXPORT_COMPONENT(TRADACOMSWriter, kTRADACOMSWriter)
EXPORT_COMPONENT(VDAWriter, kVDAWriter)
EXPORT_COMPONENT(HL7Writer, kHL7Writer)
