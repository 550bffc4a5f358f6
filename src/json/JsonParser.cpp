// The parser's input and its states; values and nodes are made in JsonParserValues.cpp.
#include "json/JsonParser.h"

#include <algorithm>
#include <array>
#include <new>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kInvalidMarkup{10232, "Invalid JSON markup."};
constexpr Failure kExtraContent{10232, "Unexpected content found after end of JSON document."};
constexpr Failure kBadRecordStart{10232, "Invalid record start delimiter found."};
constexpr Failure kBadRecordEnd{10232, "Invalid record end delimiter found."};

// The letters of "false".
constexpr int kLongestLiteral = 5;
// Of the characters that belong to an escape: 4 to 1 hex digits still follow.
constexpr std::uint8_t kBehindBackslash = 5;

// The values are single bits, so that one mask can ask for several classes at once.
enum CharacterClass : std::uint8_t {
    kWhitespace = 1,
    kNumber = 2,
    kTerminator = 4,
    kPlain = 8,       // everything else
    kStringMark = 16  // the quote and the backslash, beside kPlain
};

// Starts with every byte as plain, then overwrites the special ones; bytes from 0x80 on, and also
// the colon and opening brackets, stay plain. The quote and the backslash keep kPlain beside their
// mark, so a scan for plain characters runs over them.
constexpr std::array<std::uint8_t, 256> MakeClasses() {
    std::array<std::uint8_t, 256> classes{};
    classes.fill(kPlain);
    const auto set = [&](std::string_view characters, std::uint8_t value) {
        for (const char c : characters) {
            classes[static_cast<unsigned char>(c)] = value;
        }
    };
    set("\t\n\f\r ", kWhitespace);
    set("+-.0123456789Ee", kNumber);
    set(",]}", kTerminator);
    set("\"\\", kPlain | kStringMark);
    return classes;
}
constexpr std::array<std::uint8_t, 256> kClasses = MakeClasses();

// Without the cast, a byte from 0x80 on could become a negative index where char is signed.
constexpr bool Is(char c, unsigned classes) {
    return (kClasses[static_cast<unsigned char>(c)] & classes) != 0;
}

}  // namespace

// ParseText picks the step by the number of the state. It calls one only while input is left, so a
// step may look at Current() at once.
const JsonParser::StepFunction JsonParser::kSteps[] = {
    // In the order of State.
    &JsonParser::StepStart,       &JsonParser::StepDocumentStart, &JsonParser::StepMember,
    &JsonParser::StepValue,       &JsonParser::StepName,          &JsonParser::StepString,
    &JsonParser::StepNumber,      &JsonParser::StepLiteral,       &JsonParser::StepColon,
    &JsonParser::StepAfterValue,  &JsonParser::StepAfterDocument, &JsonParser::StepBetweenDocuments,
    &JsonParser::StepRecordStart, &JsonParser::StepRecordEnd,
};

void JsonParser::Reset() {
    ResetState();
    settings.buildDom = false;
    settings.cacheContent = true;
    settings.inputFormat = JsonInputFormat::Document;
    FreeTree();
    input_.Clear();
    names_.Clear();
    processed_.Clear();
    complexValue_.Clear();
    containers_.clear();
    dropped_ = 0;
    position_ = 0;
    tokenStart_ = 0;
    failure_ = 0;
    state_ = State::Start;
    escape_ = 0;
    parenthesisOpen_ = false;
    building_ = false;
    lastKind_ = JsonKind::Object;
    matchedDelimiter_ = 0;
}

// The texts are wiped before Reset, which gives up the nodes and buffers that hold them.
void JsonParser::Wipe() {
    for (JsonNode& node : nodes_) {
        node.value.Wipe();
    }
    input_.Wipe();
    processed_.Wipe();
    complexValue_.Wipe();
    Reset();
}

