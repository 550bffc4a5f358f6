#include "edi/engine/writer/EdiWriter.h"
#include "runtime/SettingTable.h"

const SettingRow EdiWriter::kSettings[] = {
    FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::elementSeparator>>(
        "ElementDelimiter"),
    FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::segmentTerminator>>(
        "SegmentDelimiter"),
    FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::componentSeparator>>(
        "ComponentDelimiter"),
    FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::releaseCharacter>>("ReleaseChar"),
    FunctionSetting<&EdiWriter::ConfigDelimiter<&EdiDelimiters::repetitionSeparator>>(
        "RepetitionChar"),
    FieldSetting<&EdiWriter::includeUna_>("IncludeUNA"),
    FunctionSetting<&EdiWriter::ConfigSyntaxVersion>("EdifactSyntaxVersion"),
    FunctionSetting<&EdiWriter::ConfigSuffix>("SegmentSuffix"),
    FunctionSetting<&EdiWriter::ConfigEncoding>("encoding"),
    FieldSetting<&EdiWriter::crossFieldValidation_>("CrossFieldValidationEnabled"),
    FieldSetting<&EdiWriter::transactionOnly_>("TransactionOnly"),
    FieldSetting<&EdiWriter::includeEmptyElements_>("IncludeEmptyElements"),
    FieldSetting<&EdiWriter::expandQualifierValues_>("ExpandQualifierValues"),
    FieldSetting<&EdiWriter::controllingAgency_>("UNH2ControllingAgency"),
};

int EdiWriter::Config(const ConfigSetting& request, ByteString& reply) {
    if (const SettingRow* row = FindSetting(kSettings, request)) {
        return row->apply(*this, request, reply);
    }
    return EdiEngine::Config(request, reply);
}

template <char EdiDelimiters::*kDelimiter>
int EdiWriter::ConfigDelimiter(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return FormatDelimiter(GetDelimiter(kDelimiter), reply);
    }
    if (level_ == Level::None) {
        SetDelimiter(kDelimiter, request.value.CharAt(0));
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
