/*
 * Reads the JSON form of an interchange and yields its segments one by one. ReadDocument feeds the
 * parser in pieces, whose events open and close containers and hand over values; these fill the
 * builder, from which a finished segment is taken. The stack of containers tells what each open
 * object or array stands for, and key_ names the latest member, also after hasKey_ is cleared. The
 * first failure is kept and returned by every later call until RestartDocument.
 */
#include "edi/translate/JsonInputStandard.h"

#include <algorithm>
#include <utility>

#include "edi/translate/FormCharacters.h"
#include "json/JsonText.h"
#include "runtime/text/TextHelpers.h"

JsonInputStandard::JsonInputStandard() : EdiFormStandard(kTable) {
    RestartDocument();
}

JsonInputStandard::~JsonInputStandard() = default;

void JsonInputStandard::RestartDocument() {
    EdiFormStandard::RestartDocument();
    builder_.Reset();
    parser_.Reset();
    parser_.settings.inputFormat = JsonInputFormat::Sequence;
    parser_.settings.fireEventsOnBrackets = true;
    containers_.clear();
    key_.clear();
    hasKey_ = false;
    memberEnds_ = false;
    markBytes_ = 0;
    failure_ = 0;
}

int JsonInputStandard::ReadDocument(std::string_view block, std::size_t& used, EdiSegment& segment,
                                    DocumentStep& step) {
    used = 0;
    // markBytes_ counts across calls, so a mark that is split between two blocks is still skipped.
    // The first other byte ends the search for this document.
    while (markBytes_ < kByteOrderMark.size() && used < block.size()) {
        if (block[used] != kByteOrderMark[markBytes_]) {
            markBytes_ = kByteOrderMark.size();
            break;
        }
        ++markBytes_;
        ++used;
    }
    // A segment is complete when its object closes, so a piece ends at the first brace and the
    // segment is taken before further text is parsed. A brace inside a string merely makes the
    // piece shorter.
    const std::size_t end = block.find('}', used);
    // With used = 3 and the brace at 9, the piece has 7 bytes. Without a brace it is the rest of
    // the block.
    const std::string_view piece =
        block.substr(used, end == std::string_view::npos ? end : end + 1 - used);
    used += piece.size();
    CountLines(piece);
    skipped_ = false;
    const int code = failure_ != 0 ? 0 : parser_.ParseText(piece);
    // Tested again because the events set it during the parse. Their failure goes before the
    // parser's own, which would otherwise be reported on top.
    if (failure_ != 0) {
        return failure_;
    }
    if (code != 0) {
        failure_ = ReportToOwner(1099, parser_.LastErrorText());
        return failure_;
    }
    // Skipped tells that an object closed without giving a segment; a finished segment overrides
    // it.
    step = skipped_ ? DocumentStep::Skipped : DocumentStep::More;
    if (builder_.HasSegment()) {
        builder_.TakeSegment(segment);
        step = DocumentStep::SegmentRead;
    }
    return 0;
}

// --- Events. Most can't end the parse, so a failure silences those that follow. ---

void JsonInputStandard::Parser::OnStartElement(std::string_view name) {
    JsonInputStandard& owner = owner_;
    if (owner.failure_ != 0) {
        return;
    }
    // In an object, the first name without a pending key is the key, even if it reads "{"; the
    // next bracket then opens its value.
    const bool inObject = !owner.containers_.empty() && !owner.containers_.back().isArray;
    if (inObject && !owner.hasKey_) {
        owner.key_.assign(name);
        owner.hasKey_ = true;
    } else if (name == "{" || name == "[") {  // else the top value is announced
        owner.failure_ = owner.OpenContainer(name == "[");
    }
}

int JsonInputStandard::Parser::OnEndElement(std::string_view) {
    // Behind each value in an object comes the end of its member, which tells nothing new.
    if (!std::exchange(owner_.memberEnds_, false) && owner_.failure_ == 0) {
        owner_.failure_ = owner_.CloseContainer();
    }
    return owner_.failure_;
}

void JsonInputStandard::Parser::OnCharacters(std::string_view token) {
    owner_.memberEnds_ = true;  // also that of a plain item
    if (owner_.failure_ == 0) {
        owner_.failure_ = owner_.ReadScalar(token);
    }
}

int JsonInputStandard::OpenContainer(bool isArray) {
    if (containers_.size() >= EdiFormBuilder::kMaxDepth) {
        return builder_.FailTooDeep();
    }
    // The key now belongs to the container, so the next name inside an object is read as a new
    // one.
    hasKey_ = false;
    // Both ways of finding the scope look at the container around, so they must run before this
    // one is pushed. ScopeOfItems may also change that container.
    Scope scope = isArray ? Scope::Ignored : ScopeOfObject();
    RETURN_IF_ERROR(isArray ? ScopeOfItems(scope) : 0);
    const bool isOpen = !isArray && scope != Scope::Ignored;
    // Hosts may note things of their own in an envelope level, as values or lists of values. An
    // object anywhere below those is a part of the document under a wrong key, and so is a
    // second header.
    const bool holdsData =
        !isArray && scope == Scope::Ignored &&
        (containers_.back().scope > Scope::Transaction || IsLikeArrayKey() || IsMarkedKey("meta"));
    containers_.push_back({isArray, scope, isOpen, holdsData});
    RETURN_IF_ERROR(scope == Scope::Interchange ? ReadDelimiters({}) : 0);
    // A segment is opened without a name, because its tag comes later from a member.
    return isOpen ? builder_.Open(scope, scope == Scope::Segment ? std::string_view() : key_) : 0;
}

