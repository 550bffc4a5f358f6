/*
 * Translates between EDI and its XML or JSON form, one side of each run being EDI, and derives an
 * XSD from the loaded schemas. A run checks the two forms, prepares the reading standard and
 * writer_, and feeds the input stream through parser_. WriteOutput sends text to output_ where a
 * stream is open, otherwise to outputData_. The component type names the EDI side whichever form
 * the input has, and a change of it drops delimiters set by the host. Choices such as forms,
 * delimiters and metadata outlive a run, and PrepareTranslation hands them to the handlers anew
 * each time.
 */
#include "edi/translate/EdiTranslatorCore.h"

#include <algorithm>

#include "edi/engine/standards/StandardNumbers.h"
#include "edi/translate/XsdGenerator.h"
#include "platform/system.h"
#include "runtime/encoder/CodecStream.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr std::int64_t kFileBuffer = 256 * 1024;

// Shares its number with the next failure, so only the text tells hosts which of the two checks in
// Translate refused the formats.
constexpr Failure kFormToForm{1105, "Translation between JSON and XML is not supported."};
constexpr Failure kSameFormat{1105, "InputFormat and OutputFormat must be different."};
constexpr Failure kNoFileName{1000, "The file name can not be empty."};
constexpr Failure kFileExists{304, "File exists and overwrite is set to false."};
constexpr Failure kNoSchema{1005, "No schema."};
constexpr std::string_view kWriteFailed = "Failed to write output data to output stream.";

// Appends what is left of the stream to the content. An empty block means the end or a failure
// alike, so the stream's error decides the result; after a failure the content holds what was read
// until then.
int ReadRest(CodecStream& stream, ByteString& content) {
    for (std::string_view block = stream.Peek(); !block.empty(); block = stream.Peek()) {
        RETURN_IF_ERROR(content.Append(block));
        stream.Consume(block.size());
    }
    return stream.Error();
}

}  // namespace

// The standard given here is kept in ownStandard_, because later selections replace the current
// one and Reset has to find its way back.
EdiTranslatorCore::EdiTranslatorCore(StandardId standard)
    : ownStandard_(standard), namespace_(Standard().NamespaceUri().View()), writer_(*this) {
    parser_.allowTrailingSeparator = false;
    parser_.repeatsFindings = false;
    parser_.lastSegmentEndsHl7 = false;
    // As plain text, the separator in such a value would come back escaped.
    parser_.SetSplitPlainValues(true);
    (void)SelectStandard(static_cast<int>(standard));
}

EdiTranslatorCore::~EdiTranslatorCore() = default;

// --- Standard and formats ---

// Dropping the delimiters is what a change of standard means to hosts.
void EdiTranslatorCore::SetComponentType(int type) {
    // Selecting the same type again must keep the delimiters of the host: PrepareTranslation
    // selects the standard on every run, and would otherwise discard them just before it applies
    // them.
    if (type != componentType_) {
        componentType_ = type;
        delimitersChanged_ = false;
    }
}

// Null for a number that only the setting "ComponentType" can give.
const StandardNumbers* EdiTranslatorCore::EdiRow() const {
    return componentType_ < 0 ? nullptr
                              : FindStandard(&StandardNumbers::translatorIndex, componentType_);
}

// Falls back to X12 where the component type has no row, so a translation has an EDI standard to
// work with even then.
StandardId EdiTranslatorCore::EdiStandardId() const {
    const StandardNumbers* row = EdiRow();
    return row == nullptr ? StandardId::X12 : row->id;
}

// A format with a translator index is an EDI standard and also sets the component type. Choosing
// XML or JSON leaves that type alone, so the EDI side stays as it was. A number without a row
// counts as JSON.
void EdiTranslatorCore::SetFormat(Form& form, int format) {
    const StandardNumbers* row = FindStandard(&StandardNumbers::format, format);
    if (row != nullptr && row->translatorIndex >= 0) {
        SetComponentType(row->translatorIndex);
        form = Form::Edi;
    } else {
        form = row != nullptr && row->id == StandardId::XmlInput ? Form::Xml : Form::Json;
    }
}

// The reverse of SetFormat: 0 for XML, 1 for JSON, otherwise the format in the row of the
// component type. The caller says what to return when that type has no row.
int EdiTranslatorCore::GetFormat(Form form, int unknownStandard) const {
    if (form != Form::Edi) {
        return form == Form::Xml ? 0 : 1;
    }
    const StandardNumbers* row = EdiRow();
    return row == nullptr ? unknownStandard : row->format;
}

