/*
 * Turns one line of the CODES section into lists of values, in two stages. Parse keeps codes and
 * subsets as written and files each place under the index of its subset, without expanding
 * anything. FindCodes later picks the subset for a place, and AddCodes spells out its ranges into
 * a list that is cached and shared. Parse must be finished by then, because pointers into the
 * subsets are used from there on. Place keys borrow their text from the line, so the file text has
 * to outlive the code set.
 */
#include "edi/schema/sef/SefCodes.h"

#include <algorithm>
#include <unordered_set>

#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::string_view kBadSubset = "Failed to parse CodeSet.";
constexpr std::string_view kBadAlternative = "Failed to parse CodeSet.'|' is not supported.";
constexpr std::string_view kBadPlace = "Failed to parse CodeSetUsedPlace.";

struct CharacterClass {
    char bottom, top;
};
// Any other character stands still while a range is counted through.
CharacterClass ClassOf(char c) {
    for (const CharacterClass& row : {CharacterClass{'A', 'Z'}, {'a', 'z'}, {'0', '9'}}) {
        if (c >= row.bottom && c <= row.top) {
            return row;
        }
    }
    // A class of one: its top keeps StepCode from raising the character behind the first
    // difference, and its bottom puts the same character back on a reset.
    return {c, c};
}

// Counts up by one within the classes of the characters; false when `high` is reached.
bool StepCode(std::string& code, std::string_view high) {
    // This form of mismatch reads as many characters of `high` as `code` has, so both must be
    // equally long; ExpandCodeRange sees to that.
    const auto differs = std::mismatch(code.begin(), code.end(), high.begin()).first;
    const auto samePrefix = static_cast<std::size_t>(differs - code.begin());
    for (std::size_t i = code.size(); i-- > 0;) {
        // Up to the first difference from `high` its own character is the limit; behind it a
        // character may run to the top of its class. From A8 to B2: A8 becomes A9, then the 9 is
        // at its top, so A becomes B and the 9 falls back to 0; from B0 on, the limit of the last
        // place is 2.
        const char limit = i <= samePrefix ? high[i] : ClassOf(code[i]).top;
        if (static_cast<unsigned char>(code[i]) < static_cast<unsigned char>(limit)) {
            ++code[i];
            std::transform(code.begin() + static_cast<std::ptrdiff_t>(i) + 1, code.end(),
                           code.begin() + static_cast<std::ptrdiff_t>(i) + 1,
                           [](char c) { return ClassOf(c).bottom; });
            return true;
        }
    }
    return false;
}

// The codes from LOW to HIGH; none when their lengths differ.
int ExpandCodeRange(std::string_view low, std::string_view high, SchemaLoad& load,
                    SchemaCodeList& list) {
    if (low.size() != high.size()) {
        return 0;
    }
    std::string code(low);
    do {
        // Counted before it is added, so that a refusal by the load ends a huge range before the
        // list grows further.
        RETURN_IF_ERROR(load.CountExpandedCodes(1, code.size()));
        list.Add(code);
    } while (StepCode(code, high));
    return 0;
}

int AddCodes(const std::vector<std::string>& codes, SchemaLoad& load, SchemaCodeList& list) {
    for (const std::string& code : codes) {
        // The search starts at the second character, so a code that is itself a colon is not taken
        // for a range.
        const std::size_t colon = code.find(':', 1);
        if (colon == std::string::npos) {
            list.Add(code);
        } else {
            const std::string_view text = code;
            RETURN_IF_ERROR(
                ExpandCodeRange(text.substr(0, colon), text.substr(colon + 1), load, list));
        }
    }
    return 0;
}

int ReadWord(SefLineCursor& line, std::string_view& word) {
    word = line.ReadToken();
    return IsWordToken(word) ? 0 : line.ReportError(kBadPlace);
}

}  // namespace

// --- Reading a line ---

