// Lines of the SEGS and COMS sections, which have one grammar:
//     N1=[98,M][93,X]{2[66,X][67;2:80,X]}+R0203P0304,.@..,.#.
#include <algorithm>

#include "edi/schema/sef/SefReader.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Lower case is accepted too. A letter outside the table gives 0, and ParseGroupDef still keeps
// the rule, with that type.
int RuleTypeOf(char letter) {
    static constexpr struct {
        char letter;
        SchemaRule::Type type;
    } kLetters[] = {
        {'E', SchemaRule::Exclusion},       {'P', SchemaRule::Paired},
        {'R', SchemaRule::Required},        {'C', SchemaRule::Conditional},
        {'L', SchemaRule::ListConditional},
    };
    for (const auto& row : kLetters) {
        if (ToUpperAscii(letter) == row.letter) {
            return row.type;
        }
    }
    return 0;
}

// D5(010,020), as EDIFACT writes it.
SefRuleDef ParseDependencyNote(SefLineCursor& line) {
    SefRuleDef rule;
    const std::string_view note = line.ReadToken();
    rule.type = note.size() > 1 ? SchemaRule::TypeOfNote(note[1]) : 0;
    const std::string_view list = line.ReadUntil(')');
    // ReadUntil leaves "(010,020", whose first character is cut off; the commas then give the
    // subjects "010" and "020". The std::min keeps substr from throwing when the list is empty.
    SefLineCursor subjects(list.substr(std::min<std::size_t>(1, list.size())), 0, nullptr);
    while (!subjects.AtEnd()) {
        rule.subjects.push_back(Trimmed(subjects.ReadUntil(',')));
    }
    return rule;
}

// P0304, as X12 writes it.
SefRuleDef ParseConditionCode(SefLineCursor& line) {
    SefRuleDef rule;
    rule.type = RuleTypeOf(line.PeekChar());
    std::string_view digits = line.ReadDigits(1);
    // P0304 gives the subjects "03" and "04". Cutting by the size of what was taken, not by 2,
    // keeps remove_prefix inside the view when the number of digits is odd: "030" gives "03" and
    // "0".
    while (!digits.empty()) {
        rule.subjects.push_back(digits.substr(0, 2));
        digits.remove_prefix(rule.subjects.back().size());
    }
    return rule;
}

// The numbers of [2:5:1], as far as they are there.
void ParseMaskBounds(std::string_view bounds, SefMaskEntry& entry) {
    SefLineCursor numbers(bounds, 0, nullptr);
    // The order of the pointers is the order of the numbers: 2:5:1 gives minLength 2, maxLength 5
    // and repeat 1. With ":5" the first becomes kNotGiven and the second 5.
    for (int* const bound : {&entry.minLength, &entry.maxLength, &entry.repeat}) {
        const std::string_view number = numbers.ReadUntil(':');
        *bound = number.empty() ? SefMaskEntry::kNotGiven : ToInt(number);
    }
}

// Each turn of the loop makes one entry, so an entry's index is its position in the mask.
// ".O[2:5:1]." gives one entry with designator 'O' and the bounds 2, 5 and 1, then one with
// nothing but its mark.
SefMask ParseMask(std::string_view text) {
    SefMask mask;
    SefLineCursor line(text, 0, nullptr);
    for (std::string_view mark = line.ReadToken(); !mark.empty(); mark = line.ReadToken()) {
        SefMaskEntry& entry = mask.emplace_back();
        entry.mark = mark[0];
        const std::string_view next = line.PeekToken();
        if (!next.empty() && IsAsciiLetter(next[0])) {
            entry.designator = line.ReadToken()[0];
        }
        if (line.TakeToken("[")) {
            ParseMaskBounds(line.ReadUntil(']'), entry);
        } else if (line.TakeToken("*")) {
            entry.compositeMask = line.ReadInt();
        }
    }
    return mask;
}

}  // namespace

int SefReader::ParseSegmentLine(SefLineCursor& line) {
    const std::string_view id = line.ReadToken();
    SefGroupDef segment;
    RETURN_IF_ERROR(ParseGroupDef(line, segment));
    file_.segments.emplace(id, std::move(segment));
    return 0;
}

int SefReader::ParseCompositeLine(SefLineCursor& line) {
    const std::string_view id = line.ReadToken();
    SefGroupDef composite;
    RETURN_IF_ERROR(ParseGroupDef(line, composite));
    file_.composites.emplace(id, std::move(composite));
    return 0;
}

