// What the reference pages say of the settings is what a new instance answers.
#include <gtest/gtest.h>

#include <set>
#include <string>

#include "component/Components.h"
#include "json/JsonDocument.h"
#include "runtime/SettingTable.h"
#include "runtime/encoder/Encoder.h"
#include "xml/XmlReader.h"
#include "xml/XmlWriter.h"

namespace {

std::string Key(const SettingRow& row) {
    std::string key(row.NameWithoutIndex());
    std::ranges::transform(key, key.begin(), ToLowerAscii);
    return key;
}

void ExpectDefault(ObjectBase& engine, const SettingRow& row) {
    const std::string query = std::string(row.NameWithoutIndex()) + (row.IsIndexed() ? "[0]" : "");
    const char* reply = nullptr;
    EXPECT_EQ(engine.ConfigText(query.c_str(), reply), 0) << engine.LastErrorText();
    EXPECT_STREQ(reply, row.initial.text);
}

void ExpectListedDefaults(ObjectBase& engine, bool hasSettings = true) {
    std::set<std::string> seen;  // the first row of a name shadows the others
    for (const SettingTable* table : ListSettingTables(engine)) {
        std::set<std::string> inTable;
        for (const SettingRow& row : table->rows) {
            if (row.name.empty()) {
                continue;
            }
            SCOPED_TRACE(testing::Message() << table->name << ": " << row.name);
            EXPECT_TRUE(inTable.insert(Key(row)).second) << "listed twice";
            EXPECT_TRUE(row.apply == nullptr || *row.summary != '\0') << "no summary";
            if (seen.insert(Key(row)).second && row.initial.kind == SettingDefault::Kind::Value) {
                ExpectDefault(engine, row);
            }
        }
    }
    EXPECT_EQ(seen.empty(), !hasSettings);
}

TEST(SettingDefaultsTest, EveryComponentStartsWithTheListedDefaults) {
    for (const ComponentType* type : Components()) {
        SCOPED_TRACE(type->name);
        ExpectListedDefaults(*type->create(), std::string_view(type->name) != "AS2ProfileMgr");
    }
}

TEST(SettingDefaultsTest, SoDoTheClassesThatNoHostSees) {
    for (const auto create : {CreateEngine<Encoder>, CreateEngine<JsonDocument>,
                              CreateEngine<XmlReader>, CreateEngine<XmlWriter>}) {
        ExpectListedDefaults(*create());
    }
}

}  // namespace
