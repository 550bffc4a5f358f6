// The XML form of EDI (id 2): see EdiFormStandard.
//
// Input is parsed as it arrives, each byte once, and the memory in use follows the longest segment.
// A document that is no XML, or not of this form, ends with 1014 where that shows.
#pragma once

#include "edi/translate/EdiFormBuilder.h"
#include "edi/translate/EdiFormStandard.h"
#include "edi/translate/FormText.h"
#include "edi/translate/SegmentWalk.h"
#include "xml/XmlParser.h"

class XmlInputStandard final : public EdiFormStandard, private XmlParserEvents {
public:
    XmlInputStandard();
    ~XmlInputStandard() override;

    // --- Output: XmlRendering.cpp ---
    int RenderSegment(const EdiSegment& segment, ByteString& out) override;
    int RenderLoopStart(std::string_view name, ByteString& out) override;
    int RenderLoopEnd(std::string_view name, ByteString& out) override;

    // --- Input ---
    int ReadDocument(std::string_view block, std::size_t& used, EdiSegment& segment,
                     DocumentStep& step) override;
    void RestartDocument() override;
    int PlaceElements(EdiSegment& segment, const SchemaSegment* definition) override {
        return builder_.PlaceElements(segment, definition);
    }

private:
    static constexpr StandardTable kTable = FormTable(StandardId::XmlInput);
    using Scope = EdiFormBuilder::Scope;

    // --- Output ---
    class Writer;
    int StartSegment(const EdiSegment& segment, std::string_view& name, Writer& writer);
    int StartLevel(const EdiSegment& header, Envelope which, bool& hasElements, Writer& writer);
    void EndLevel(Envelope trailer, Writer& writer);

    FormText text_;
    WalkNames names_;
    ByteString segmentName_;
    ByteString transactionName_;  // of the open element around a transaction

    // --- Input ---
    int OnStartElement(const XmlName& name, bool empty) override;
    int OnEndElement(const XmlName& name, bool empty) override;
    int OnText(std::string_view text) override;
    int OnIgnorableWhitespace(std::string_view text) override;
    int OnSpecialSection(std::string_view name, std::string_view content) override;
    int OnEvalEntity(std::string_view name, std::string_view& value) override;
    int OnProcessingInstruction(std::string_view) override { return SkipOutside(); }
    int OnComment(std::string_view) override { return SkipOutside(); }
    int OnMeta(std::string_view) override { return SkipOutside(); }
    int SkipOutside();

    std::string PathInDocument() const override { return source_->OpenPath(); }
    int OpenPart(std::string_view name);
    int OpenLevel(Scope scope);
    int OpenMeta();
    const std::string& MetaSetting(Scope level) const;
    int OpenMember(std::string_view name);
    int ReadMeta(const std::string& document);
    std::string_view Attribute(std::string_view name) const;
    int ReportParserFailure(int code) const;
    void KeepUtf8();
    bool KeepsBlanks() const;
    void ApplySettings(XmlParser& parser);
    // Keeps a failure apart from those of the parser.
    int Fail(int code);

    EdiFormBuilder builder_{*this, false};
    XmlParser parser_;
    XmlParser* source_ = &parser_;  // of the running event
    std::string blanks_;            // behind the text of a value: part of it if more text follows
    int failure_ = 0;
    bool skipped_ = false;
};
