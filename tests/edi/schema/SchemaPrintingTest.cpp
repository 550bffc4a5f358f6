/*
 * Fills a schema set by hand with two transaction sets, prints it and compares the text, after
 * checking that an empty set prints as nothing.
 */
#include "edi/schema/SchemaPrinting.h"

#include <gtest/gtest.h>

namespace {

TEST(SchemaPrintingTest, ShowsNodesWithTheirBounds) {
    SchemaSet schemas;
    ByteString text;
    EXPECT_EQ(PrintSchemas(schemas, text), 0);
    EXPECT_TRUE(text.IsEmpty());
    // The returned reference outlives the local pointer because the schema set keeps its own hold
    // on the registered object.
    const auto add = [&](const char* name) -> SchemaTransactionSet& {
        auto set = std::make_shared<SchemaTransactionSet>();
        set->name = name;
        schemas.RegisterTransactionSet(set, {});
        return *set;
    };
    SchemaLoop& loop = add("X12_00401_850").AddChild(std::make_unique<SchemaLoop>());
    loop.name = "N1Loop1";
    // No upper limit, printed as it stands.
    loop.maxOccurs = -1;
    loop.AddChild(std::make_unique<SchemaSegment>()).name = "N1";
    SchemaSegment& unused = add("Second").AddChild(std::make_unique<SchemaSegment>());
    unused.name = "ST";
    unused.notUsed = true;
    EXPECT_EQ(PrintSchemas(schemas, text), 0);
    EXPECT_EQ(text.View(),
              "X12_00401_850\r\n  N1Loop1[1,-1]\r\n    N1[1,1]\r\n"
              "\r\n------------------------------------------\r\nSecond\r\n  ST[NOT USED]\r\n");
}

}  // namespace
