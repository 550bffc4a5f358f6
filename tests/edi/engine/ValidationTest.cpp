/*
 * Checks the validation of single segments against definitions built by hand, without a parser.
 * ReadSegment splits a text into elements and Findings turns each warning into a line.
 * ValidateSegmentStructure works on a segment that is not yet bound, while ValidateSegmentElements
 * and ValidateSegmentRules are run after BindDefinition. Warnings do not fail a check by
 * themselves: the answer of the hook decides whether it goes on.
 */
#include "edi/engine/validation/Validation.h"

#include <gtest/gtest.h>

#include "edi/engine/parser/EdiTokenizer.h"
#include "edi/schema/SchemaModel.h"

namespace {

constexpr EdiDelimiters kDelimiters{.segmentTerminator = '~',
                                    .elementSeparator = '*',
                                    .componentSeparator = ':',
                                    .subComponentSeparator = '&',
                                    .repetitionSeparator = '^'};

// Keeps each finding as "code at position /element code: text".
class Findings final : public ValidationReportHook {
public:
    // The answer is what Report returns for each finding: 0 lets the checks go on, another value
    // ends them and becomes their result.
    explicit Findings(int answer = 0) : answer_(answer) {}
    int Report(const ValidationWarning& warning) override {
        // These four are the same for all findings here, so they are checked at once and left out
        // of the text. Segments must therefore come from ReadSegment and have the tag N1. The tag
        // holds even where the bound definition has no name.
        EXPECT_EQ(warning.segmentNumber, 7);
        EXPECT_EQ(warning.segmentTag, "N1");
        EXPECT_EQ(warning.interchangeCode, "000");
        EXPECT_EQ(warning.segmentCode, "8");
        text += std::to_string(warning.code) + " at " + std::to_string(warning.elementPosition) +
                " /" + std::string(warning.elementCode) + ": " + std::string(warning.text) + "\n";
        return answer_;
    }

    std::string text;

private:
    int answer_;
};

// Takes the delimiters from kDelimiters, as there is no interchange header to read them from. The
// number 7 is the one that Findings expects.
EdiSegment ReadSegment(std::string_view text) {
    EdiSegment segment;
    EXPECT_EQ(EdiTokenizer::ReadHeader(text, kDelimiters, nullptr, segment), 0);
    segment.SetNumber(7);
    return segment;
}

// N1: a code, up to three texts, and two composites of which the second has sub-components.
SchemaSegment MakeDefinition() {
    SchemaSegment definition;
    definition.name = definition.tag = "N1";
    SchemaElement& code = definition.AddSimpleElement("E1", SchemaDataType::ID, 2, 3, false);
    auto codes = std::make_shared<SchemaCodeList>();
    // Codes are compared with regard to case: ab is accepted, but AB is reported although it has a
    // valid length.
    for (const char* each : {"ST", "BY", "ab"}) {
        codes->Add(each);
    }
    codes->Freeze();
    code.codes = codes;
    // A greatest length of -1 sets no upper limit. The limit of 3 applies to the repetitions, so
    // A^B^C passes and a fourth one is reported.
    definition.AddSimpleElement("E2", SchemaDataType::AN, 1, -1, true).maxOccurs = 3;
    SchemaElement& composite = definition.AddComposite("E3", true);
    composite.AddComponent(SchemaDataType::AN, 1, 2, false);
    composite.AddComponent(SchemaDataType::AN, 1, 2, false);
    SchemaElement& nested = definition.AddComposite("E4", true);
    nested.AddComponent(SchemaDataType::AN, 1, 2, true);
    // Added without a type or length of its own and then turned into a composite. Its parts are
    // reported as E4.2.1 and E4.2.2, one level deeper than those of E3.
    SchemaElement& inner = nested.AddComponent(SchemaDataType::None, 0, -1, true);
    inner.kind = SchemaElementKind::Composite;
    inner.AddComponent(SchemaDataType::AN, 1, 2, false);
    inner.AddComponent(SchemaDataType::AN, 1, 2, false);
    return definition;
}

}  // namespace

