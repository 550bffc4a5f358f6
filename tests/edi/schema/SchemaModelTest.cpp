/*
 * Checks the schema model on objects built in memory, and the SchemaSet that finds the right one
 * for a transaction. Nodes come from a short text notation, while elements, names and code lists
 * are made by hand. For the lookup, MakeSet gives sets that have only a version and a type; they
 * are registered with settings that can fill in what is missing, and are then asked for with the
 * version of a standard and a document type. Code lists and sets are frozen once they are
 * complete, and lookups must work the same before and after for a code list.
 */
#include "edi/schema/SchemaModel.h"

#include <gtest/gtest.h>

#include "edi/LoadedSchema.h"
#include "edi/SchemaText.h"
#include "edi/engine/standards/EdiStandard.h"
#include "edi/schema/SchemaSet.h"

TEST(SchemaModelTest, NamesItsNodes) {
    const auto schema = SchemaText::Parse("ST L[0,200]{M{N1_2:N1 N3}} BEG E{}");
    // Loops can be addressed by the tag of their first segment as well: L and M both begin with
    // N1, so N1/N1/N3 is L/M/N3. The display of a loop shows that tag with the loop's own limits,
    // and nothing ahead of the brackets if it is empty, as for E. L/N3 leaves out a level and
    // finds nothing, and elements are not nodes, so BEG/01 does not exist either.
    static constexpr struct {
        const char* path;
        const char* display;  // null: there is no such node
    } kCases[] = {
        {"BEG", "BEG[1,1]"},     {"/L", "{ N1[0,200] }"},
        {"L/M/N1_2", "N1[1,1]"}, {"/L/M/N1", "N1[1,1]"},  // no name, but a tag
        {"N1/N1/N3", "N3[1,1]"}, {"E", "{ [1,1] }"},
        {"L/N3", nullptr},       {"BEG/01", nullptr},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.path);
        const SchemaNode* node = schema->FindByPath(c.path);
        ASSERT_EQ(node != nullptr, c.display != nullptr);
        if (node != nullptr) {
            EXPECT_EQ(node->GetDisplayText(), c.display);
        }
    }
    // The path does lead to a node, but a loop is not given out as a segment.
    EXPECT_EQ(schema->FindSegmentByPath("L"), nullptr);
    const auto copy = schema->Clone();
    // Climbs from N3 over M and L to the set. It must arrive at the copy, or the nodes of the
    // clone would still point into the original.
    EXPECT_EQ(copy->FindByPath("L/M/N3")->Parent()->Parent()->Parent(), copy.get());
}

TEST(SchemaModelTest, DescribesElements) {
    SchemaSegment segment;
    // The reference points into the segment's elements, so no other element is added while it is
    // in use.
    SchemaElement& composite = segment.AddComposite("C040", false);
    for (int i = 0; i < 2; ++i) {
        composite.AddComponent(SchemaDataType::AN, 0, -1, true);
    }
    EXPECT_EQ(composite.components[1].id, "C040.2");
    // The lengths of the components are simply added, -1 and -1, so a negative result means that
    // there is no limit and is not a length.
    EXPECT_EQ(composite.GetMaxLength(), -2);
    EXPECT_EQ(segment.GetRecordLength(), -1);  // no length that a record could have

    SchemaElement other = composite;
    const auto withCode = [](const char* code) {
        auto codes = std::make_shared<SchemaCodeList>();
        codes->Add(code, "its meaning");
        return codes;
    };
    other.components[0].codes = withCode("A");
    // Here one element has a code list and the other has none, which does count as a difference.
    EXPECT_FALSE(composite.Equals(other));
    composite.components[0].codes = withCode("B");
    EXPECT_TRUE(composite.Equals(other));  // only the number of codes counts

    // Case does not matter, and the digit in n2 is dropped. An unknown or empty name gives None
    // instead of an error.
    for (const auto& [name, type] : {std::pair{"n2", SchemaDataType::N},
                                     {"id", SchemaDataType::ID},
                                     {"AN", SchemaDataType::AN},
                                     {"NUMBER", SchemaDataType::N},
                                     {"X", SchemaDataType::None},
                                     {"", SchemaDataType::None}}) {
        EXPECT_EQ(ParseDataTypeName(name), type) << name;
    }
    // With false the first name stays bare and numbers start with _2; with true even the first one
    // is numbered, and without an underscore.
    UniqueNames names;
    for (const char* name : {"N1", "N1_2", "N1_3"}) {
        EXPECT_EQ(names.Make("N1", false), name);
    }
    for (const char* name : {"N1Loop1", "N1Loop2"}) {
        EXPECT_EQ(names.Make("N1Loop", true), name);
    }
}