// Every choice of a standard also chooses that of the component.
int EdiTranslatorCore::SelectStandard(int id) {
    // Refused while busy, before the component type is touched, so that a failed call leaves the
    // delimiters as they were.
    RETURN_IF_ERROR(CheckBusy());
    const StandardNumbers* row = FindStandard(&StandardNumbers::id, static_cast<StandardId>(id));
    if (row != nullptr && row->translatorIndex >= 0) {
        SetComponentType(row->translatorIndex);
    }
    return EdiInputEngine::SelectStandard(id);
}

EdiDelimiters& EdiTranslatorCore::OutputDelimiters() {
    // Until the host has changed the delimiters, each call loads the defaults of the current EDI
    // standard again. A value written through the returned reference therefore lasts only if
    // delimitersChanged_ is set as well.
    if (!delimitersChanged_) {
        outputDelimiters_ = TableOf(EdiStandardId()).delimiters;
        repetitionNamed_ = false;
    }
    return outputDelimiters_;
}

int EdiTranslatorCore::Reset() {
    RETURN_IF_ERROR(CheckBusy());
    for (ByteString* text : {&interchangeMeta_, &groupMeta_, &transactionMeta_, &outputData_,
                             &outputFile_, &ruleText_}) {
        text->Clear();
    }
    RETURN_IF_ERROR(namespace_.AssignString(Standard().NamespaceUri()));
    ResetInput();
    ResetParseState();
    parser_.allowShortIsa = false;
    inputForm_ = Form::Edi;
    outputForm_ = Form::Xml;
    overwrite = false;
    useSchemaId = false;
    suffix_.reset();
    preserveWhitespace_ = false;
    rules_.Clear();
    ruleIndex_ = -1;
    // Cleared here explicitly, since the selection below does so only when the component type
    // differs.
    delimitersChanged_ = false;
    const int code = writer_.ResetState();
    // The standard is selected even if the writer failed to reset, but only when the writer
    // succeeded; its failure is returned first.
    return code != 0 ? code : SelectStandard(static_cast<int>(ownStandard_));
}

// --- Translating ---

int EdiTranslatorCore::Translate() {
    // XML to JSON fails here, XML to XML at the next check. Past both, exactly one side is EDI,
    // which PrepareTranslation relies on when it derives everything from the input form and one
    // EDI standard.
    if (inputForm_ != Form::Edi && outputForm_ != Form::Edi && inputForm_ != outputForm_) {
        return ReportFailure(kFormToForm);
    }
    if (inputForm_ == outputForm_) {
        return ReportFailure(kSameFormat);
    }
    RETURN_IF_ERROR(CheckBusy());
    RETURN_IF_ERROR(PrepareTranslation());
    output_.reset();  // left by a run that ended without memory
    outputData_.Clear();
    // Handlers may change the properties meanwhile.
    const ByteString outputPath(outputFile_.View());
    if (outputPath.IsEmpty()) {
        return RunTranslation({});
    }
    // Checked before any input is read, so a run that may not write its file fails early.
    RETURN_IF_ERROR(CheckOverwrite(outputPath.View()));
    return !inputFile_.IsEmpty() &&
                   MayBeSameFile(inputFile_.View(), outputPath.View(), GetCodePage())
               ? ReplaceInputFile(outputPath.View())
               : RunTranslation(outputPath.View());
}

EdiFormSettings EdiTranslatorCore::FormSettings() const {
    const auto text = [](const ByteString& value) { return std::string(value.View()); };
    const int comments = XmlCommentMode();
    // Texts are copied, so later changes to the properties do not reach a handler at work.
    // Settings not named here, such as expandCodes, keep the defaults of the struct. A prefix "ab"
    // is cut to "a". The suffix stays empty because PrepareTranslation gives it to writer_
    // directly.
    return {
        .useSchemaId = useSchemaId,
        .xmlComments = comments == 0   ? EdiFormSettings::XmlComments::Attributes
                       : comments == 1 ? EdiFormSettings::XmlComments::Comments
                                       : EdiFormSettings::XmlComments::None,
        .describeInJson = DescribesInJson(),
        .suffix = {},
        .preserveWhitespace = preserveWhitespace_,
        .interchangeMeta = text(interchangeMeta_),
        .groupMeta = text(groupMeta_),
        .transactionMeta = text(transactionMeta_),
        .jsonPrefix = text(jsonPrefix_).substr(0, 1),
        .allowShortIsa = parser_.allowShortIsa,
    };
}