// Takes the text in pieces of any size. A step that runs out of input returns 0 and leaves its
// state, so the same step goes on when the next piece has been appended.
int JsonParser::ParseText(std::string_view text) {
    // A failure sticks until Reset; later pieces are not even stored.
    if (failure_ != 0) {
        return failure_;
    }
    failure_ = FillErrorText(input_.Append(text));
    try {
        while (failure_ == 0 && !AtEnd()) {
            const StepFunction step = kSteps[static_cast<int>(state_)];
            failure_ = (this->*step)();
        }
    } catch (const std::bad_alloc&) {
        failure_ = ReportFailure(kOutOfMemory);
    }
    // The text of the tree stays, for the values of its objects and arrays.
    const bool keepsTree = settings.cacheContent && settings.buildDom && root_ != nullptr;
    // Without a tree to serve, only the token being read is kept. With one, the text from the
    // start of the root stays. That start counts from the beginning of all input, so dropped_ is
    // taken off: with a root at 120 and 100 dropped, 20 more go. The result would be negative if
    // DropCachedText had already removed the start, hence the 0.
    DropInput(keepsTree ? static_cast<int>(std::max<std::int64_t>(root_->start - dropped_, 0))
                        : tokenStart_);
    return failure_;
}

// Call it after the last piece: the parser cannot know by itself that a text broken off in the
// middle gets no more input.
bool JsonParser::IsComplete() const {
    return failure_ == 0 && !parenthesisOpen_ &&
           (state_ == State::AfterDocument || state_ == State::BetweenDocuments);
}

void JsonParser::DropCachedText() {
    DropInput(tokenStart_);
}

// Moves all three positions together, so that dropped_ + position_ still gives the place in the
// whole text: 100 + 30 becomes 120 + 10 when 20 go. The end must not lie behind tokenStart_, or
// part of the current token would be lost.
void JsonParser::DropInput(int end) {
    input_.DeleteLeft(end);
    dropped_ += end;
    position_ -= end;
    tokenStart_ -= end;
}

int JsonParser::InvalidMarkup() {
    return ReportFailure(kInvalidMarkup);
}

// --- Scanning. All return or stop at the end of the input, and go on there with the next piece.
// ---

void JsonParser::SkipClass(std::uint8_t classes) {
    // tokenStart_ stays where it is, so the characters passed here become part of the token.
    const char* text = input_.Data();
    const int end = input_.Length();
    int at = position_;
    while (at < end && Is(text[at], classes)) {
        ++at;
    }
    position_ = at;
}

// True at the first other character; the run before it has then been reported.
bool JsonParser::SkipWhitespace(char except) {
    // The exception lets a caller stop at white space that may begin a record delimiter.
    while (!AtEnd() && Is(Current(), kWhitespace) && Current() != except) {
        ++position_;
    }
    // Nothing is reported yet, as the run may go on in the next piece. tokenStart_ still marks its
    // beginning, so two spaces now and one later are reported as three.
    if (AtEnd()) {
        return false;
    }
    if (position_ > tokenStart_) {
        OnIgnorableWhitespace(Token());
        tokenStart_ = position_;
    }
    return true;
}

// True when the position is that of the quote that ends the string.
bool JsonParser::FindClosingQuote() {
    const char* text = input_.Data();
    const int end = input_.Length();
    int at = position_;
    for (; at < end; ++at) {
        if (escape_ == kBehindBackslash) {
            escape_ = text[at] == 'u' ? 4 : 0;
        } else if (escape_ > 0) {
            --escape_;
        } else {
            while (at < end && !Is(text[at], kStringMark)) {
                ++at;
            }
            if (at == end || text[at] == '"') {
                break;
            }
            escape_ = kBehindBackslash;
        }
    }
    position_ = at;
    return at < end;
}

// --- States. ---

int JsonParser::StepStart() {
    // Accepted only as the very first character of the input; IsComplete then also waits for the
    // closing one.
    if (Current() == '(') {
        parenthesisOpen_ = true;
        Consume();
    }
    return BeginDocument();
}

// The old tree goes only when a character of the next document is there, so it can still be read
// after trailing white space. building_ is fixed for the whole document: a change of buildDom in
// the middle waits for the next one.
int JsonParser::StepDocumentStart() {
    if (!SkipWhitespace()) {
        return 0;
    }
    FreeTree();
    building_ = settings.buildDom;
    RETURN_IF_ERROR(OnStartDocument());
    const char first = Current();
    if (first == '{' || first == '[') {
        return OpenContainer(first == '[');
    }
    return ParseScalarDocument(first);
}

