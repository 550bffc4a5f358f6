/*
 * Keeps the settings, the schemas and a handler for each EDI standard selected so far, and passes
 * questions of syntax on to the current handler. The two envelope flags live twice: the engine's
 * field holds the value, and the current handler is told of it on selection and on each change.
 * Findings come in through Report, where the strictness decides between an event, a failure and
 * silence. Settings given by name go through the table near the end, mostly to the setters that
 * code calls directly.
 */
#include "edi/engine/EdiEngine.h"

#include "edi/engine/EdiEvents.h"
#include "edi/schema/CompiledSchema.h"
#include "edi/schema/SchemaPrinting.h"
#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"

// standard_ is null until InitStandards selects X12, and the methods below use it without a check.
EdiEngine::EdiEngine() {
    schemas_.SetOwner(this);
    EdiEngine::InitStandards();
}

EdiEngine::~EdiEngine() = default;

// The flags are set before X12 is selected because SelectStandard hands them to the handler. That
// call names the version of this class, so an override does not run.
void EdiEngine::InitStandards() {
    ResetState();
    schemaFormat_ = 0;
    strictness_ = Strictness::Warn;
    schemaSettings_ = {};
    isa11IsRepetitionSeparator_ = true;
    checkIsaQualifiers_ = true;
    outputCommentsToJson_ = true;
    useXmlComments_ = 0;
    (void)EdiEngine::SelectStandard(static_cast<int>(StandardId::X12));
}

// --- The standard ---

int EdiEngine::SelectStandard(int id) {
    standardId_ = id;
    // The number is already stored, so after -1 SelectedStandard() gives -1 while Standard() is
    // still the handler used before.
    if (id < 0 || id >= kStandardCount) {
        return 0;
    }
    std::unique_ptr<EdiStandard>& handler = standards_[static_cast<std::size_t>(id)];
    if (handler == nullptr) {
        handler = MakeEdiStandard(static_cast<StandardId>(id));
        if (handler == nullptr) {
            return 0;
        }
        handler->SetOwner(this);
    }
    // A handler made earlier is used again, so it is restarted and gets the flags anew. While
    // another one was selected, SetCheckQualifiers and SetRepetitionFlag did not reach it.
    handler->Restart();
    standard_ = handler.get();
    standard_->SetCheckQualifiers(checkIsaQualifiers_);
    SetRepetitionFlag(isa11IsRepetitionSeparator_);
    return 0;
}

// Uses the setters so that the current handler hears of the flags as well. The selected standard,
// the schemas and the schema settings stay as they are.
void EdiEngine::CopySettingsFrom(const EdiEngine& other) {
    strictness_ = other.strictness_;
    SetCheckQualifiers(other.checkIsaQualifiers_);
    SetRepetitionFlag(other.isa11IsRepetitionSeparator_);
}

void EdiEngine::SetCheckQualifiers(bool check) {
    checkIsaQualifiers_ = check;
    standard_->SetCheckQualifiers(check);
}

void EdiEngine::SetRepetitionFlag(bool isa11IsRepetitionSeparator) {
    isa11IsRepetitionSeparator_ = isa11IsRepetitionSeparator;
    standard_->SetRepetitionFlag(isa11IsRepetitionSeparator);
}

int EdiEngine::GetSyntaxVersion() const {
    return standard_->SyntaxVersion();
}

void EdiEngine::SetSyntaxVersion(int version) {
    standard_->SetSyntaxVersion(version);
}

char EdiEngine::GetDelimiter(char EdiDelimiters::*delimiter) const {
    return standard_->Delimiters().*delimiter;
}

void EdiEngine::SetDelimiter(char EdiDelimiters::*delimiter, char byte) {
    // The handler takes its delimiters as a whole set, so the set is read, changed in one place
    // and written back. The other delimiters keep their values.
    EdiDelimiters delimiters = standard_->Delimiters();
    delimiters.*delimiter = byte;
    standard_->SetDelimiters(delimiters);
}