int JsonInputStandard::CloseContainer() {
    const Container container = containers_.back();
    containers_.pop_back();
    // An end of a member follows only if the container was itself the value of a member or the top
    // value, not an item of an array.
    memberEnds_ = containers_.empty() || !containers_.back().isArray;
    if (!container.isOpen) {
        // Refused at the close and not earlier, since a "type" member may reveal only along the
        // way that an ignored object is a segment.
        return container.holdsData ? builder_.FailUnknown() : 0;
    }
    RETURN_IF_ERROR(builder_.Close());
    // An element or component that closes is no step of the document, so it doesn't count as
    // skipped.
    skipped_ = container.scope != Scope::Part && !builder_.HasSegment();
    return 0;
}

JsonInputStandard::Scope JsonInputStandard::ScopeOfObject() const {
    if (containers_.empty()) {
        // The outermost object is the interchange, whatever its members are.
        return Scope::Interchange;
    }
    const Scope around = containers_.back().scope;
    if (containers_.back().isArray) {
        return around;
    }
    // Scope is compared by its order: those whose members are elements or components must stay at
    // Header or above.
    if (around >= Scope::Header) {
        return Scope::Part;
    }
    if (around > Scope::Transaction) {
        return Scope::Ignored;
    }
    if (IsMarkedKey("meta")) {
        // A second header comes out as Ignored, and OpenContainer marks it as holding data, so
        // that it fails when it closes.
        return builder_.NeedsHeader() ? Scope::Header : Scope::Ignored;
    }
    const Envelope which = Classify(key_);
    return which >= Envelope::TransactionTrailer && which != Envelope::None ? Scope::Trailer
                                                                            : Scope::Ignored;
}

// What the array with the last key holds in an envelope level.
JsonInputStandard::Scope JsonInputStandard::ScopeOfKey() const {
    // These keys must match exactly. IsLikeArrayKey finds them in any case, so that a value or
    // object under such a key is refused instead of passed over.
    return key_ == "segments"           ? Scope::Segment
           : key_ == "transactionsets"  ? Scope::Transaction
           : key_ == "functionalgroups" ? Scope::Group
                                        : Scope::Ignored;
}

bool JsonInputStandard::IsLikeArrayKey() const {
    return EqualsNoCase(key_, "segments") || EqualsNoCase(key_, "transactionsets") ||
           EqualsNoCase(key_, "functionalgroups");
}

int JsonInputStandard::ScopeOfItems(Scope& scope) {
    // Leaves the scope as Ignored.
    if (containers_.empty() || containers_.back().scope == Scope::Ignored) {
        return 0;
    }
    Container& around = containers_.back();
    // The reference matters: TurnIntoLoop makes this scope Neutral, which lets the array pass the
    // next test and makes its items segments.
    if (around.scope == Scope::Segment && !around.isArray && !builder_.HasTag()) {
        // No element is an array, so this is a loop that has not told its type.
        RETURN_IF_ERROR(TurnIntoLoop(around));
    }
    if (around.isArray || around.scope >= Scope::Header) {
        return builder_.FailUnknown();
    }
    // In a loop every array holds segments, whatever its key.
    scope = around.scope == Scope::Neutral ? Scope::Segment : ScopeOfKey();
    return 0;
}

int JsonInputStandard::TurnIntoLoop(Container& segment) {
    // Elements already read can't belong to a loop, so the object is neither and fails.
    if (!builder_.Elements().IsEmpty()) {
        return builder_.FailUnknown();
    }
    segment.scope = Scope::Neutral;
    builder_.TurnIntoLoop();
    return 0;
}

// --- Values ---

int JsonInputStandard::ReadScalar(std::string_view token) {
    if (containers_.empty()) {
        return builder_.FailUnknown();
    }
    // The value uses up the key, but key_ keeps its text for the tests below.
    hasKey_ = false;
    RETURN_IF_ERROR(Decode(token));
    return containers_.back().isArray || containers_.back().scope < Scope::Header
               ? ReadOutsideSegment(token)
               : ReadMember(token);
}

