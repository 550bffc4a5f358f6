// Loads a SEF file, which describes a release of an EDI standard, or a part of one, as text.
//
// The lines are read into a SefFile first; then each line of the SETS section becomes a transaction
// set, for which segments, composites, elements and codes are looked up by their ids.
#pragma once

#include "edi/schema/SchemaLoad.h"
#include "edi/schema/sef/SefFile.h"
#include "edi/schema/sef/SefLineCursor.h"

class SefReader {
public:
    explicit SefReader(SchemaLoad& load) : load_(load) {}

    [[nodiscard]] int ParseFile();
    [[nodiscard]] int BuildTransactionSets();

private:
    using LineParser = int (SefReader::*)(SefLineCursor& line);
    struct Section {
        std::string_view name;
        LineParser parse;
    };
    static const Section kSections[];

    // --- Reading (SefReader.cpp, SefSetLines.cpp, SefSegmentLines.cpp) ---
    [[nodiscard]] int ReadText();
    [[nodiscard]] int ParseLines(int& lineNumber);
    // Null for sections that are ignored.
    static LineParser ParseSectionHeader(std::string_view line);
    [[nodiscard]] int ParseIniLine(SefLineCursor& line);
    [[nodiscard]] int ParseElementLine(SefLineCursor& line);
    [[nodiscard]] int ParseCodesLine(SefLineCursor& line);
    [[nodiscard]] int ParseTextLine(SefLineCursor& line);

    // They run on through all groups of a line. Files may let them overflow.
    struct SetCounters {
        unsigned position = 0;
        unsigned increment = 10;
        unsigned ordinal = 0;
    };
    [[nodiscard]] int ParseSetEntry(SefLineCursor& line);
    [[nodiscard]] int ParseSetLine(SefLineCursor& line, SetCounters& counters,
                                   std::vector<SefSetNode>& nodes);
    [[nodiscard]] int ParseGroup(SefLineCursor& line, SetCounters& counters, SefSetNode& loop);
    // Leaves `complete` false when the line ends too soon: such a reference is dropped.
    [[nodiscard]] int ParseSegmentRef(SefLineCursor& line, SetCounters& counters,
                                      SefSetNode& segment, bool& complete);

    [[nodiscard]] int ParseSegmentLine(SefLineCursor& line);
    [[nodiscard]] int ParseCompositeLine(SefLineCursor& line);
    [[nodiscard]] int ParseGroupDef(SefLineCursor& line, SefGroupDef& definition);
    // Ends with the token behind the list.
    [[nodiscard]] int ParseElementList(SefLineCursor& line, unsigned& ordinal,
                                       std::vector<SefElementRef>& elements,
                                       std::string_view& token);
    [[nodiscard]] int ParseRepeatedElements(SefLineCursor& line, unsigned& ordinal,
                                            std::vector<SefElementRef>& elements);
    [[nodiscard]] int ParseElementRef(SefLineCursor& line, unsigned& ordinal,
                                      SefElementRef& element, bool& complete);

    // --- Building (SefBuilding.cpp) ---
    [[nodiscard]] int BuildTransactionSet(const SefSetDef& definition, SchemaTransactionSet& set);
    [[nodiscard]] int BuildNodes(const std::vector<SefSetNode>& nodes, SchemaNode& parent);
    [[nodiscard]] int BuildLoop(const SefSetNode& group, SchemaLoop& loop);
    [[nodiscard]] int BuildSegment(const SefSetNode& reference, SchemaSegment& segment);
    [[nodiscard]] int BuildElements(const SefGroupDef& definition, const SefMask* mask,
                                    SharedElements& built);
    [[nodiscard]] int BuildElement(const SefElementRef& reference, const SefMaskEntry* mask,
                                   SchemaElement& element);
    [[nodiscard]] int BuildSimpleElement(const SefElementRef& reference,
                                         const SefElementDef& definition, SchemaElement& element);
    [[nodiscard]] int BuildComposite(const SefElementRef& reference, const SefMaskEntry* mask,
                                     SchemaElement& composite);
    [[nodiscard]] int BuildRules(const std::vector<SefRuleDef>& definitions,
                                 std::string_view prefix,
                                 const std::vector<SchemaElement>& elements,
                                 std::vector<SchemaRule>& rules);

    SchemaLoad& load_;
    SefFile file_;
    UniqueNames names_;                // of the current transaction set
    SefPlace place_;                   // of the element that is being built
    bool codesDependOnPlace_ = false;  // of an element of the segment
};
