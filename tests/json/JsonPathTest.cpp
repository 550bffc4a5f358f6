/*
 * Builds a tree from a JSON text and walks it with paths in two notations, checking the value,
 * kind and canonical path of what gets selected. The parser holds one current selection: SetXPath
 * and HasXPath move it when they succeed, and GetValue, GetValueType and GetSelectedPath read it.
 * Paths need buildDom set before the parse. The later tests use parsers of their own for the text
 * of whole objects and arrays, for parsing without a tree and for speed on long arrays.
 */
#include <gtest/gtest.h>

#include <string>

#include "json/JsonParser.h"

namespace {

// Holds the awkward names: c twice in one object, a name with a dot, one equal to the root step
// json, and one that looks like an index.
constexpr std::string_view kText =
    R"({"a":[10,20,30],"b":{"c":"x","c":"y"},"x.y":[{"z":null}],"json":true,"[0]":5})";

class JsonPathTest : public testing::Test {
protected:
    void SetUp() override {
        parser_.settings.buildDom = true;
        // Quotes and escapes are gone from the values, so the tests expect x and not "x".
        parser_.settings.stringProcessingOptions = 3;
        ASSERT_EQ(parser_.ParseText(kText), 0);
    }
    // The answer follows the notation of the path that made the selection, as the table below
    // shows.
    std::string SelectedPath() {
        ByteString path;
        EXPECT_EQ(parser_.GetSelectedPath(path), 0);
        return path.Data();
    }
    JsonParser parser_;
};

TEST_F(JsonPathTest, PathsSelectAndAnswerTheirCanonicalForm) {
    // Paths with $ count from 0 and those with a slash from 1, so $.a[0] and /json/a/[1] are both
    // 10. With three items last() is 2 in the first notation and 3 in the second, so last() - 1
    // gives $['a'][1]. Names match in any case, and the answer has the document's spelling. A
    // repeated member is answered without its position: c[2] selects y, but its canonical path
    // leads to x.
    static constexpr struct {
        const char* path;
        const char* value;
        const char* canonical;
    } kCases[] = {
        {"$.a[0]", "10", "$['a'][0]"},
        {"/json/a/[1]", "10", "/json/a/[1]"},
        {"/json/a[1]/[3]", "30", "/json/a/[3]"},
        {"$.a[last()]", "30", "$['a'][2]"},
        {"/json/a/[last()]", "30", "/json/a/[3]"},
        {"$.a[ last() - 1 ]", "20", "$['a'][1]"},
        {"$['b']['c']", "x", "$['b']['c']"},
        {"$.B.C", "x", "$['b']['c']"},
        {"/json/b/c", "x", "/json/b/c"},
        {"/json/b/c[2]", "y", "/json/b/c"},
        {"/*/b/c[last()]", "y", "/json/b/c"},
        {"/json/a/../b/./c", "x", "/json/b/c"},
        {"$['x.y'][0].z", "null", "$['x.y'][0]['z']"},
        {"$['[0]']", "5", "$['[0]']"},
        {"$.json", "true", "$['json']"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.path);
        EXPECT_EQ(parser_.SetXPath(c.path), 0);
        EXPECT_STREQ(parser_.GetValue().Data(), c.value);
        EXPECT_EQ(SelectedPath(), c.canonical);
    }
}

TEST_F(JsonPathTest, AFailedSelectionChangesNothing) {
    ASSERT_EQ(parser_.SetXPath("$.b.c"), 0);
    // Zero is out of range where counting starts at 1, and $.a[last()-3] would be 2 - 3 = -1. The
    // number 18446744073709551617 is 2 to the 64th plus 1: if it wrapped round in 64 bits it would
    // pass for position 1.
    for (const char* path :
         {"", ".", "$.a[3]", "/json/a/[0]", "/json/a/[4]", "$..c", "/x/a", "/json[2]", "/json/..",
          "$.a[last()-3]", "$.a[last()+1]", "$.a[x]", "$.a[99999999999999999999]", "$.a[0].b",
          "/json/a/[18446744073709551617]", "$['b", "$.b[", "/"}) {
        SCOPED_TRACE(path);
        EXPECT_EQ(parser_.SetXPath(path), 10233);
        EXPECT_STREQ(parser_.LastErrorText(), "Invalid XPath.");
        // The selection made before the loop must outlive each failure, so a caller can try a path
        // without losing its place.
        EXPECT_EQ(SelectedPath(), "$['b']['c']");
    }
    EXPECT_FALSE(parser_.HasXPath("/json/nothing"));
}

TEST_F(JsonPathTest, RelativePathsStartAtTheSelection) {
    ASSERT_TRUE(parser_.HasXPath("/json/b"));
    JsonKind kind{};
    EXPECT_EQ(parser_.GetValueType(kind), 0);
    EXPECT_EQ(kind, JsonKind::Object);
    // Resolved from b, the selection left by the line before; each success here is the start of
    // the next step.
    EXPECT_TRUE(parser_.HasXPath("c"));
    EXPECT_EQ(parser_.GetValueType(kind), 0);
    EXPECT_EQ(kind, JsonKind::String);
    // Goes up from c to b and on to the root, then down to the second item of a.
    EXPECT_TRUE(parser_.HasXPath("../../a/[2]"));
    EXPECT_STREQ(parser_.GetValue().Data(), "20");
    parser_.settings.xpathNotation = JsonParserSettings::kAlwaysJsonPath;
    EXPECT_FALSE(parser_.HasXPath("@"));
    EXPECT_TRUE(parser_.HasXPath("$.a"));
    // The @ stands for the selection, now a, and counts from 0, so [1] is 20. Alone it selects
    // nothing and fails.
    EXPECT_TRUE(parser_.HasXPath("@[1]"));
    EXPECT_STREQ(parser_.GetValue().Data(), "20");
}

TEST(JsonTreeTest, ComplexValuesAreTheirText) {
    JsonParser parser;
    parser.settings.buildDom = true;
    parser.settings.showXTextForComplexElement = true;
    // The cut falls between the colon and the value of b. The text of a lies in the first piece
    // and must still be there after the second call.
    ASSERT_EQ(parser.ParseText(R"({"a": [1, 2 ],"b":)"), 0);
    ASSERT_EQ(parser.ParseText(R"( {"c":"x"} })"), 0);
    ASSERT_TRUE(parser.HasXPath("$.b"));
    EXPECT_STREQ(parser.GetValue().Data(), R"({"c":"x"})");
    ASSERT_TRUE(parser.HasXPath("$.a"));
    // The text comes back as it stood in the input, with its inner spaces.
    EXPECT_STREQ(parser.GetValue().Data(), "[1, 2 ]");
    parser.DropCachedText();
    // The element stays selected, but its text came from the cache and is now empty.
    EXPECT_STREQ(parser.GetValue().Data(), "");
}

// The text of earlier documents goes, that of the present one stays.
TEST(JsonTreeTest, ComplexValuesOfASequence) {
    JsonParser parser;
    parser.settings.buildDom = true;
    parser.settings.showXTextForComplexElement = true;
    parser.settings.inputFormat = JsonInputFormat::Sequence;
    for (const char* piece : {"{\"a\":[1]} {\"b\"", ":[2", "]}", "[", "[3]] "}) {
        ASSERT_EQ(parser.ParseText(piece), 0);
        if (parser.HasXPath("/json/b")) {
            // Between pieces the value may be unfinished, so any beginning of [2] will do, the
            // empty one included. Text of another document would fail.
            EXPECT_TRUE(std::string_view("[2]").starts_with(parser.GetValue().View()));
        }
    }
    ASSERT_TRUE(parser.HasXPath("$[0]"));
    EXPECT_STREQ(parser.GetValue().Data(), "[3]");
}

TEST(JsonTreeTest, WithoutATreeOnlyTheLastKindIsKnown) {
    JsonParser parser;
    // Before any parse the missing tree has its own code. Once text was parsed without a tree, a
    // path gives 10233 instead.
    EXPECT_EQ(parser.SetXPath("/json"), 10234);
    EXPECT_STREQ(parser.LastErrorText(),
                 "DOM tree unavailable (set BuildDOM to TRUE and reparse).");
    ASSERT_EQ(parser.ParseText("[true"), 0);
    ASSERT_EQ(parser.ParseText(","), 0);
    JsonKind kind{};
    EXPECT_EQ(parser.GetValueType(kind), 0);
    // The comma after true is no value, so the last kind seen is still Boolean.
    EXPECT_EQ(kind, JsonKind::Boolean);
    EXPECT_EQ(parser.SetXPath("/json/[1]"), 10233);

    parser.Reset();
    parser.settings.buildDom = true;
    ASSERT_EQ(parser.ParseText("[1]"), 0);
    // There is a tree now, but no path has selected anything yet.
    EXPECT_EQ(parser.GetValueType(kind), 207);
    EXPECT_STREQ(parser.LastErrorText(), "Invalid JSONPath.");
}

// One path for each element must not start over at the first one.
TEST(JsonTreeTest, WalksALongArrayByPosition) {
    // Counting from the first item for each path would take about 200,000 squared over 2, or 20
    // billion steps. Each item equals its index, so a wrong position shows at once.
    constexpr int kCount = 200'000;
    std::string text = "[0";
    for (int i = 1; i < kCount; ++i) {
        text += "," + std::to_string(i);
    }
    JsonParser parser;
    parser.settings.buildDom = true;
    ASSERT_EQ(parser.ParseText(text + "]"), 0);
    for (int i = 0; i < kCount; ++i) {
        const std::string expected = std::to_string(i);
        ASSERT_TRUE(parser.HasXPath("$[" + expected + "]"));
        ASSERT_EQ(parser.GetValue().View(), expected);
    }
}

}  // namespace
