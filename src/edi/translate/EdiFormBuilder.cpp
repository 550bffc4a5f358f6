/*
 * Assembles EDI segments from nested calls of Open, AddText and Close. Two stacks run side by
 * side: scopes_ holds all that is open, levels_ just interchange, group and transaction, each of
 * which needs its header before a segment or a narrower level may open in it. Closing a header
 * lets the standard start and stores the segment in headers_. Closing the level then makes the
 * trailer from that header and the counts, or takes the one from the data that waited in trailer_.
 * Reset has to run before a document is read.
 */
#include "edi/translate/EdiFormBuilder.h"

#include <algorithm>

#include "edi/engine/segments/SegmentRendering.h"
#include "edi/engine/standards/EdifactPackage.h"
#include "edi/schema/SchemaModel.h"
#include "edi/translate/EdiFormStandard.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kUnknownDocument{1014, "Invalid input: Document contains incomplete segments."};
constexpr Failure kTooDeep{1099, "Invalid input: Document is nested too deeply."};

}  // namespace

EdiFormBuilder::EdiFormBuilder(EdiFormStandard& standard, bool keepTrailers)
    : standard_(standard), keepTrailers_(keepTrailers) {}

// The entries of headers_ may stay: a level cannot close before its header was read, and by then
// FinishHeader has overwritten the entry.
void EdiFormBuilder::Reset() {
    segment_.SetOwner(standard_.Owner());
    trailer_.SetOwner(standard_.Owner());
    scopes_.clear();
    levels_.clear();
    ClearElements();
    hasSegment_ = false;
    trailer_.Reset();
    groups_ = transactions_ = segments_ = 0;
}

int EdiFormBuilder::FailUnknown() const {
    return standard_.ReportAtPlace(kUnknownDocument.code, kUnknownDocument.text);
}

int EdiFormBuilder::FailTooDeep() const {
    return standard_.ReportAtPlace(kTooDeep.code, kTooDeep.text);
}

void EdiFormBuilder::TakeSegment(EdiSegment& segment) {
    // The caller's old segment lands in segment_ and is cleared before anything is built there.
    // elements_ stays, so PlaceElements can still work on the segment just taken.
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
            // A header is accepted while the level waits for one, a segment or trailer once it is
            // there. A second header therefore fails, as does a segment before the first.
            if (levels_.empty() || NeedsHeader() != (scope == Scope::Header)) {
                return FailUnknown();
            }
            segment_.Reset();
            segment_.SetDelimiters(standard_.Delimiters());
            tag_.assign(name);
            ClearElements();
            break;
        case Scope::Part:
            if (!elements_.Open(name)) {
                return FailUnknown();
            }
            break;
        default:
            break;
    }
    scopes_.push_back(scope);
    return 0;
}

// Something has to be open, since pop_back on an empty vector is undefined. A scope that
// TurnIntoLoop made Neutral ends in the default branch and yields no segment.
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
        case Scope::Trailer:
            return FinishSegment();
        case Scope::Part:
            return elements_.Close() ? 0 : FailUnknown();
        default:
            return 0;
    }
}

bool EdiFormBuilder::IsBinaryOpen() const {
    const EdiStandard* inner = standard_.GetInnerStandard();
    const int binary = inner == nullptr || inner->HasPackages() ? 0 : inner->BinaryElementOf(tag_);
    return binary != 0 && elements_.OpenElement() == binary;
}

int EdiFormBuilder::AddText(std::string_view text) {
    const bool isUnderstood =
        Current() == Scope::Part ? elements_.AddText(text) : Trimmed(text).empty();
    return isUnderstood ? 0 : FailUnknown();
}

// --- Levels ---

// The trailers stand in the opposite order of their headers.
Envelope EdiFormBuilder::TrailerOf(Scope level) const {
    // Scope has Interchange as 1 and Transaction as 3, so a transaction gives the value two below
    // InterchangeTrailer. Changing the order of either enum breaks this.
    return static_cast<Envelope>(static_cast<int>(Envelope::InterchangeTrailer) -
                                 static_cast<int>(level) + static_cast<int>(Scope::Interchange));
}

