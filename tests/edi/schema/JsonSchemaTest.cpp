// JSON schemas with their release dictionaries.
#include <gtest/gtest.h>

#include "edi/LoadedSchema.h"

namespace {

class JsonSchemaTest : public testing::Test {
protected:
    // The loader gets to the dictionary through the Release, so the end of its file name has to
    // agree with the "D96A" below. It is written first because LoadedSchema reads both files while
    // it is constructed.
    LoadedSchema Load(const std::string& structure, const std::string& dictionary) {
        folder_.Put("Tarnex_D96A.json", dictionary);
        return LoadedSchema(folder_.Put(
            "a.json", R"({"Release": "D96A", "DocumentType": "ORDERS", "TransactionSet": [)" +
                          structure + "]}"));
    }
    // The segment BEG with these elements.
    LoadedSchema LoadElements(const std::string& elements, const std::string& before = "") {
        // The text in "before" goes straight in front of "Segments", so it must be empty or end
        // with a comma.
        return Load(R"({"id": "BEG"})",
                    "{" + before + R"("Segments": {"BEG": {"Elements": [)" + elements + "]}}}");
    }

    TempFolder folder_;
};

TEST_F(JsonSchemaTest, EntriesGiveLoopsChoicesAndSegments) {
    // A max of 0 is read as 1, UNBOUNDED becomes 999999 and a number may be given as a string. An
    // entry without min or max gets [1,1]. The empty loop of B leaves it a plain segment, and a
    // choice, having no name of its own, is called "*".
    const LoadedSchema schema = Load(
        R"({"id": "NAD", "min": 0, "max": 0}, {"ID": "G1", "max": "UNBOUNDED", "loop": [
            {"id": "NAD", "max": "7"}, {"choice": [{"id": "A"}, {"id": "B", "loop": []}]}]})",
        R"({"Segments": {"NAD": {}, "A": {}, "B": {}}})");
    ASSERT_EQ(schema.code, 0) << schema.error;
    const SchemaTransactionSet& set = *schema.sets[0];
    EXPECT_EQ(set.name + " " + set.specName + " " + set.version + " " + set.docType,
              "JSON_D96A_ORDERS JSON D96A ORDERS");
    EXPECT_EQ(DescribeNodes(set), "NAD[0,1] G1[1,999999]{ NAD_2[1,7] *[1,1]{ A[1,1] B[1,1] } }");
    EXPECT_EQ(set.FindByPath("G1/*")->Kind(), SchemaNodeKind::Choice);
    // Names are unique in the whole set, so the second NAD becomes NAD_2 though it stands in
    // another loop; the tag stays what the document has.
    EXPECT_EQ(schema.Segment("G1/NAD_2").tag, "NAD");
}

TEST_F(JsonSchemaTest, DefinitionsGiveElements) {
    // A count repeats an element and moves the position on: after a count of 2 the next one is
    // BEG03, and a count of 0 gives none. Copies of a component keep one name instead, C101 twice.
    // Copies of a composite name their components after themselves, BEG0201 and BEG0301. "length"
    // sets both limits, and an element is optional unless "required" says otherwise, as " Yes ", 1
    // or the like.
    static constexpr struct {
        const char *definitions, *elements;
    } kCases[] = {
        {R"({"count": 2, "datatype": "n2", "length": 3, "required": " Yes "}, {"repeat": 4})",
         "BEG01:N[3,3] BEG02:N[3,3] BEG03:None[0,-1]?*4"},
        {R"({"name": "E#1", "minlength": "1", "MaxLength": 5, "required": false}, {"count": 0})",
         "E_1:None[1,5]?"},
        {R"({"name": "C1", "components": [{"count": 2, "required": 1}, {"name": "x"}]},
            {"count": 2, "components": [{}]})",
         "C1:(C101:None[0,-1] C101:None[0,-1] x:None[0,-1]?)? BEG02:(BEG0201:None[0,-1]?)? "
         "BEG03:(BEG0301:None[0,-1]?)?"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.definitions);
        const LoadedSchema schema = LoadElements(c.definitions);
        ASSERT_EQ(schema.code, 0) << schema.error;
        EXPECT_EQ(DescribeElements(schema.Segment("BEG").Elements()), c.elements);
    }
}

