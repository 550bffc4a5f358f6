// One segment: its tag and its elements, with their repetitions, components and sub-components.
// The tokenizers fill it from input bytes, the writer from the host's calls, and the readers of the
// XML and JSON forms from their documents.
//
// It is flat: one text, one list of parts in document order and one list that says where each
// element starts. Reset keeps the memory, so the segment that a parse reuses stops allocating after
// the first few. EdiElement and EdiComponentValue are small handles for reading; every change goes
// through the segment. Handles and texts are valid until the next change; the changes below that
// serve reading (cursors and names) leave them valid.
//
// The definition is borrowed from a schema or from the built-in envelope tables. A SchemaSet keeps
// every definition that it ever handed out, so a segment may live as long as its engine.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiDelimiters.h"
#include "runtime/ObjectBase.h"

class EdiSegment;
class SchemaElement;
class SchemaSegment;

// A component, or a sub-component, of one repetition. False when there is none.
class EdiComponentValue {
public:
    EdiComponentValue() = default;

    explicit operator bool() const { return segment_ != nullptr; }
    // NUL-ended. With sub-components: these joined by the delimiters that they were read with.
    std::string_view Value() const;
    // The id of the definition, or its alias when schema names are asked for; empty when unbound.
    std::string_view GetName() const;
    const SchemaElement* Definition() const {
        return parent_ == nullptr ? nullptr : FindDefinition();
    }
    // By its definition; without one, whether it has sub-components.
    bool IsComposite() const;
    // The next one of the same parent. Use it for loops: access by index counts from the start.
    EdiComponentValue Next() const;

    int SubComponentCount() const;
    EdiComponentValue FirstSubComponent() const;
    // Without the empty ones at the end; a required one of a required component stays.
    int TrimmedSubComponentCount() const;

private:
    friend class EdiElement;
    EdiComponentValue(const EdiSegment* segment, std::uint32_t part, const SchemaElement* parent,
                      int index)
        : segment_(segment), part_(part), index_(index), parent_(parent) {}
    const SchemaElement* FindDefinition() const;

    const EdiSegment* segment_ = nullptr;
    std::uint32_t part_ = 0;
    int index_ = 0;
    const SchemaElement* parent_ = nullptr;  // definition of the element or component around it
};

// One element, seen at one of its repetitions: the selected one when it comes from the segment.
class EdiElement {
public:
    EdiElement() = default;

    explicit operator bool() const { return segment_ != nullptr; }
    // The position in the segment, from 0.
    int Index() const { return static_cast<int>(element_); }
    // The id of the definition, or its alias when schema names are asked for; without definition
    // the tag and the position (BEG01). NUL-ended.
    std::string_view GetName() const;
    // The same, but empty where only the position gives a name.
    std::string_view GivenName() const;
    std::string_view Alias() const;
    const SchemaElement* Definition() const;
    // By its definition; without one, whether this repetition has components.
    bool IsComposite() const;
    // A missing definition counts as optional.
    bool IsOptional() const;

    int RepetitionCount() const;
    // The same element at its first or next repetition. Use them for loops.
    EdiElement FirstRepetition() const;
    EdiElement NextRepetition() const;

    // Of this repetition. NUL-ended; the components joined when there are any.
    std::string_view Value() const;
    bool HasValue() const;
    // A plain value of an element that is defined as composite is its first component.
    int ComponentCount() const;
    EdiComponentValue FirstComponent() const;
    EdiComponentValue GetComponent(int index) const;
    bool HasComponent(std::string_view name) const;
    // Without the empty ones at the end; a required one of a required element stays.
    int TrimmedComponentCount() const;
    int TrimmedRepetitionCount() const;

private:
    friend class EdiSegment;
    EdiElement(const EdiSegment* segment, std::uint32_t element, std::uint32_t part)
        : segment_(segment), element_(element), part_(part) {}

    const EdiSegment* segment_ = nullptr;
    std::uint32_t element_ = 0;
    std::uint32_t part_ = 0;  // the part that stands for the repetition
};

class EdiSegment : public RootObject {
public:
    // A segment that needs more gives 200.
    static constexpr std::size_t kMaxTextLength = 0x7FFFFFFF;
    static constexpr std::size_t kMaxParts = std::size_t{1} << 24;

    EdiSegment();
    EdiSegment(const EdiSegment& other);
    EdiSegment& operator=(const EdiSegment& other);
    EdiSegment(EdiSegment&&) noexcept;
    EdiSegment& operator=(EdiSegment&&) noexcept;
    ~EdiSegment() override;

    // Empties everything but the owner. The tag becomes that of the definition.
    void Reset(const SchemaSegment* definition = nullptr);

