#include "edi/translate/EdiFormBuilder.h"

#include <algorithm>

#include "edi/engine/segments/SegmentRendering.h"
#include "edi/schema/SchemaModel.h"
#include "edi/translate/EdiFormStandard.h"

namespace {

constexpr Failure kUnknownDocument{1014, "Invalid input: Document contains incomplete segments."};
constexpr Failure kTooDeep{1099, "Invalid input: Document is nested too deeply."};

}  // namespace

EdiFormBuilder::EdiFormBuilder(EdiFormStandard& standard, bool keepTrailers)
    : standard_(standard), keepTrailers_(keepTrailers) {}

void EdiFormBuilder::Reset() {
    segment_.SetOwner(standard_.Owner());
    trailer_.SetOwner(standard_.Owner());
    scopes_.clear();
    levels_.clear();
    openParts_.clear();
    parts_.clear();
    hasSegment_ = false;
    trailer_.Reset();
    groups_ = transactions_ = segments_ = 0;
}

int EdiFormBuilder::FailUnknown() const {
    return standard_.ReportToOwner(kUnknownDocument);
}

int EdiFormBuilder::FailTooDeep() const {
    return standard_.ReportToOwner(kTooDeep);
}

void EdiFormBuilder::TakeSegment(EdiSegment& segment) {
    std::swap(segment, segment_);
    hasSegment_ = false;
}

int EdiFormBuilder::Open(Scope scope, std::string_view name) {
    if (IsFull()) {
        return FailTooDeep();
    }
    switch (scope) {
        case Scope::Interchange:
        case Scope::Group:
        case Scope::Transaction:
            RETURN_IF_ERROR(OpenLevel(scope));
            break;
        case Scope::Header:
        case Scope::Segment:
        case Scope::Trailer:
            if (levels_.empty() || NeedsHeader() != (scope == Scope::Header)) {
                return FailUnknown();
            }
            segment_.Reset();
            segment_.SetDelimiters(standard_.Delimiters());
            tag_.assign(name);
            firstName_.clear();
            lastName_.clear();
            break;
        case Scope::Part:
            OpenPart(name);
            break;
        default:
            break;
    }
    scopes_.push_back(scope);
    return 0;
}

int EdiFormBuilder::Close() {
    const Scope scope = Current();
    scopes_.pop_back();
    switch (scope) {
        case Scope::Interchange:
        case Scope::Group:
        case Scope::Transaction:
            return CloseLevel();
        case Scope::Header:
            return FinishHeader();
        case Scope::Segment:
            ++segments_;
            return FinishSegment();
        case Scope::Trailer:
            RETURN_IF_ERROR(segment_.SetTag(tag_));
            std::swap(segment_, trailer_);
            return 0;
        case Scope::Part:
            return ClosePart();
        default:
            return 0;
    }
}

// --- Levels ---

int EdiFormBuilder::OpenLevel(Scope scope) {
    // A level lies in a wider one, which has told its header.
    const bool isFirst = levels_.empty();
    if (isFirst != (scope == Scope::Interchange) || NeedsHeader() ||
        (!isFirst && levels_.back().scope >= scope)) {
        return FailUnknown();
    }
    levels_.push_back({scope});
    return 0;
}

int EdiFormBuilder::CloseLevel() {
    if (NeedsHeader()) {
        return FailUnknown();
    }
    const Scope scope = levels_.back().scope;
    levels_.pop_back();
    const EdiStandard* inner = standard_.GetInnerStandard();
    const auto trailer =
        static_cast<Envelope>(static_cast<int>(Envelope::InterchangeTrailer) -
                              static_cast<int>(scope) + static_cast<int>(Scope::Interchange));
    const bool isCopy = !trailer_.Tag().empty() && standard_.IsTag(trailer, trailer_.Tag()) &&
                        (keepTrailers_ || inner->SegmentHasElements(trailer_));
    if (isCopy) {
        std::swap(segment_, trailer_);
    } else {
        segment_.Reset();
        RETURN_IF_ERROR(BuildTrailer(scope));
    }
    trailer_.Reset();
    hasSegment_ = true;
    return 0;
}

int EdiFormBuilder::BuildTrailer(Scope scope) {
    if (scope == Scope::Interchange) {
        return standard_.BuildInterchangeTrailer(headers_[0], segment_,
                                                 groups_ != 0 ? groups_ : transactions_);
    }
    if (scope == Scope::Group) {
        return standard_.BuildGroupTrailer(headers_[1], segment_, transactions_);
    }
    // Header and trailer count too.
    return standard_.BuildTransactionTrailer(nullptr, headers_[2], segment_, segments_ + 2);
}

