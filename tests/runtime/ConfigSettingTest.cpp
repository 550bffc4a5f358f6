/*
 * Checks how a request such as "Key[3]=x" is split into name, index and value, and how the value
 * is then read as a number or a flag. Parse fills the fields of the setting, and the getters work
 * on the value field alone, so the second test sets that field directly.
 */
#include "runtime/ConfigSetting.h"

#include <gtest/gtest.h>

TEST(ConfigSettingTest, ParsesRequests) {
    static constexpr struct {
        const char* request;
        // True for a request without an equals sign; a null request is not a query.
        bool isQuery;
        const char* name;
        // Stays -1 without a closed bracket. A text that does not start with a number gives 0, so
        // only indexText tells "[name]" from a number.
        int index;
        const char* indexText;
        const char* value;
    } kCases[] = {
        {"Name", true, "Name", -1, "", ""},
        {"", true, "", -1, "", ""},
        {nullptr, false, "", -1, "", ""},
        {"Name=", false, "Name", -1, "", ""},
        {" Name = some value ", false, "Name", -1, "", "some value"},
        {"Name= \" quoted \" ", false, "Name", -1, "", " quoted "},
        {"Name=\"", false, "Name", -1, "", "\""},  // one quote is the value, not a half of a pair
        {"Name=   ", false, "Name", -1, "", ""},
        {"Name=a=b\"c\"d", false, "Name", -1, "", "a=b\"c\"d"},
        {"Key[3]=x", false, "Key", 3, "3", "x"},
        {"Key(12)", true, "Key", 12, "12", ""},
        {"A[1]B=2", false, "AB", 1, "1", "2"},
        {"Key[ 3 ]=x", false, "Key", 0, "3", "x"},  // the number ends at the blank
        {"Key[name]=x", false, "Key", 0, "name", "x"},
        {"Key[3=x", false, "Key", -1, "", "x"},  // never closed
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.request == nullptr ? "(null)" : c.request);
        ConfigSetting setting;
        // Fills every field first, so that a field which the next Parse fails to reset shows up.
        ASSERT_EQ(setting.Parse("Old[9]=rest"), 0);
        ASSERT_EQ(setting.Parse(c.request), 0);
        EXPECT_EQ(setting.isQuery, c.isQuery);
        EXPECT_STREQ(setting.name.Data(), c.name);
        EXPECT_EQ(setting.index, c.index);
        EXPECT_STREQ(setting.indexText.Data(), c.indexText);
        EXPECT_STREQ(setting.value.Data(), c.value);
    }
}

TEST(ConfigSettingTest, ReadsValues) {
    static constexpr struct {
        const char* value;
        std::int64_t number;
        // The low 32 bits of the number, not a clamped value: 4294967295 reads as -1 here and
        // unchanged as unsigned.
        int asInt;
        std::uint32_t asUInt;
        // True for "1", "yes" and "True", but not for other numbers or for "on".
        bool asBool;
    } kCases[] = {
        {"1", 1, 1, 1, true},
        {"yes", 0, 0, 0, true},
        {"True", 0, 0, 0, true},
        {"on", 0, 0, 0, false},
        {"-1", -1, -1, 4294967295U, false},
        {"4294967295", 4294967295, -1, 4294967295U, false},
        {"0x3A8", 936, 936, 936, false},
        {"0X7fffffffffffffff", INT64_MAX, -1, 4294967295U, false},
        {"12 apples", 12, 12, 12, false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.value);
        ConfigSetting setting;
        ASSERT_EQ(setting.value.AssignStr(c.value), 0);
        EXPECT_EQ(setting.GetInt64(), c.number);
        EXPECT_EQ(setting.GetInt(), c.asInt);
        EXPECT_EQ(setting.GetUInt(), c.asUInt);
        EXPECT_EQ(setting.GetBool(), c.asBool);
    }
}