int EdiTranslatorCore::PrepareTranslation() {
    // Taken before the input's standard is selected, because that selection can itself change the
    // component type.
    const StandardId edi = EdiStandardId();
    const auto idOf = [edi](Form form) {
        return form == Form::Edi   ? edi
               : form == Form::Xml ? StandardId::XmlInput
                                   : StandardId::JsonInput;
    };
    fromEdi_ = inputForm_ == Form::Edi;
    writer_.SetErrorText("");
    ResetParseState();
    RETURN_IF_ERROR(SelectStandard(static_cast<int>(idOf(inputForm_))));
    if (!fromEdi_) {
        // The cast holds because idOf gives only the XML or JSON standard for an input that is not
        // EDI. The settings must follow the selection above, which resets them to their defaults.
        auto& form = static_cast<EdiFormStandard&>(Standard());
        form.settings = FormSettings();
        form.SelectInnerStandard(edi);
    }
    RETURN_IF_ERROR(Replay(writer_.ResetState()));
    const bool endsLines = outputForm_ == Form::Edi && TableOf(edi).segmentsAreLines;
    // A suffix chosen by the host wins. Without one, EDI output whose segments are lines already
    // gets 0, so that no second line end follows each segment; other output gets the usual suffix.
    writer_.SetSuffix(suffix_.value_or(endsLines ? 0 : kUsualSuffix));
    writer_.SetCodePage(GetCodePage());
    writer_.CopySettingsFrom(*this);
    RETURN_IF_ERROR(Replay(writer_.BeginOutput(idOf(outputForm_), edi, FormSettings())));
    // Has to follow BeginOutput, which is told the output standard: namespace and delimiters are
    // meant for the handler in use from then on.
    writer_.Standard().SetNamespaceUri(namespace_.View());
    // Both sides get the host's delimiters, as either may be the EDI one. Unchanged delimiters are
    // not passed on, which leaves each standard with its own.
    if (delimitersChanged_) {
        Standard().SetDelimiters(OutputDelimiters());
        writer_.Standard().SetDelimiters(OutputDelimiters());
    }
    return 0;
}

// Without a path the output goes to OutputData.
int EdiTranslatorCore::RunTranslation(std::string_view outputPath) {
    {
        // The scope ends before CheckEndOfInput, which therefore runs when the translator is no
        // longer busy and the input is closed.
        const BusyScope scope(*this);
        Input input;
        // The input is opened first, so that a missing input file does not create or empty the
        // output file.
        RETURN_IF_ERROR(OpenInput(input));
        RETURN_IF_ERROR(outputPath.empty() ? 0 : OpenOutputFile(outputPath));
        const int code = FeedInput(*input.stream);
        // Closed even after a failed feed, so that no stream stays behind. The failure of the feed
        // is the one reported, as it came first.
        const int closed = CloseOutput();
        RETURN_IF_ERROR(code != 0 ? code : closed);
    }
    return KeepsWaiting() ? CheckEndOfInput() : 0;
}

// Opening the output would empty the only copy of the document.
int EdiTranslatorCore::ReplaceInputFile(std::string_view path) {
    collected_.Clear();
    // With output_ set beforehand, the empty path given to RunTranslation does not lead to
    // OutputData: WriteOutput finds this stream and the text gathers in collected_.
    output_ = std::make_unique<StringStream>(collected_);
    outputPath_.clear();
    const int code = RunTranslation({});
    // Normally CloseOutput has taken the stream already, but a run whose input fails to open
    // returns before that. The stream must be gone before the text it writes to is moved away.
    output_.reset();
    const ByteString text = std::move(collected_);
    // A run that failed or was stopped leaves the input file as it was, even where the code is 0.
    if (code != 0 || !KeepsWaiting()) {
        return code;
    }
    return WriteWholeOutput(path, text.View());
}

// --- The XSD ---