TEST(ValidationTest, ReportsWhatDoesNotFitTheDefinition) {
    // A null in elements means that the second pass reports the same as the first, an empty text
    // that it reports nothing. N1*S shows that checks do not stop at the first fault: length 1 is
    // below 2, and S is no listed code. In N1*ST*****X the X is element 6, and the empty element 5
    // before it is reported as present too. The components in A:B:C: are counted from zero, so "at
    // 2" is C and "at 3" the empty one after it.
    static const struct {
        const char* segment;
        const char* structure;  // findings while the segment is matched
        const char* elements;   // and when it has been processed
    } kCases[] = {
        {"N1*ST", "", ""},
        {"N1*ab*A^B^C*A:B*A:B&C", "", ""},
        // Lengths and codes
        {"N1*S",
         "11 at 1 /4: Value for field E1 has length (1) outside of range [2,3].\n"
         "12 at 1 /7: Value for field E1 has value (S) not included in enumeration.\n",
         nullptr},
        {"N1*ABCD",
         "11 at 1 /5: Value for field E1 has length (4) outside of range [2,3].\n"
         "12 at 1 /7: Value for field E1 has value (ABCD) not included in enumeration.\n",
         nullptr},
        {"N1*AB", "12 at 1 /7: Value for field E1 has value (AB) not included in enumeration.\n",
         nullptr},
        {"N1**A",
         "11 at 1 /4: Value for field E1 has length (0) outside of range [2,3].\n"
         "12 at 1 /7: Value for field E1 has value () not included in enumeration.\n",
         nullptr},
        // Repetitions. Before a segment is bound its elements have names of their own.
        {"N1*ST*A^B^C^D", "32 at 2 /12: Field N102 has 4 repetitions, but schema only allows 3.\n",
         "32 at 2 /12: Field E2 has 4 repetitions, but schema only allows 3.\n"},
        // Composites: matching reports the element's position, processing that of the component.
        {"N1*ST**A:BBB",
         "11 at 3 /5: Value for field E3.2 has length (3) outside of range [1,2].\n",
         "11 at 2 /5: Value for field E3.2 has length (3) outside of range [1,2].\n"},
        // A component that is defined as simple keeps the separator of sub-components as text.
        {"N1*ST**A&B:C",
         "11 at 3 /5: Value for field E3.1 has length (3) outside of range [1,2].\n",
         "11 at 1 /5: Value for field E3.1 has length (3) outside of range [1,2].\n"},
        {"N1*ST**A", "13 at 3 /1: Component E3.2 is required, but it's missing.\n", nullptr},
        {"N1*ST**A:B:C:",
         "0 at 3 /13: Component at 2 is not required, but is present.\n"
         "0 at 3 /13: Component at 3 is not required, but is present.\n",
         ""},
        {"N1*ST***A:BBB&C",
         "11 at 2 /5: Value for field E4.2.1 has length (3) outside of range [1,2].\n",
         "11 at 1 /5: Value for field E4.2.1 has length (3) outside of range [1,2].\n"},
        {"N1*ST***A:B", "13 at 2 /1: Component E4.2.2 is required, but it's missing.\n",
         "13 at 2 /1: Sub component E4.2.2 is required, but it's missing.\n"},
        // An optional composite is passed over only when all of it is empty.
        {"N1*ST**:*:&", "", ""},
        {"N1*ST***:&C",
         "11 at 2 /4: Value for field E4.2.1 has length (0) outside of range [1,2].\n",
         "11 at 1 /4: Value for field E4.2.1 has length (0) outside of range [1,2].\n"},
        // Elements too many
        {"N1*ST*****X",
         "14 at 5 /13: Element N105 is not defined in the schema, but is present.\n"
         "14 at 6 /13: Element N106 is not defined in the schema, but is present.\n",
         ""},
    };
    const SchemaSegment definition = MakeDefinition();
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.segment);
        EdiSegment segment = ReadSegment(c.segment);
        Findings structure;
        // The result is 0 even with findings, since the hook answers 0.
        EXPECT_EQ(ValidateSegmentStructure(segment, &definition, &structure), 0);
        EXPECT_EQ(structure.text, c.structure);
        // FitsDefinition has to agree with the full check in every row, including those whose only
        // findings have the code 0.
        EXPECT_EQ(FitsDefinition(segment, definition), structure.text.empty());

        // Has to come between the two passes: the first names the element by its place, as N102,
        // and the second by its definition, as E2.
        segment.BindDefinition(&definition);
        Findings elements;
        EXPECT_EQ(ValidateSegmentElements(segment, &definition, &elements, true), 0);
        EXPECT_EQ(elements.text, c.elements == nullptr ? c.structure : c.elements);
    }
}

