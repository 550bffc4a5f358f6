/*
 * Holds the tree of a schema: nodes with their elements, code lists and names. Loaders first build
 * it through the Add methods and AdoptChild; Freeze then works out, from the bottom up, what the
 * search for a matching node needs. Code lists have a Freeze of their own, which builds a sorted
 * index; until then they answer by a plain scan. Changes to tags or children after freezing leave
 * the derived values stale.
 */
#include "edi/schema/SchemaModel.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::array<std::string_view, 10> kDataTypeNames = {"None", "ID", "A", "AN", "N",
                                                             "DT",   "TM", "R", "B",  "Composite"};
// The names are indexed by the value of the enum, so a type added at its end needs a name here.
// The check covers the count, not the order.
static_assert(kDataTypeNames.size() == static_cast<std::size_t>(SchemaDataType::Composite) + 1);

void DescribeValue(SchemaElement& element, SchemaDataType type, int minLength, int maxLength,
                   bool optional, std::string_view description) {
    element.description = description;
    element.minOccurs = optional ? 0 : 1;
    element.dataType = type;
    element.minLength = minLength;
    element.maxLength = maxLength;
}

// In the order of the texts.
std::uint64_t FirstBytes(std::string_view text) {
    // "AB" becomes 0x4142000000000000. Padding with zeros at the end makes the numbers sort as the
    // texts do, and the cast to unsigned keeps bytes above 127 from turning negative.
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < 8; ++i) {
        bytes = bytes << 8 | (i < text.size() ? static_cast<unsigned char>(text[i]) : 0);
    }
    return bytes;
}

}  // namespace

std::string_view DataTypeName(SchemaDataType type) {
    const auto index = static_cast<std::size_t>(type);
    return index < kDataTypeNames.size() ? kDataTypeNames[index] : "";
}

SchemaDataType ParseDataTypeName(std::string_view name) {
    for (const SchemaDataType type :
         {SchemaDataType::DT, SchemaDataType::TM, SchemaDataType::R, SchemaDataType::ID,
          SchemaDataType::AN, SchemaDataType::A, SchemaDataType::B}) {
        if (EqualsNoCase(name, DataTypeName(type))) {
            return type;
        }
    }
    // Whatever follows the N is ignored, so "N0" and "n2" both give N.
    const bool numeric = !name.empty() && ToUpperAscii(name[0]) == 'N';
    return numeric ? SchemaDataType::N : SchemaDataType::None;
}

// --- SchemaCodeList ---

void SchemaCodeList::Add(std::string_view code, std::string_view description) {
    entries_.push_back({std::string(code), std::string(description)});
    // An empty index no longer matches the number of entries, which sends Contains back to the
    // plain scan until the next Freeze.
    sorted_.clear();
}

// With `unique`, a code that is already there gives 1099 and leaves the list as it was. That check
// scans all entries, so its cost grows with the list.
int SchemaCodeList::Add(std::string_view code, std::string_view description, bool unique) {
    constexpr int kCodeTwice = 1099;
    if (unique && std::ranges::find(entries_, code, &Entry::code) != entries_.end()) {
        return kCodeTwice;
    }
    Add(code, description);
    return 0;
}

// A code may occur several times; the first entry with a description wins. With a code length of
// 2, "ABCD" is looked up as "AB".
std::string_view SchemaCodeList::Describe(std::string_view code) const {
    code = codeLength_ == 0 ? code : code.substr(0, codeLength_);
    for (const Entry& entry : entries_) {
        if (entry.code == code && !entry.description.empty()) {
            return entry.description;
        }
    }
    return "";
}

// Every coded value of a document is looked up here, often among a thousand codes. The search over
// first bytes has no branch to mispredict, and its result rarely leaves a doubt.
bool SchemaCodeList::Contains(std::string_view code) const {
    code = codeLength_ == 0 ? code : code.substr(0, codeLength_);
    if (sorted_.size() != entries_.size()) {
        return std::any_of(entries_.begin(), entries_.end(),
                           [code](const Entry& entry) { return entry.code == code; });
    }
    const std::uint64_t wanted = FirstBytes(code);
    const std::uint64_t* first = firstBytes_.data();
    // Finds the first number that is not below `wanted`, which stays between `first` and `first +
    // count`. For 10, 20, 30 and wanted 30, half is 2 and 20 is smaller, so `first` moves to 30;
    // the next round compares 30 with itself and stays, giving index 2.
    for (std::size_t count = firstBytes_.size(); count > 0;) {
        const std::size_t half = (count + 1) / 2;
        first += first[half - 1] < wanted ? half : 0;
        count -= half;
    }
    const auto index = static_cast<std::size_t>(first - firstBytes_.data());
    // The index is tested first, because `first` points past the end when all numbers are smaller.
    if (index == sorted_.size() || *first != wanted) {
        return false;
    }
    // Codes that share their first eight bytes, such as "ABCDEFGH1" and "ABCDEFGH2", have equal
    // numbers. If the first of them is not the wanted one, the full texts decide.
    return entries_[sorted_[index]].code == code || ContainsLong(code);
}