int EdiEngine::FormatDelimiter(char byte, ByteString& reply) {
    // A NUL byte gives an empty reply instead of a text of one NUL.
    return reply.Assign(&byte, byte == '\0' ? 0 : 1);
}

// --- Schemas ---

int EdiEngine::LoadSchema(const char* path) {
    ByteString utf8;
    RETURN_IF_ERROR(PathToUtf8(ViewOf(path), GetCodePage(), utf8));
    return schemas_.LoadSchemaFile(utf8.Data(), schemaFormat_, schemaSettings_);
}

int EdiEngine::CompileSchema(const char* xsdFile, const char* outputFile) {
    ByteString input;
    ByteString output;
    RETURN_IF_ERROR(PathToUtf8(ViewOf(xsdFile), GetCodePage(), input));
    RETURN_IF_ERROR(PathToUtf8(ViewOf(outputFile), GetCodePage(), output));
    return CompileXsdSchema(input.View(), output.View(), schemaSettings_, this);
}

int EdiEngine::GetSchemaListing(const char*& text) {
    listing_.Clear();
    // The text is handed out even when printing fails, so the caller must look at the code before
    // using it.
    const int code = PrintSchemas(schemas_, listing_);
    text = listing_.Data();
    return code;
}

int EdiEngine::CopySchemasFrom(const EdiEngine& other) {
    schemas_.CopyFrom(other.schemas_);
    return 0;
}

std::shared_ptr<const SchemaTransactionSet> EdiEngine::ResolveTransactionSchema(
    std::string_view transactionType) const {
    // A handler may have another standard inside it, and the schemas are then looked up under the
    // inner one.
    const EdiStandard* inner = standard_->GetInnerStandard();
    return schemas_.FindTransactionSet(inner == nullptr ? *standard_ : *inner, transactionType);
}

// --- Findings ---

void EdiEngine::SetStrictSchemaValidation(std::string_view text) {
    // The words match in any case, the digits only exactly: "fail" and "2" give Fail, "WARN" gives
    // Warn, while "0", "3" and an empty text give Ignore.
    strictness_ = EqualsNoCase(text, "Fail") || text == "2"   ? Strictness::Fail
                  : EqualsNoCase(text, "Warn") || text == "1" ? Strictness::Warn
                                                              : Strictness::Ignore;
}

// Callers go on when they get 0, so in Warn mode the parse continues after the event, and in Fail
// mode the error travels up and ends it.
int EdiEngine::Report(const ValidationWarning& warning) {
    switch (strictness_) {
        case Strictness::Warn:
            return ReportWarning(warning);
        case Strictness::Fail:
            return ReportFailure(1099, warning.text);
        default:
            return 0;
    }
}

// A failing handler does not end the parse.
int EdiEngine::ReportWarning(const ValidationWarning& warning) {
    // The values must stand in the order of kWarning's parameters: interchangeCode goes out as
    // TechnicalErrorCode, segmentCode as SegmentErrorCode and elementCode as ElementErrorCode.
    RaiseEvent(edi_events::kWarning, warning.code, warning.text, warning.segmentNumber,
               warning.segmentTag, warning.interchangeCode, warning.segmentCode,
               warning.elementCode, warning.elementPosition);
    return 0;
}

// --- Settings ---