int SefCodeSet::Parse(SefLineCursor& line) {
    ParseCodes(line);
    unsigned number = 1;
    while (!line.PeekToken().empty()) {
        Subset subset;
        subset.number = static_cast<int>(number);
        RETURN_IF_ERROR(ParseSubset(line, subset));
        // A subset without a number follows on from the one before: [(3)AA][BB] are 3 and 4. The
        // sum is unsigned because the file may give the largest int, where signed addition would
        // overflow.
        number = static_cast<unsigned>(subset.number) + 1;
        // Before push_back the size is the index of this subset, the same one that ParsePlace has
        // already stored. An earlier subset with the same number stays in place.
        numbers_.emplace(subset.number, subsets_.size());
        subsets_.push_back(std::move(subset));
    }
    return 0;
}

// AA~BB~CC:CF, up to the end or "%". Any character may separate two codes.
void SefCodeSet::ParseCodes(SefLineCursor& line) {
    for (std::string_view code = line.ReadToken(); !code.empty() && code != "%";
         code = line.ReadToken()) {
        std::string& added = codes_.emplace_back(code);
        std::string_view separator = line.ReadToken();
        if (separator == ":") {
            added.append(":").append(line.ReadToken());
            separator = line.ReadToken();
        }
        // Returns at once, since another pass of the loop would read the "[" behind the "%" as a
        // code.
        if (separator == "%") {
            return;
        }
    }
}

// [(1)AA,BB]+850/4///1
int SefCodeSet::ParseSubset(SefLineCursor& line, Subset& subset) {
    RETURN_IF_ERROR(line.ReadExpected("["));
    if (line.TakeToken("(")) {
        subset.number = line.ReadInt();
        RETURN_IF_ERROR(line.ReadExpected(")"));
    }
    RETURN_IF_ERROR(ParseSubsetItems(line, subset));
    while (line.TakeToken("+")) {
        RETURN_IF_ERROR(ParsePlace(line));
    }
    return 0;
}

int SefCodeSet::ParseSubsetItems(SefLineCursor& line, Subset& subset) {
    // Braces only switch the list that codes go to; SubsetValues adds the braced ones after the
    // plain ones, wherever they stood.
    std::vector<std::string>* codes = &subset.codes;
    for (std::string_view item = line.ReadToken(); !item.empty() && item != "]";
         item = line.ReadToken()) {
        if (item == "{") {
            codes = &subset.bracedCodes;
        } else if (item == "}") {
            codes = &subset.codes;
        } else if (item == "*") {
            const std::string_view next = line.PeekToken();
            if (next.empty() || next == "-" || next == "[" || next == "#") {
                return line.ReportError(kBadSubset);
            }
            subset.takesAll = true;
        } else if (item == "#") {
            subset.reference = line.ReadInt();
        } else if (item == "|") {
            return line.ReportError(kBadAlternative);
        } else if (item == "-") {
            return IsWordToken(line.PeekToken()) ? 0 : line.ReportError(kBadSubset);
        } else if (item != ",") {
            RETURN_IF_ERROR(ParseSubsetCode(line, item, *codes));
        }
    }
    return 0;
}

// Joins a pair into one text, such as AA:CF. AddCodes later splits at a colon only, so a pair
// written with a dash stays one code.
int SefCodeSet::ParseSubsetCode(SefLineCursor& line, std::string_view first,
                                std::vector<std::string>& codes) {
    std::string& code = codes.emplace_back(first);
    const std::string_view next = line.PeekToken();
    if (next == "-" || next == ":") {
        code += line.ReadToken();
        const std::string_view last = line.ReadToken();
        if (!IsWordToken(last)) {
            return line.ReportError(kBadSubset);
        }
        code += last;
    }
    return 0;
}

