#include "edi/translate/EdiTranslatorCore.h"
#include "runtime/SettingTable.h"

const SettingRow EdiTranslatorCore::kSettings[] = {
    FunctionSetting<&EdiTranslatorCore::ConfigCrossFieldValidation>("CrossFieldValidationEnabled"),
    FunctionSetting<&EdiTranslatorCore::ConfigEncoding>("Encoding"),
    FieldSetting<&EdiTranslatorCore::rulesData_>("RenamingRulesData"),
    FunctionSetting<&EdiTranslatorCore::ConfigComponentType>("ComponentType"),
    FieldSetting<&EdiTranslatorCore::interchangeMeta_>("IXMetaXML"),
    FieldSetting<&EdiTranslatorCore::groupMeta_>("GSMetaXML"),
    FieldSetting<&EdiTranslatorCore::transactionMeta_>("TXMetaXML"),
    FieldSetting<&EdiTranslatorCore::includeFooters_>("IncludeFooters"),
    FunctionSetting<&EdiTranslatorCore::ConfigParserFlag<&EdiParser::allowShortIsa>>(
        "AllowShortISA"),
    FunctionSetting<&EdiTranslatorCore::ConfigParserFlag<&EdiParser::allowTrailingSeparator>>(
        "AllowTrailingSeparator"),
    FunctionSetting<&EdiTranslatorCore::ConfigVersion>("EDIStandardVersion"),
    FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::elementSeparator>>(
        "ElementDelimiter"),
    FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::segmentTerminator>>(
        "SegmentDelimiter"),
    FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::componentSeparator>>(
        "ComponentDelimiter"),
    FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::releaseCharacter>>(
        "ReleaseChar"),
    FunctionSetting<&EdiTranslatorCore::ConfigDelimiter<&EdiDelimiters::repetitionSeparator>>(
        "RepetitionChar"),
    FunctionSetting<&EdiTranslatorCore::ConfigWriter>("IncludeUNA"),
    FunctionSetting<&EdiTranslatorCore::ConfigWriter>("IncludeEmptyElements"),
    FunctionSetting<&EdiTranslatorCore::ConfigWriter>("ExpandQualifierValues"),
    FieldSetting<&EdiTranslatorCore::namespace_>("Namespace"),
    FieldSetting<&EdiTranslatorCore::useSchemaId>("UseSchemaId"),
    FunctionSetting<&EdiTranslatorCore::ConfigPreserveWhitespace>("PreserveWhitespace"),
    FieldSetting<&EdiTranslatorCore::jsonPrefix_>("JSONElementPrefix"),
};

int EdiTranslatorCore::Config(const ConfigSetting& request, ByteString& reply) {
    if (const SettingRow* row = FindSetting(kSettings, request)) {
        return row->apply(*this, request, reply);
    }
    return EdiInputEngine::Config(request, reply);
}

template <bool EdiParser::*kFlag>
int EdiTranslatorCore::ConfigParserFlag(const ConfigSetting& request, ByteString& reply) {
    return ConfigValue(parser_.*kFlag, request, reply);
}

template <char EdiDelimiters::*kDelimiter>
int EdiTranslatorCore::ConfigDelimiter(const ConfigSetting& request, ByteString& reply) {
    EdiDelimiters& delimiters = OutputDelimiters();
    if (request.isQuery) {
        return FormatDelimiter(delimiters.*kDelimiter, reply);
    }
    delimiters.*kDelimiter = request.value.CharAt(0);
    delimitersBuilt_ = true;
    delimitersChanged_ = true;
    return 0;
}

// The writer checks its segments by the same rules.
int EdiTranslatorCore::ConfigCrossFieldValidation(const ConfigSetting& request, ByteString& reply) {
    RETURN_IF_ERROR(writer_.Config(request, reply));
    return ConfigValue(parser_.crossFieldValidation, request, reply);
}

int EdiTranslatorCore::ConfigWriter(const ConfigSetting& request, ByteString& reply) {
    return Replay(writer_.Config(request, reply));
}

int EdiTranslatorCore::ConfigComponentType(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(componentType_);
    }
    SetComponentType(static_cast<int>(request.GetInt64()));
    return 0;
}

// Accepted for hosts that set it; the text keeps the encoding that it has.
int EdiTranslatorCore::ConfigEncoding(const ConfigSetting&, ByteString& reply) {
    reply.Clear();
    return 0;
}

int EdiTranslatorCore::ConfigVersion(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignString(Standard().GetVersion())
                           : EdiInputEngine::Config(request, reply);
}

int EdiTranslatorCore::ConfigPreserveWhitespace(const ConfigSetting& request, ByteString& reply) {
    return ConfigFlag(preserveWhitespace_, request, reply);
}
