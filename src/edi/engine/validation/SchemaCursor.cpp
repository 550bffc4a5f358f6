#include "edi/engine/validation/SchemaCursor.h"

#include "edi/engine/parser/EdiParserListener.h"
#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/standards/EdiStandard.h"
#include "edi/engine/validation/Validation.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/Errors.h"

namespace {

// The first child of the next position; children that share one are alternatives for it. -1 at the
// end.
int NextPosition(const SchemaNode& parent, int index) {
    const int position = parent.Child(index)->position;
    while (const SchemaNode* next = parent.Child(++index)) {
        if (!next->notUsed && (position < 0 || next->position > position)) {
            return index;
        }
    }
    return -1;
}

}  // namespace

// The segment that a place is looked for.
struct SchemaCursor::Sought {
    Sought(EdiSegment& sought, EdiStandard* from)
        : segment(sought), form(from), tag(sought.Tag()), packedTag(PackTag(tag)) {}

    int Place(const SchemaSegment* definition) {
        return form == nullptr ? 0 : PlaceByNames(definition);
    }
    [[gnu::noinline]] int PlaceByNames(const SchemaSegment* definition) {
        const int code = form->PlaceElements(segment, definition);
        tag = segment.Tag();  // its text may have moved
        return code;
    }

    bool CanStart(const SchemaNode& node) const { return node.StartsWith(packedTag, tag); }

    // Whether its values suit the node, which tells alternatives with the same tag apart.
    bool Suits(const SchemaNode& node) {
        const SchemaSegment* definition = node.FirstSegment();
        if (definition == nullptr || Place(definition) != 0 ||
            !FitsDefinition(segment, *definition)) {
            return false;
        }
        suited = definition;
        return true;
    }

    int FindAlternative(const Frame& frame);

    EdiSegment& segment;
    EdiStandard* form;
    std::string_view tag;
    std::uint64_t packedTag;
    const SchemaSegment* suited = nullptr;  // the last definition that it was found to suit
};

// The child at the frame's current position that takes the segment; -1 when none does.
int SchemaCursor::Sought::FindAlternative(const Frame& frame) {
    const SchemaNode* current = frame.node->Child(frame.index);
    if (current == nullptr || !CanStart(*current)) {
        return -1;
    }
    if (Suits(*current)) {
        return frame.index;
    }
    if (current->position < 0) {
        return -1;
    }
    for (const int step : {1, -1}) {
        int index = frame.index + step;
        while (const SchemaNode* other = frame.node->Child(index)) {
            if (!other->notUsed) {
                if (other->position != current->position) {
                    break;
                }
                if (CanStart(*other) && Suits(*other)) {
                    return index;
                }
            }
            index += step;
        }
    }
    return -1;
}

void SchemaCursor::Start(const SchemaTransactionSet& schema) {
    frames_.assign(1, Frame{&schema});
}

const SchemaNode* SchemaCursor::CurrentChild() const {
    return frames_.empty() ? nullptr : frames_.back().node->Child(frames_.back().index);
}

int SchemaCursor::CurrentCount() const {
    return frames_.empty() ? 0 : static_cast<int>(frames_.back().count);
}

void SchemaCursor::PassHeader(EdiSegment& header) {
    const SchemaNode* first = CurrentChild();
    if (first == nullptr || first->Kind() != SchemaNodeKind::Segment ||
        first->GetTag() != header.Tag()) {
        return;
    }
    if (header.Definition() == nullptr) {
        header.BindDefinition(static_cast<const SchemaSegment*>(first));
    }
    do {
        ++frames_.back().index;
    } while (CurrentChild() != nullptr && CurrentChild()->notUsed);
    frames_.back().count = 0;
}

int SchemaCursor::Match(EdiSegment& segment, const MatchContext& context, int& findings) {
    findings = -1;
    if (frames_.empty()) {
        return 0;
    }
    Sought sought(segment, context.form);
    int place = FindPlace(sought);
    if (place < 0) {
        RETURN_IF_ERROR(FindLaterPlace(sought, context, place));
    }
    if (place < 0) {
        return 0;
    }
    if (place != frames_.back().index) {
        frames_.back().index = place;
        frames_.back().count = 0;
    }
    RETURN_IF_ERROR(EnterLoops(sought, context));
    return BindToCurrent(sought, context, findings);
}

// Goes on to the next child that takes the segment. Without one the cursor stays where it is, for
// the segments behind: senders add some of their own anywhere. Only a trailer ends the schema.
int SchemaCursor::FindLaterPlace(Sought& sought, const MatchContext& context, int& place) {
    // Whether there is one shows only at the end of the way, which tells what is missing on it.
    passed_ = frames_;
    int steps = 0;
    while (place < 0 && !frames_.empty()) {
        (void)Advance();
        ++steps;
        place = frames_.empty() ? -1 : FindPlace(sought);
    }
    frames_.swap(passed_);
    if (place < 0 && context.trailerTag != sought.tag) {
        return context.reportsUnplaced
                   ? ReportUnplaced(context.hook, context.segmentNumber, sought.tag)
                   : 0;
    }
    while (steps-- > 0) {
        RETURN_IF_ERROR(PassChild(context, sought.tag));
    }
    return 0;
}