int SefReader::ParseGroupDef(SefLineCursor& line, SefGroupDef& definition) {
    RETURN_IF_ERROR(line.ReadExpected("="));
    std::string_view token;
    unsigned ordinal = 0;
    // The list hands back the first token that opens no element: "+" leads to the rules, "," to
    // the masks, and anything else ends the line without an error.
    RETURN_IF_ERROR(ParseElementList(line, ordinal, definition.elements, token));
    if (token == "+") {
        // PeekChar does not consume, so each parser still sees its own letter. R0203P0304 takes
        // two turns, one for each letter with its digits.
        while (IsAsciiLetter(line.PeekChar()) || IsAsciiDigit(line.PeekChar())) {
            definition.rules.push_back(line.PeekChar() == 'D' ? ParseDependencyNote(line)
                                                              : ParseConditionCode(line));
        }
        token = line.ReadToken();
    }
    while (token == "," && !line.AtEnd()) {
        definition.masks.push_back(ParseMask(line.ReadUntil(',')));
    }
    return 0;
}

int SefReader::ParseElementList(SefLineCursor& line, unsigned& ordinal,
                                std::vector<SefElementRef>& elements, std::string_view& token) {
    for (token = line.ReadToken(); token == "[" || token == "{"; token = line.ReadToken()) {
        if (token == "{") {
            RETURN_IF_ERROR(ParseRepeatedElements(line, ordinal, elements));
            continue;
        }
        SefElementRef element;
        bool complete = false;
        RETURN_IF_ERROR(ParseElementRef(line, ordinal, element, complete));
        if (complete) {
            elements.push_back(element);
        }
    }
    return 0;
}

// What follows "{": 2[66,X][67,X]}. The copies keep their ordinals.
int SefReader::ParseRepeatedElements(SefLineCursor& line, unsigned& ordinal,
                                     std::vector<SefElementRef>& elements) {
    // Braces can lie in braces, and ParseElementList then comes back here, so this level is held
    // until the method returns and bounds the recursion.
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    const std::int64_t count = std::max(line.ReadInt(), 0);
    std::vector<SefElementRef> repeated;
    std::string_view token;
    RETURN_IF_ERROR(ParseElementList(line, ordinal, repeated, token));
    // Counted before the copies are made, and in 64 bits so that the product does not overflow
    // int. Nested braces multiply: {1000{1000[66,X]}} asks for 1000 and then for 1000000.
    RETURN_IF_ERROR(load_.CountObjects(count * static_cast<std::int64_t>(repeated.size())));
    // In [98,M][93,X]{2[66,X][67;2:80,X]} the ordinals run 1, 2, 3, 4, 3, 4, and an element after
    // the brace gets 5. The test for an empty list spares a large count its idle turns.
    for (std::int64_t i = 0; i < count && !repeated.empty(); ++i) {
        elements.insert(elements.end(), repeated.begin(), repeated.end());
    }
    return 0;
}

// What follows "[": !98@3;2:10,M,5]
int SefReader::ParseElementRef(SefLineCursor& line, unsigned& ordinal, SefElementRef& element,
                               bool& complete) {
    RETURN_IF_ERROR(line.ReadMarkedId(element.usage.mark, element.id));
    int commas = 0;
    bool hasOrdinal = false;
    for (std::string_view token = line.ReadToken(); token != "]"; token = line.ReadToken()) {
        // The line ended before "]". As complete stays false, the caller drops the element without
        // failing.
        if (token.empty()) {
            return 0;
        }
        // Counted even when the value behind the comma is left out, so 98,,5 still reads 5 as the
        // repeat.
        commas += token == "," ? 1 : 0;
        if (token == "@") {
            RETURN_IF_ERROR(line.Require(line.PeekToken(), "Ordinal"));
            ordinal = static_cast<unsigned>(line.ReadInt());
            hasOrdinal = true;
        } else if (token == "," && commas > 1 && line.TakeToken(">")) {
            element.repeat = -1;  // ">1" sets no limit
            (void)line.ReadToken();
        } else if (!IsWordToken(line.PeekToken())) {
            continue;  // the value is left out
        } else if (token == ";") {
            element.minLength = line.ReadInt();
        } else if (token == ":") {
            element.maxLength = line.ReadInt();
        } else if (token == "," && commas == 1) {
            element.usage.designator = line.ReadToken()[0];
        } else if (token == ",") {
            element.repeat = line.ReadInt();
        }
    }
    // An ordinal written with "@" moves the shared counter, and the next element without one goes
    // on from it: after @3 comes 4.
    ordinal += hasOrdinal ? 0 : 1;
    element.ordinal = static_cast<int>(ordinal);
    complete = true;
    return 0;
}