// What follows "+": //N1//1 for a segment of any set, 850/4///1 for one of this set.
int SefCodeSet::ParsePlace(SefLineCursor& line) {
    // 850/4///1 gives the key {false, 850, 4, 1, 0} and //N1//1 gives {true, N1, -1, 1, 0};
    // FindCodes fills the unwritten parts in the same way, or the keys would not match.
    const bool anySet = line.TakeToken("/");
    std::string_view owner;
    int ordinal = -1;
    if (anySet) {
        RETURN_IF_ERROR(line.ReadExpected("/"));
        RETURN_IF_ERROR(ReadWord(line, owner));
    } else {
        RETURN_IF_ERROR(ReadWord(line, owner));
        RETURN_IF_ERROR(line.ReadExpected("/"));
        ordinal = line.ReadInt();
        RETURN_IF_ERROR(line.ReadExpected("/"));
    }
    RETURN_IF_ERROR(line.ReadExpected("/"));
    RETURN_IF_ERROR(line.ReadExpected("/"));
    const int element = line.ReadInt();
    const int component = line.TakeToken("-") ? line.ReadInt() : 0;
    places_.emplace(PlaceKey{anySet, owner, ordinal, element, component}, subsets_.size());
    return 0;
}

// --- Values ---

int SefCodeSet::FindCodes(const SefPlace& place, SchemaLoad& load, SharedCodes& codes) {
    const auto inSet = places_.find(
        PlaceKey{false, place.set, place.segmentOrdinal, place.element, place.component});
    const auto anywhere =
        places_.find(PlaceKey{true, place.segment, -1, place.element, place.component});
    std::size_t first = subsets_.size();
    // The subset written first wins, not the more exact place: if subset 0 names a place in any
    // set and subset 2 names it in 850, subset 0 is used. The size of the list stands for no
    // match.
    for (const auto& found : {inSet, anywhere}) {
        first = found == places_.end() ? first : std::min(first, found->second);
    }
    return first == subsets_.size() ? AllValues(load, codes)
                                    : SubsetValues(subsets_[first], load, codes);
}

int SefCodeSet::AllValues(SchemaLoad& load, SharedCodes& codes) {
    if (values_ == nullptr) {
        const auto list = std::make_shared<SchemaCodeList>();
        RETURN_IF_ERROR(AddCodes(codes_, load, *list));
        list->Freeze();
        // Stored only when the list is complete, so a failed expansion leaves nothing half-filled
        // for the next element.
        values_ = list;
    }
    codes = values_;
    return 0;
}

int SefCodeSet::SubsetValues(Subset& subset, SchemaLoad& load, SharedCodes& codes) {
    if (subset.takesAll) {
        return AllValues(load, codes);
    }
    if (subset.values == nullptr) {
        std::vector<const Subset*> chain;
        RETURN_IF_ERROR(FollowReferences(subset, load, chain));
        const auto list = std::make_shared<SchemaCodeList>();
        // Walked backwards, so that the farthest subset comes first: with [(1)AA][(2)#1,CC],
        // subset 2 has the chain 2, 1 and lists AA, then CC.
        for (auto each = chain.rbegin(); each != chain.rend(); ++each) {
            const Subset& source = **each;
            RETURN_IF_ERROR(AddCodes(source.takesAll ? codes_ : source.codes, load, *list));
            if (!source.takesAll) {
                RETURN_IF_ERROR(AddCodes(source.bracedCodes, load, *list));
            }
        }
        list->Freeze();
        subset.values = list;
    }
    codes = subset.values;
    return 0;
}

int SefCodeSet::FollowReferences(const Subset& subset, SchemaLoad& load,
                                 std::vector<const Subset*>& chain) const {
    std::unordered_set<const Subset*> seen;
    const Subset* next = &subset;
    // `seen` ends the walk when references form a circle, as when 1 refers to 2 and 2 to 1.
    while (next != nullptr && seen.insert(next).second) {
        chain.push_back(next);
        const auto found = next->takesAll || next->reference == 0 ? numbers_.end()
                                                                  : numbers_.find(next->reference);
        next = found == numbers_.end() ? nullptr : &subsets_[found->second];
        // Each subset may include all those before it, so that their values multiply.
        if (next != nullptr) {
            // Counts entries as written, plus one so that an empty subset costs something too;
            // ExpandCodeRange counts the codes of a range again, one by one.
            const std::size_t copied =
                next->takesAll ? codes_.size() : next->codes.size() + next->bracedCodes.size();
            RETURN_IF_ERROR(load.CountExpandedCodes(static_cast<std::int64_t>(copied) + 1));
        }
    }
    return 0;
}