// The child of the innermost frame that the segment belongs to: the current one or an alternative
// for its position; -1 when it belongs elsewhere.
int SchemaCursor::FindPlace(Sought& sought) const {
    const Frame& frame = frames_.back();
    const SchemaNode* child = frame.node->Child(frame.index);
    const SchemaNodeKind kind = frame.node->Kind();
    if (child == nullptr || !sought.CanStart(*child)) {
        return -1;
    }
    // Where a loop or choice begins, one more segment than allowed begins its next occurrence.
    // Anywhere else it is only one too many, unless a later child is waiting for it.
    const bool isFull =
        child->maxOccurs > 0 && frame.count >= static_cast<unsigned>(child->maxOccurs);
    const bool begins = (kind == SchemaNodeKind::Loop && frame.index == 0) ||
                        (kind == SchemaNodeKind::Choice && frame.count > 0) ||
                        child->Kind() == SchemaNodeKind::Choice;
    if (begins && isFull) {
        return -1;
    }
    const int alternative = child->position < 0 ? frame.index : sought.FindAlternative(frame);
    const bool staysHere = alternative < 0 || alternative == frame.index;
    if (staysHere && isFull && HasLaterPlace(sought)) {
        return -1;
    }
    if (alternative >= 0) {
        return alternative;
    }
    for (std::size_t outer = frames_.size() - 1; outer-- > 0;) {
        if (sought.FindAlternative(frames_[outer]) >= 0) {
            return -1;
        }
    }
    return frame.index;
}

// Whether the segment begins a later child of the innermost frame, with nothing required before it.
bool SchemaCursor::HasLaterPlace(const Sought& sought) const {
    const SchemaNode& parent = *frames_.back().node;
    for (int index = NextPosition(parent, frames_.back().index); index >= 0;
         index = NextPosition(parent, index)) {
        if (sought.CanStart(*parent.Child(index))) {
            return true;
        }
        if (parent.Child(index)->minOccurs > 0) {
            break;
        }
    }
    return false;
}

// The segment begins the current child, which may be a loop that begins with another one.
int SchemaCursor::EnterLoops(const Sought& sought, const MatchContext& context) {
    const SchemaNode* child = CurrentChild();
    while (child->IsLoopOrChoice()) {
        if (context.listener != nullptr) {
            RETURN_IF_ERROR(context.listener->StartLoop(child->name));
        }
        ++frames_.back().count;
        RETURN_IF_ERROR(
            CheckOccurrences(*child, context.hook, CurrentCount(), context.segmentNumber));
        frames_.push_back({child, child->FindStart(sought.packedTag, sought.tag)});
        child = CurrentChild();
    }
    return 0;
}

int SchemaCursor::BindToCurrent(Sought& sought, const MatchContext& context, int& findings) {
    const auto* definition = static_cast<const SchemaSegment*>(CurrentChild());
    EdiSegment& segment = sought.segment;
    RETURN_IF_ERROR(sought.Place(definition));
    if (context.hook != nullptr && context.checkStructure) {
        findings = 0;
        if (definition != sought.suited) {
            CountingReportHook counter(context.hook);
            const int number = segment.Number();
            segment.SetNumber(context.segmentNumber);
            const int code =
                ValidateSegmentStructure(segment, definition, &counter, context.isRecord);
            segment.SetNumber(number);
            findings = counter.Count();
            RETURN_IF_ERROR(code);
        }
    }
    segment.BindDefinition(definition);
    ++frames_.back().count;
    return 0;
}

// What the current child still lacks when the cursor moves on. Of a choice one alternative is
// enough.
int SchemaCursor::ReportLeaving(const MatchContext& context, std::string_view arrivedTag) const {
    const Frame& frame = frames_.back();
    const SchemaNode* child = frame.node->Child(frame.index);
    if (child == nullptr || CurrentCount() >= child->minOccurs || context.hook == nullptr ||
        frame.node->Kind() == SchemaNodeKind::Choice) {
        return 0;
    }
    return CurrentCount() == 0
               ? ReportMissingRequired(*child, context.hook, context.segmentNumber, arrivedTag)
               : CheckLeastOccurrences(*child, context.hook, CurrentCount(), context.segmentNumber);
}

int SchemaCursor::PassChild(const MatchContext& context, std::string_view arrivedTag) {
    RETURN_IF_ERROR(ReportLeaving(context, arrivedTag));
    return Advance() && context.listener != nullptr ? context.listener->EndLoop() : 0;
}

// To the next position, or out of a frame that has none. Tells whether that ended a loop.
bool SchemaCursor::Advance() {
    Frame& frame = frames_.back();
    const bool isDone = frame.node->Child(frame.index) == nullptr ||
                        (frame.count > 0 && frame.node->Kind() == SchemaNodeKind::Choice);
    const int next = isDone ? -1 : NextPosition(*frame.node, frame.index);
    if (next < 0) {
        const bool isLoop = frame.node->IsLoopOrChoice();
        frames_.pop_back();
        return isLoop;
    }
    frame.index = next;
    frame.count = 0;
    return false;
}

int SchemaCursor::CloseLoops(const MatchContext& context) {
    while (!frames_.empty()) {
        if (CurrentCount() > 0) {
            RETURN_IF_ERROR(ReportLeaving(context, {}));
        }
        if (!frames_.back().node->IsLoopOrChoice()) {
            break;
        }
        frames_.pop_back();
        RETURN_IF_ERROR(context.listener == nullptr ? 0 : context.listener->EndLoop());
    }
    return 0;
}

int SchemaCursor::Finish(const MatchContext& context) {
    while (!frames_.empty()) {
        RETURN_IF_ERROR(PassChild(context, {}));
    }
    return 0;
}
