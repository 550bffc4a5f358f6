// The schema of one transaction set: loops, choices and segments in document order, and the
// elements of each segment. All schema formats end up in these classes.
//
// A loader builds the tree with moves: each node owns its children. SchemaSet then freezes it
// (Freeze) and shares it as constant, so that readers, writers and threads can use it at once.
// Texts are std::string, since elements lie contiguously and are copied between segments.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

enum class SchemaNodeKind : int { TransactionSet, Segment, Loop, Choice };
enum class SchemaElementKind : int { Simple = 1, Composite = 2 };
enum class SchemaDataType : int { None, ID, A, AN, N, DT, TM, R, B, Composite };

// "ID", "AN" and so on; empty for an unknown number.
std::string_view DataTypeName(SchemaDataType type);
// N, N0, N2 and whatever else begins with "N" are numeric; an unknown name gives None.
SchemaDataType ParseDataTypeName(std::string_view name);

// The first eight bytes of a tag, for quick comparisons: tags differ when these do.
constexpr std::uint64_t PackTag(std::string_view tag) {
    std::uint64_t packed = 0;
    for (std::size_t i = 0; i < tag.size() && i < 8; ++i) {
        packed |= std::uint64_t{static_cast<unsigned char>(tag[i])} << (8 * i);
    }
    return packed;
}

// The values that an element may have, with descriptions for some. One list may serve many
// elements.
class SchemaCodeList {
public:
    void Add(std::string_view code, std::string_view description = {});
    // With `unique`, a code that is there already gives 1099 and adds nothing.
    [[nodiscard]] int Add(std::string_view code, std::string_view description, bool unique);
    int Count() const { return static_cast<int>(entries_.size()); }
    const std::string& Code(int index) const { return entries_[index].code; }
    const std::string& Description(int index) const { return entries_[index].description; }
    // The first description of the code; empty when there is none.
    std::string_view Describe(std::string_view code) const;
    // With regard to case.
    bool Contains(std::string_view code) const;
    // Codes are that long, and a value may go on behind its code; 0: a value is a code.
    void SetCodeLength(std::size_t length) { codeLength_ = length; }
    // Sorts for the search; loaders call it when a list is complete. Without it, a search walks the
    // list.
    void Freeze();

private:
    bool ContainsLong(std::string_view code) const;

    struct Entry {
        std::string code;
        std::string description;
    };
    std::size_t codeLength_ = 0;
    std::vector<Entry> entries_;  // in the order of the schema
    // Empty until frozen: positions by code, and the first bytes of these codes.
    std::vector<std::uint32_t> sorted_;
    std::vector<std::uint64_t> firstBytes_;
};

// A relation between the presence of elements. The numbers are those of the EDIFACT dependency
// notes D1 to D7.
struct SchemaRule {
    enum Type : int {
        Exclusion = 1,
        Paired,
        Required,
        OneOrNone,
        Conditional,
        ListConditional,
        FirstThenNone,
        Last = FirstThenNone,
    };
    // That of an EDIFACT dependency note, D1 to D7; 0 for any other character than its digit.
    static constexpr int TypeOfNote(char digit) {
        return digit > '0' && digit <= '0' + Last ? digit - '0' : 0;
    }
    int type = Paired;
    std::vector<std::string> subjects;  // names of elements or components
    // Of the subjects, from 1, where the schema tells them: one composite may stand at two.
    std::vector<int> positions;

    void AddSubject(std::string_view name);  // ignores an empty name
};

// An element of a segment, or a component of a composite.
class SchemaElement {
public:
    std::string id;     // as documents name it: BEG01
    std::string alias;  // used instead when schema names are asked for
    std::string description;
    int minOccurs = 1;  // 0 for an optional element
    int maxOccurs = 1;  // below 1: any number of repetitions
    SchemaElementKind kind = SchemaElementKind::Simple;

    // Simple elements
    SchemaDataType dataType = SchemaDataType::None;
    int minLength = 0;
    int maxLength = -1;                           // -1: no limit
    std::shared_ptr<const SchemaCodeList> codes;  // null: any value

    // Composites
    std::vector<SchemaElement> components;
    std::vector<SchemaRule> rules;

    bool IsComposite() const { return kind == SchemaElementKind::Composite; }
    bool IsOptional() const { return minOccurs < 1; }
    int ComponentCount() const { return static_cast<int>(components.size()); }
    const SchemaElement* GetComponent(int index) const {
        return index >= 0 && index < ComponentCount() ? &components[index] : nullptr;
    }
    // Of a composite: the sum of its components, in which -1 counts as such.
    std::int64_t GetMaxLength() const;
    // Compares what documents depend on; of the codes only their number.
    bool Equals(const SchemaElement& other) const;
    // Adds a simple component with the id of the composite, "." and its position.
    SchemaElement& AddComponent(SchemaDataType type, int minLength, int maxLength, bool optional,
                                std::string_view description = {});
};

using SharedElements = std::shared_ptr<const std::vector<SchemaElement>>;

class SchemaSegment;

class SchemaNode {
public:
    explicit SchemaNode(SchemaNodeKind kind) : kind_(kind) {}
    virtual ~SchemaNode() = default;
    SchemaNode& operator=(const SchemaNode&) = delete;

    std::string name;  // unique within the schema: N1Loop1, BEG_2
    int minOccurs = 1;
    int maxOccurs = 1;  // below 1: no limit
    int position = -1;  // nodes with the same position are alternatives for it; -1 for none
    bool notUsed = false;
    std::string notes;

