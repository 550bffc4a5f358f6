// The JSON form of EDI (id 6): see EdiFormStandard.
//
// Input is parsed as it arrives, each byte once, and the memory in use follows the longest segment.
// JSON of another form ends with 1014 where that shows, what is no JSON with 1099.
#pragma once

#include <string>
#include <vector>

#include "edi/translate/EdiFormBuilder.h"
#include "edi/translate/EdiFormStandard.h"
#include "edi/translate/FormText.h"
#include "edi/translate/SegmentWalk.h"
#include "json/JsonParser.h"

class JsonInputStandard final : public EdiFormStandard {
public:
    JsonInputStandard();
    ~JsonInputStandard() override;

    // --- Output: JsonRendering.cpp ---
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
    static constexpr StandardTable kTable = FormTable(StandardId::JsonInput);

    // --- Output ---
    class Writer;
    enum class Array : int { None, Groups, Transactions, Segments, Count };
    struct OpenLevel {
        Envelope header;  // None for a loop
        Array array = Array::None;
    };
    int StartHeader(const EdiSegment& header, Envelope which, Writer& writer);
    int StartSegment(const EdiSegment& segment, Writer& writer);
    bool IsInnerTrailer(std::string_view tag) const;
    int OpenArrayOf(Array array, Writer& writer);
    int CloseLevel(Envelope trailer, Writer& writer);

    FormText text_;
    WalkNames names_;
    std::vector<OpenLevel> levels_;
    bool needsComma_ = false;

    // --- Input ---
    using Scope = EdiFormBuilder::Scope;
    // Tells what the text holds. A key is followed by its value, so a key that looks like a bracket
    // can't be taken for one.
    class Parser final : public JsonParser {
    public:
        explicit Parser(JsonInputStandard& owner) : owner_(owner) {}
        void OnStartElement(std::string_view name) override;
        int OnEndElement(std::string_view name) override;
        void OnCharacters(std::string_view token) override;

    private:
        JsonInputStandard& owner_;
    };
    // An open object or array, and what its members or items are.
    struct Container {
        bool isArray;
        Scope scope;
        bool isOpen;               // in the builder
        bool holdsData = false;    // an ignored one that looks like a part of the document
        bool isNamedLoop = false;  // by its type, and not only by its array
    };

    std::string PathInDocument() const override { return key_; }
    int OpenContainer(bool isArray);
    int CloseContainer();
    int ReadScalar(std::string_view token);
    int ReadMember(std::string_view value);
    Scope ScopeOfObject() const;
    int ScopeOfItems(Scope& scope);
    Scope ScopeOfKey() const;
    bool IsLikeArrayKey() const;
    int TurnIntoLoop(Container& segment);
    int Decode(std::string_view& token);
    int ReadOutsideSegment(std::string_view value);
    // Whether the last key is this one, with the prefix that a host chose.
    bool IsMarkedKey(std::string_view word) const;

    EdiFormBuilder builder_{*this, true};
    Parser parser_{*this};
    std::vector<Container> containers_;
    std::string key_;
    bool hasKey_ = false;      // read, and its value not yet
    bool memberEnds_ = false;  // the next end is that of a member
    ByteString decoded_;
    std::size_t markBytes_ = 0;  // of a byte-order mark
    int failure_ = 0;
    bool skipped_ = false;
};
