/*
 * Keeps a segment as one growing text, a flat list of parts that point into it, and the index of
 * the first part of each element. Reading walks the part levels to find repetitions, components
 * and sub-components, and joins composite values only on demand. Changes append text, insert or
 * erase parts, and then correct the indexes that other members hold into the list. Selections,
 * given names and cached results live in a separate block that is made when first needed. A change
 * to parts or text has to drop the cached results, or readers would get old values.
 */
#include "edi/engine/segments/EdiSegment.h"

#include <algorithm>
#include <map>
#include <utility>

#include "edi/engine/segments/JoinedTexts.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

struct EdiSegment::Extras {
    static constexpr int kNone = -1;
    struct Cursor {
        int repetition = 0;
        // An index into parts_, so inserting or erasing parts before it has to correct or drop it.
        std::uint32_t part = 0;
        int component = kNone;
    };
    std::map<std::uint32_t, Cursor> cursors;  // by element
    std::vector<std::string> ownNames;        // by element; empty for none
    std::string segmentName;
    // Made when asked for. None of them moves while others are added.
    std::vector<std::string> positionNames;  // by element, with room for all from the first on
    JoinedTexts joined;
    std::map<std::uint32_t, std::vector<std::uint32_t>> children;  // of parts with many

    void Clear() {
        if (!cursors.empty()) {
            cursors.clear();
        }
        ownNames.clear();
        segmentName.clear();
        positionNames.clear();
        Changed();
    }
    // Joined texts and child lists are derived from the parts and are dropped together. Cursors
    // and names stay, since a new value does not affect them.
    void Changed() {
        joined.Clear();
        if (!children.empty()) {
            children.clear();
        }
    }
};

EdiSegment::EdiSegment() {
    // Stores an empty tag, so that even a new segment has a NUL for Tag to point at.
    Reset();
}

EdiSegment::EdiSegment(const EdiSegment& other) : EdiSegment() {
    *this = other;
}

EdiSegment& EdiSegment::operator=(const EdiSegment& other) {
    if (this != &other) {
        RootObject::operator=(other);
        number_ = other.number_;
        useSchemaNames_ = other.useSchemaNames_;
        keepsRelease_ = other.keepsRelease_;
        delimiters_ = other.delimiters_;
        definition_ = other.definition_;
        text_ = other.text_;
        tagOffset_ = other.tagOffset_;
        tagLength_ = other.tagLength_;
        parts_ = other.parts_;
        starts_ = other.starts_;
        // These are only shortcuts for EnsureChild, which without them starts again at the first
        // child.
        lastChildren_ = {};
        extras_ = other.extras_ == nullptr ? nullptr : std::make_unique<Extras>(*other.extras_);
    }
    return *this;
}

EdiSegment::EdiSegment(EdiSegment&&) noexcept = default;
EdiSegment& EdiSegment::operator=(EdiSegment&&) noexcept = default;
EdiSegment::~EdiSegment() = default;

// Leaves the text without the NUL that every value needs: the caller fills it.
void EdiSegment::Clear() {
    // The delimiters and the choice of schema names are left as they are. The tag's offset and
    // length are also left, and are stale until SetTag runs.
    number_ = 0;
    keepsRelease_ = false;
    definition_ = nullptr;
    text_.clear();
    parts_.clear();
    starts_.clear();
    lastChildren_ = {};
    if (extras_ != nullptr) {
        extras_->Clear();
    }
}

void EdiSegment::Reset(const SchemaSegment* definition) {
    // Has to come before SetTag, which appends to the text: the tag of an emptied segment then
    // stands at offset 0.
    Clear();
    definition_ = definition;
    (void)SetTag(definition == nullptr ? std::string_view() : definition->GetTag());
}

int EdiSegment::SetTag(std::string_view tag) {
    const std::size_t length = tag.size();
    RETURN_IF_ERROR(StoreText(tag, tagOffset_));
    tagLength_ = length;
    if (extras_ != nullptr) {
        // Position names begin with the tag, so BEG01 would be wrong under a new one.
        extras_->positionNames.clear();
    }
    return 0;
}

std::string_view EdiSegment::GetTag() const {
    return definition_ == nullptr ? Tag() : std::string_view(definition_->name);
}

std::string_view EdiSegment::SegmentName() const {
    return extras_ == nullptr ? std::string_view("") : std::string_view(extras_->segmentName);
}