TEST(SchemaModelTest, FindsCodesOfAnyLength) {
    SchemaCodeList codes;
    // The codes are chosen to be mistaken for one another: three share their first eight
    // characters, and others differ only in case. ZZ comes twice, which is allowed without the
    // third argument; with it, a repeated code is refused with 1099.
    for (const char* code : {"ZZ", "ab", "ABCDEFGH2", "ABCDEFGH", "ABCDEFGH1", "ZZ", "B"}) {
        codes.Add(code);
    }
    EXPECT_EQ(codes.Add("ab", "twice", true), 1099);
    EXPECT_EQ(codes.Add("aB", "new", true), 0);
    for (int round = 0; round < 2; ++round) {  // before and after Freeze
        for (int i = 0; i < codes.Count(); ++i) {
            EXPECT_TRUE(codes.Contains(codes.Code(i))) << codes.Code(i);
        }
        for (const char* missing : {"", "AB", "A", "ABCDEFGH3", "ABCDEFG", "ZZZ"}) {
            EXPECT_FALSE(codes.Contains(missing)) << missing;
        }
        codes.Freeze();
    }
}

namespace {

std::shared_ptr<const SchemaTransactionSet> MakeSet(const char* version, const char* docType) {
    auto set = std::make_unique<SchemaTransactionSet>();
    set->version = version;
    set->docType = docType;
    // The set is frozen while this function is still its only owner; after that it is handed out
    // as const.
    set->Freeze();
    return set;
}

}  // namespace

TEST(SchemaSetTest, FindsTheSchemaOfATransaction) {
    // Each set is found by its place in the order of registration. The same settings object is
    // filled step by step, so set 3 gets nothing from it, set 4 a version, and set 5 both a
    // version and a type.
    SchemaSet schemas;
    SchemaSettings settings;
    schemas.RegisterTransactionSet(MakeSet("00401", "850"), settings);
    schemas.RegisterTransactionSet(MakeSet("d96a", "orders"), settings);
    schemas.RegisterTransactionSet(MakeSet("D01B", "CONTRL"), settings);
    schemas.RegisterTransactionSet(MakeSet("", ""), settings);
    (void)settings.schemaVersion.Assign("004010VICS");
    schemas.RegisterTransactionSet(MakeSet("", ""), settings);
    (void)settings.schemaType.Assign("810");
    schemas.RegisterTransactionSet(MakeSet("", ""), settings);
    schemas.RegisterTransactionSet(MakeSet("00401", "850"), settings);  // the first one counts

    // X12 versions agree if their first five characters do, so 004010X098 finds set 0. Set 5 takes
    // 004010VICS and 810 from its settings and so answers to 004010 with 810. CONTRL is found
    // under D96A although it was registered as D01B, but only for EDIFACT.
    static constexpr struct {
        StandardId standard;
        const char* version;
        const char* docType;
        int found;
    } kCases[] = {
        {StandardId::X12, "00401", "850", 0},       {StandardId::X12, "004010X098", "850", 0},
        {StandardId::X12, "00501", "850", -1},      {StandardId::X12, "004010", "810", 5},
        {StandardId::Edifact, "D96A", "ORDERS", 1}, {StandardId::Edifact, "D96A", "CONTRL", 2},
        {StandardId::X12, "D96A", "CONTRL", -1},
    };
    SchemaSet copy;
    copy.CopyFrom(schemas);
    for (const auto& c : kCases) {
        SCOPED_TRACE(std::string(c.version) + " " + c.docType);
        const auto standard = MakeEdiStandard(c.standard);
        standard->SetVersion(c.version);
        const SchemaTransactionSet* expected = c.found < 0 ? nullptr : &schemas.At(c.found);
        EXPECT_EQ(schemas.FindTransactionSet(*standard, c.docType).get(), expected);
        // The copy must give the same address, so CopyFrom shares the sets and does not clone
        // them.
        EXPECT_EQ(copy.FindTransactionSet(*standard, c.docType).get(), expected);
    }
}

// Such a schema needs no version of its own.
TEST(SchemaSetTest, FindsTheSchemaOfAVdaMessageByItsFileName) {
    const TempFolder folder;
    SchemaSet schemas;
    // The 02 asked for below stands nowhere in the text, only in the file name between the
    // underscores.
    const std::string file =
        folder.Put("vda_02_511.sef", ".SETS\n511=[511]\n.SEGS\n511=[1]\n.ELMS\n1=AN,2,2\n");
    ASSERT_EQ(schemas.LoadSchemaFile(file.c_str(), 0, {}), 0);
    const auto standard = MakeEdiStandard(StandardId::Vda);
    standard->SetVersion("02");
    EXPECT_EQ(schemas.FindTransactionSet(*standard, "511").get(), &schemas.At(0));
    EXPECT_EQ(schemas.FindTransactionSet(*standard, "512"), nullptr);
}

TEST(SchemaSetTest, KeepsReplacedSetsForThoseWhoPointIntoThem) {
    SchemaSet schemas;
    auto set = MakeSet("00401", "850");
    const std::weak_ptr<const SchemaTransactionSet> kept = set;
    // The set is moved in, so the test keeps no owner of its own. Otherwise the weak pointer would
    // stay valid no matter what CopyFrom does with the old sets.
    schemas.RegisterTransactionSet(std::move(set), {});
    schemas.CopyFrom(SchemaSet());
    EXPECT_EQ(schemas.Count(), 0);
    EXPECT_FALSE(kept.expired());
}