// Only the first required element past the end of the segment is reported, at the place right
// after the last element present. N1*A has one element, so the optional E2 is passed over and E3
// is reported at 2, not at 3. N1*A* has two, which moves the same finding to 3. In N1*A*B* the
// empty third element is the required E3 itself, so E4 is the one missing, and the separator at
// the end gives no finding of its own.
TEST(ValidationTest, ReportsTheNextMissingElementAndATrailingSeparator) {
    SchemaSegment definition;
    // With a least length of 0 an empty element that is present passes the length check, which
    // leaves just the findings about missing elements and the separator.
    definition.AddSimpleElement("E1", SchemaDataType::AN, 0, -1, true);
    definition.AddSimpleElement("E2", SchemaDataType::AN, 0, -1, true);
    definition.AddSimpleElement("E3", SchemaDataType::AN, 0, -1, false);
    definition.AddSimpleElement("E4", SchemaDataType::AN, 0, -1, false);
    const std::string missing = "10 at 3 /1: Data Element E3 is required, but it's missing.\n";
    const std::string trailing = "14 at 2 /6: Segment has trailing delimiter.\n";
    const struct {
        const char* segment;
        bool allowTrailing;
        std::string findings;
    } kCases[] = {
        {"N1*A*B", false, missing},
        {"N1*A*", false, trailing + missing},
        {"N1*A*", true, missing},
        {"N1*A", false, "10 at 2 /1: Data Element E3 is required, but it's missing.\n"},
        {"N1*A*B*", false,
         "10 at 4 /1: Data Element E4 is required, but "
         "it's missing.\n"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.segment);
        EdiSegment segment = ReadSegment(c.segment);
        segment.BindDefinition(&definition);
        Findings findings;
        EXPECT_EQ(ValidateSegmentElements(segment, &definition, &findings, c.allowTrailing), 0);
        EXPECT_EQ(findings.text, c.findings);
    }
}

TEST(ValidationTest, CountsDigitsAndLooksPastOptionalComponents) {
    SchemaSegment definition;
    definition.AddSimpleElement("N", SchemaDataType::N, 2, 3, true);
    definition.AddSimpleElement("R", SchemaDataType::R, 1, 3, true);
    SchemaElement& composite = definition.AddComposite("C", true);
    composite.AddComponent(SchemaDataType::AN, 1, 3, true);
    composite.AddComponent(SchemaDataType::AN, 1, 3, true);
    composite.AddComponent(SchemaDataType::AN, 1, 3, false);
    // For the types N and R the sign and one decimal separator do not count: -123 and -1,23 both
    // have length 3. A second separator does, so 1.2.3 has length 4. In an AN component every
    // character counts, so -1.2 has 4. In ::-1.2 the empty optional components pass despite their
    // least length of 1, and in a lone A the check goes past C.2 to find C.3 missing.
    static constexpr struct {
        const char *segment, *findings;
    } kCases[] = {
        {"N1*-123*-1,23", ""},
        {"N1*-1", "11 at 1 /4: Value for field N has length (1) outside of range [2,3].\n"},
        {"N1**1.2.3", "11 at 2 /5: Value for field R has length (4) outside of range [1,3].\n"},
        {"N1***::-1.2", "11 at 3 /5: Value for field C.3 has length (4) outside of range [1,3].\n"},
        {"N1***A", "13 at 3 /1: Component C.3 is required, but it's missing.\n"},
    };
    for (const auto& c : kCases) {
        Findings findings;
        EXPECT_EQ(ValidateSegmentStructure(ReadSegment(c.segment), &definition, &findings), 0);
        EXPECT_EQ(findings.text, c.findings) << c.segment;
    }
}

TEST(ValidationTest, TellsSubjectsOfOneNameApartByTheirPositions) {
    SchemaSegment definition;
    definition.AddComposite("C1", true);
    definition.AddComposite("C1", true);
    // Both subjects have the name C1, so only the positions 1 and 2 can tell which composite each
    // one means.
    definition.rules.push_back({SchemaRule::Exclusion, {"C1", "C1"}, {1, 2}});
    // In N1**x the first composite is empty, so one subject is present and the exclusion holds.
    // N1*x*y fills both and breaks it.
    for (const auto& [text, isBroken] : {std::pair("N1**x", false), std::pair("N1*x*y", true)}) {
        EdiSegment segment = ReadSegment(text);
        segment.BindDefinition(&definition);
        Findings findings;
        EXPECT_EQ(ValidateSegmentRules(segment, &findings), 0);
        EXPECT_EQ(findings.text.starts_with("42"), isBroken) << text;
    }
}