void EdiSegment::SetSegmentName(std::string_view name) {
    // An empty name is the default, so it is no reason to make the extras. If they exist, it has
    // to overwrite an earlier name.
    if (!name.empty() || extras_ != nullptr) {
        NeedExtras().segmentName = name;
    }
}

// Const readers come here as well, to fill caches and position names. Reading can therefore write,
// and two threads must not read the same segment at once without a lock.
EdiSegment::Extras& EdiSegment::NeedExtras() const {
    if (extras_ == nullptr) {
        extras_ = std::make_unique<Extras>();
    }
    return *extras_;
}

void EdiSegment::Changed() {
    if (extras_ != nullptr) {
        extras_->Changed();
    }
}

// --- Reading ---

EdiElement EdiSegment::GetElement(int index) const {
    if (index < 0 || index >= ElementCount()) {
        return {};
    }
    const auto element = static_cast<std::uint32_t>(index);
    // The handle is fixed to the repetition selected now. A later selection does not move it.
    return {this, element, SelectedPart(element)};
}

EdiElement EdiSegment::FindElementByName(std::string_view name) const {
    for (int i = 0; i < ElementCount(); ++i) {
        const EdiElement element = GetElement(i);
        if (EqualsNoCase(element.GetName(), name) || EqualsNoCase(element.Alias(), name)) {
            return element;
        }
    }
    return {};
}

bool EdiSegment::HasElement(std::string_view name) const {
    for (int i = 0; i < ElementCount(); ++i) {
        const EdiElement element = GetElement(i);
        // An empty element does not end the search, as a later one may have the same name and a
        // value.
        if (element.HasValue() && EqualsNoCase(element.GetName(), name)) {
            return true;
        }
    }
    return false;
}

bool EdiSegment::HasValueAt(int index) const {
    const EdiElement element = GetElement(index);
    return element && element.HasValue();
}

int EdiSegment::AppendElementText(int index, ByteString& out) const {
    const EdiElement element = GetElement(index);
    if (!element) {
        return ReportPosition(1011, index, {});
    }
    return out.Append(element.Value());
}

int EdiSegment::TrimmedElementCount() const {
    int count = ElementCount();
    while (count > 0) {
        // Goes from the end and stops at the first element that is required or has content, so
        // empty ones before it still count. With five optional elements of which only the third
        // has a value, the count is 3.
        const EdiElement last = GetElement(count - 1);
        if (!last.IsOptional() || last.TrimmedRepetitionCount() > 0) {
            break;
        }
        --count;
    }
    return count;
}

// Needs a part with children, which ValueOf checks before it calls. The result is kept under the
// part's index until the next change, so repeated reads do not join again.
std::string_view EdiSegment::JoinedTextOf(std::uint32_t part) const {
    JoinedTexts& texts = NeedExtras().joined;
    if (const JoinedTexts::Text* known = texts.Find(part)) {
        return known->View();
    }
    JoinedTexts::Text& text = texts.Add(part, delimiters_, keepsRelease_);
    const Part* const end = parts_.data() + parts_.size();
    // Stops the walk at the end of this part's children. For an element the lowest level is
    // kComponent rather than kRepetition, so its further repetitions are not joined in; for a
    // component it is kSubComponent.
    const std::uint32_t lowest = std::max<std::uint32_t>(parts_[part].level + 1, kComponent);
    for (const Part* each = &parts_[part + 1]; each != end && each->level >= lowest; ++each) {
        // A part deeper than the one before it is a first child and gets no separator of its own.
        // Components A, then one with B and C, then D give A:B&C:D when the separators are : and
        // &.
        const char separator = each->level > each[-1].level ? '\0'
                               : each->level == kComponent  ? delimiters_.componentSeparator
                                                            : delimiters_.subComponentSeparator;
        // EnsureChild copies a parent's text to its first child but leaves it in the parent too.
        // Taking both would put that value in twice.
        const bool isParent = each + 1 != end && each[1].level > each->level;
        texts.AppendValue(text, separator,
                          {text_.data() + each->offset, isParent ? 0 : std::size_t{each->length}});
    }
    return text.View();
}

