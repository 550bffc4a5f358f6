// The elements of one segment as an XML or JSON document has them: named parts inside each other.
// Decides what is a repetition and what a composite, and where each part stands in the segment.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "edi/engine/segments/EdiSegment.h"

class FormElements {
public:
    void Clear();
    bool IsEmpty() const { return parts_.empty(); }
    std::string_view FirstName() const { return IsEmpty() ? std::string_view() : NameOf(0); }

    // --- Reading. False for what no segment can hold: a text beside parts, too many levels. ---
    [[nodiscard]] bool Open(std::string_view name);
    [[nodiscard]] bool AddText(std::string_view text);
    [[nodiscard]] bool Close();
    bool HasText() const { return parts_[open_.back()].textLength != 0; }
    void MarkComposite() { parts_[open_.back()].isComposite = true; }
    // It is no repetition of the element before it, in spite of its name.
    void MarkSeparate() { parts_[open_.back()].isSeparate = true; }

    void MarkEncoded() { parts_[open_.back()].isEncoded = true; }  // its text is base64
    // The element before it tells its length: blanks around it that are not counted are cut.
    void MarkBinary() { parts_[open_.back()].isBinary = true; }
    bool IsBinary() const { return parts_[open_.back()].isBinary; }
    // The number of the open element. 0 inside one.
    int OpenElement() const;

    // --- When all are closed ---
    // Adds them to an empty segment, one behind the other. With a definition, a part that has the
    // name of a later element or component goes to that position.
    [[nodiscard]] int AddTo(EdiSegment& segment, const SchemaSegment* definition) const;
    // Whether the definition moves any.
    bool LeavesGaps(const SchemaSegment& definition) const;

private:
    // In document order, so those inside a part follow it.
    struct Part {
        std::size_t name;  // where it lies in texts_; its text follows
        std::size_t nameLength;
        std::size_t textLength = 0;
        std::size_t end = 0;  // the first part that is not inside it
        int children = 0;
        bool isComposite = false;
        bool isSeparate = false;
        bool isEncoded = false;
        bool isBinary = false;
    };
    using Definitions = std::vector<SchemaElement>;

    std::string_view NameOf(std::size_t part) const {
        return {texts_.data() + parts_[part].name, parts_[part].nameLength};
    }
    std::string_view TextOf(std::size_t part) const {
        return {texts_.data() + parts_[part].name + parts_[part].nameLength,
                parts_[part].textLength};
    }
    bool Decode(Part& part);
    void CutBlanks(std::size_t binary);
    std::string_view ValueOf(std::size_t part) const;
    bool IsCodeWithDescription(std::size_t part) const;
    bool HasParts(std::size_t part) const {
        return parts_[part].isComposite && parts_[part].children > 0;
    }
    bool Repeats(std::size_t element, std::size_t before) const;

    std::size_t PositionOf(std::size_t part, const Definitions* definitions,
                           std::size_t next) const;
    bool LeavesGaps(std::size_t first, std::size_t end, const Definitions& definitions,
                    bool areElements) const;
    int AddComponents(std::size_t parent, const Definitions* definitions, bool areSubComponents,
                      EdiSegment& segment) const;

    std::vector<Part> parts_;
    std::vector<std::size_t> open_;
    std::string texts_;
};
