// X12Translator, EDIFACTTranslator, TRADACOMSTranslator, VDATranslator and HL7Translator: one set
// of tables, and a line for each component with its standard.
#include "component/Exports.h"
#include "edi/engine/EdiEvents.h"
#include "edi/engine/standards/StandardNumbers.h"
#include "edi/translate/EdiTranslatorCore.h"

namespace {

using Core = EdiTranslatorCore;

// Overwrite and UseSchemaId name a data member twice, for reading and for writing, so no function
// of the core runs when they change. The order of writes matters for the formats: InputFormat 2
// followed by OutputFormat 3 leaves X12 as the standard of both sides. RenamingRule works on the
// rule that RenamingRuleIndex selects, so the index has to be written first.
constexpr PropertyRow kProperties[] = {
    Property<&Core::GetInputData, &Core::SetInputBytes>(
        1, "InputData", "The document that Translate reads when no InputFile is named"),
    Property<&Core::GetInputFile, &Core::SetInputFile>(
        2, "InputFile", "Path of the file that Translate reads, until InputData is written"),
    Property<&Core::GetInputFormat, &Core::SetInputFormat>(
        3, "InputFormat",
        "0 XML, 1 JSON, 2 EDIFACT, 3 X12, 4 TRADACOMS, 5 VDA, 6 HL7. Input and output share one "
        "EDI standard: the one named last"),
    Property<&Core::GetOutputData, &Core::SetOutputData>(
        4, "OutputData", "What Translate has written when no OutputFile is named"),
    Property<&Core::GetOutputFile, &Core::SetOutputFile>(5, "OutputFile",
                                                         "Path of the file that Translate writes"),
    Property<&Core::GetOutputFormat, &Core::SetOutputFormat>(6, "OutputFormat",
                                                             "The same numbers as InputFormat"),
    Property<&Core::overwrite, &Core::overwrite>(7, "Overwrite",
                                                 "Whether output may replace a file"),
    Property<&Core::GetRenamingRule, &Core::SetRenamingRule>(
        8, "RenamingRule", "The selected rule: old name, colon, new name"),
    Property<&Core::GetRenamingRuleCount>(9, "RenamingRuleCount", "Number of renaming rules"),
    Property<&Core::GetRenamingRuleIndex, &Core::SetRenamingRuleIndex>(
        10, "RenamingRuleIndex", "Selects a renaming rule, from 0; -1 while there are none"),
    Property<&Core::GetSchemaFormat, &Core::SetSchemaFormat>(
        11, "SchemaFormat",
        "Format of the files that LoadSchema reads: 0 found by itself, 1 compiled, 2 XSD, 3 SEF, 4 "
        "records (.py), 5 XML configuration (.config), 6 JSON"),
    Property<&Core::GetSuffix, &Core::SetSuffix>(
        12, "Suffix",
        "What follows each segment of EDI and XML: 0 nothing, 1 CR, 2 LF, 3 CR LF. HL7 output has "
        "none until this is written"),
    Property<&Core::useSchemaId, &Core::useSchemaId>(
        13, "UseSchemaId", "Names elements of XML and JSON by their numbers in the schema"),
};

// Numbers are not shared with the readers: LoadSchema is 8 here and 9 there, Reset 10 here and 12
// there. AddRenamingRule adds to the rules, while LoadRenamingRules drops the present ones first;
// the rule BEG:Order shows BEG as Order in XML and JSON. Reset also drops the rules and sets both
// formats back, so a host that goes on with another document must set these again but can keep its
// loaded schemas. SaveRenamingRules before Reset preserves the rules in a file.
constexpr MethodRow kMethods[] = {
    Method<&Core::AddRenamingRule>(
        2, "AddRenamingRule", {"rule"},
        "Gives a segment or element another name in XML and JSON (old:new); without a new name it "
        "is left out"),
    Method<&Core::ConfigText>(3, "Config", {"request", "reply"},
                              "Reads (Name) or changes (Name=Value) a setting"),
    Method<&Core::GetSchemaListing>(4, "PrintSchemas", {"text"},
                                    "Lists the loops and segments of the loaded schemas"),
    Method<&Core::GenerateXsd>(5, "GenerateXsd", {"file"},
                               "Writes an XML Schema of the XML form for the loaded schemas"),
    MissingMethod<702>(6),
    Method<&Core::LoadRenamingRules>(
        7, "LoadRenamingRules", {"file"},
        "Replaces the rules by those of a file with one rule a line; without a name by those of "
        "the setting RenamingRulesData"),
    Method<&Core::LoadSchema>(8, "LoadSchema", {"file"},
                              "Loads the schema of one or more documents"),
    Method<&Core::Reset>(
        10, "Reset", {},
        "Forgets input, output and renaming rules. The five delimiters, AllowShortISA, "
        "PreserveWhitespace, Namespace, IXMetaXML, GSMetaXML, TXMetaXML and all properties but "
        "SchemaFormat get their defaults; schemas and other settings stay"),
    Method<&Core::SaveRenamingRules>(11, "SaveRenamingRules", {"file"},
                                     "Writes the rules where LoadRenamingRules reads them"),
    Method<&Core::Translate>(14, "Translate", {},
                             "Translates EDI to XML or JSON, or XML or JSON to EDI"),
};

// Turns a standard into a function without arguments, which a component description can hold as
// its factory. The readers have a class for each standard; here one class takes the standard in
// its constructor.
template <StandardId kStandard>
std::unique_ptr<ObjectBase> CreateTranslator() {
    // The caller becomes the owner and deletes the object through ObjectBase, which therefore
    // needs a virtual destructor.
    return std::make_unique<EdiTranslatorCore>(kStandard);
}

// Each standard gets its own factory and name but the same two tables, so a new row reaches all
// five translators at once.
template <StandardId kStandard>
constexpr ComponentType TranslatorType(const char* name) {
    // Stops the build when the table of StandardNumbers has no entry for this standard. The check
    // runs for each standard that is used below, so adding a translator without its numbers cannot
    // compile.
    static_assert(FindStandard(&StandardNumbers::id, kStandard) != nullptr);
    return {name, CreateTranslator<kStandard>, kProperties, kMethods, edi_events::kInputEvents};
}

}  // namespace

// Without extern the constant would be visible in this file only, as constexpr implies const.
extern constexpr ComponentType kX12Translator = TranslatorType<StandardId::X12>("X12Translator");
// The bare word has to match the string in the constant above; the two are not compared here.
EXPORT_COMPONENT(X12Translator, kX12Translator)

extern constexpr ComponentType kEDIFACTTranslator =
    TranslatorType<StandardId::Edifact>("EDIFACTTranslator");
// InputFormat and OutputFormat take the same numbers in every translator, as the table is shared.
// The component's name settles only the standard handed to the constructor.
EXPORT_COMPONENT(EDIFACTTranslator, kEDIFACTTranslator)

extern constexpr ComponentType kTRADACOMSTranslator =
    TranslatorType<StandardId::Tradacoms>("TRADACOMSTranslator");
EXPORT_COMPONENT(TRADACOMSTranslator, kTRADACOMSTranslator)

extern constexpr ComponentType kVDATranslator = TranslatorType<StandardId::Vda>("VDATranslator");
EXPORT_COMPONENT(VDATranslator, kVDATranslator)

extern constexpr ComponentType kHL7Translator = TranslatorType<StandardId::Hl7>("HL7Translator");
// Segments of HL7 output follow each other without a separator until Suffix is written; 1 puts a
// CR after each.
EXPORT_COMPONENT(HL7Translator, kHL7Translator)