// Steps from child to child with EndOfChildren, which passes over grandchildren. The reference
// holds until Changed, as adding lists for other parts to a map does not move this one.
const std::vector<std::uint32_t>& EdiSegment::ChildrenOf(std::uint32_t part) const {
    std::vector<std::uint32_t>& children = NeedExtras().children[part];
    if (children.empty()) {
        const std::uint32_t end = EndOfChildren(part);
        for (std::uint32_t child = part + 1; child < end; child = EndOfChildren(child)) {
            children.push_back(child);
        }
    }
    return children;
}

bool EdiSegment::HasContent(std::uint32_t part) const {
    const std::uint32_t end = EndOfChildren(part);
    // A part with children is judged by these alone, because its own text may be a leftover from
    // before they were added.
    for (std::uint32_t i = HasChildren(part) ? part + 1 : part; i < end; ++i) {
        if (parts_[i].length != 0 && !HasChildren(i)) {
            return true;
        }
    }
    return false;
}

std::string_view EdiSegment::GivenNameOf(std::uint32_t element) const {
    // A name set on this segment wins over the definition, and an empty one counts as not set.
    // Then comes the alias, if asked for, and last the id.
    if (extras_ != nullptr && element < extras_->ownNames.size() &&
        !extras_->ownNames[element].empty()) {
        return extras_->ownNames[element];
    }
    const SchemaElement* definition = ElementDefinition(element);
    if (definition != nullptr && useSchemaNames_ && !definition->alias.empty()) {
        return definition->alias;
    }
    return definition == nullptr ? std::string_view("") : std::string_view(definition->id);
}

std::string_view EdiSegment::NameOf(std::uint32_t element) const {
    const std::string_view given = GivenNameOf(element);
    if (!given.empty()) {
        return given;
    }
    std::vector<std::string>& names = NeedExtras().positionNames;
    // Makes room for all elements at once. Growing the list name by name would move the strings,
    // and views of short names handed out earlier would point to freed memory.
    if (names.size() < starts_.size()) {
        names.resize(starts_.size());
    }
    std::string& name = names[element];
    if (name.empty()) {
        name = MakePositionName(Tag(), static_cast<int>(element) + 1);
    }
    return name;
}

const SchemaElement* EdiSegment::ElementDefinition(std::uint32_t element) const {
    return definition_ == nullptr ? nullptr : definition_->GetElement(static_cast<int>(element));
}

// --- Changing ---

int EdiSegment::StoreText(std::string_view text, std::size_t& offset) {
    // Equality fails too, because the NUL needs a byte: with 10 bytes left, a text of 9 is the
    // longest that fits. The limit also keeps offsets and lengths within the 32 bits of a Part. On
    // failure nothing has changed.
    if (text.size() >= kMaxTextLength - text_.size()) {
        return ReportToOwner(kOutOfMemory);
    }
    const std::size_t start = text_.size();
    if (!text.empty()) {
        text_.append(text);
    }
    text_.push_back('\0');
    offset = start;
    return 0;
}

// The new value goes to the end of the text and the part is pointed at it. The old bytes stay
// unused until the text is emptied or replaced, so setting one value again and again makes the
// segment grow.
int EdiSegment::SetText(std::uint32_t part, std::string_view text) {
    const std::size_t length = text.size();
    std::size_t offset = 0;
    RETURN_IF_ERROR(StoreText(text, offset));
    parts_[part].offset = offset;
    parts_[part].length = length;
    Changed();
    return 0;
}

// Both steps that can fail come before the indexes are touched, so an error leaves parts, starts
// and cursors in step.
int EdiSegment::AddPart(std::uint32_t position, Level level, std::string_view text) {
    if (parts_.size() >= kMaxParts) {
        return ReportToOwner(kOutOfMemory);
    }
    const std::size_t length = text.size();
    std::size_t offset = 0;
    RETURN_IF_ERROR(StoreText(text, offset));
    if (position < PartCount()) {
        for (std::uint32_t& start : starts_) {
            // An element that started at the position now starts one later, which gives the new
            // part to the element before it. Starts 0, 1, 2 with an insertion at 2 become 0, 1, 3.
            start += start >= position ? 1 : 0;
        }
        if (extras_ != nullptr) {
            for (auto& [element, cursor] : extras_->cursors) {
                cursor.part += cursor.part >= position ? 1 : 0;
            }
        }
    }
    for (LastChild& last : lastChildren_) {
        // A new part at or before the remembered child may change its place or its index, so the
        // shortcut is dropped. One behind it changes neither, which lets EnsureChild keep its
        // place while it appends.
        last = position <= last.part ? LastChild() : last;
    }
    if (position == PartCount()) {
        parts_.push_back({offset, length, level});
    } else {
        parts_.insert(parts_.begin() + position, Part{offset, length, level});
    }
    Changed();
    return 0;
}

