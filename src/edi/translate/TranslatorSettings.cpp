/*
 * Publishes the named settings that a host can query or set on an EDI translator. The table binds
 * each name to a default, a description and a target, which is either a field or a handler for
 * values that need more than storing. A handler can serve both directions: request.isQuery tells a
 * read, answered through reply, from an assignment, and a result of 0 means success. Delimiters
 * and the component type stay with the translator, output options go on to writer_, and
 * cross-field validation goes to the writer and the parser.
 */
#include "edi/translate/EdiTranslatorCore.h"
#include "runtime/SettingTable.h"

const SettingTable& EdiTranslatorCore::GetSettingTable() const {
    // The rows hold pointers to members and no object, so one constant table serves every
    // translator. A setting that only stores a value fits a field row; one that must check, set
    // flags or forward needs a function row.
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::elementSeparator>>(
            "ElementDelimiter", Varies("that of the input"), "Separates elements in EDI output"),
        FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::segmentTerminator>>(
            "SegmentDelimiter", Varies("that of the input"), "Ends a segment in EDI output"),
        FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::componentSeparator>>(
            "ComponentDelimiter", Varies("that of the input"),
            "Separates components in EDI output"),
        FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::releaseCharacter>>(
            "ReleaseChar", Varies("that of the input"),
            "Makes data of the next character in EDI output"),
        FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::repetitionSeparator>>(
            "RepetitionChar", Varies("that of the input"),
            "Separates repetitions in EDI output. Before syntax version 4, EDIFACT has none unless "
            "this or the input names their separator"),
        FunctionSetting<&EdiTranslatorCore::ConfigCrossFieldValidation>(
            "CrossFieldValidationEnabled", "False",
            "Also checks the rules between elements that a schema has"),
        FieldSetting<&EdiTranslatorCore::includeFooters_>(
            "IncludeFooters", "True",
            "XML and JSON also show the trailers of EDI input, with their counts"),
        FunctionSetting<&EdiTranslatorCore::ConfigWriter>(
            "IncludeEmptyElements", "True",
            "Writes empty elements and components at the end of a segment; off leaves them out"),
        FunctionSetting<&EdiTranslatorCore::ConfigWriter>(
            "IncludeUNA", "True",
            "EDIFACT: begins the output with the service string advice; off uses the standard's "
            "own delimiters"),
        FunctionSetting<&EdiTranslatorCore::ConfigWriter>("ExpandQualifierValues", "False",
                                                          "XML: codes with their descriptions"),
        FieldSetting<&EdiTranslatorCore::useSchemaId>("UseSchemaId", "False",
                                                      "The same as the property"),
        FieldSetting<&EdiTranslatorCore::namespace_>(
            "Namespace", "urn:quorveledi:edi", "XML: namespace of the document; empty for none"),
        FieldSetting<&EdiTranslatorCore::jsonPrefix_>(
            "JSONElementPrefix", "",
            "A character before the names that are not the document's own, such as `meta`"),
        FlagSetting<&EdiTranslatorCore::preserveWhitespace_>(
            "PreserveWhitespace", "0", "XML input: keeps blanks around values"),
        FieldSetting<&EdiTranslatorCore::interchangeMeta_>(
            "IXMetaXML", "",
            "XML input: a `Meta` element to use in place of that of the interchange"),
        FieldSetting<&EdiTranslatorCore::groupMeta_>("GSMetaXML", "", "The same for the group"),
        FieldSetting<&EdiTranslatorCore::transactionMeta_>("TXMetaXML", "",
                                                           "The same for the transaction"),
        FieldSetting<&EdiTranslatorCore::rulesData_>(
            "RenamingRulesData", "",
            "Renaming rules as text, one a line, for `LoadRenamingRules` and `SaveRenamingRules` "
            "without file name"),
        FieldSetting<&EdiTranslatorCore::parser_, &EdiParser::allowShortIsa>(
            "AllowShortISA", "False",
            "X12 input: accepts headers whose elements have other lengths"),
        FieldSetting<&EdiTranslatorCore::parser_, &EdiParser::allowTrailingSeparator>(
            "AllowTrailingSeparator", "False",
            "No finding for a separator at the end of a segment"),
        FunctionSetting<&EdiTranslatorCore::ConfigComponentType>(
            "ComponentType", Varies("the component's own"),
            "0 EDIFACT, 1 X12, 2 TRADACOMS, 3 VDA, 4 HL7"),
        FunctionSetting<&EdiTranslatorCore::ConfigVersion>(
            "EDIStandardVersion", kReadOnly, "The version that the last document had"),
        FunctionSetting<&EdiTranslatorCore::ConfigEncoding>(
            "Encoding", "", "Accepted for hosts that set it; it changes nothing"),
    };
    // The qualified call names the base class's own version, so it cannot come back to this
    // function. The table is built once, on the first call, and later calls return the same one.
    static const SettingTable kTable{"EDI translators", kRows, &EdiInputEngine::GetSettingTable()};
    return kTable;
}

// One body serves the five delimiters: the template argument picks the member, and the rows above
// differ only in it.
template <char EdiDelimiters::*kDelimiter>
int EdiTranslatorCore::ConfigDelimiter(const ConfigSetting& request, ByteString& reply) {
    EdiDelimiters& delimiters = OutputDelimiters();
    // A query returns before the flags below are touched, so asking for a delimiter never counts
    // as choosing one.
    if (request.isQuery) {
        return FormatDelimiter(delimiters.*kDelimiter, reply);
    }
    // Only the character at index 0 is stored, so a value of "*~" sets "*". The delimiters are
    // held by reference, which makes this a write in place.
    delimiters.*kDelimiter = request.value.CharAt(0);
    delimitersChanged_ = true;
    // The flag sticks: once RepetitionChar has been set, a later ElementDelimiter leaves it true.
    // For the other four delimiters the comparison is false and the flag keeps its value.
    repetitionNamed_ = repetitionNamed_ || kDelimiter == &EdiDelimiters::repetitionSeparator;
    return 0;
}

// The writer checks its segments by the same rules.
int EdiTranslatorCore::ConfigCrossFieldValidation(const ConfigSetting& request, ByteString& reply) {
    // The writer goes first, and its error ends the call before the parser's flag is touched. On a
    // query both are asked, the parser last.
    RETURN_IF_ERROR(writer_.Config(request, reply));
    return ConfigValue(parser_.crossFieldValidation, request, reply);
}

// Three rows lead here. The request is passed on whole, because nothing in this function knows
// which name was asked for; the writer has to tell them apart.
int EdiTranslatorCore::ConfigWriter(const ConfigSetting& request, ByteString& reply) {
    return Replay(writer_.Config(request, reply));
}

int EdiTranslatorCore::ConfigComponentType(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(componentType_);
    }
    // Only a change has to pass this check, and its error leaves the type as it was. The query
    // above is answered without it.
    RETURN_IF_ERROR(CheckBusy());
    SetComponentType(static_cast<int>(request.GetInt64()));
    return 0;
}

// Accepted for hosts that set it; the text keeps the encoding that it has.
int EdiTranslatorCore::ConfigEncoding(const ConfigSetting&, ByteString& reply) {
    // Query and assignment end alike, so a host that reads the setting back gets an empty text and
    // not what it set.
    reply.Clear();
    return 0;
}

// An assignment is answered as for an unknown name, in line with the read-only mark of its row. A
// query asks the standard selected at that moment; no copy of the version is kept here.
int EdiTranslatorCore::ConfigVersion(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignString(Standard().GetVersion())
                           : ReportUnknownSetting(reply);
}
