// UN/EDIFACT: UNA, UNB, UNG, UNH, UNT, UNE, UNZ, in syntax versions 1 to 4.
#pragma once

#include "edi/engine/standards/EdiStandard.h"

// Takes the delimiters from a service string advice ("UNA" and up to six bytes); a space stands for
// a delimiter that is not used.
void ParseServiceStringAdvice(std::string_view text, EdiDelimiters& delimiters);

class EdifactStandard final : public EdiStandard {
public:
    EdifactStandard() : EdiStandard(TableOf(StandardId::Edifact)) {}

    void Restart() override;
    void BeginInterchange() override;
    void SetDelimiters(const EdiDelimiters& delimiters) override;
    int SyntaxVersion() const override { return syntaxVersion_; }
    void SetSyntaxVersion(int version) override { syntaxVersion_ = version; }
    void NameRepetitionSeparator() override { repetitionNamed_ = true; }
    void DropRepetitions(int syntaxVersion, EdiDelimiters& delimiters) const override;
    void SetControllingAgency(std::string_view agency) override { (void)agency_.Assign(agency); }

    EdiDelimiters NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const override;
    EdiDelimiters ChosenFor(const EdiSegment& header) const override;
    int ParseHeader(std::string_view text, EdiSegment& segment, bool& found) override;
    int CheckHeader(EdiSegment& segment) override;
    const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const override;
    int GetServiceStringAdvice(const EdiDelimiters& delimiters, ByteString& out) const override;
    int BuildInterchangeHeader(EdiSegment& segment) override;
    int BuildGroupHeader(EdiSegment& segment) override;
    int BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                               EdiSegment& segment) override;

private:
    int syntaxVersion_ = 1;
    ByteString agency_{"UN"};
    bool repetitionNamed_ = false;    // by a host
    bool serviceStringRead_ = false;  // for the interchange that begins
};