// A fault continues the sentence and so has to begin with a space. The position is given as the
// caller counts it, from 0, while names such as BEG01 count from 1.
int EdiSegment::ReportPosition(int code, int element, std::string_view fault) const {
    const std::string position = std::to_string(element);
    const std::string tag(Tag());
    return ReportToOwner(
        code, fault.empty()
                  ? "Segment " + tag + " does not have an element at position " + position
                  : "Element at position " + position + " in segment " + tag + std::string(fault));
}

int EdiSegment::EnsureElement(int element) {
    if (element < 0) {
        return ReportPosition(1011, element, {});
    }
    // Elements added before an error stay in the segment.
    while (ElementCount() <= element) {
        RETURN_IF_ERROR(AddElement());
    }
    return 0;
}

int EdiSegment::SetElementValue(int element, std::string_view value) {
    if (element == ElementCount()) {
        // Writers come here for almost every value.
        const SchemaElement* definition = ElementDefinition(static_cast<std::uint32_t>(element));
        if (definition == nullptr || !definition->IsComposite()) {
            return AddElement(value);
        }
    }
    RETURN_IF_ERROR(EnsureElement(element));
    const EdiElement target = GetElement(element);
    // Text set on a part that has components would never be read, since its value is joined from
    // them.
    if (target.IsComposite()) {
        return ReportPosition(1020, element, " is a composite structure.");
    }
    return SetText(target.part_, value);
}

int EdiSegment::ReportComponent(std::string_view element, int component) const {
    std::string message = "Element ";
    message.append(element).append(" does not have a component at position ");
    return ReportToOwner(1011, message + std::to_string(component));
}

// Makes the element, and checks that its definition has the component.
int EdiSegment::FindComponentParent(int element, int component, std::uint32_t& repetition) {
    RETURN_IF_ERROR(EnsureElement(element));
    const EdiElement target = GetElement(element);
    const SchemaElement* definition = target.Definition();
    if (definition != nullptr && !definition->IsComposite()) {
        return ReportPosition(1020, element, " is not a composite structure.");
    }
    // Without a definition there is no upper limit. With one of three components, 0 to 2 are
    // accepted.
    if (component < 0 || (definition != nullptr && component >= definition->ComponentCount())) {
        return ReportComponent(target.GetName(), component);
    }
    repetition = target.part_;
    return 0;
}

// Finds the child at the index, adding empty ones up to it, and answers its part. The parent must
// be the part directly above the level, and the index must not be negative. Setting component 2 of
// the plain value A to C gives the components A, empty and C.
int EdiSegment::EnsureChild(std::uint32_t parent, Level level, int index, std::uint32_t& child) {
    if (!HasChildren(parent)) {
        // A value that was set before becomes the first component.
        RETURN_IF_ERROR(AddPart(parent + 1, level, TextOf(parent)));
    }
    // Writers go from one component to the next, and there may be very many.
    LastChild& last = lastChildren_[level == kSubComponent ? 1 : 0];
    // The remembered child helps only for the same parent and an index at or behind it, because
    // the walk goes forward. Otherwise it begins at the first child, which stands directly behind
    // the parent.
    if (last.parent != parent || last.index > index || last.part == 0) {
        last = {parent, parent + 1, 0};
    }
    while (last.index < index) {
        const std::uint32_t next = EndOfChildren(last.part);
        // Reaching the end or a part of a higher level means that the parent has no further child.
        // The new one goes there, behind any sub-components of the child before it.
        if (next == PartCount() || parts_[next].level != level) {
            RETURN_IF_ERROR(AddPart(next, level, {}));
        }
        last.part = next;
        ++last.index;
    }
    child = last.part;
    return 0;
}

int EdiSegment::SetComponentValue(int element, int component, std::string_view value) {
    std::uint32_t repetition = 0;
    std::uint32_t part = 0;
    // Comes first because it may add the element, and the part it answers is the selected
    // repetition.
    RETURN_IF_ERROR(FindComponentParent(element, component, repetition));
    RETURN_IF_ERROR(EnsureChild(repetition, kComponent, component, part));
    return SetText(part, value);
}

