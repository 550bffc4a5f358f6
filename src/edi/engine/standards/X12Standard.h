// ANSI X12: ISA, GS, ST, SE, GE, IEA.
#pragma once

#include "edi/engine/standards/EdiStandard.h"

// From this version on, ISA11 may name the separator of repetitions.
inline constexpr int kOldestX12VersionWithRepetitions = 404;

// Restart clears both switches, so SetRepetitionFlag and AcceptUnusualHeader must be called after
// it, and before the header is parsed and checked. Trailers are not overridden and come from
// EdiStandard.
class X12Standard final : public EdiStandard {
public:
    X12Standard() : EdiStandard(TableOf(StandardId::X12)) {}

    void Restart() override;
    void SetRepetitionFlag(bool isa11IsSeparator) override { isa11IsSeparator_ = isa11IsSeparator; }
    void AcceptUnusualHeader(bool accept) override { unusualHeader_ = accept; }

    bool AllowsRepetition() const override;
    EdiDelimiters NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const override;
    int ParseHeader(std::string_view text, EdiSegment& segment, bool& found) override;
    int CheckHeader(EdiSegment& segment) override;
    const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const override;
    // May differ from the definition bound to the segment; meant for checking values, not for
    // building.
    const SchemaSegment* DefinitionToCheck(const EdiSegment& segment) const override;
    int BuildInterchangeHeader(EdiSegment& segment) override;
    int BuildGroupHeader(EdiSegment& segment) override;
    int BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                               EdiSegment& segment) override;

private:
    int CheckInterchangeHeader(const EdiSegment& segment) const;

    // Not enough alone: NamedBy also wants ISA12 to be at least kOldestX12VersionWithRepetitions.
    bool isa11IsSeparator_ = false;
    // Lifts the length limits of ISA values; the number of elements is still checked.
    bool unusualHeader_ = false;
};