int EdiTranslatorCore::GenerateXsd(const char* path) {
    RETURN_IF_ERROR(CheckBusy());
    RETURN_IF_ERROR(CheckOverwrite(ViewOf(path)));
    // Nothing is translated here, but the preparation selects the standards and fills in the
    // settings that the schema is generated from.
    RETURN_IF_ERROR(PrepareTranslation());
    if (Schemas().Count() == 0) {
        return ReportFailure(kNoSchema);
    }
    // With XML or JSON input the selected standard is only the form, so the schema has to describe
    // the EDI standard within it.
    const EdiStandard* inner = Standard().GetInnerStandard();
    const XsdSettings settings{.standard = inner == nullptr ? Standard() : *inner,
                               .namespaceUri = namespace_.View(),
                               .useSchemaId = useSchemaId,
                               .includeFooters = fromEdi_ && includeFooters_,
                               .allowShortIsa = parser_.allowShortIsa,
                               .rules = Rules()};
    ByteString text;
    RETURN_IF_ERROR(XsdGenerator(settings).Generate(Schemas(), text));
    return WriteWholeOutput(ViewOf(path), text.View());
}

// --- Input ---

int EdiTranslatorCore::OpenInput(Input& input) {
    // The stream reads from a view of this text, so the Input has to live as long as the stream;
    // RunTranslation holds both until the output is closed. A file name, where given, takes
    // precedence over the text.
    input.text = inputData_;
    if (inputFile_.IsEmpty()) {
        input.stream = std::make_unique<CodecMemoryStream>(Standard().TextIn(input.text->View()));
        return 0;
    }
    input.stream = std::make_unique<CodecFileStream>(CodecFileOptions{.codePage = GetCodePage()});
    return ReportStream(input.stream->Open(inputFile_.View(), CodecAccess::Read, true, kFileBuffer),
                        inputFile_.View());
}

int EdiTranslatorCore::ReportStream(int code, std::string_view fileName) {
    return code == 0                   ? 0
           : code == kOutOfMemory.code ? ReportFailure(kOutOfMemory)
                                       : ReportFailure(code, CodecErrorText(code, fileName));
}

int EdiTranslatorCore::FeedInput(CodecStream& input) {
    // Empty input skips the parser's start but still reaches Finish. Since a failed read also
    // looks empty, the stream's error is checked before the end is processed.
    if (!input.Peek().empty()) {
        RETURN_IF_ERROR(parser_.BeginParse());
        RETURN_IF_ERROR(FeedStream(input));
    }
    RETURN_IF_ERROR(ReportStream(input.Error()));
    return KeepsWaiting() ? parser_.Finish() : 0;
}

// --- Output ---

int EdiTranslatorCore::CheckOverwrite(std::string_view path) {
    if (path.empty()) {
        return ReportFailure(kNoFileName);
    }
    // An empty path fails even when overwriting is allowed.
    return !overwrite && PathExists(path, GetCodePage()) ? ReportFailure(kFileExists) : 0;
}

int EdiTranslatorCore::OpenOutputFile(std::string_view path) {
    RETURN_IF_ERROR(CheckOverwrite(path));
    auto file = std::make_unique<CodecFileStream>(
        CodecFileOptions{.overwrite = overwrite, .codePage = GetCodePage()});
    const int code = file->Open(path, CodecAccess::Write, true, kFileBuffer);
    // The file can appear between the check above and the opening; hosts then get the same failure
    // 304 as from the check.
    if (code == kCodecFileExists) {
        return ReportFailure(kFileExists);
    }
    RETURN_IF_ERROR(ReportStream(code, path));
    output_ = std::move(file);
    outputPath_ = path;
    return 0;
}

// What the file held stays until all of this is on the disk.
int EdiTranslatorCore::WriteWholeOutput(std::string_view path, std::string_view text) {
    using platform::TakenName;
    RETURN_IF_ERROR(CheckOverwrite(path));
    ByteString utf8;
    RETURN_IF_ERROR(PathToUtf8(path, GetCodePage(), utf8));
    const int code = WriteWholeFile(utf8.View(), text, platform::FileAccess::Usual,
                                    overwrite ? TakenName::Replace : TakenName::Fail);
    // The system's last error is read right after the write, before another call can replace it.
    // It tells a name taken in the meantime from other failures.
    if (code != 0 && !overwrite && platform::LastError() == platform::kAlreadyExists) {
        return ReportFailure(kFileExists);
    }
    return code == kFileCannotCreate ? ReportStream(kCodecCannotCreate, path)
           : code != 0 ? ReportFailure(kCodecWriteFailed, DescribeFileFailure(kWriteFailed, path))
                       : 0;
}