int EdiSegment::SetSubComponentValue(int element, int component, int subComponent,
                                     std::string_view value) {
    std::uint32_t repetition = 0;
    std::uint32_t part = 0;
    RETURN_IF_ERROR(FindComponentParent(element, component, repetition));
    RETURN_IF_ERROR(EnsureChild(repetition, kComponent, component, part));
    const SchemaElement* definition = ElementDefinition(static_cast<std::uint32_t>(element));
    definition = definition == nullptr ? nullptr : definition->GetComponent(component);
    // The component exists by now, so a refused sub-component leaves it in place. Without a
    // definition for the component only negative positions are refused.
    if (subComponent < 0 ||
        (definition != nullptr && subComponent >= definition->ComponentCount())) {
        return ReportComponent(definition == nullptr ? "" : definition->id, subComponent);
    }
    std::uint32_t child = 0;
    RETURN_IF_ERROR(EnsureChild(part, kSubComponent, subComponent, child));
    return SetText(child, value);
}

int EdiSegment::AddRepetition(int element) {
    if (element < 0 || element >= ElementCount()) {
        return ReportPosition(1011, element, {});
    }
    const auto index = static_cast<std::uint32_t>(element);
    // This is where the next element begins, so the insertion moves that element and the cursors
    // behind it.
    const std::uint32_t position = EndOfElement(index);
    // The last one is mostly the selected one.
    const bool isLast = EndOfChildren(SelectedPart(index)) == position;
    // The count is taken before the part is added, and so is the index of the new one: with three
    // repetitions it is 3. If the last is selected, its index plus 1 gives the same without a
    // walk.
    const int repetition =
        isLast ? SelectedRepeat(element) + 1 : GetElement(element).RepetitionCount();
    RETURN_IF_ERROR(AddPart(position, kRepetition, {}));
    NeedExtras().cursors[index] = {repetition, position};
    return 0;
}

int EdiSegment::SetElementName(int element, std::string_view name) {
    RETURN_IF_ERROR(EnsureElement(element));
    std::vector<std::string>& names = NeedExtras().ownNames;
    if (names.size() <= static_cast<std::size_t>(element)) {
        names.resize(static_cast<std::size_t>(element) + 1);
    }
    names[static_cast<std::size_t>(element)] = name;
    return 0;
}

int EdiSegment::CopyElements(const EdiSegment& source) {
    // Needs a copy, because the text that Tag points into is replaced below.
    const std::string tag(Tag());
    if (extras_ != nullptr) {
        const std::string segmentName = std::move(extras_->segmentName);
        // Own names and selections belong to the elements that are being replaced. The segment
        // name does not, so it is saved and put back.
        extras_->Clear();
        extras_->segmentName = segmentName;
    }
    delimiters_ = source.delimiters_;
    keepsRelease_ = source.keepsRelease_;
    // The text is taken whole, with the source's tag in it, so the offsets in the parts still fit.
    // The own tag is stored again only if it differs.
    text_ = source.text_;
    parts_ = source.parts_;
    starts_ = source.starts_;
    tagOffset_ = source.tagOffset_;
    tagLength_ = source.tagLength_;
    return tag == Tag() ? 0 : SetTag(tag);
}

// The element must exist, as the index is not checked here.
void EdiSegment::RemoveElement(int element, bool keepsPlace) {
    const auto index = static_cast<std::uint32_t>(element);
    const std::uint32_t end = EndOfElement(index);
    // To keep the place, the first part stays as an empty value and only what follows it is
    // erased. With starts 0, 1, 4, removing element 1 leaves 0, 1, 2 if it keeps its place, and 0,
    // 1 if not.
    const std::uint32_t begin = starts_[index] + (keepsPlace ? 1 : 0);
    parts_[starts_[index]].length = 0;
    parts_.erase(parts_.begin() + begin, parts_.begin() + end);
    for (std::uint32_t& start : starts_) {
        start -= start >= end ? end - begin : 0;
    }
    if (extras_ != nullptr) {
        // Part indexes have moved, so the selections of all elements are dropped, not only that of
        // this one.
        extras_->cursors.clear();
        extras_->positionNames.clear();
    }
    Changed();
    if (keepsPlace) {
        return;
    }
    starts_.erase(starts_.begin() + index);
    if (extras_ != nullptr && index < extras_->ownNames.size()) {
        extras_->ownNames.erase(extras_->ownNames.begin() + index);
    }
}