bool SchemaCodeList::ContainsLong(std::string_view code) const {
    const auto found = std::lower_bound(sorted_.begin(), sorted_.end(), code,
                                        [this](std::uint32_t index, std::string_view wanted) {
                                            return entries_[index].code < wanted;
                                        });
    return found != sorted_.end() && entries_[*found].code == code;
}

// Sorts indexes instead of entries, so that the entries keep the order in which they were added:
// B, A, C gives 1, 0, 2. `firstBytes_` runs parallel to `sorted_`, and Contains relies on that.
void SchemaCodeList::Freeze() {
    sorted_.resize(entries_.size());
    std::iota(sorted_.begin(), sorted_.end(), 0U);
    std::sort(sorted_.begin(), sorted_.end(), [this](std::uint32_t a, std::uint32_t b) {
        return entries_[a].code < entries_[b].code;
    });
    firstBytes_.clear();
    for (const std::uint32_t index : sorted_) {
        firstBytes_.push_back(FirstBytes(entries_[index].code));
    }
}

// --- SchemaRule and SchemaElement ---

void SchemaRule::AddSubject(std::string_view name) {
    if (!name.empty()) {
        subjects.emplace_back(name);
    }
}

std::int64_t SchemaElement::GetMaxLength() const {
    if (!IsComposite()) {
        return maxLength;
    }
    // The sum has 64 bits, since several large component lengths could overflow an int.
    std::int64_t sum = 0;
    for (const SchemaElement& component : components) {
        sum += component.GetMaxLength();
    }
    return sum;
}

// Code lists are compared by their size alone, and a missing list equals an empty one. For
// composites the components decide, in order, instead of type and lengths.
bool SchemaElement::Equals(const SchemaElement& other) const {
    const auto codeCount = [](const SchemaElement& element) {
        return element.codes == nullptr ? 0 : element.codes->Count();
    };
    if (kind != other.kind || id != other.id || alias != other.alias ||
        description != other.description || minOccurs != other.minOccurs ||
        maxOccurs != other.maxOccurs) {
        return false;
    }
    if (!IsComposite()) {
        return dataType == other.dataType && minLength == other.minLength &&
               maxLength == other.maxLength && codeCount(*this) == codeCount(other);
    }
    return std::equal(components.begin(), components.end(), other.components.begin(),
                      other.components.end(),
                      [](const SchemaElement& a, const SchemaElement& b) { return a.Equals(b); });
}

// The id of the component is derived from this element's id, which must therefore be set before:
// the first component of C040 becomes C040.1.
SchemaElement& SchemaElement::AddComponent(SchemaDataType type, int minimum, int maximum,
                                           bool optional, std::string_view text) {
    SchemaElement& added = components.emplace_back();
    added.id = id + "." + std::to_string(components.size());
    DescribeValue(added, type, minimum, maximum, optional, text);
    return added;
}

// --- SchemaNode ---

SchemaNode::SchemaNode(const SchemaNode& other)
    : name(other.name),
      minOccurs(other.minOccurs),
      maxOccurs(other.maxOccurs),
      position(other.position),
      notUsed(other.notUsed),
      notes(other.notes),
      kind_(other.kind_) {
    // Clone keeps the actual kind of each child, and AdoptChild points it to the new parent. The
    // packed tag and the choice flag are not copied, so a copy needs its own Freeze.
    for (const auto& child : other.children_) {
        AdoptChild(child->Clone());
    }
}

void SchemaNode::AdoptChild(std::unique_ptr<SchemaNode> child) {
    child->parent_ = this;
    children_.push_back(std::move(child));
}

const SchemaSegment* SchemaNode::FirstSegment() const {
    // Follows the first child at each level, so it gives null when that path ends without a
    // segment, even if a later sibling has one.
    const SchemaNode* node = this;
    while (node != nullptr && node->kind_ != SchemaNodeKind::Segment) {
        node = node->Child(0);
    }
    return static_cast<const SchemaSegment*>(node);
}

// A loop or choice goes by the tag of its first segment, a transaction set by none. A segment
// without a tag uses its name.
std::string_view SchemaNode::GetTag() const {
    const SchemaSegment* segment =
        kind_ == SchemaNodeKind::TransactionSet ? nullptr : FirstSegment();
    if (segment == nullptr) {
        return "";
    }
    return segment->tag.empty() ? segment->name : segment->tag;
}

std::string SchemaNode::GetDisplayText() const {
    std::string text(GetTag());
    // An optional loop that starts with N1 and may occur ten times reads "{ N1[0,10] }".
    text += "[" + std::to_string(minOccurs) + "," + std::to_string(maxOccurs) + "]";
    return IsLoopOrChoice() ? "{ " + text + " }" : text;
}

