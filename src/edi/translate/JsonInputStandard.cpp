#include "edi/translate/JsonInputStandard.h"

#include <utility>

#include "json/JsonText.h"
#include "runtime/text/TextHelpers.h"

JsonInputStandard::JsonInputStandard() : EdiFormStandard(kTable) {
    RestartDocument();
}

JsonInputStandard::~JsonInputStandard() = default;

void JsonInputStandard::RestartDocument() {
    builder_.Reset();
    parser_.Reset();
    parser_.settings.inputFormat = JsonInputFormat::Sequence;
    parser_.settings.fireEventsOnBrackets = true;
    containers_.clear();
    hasKey_ = false;
    memberEnds_ = false;
    markBytes_ = 0;
    failure_ = 0;
}

int JsonInputStandard::ReadDocument(std::string_view block, std::size_t& used, EdiSegment& segment,
                                    DocumentStep& step) {
    used = 0;
    while (markBytes_ < kByteOrderMark.size() && used < block.size()) {
        if (block[used] != kByteOrderMark[markBytes_]) {
            markBytes_ = kByteOrderMark.size();
            break;
        }
        ++markBytes_;
        ++used;
    }
    const std::size_t end = block.find('}', used);
    const std::string_view piece =
        block.substr(used, end == std::string_view::npos ? end : end + 1 - used);
    used += piece.size();
    skipped_ = false;
    const int code = failure_ != 0 ? 0 : parser_.ParseText(piece);
    if (failure_ != 0) {
        return failure_;
    }
    if (code != 0) {
        failure_ = ReportToOwner(1099, parser_.LastErrorText());
        return failure_;
    }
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
    hasKey_ = false;
    const Scope scope = isArray ? ScopeOfItems() : ScopeOfObject();
    const bool isOpen = !isArray && scope != Scope::Ignored;
    containers_.push_back({isArray, scope, isOpen});
    if (scope == Scope::Interchange) {
        ReadDelimiters({});
    }
    return isOpen ? builder_.Open(scope, scope == Scope::Segment ? std::string_view() : key_) : 0;
}

int JsonInputStandard::CloseContainer() {
    const Container container = containers_.back();
    containers_.pop_back();
    memberEnds_ = containers_.empty() || !containers_.back().isArray;
    if (!container.isOpen) {
        return 0;
    }
    skipped_ = container.scope == Scope::Neutral || container.scope == Scope::Trailer;
    return builder_.Close();
}

JsonInputStandard::Scope JsonInputStandard::ScopeOfObject() const {
    if (containers_.empty()) {
        return Scope::Interchange;
    }
    const Scope around = containers_.back().scope;
    if (containers_.back().isArray) {
        return around;
    }
    if (around >= Scope::Header) {
        return Scope::Part;
    }
    if (around > Scope::Transaction) {
        return Scope::Ignored;
    }
    if (IsMarkedKey("meta")) {
        return builder_.NeedsHeader() ? Scope::Header : Scope::Ignored;
    }
    const Envelope which = Classify(key_);
    return which >= Envelope::TransactionTrailer && which != Envelope::None ? Scope::Trailer
                                                                            : Scope::Ignored;
}

JsonInputStandard::Scope JsonInputStandard::ScopeOfItems() {
    if (containers_.empty() || containers_.back().isArray) {
        return Scope::Ignored;
    }
    Container& around = containers_.back();
    if (around.scope == Scope::Segment) {
        // No element is an array, so this is a loop that has not told its type.
        around.scope = Scope::Neutral;
        builder_.TurnIntoLoop();
    }
    if (around.scope == Scope::Neutral) {
        return Scope::Segment;
    }
    if (around.scope > Scope::Transaction) {
        return Scope::Ignored;
    }
    return key_ == "segments"           ? Scope::Segment
           : key_ == "transactionsets"  ? Scope::Transaction
           : key_ == "functionalgroups" ? Scope::Group
                                        : Scope::Ignored;
}

// --- Values ---

int JsonInputStandard::ReadScalar(std::string_view token) {
    if (containers_.empty()) {
        return builder_.FailUnknown();
    }
    hasKey_ = false;
    if (containers_.back().isArray || containers_.back().scope < Scope::Header) {
        return 0;
    }
    if (token.starts_with('"')) {
        token = token.substr(1, token.size() - 2);
        if (token.find('\\') != std::string_view::npos) {
            decoded_.Clear();
            RETURN_IF_ERROR(AppendJsonDecoded(token, CodePage(), decoded_));
            token = decoded_.View();
        }
    } else if (EqualsNoCase(token, "null")) {
        token = {};
    }
    return ReadMember(token);
}

bool JsonInputStandard::IsMarkedKey(std::string_view word) const {
    const std::string_view prefix = std::string_view(settings.jsonPrefix).substr(0, 1);
    return key_.size() == prefix.size() + word.size() && key_.starts_with(prefix) &&
           key_.ends_with(word);
}

int JsonInputStandard::ReadMember(std::string_view value) {
    Container& object = containers_.back();
    const bool isPart = object.scope == Scope::Part;
    if (isPart && IsMarkedKey("value")) {
        builder_.AddText(value);
    } else if (isPart && key_ == "repeat") {
        if (EqualsNoCase(value, "false")) {
            builder_.MarkSeparate();
        }
    } else if (IsMarkedKey("type")) {
        if (isPart && EqualsNoCase(value, "Composite")) {
            builder_.MarkComposite();
        } else if (object.scope == Scope::Segment && EqualsNoCase(value, "Loop")) {
            object.scope = Scope::Neutral;
            builder_.TurnIntoLoop();
        }
    } else if (object.scope == Scope::Segment && IsMarkedKey("name")) {
        builder_.SetTag(value);
    } else if (object.scope == Scope::Header && IsMarkedKey("delimiters")) {
        ReadDelimiters(value);
    } else if (!IsMarkedKey("desc")) {
        // An element without an object around its value.
        RETURN_IF_ERROR(builder_.Open(Scope::Part, key_));
        builder_.AddText(value);
        return builder_.Close();
    }
    return 0;
}