int EdiSegment::AddElement(std::string_view value) {
    const std::uint32_t position = PartCount();
    RETURN_IF_ERROR(AddPart(position, kElement, value));
    // Follows the part, so that a failure leaves no start without one.
    starts_.push_back(position);
    return 0;
}

int EdiSegment::AddRepetition() {
    if (starts_.empty()) {
        RETURN_IF_ERROR(AddElement());
    }
    // Does not select the new repetition, unlike the overload that takes an element.
    return AddPart(PartCount(), kRepetition, {});
}

int EdiSegment::SetLastValue(std::string_view value) {
    if (starts_.empty()) {
        return AddElement(value);
    }
    return SetText(PartCount() - 1, value);
}

int EdiSegment::AddComponent(std::string_view value) {
    if (starts_.empty()) {
        RETURN_IF_ERROR(AddElement());
    }
    const auto element = static_cast<std::uint32_t>(starts_.size() - 1);
    const SchemaElement* definition = ElementDefinition(element);
    // Only the kind is checked, not how many components the definition has. The value of the
    // element itself does not become its first component here, so a caller adds that one as a
    // component too.
    if (definition != nullptr && !definition->IsComposite()) {
        std::string message = "Schema says element ";
        message.append(NameOf(element));
        return ReportToOwner(1099, message + " is simple, but document contains composites.");
    }
    return AddPart(PartCount(), kComponent, value);
}

int EdiSegment::AddSubComponent(std::string_view value) {
    // The caller must have added the component first, since none is made here.
    return AddPart(PartCount(), kSubComponent, value);
}

// --- What a host selected ---

std::uint32_t EdiSegment::SelectedPart(std::uint32_t element) const {
    if (extras_ != nullptr) {
        const auto cursor = extras_->cursors.find(element);
        if (cursor != extras_->cursors.end()) {
            return cursor->second.part;
        }
    }
    // An element without a cursor is at its first repetition.
    return starts_[element];
}

std::string_view EdiSegment::SelectedValue(std::uint32_t element) const {
    return ValueOf(SelectedPart(element));
}

int EdiSegment::SelectRepeat(int element, int repetition) {
    EdiElement target = GetElement(element);
    int reached = target ? SelectedRepeat(element) : 0;
    // Handles can only go forward, so a smaller index starts again at the first repetition. From 2
    // to 4 takes two steps, and from 2 to 1 takes one step from the start.
    if (target && repetition < reached) {
        target = target.FirstRepetition();
        reached = 0;
    }
    // Going on from the selected one keeps a host's loop over all repetitions linear.
    while (target && reached < repetition) {
        target = target.NextRepetition();
        ++reached;
    }
    if (!target || repetition < 0) {
        return ReportToOwner(1022, "Invalid repeat index value.");
    }
    // Written only on success, so a refused index keeps the old selection. The component is left
    // out and so goes back to none, even if the same repetition is selected again.
    NeedExtras().cursors[target.element_] = {repetition, target.part_};
    return 0;
}

int EdiSegment::SelectedRepeat(int element) const {
    if (extras_ == nullptr || element < 0) {
        return 0;
    }
    const auto cursor = extras_->cursors.find(static_cast<std::uint32_t>(element));
    return cursor == extras_->cursors.end() ? 0 : cursor->second.repetition;
}

int EdiSegment::SelectComponent(int element, int component) {
    const EdiElement target = GetElement(element);
    if (!target || component < 0 || component >= target.ComponentCount()) {
        // By its id, whatever names the host asked for.
        const bool useSchemaNames = std::exchange(useSchemaNames_, false);
        const std::string name(target ? target.GetName() : std::string_view());
        useSchemaNames_ = useSchemaNames;
        return ReportComponent(name, component);
    }
    // The repetition is carried over because the whole cursor is written anew.
    const int repetition = SelectedRepeat(element);
    NeedExtras().cursors[target.element_] = {repetition, target.part_, component};
    return 0;
}

int EdiSegment::SelectedComponent(int element) const {
    if (extras_ == nullptr || element < 0) {
        return Extras::kNone;
    }
    const auto cursor = extras_->cursors.find(static_cast<std::uint32_t>(element));
    return cursor == extras_->cursors.end() ? Extras::kNone : cursor->second.component;
}
