// The output side of a translator: a writer that is given whole segments instead of single values,
// renders them as EDI, XML or JSON, and hands everything to the translator that owns it.
//
// It has no schemas of its own: the translator looks them up for both sides.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/writer/EdiWriter.h"
#include "edi/translate/EdiFormStandard.h"

class EdiTranslatorCore;
class RenamingRules;

class TranslatorWriter final : public EdiWriter {
public:
    explicit TranslatorWriter(EdiTranslatorCore& owner) : owner_(owner) {}

    // Null when the output is EDI.
    EdiFormStandard* Form() const { return form_; }
    bool IncludesServiceString() const { return includeUna_; }
    // Before each document: selects the output and forgets what was open.
    [[nodiscard]] int BeginOutput(StandardId output, StandardId inner,
                                  const EdiFormSettings& settings);
    // An EDIFACT interchange begins with its UNA, the next one in the same output too.
    void RepeatServiceString() { serviceStringWritten_ = false; }

    // Writes a segment of the input under the new tag, or its own when that is empty. Rules may be
    // null.
    [[nodiscard]] int CopySegment(EdiSegment& segment, const std::string& newTag, bool isTrailer,
                                  const RenamingRules* rules);
    // The elements of the pending segment become those of the input's.
    [[nodiscard]] int CopyElements(const EdiSegment& source, const RenamingRules* rules);
    // What an interchange, group or message header says about delimiters becomes true, and those
    // that it cannot name are not used.
    [[nodiscard]] int NameDelimiters(bool isa11IsSeparator);

    [[nodiscard]] int StartLoop(std::string_view name);
    [[nodiscard]] int EndLoop();

    std::shared_ptr<const SchemaTransactionSet> ResolveTransactionSchema(
        std::string_view transactionType) const override;

protected:
    int RenderSegment(const EdiSegment& segment, ByteString& out) override;
    int CheckTag(std::string_view tag) override;
    // The parser has checked what comes in, and told it once.
    bool WantsFindings() const override { return false; }
    bool AllowsRepetition() const override;
    int WriteOutput(std::initializer_list<std::string_view> texts,
                    std::string_view suffix) override;
    int FireError(int code, std::string_view text) override;

private:
    int NameX12Delimiters(bool isa11IsSeparator);
    int NameHl7Delimiters();
    int ApplyRules(const EdiSegment& source, const RenamingRules& rules);

    EdiTranslatorCore& owner_;
    EdiFormStandard* form_ = nullptr;
    std::vector<std::string> loops_;
    bool versionHasRepetitions_ = true;  // of an X12 interchange
};
