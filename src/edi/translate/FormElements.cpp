/*
 * Collects the parts of one segment in a flat list and then lays them out as elements,
 * repetitions, components and sub-components. Open, AddText and Close must nest; they append each
 * name and its text to one shared string and record where each part ends, so that a loop can step
 * over everything inside a part. Close settles whether a part is composite, and AddTo and
 * LeavesGaps rely on that, so they need all parts closed. Both place parts by the same forward
 * search through the schema.
 */
#include "edi/translate/FormElements.h"

#include "edi/schema/SchemaModel.h"
#include "edi/translate/XmlNames.h"
#include "runtime/codec/Base64.h"
#include "runtime/text/TextHelpers.h"

namespace {

bool IsBlank(std::string_view text) {
    return text.empty() || Trimmed(text).empty();
}

bool Names(std::string_view name, const SchemaElement& definition) {
    // The check for an empty name keeps a nameless part from equalling a definition that has no
    // id.
    return (!name.empty() && name == definition.id) || IsElementNameOf(name, definition.id) ||
           IsElementNameOf(name, definition.alias);
}

const std::vector<SchemaElement>* ComponentsAt(const std::vector<SchemaElement>* definitions,
                                               std::size_t position) {
    // Null means that the parts inside are placed by their order alone.
    return definitions != nullptr && position < definitions->size()
               ? &(*definitions)[position].components
               : nullptr;
}

}  // namespace

// --- Reading ---

void FormElements::Clear() {
    parts_.clear();
    open_.clear();
    texts_.clear();
}

bool FormElements::Open(std::string_view name) {
    if (!open_.empty()) {
        // Blank text before the first child is the layout of the document and is tolerated.
        if (!IsBlank(TextOf(open_.back()))) {
            return false;
        }
        ++parts_[open_.back()].children;
    }
    open_.push_back(parts_.size());
    parts_.push_back({.name = texts_.size(), .nameLength = name.size()});
    texts_.append(name);
    return true;
}

bool FormElements::AddText(std::string_view text) {
    Part& part = parts_[open_.back()];
    // Once a child exists its name follows in texts_, so the parent's text can't grow any more.
    // Blanks between children are dropped.
    if (part.children > 0) {
        return IsBlank(text);
    }
    part.textLength += text.size();
    texts_.append(text);
    return true;
}

bool FormElements::Close() {
    const std::size_t index = open_.back();
    open_.pop_back();
    Part& part = parts_[index];
    // Must be set before IsCodeWithDescription, which reads it.
    part.end = parts_.size();
    // Encoded text is left out here because Decode trims it itself.
    if (part.isBinary && !part.isEncoded && part.children == 0) {
        CutBlanks(index);
    }
    if (part.isEncoded && !Decode(part)) {
        return false;
    }
    part.isComposite = part.isComposite || (part.children > 0 && !IsCodeWithDescription(index));
    // The part is already popped: with no part left open it was an element, with one a component,
    // with two a sub-component.
    return open_.size() < 2 || !HasParts(index);  // a sub-component has none
}

int FormElements::OpenElement() const {
    int number = 1;
    // Hops from element to element over closed parts. With two elements before the open one the
    // result is 3.
    for (std::size_t i = 0; i < open_.front(); i = parts_[i].end) {
        ++number;
    }
    return open_.size() == 1 ? number : 0;
}

void FormElements::CutBlanks(std::size_t binary) {
    Part& part = parts_[binary];
    std::uint64_t length = 0;
    // The blanks stay if the length in the part before counts them. With "5" there and seven bytes
    // of text, the blanks around it go. The length is not enforced on what remains.
    if (binary == 0 || !ParseDecimalU64(Trimmed(TextOf(binary - 1)), length) ||
        length != part.textLength) {
        const std::string kept(Trimmed(TextOf(binary)));
        texts_.replace(part.name + part.nameLength, part.textLength, kept);
        part.textLength = kept.size();
    }
}

// The text of a part without children is the last of all.
bool FormElements::Decode(Part& part) {
    const std::size_t start = part.name + part.nameLength;
    ByteString bytes(Trimmed(std::string_view(texts_).substr(start)));
    if (part.children > 0 || !IsBase64Content(bytes.View()) ||
        bytes.Base64DecodeInPlace(false) != 0) {
        return false;
    }
    texts_.replace(start, part.textLength, bytes.View());
    part.textLength = bytes.View().size();
    return true;
}

bool FormElements::IsCodeWithDescription(std::size_t part) const {
    // An end three further on means that neither child has parts of its own.
    return parts_[part].children == 2 && parts_[part].end == part + 3 &&
           NameOf(part + 1) == "Code" && NameOf(part + 2) == "Value";
}