const SchemaNode* SchemaNode::FindByPath(std::string_view path) const {
    const SchemaNode* node = this;
    while (node != nullptr) {
        if (path.starts_with('/')) {
            path.remove_prefix(1);
        }
        const std::size_t slash = path.find('/');
        const std::string_view head = path.substr(0, slash);
        const auto find = [node](auto matches) -> const SchemaNode* {
            const auto& children = node->children_;
            const auto found = std::find_if(children.begin(), children.end(), matches);
            return found == children.end() ? nullptr : found->get();
        };
        // A name beats a tag at each level, even when a child with that tag comes earlier. Among
        // equal tags the first child is taken.
        const SchemaNode* next = find([head](const auto& child) { return child->name == head; });
        if (next == nullptr) {
            next = find([head](const auto& child) { return child->GetTag() == head; });
        }
        node = next;
        // A slash at the very end adds no level, so "A/B/" finds the same node as "A/B".
        if (slash == std::string_view::npos || slash + 1 == path.size()) {
            break;
        }
        // The slash itself stays and is dropped at the start of the next round: "/A/B" goes on as
        // "/B".
        path.remove_prefix(slash);
    }
    return node;
}

const SchemaSegment* SchemaNode::FindSegmentByPath(std::string_view path) const {
    const SchemaNode* node = FindByPath(path);
    return node != nullptr && node->kind_ == SchemaNodeKind::Segment
               ? static_cast<const SchemaSegment*>(node)
               : nullptr;
}

void SchemaNode::Freeze() {
    packedTag_ = PackTag(GetTag());
    for (const auto& child : children_) {
        child->Freeze();
    }
    // Reads the flag of the first child, so the children must be frozen before. A loop within a
    // loop that starts with a choice passes the flag up through both.
    beginsWithChoice_ =
        kind_ == SchemaNodeKind::Choice ||
        (kind_ == SchemaNodeKind::Loop && !children_.empty() && children_[0]->beginsWithChoice_);
}

// Any child can begin a choice, and the first match wins; other nodes can begin only with their
// first child. Gives the index of that child, or -1.
int SchemaNode::FindStart(std::uint64_t packedTag, std::string_view tag) const {
    const int candidates =
        kind_ == SchemaNodeKind::Choice ? ChildCount() : std::min(1, ChildCount());
    for (int i = 0; i < candidates; ++i) {
        if (children_[i]->StartsWith(packedTag, tag)) {
            return i;
        }
    }
    return -1;
}

// --- The kinds of nodes ---

SchemaElement& SchemaSegment::AddSimpleElement(std::string_view id, SchemaDataType type,
                                               int minLength, int maxLength, bool optional,
                                               std::string_view description) {
    SchemaElement& added = elements_.emplace_back();
    added.id = id;
    DescribeValue(added, type, minLength, maxLength, optional, description);
    return added;
}

SchemaElement& SchemaSegment::AddComposite(std::string_view id, bool optional,
                                           std::string_view description) {
    SchemaElement& added = elements_.emplace_back();
    added.id = id;
    added.description = description;
    added.minOccurs = optional ? 0 : 1;
    added.kind = SchemaElementKind::Composite;
    return added;
}

int SchemaSegment::GetRecordLength() const {
    // A record with a field of any length ends at its line's end.
    constexpr std::int64_t kMaxRecordLength = 65536;
    std::int64_t sum = 0;
    for (const SchemaElement& element : Elements()) {
        const std::int64_t length = element.GetMaxLength();
        // Comparing with what is left keeps the sum within the limit: after 65000, a field of 600
        // gives -1. The result therefore fits an int.
        if (length < 0 || length > kMaxRecordLength - sum) {
            return -1;
        }
        sum += length;
    }
    return static_cast<int>(sum);
}

std::unique_ptr<SchemaNode> SchemaSegment::Clone() const {
    return std::unique_ptr<SchemaNode>(new SchemaSegment(*this));
}
std::unique_ptr<SchemaNode> SchemaLoop::Clone() const {
    return std::unique_ptr<SchemaNode>(new SchemaLoop(*this));
}
std::unique_ptr<SchemaNode> SchemaChoice::Clone() const {
    return std::unique_ptr<SchemaNode>(new SchemaChoice(*this));
}
std::unique_ptr<SchemaNode> SchemaTransactionSet::Clone() const {
    return std::unique_ptr<SchemaNode>(new SchemaTransactionSet(*this));
}

// --- Names ---

std::string MakePositionName(std::string_view tag, int position) {
    std::string name(tag);
    // Positions below ten get two digits: N1 at 5 gives N105, and at 12 gives N112. A negative
    // position keeps its sign and gets no zero.
    name += position >= 0 && position < 10 ? "0" : "";
    name += std::to_string(position);
    return name;
}

// Counts each base separately, starting at 1. Three calls with N1 give N1, N1_2 and N1_3, or N11,
// N12 and N13 with `numberAll`. Both styles advance the same counter.
std::string UniqueNames::Make(std::string_view base, bool numberAll) {
    int& count = counts_[std::string(base)];
    ++count;
    std::string name(base);
    if (numberAll) {
        name += std::to_string(count);
    } else if (count > 1) {
        name += "_" + std::to_string(count);
    }
    return name;
}
