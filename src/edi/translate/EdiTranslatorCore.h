// Translates documents between EDI and the XML or JSON form of EDI, in either direction.
//
// It is a pipe between two engines: the parser tells it the structure of the input, and it replays
// that on a writer whose standard is the output. On the way it raises the events of the document
// and gives segments and elements other names where rules say so.
//
// Sources: EdiTranslatorCore.cpp (input, output and properties), TranslationBridge.cpp (what the
// parser reports), TranslatorSettings.cpp.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "edi/engine/EdiInputEngine.h"
#include "edi/translate/RenamingRules.h"
#include "edi/translate/TranslatorWriter.h"

class CodecStream;

class EdiTranslatorCore : public EdiInputEngine {
public:
    // Reset comes back to the standard that is given here.
    explicit EdiTranslatorCore(StandardId standard = StandardId::Edifact);
    ~EdiTranslatorCore() override;

    [[nodiscard]] int SelectStandard(int id) override;
    const SettingTable& GetSettingTable() const override;

    // Input and output share one EDI standard: naming another one on either side changes both. The
    // numbers are those of kStandardNumbers, and unknown ones mean JSON.
    int GetInputFormat() const { return GetFormat(inputForm_, 3); }
    void SetInputFormat(int format) { SetFormat(inputForm_, format); }
    int GetOutputFormat() const { return GetFormat(outputForm_, 0); }
    void SetOutputFormat(int format) { SetFormat(outputForm_, format); }

    // Receives the output when no file is named.
    const ByteString& GetOutputData() const { return outputData_; }
    [[nodiscard]] int SetOutputData(const char* text) { return outputData_.AssignStr(text); }
    const ByteString& GetOutputFile() const { return outputFile_; }
    [[nodiscard]] int SetOutputFile(const char* path) { return outputFile_.AssignStr(path); }
    bool overwrite = false;
    // What follows every segment of EDI and XML: 0 nothing, 1 CR, 2 LF, any other number CR LF.
    // HL7 output, whose segments end with CR, has one only when it was set.
    int GetSuffix() const { return suffix_.value_or(kUsualSuffix); }
    void SetSuffix(int suffix) { suffix_ = suffix; }
    bool useSchemaId = false;

    // After a failure the output that was written so far stays; but a file that is the input too
    // is only replaced by a complete output.
    [[nodiscard]] int Translate();
    // Writes the XML Schema of the XML form, for the loaded schemas.
    [[nodiscard]] int GenerateXsd(const char* path);
    // Settings and schemas stay, renaming rules do not.
    [[nodiscard]] int Reset();

    // --- Renaming rules, which act on EDI input. An empty file name means RenamingRulesData. ---
    [[nodiscard]] int AddRenamingRule(const char* text);
    [[nodiscard]] int LoadRenamingRules(const char* fileName);
    [[nodiscard]] int SaveRenamingRules(const char* fileName);
    int GetRenamingRuleCount() const { return rules_.Count(); }
    // Brought into the list first; -1 without rules.
    int GetRenamingRuleIndex();
    void SetRenamingRuleIndex(int index) { ruleIndex_ = index; }
    const char* GetRenamingRule();
    [[nodiscard]] int SetRenamingRule(const char* text);

    // --- For the writer ---
    [[nodiscard]] int WriteOutput(std::string_view text, std::string_view suffixText);

private:
    enum class Form { Edi, Xml, Json };
    struct Input {
        std::shared_ptr<const ByteString> text;  // what the stream reads, if it is no file
        std::unique_ptr<CodecStream> stream;
    };

    // --- Settings ---
    template <char EdiDelimiters::*kDelimiter>
    int ConfigDelimiter(const ConfigSetting& request, ByteString& reply);
    int ConfigCrossFieldValidation(const ConfigSetting& request, ByteString& reply);
    int ConfigComponentType(const ConfigSetting& request, ByteString& reply);
    int ConfigEncoding(const ConfigSetting& request, ByteString& reply);
    int ConfigVersion(const ConfigSetting& request, ByteString& reply);
    int ConfigWriter(const ConfigSetting& request, ByteString& reply);

    // --- The run of a translation ---
    void SetComponentType(int type);
    void SetFormat(Form& form, int format);
    int GetFormat(Form form, int unknownStandard) const;
    const struct StandardNumbers* EdiRow() const;
    StandardId EdiStandardId() const;
    EdiDelimiters& OutputDelimiters();
    EdiFormSettings FormSettings() const;
    int PrepareTranslation();
    int RunTranslation(std::string_view outputPath);
    int ReplaceInputFile(std::string_view path);
    int OpenInput(Input& input);
    int FeedInput(CodecStream& input);
    int CheckOverwrite(std::string_view path);
    int OpenOutputFile(std::string_view path);
    int WriteWholeOutput(std::string_view path, std::string_view text);
    int CloseOutput();
    int ReportStream(int code, std::string_view fileName = {});

    // --- EdiParserListener ---
    int StartInterchange(EdiSegment& header) override;
    int EndInterchange(EdiSegment& trailer) override;
    int StartFunctionalGroup(EdiSegment& header) override;
    int EndFunctionalGroup(EdiSegment& trailer) override;
    int StartTransaction(EdiSegment& header) override;
    int EndTransaction(EdiSegment& trailer) override;
    int StartLoop(std::string_view name) override;
    int EndLoop() override;
    int Segment(EdiSegment& segment) override;

    int Replay(int code);
    // Null when there are none, or when they do not act on this input.
    const RenamingRules* Rules() const { return fromEdi_ && !rules_.IsEmpty() ? &rules_ : nullptr; }
    int CheckOpenLevel(EdiWriter::Level innermost);
    int CopyHeader(const EdiSegment& header);
    int CopyTrailer(EdiSegment& trailer, bool standardHasOne);
    int WriteSegment(EdiSegment& segment, bool isTrailer);
    void HandOverDelimiters();
    void HandOverNamedDelimiters(const EdiSegment& header);

    static constexpr int kUsualSuffix = 3;

    const StandardId ownStandard_;
    int componentType_ = 0;
    Form inputForm_ = Form::Edi;
    Form outputForm_ = Form::Xml;
    ByteString outputData_;
    ByteString outputFile_;
    std::optional<int> suffix_;

    EdiDelimiters outputDelimiters_;
    bool delimitersChanged_ = false;  // by settings; those of the input then do not count
    bool repetitionNamed_ = false;    // by its own setting

    RenamingRules rules_;
    int ruleIndex_ = -1;
    ByteString ruleText_;  // of the getter
    ByteString rulesData_;

    ByteString interchangeMeta_;
    ByteString groupMeta_;
    ByteString transactionMeta_;
    ByteString namespace_;
    ByteString jsonPrefix_;
    bool includeFooters_ = true;
    bool preserveWhitespace_ = false;

    // --- While a translation runs ---
    bool fromEdi_ = false;
    ByteString collected_;  // the output, when it is to replace the input
    std::unique_ptr<CodecStream> output_;
    std::string outputPath_;  // of the file behind it; empty for none
    TranslatorWriter writer_;
};

// The EDI text in the XML form, with the reader's schemas, standard and no events.
[[nodiscard]] int ConvertToXml(const EdiEngine& reader, std::string_view text, ByteString& out);
