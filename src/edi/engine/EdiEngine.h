// The core that readers, writers and translators share: the schemas, the handlers of the EDI
// standards with the one selected, and the settings of both.
//
// It owns the handlers, each made when it is first selected and kept from then on.
#pragma once

#include <array>
#include <memory>

#include "edi/engine/standards/EdiStandard.h"
#include "edi/engine/validation/Validation.h"
#include "edi/schema/SchemaSet.h"
#include "runtime/ObjectBase.h"

class EdiEngine : public ObjectBase, public ValidationReportHook {
public:
    enum class Strictness : int { Ignore, Warn, Fail };

    EdiEngine();
    ~EdiEngine() override;

    // Gives every setting its default and selects X12.
    void InitStandards();
    // Any number is kept as the selected one; a number without handler changes nothing else.
    [[nodiscard]] virtual int SelectStandard(int id);
    int SelectedStandard() const { return standardId_; }
    EdiStandard& Standard() const { return *standard_; }

    void SetCheckQualifiers(bool check);
    void SetRepetitionFlag(bool isa11IsRepetitionSeparator);
    // "Fail" or 2, "Warn" or 1, any other text ignores findings.
    void SetStrictSchemaValidation(std::string_view text);
    int GetSyntaxVersion() const;  // of EDIFACT, 0 for other standards
    void SetSyntaxVersion(int version);

    // The delimiter in question, as in &EdiDelimiters::elementSeparator.
    char GetDelimiter(char EdiDelimiters::*delimiter) const;
    void SetDelimiter(char EdiDelimiters::*delimiter, char byte);

    // --- Schemas ---
    int GetSchemaFormat() const { return schemaFormat_; }
    void SetSchemaFormat(int format) { schemaFormat_ = format; }
    [[nodiscard]] virtual int LoadSchema(const char* path);
    // Compiles an XSD file into one that loads faster.
    [[nodiscard]] int CompileSchema(const char* xsdFile, const char* outputFile);
    // The tree of every loaded schema. The text is valid until the next listing.
    [[nodiscard]] int GetSchemaListing(const char*& text);
    [[nodiscard]] virtual int CopySchemasFrom(const EdiEngine& other);
    const SchemaSet& Schemas() const { return schemas_; }
    virtual std::shared_ptr<const SchemaTransactionSet> ResolveTransactionSchema(
        std::string_view transactionType) const;

    const SettingTable& GetSettingTable() const override;
    // Raises a warning, fails with 1099 or drops the finding.
    [[nodiscard]] int Report(const ValidationWarning& warning) override;
    bool WantsFindings() const override { return strictness_ != Strictness::Ignore; }

    // How it checks and reads, for an engine that works for another one.
    void CopySettingsFrom(const EdiEngine& other);

protected:
    bool Isa11IsSeparator() const { return isa11IsRepetitionSeparator_; }
    // 0 attributes, 1 comments, any other number nothing.
    int XmlCommentMode() const { return useXmlComments_; }
    bool DescribesInJson() const { return outputCommentsToJson_; }

    // Raises the Warning event; writers replace it by one of their own.
    virtual int ReportWarning(const ValidationWarning& warning);
    // A delimiter as the answer to a setting's query.
    static int FormatDelimiter(char byte, ByteString& reply);

    SchemaSet schemas_;
    ByteString listing_;  // long texts that getters return

private:
    int ConfigRepetitionFlag(const ConfigSetting& request, ByteString& reply);
    int ConfigCheckQualifiers(const ConfigSetting& request, ByteString& reply);
    int ConfigXmlComments(const ConfigSetting& request, ByteString& reply);
    int ConfigStrictness(const ConfigSetting& request, ByteString& reply);
    int ConfigStandard(const ConfigSetting& request, ByteString& reply);
    int ConfigPrintSchemas(const ConfigSetting& request, ByteString& reply);

    int standardId_ = 0;
    int schemaFormat_ = 0;
    Strictness strictness_ = Strictness::Warn;
    SchemaSettings schemaSettings_;
    bool isa11IsRepetitionSeparator_ = true;
    bool checkIsaQualifiers_ = true;
    bool outputCommentsToJson_ = true;
    int useXmlComments_ = 0;
    std::array<std::unique_ptr<EdiStandard>, kStandardCount> standards_;
    EdiStandard* standard_ = nullptr;
};