// A number or literal at the top has no bracket or comma behind it that would show its end. It
// ends with the piece at the latest, so it must come in one piece. A string has its closing quote
// and may be cut.
int JsonParser::ParseScalarDocument(char first) {
    if (building_) {
        RETURN_IF_ERROR(AddNode({}));
    }
    if (first == '"') {
        ++position_;
        state_ = State::String;
        return 0;
    }
    if (Is(first, kNumber)) {
        SkipClass(kNumber);
        return EndScalar(JsonKind::Number);
    }
    // Takes everything up to white space, so that a literal with something stuck to it, as in
    // null], is refused.
    SkipClass(static_cast<std::uint8_t>(~kWhitespace));
    const std::string_view literal = Token();
    if (literal == "null") {
        return EndScalar(JsonKind::Null);
    }
    return literal == "true" || literal == "false" ? EndScalar(JsonKind::Boolean) : InvalidMarkup();
}

int JsonParser::StepMember() {
    if (!SkipWhitespace()) {
        return 0;
    }
    if (Current() == '}') {
        return CloseContainer(false);
    }
    if (Current() != '"') {
        return InvalidMarkup();
    }
    // Leaves the quote out of the token, so that a name is stored and reported without quotes.
    Consume();
    state_ = State::Name;
    return 0;
}

int JsonParser::StepName() {
    if (!FindClosingQuote()) {
        return 0;
    }
    const std::string_view name = Token();
    // With a tree, the node is made before its value is read. Without one, the name is copied to
    // names_ and its place noted in the container, because the input may be dropped before the
    // value ends.
    if (building_) {
        std::string_view processed;
        RETURN_IF_ERROR(ProcessString(name, processed));
        RETURN_IF_ERROR(AddNode(processed));
    } else {
        containers_.back().nameStart = names_.Length();
        RETURN_IF_ERROR(FillErrorText(names_.Append(name)));
    }
    OnStartElement(name);
    Consume();
    state_ = State::Colon;
    return 0;
}

int JsonParser::StepColon() {
    if (!SkipWhitespace()) {
        return 0;
    }
    if (Current() != ':') {
        return InvalidMarkup();
    }
    Consume();
    state_ = State::Value;
    return 0;
}

int JsonParser::StepValue() {
    if (!SkipWhitespace()) {
        return 0;
    }
    const char first = Current();
    // Comes up in [] and behind a comma; CloseEmptyElement handles both.
    if (first == ']') {
        return CloseEmptyElement();
    }
    // Members have their node from StepName already; only array elements, which have no name, get
    // it here.
    if (building_ && InArray()) {
        RETURN_IF_ERROR(AddNode({}));
    }
    if (first == '{' || first == '[') {
        return OpenContainer(first == '[');
    }
    if (first == '"') {
        // Only the position moves: the quote stays in the token, since a raw string value keeps
        // its quotes.
        ++position_;
        state_ = State::String;
    } else {
        state_ = Is(first, kNumber) ? State::Number : State::Literal;
    }
    return 0;
}

int JsonParser::StepString() {
    if (!FindClosingQuote()) {
        return 0;
    }
    ++position_;
    return EndScalar(JsonKind::String);
}

int JsonParser::StepNumber() {
    SkipClass(kNumber);
    // The number may go on in the next piece: 12 and then 3 make 123. It ends only when white
    // space, a comma or a closing bracket is seen.
    if (AtEnd()) {
        return 0;
    }
    return Is(Current(), kWhitespace | kTerminator) ? EndScalar(JsonKind::Number) : InvalidMarkup();
}