int JsonInputStandard::Decode(std::string_view& token) {
    // Numbers, true and false stay as they are written; null becomes an empty value.
    if (!token.starts_with('"')) {
        token = EqualsNoCase(token, "null") ? std::string_view() : token;
        return 0;
    }
    token = token.substr(1, token.size() - 2);
    // Without escapes the value stays a view into the token. Otherwise it points into decoded_ and
    // lasts until the next value is decoded.
    if (token.find('\\') == std::string_view::npos) {
        return 0;
    }
    decoded_.Clear();
    RETURN_IF_ERROR(AppendJsonDecoded(token, CodePage(), decoded_));
    // A character that the code page lacks has become a question mark, which in UTF-8 it would not.
    // Where there is no such page, its escape has stayed.
    const auto marks = std::ranges::count(decoded_.View(), '?');
    const bool mayBeEscaped = decoded_.View().find("\\u") != std::string_view::npos &&
                              !platform::IsKnownCodePage(CodePage());
    // Decoding again as UTF-8 is done only on suspicion, and not for descriptions, which
    // ReadMember drops.
    if ((marks != 0 || mayBeEscaped) && containers_.back().scope >= Scope::Header &&
        !IsMarkedKey("desc")) {
        ByteString complete;
        RETURN_IF_ERROR(AppendJsonDecoded(token, platform::kUtf8CodePage, complete));
        if (mayBeEscaped && complete.View() != decoded_.View()) {
            return ReportToOwner(kUnknownCodePage);
        }
        if (marks != std::ranges::count(complete.View(), '?')) {
            return ReportToOwner(kCharacterLost);
        }
    }
    token = decoded_.View();
    return 0;
}

int JsonInputStandard::ReadOutsideSegment(std::string_view value) {
    Container& around = containers_.back();
    if (around.scope == Scope::Ignored) {
        // A segment under a key that isn't known would vanish silently; this makes its close fail.
        around.holdsData = around.holdsData || (!around.isArray && IsMarkedKey("type") &&
                                                EqualsNoCase(value, "Segment"));
        return 0;
    }
    // An envelope level tolerates plain values under other keys. A loop is stricter: a name counts
    // only after the type has said "Loop".
    bool isUnderstood = !around.isArray && !IsLikeArrayKey();
    if (around.scope == Scope::Neutral) {
        const bool isType = IsMarkedKey("type") && EqualsNoCase(value, "Loop");
        around.isNamedLoop = around.isNamedLoop || isType;
        isUnderstood = isType || IsMarkedKey("desc") || (around.isNamedLoop && IsMarkedKey("name"));
    }
    // Empty values, null among them, pass anywhere.
    return isUnderstood || value.empty() ? 0 : builder_.FailUnknown();
}

bool JsonInputStandard::IsMarkedKey(std::string_view word) const {
    // Only the first character of the setting counts; if it is empty, the bare word is the key.
    // With "@", "@type" matches "type" because 5 = 1 + 4.
    const std::string_view prefix = std::string_view(settings.jsonPrefix).substr(0, 1);
    return key_.size() == prefix.size() + word.size() && key_.starts_with(prefix) &&
           key_.ends_with(word);
}

int JsonInputStandard::ReadMember(std::string_view value) {
    Container& object = containers_.back();
    FormElements& elements = builder_.Elements();
    const bool isPart = object.scope == Scope::Part;
    if (isPart && IsMarkedKey("value")) {
        // A second value for the same part is refused, not appended.
        return elements.HasText() ? builder_.FailUnknown() : builder_.AddText(value);
    }
    // Only this value is a mark. With any other, the member falls through to the end and becomes a
    // component named "encoding".
    if (isPart && key_ == "encoding" && EqualsNoCase(value, "base64")) {
        // The text is decoded when the part closes, so the order of "encoding" and the value
        // doesn't matter.
        elements.MarkEncoded();
        return 0;
    }
    if (isPart && key_ == "repeat") {
        // Any other value is accepted and changes nothing.
        if (EqualsNoCase(value, "false")) {
            elements.MarkSeparate();
        }
    } else if (IsMarkedKey("type")) {
        if (isPart && IsStructureType(value)) {
            return builder_.FailUnknown();
        }
        if (isPart && EqualsNoCase(value, "Composite")) {
            elements.MarkComposite();
        } else if (object.scope == Scope::Segment && EqualsNoCase(value, "Loop")) {
            object.isNamedLoop = true;
            return TurnIntoLoop(object);
        }
    } else if (object.scope == Scope::Segment && IsMarkedKey("name")) {
        // A segment has one tag, so a second name is an error.
        if (builder_.HasTag()) {
            return builder_.FailUnknown();
        }
        builder_.SetTag(value);
    } else if (object.scope == Scope::Header && IsMarkedKey("delimiters")) {
        return ReadDelimiters(value);
    } else if (!IsMarkedKey("desc") && (isPart || !IsMarkedKey("name"))) {
        // An element without an object around its value.
        RETURN_IF_ERROR(builder_.Open(Scope::Part, key_));
        // The result is the same as for an object that holds just this value.
        RETURN_IF_ERROR(builder_.AddText(value));
        return builder_.Close();
    }
    return 0;
}