int EdiTranslatorCore::WriteOutput(std::string_view text, std::string_view suffixText) {
    if (output_ == nullptr) {
        RETURN_IF_ERROR(outputData_.Append(text));
        return outputData_.Append(suffixText);
    }
    (void)output_->WriteString(text);
    const int code = output_->WriteString(suffixText);
    return code == 0 ? 0 : ReportFailure(code, DescribeFileFailure(kWriteFailed, outputPath_));
}

// Most of a file may be written only now.
int EdiTranslatorCore::CloseOutput() {
    // Moving the stream out leaves output_ null even when closing fails. The path stays in
    // outputPath_ for the error text.
    const std::unique_ptr<CodecStream> output = std::move(output_);
    const int code = output == nullptr ? 0 : output->CloseSource();
    return code == 0 ? 0 : ReportFailure(code, DescribeFileFailure(kWriteFailed, outputPath_));
}

// --- Renaming rules ---

int EdiTranslatorCore::AddRenamingRule(const char* text) {
    rules_.Add(ViewOf(text));
    return 0;
}

int EdiTranslatorCore::LoadRenamingRules(const char* fileName) {
    // Cleared before reading, so a load that fails to open its file leaves no rules rather than
    // the former ones.
    rules_.Clear();
    const std::string_view path = ViewOf(fileName);
    if (path.empty() && !rulesData_.IsEmpty()) {
        rules_.AddLines(rulesData_.View());
        return 0;
    }
    CodecFileStream file({.codePage = GetCodePage()});
    RETURN_IF_ERROR(ReportStream(file.Open(path, CodecAccess::Read, true, kFileBuffer), path));
    ByteString lines;
    RETURN_IF_ERROR(ReportStream(ReadRest(file, lines), path));
    rules_.AddLines(lines.View());
    return 0;
}

int EdiTranslatorCore::SaveRenamingRules(const char* fileName) {
    RETURN_IF_ERROR(CheckBusy());
    std::string lines;
    for (int i = 0; i < rules_.Count(); ++i) {
        lines.append(rules_.TextAt(i)).append("\r\n");
    }
    const std::string_view path = ViewOf(fileName);
    // Without a file name the lines go to rulesData_, where LoadRenamingRules looks when it too is
    // called without one.
    if (path.empty()) {
        return rulesData_.Assign(lines);
    }
    return WriteWholeOutput(path, lines);
}

int EdiTranslatorCore::GetRenamingRuleIndex() {
    // Brings the stored index back into range after rules were added or removed: with three rules,
    // 7 becomes 2 and -1 becomes 0. Without rules it is -1, which the two methods below take as
    // nothing to read or replace.
    ruleIndex_ = rules_.IsEmpty() ? -1 : std::clamp(ruleIndex_, 0, rules_.Count() - 1);
    return ruleIndex_;
}

const char* EdiTranslatorCore::GetRenamingRule() {
    ruleText_.Clear();
    if (GetRenamingRuleIndex() >= 0) {
        (void)ruleText_.Assign(rules_.TextAt(ruleIndex_));
    }
    // Points into ruleText_, so the text holds only until the next call or a Reset.
    return ruleText_.Data();
}

int EdiTranslatorCore::SetRenamingRule(const char* text) {
    if (GetRenamingRuleIndex() >= 0) {
        rules_.Replace(ruleIndex_, ViewOf(text));
    }
    return 0;
}

// --- For the readers ---

int ConvertToXml(const EdiEngine& reader, std::string_view text, ByteString& out) {
    // A temporary translator with the reader's standard, code page and schemas does the work, so
    // the reader's own state is not touched. The output is appended only after the translation
    // succeeded; a failure before that leaves it unchanged.
    const auto standard = static_cast<StandardId>(reader.SelectedStandard());
    EdiTranslatorCore translator(standard);
    translator.SetCodePage(reader.GetCodePage());
    RETURN_IF_ERROR(translator.CopySchemasFrom(reader));
    RETURN_IF_ERROR(translator.SetInputText(text));
    RETURN_IF_ERROR(translator.Translate());
    return out.Append(translator.GetOutputData().View());
}
