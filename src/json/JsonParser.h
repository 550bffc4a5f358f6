// Reads JSON text in pieces of any size and reports it as events, as a tree, or both.
//
// Besides one document it reads a sequence of documents, or of records between delimiters. It is
// tolerant: literals inside containers match in any case, a last comma may be left over, numbers
// are any mix of their characters, and "(" and ")" may enclose the whole text.
//
// Without a tree, memory follows the longest token, not the text. Handlers of events must neither
// reset the parser nor feed it.
#pragma once

#include <cstdint>
#include <deque>
#include <string_view>
#include <vector>

#include "json/JsonNode.h"
#include "runtime/ObjectBase.h"

// Texts are valid during the call only. A result other than 0 stops the parser for good where the
// operation returns one.
class JsonParserEvents {
public:
    // Raised before the first value of a document.
    virtual int OnStartDocument() { return 0; }
    virtual int OnEndDocument() { return 0; }
    // Array elements have the empty name, an object or array at the top is called "json".
    virtual void OnStartElement(std::string_view /*name*/) {}
    virtual int OnEndElement(std::string_view /*name*/) { return 0; }
    virtual void OnCharacters(std::string_view /*text*/) {}
    virtual void OnIgnorableWhitespace(std::string_view /*text*/) {}

protected:
    ~JsonParserEvents() = default;
};

enum class JsonInputFormat : std::uint32_t {
    Document = 0,
    Sequence = 1,
    Records = 2,
    SequenceToo = 3,  // the same as Sequence
};

struct JsonParserSettings {
    static constexpr std::uint32_t kStripQuotes = 1;  // bits of stringProcessingOptions
    static constexpr std::uint32_t kDecodeEscapes = 2;
    static constexpr std::uint32_t kAlwaysJsonPath = 2;  // a value of xpathNotation

    // The first three go back to these values with every reset.
    bool buildDom = false;
    bool cacheContent = true;  // with a tree: keep the text, for showXTextForComplexElement
    JsonInputFormat inputFormat = JsonInputFormat::Document;

    bool ignoreExtraChars = false;            // accept anything behind the document
    bool fireEventsOnBrackets = false;        // report "{" and "[" as elements
    bool showXTextForComplexElement = false;  // objects and arrays have their text as value
    std::uint32_t stringProcessingOptions = 0;
    std::uint32_t xpathNotation = 0;
    ByteString recordStartDelimiter;
    ByteString recordEndDelimiter;
};

class JsonParser : public ObjectBase, public JsonParserEvents {
public:
    JsonParserSettings settings;

    // Forgets text, tree and failure. Most settings stay.
    void Reset();
    // The same, but overwrites the text first: for keys. Feed them in one piece, since a growing
    // buffer leaves copies behind.
    void Wipe();

    // Feeds the next piece. After a failure every call returns it again, until the next reset.
    // A number or a literal that is the whole document must come in one piece.
    [[nodiscard]] int ParseText(std::string_view text);
    // Whether the text so far is whole: a truncated one parses without an error.
    bool IsComplete() const;
    // Drops the text kept for values of objects and arrays.
    void DropCachedText();

    // --- The tree. Paths are written /json/a/b[2] or $.a.b[1]. ---
    const JsonNode* Root() const { return root_; }
    const JsonNode* Selected() const { return selected_; }
    // Selects a node; a failure leaves the selection as it was.
    [[nodiscard]] int SetXPath(std::string_view path);
    // Also selects the node, but reports no error.
    bool HasXPath(std::string_view path);
    // The canonical path of the selection, in the notation of the path that selected it.
    [[nodiscard]] int GetSelectedPath(ByteString& path) const;
    // Name and value of the selected node; empty without one.
    const ByteString& GetName() const { return selected_ == nullptr ? empty_ : selected_->name; }
    const ByteString& GetValue();
    // The kind of the selected value, else of the one being parsed; without a tree, of the last.
    [[nodiscard]] int GetValueType(JsonKind& kind);

    static bool IsJsonPath(std::string_view path);

private:
    enum class State : std::uint8_t {
        Start,
        DocumentStart,
        Member,
        Value,
        Name,
        String,
        Number,
        Literal,
        Colon,
        AfterValue,
        AfterDocument,
        BetweenDocuments,
        RecordStart,
        RecordEnd,
        Count,
    };
    struct Container {
        bool isArray;
        int nameStart;  // where the name of the open member begins in names_
    };

    // One function for each state. Each reads as far as the state holds, or to the end of the text.
    using StepFunction = int (JsonParser::*)();
    static const StepFunction kSteps[static_cast<int>(State::Count)];
    int StepStart();
    int StepDocumentStart();
    int StepMember();
    int StepValue();
    int StepName();
    int StepString();
    int StepNumber();
    int StepLiteral();
    int StepColon();
    int StepAfterValue();
    int StepAfterDocument();
    int StepBetweenDocuments();
    int StepRecordStart();
    int StepRecordEnd();

    int ParseScalarDocument(char first);
    int OpenContainer(bool isArray);
    int CloseContainer(bool isArray);
    int CloseEmptyElement();
    int EndScalar(JsonKind kind);
    int EndValue(JsonKind kind);
    int ReportEnd(JsonKind kind);
    int EndDocument();
    int FinishDocument();
    int BeginDocument();
    int MatchDelimiter(const ByteString& delimiter, const Failure& mismatch, bool& complete);

    bool AtEnd() const { return position_ == input_.Length(); }
    char Current() const { return input_.Data()[position_]; }
    std::string_view Token() const {
        return input_.View().substr(static_cast<std::size_t>(tokenStart_),
                                    static_cast<std::size_t>(position_ - tokenStart_));
    }
    void Consume() { tokenStart_ = ++position_; }
    bool SkipWhitespace(char except = 0);
    void SkipClass(std::uint8_t classes);
    bool FindClosingQuote();
    bool InArray() const { return !containers_.empty() && containers_.back().isArray; }
    int InvalidMarkup();

    int ProcessString(std::string_view text, std::string_view& result);
    int AddNode(std::string_view name);
    void FreeTree();
    void DropInput(int end);

    JsonNode* EvalJsonPath(std::string_view path);
    JsonNode* EvalXPath(std::string_view path);

    ByteString input_;
    std::int64_t dropped_ = 0;  // how much text went before the input that is still here
    int position_ = 0;
    int tokenStart_ = 0;
    int failure_ = 0;
    State state_ = State::Start;
    std::uint8_t escape_ = 0;  // inside a string: how much of an escape is still to come
    bool parenthesisOpen_ = false;
    bool building_ = false;  // this document gets a tree
    bool selectedByJsonPath_ = false;
    JsonKind lastKind_ = JsonKind::Object;
    int matchedDelimiter_ = 0;

    std::vector<Container> containers_;
    ByteString names_;  // of the open members, when there is no tree to hold them

    std::deque<JsonNode> nodes_;  // the whole tree, freed without recursion
    JsonNode* root_ = nullptr;
    JsonNode* current_ = nullptr;
    JsonNode* selected_ = nullptr;

    ByteString processed_;
    ByteString complexValue_;
    ByteString empty_;
};