const SettingTable& EdiEngine::GetSettingTable() const {
    // Rows with a function do more than store a value, such as telling the handler or reading
    // words; the others write their field directly. The default texts of the flags and the
    // strictness repeat what InitStandards sets, Warn there being 1 here, so both must change
    // together.
    static constexpr SettingRow kRows[] = {
        FunctionSetting<&EdiEngine::ConfigStrictness>(
            "StrictSchemaValidation", "1",
            "What a finding does: 1 or `Warn` raises the `Warning` event, 2 or `Fail` ends the "
            "call with 1099, anything else ignores it"),
        FunctionSetting<&EdiEngine::ConfigCheckQualifiers>(
            "CheckISAQualifiers", "True",
            "Checks the codes of envelope segments with built-in lists"),
        FunctionSetting<&EdiEngine::ConfigRepetitionFlag>(
            "ISA11IsRepetitionSeparator", "1",
            "X12 versions after 00403: ISA11 names the repetition separator"),
        FieldSetting<&EdiEngine::schemaSettings_, &SchemaSettings::schemaVersion>(
            "SchemaVersion", "", "Version of schema files that name none"),
        FieldSetting<&EdiEngine::schemaSettings_, &SchemaSettings::schemaType>(
            "SchemaType", "", "Document type of schema files that name none"),
        FieldSetting<&EdiEngine::schemaSettings_, &SchemaSettings::xsdRootElement>(
            "XsdRootElement", "", "How XSD files name their root"),
        FieldSetting<&EdiEngine::schemaSettings_, &SchemaSettings::xsdLoopIdentifier>(
            "XsdLoopIdentifier", "Loop", "How XSD files name their loops"),
        FieldSetting<&EdiEngine::schemaSettings_, &SchemaSettings::dictionaryFile>(
            "SchemaDictionaryFile", "", "A second file with the segments and elements of a schema"),
        FunctionSetting<&EdiEngine::ConfigXmlComments>(
            "UseXMLComments", "False",
            "XML output: descriptions of the schema as comments, not as attributes; 2 writes none"),
        FieldSetting<&EdiEngine::outputCommentsToJson_>("OutputCommentsToJSON", "True",
                                                        "JSON output: descriptions of the schema"),
        FunctionSetting<&EdiEngine::ConfigStandard>("EDIStandard", Varies("the component's own"),
                                                    "0 X12, 1 EDIFACT, 3 TRADACOMS, 4 VDA, 5 HL7"),
        FunctionSetting<&EdiEngine::ConfigPrintSchemas>("printSchemas", kReadOnly,
                                                        "Lists the loaded schemas"),
    };
    // Built once, on the first call, and shared by all engines, so the rows must not refer to a
    // single object.
    static const SettingTable kTable{"EDI components", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int EdiEngine::ConfigRepetitionFlag(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return ConfigFlag(isa11IsRepetitionSeparator_, request, reply);
    }
    // Setting the field alone would not reach the handler.
    SetRepetitionFlag(request.GetBool());
    return 0;
}

int EdiEngine::ConfigCheckQualifiers(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return ConfigValue(checkIsaQualifiers_, request, reply);
    }
    SetCheckQualifiers(request.GetBool());
    return 0;
}

// 2 is a mode of its own, which a query does not tell.
int EdiEngine::ConfigXmlComments(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignStr(useXmlComments_ == 1 ? "True" : "False");
    }
    // The text "2" is tested before GetBool, which can tell only two modes apart.
    useXmlComments_ = request.value.Equals("2") ? 2 : request.GetBool() ? 1 : 0;
    return 0;
}

int EdiEngine::ConfigStrictness(const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(static_cast<int>(strictness_));
    }
    SetStrictSchemaValidation(request.value.View());
    return 0;
}

int EdiEngine::ConfigStandard(const ConfigSetting& request, ByteString& reply) {
    // SelectStandard is virtual, so a reader takes its override, which refuses while busy and
    // tells the parser of the handler. A query gives the number last asked for, even one without a
    // handler.
    return request.isQuery ? reply.AssignInt64(standardId_)
                           : SelectStandard(static_cast<int>(request.GetUInt()));
}

int EdiEngine::ConfigPrintSchemas(const ConfigSetting& request, ByteString& reply) {
    // This setting can only be read; an attempt to set it is answered like an unknown name.
    return request.isQuery ? PrintSchemas(schemas_, reply) : ReportUnknownSetting(reply);
}