TEST(ValidationTest, ChecksEachSyntaxRule) {
    // The texts differ in what they list: Exclusion names all its subjects, OneOrNone only those
    // present, Paired only those missing. With A present, Conditional needs all the others, so AC
    // fails for B, while ListConditional is content with one of them. FirstThenNone allows BC,
    // because A is absent. Position 0 marks a rule of the segment itself, not of a composite.
    static const struct {
        int type;
        const char* present;  // the elements with a value, of A, B and C
        const char* finding;
    } kCases[] = {
        {SchemaRule::Exclusion, "B", ""},
        {SchemaRule::Exclusion, "AB",
         "42 at 0 /I12: Exclusion rule validation failed. Only one of the of the following "
         "elements "
         "can be present in this container: A, B, C\n"},
        {SchemaRule::Paired, "", ""},
        {SchemaRule::Paired, "ABC", ""},
        {SchemaRule::Paired, "C",
         "40 at 0 /1: Paired rule validation failed. The following elements are missing from this "
         "container: A, B\n"},
        {SchemaRule::Required, "C", ""},
        {SchemaRule::Required, "",
         "41 at 0 /I9: Required rule validation failed. At least one of the following elements "
         "must "
         "be present in this container: A, B, C\n"},
        {SchemaRule::OneOrNone, "", ""},
        {SchemaRule::OneOrNone, "AC",
         "46 at 0 /I12: One or None validation failed. Only one of the elements can be present or "
         "none should be present, but the following elements are present: A, C\n"},
        {SchemaRule::Conditional, "BC", ""},
        {SchemaRule::Conditional, "AC",
         "43 at 0 /I12: Conditional rule validation failed. A is present, but the following "
         "elements are missing from this container: B\n"},
        {SchemaRule::ListConditional, "AC", ""},
        {SchemaRule::ListConditional, "A",
         "44 at 0 /I12: List Conditional rule validation failed. A is present, but none of the "
         "following elements could be found in this container: B, C\n"},
        {SchemaRule::FirstThenNone, "BC", ""},
        {SchemaRule::FirstThenNone, "AC",
         "45 at 0 /I12: First, then None validation failed. Since element A is present, none of "
         "these elements can be present: C\n"},
        {8, "", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << "rule " << c.type << " with " << c.present);
        const std::string_view present = c.present;
        SchemaSegment definition;
        SchemaRule& rule = definition.rules.emplace_back();
        rule.type = c.type;
        std::string text = "N1";
        // Builds definition, rule and segment in the same order, so that the names meet their
        // elements. An absent element still gets its separator: AC becomes N1*x**x, which keeps C
        // in the third place.
        for (const char* name : {"A", "B", "C"}) {
            rule.AddSubject(name);
            definition.AddSimpleElement(name, SchemaDataType::AN, 0, -1, true);
            text += present.find(name) == std::string_view::npos ? "*" : "*x";
        }
        EdiSegment segment = ReadSegment(text);
        segment.BindDefinition(&definition);
        Findings findings;
        EXPECT_EQ(ValidateSegmentRules(segment, &findings), 0);
        EXPECT_EQ(findings.text, c.finding);
    }
}

TEST(ValidationTest, ChecksRulesOfACompositeInEveryRepetition) {
    SchemaSegment definition;
    definition.AddSimpleElement("A", SchemaDataType::AN, 0, -1, true);
    SchemaElement& composite = definition.AddComposite("C", true);
    composite.AddComponent(SchemaDataType::AN, 0, -1, true);
    composite.AddComponent(SchemaDataType::AN, 0, -1, true);
    // The rule hangs on the composite, not on the segment, so it is checked for each repetition by
    // itself and its findings carry the composite's position 2.
    SchemaRule& rule = composite.rules.emplace_back();
    rule.AddSubject("c.1");  // in any case
    rule.AddSubject("C.2");
    // The first repetition has both components, the second lacks C.2 and the third lacks C.1.
    // Taken together, the repetitions would hide both gaps.
    EdiSegment segment = ReadSegment("N1**x:y^x^:y");
    segment.BindDefinition(&definition);

    const std::string start =
        "40 at 2 /1: Paired rule validation failed. The following elements are missing from this "
        "container: ";
    Findings findings;
    EXPECT_EQ(ValidateSegmentRules(segment, &findings), 0);
    // The missing component is named as the rule spells it, hence the small c in the second
    // finding.
    EXPECT_EQ(findings.text, start + "C.2\n" + start + "c.1\n");
    Findings strict(1099);  // the first finding ends the checks
    // The hook's 1099 comes back unchanged, and the third repetition is not reached.
    EXPECT_EQ(ValidateSegmentRules(segment, &strict), 1099);
    EXPECT_EQ(strict.text, start + "C.2\n");
}
