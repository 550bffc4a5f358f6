// What the handlers of the XML and JSON forms of EDI share. Each carries an inner EDI standard, the
// one that its documents are written in, and passes on to it what concerns the syntax of EDI.
//
// A handler serves one side. For output, an embedded writer selects the inner standard and has its
// segments rendered; headers and trailers are then known by the words "Interchange" to
// "/Interchange". For input, a document names its standard itself, and the tags become those of
// that standard: an ISA read from XML is an ISA.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "edi/engine/standards/EdiStandard.h"

// Choices of the translator. Selecting the standard gives them their defaults again.
struct EdiFormSettings {
    // How the XML form shows descriptions of the schema.
    enum class XmlComments : int { Attributes, Comments, None };

    // --- Output ---
    // Names elements by their aliases in the schema (353) where they have one, not by id (BEG01).
    bool useSchemaId = false;
    XmlComments xmlComments = XmlComments::Attributes;
    bool describeInJson = true;
    bool includeEmptyElements = true;  // also those at the end of a segment
    bool expandCodes = false;          // XML: codes with their descriptions
    std::string suffix;                // what follows every line of the XML form

    // --- Input ---
    bool preserveWhitespace = false;
    // XML documents with a "Meta" element, used in place of those of the input. Empty for none.
    std::string interchangeMeta;
    std::string groupMeta;
    std::string transactionMeta;

    // --- Both ---
    std::string jsonPrefix;  // at most one character, before "meta", "type", "name" and so on
    bool allowShortIsa = false;
};

class EdiFormStandard : public EdiStandard {
public:
    explicit EdiFormStandard(const StandardTable& table);
    ~EdiFormStandard() override;

    EdiFormSettings settings;

    // Restarts it. Anything but one of the five EDI standards leaves none.
    void SelectInnerStandard(StandardId id);
    EdiStandard* GetInnerStandard() const override { return inner_; }

    // --- Output. All append. ---
    // A header opens its level, "/Interchange" and its siblings close one. The suffix behind the
    // segment is left to the caller.
    [[nodiscard]] virtual int RenderSegment(const EdiSegment& segment, ByteString& out) = 0;
    // The start and end of a loop, also without the last suffix; nothing for a loop named "*".
    [[nodiscard]] virtual int RenderLoopStart(std::string_view name, ByteString& out) = 0;
    [[nodiscard]] virtual int RenderLoopEnd(std::string_view name, ByteString& out) = 0;

    // --- EdiStandard ---
    void Restart() override;
    const ByteString& GetVersion() const override;
    void SetVersion(std::string_view version) override;
    void SetCheckQualifiers(bool check) override;
    void SetRepetitionFlag(bool isa11IsSeparator) override;
    bool AllowsRepetition() const override;
    bool DelimitersFromDocument() const override { return delimitersFromDocument_; }

    void RestartDocument() override { line_ = 1; }
    int ParseHeader(std::string_view text, EdiSegment& segment, bool& found) override;
    int CheckHeader(EdiSegment& segment) override;
    const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const override;
    const SchemaSegment* DefinitionToCheck(const EdiSegment& segment) const override;
    int GetTransactionType(const EdiSegment& header, ByteString& out) const override;
    int GetControlNumber(Envelope header, const EdiSegment& segment,
                         ByteString& out) const override;
    int GetTrailerControlNumber(const EdiSegment& trailer, ByteString& out) const override;

    // These give the segment the tag that this handler has for it.
    int BuildInterchangeHeader(EdiSegment& segment) override;
    int BuildGroupHeader(EdiSegment& segment) override;
    int BuildTransactionHeader(const SchemaTransactionSet* schema, std::string_view type,
                               EdiSegment& segment) override;
    int BuildInterchangeTrailer(const EdiSegment& header, EdiSegment& trailer, int count) override;
    int BuildGroupTrailer(const EdiSegment& header, EdiSegment& trailer, int count) override;
    int BuildTransactionTrailer(const SchemaTransactionSet* schema, const EdiSegment& header,
                                EdiSegment& trailer, int count) override;

    // --- Input: what the builder of segments needs ---
    // Takes the standard of a document from the name of the first element in its header; without
    // elements it must have been selected. False when it remains unknown.
    [[nodiscard]] bool StartDocument(std::string_view firstElement, bool hasElements);
    // Takes what header segments tell about the syntax.
    void ReadSyntaxVersion(const EdiSegment& header);
    // Also makes bytes of the characters that name delimiters.
    [[nodiscard]] int ReadNamedDelimiters(EdiSegment& header);
    // A failure of the document, with the place that was read last.
    [[nodiscard]] int ReportAtPlace(int code, std::string_view text) const;

protected:
    // What a document has, whatever its standard.
    static constexpr StandardTable FormTable(StandardId id) {
        return {.id = id,
                .tags = {"Interchange", "FunctionalGroup", "TransactionSet", "/TransactionSet",
                         "/FunctionalGroup", "/Interchange"},
                .delimiters = {},
                .controlNumbers = {},
                .controlNumbersOptional = false,
                .transactionTypeElement = 0,
                .typeHasTriggerEvent = false,
                .headerInData = true,
                .interchangeTrailer = true,
                .transactionHeader = true,
                .transactionTrailer = true,
                .trailerControlNumber = true,
                .repetition = true,
                .fixedTagLength = -1};
    }

    // Of the values in segments.
    std::uint32_t CodePage() const { return Owner() == nullptr ? 0 : Owner()->GetCodePage(); }
    // The tag that the inner standard has for a header, or that of any other segment.
    std::string_view InnerTag(const EdiSegment& segment, Envelope which) const;
    // The element of a segment that holds any bytes.
    int BinaryElementIn(const EdiSegment& segment, Envelope which) const {
        return which == Envelope::None && inner_ != nullptr ? inner_->BinaryElementOf(segment.Tag())
                                                            : 0;
    }
    // Whether the bytes come back from a document that has them as text.
    bool HoldsAsText(std::string_view bytes) const;
    // For those that do not: base64, where the standard leaves the form to us. 1014 elsewhere.
    [[nodiscard]] int EncodeBinary(std::string_view bytes, ByteString& out) const;
    // The delimiters as documents show them: those of a service string advice. Empty without any.
    std::string DescribeDelimiters() const;
    // The segment as documents show it: a copy, where it is a header that names delimiters.
    [[nodiscard]] int ShowHeader(const EdiSegment*& segment, Envelope which);
    // The names around what is being read.
    virtual std::string PathInDocument() const = 0;
    void CountLines(std::string_view read) {
        for (std::size_t at = read.find('\n'); at != read.npos; at = read.find('\n', at + 1)) {
            ++line_;
        }
    }
    // Takes them from a new document; they hold from its header on.
    [[nodiscard]] int ReadDelimiters(std::string_view text);

private:
    bool CanShow(char delimiter) const;
    EdiDelimiters ShownDelimiters() const;

    std::ptrdiff_t line_ = 1;  // of the input
    EdiSegment shownHeader_;
    EdiDelimiters namedDelimiters_;
    bool delimitersFromDocument_ = false;
    std::unique_ptr<EdiStandard> standards_[kStandardCount];  // made when first selected
    EdiStandard* inner_ = nullptr;
    bool isa11IsSeparator_ = true;
};