// Of a part without parts. A code with its description counts as the code.
std::string_view FormElements::ValueOf(std::size_t part) const {
    // The part after a code with description is its "Code" child. Blanks in an empty composite are
    // layout and give no value, while those of a simple element are kept.
    const std::string_view text = TextOf(parts_[part].children > 0 ? part + 1 : part);
    return parts_[part].isComposite && IsBlank(text) ? std::string_view() : text;
}

// --- Positions ---

bool FormElements::Repeats(std::size_t element, std::size_t before) const {
    // Callers start with both indexes equal, so the first element repeats nothing. Only direct
    // neighbours count: in A, B, A the last is a new element.
    return element != before && !parts_[element].isSeparate &&
           parts_[element].isComposite == parts_[before].isComposite &&
           NameOf(element) == NameOf(before);
}

// The first position from `next` on that has the part's name; else `next`.
std::size_t FormElements::PositionOf(std::size_t part, const Definitions* definitions,
                                     std::size_t next) const {
    // The search never goes back, so a name whose position has passed takes the next free one.
    for (std::size_t i = next; definitions != nullptr && i < definitions->size(); ++i) {
        if (Names(NameOf(part), (*definitions)[i])) {
            return i;
        }
    }
    return next;
}

bool FormElements::LeavesGaps(const SchemaSegment& definition) const {
    return LeavesGaps(0, parts_.size(), definition.Elements(), true);
}

bool FormElements::LeavesGaps(std::size_t first, std::size_t end, const Definitions& definitions,
                              bool areElements) const {
    // Goes through the parts as AddTo does, but stops at the first that would skip a position.
    // Until then `next` grows by one per element.
    std::size_t next = 0;
    for (std::size_t i = first, before = first; i < end; before = i, i = parts_[i].end) {
        if (!areElements || !Repeats(i, before)) {
            if (PositionOf(i, &definitions, next) != next) {
                return true;
            }
            ++next;
        }
        // The part just placed stands at next - 1; a repetition shares the position of the element
        // before it.
        const Definitions* inner = HasParts(i) ? ComponentsAt(&definitions, next - 1) : nullptr;
        if (inner != nullptr && LeavesGaps(i + 1, parts_[i].end, *inner, false)) {
            return true;
        }
    }
    return false;
}

// --- Building ---

int FormElements::AddTo(EdiSegment& segment, const SchemaSegment* definition) const {
    const Definitions* definitions = definition == nullptr ? nullptr : &definition->Elements();
    std::size_t next = 0;
    for (std::size_t i = 0, before = 0; i < parts_.size(); before = i, i = parts_[i].end) {
        // A part with parts is added empty, and AddComponents then fills it.
        const std::string_view value = HasParts(i) ? std::string_view() : ValueOf(i);
        if (Repeats(i, before)) {
            RETURN_IF_ERROR(segment.AddRepetition());
            RETURN_IF_ERROR(value.empty() ? 0 : segment.SetLastValue(value));
        } else {
            // Fills the skipped positions with empty elements. With next = 1 and position 3,
            // elements 1 and 2 are empty, 3 gets the value, and next ends as 4.
            for (const std::size_t position = PositionOf(i, definitions, next); next <= position;
                 ++next) {
                RETURN_IF_ERROR(segment.AddElement(next == position ? value : std::string_view()));
            }
        }
        if (HasParts(i)) {
            RETURN_IF_ERROR(AddComponents(i, ComponentsAt(definitions, next - 1), false, segment));
        }
    }
    return 0;
}

int FormElements::AddComponents(std::size_t parent, const Definitions* definitions,
                                bool areSubComponents, EdiSegment& segment) const {
    // A lone component that belongs further back doesn't qualify, as it needs empty components
    // before it.
    if (!areSubComponents && parts_[parent].children == 1 && !HasParts(parent + 1) &&
        PositionOf(parent + 1, definitions, 0) == 0) {
        // As EDI text is read: a value without separators stands for its only component.
        return segment.SetLastValue(ValueOf(parent + 1));
    }
    std::size_t next = 0;
    for (std::size_t i = parent + 1; i < parts_[parent].end; i = parts_[i].end) {
        for (const std::size_t position = PositionOf(i, definitions, next); next <= position;
             ++next) {
            const std::string_view value =
                next == position && !HasParts(i) ? ValueOf(i) : std::string_view();
            RETURN_IF_ERROR(areSubComponents ? segment.AddSubComponent(value)
                                             : segment.AddComponent(value));
        }
        if (HasParts(i)) {
            // The recursion ends here, since Close has refused sub-components with parts.
            RETURN_IF_ERROR(AddComponents(i, ComponentsAt(definitions, next - 1), true, segment));
        }
    }
    return 0;
}
