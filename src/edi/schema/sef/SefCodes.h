// The CODES section of a SEF file: the values of the coded elements, and subsets of them for some
// places. The lists are made when an element first asks for them, and shared.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "edi/schema/SchemaLoad.h"
#include "edi/schema/sef/SefLineCursor.h"

using SharedCodes = std::shared_ptr<const SchemaCodeList>;

// Where an element stands in a transaction set.
struct SefPlace {
    std::string_view set;
    std::string_view segment;
    int segmentOrdinal = 0;
    int element = 0;
    int component = 0;  // 0 outside composites
};

class SefCodeSet {
public:
    // Reads what follows the element number and "=".
    [[nodiscard]] int Parse(SefLineCursor& line);
    bool DependsOnPlace() const { return !places_.empty(); }
    // The values for the place: those of the first subset that names it, or else all.
    [[nodiscard]] int FindCodes(const SefPlace& place, SchemaLoad& load, SharedCodes& codes);

private:
    struct Subset {
        int number = 0;
        int reference = 0;  // the subset whose values come first; 0 for none
        bool takesAll = false;
        std::vector<std::string> codes;
        std::vector<std::string> bracedCodes;
        SharedCodes values;
    };
    // Segment or set, the segment's ordinal in a set or -1, element and component.
    using PlaceKey = std::tuple<bool, std::string_view, int, int, int>;

    void ParseCodes(SefLineCursor& line);
    [[nodiscard]] int ParseSubset(SefLineCursor& line, Subset& subset);
    [[nodiscard]] int ParseSubsetItems(SefLineCursor& line, Subset& subset);
    [[nodiscard]] int ParseSubsetCode(SefLineCursor& line, std::string_view first,
                                      std::vector<std::string>& codes);
    [[nodiscard]] int ParsePlace(SefLineCursor& line);

    [[nodiscard]] int AllValues(SchemaLoad& load, SharedCodes& codes);
    [[nodiscard]] int SubsetValues(Subset& subset, SchemaLoad& load, SharedCodes& codes);
    // The subset and those that it refers to, each once.
    [[nodiscard]] int FollowReferences(const Subset& subset, SchemaLoad& load,
                                       std::vector<const Subset*>& chain) const;

    std::vector<std::string> codes_;  // as written, with ranges
    SharedCodes values_;
    std::vector<Subset> subsets_;
    std::unordered_map<int, std::size_t> numbers_;  // with the index of the first subset of each
    std::map<PlaceKey, std::size_t> places_;        // with the index of the first subset there
};