int EdiFormBuilder::FinishHeader() {
    Level& level = levels_.back();
    const auto which = static_cast<int>(level.scope) - static_cast<int>(Scope::Interchange);
    if (level.scope == Scope::Interchange &&
        !standard_.StartDocument(firstName_, segment_.ElementCount() > 0)) {
        return FailUnknown();
    }
    level.hasHeader = true;
    tag_.assign(standard_.Tag(static_cast<Envelope>(which)));
    RETURN_IF_ERROR(FinishSegment());
    RETURN_IF_ERROR(which == 0 ? PadHeader() : 0);
    standard_.ReadHeader(segment_);
    segment_.SetDelimiters(standard_.Delimiters());
    headers_[which] = segment_;
    groups_ = which == 0 ? 0 : which == 1 ? groups_ + 1 : groups_;
    transactions_ = which < 2 ? 0 : transactions_ + 1;
    segments_ = 0;
    return 0;
}

// The ISA of X12 has fixed lengths, but documents lose the blanks at the ends of values.
int EdiFormBuilder::PadHeader() {
    const SchemaSegment* definition = standard_.GetEnvelopeDefinition(tag_);
    if (definition == nullptr || standard_.GetInnerStandard()->Id() != StandardId::X12) {
        return 0;
    }
    ByteString padded;
    const int count = std::min(segment_.ElementCount(), definition->ElementCount());
    for (int i = 0; i < count; ++i) {
        padded.Clear();
        RETURN_IF_ERROR(FormatValue(definition->GetElement(i), segment_.GetElement(i).Value(), {},
                                    nullptr, padded));
        RETURN_IF_ERROR(segment_.SetElementValue(i, padded.View()));
    }
    return 0;
}

// --- Segments ---

int EdiFormBuilder::FinishSegment() {
    if (tag_.empty()) {
        return FailUnknown();
    }
    hasSegment_ = true;
    return segment_.SetTag(tag_);
}

void EdiFormBuilder::OpenPart(std::string_view name) {
    if (openParts_.empty()) {
        parts_.clear();
        texts_.clear();
    } else {
        ++parts_[openParts_.back()].children;
    }
    Part part{
        .name = texts_.size(), .nameLength = name.size(), .text = 0, .depth = openParts_.size()};
    texts_.append(name);
    openParts_.push_back(parts_.size());
    parts_.push_back(part);
}

void EdiFormBuilder::AddText(std::string_view text) {
    Part& part = parts_[openParts_.back()];
    if (part.children > 0) {
        return;  // only lies around its components
    }
    if (part.textLength == 0) {
        part.text = texts_.size();
    }
    part.textLength += text.size();
    texts_.append(text);
}

int EdiFormBuilder::ClosePart() {
    openParts_.pop_back();
    return openParts_.empty() ? AddElement() : 0;
}

// A code with its description counts as the code.
std::string_view EdiFormBuilder::ValueOf(std::size_t index) const {
    const Part& part = parts_[index + (parts_[index].children > 0 ? 1 : 0)];
    return std::string_view(texts_).substr(part.text, part.textLength);
}

bool EdiFormBuilder::IsComposite(std::size_t index) const {
    const Part& part = parts_[index];
    if (part.isComposite || part.children != 2) {
        return part.isComposite || part.children > 0;
    }
    return NameOf(parts_[index + 1]) != "Code" || NameOf(parts_[NextSibling(index + 1)]) != "Value";
}

std::size_t EdiFormBuilder::NextSibling(std::size_t index) const {
    const std::size_t depth = parts_[index].depth;
    do {
        ++index;
    } while (index < parts_.size() && parts_[index].depth > depth);
    return index;
}

int EdiFormBuilder::AddElement() {
    const Part& element = parts_[0];
    const std::string_view name = NameOf(element);
    const bool isComposite = IsComposite(0);
    const std::string_view value = isComposite ? std::string_view() : ValueOf(0);
    const bool isFirst = segment_.ElementCount() == 0;
    const bool isRepetition =
        !isFirst && !element.isSeparate && name == lastName_ && isComposite == lastWasComposite_;
    if (isFirst) {
        firstName_.assign(name);
    }
    if (isRepetition) {
        RETURN_IF_ERROR(segment_.AddRepetition());
        RETURN_IF_ERROR(value.empty() ? 0 : segment_.SetLastValue(value));
    } else {
        RETURN_IF_ERROR(segment_.AddElement(value));
        lastName_.assign(name);
        lastWasComposite_ = isComposite;
    }
    return isComposite ? AddComponents() : 0;
}

int EdiFormBuilder::AddComponents() {
    if (parts_[0].children == 1 && !IsComposite(1)) {
        // As EDI text is read: a value without separators stands for its only component.
        return segment_.SetLastValue(ValueOf(1));
    }
    for (std::size_t i = 1; i < parts_.size(); i = NextSibling(i)) {
        if (!IsComposite(i)) {
            RETURN_IF_ERROR(segment_.AddComponent(ValueOf(i)));
            continue;
        }
        RETURN_IF_ERROR(segment_.AddComponent({}));
        const std::size_t end = NextSibling(i);
        for (std::size_t child = i + 1; child < end; child = NextSibling(child)) {
            RETURN_IF_ERROR(segment_.AddSubComponent(ValueOf(child)));
        }
    }
    return 0;
}
