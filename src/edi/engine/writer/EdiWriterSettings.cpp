/*
 * Connects the setting names that a host passes as text with the fields and setters of the writer,
 * through one static table that refers on to the table of EdiEngine. Rows that merely store a
 * value name a field; the others name a Config function. Such a function serves both directions: a
 * query puts the current value into the reply, any other request hands its value to the writer.
 * Delimiters can be changed only while no level is open.
 */
#include "edi/engine/writer/EdiWriter.h"
#include "runtime/SettingTable.h"

const SettingTable& EdiWriter::GetSettingTable() const {
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::elementSeparator>>(
            "ElementDelimiter", Varies("that of the standard"), "Separates elements"),
        FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::segmentTerminator>>(
            "SegmentDelimiter", Varies("that of the standard"), "Ends a segment"),
        FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::componentSeparator>>(
            "ComponentDelimiter", Varies("that of the standard"), "Separates components"),
        FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::releaseCharacter>>(
            "ReleaseChar", Varies("that of the standard"), "Makes data of the next character"),
        FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::repetitionSeparator>>(
            "RepetitionChar", Varies("that of the standard"),
            "Separates repetitions. Before syntax version 4, EDIFACT has none unless this is set"),
        FunctionSetting<&EdiWriter::ConfigSuffix>("SegmentSuffix", "0",
                                                  "The same as the property `Suffix`"),
        FieldSetting<&EdiWriter::crossFieldValidation_>(
            "CrossFieldValidationEnabled", "False",
            "Also checks the rules between elements that a schema has"),
        FieldSetting<&EdiWriter::includeEmptyElements_>(
            "IncludeEmptyElements", "True",
            "Writes empty elements and components at the end of a segment; off leaves them out"),
        FieldSetting<&EdiWriter::transactionOnly_>(
            "TransactionOnly", "False",
            "A transaction is a whole document: `EndTransaction` closes the output"),
        FieldSetting<&EdiWriter::includeUna_>(
            "IncludeUNA", "True", "EDIFACT: begins the output with the service string advice"),
        FunctionSetting<&EdiWriter::ConfigSyntaxVersion>(
            "EdifactSyntaxVersion", Varies("1 for EDIFACT, else 0"),
            "EDIFACT: from 4 on, the envelope segments of that syntax are checked"),
        FieldSetting<&EdiWriter::controllingAgency_>("UNH2ControllingAgency", "UN",
                                                     "EDIFACT: the agency in message headers"),
        FieldSetting<&EdiWriter::expandQualifierValues_>("ExpandQualifierValues", "False",
                                                         "Changes nothing in EDI output"),
        FunctionSetting<&EdiWriter::ConfigEncoding>(
            "encoding", "", "Accepted for hosts that set it; it changes nothing"),
    };
    // Built at the first call and kept from then on. The qualified name is needed to reach the
    // table of the base class; a plain call would enter this function again.
    static const SettingTable kTable{"EDI writers", kRows, &EdiEngine::GetSettingTable()};
    return kTable;
}

// The member pointer is a template argument, so each of the five delimiter rows gets a function of
// its own from this one body.
template <char EdiDelimiters::*kDelimiter>
int EdiWriter::ConfigDelimiter(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return FormatDelimiter(GetDelimiter(kDelimiter), reply);
    }
    // With a level open the request returns 0 and changes nothing, which keeps one set of
    // delimiters from the header to the trailer.
    if (level_ == Level::None) {
        // Only the first character counts: "*~" sets '*'.
        SetDelimiter(kDelimiter, request.value.CharAt(0));
        // The standard is told separately, since EDIFACT before syntax version 4 has no repetition
        // separator until one is set.
        if (kDelimiter == &EdiDelimiters::repetitionSeparator) {
            Standard().NameRepetitionSeparator();
        }
    }
    return 0;
}

int EdiWriter::ConfigSyntaxVersion(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(GetSyntaxVersion());
    }
    SetSyntaxVersion(request.GetInt());
    return 0;
}

// The reply is the number of the suffix and not the text that it stands for.
int EdiWriter::ConfigSuffix(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(suffix_);
    }
    SetSuffix(request.GetInt());
    return 0;
}

// Accepted for hosts that set it; texts are written as the bytes that they are.
int EdiWriter::ConfigEncoding(const ConfigSetting&, ByteString&) {
    return 0;
}
