// What the reference pages say of the settings is what a new instance answers, and one after Reset.
#include <gtest/gtest.h>

#include <map>
#include <set>
#include <string>

#include "component/Components.h"
#include "json/JsonDocument.h"
#include "runtime/SettingTable.h"
#include "runtime/encoder/Encoder.h"
#include "xml/XmlReader.h"
#include "xml/XmlWriter.h"

namespace {

// The name without its index and in lower case, so that two rows which differ in case alone count
// as the same setting.
std::string Key(const SettingRow& row) {
    std::string key(row.NameWithoutIndex());
    std::ranges::transform(key, key.begin(), ToLowerAscii);
    return key;
}

void ExpectDefault(ObjectBase& engine, const SettingRow& row) {
    // An indexed setting is asked for its first element: a row for "Name" with an index becomes
    // the query "Name[0]". No "=" follows, so this reads and does not write.
    const std::string query = std::string(row.NameWithoutIndex()) + (row.IsIndexed() ? "[0]" : "");
    const char* reply = nullptr;
    EXPECT_EQ(engine.ConfigText(query.c_str(), reply), 0) << engine.LastErrorText();
    EXPECT_STREQ(reply, row.initial.text);
}

// Goes through the tables in their listed order. A name may come back in a later table but not
// within one table, which is why there are two sets.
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
            // A row without a function to apply it may go without a summary.
            EXPECT_TRUE(row.apply == nullptr || *row.summary != '\0') << "no summary";
            // The insertion stands first so that it happens for each row. A first row without a
            // fixed default thus still hides a later row of that name, whose default is then not
            // asked for.
            if (seen.insert(Key(row)).second && row.initial.kind == SettingDefault::Kind::Value) {
                ExpectDefault(engine, row);
            }
        }
    }
    // Without this, an engine whose tables came out empty would pass with nothing compared. It
    // also fails if the one component listed as having no settings gains some.
    EXPECT_EQ(seen.empty(), !hasSettings);
}

TEST(SettingDefaultsTest, EveryComponentStartsWithTheListedDefaults) {
    for (const ComponentType* type : Components()) {
        SCOPED_TRACE(type->name);
        // The temporary owner lives until the end of the statement, so the engine is there for the
        // whole check.
        ExpectListedDefaults(*type->create(), std::string_view(type->name) != "AS2ProfileMgr");
    }
}

TEST(SettingDefaultsTest, SoDoTheClassesThatNoHostSees) {
    // Pointers to functions, so each engine is created in its own round and gone before the next.
    for (const auto create : {CreateEngine<Encoder>, CreateEngine<JsonDocument>,
                              CreateEngine<XmlReader>, CreateEngine<XmlWriter>}) {
        ExpectListedDefaults(*create());
    }
}

std::string Read(ObjectBase& engine, const std::string& name) {
    const char* reply = nullptr;
    EXPECT_EQ(engine.ConfigText(name.c_str(), reply), 0) << name;
    return reply;
}

// The settings that a host can read and write, but for those that survive Reset, and two that never
// answer what was written.
std::map<std::string, std::string> ReadAll(ObjectBase& engine) {
    static const std::set<std::string_view> kLeftOut = {"CodePage",       "LogDebugFile",
                                                        "LogDebugOption", "ZeroMemory",
                                                        "FirewallData",   "RecordToString"};
    std::map<std::string, std::string> values;
    for (const SettingTable* table : ListSettingTables(engine)) {
        for (const SettingRow& row : table->rows) {
            // This rests on the order of the enumerators: a kind that has no value to read must
            // stand after Varies.
            const bool hasValue = row.initial.kind <= SettingDefault::Kind::Varies;
            if (!row.name.empty() && !row.IsIndexed() && hasValue && !kLeftOut.contains(row.name)) {
                // The first row of a name is kept, as that is the one that answers.
                values.try_emplace(std::string(row.name), Read(engine, std::string(row.name)));
            }
        }
    }
    return values;
}

// Tries the values in turn until the setting reads differently from before. One that reads "True"
// stays so after the first value, changes with "False", and keeps that, as any_of stops there.
bool Change(ObjectBase& engine, const std::string& name, const std::string& from) {
    static constexpr const char* kValues[] = {
        "True", "False", "7", "1", "127.0.0.2", "ecdhe_secp256r1", "sha256-rsa", "rsa_pss_sha256"};
    return std::ranges::any_of(kValues, [&](const char* value) {
        // The code is ignored, since a value of the wrong kind may be refused. What counts is the
        // answer of the read that follows.
        const char* reply = nullptr;
        (void)engine.ConfigText((name + "=" + value).c_str(), reply);
        return Read(engine, name) != from;
    });
}

TEST(SettingDefaultsTest, ResetRestoresThemInFtpAndMllp) {
    for (const std::string_view name : {"FTP", "MLLPClient", "MLLPServer"}) {
        SCOPED_TRACE(name);
        // The search yields an iterator to a pointer, hence the two stars. The name must be among
        // the components, as the end is not checked for.
        const ComponentType& type = **std::ranges::find(Components(), name, &ComponentType::name);
        const std::unique_ptr<ObjectBase> engine = type.create();
        const std::map<std::string, std::string> atFirst = ReadAll(*engine);
        for (const auto& [setting, value] : atFirst) {
            // A setting that could not be changed would make the comparison after Reset prove
            // nothing.
            EXPECT_TRUE(Change(*engine, setting, value)) << setting;
        }
        const auto reset = std::ranges::find_if(type.methods, [](const MethodRow& row) {
            // A row may have no name, and a string_view must not be built from null.
            return row.name != nullptr && std::string_view(row.name) == "Reset";
        });
        EXPECT_EQ(reset->call(*engine, nullptr), 0);
        for (const auto& [setting, value] : atFirst) {
            // Compared with what this same engine answered when new, so values that vary between
            // machines do no harm.
            EXPECT_EQ(Read(*engine, setting), value) << setting;
        }
    }
}

}  // namespace
