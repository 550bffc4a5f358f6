// The handles that read a segment.
#include "edi/engine/segments/EdiSegment.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Up to here counting is quicker than a list. A waveform has tens of thousands.
constexpr int kFewComponents = 32;

// What the schema does not describe cannot be missed, so no definition counts as optional.
bool IsOptionalDefinition(const SchemaElement* definition) {
    return definition == nullptr || definition->IsOptional();
}

// The last that counts has content, or must be there in a parent that must.
template <class HasContent>
int CountWithoutEmptyEnd(EdiComponentValue child, bool isParentOptional, HasContent hasContent) {
    int count = 0;
    // Positions count from 1, so the position of the last child that counts is also the result.
    // The walk goes to the end because a later child may still count: of the five optional
    // components in "A::B::" the third is the last with content, which gives 3 and keeps the gap
    // in the middle.
    for (int position = 1; child; child = child.Next(), ++position) {
        if (hasContent(child) || (!isParentOptional && !IsOptionalDefinition(child.Definition()))) {
            count = position;
        }
    }
    return count;
}

}  // namespace

// --- EdiComponentValue ---

const SchemaElement* EdiComponentValue::FindDefinition() const {
    // parent_ is the definition of what encloses this component and must not be null here. A
    // parent that is not composite describes no components, hence the null.
    return parent_->IsComposite() ? parent_->GetComponent(index_) : nullptr;
}

std::string_view EdiComponentValue::GetName() const {
    const SchemaElement* definition = Definition();
    if (definition == nullptr) {
        return "";
    }
    // An alias is used only when the segment asks for schema names and the schema has one;
    // otherwise the id stands in.
    return segment_->useSchemaNames_ && !definition->alias.empty() ? definition->alias
                                                                   : definition->id;
}

bool EdiComponentValue::IsComposite() const {
    const SchemaElement* definition = Definition();
    // The schema decides when it knows the component, even against the data; without a definition,
    // subcomponents in the data decide.
    return definition != nullptr ? definition->IsComposite() : SubComponentCount() > 0;
}

int EdiComponentValue::SubComponentCount() const {
    int count = 0;
    for (EdiComponentValue child = FirstSubComponent(); child; child = child.Next()) {
        ++count;
    }
    return count;
}

int EdiComponentValue::TrimmedSubComponentCount() const {
    return CountWithoutEmptyEnd(
        FirstSubComponent(), IsOptionalDefinition(Definition()),
        [this](const EdiComponentValue& child) { return segment_->HasContent(child.part_); });
}

// --- EdiElement ---

std::string_view EdiElement::GetName() const {
    return segment_->NameOf(element_);
}

std::string_view EdiElement::GivenName() const {
    return segment_->GivenNameOf(element_);
}

std::string_view EdiElement::Alias() const {
    const SchemaElement* definition = Definition();
    // Both branches are made views on purpose: mixing a literal with a string could create a
    // temporary that the returned view would outlive.
    return definition == nullptr ? std::string_view("") : std::string_view(definition->alias);
}

const SchemaElement* EdiElement::Definition() const {
    return segment_->ElementDefinition(element_);
}

bool EdiElement::IsComposite() const {
    const SchemaElement* definition = Definition();
    return definition != nullptr ? definition->IsComposite() : segment_->HasChildren(part_);
}

bool EdiElement::IsOptional() const {
    return IsOptionalDefinition(Definition());
}

int EdiElement::RepetitionCount() const {
    int count = 0;
    // Counting starts at the first repetition, not at this one, so the answer is the same from
    // whichever repetition it is asked.
    for (EdiElement each = FirstRepetition(); each; each = each.NextRepetition()) {
        ++count;
    }
    return count;
}

bool EdiElement::HasValue() const {
    // Two empty components already make a text: their separator.
    return segment_->HasContent(part_) || segment_->EndOfChildren(part_) > part_ + 2;
}

EdiComponentValue EdiElement::FirstComponent() const {
    const SchemaElement* definition = Definition();
    if (segment_->HasChildren(part_)) {
        return {segment_, part_ + 1, definition, 0};
    }
    // A composite written without any component separator has no children, so the element's own
    // part stands for its first component. An empty one gives an empty handle.
    const bool standsForOne =
        definition != nullptr && definition->IsComposite() && segment_->parts_[part_].length != 0;
    return standsForOne ? EdiComponentValue(segment_, part_, definition, 0) : EdiComponentValue();
}

EdiComponentValue EdiElement::GetComponent(int index) const {
    // High indexes are looked up in a list of the children, where stepping would cost more with
    // each index. A negative index or one past the end gives an empty handle on either way.
    if (index >= kFewComponents) {
        const std::vector<std::uint32_t>& children = segment_->ChildrenOf(part_);
        return static_cast<std::size_t>(index) < children.size()
                   ? EdiComponentValue(segment_, children[index], Definition(), index)
                   : EdiComponentValue();
    }
    EdiComponentValue child = index < 0 ? EdiComponentValue() : FirstComponent();
    for (; child && index > 0; --index) {
        child = child.Next();
    }
    return child;
}

int EdiElement::ComponentCount() const {
    int count = 0;
    for (EdiComponentValue child = FirstComponent(); child; child = child.Next()) {
        // The 33rd component switches to the list, whose size is the full count, so what was
        // counted so far is dropped.
        if (++count > kFewComponents) {
            return static_cast<int>(segment_->ChildrenOf(part_).size());
        }
    }
    return count;
}

bool EdiElement::HasComponent(std::string_view name) const {
    for (EdiComponentValue child = FirstComponent(); child; child = child.Next()) {
        // An empty component counts as absent. The name compared is that of GetName, so it follows
        // the segment's choice between alias and id.
        if (!child.Value().empty() && EqualsNoCase(child.GetName(), name)) {
            return true;
        }
    }
    return false;
}

int EdiElement::TrimmedComponentCount() const {
    return CountWithoutEmptyEnd(
        FirstComponent(), IsOptional(),
        [this](const EdiComponentValue& child) { return segment_->HasContent(child.part_); });
}

int EdiElement::TrimmedRepetitionCount() const {
    int count = 0;
    int position = 0;
    for (EdiElement each = FirstRepetition(); each; each = each.NextRepetition()) {
        ++position;
        // The two kinds need different tests: HasValue is true for a composite of two empty
        // components, whereas here such a repetition counts only if one of them must be there. For
        // the plain repetitions "A", "", "B" and "" the result is 3.
        if (each.IsComposite() ? each.TrimmedComponentCount() > 0 : each.HasValue()) {
            count = position;
        }
    }
    return count;
}