    // --- The segment itself ---
    int Number() const { return number_; }
    void SetNumber(int number) { number_ = number; }
    // As read, or as the writer set it; NUL-ended.
    std::string_view Tag() const { return {text_.data() + tagOffset_, tagLength_}; }
    [[nodiscard]] int SetTag(std::string_view tag);
    // The name that the schema gives the segment (N1_2), else the tag.
    std::string_view GetTag() const;
    const SchemaSegment* Definition() const { return definition_; }
    // Elements and components take the definitions at their positions; values stay.
    void BindDefinition(const SchemaSegment* definition) { definition_ = definition; }
    // A descriptive name for the XML form, normally empty.
    std::string_view SegmentName() const;
    void SetSegmentName(std::string_view name);
    // The delimiters that join the parts of composite values.
    const EdiDelimiters& Delimiters() const { return delimiters_; }
    void SetDelimiters(const EdiDelimiters& delimiters) { delimiters_ = delimiters; }
    // HL7: the release characters in the values stood in the input as they are, so joining leaves
    // them so.
    void SetKeepsRelease(bool keeps) { keepsRelease_ = keeps; }

    // --- Reading. Positions count from 0. ---
    int ElementCount() const { return static_cast<int>(starts_.size()); }
    EdiElement GetElement(int index) const;
    // The value of an existing element that is one plain text, as most are, without the detour over
    // handles. False for any other.
    bool GetPlainValue(int index, std::string_view& value) const {
        const auto element = static_cast<std::uint32_t>(index);
        const std::uint32_t part = starts_[element];
        const bool isPlain = EndOfElement(element) == part + 1;
        value = TextOf(part);
        return isPlain;
    }
    // The same as GetElement(index).Value(), for an element that exists.
    std::string_view ValueAt(int index) const {
        std::string_view value;
        return GetPlainValue(index, value) ? value
                                           : SelectedValue(static_cast<std::uint32_t>(index));
    }
    // By name or alias, in any case.
    EdiElement FindElementByName(std::string_view name) const;
    // Whether an element of that name has a value.
    bool HasElement(std::string_view name) const;
    bool HasValueAt(int index) const;
    // 1011 when there is no such element.
    [[nodiscard]] int AppendElementText(int index, ByteString& out) const;
    // Without the optional and empty elements at the end.
    int TrimmedElementCount() const;

    // --- Changing any position. Missing elements and components before it are added empty. ---
    // Each works on the selected repetition. 1011 for a position that the definition does not have,
    // 1020 for a value that does not fit the kind of the element.
    [[nodiscard]] int EnsureElement(int element);
    [[nodiscard]] int SetElementValue(int element, std::string_view value);
    [[nodiscard]] int SetComponentValue(int element, int component, std::string_view value);
    [[nodiscard]] int SetSubComponentValue(int element, int component, int subComponent,
                                           std::string_view value);
    // Adds an empty repetition at the element's end and selects it.
    [[nodiscard]] int AddRepetition(int element);
    // A name in place of that of the definition.
    [[nodiscard]] int SetElementName(int element, std::string_view name);

    // --- Whole elements ---
    // Takes over the elements of the other segment, with their delimiters; everything else stays.
    [[nodiscard]] int CopyElements(const EdiSegment& source);
    // Those behind it move up, unless it stays as an empty one. The own names move with them.
    void RemoveElement(int element, bool keepsPlace);

    // --- Building in document order, at the last element ---
    [[nodiscard]] int AddElement(std::string_view value = {});
    [[nodiscard]] int AddRepetition();
    // The value of the last repetition, which has no components.
    [[nodiscard]] int SetLastValue(std::string_view value);
    // 1099 when the element is defined as simple.
    [[nodiscard]] int AddComponent(std::string_view value);
    [[nodiscard]] int AddSubComponent(std::string_view value);

    // --- What a host selected: see the properties of the readers ---
    // 1022 outside the repetitions.
    [[nodiscard]] int SelectRepeat(int element, int repetition);
    int SelectedRepeat(int element) const;
    // 1011 outside the components of the selected repetition.
    [[nodiscard]] int SelectComponent(int element, int component);
    // -1 until one is selected, and again when another repetition is.
    int SelectedComponent(int element) const;
    // Names are then the aliases of the definitions, where these have one.
    void SetUseSchemaNames(bool use) { useSchemaNames_ = use; }

    // --- Storing a segment in memory that the caller owns, 8-byte aligned ---
    // Cursors, names and the owner are not kept.
    std::size_t StoredSize() const;
    void Store(void* memory) const;
    void Load(const void* memory);
    // What Tag and GetTag answer after loading.
    static std::string_view StoredTag(const void* memory);
    static std::string_view StoredName(const void* memory);

private:
    friend class EdiComponentValue;
    friend class EdiElement;
    friend class EdiSegmentScanner;

    // The first repetition of an element, a further one, and what lies inside one.
    enum Level : std::uint32_t { kElement, kRepetition, kComponent, kSubComponent };
    // Parts stand in document order, so the children of a part follow it. The text of a part with
    // children is joined from theirs when somebody asks for it.
    struct Part {
        Part(std::size_t offset, std::size_t length, std::uint32_t level)
            : offset(static_cast<std::uint32_t>(offset)),
              length(static_cast<std::uint32_t>(length)),
              level(level) {}