TEST_F(JsonSchemaTest, TheFirstQualifierListCounts) {
    // The order of the members inside the JSON object decides. The first element has its reference
    // ahead of its own list, so it takes 00 from q; the second has them the other way round and
    // keeps 01 and 02. Blanks around the reference do not matter.
    const LoadedSchema schema = LoadElements(
        R"({"id": "3#5", "desc": "a\u0020\"#\"", "qualifierref": " q ", "qualifiers": {"9": ""}},
           {"qualifiers": {"01": "Buyer", "02": "Seller"}, "qualifierref": "q"})",
        R"("Qualifiers": {"q": {"00": "Original"}}, )");
    ASSERT_EQ(schema.code, 0) << schema.error;
    const std::vector<SchemaElement>& elements = schema.Segment("BEG").Elements();
    EXPECT_EQ(DescribeCodes(elements.at(0)), "00");
    EXPECT_EQ(DescribeCodes(elements.at(1)), "01 02");
    EXPECT_EQ(elements.at(1).codes->Describe("02"), "Seller");
    EXPECT_EQ(elements.at(0).alias, "3_5");
    EXPECT_EQ(elements.at(0).description, "a \"#\"");
}

TEST_F(JsonSchemaTest, FindsTheDictionary) {
    // The name of the only element tells which dictionary was read.
    const auto dictionary = [](const char* element) {
        return std::string(R"({"Qualifiers": {}, "Segments": {"A": {"Elements": [{"name": ")") +
               element + "\"}]}}}";
    };
    const std::string schemaFile = folder_.Put(
        "a.json", R"({"Release": "d1", "DocumentType": "X", "TransactionSet": [{"id": "A"}]})");
    SchemaSettings settings;
    // Holds the settings by reference, so the dictionaryFile set further down takes effect in the
    // last call. An error text is returned in place of the name, which lets one comparison serve
    // both outcomes.
    const auto nameOf = [&] {
        const LoadedSchema schema(schemaFile, 0, settings);
        return schema.code == 0 ? schema.Segment("A").Elements().at(0).id : schema.error;
    };
    // Files are added and none is taken away, so each step also shows that the new one goes ahead
    // of those before it: the bare release name, then the prefixed name, then the file from the
    // settings. With none there, the error speaks of the bare name.
    EXPECT_EQ(nameOf(), "Can't open the file for read (doesn't exist?) (" + folder_.At("d1.json") +
                            ": No such file or directory)");
    folder_.Put("D1.json", dictionary("second"));
    EXPECT_EQ(nameOf(), "second");
    folder_.Put("tarnex_d1.JSON", dictionary("first"));
    EXPECT_EQ(nameOf(), "first");
    settings.dictionaryFile = ByteString(folder_.Put("own", dictionary("own")));
    EXPECT_EQ(nameOf(), "own");
}

TEST_F(JsonSchemaTest, BadFilesFailWithTheirReason) {
    std::string deep;
    // Each round opens an object and an array, and both are closed again below, so the text is
    // valid JSON and fails only for its depth.
    for (int i = 0; i < 200; ++i) {
        deep += R"({"loop": [)";
    }
    deep += "{}";
    for (int i = 0; i < 200; ++i) {
        deep += "]}";
    }
    // The dictionary is checked as a whole: most cases have no entry that uses segment A and still
    // fail on its elements. An empty Segments counts as a missing one. Segment names are compared
    // with regard to case, so "a" does not find "A".
    const struct {
        std::string structure, dictionary, error;
    } kCases[] = {
        {"", R"({"Segments": {"A": {"Elements": [{"required": "y"}]}}})",
         " (Error parsing boolean value.)"},
        {"", R"({"Segments": {}})", " (The dictionary has no Segments.)"},
        {"", "{}", " (The dictionary has no Segments.)"},
        {"", R"({"Segments": {"A": {"Elements": [{"qualifierref": "q"}]}}})",
         " (Could not find qualifiers q)"},
        {"", R"({"Segments": {"A": {}})", " (The JSON text is incomplete.)"},
        {"", R"({"Segments": ])", " (Invalid JSON markup.)"},
        {R"({"id": "a"})", R"({"Segments": {"A": {}}})", "Could not find segment a"},
        {deep, R"({"Segments": {"A": {}}})", "The schema is nested too deeply."},
        {R"({"id": "A"})", R"({"Segments": {"A": {"Elements": [{"count": 2000000000}]}}})",
         "The schema is too large."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.dictionary);
        const LoadedSchema schema = Load(c.structure, c.dictionary);
        EXPECT_EQ(schema.code, 1044);
        EXPECT_EQ(schema.error, c.error);
    }
    // Release and DocumentType are both needed: the second text has one of them and gets the same
    // error as the empty object.
    for (const char* schema : {"{}", R"({"Release": "1"})"}) {
        const LoadedSchema loaded(folder_.Put("a.json", schema));
        EXPECT_EQ(loaded.code, 1044);
        EXPECT_EQ(loaded.error, " (The schema has no Release, or no DocumentType.)");
    }
}

}  // namespace
