// What the lines of a SEF file say, before any reference between them is followed.
//
// The texts are parts of `text`, the whole file. Of several definitions with one id the first
// counts.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "edi/schema/SchemaModel.h"
#include "edi/schema/sef/SefCodes.h"
#include "runtime/ByteString.h"

// The requirement of a segment or element. A mark before the id is stronger than the designator
// behind it: [!BEG,O] is mandatory.
struct SefUsage {
    char mark = '\0';
    char designator = '\0';

    bool IsMandatory() const { return mark != '\0' ? mark == '!' : designator == 'M'; }
};

// A place in a segment or composite, with what it changes in the element that it names.
struct SefElementRef {
    std::string_view id;
    SefUsage usage;
    int ordinal = 0;
    int repeat = 1;
    int minLength = -1;  // -1: as the element
    int maxLength = -1;
};

// What a mask changes in the element at one place; -2 where it says nothing.
struct SefMaskEntry {
    static constexpr int kNotGiven = -2;
    char mark = '\0';
    char designator = '\0';
    int minLength = kNotGiven;
    int maxLength = kNotGiven;
    int repeat = kNotGiven;
    int compositeMask = kNotGiven;
};
using SefMask = std::vector<SefMaskEntry>;

struct SefRuleDef {
    int type = 0;  // of SchemaRule::Type, or 0
    std::vector<std::string_view> subjects;
};

// A line of the SEGS or COMS section.
struct SefGroupDef {
    std::vector<SefElementRef> elements;
    std::vector<SefRuleDef> rules;
    std::vector<SefMask> masks;
    // Of segments, by mask: what was built already, unless the codes depend on the place.
    std::unordered_map<const SefMask*, SharedElements> built;

    // Counted from 1; null when there is none.
    const SefMask* FindMask(int number) const {
        return number >= 1 && number <= static_cast<int>(masks.size()) ? &masks[number - 1]
                                                                       : nullptr;
    }
};

struct SefElementDef {
    SchemaDataType type = SchemaDataType::None;
    int minLength = 0;
    int maxLength = 0;
};

// A segment of a transaction set, or a loop with children.
struct SefSetNode {
    bool isLoop = false;
    int maxOccurs = 1;
    std::vector<SefSetNode> children;

    std::string_view segment;
    SefUsage usage;
    int mask = 0;
    int ordinal = 0;
    int position = 0;
};

struct SefSetDef {
    std::string_view id;
    std::vector<SefSetNode> nodes;
};

struct SefFile {
    template <class Definition>
    using Definitions = std::unordered_map<std::string_view, Definition>;

    ByteString text;
    bool isEdifact = false;
    std::string version;
    std::vector<SefSetDef> sets;
    Definitions<SefGroupDef> segments;
    Definitions<SefGroupDef> composites;
    Definitions<SefElementDef> elements;
    Definitions<SefCodeSet> codeSets;
};

// Null when there is none.
template <class Definition>
Definition* FindDefinition(SefFile::Definitions<Definition>& definitions, std::string_view id) {
    const auto found = definitions.find(id);
    return found == definitions.end() ? nullptr : &found->second;
}