    SchemaNodeKind Kind() const { return kind_; }
    bool IsLoopOrChoice() const {
        return kind_ == SchemaNodeKind::Loop || kind_ == SchemaNodeKind::Choice;
    }
    const SchemaNode* Parent() const { return parent_; }
    int ChildCount() const { return static_cast<int>(children_.size()); }
    // Null outside the children.
    const SchemaNode* Child(int index) const {
        return index >= 0 && index < ChildCount() ? children_[index].get() : nullptr;
    }
    SchemaNode* Child(int index) {
        return const_cast<SchemaNode*>(static_cast<const SchemaNode*>(this)->Child(index));
    }
    // Takes the node and returns it, to be filled further.
    template <class Node>
    Node& AddChild(std::unique_ptr<Node> child) {
        Node& added = *child;
        AdoptChild(std::move(child));
        return added;
    }

    // The tag of a segment; of a loop or choice that of the first segment in it, which starts it.
    std::string_view GetTag() const;
    // That segment; null in an empty loop.
    const SchemaSegment* FirstSegment() const;
    bool HasTag(std::uint64_t packedTag, std::string_view tag) const {
        return packedTag_ == packedTag && packedTag != 0 && (tag.size() < 8 || GetTag() == tag);
    }
    // Whether a segment with this tag can be the first of the node: of a choice any alternative,
    // of a loop its first child. Needs Freeze.
    bool StartsWith(std::uint64_t packedTag, std::string_view tag) const {
        return HasTag(packedTag, tag) || (beginsWithChoice_ && FindStart(packedTag, tag) >= 0);
    }
    // The child that such a segment begins; -1 for none.
    int FindStart(std::uint64_t packedTag, std::string_view tag) const;
    // N1[0,200], for loops and choices { N1[0,200] }.
    std::string GetDisplayText() const;
    // Names or tags separated by "/"; null when there is no such node.
    const SchemaNode* FindByPath(std::string_view path) const;
    const SchemaSegment* FindSegmentByPath(std::string_view path) const;

    // A deep copy, not frozen.
    virtual std::unique_ptr<SchemaNode> Clone() const = 0;
    // Prepares the tree for reading. Tags and children may not change after it.
    void Freeze();

protected:
    // Copies the subtree; the copy has no parent.
    SchemaNode(const SchemaNode& other);

private:
    void AdoptChild(std::unique_ptr<SchemaNode> child);

    SchemaNodeKind kind_;
    SchemaNode* parent_ = nullptr;
    std::vector<std::unique_ptr<SchemaNode>> children_;
    std::uint64_t packedTag_ = 0;
    bool beginsWithChoice_ = false;
};

class SchemaSegment final : public SchemaNode {
public:
    SchemaSegment() : SchemaNode(SchemaNodeKind::Segment) {}

    std::string tag;  // as the data has it; empty: the name
    std::vector<SchemaRule> rules;

    const std::vector<SchemaElement>& Elements() const {
        return sharedElements_ == nullptr ? elements_ : *sharedElements_;
    }
    // For those who build the segment.
    std::vector<SchemaElement>& OwnElements() { return elements_; }
    // Sets elements in place of its own: loaders build each definition once, for all the segments
    // that follow it.
    void ShareElements(SharedElements elements) { sharedElements_ = std::move(elements); }
    int ElementCount() const { return static_cast<int>(Elements().size()); }
    const SchemaElement* GetElement(int index) const {
        return index >= 0 && index < ElementCount() ? &Elements()[index] : nullptr;
    }
    // Of a record without delimiters; -1 when the definition gives it none.
    int GetRecordLength() const;
    SchemaElement& AddSimpleElement(std::string_view id, SchemaDataType type, int minLength,
                                    int maxLength, bool optional,
                                    std::string_view description = {});
    SchemaElement& AddComposite(std::string_view id, bool optional,
                                std::string_view description = {});
    std::unique_ptr<SchemaNode> Clone() const override;

private:
    std::vector<SchemaElement> elements_;
    SharedElements sharedElements_;
};

class SchemaLoop final : public SchemaNode {
public:
    SchemaLoop() : SchemaNode(SchemaNodeKind::Loop) {}
    std::unique_ptr<SchemaNode> Clone() const override;
};

// One of its children occurs.
class SchemaChoice final : public SchemaNode {
public:
    SchemaChoice() : SchemaNode(SchemaNodeKind::Choice) { name = "*"; }
    std::unique_ptr<SchemaNode> Clone() const override;
};

class SchemaTransactionSet final : public SchemaNode {
public:
    SchemaTransactionSet() : SchemaNode(SchemaNodeKind::TransactionSet) {}

    std::string specName;  // "X12", "EFACT", "JSON" or empty
    std::string version;   // 00401, D96A
    std::string docType;   // 850, ORDERS
    std::unique_ptr<SchemaNode> Clone() const override;
};

// BEG and 1 give BEG01, BEG and 12 give BEG12.
std::string MakePositionName(std::string_view tag, int position);

// Makes names unique within one load: N1, N1_2, N1_3; numbered from the start N1Loop1, N1Loop2.
class UniqueNames {
public:
    std::string Make(std::string_view base, bool numberAll);

private:
    std::unordered_map<std::string, int> counts_;
};