int EdiFormBuilder::OpenLevel(Scope scope) {
    // A level lies in a wider one, which has told its header.
    const bool isFirst = levels_.empty();
    // Levels must narrow from the interchange inwards: a transaction directly in an interchange is
    // accepted, a group in a transaction or a transaction in another is not.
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
    const bool isOwn = !trailer_.Tag().empty() && standard_.IsTag(TrailerOf(scope), trailer_.Tag());
    const bool hasData = inner->SegmentHasElements(trailer_);
    if (hasData && !isOwn) {
        return FailUnknown();
    }
    // Otherwise a later PlaceElements could put the elements of the last segment into the trailer.
    ClearElements();
    // A trailer of this level goes out as it was read when it holds data or trailers are to be
    // kept. If not, it is dropped and a new one is built from the header and the counts.
    const bool isCopy = isOwn && (keepTrailers_ || hasData);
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
    // FinishHeader sets transactions_ to 0 at each group, so it covers the whole interchange when
    // there are no groups. With two groups of 3 and 2 messages, the group trailers get 3 and 2 and
    // the interchange trailer gets 2.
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

// The order matters: StartDocument sets the tags that Tag returns, the definition depends on the
// syntax version in the built segment, and ReadNamedDelimiters may change a delimiter before
// SetDelimiters passes them on. headers_ gets its copy last, so trailers are built from the
// finished header.
int EdiFormBuilder::FinishHeader() {
    Level& level = levels_.back();
    const auto which = static_cast<int>(level.scope) - static_cast<int>(Scope::Interchange);
    if (level.scope == Scope::Interchange &&
        !standard_.StartDocument(elements_.FirstName(), !elements_.IsEmpty())) {
        return FailUnknown();
    }
    level.hasHeader = true;
    tag_.assign(standard_.Tag(static_cast<Envelope>(which)));
    RETURN_IF_ERROR(BuildSegment());
    hasSegment_ = true;
    // The syntax version in the header chooses its definition.
    standard_.ReadSyntaxVersion(segment_);
    RETURN_IF_ERROR(PlaceElements(segment_, standard_.GetEnvelopeDefinition(tag_)));
    RETURN_IF_ERROR(standard_.ReadNamedDelimiters(segment_));
    RETURN_IF_ERROR(which == 0 ? PadHeader() : 0);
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
        const SchemaElement* element = definition->GetElement(i);
        std::string_view value;
        // A value of 4 characters with a minLength of 15 is formatted anew; one that is long
        // enough stays as it is.
        if (segment_.GetPlainValue(i, value) && std::ssize(value) < element->minLength) {
            padded.Clear();
            RETURN_IF_ERROR(FormatValue(element, value, {}, standard_.Owner(), padded));
            RETURN_IF_ERROR(segment_.SetElementValue(i, padded.View()));
        }
    }
    return 0;
}

// --- Segments ---

void EdiFormBuilder::ClearElements() {
    // placedBy_ goes with the elements. If it were kept, PlaceElements would take the next segment
    // of the same definition for one already placed.
    elements_.Clear();
    placedBy_ = nullptr;
    hasGaps_ = false;
}

int EdiFormBuilder::BuildSegment() {
    if (tag_.empty()) {
        return FailUnknown();
    }
    RETURN_IF_ERROR(segment_.SetTag(tag_));
    return elements_.AddTo(segment_, nullptr);
}

int EdiFormBuilder::FinishSegment() {
    RETURN_IF_ERROR(BuildSegment());
    const Envelope which = standard_.Classify(tag_);
    // The tag decides, not the scope: a trailer that was opened as a Segment is also held back for
    // its level and not counted as a segment.
    if (which >= Envelope::TransactionTrailer && which != Envelope::None) {
        return KeepTrailer();
    }
    const auto isOfPackage = [&](std::string_view tag) {
        return tag_ == tag && standard_.GetInnerStandard()->HasPackages();
    };
    segments_ += isOfPackage(EdifactPackage::kObject) ? 0 : 1;
    // Between the messages, trailers count a package as one of them.
    transactions_ +=
        CurrentLevel() != Scope::Transaction && isOfPackage(EdifactPackage::kHeader) ? 1 : 0;
    hasSegment_ = true;
    return 0;
}

// Until its level ends.
int EdiFormBuilder::KeepTrailer() {
    if (standard_.GetInnerStandard()->SegmentHasElements(trailer_)) {
        return FailUnknown();  // one before it would be lost
    }
    RETURN_IF_ERROR(PlaceElements(segment_, standard_.GetEnvelopeDefinition(tag_)));
    // It is counted anew, so nothing else would come through.
    const EdiStandard& inner = *standard_.GetInnerStandard();
    // The count and, where the standard has it, the control number. A trailer without other data
    // may have that many elements; one more fails with 1014.
    const int rebuilt = inner.TrailerCarriesControlNumber() ? 2 : 1;
    if (!inner.SegmentHasElements(segment_) && segment_.TrimmedElementCount() > rebuilt) {
        return FailUnknown();
    }
    std::swap(segment_, trailer_);
    return 0;
}

int EdiFormBuilder::PlaceElements(EdiSegment& segment, const SchemaSegment* definition) {
    if (definition == nullptr || definition == placedBy_) {
        return 0;
    }
    const bool leavesGaps = elements_.LeavesGaps(*definition);
    // A definition that leaves no gaps still needs a new placing when the one before it moved
    // elements. elements_ must still be those of the given segment.
    if (leavesGaps || hasGaps_) {
        EdiSegment placed;
        placed.SetOwner(standard_.Owner());
        placed.SetDelimiters(segment.Delimiters());
        RETURN_IF_ERROR(elements_.AddTo(placed, definition));
        RETURN_IF_ERROR(segment.CopyElements(placed));
    }
    placedBy_ = definition;
    hasGaps_ = leavesGaps;
    return 0;
}
