// What the parser does at the start and end of values: events, nesting and the nodes of the tree.
#include <new>

#include "json/JsonParser.h"
#include "json/JsonText.h"

namespace {

// Reported when containers_ cannot grow, so it borrows the text of kOutOfMemory under a code of
// its own.
constexpr Failure kNestingTooDeep{10000, kOutOfMemory.text};
constexpr std::string_view kTopName = "json";

}  // namespace

// Runs with position_ still on the bracket: the node's start is taken from there before Consume()
// moves on.
int JsonParser::OpenContainer(bool isArray) {
    const bool isTop = containers_.empty();
    if (isTop) {
        // Without a tree too: selecting in an empty tree fails in another way than without a root.
        RETURN_IF_ERROR(AddNode(kTopName));
        OnStartElement(kTopName);
    }
    try {
        // Remembers how long names_ is now. With "a" open, an inner object stores 1; its member
        // "bc" makes names_ "abc", and ReportEnd reads "bc" from 1 and cuts back to "a".
        containers_.push_back({isArray, names_.Length()});
    } catch (const std::bad_alloc&) {
        return ReportFailure(kNestingTooDeep);
    }
    if (building_) {
        // Set at the opening already, so that GetValueType knows the kind of a container still
        // being parsed. The start counts from the beginning of the whole text and stays right when
        // input is dropped.
        current_->kind = isArray ? JsonKind::Array : JsonKind::Object;
        current_->start = dropped_ + position_;
    }
    Consume();
    state_ = isArray ? State::Value : State::Member;
    if (settings.fireEventsOnBrackets) {
        OnStartElement(isArray ? "[" : "{");
    } else if (isArray) {
        // Announces the first element before it is known to exist; CloseEmptyElement supplies the
        // end if "]" follows.
        OnStartElement({});
    }
    return 0;
}

// A "]" where a value may start: the array is empty or ends with a comma, and an element has
// been reported that never came.
int JsonParser::CloseEmptyElement() {
    if (InArray() && !settings.fireEventsOnBrackets) {
        RETURN_IF_ERROR(OnEndElement({}));
    }
    return CloseContainer(true);
}

int JsonParser::CloseContainer(bool isArray) {
    // InArray() is also false with no container open, so a caller with "}" must make sure that
    // there is one.
    if (isArray != InArray()) {
        return InvalidMarkup();
    }
    Consume();
    // Popped first, because EndValue and ReportEnd look at the containers that are left to tell
    // the end of the document, an element and a member apart.
    containers_.pop_back();
    return EndValue(isArray ? JsonKind::Array : JsonKind::Object);
}

int JsonParser::EndScalar(JsonKind kind) {
    std::string_view text;
    RETURN_IF_ERROR(ProcessString(Token(), text));
    if (building_) {
        RETURN_IF_ERROR(FillErrorText(current_->value.Assign(text)));
    }
    OnCharacters(text);
    tokenStart_ = position_;
    return EndValue(kind);
}

int JsonParser::EndValue(JsonKind kind) {
    // Set before the event, so that a handler calling GetValueType without a tree gets the kind of
    // this value.
    lastKind_ = kind;
    RETURN_IF_ERROR(ReportEnd(kind));
    if (containers_.empty()) {
        return EndDocument();
    }
    state_ = State::AfterValue;
    return 0;
}

int JsonParser::ReportEnd(JsonKind kind) {
    if (building_) {
        current_->kind = kind;
        // For a container this is just behind its closing bracket: {"a":1} at the very start has
        // start 0 and end 7.
        current_->end = dropped_ + position_;
        RETURN_IF_ERROR(OnEndElement(current_->name.View()));
        current_ = current_->parent;
        return 0;
    }
    const bool isContainer = kind == JsonKind::Object || kind == JsonKind::Array;
    const bool reportBracket = isContainer && settings.fireEventsOnBrackets;
    if (reportBracket) {
        RETURN_IF_ERROR(OnEndElement(kind == JsonKind::Array ? "[" : "{"));
    }
    if (containers_.empty()) {
        return OnEndElement(isContainer ? kTopName : std::string_view());
    }
    if (InArray()) {
        return reportBracket ? 0 : OnEndElement({});
    }
    const int nameStart = containers_.back().nameStart;
    const int code = OnEndElement(names_.View().substr(static_cast<std::size_t>(nameStart)));
    // The name is cut off after the event, since the handler was given a view into names_.
    return code != 0 ? code : names_.SetLength(nameStart);
}

int JsonParser::EndDocument() {
    if (settings.inputFormat == JsonInputFormat::Records &&
        !settings.recordEndDelimiter.IsEmpty()) {
        // OnEndDocument is not raised here; the end delimiter has to be matched from its first
        // character before that.
        matchedDelimiter_ = 0;
        state_ = State::RecordEnd;
        return 0;
    }
    return FinishDocument();
}

int JsonParser::FinishDocument() {
    state_ = settings.inputFormat == JsonInputFormat::Document ? State::AfterDocument
                                                               : State::BetweenDocuments;
    return OnEndDocument();
}

// --- Texts and nodes. ---

int JsonParser::ProcessString(std::string_view text, std::string_view& result) {
    result = text;
    const std::uint32_t options = settings.stringProcessingOptions;
    // A name comes without its quotes; one at its end belongs to it.
    if ((options & JsonParserSettings::kStripQuotes) != 0 && text.starts_with('"')) {
        result = text.substr(1, text.size() - 2);
    }
    if ((options & JsonParserSettings::kDecodeEscapes) == 0 ||
        result.find('\\') == std::string_view::npos) {
        return 0;
    }
    // The buffer is shared by all calls, so a decoded result lasts until the next text is decoded.
    RETURN_IF_ERROR(processed_.SetLength(0));
    RETURN_IF_ERROR(FillErrorText(AppendJsonDecoded(result, GetCodePage(), processed_)));
    result = processed_.View();
    return 0;
}

// Appends a child to current_ and descends into it; ReportEnd climbs back. The deque keeps nodes
// in place as it grows, so the pointers between them hold. A node whose name cannot be copied
// stays unlinked.
int JsonParser::AddNode(std::string_view name) {
    JsonNode& node = nodes_.emplace_back();
    RETURN_IF_ERROR(FillErrorText(node.name.Assign(name)));
    node.parent = current_;
    if (current_ == nullptr) {
        root_ = &node;
    } else {
        (current_->firstChild == nullptr ? current_->firstChild
                                         : current_->lastChild->nextSibling) = &node;
        current_->lastChild = &node;
        node.position = ++current_->childCount;
    }
    node.start = dropped_ + position_;
    current_ = &node;
    return 0;
}

void JsonParser::FreeTree() {
    nodes_.clear();
    root_ = nullptr;
    current_ = nullptr;
    selected_ = nullptr;
}