        std::uint32_t offset;
        std::uint32_t length;
        std::uint32_t level;
    };
    // What few segments need: cursors, own names, joined texts.
    struct Extras;

    std::string_view TextOf(std::uint32_t part) const {
        return {text_.data() + parts_[part].offset, parts_[part].length};
    }
    std::uint32_t PartCount() const { return static_cast<std::uint32_t>(parts_.size()); }
    std::uint32_t EndOfElement(std::uint32_t element) const {
        return element + 1 < starts_.size() ? starts_[element + 1] : PartCount();
    }
    bool HasChildren(std::uint32_t part) const {
        return part + 1 < PartCount() && parts_[part + 1].level >= kComponent &&
               parts_[part + 1].level > parts_[part].level;
    }
    // The next part on the level of `part` or above; PartCount() at the end.
    std::uint32_t EndOfChildren(std::uint32_t part) const {
        const std::uint32_t level = parts_[part].level;
        std::uint32_t next = part + 1;
        while (next < PartCount() && parts_[next].level >= kComponent &&
               parts_[next].level > level) {
            ++next;
        }
        return next;
    }
    std::string_view ValueOf(std::uint32_t part) const {
        return HasChildren(part) ? JoinedTextOf(part) : TextOf(part);
    }
    std::string_view JoinedTextOf(std::uint32_t part) const;
    // Whether the part or one below it has text.
    bool HasContent(std::uint32_t part) const;
    // For access by index where there are many.
    const std::vector<std::uint32_t>& ChildrenOf(std::uint32_t part) const;
    std::string_view GivenNameOf(std::uint32_t element) const;
    std::string_view NameOf(std::uint32_t element) const;
    const SchemaElement* ElementDefinition(std::uint32_t element) const;
    std::uint32_t SelectedPart(std::uint32_t element) const;
    std::string_view SelectedValue(std::uint32_t element) const;

    void Clear();
    int AddPart(std::uint32_t position, Level level, std::string_view text);
    int SetText(std::uint32_t part, std::string_view text);
    int StoreText(std::string_view text, std::size_t& offset);
    int EnsureChild(std::uint32_t parent, Level level, int index, std::uint32_t& child);
    int FindComponentParent(int element, int component, std::uint32_t& repetition);
    int ReportPosition(int code, int element, std::string_view fault) const;
    int ReportComponent(std::string_view element, int component) const;
    void MeasureStored(std::size_t& codeLength, std::size_t& textLength) const;
    void StoreValues(char* out) const;
    Extras& NeedExtras() const;
    void Changed();

    int number_ = 0;
    bool useSchemaNames_ = false;
    bool keepsRelease_ = false;
    EdiDelimiters delimiters_;
    const SchemaSegment* definition_ = nullptr;
    std::string text_;  // each value ends with a NUL
    std::size_t tagOffset_ = 0;
    std::size_t tagLength_ = 0;
    std::vector<Part> parts_;
    std::vector<std::uint32_t> starts_;  // for each element the part of its first repetition
    // The component, and the sub-component, that was written last: where to look for the next one.
    struct LastChild {
        std::uint32_t parent = 0;
        std::uint32_t part = 0;  // 0 for none: a segment begins with an element
        int index = 0;
    };
    std::array<LastChild, 2> lastChildren_;
    mutable std::unique_ptr<Extras> extras_;
};

// --- What loops over the parts of a segment call for each of them ---

inline std::string_view EdiComponentValue::Value() const {
    return segment_->ValueOf(part_);
}

inline EdiComponentValue EdiComponentValue::Next() const {
    // A repetition that stands for its only component has no sibling.
    if (segment_->parts_[part_].level < EdiSegment::kComponent) {
        return {};
    }
    const std::uint32_t next = segment_->EndOfChildren(part_);
    if (next >= segment_->PartCount() ||
        segment_->parts_[next].level != segment_->parts_[part_].level) {
        return {};
    }
    return {segment_, next, parent_, index_ + 1};
}

inline EdiComponentValue EdiComponentValue::FirstSubComponent() const {
    const bool isComponent = segment_->parts_[part_].level == EdiSegment::kComponent;
    if (!isComponent || !segment_->HasChildren(part_)) {
        return {};
    }
    return {segment_, part_ + 1, Definition(), 0};
}

inline EdiElement EdiElement::FirstRepetition() const {
    return {segment_, element_, segment_->starts_[element_]};
}

inline EdiElement EdiElement::NextRepetition() const {
    const std::uint32_t next = segment_->EndOfChildren(part_);
    return next < segment_->EndOfElement(element_) ? EdiElement(segment_, element_, next)
                                                   : EdiElement();
}

inline std::string_view EdiElement::Value() const {
    return segment_->ValueOf(part_);
}