int JsonParser::StepLiteral() {
    // kNumber is needed too, because the e in "true" and "false" belongs to that class.
    SkipClass(kPlain | kNumber);
    // Checked before the end of the input, so that a long run of wrong characters fails at once
    // and is not collected over many pieces.
    if (position_ - tokenStart_ > kLongestLiteral) {
        return InvalidMarkup();
    }
    if (AtEnd()) {
        return 0;
    }
    const std::string_view literal = Token();
    if (EqualsNoCase(literal, "null")) {
        return EndScalar(JsonKind::Null);
    }
    return EqualsNoCase(literal, "true") || EqualsNoCase(literal, "false")
               ? EndScalar(JsonKind::Boolean)
               : InvalidMarkup();
}

int JsonParser::StepAfterValue() {
    if (!SkipWhitespace()) {
        return 0;
    }
    const char c = Current();
    if (c == ',') {
        Consume();
        state_ = InArray() ? State::Value : State::Member;
        // The comma announces the next element, with an empty name. When brackets are reported as
        // elements, this event is left out.
        if (InArray() && !settings.fireEventsOnBrackets) {
            OnStartElement({});
        }
        return 0;
    }
    return c == '}' || c == ']' ? CloseContainer(c == ']') : InvalidMarkup();
}

int JsonParser::StepAfterDocument() {
    SkipClass(kWhitespace);
    // White space behind the document is not reported, and moving the start lets ParseText drop
    // it.
    tokenStart_ = position_;
    if (AtEnd()) {
        return 0;
    }
    if (Current() == ')' && parenthesisOpen_) {
        parenthesisOpen_ = false;
        Consume();
        return 0;
    }
    if (!settings.ignoreExtraChars) {
        return ReportFailure(kExtraContent);
    }
    // Passes over the rest of this piece. The state stays, so later pieces come here again.
    tokenStart_ = position_ = input_.Length();
    return 0;
}

int JsonParser::StepBetweenDocuments() {
    const bool isRecord = settings.inputFormat == JsonInputFormat::Records;
    // For records, a start delimiter that begins with a line break must not be skipped as white
    // space.
    if (!SkipWhitespace(isRecord ? settings.recordStartDelimiter.CharAt(0) : '\0')) {
        return 0;
    }
    if (Current() == ')' && parenthesisOpen_) {
        parenthesisOpen_ = false;
        Consume();
        // The closing parenthesis ends the whole sequence: from here on a further document counts
        // as extra content.
        state_ = State::AfterDocument;
        return 0;
    }
    return BeginDocument();
}

int JsonParser::StepRecordStart() {
    bool complete = false;
    RETURN_IF_ERROR(MatchDelimiter(settings.recordStartDelimiter, kBadRecordStart, complete));
    if (complete) {
        state_ = State::DocumentStart;
    }
    return 0;
}

int JsonParser::StepRecordEnd() {
    bool complete = false;
    RETURN_IF_ERROR(MatchDelimiter(settings.recordEndDelimiter, kBadRecordEnd, complete));
    return complete ? FinishDocument() : 0;
}

int JsonParser::BeginDocument() {
    // The count must be 0 whenever a delimiter begins, or its first characters would be taken as
    // matched.
    matchedDelimiter_ = 0;
    state_ = settings.inputFormat == JsonInputFormat::Records ? State::RecordStart
                                                              : State::DocumentStart;
    return 0;
}

// Compares character by character and keeps the count over pieces: of the delimiter ##, a piece
// that ends after the first # leaves 1, and complete stays false until the second arrives. White
// space is skipped only before the first character. An empty delimiter is complete at once and
// consumes nothing.
int JsonParser::MatchDelimiter(const ByteString& delimiter, const Failure& mismatch,
                               bool& complete) {
    // A delimiter may itself be white space, a line break above all.
    if (matchedDelimiter_ == 0 && !delimiter.IsEmpty() && !SkipWhitespace(delimiter.CharAt(0))) {
        return 0;
    }
    while (matchedDelimiter_ < delimiter.Length() && !AtEnd()) {
        if (Current() != delimiter.CharAt(matchedDelimiter_)) {
            return ReportFailure(mismatch);
        }
        ++matchedDelimiter_;
        Consume();
    }
    complete = matchedDelimiter_ >= delimiter.Length();
    return 0;
}
