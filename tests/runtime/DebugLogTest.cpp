/*
 * Checks the debug log file and the escaped transcript of an object. Two objects write to one
 * file, whose whole content is then matched against a pattern.
 */
#include <regex>

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "runtime/ObjectBase.h"

namespace {

// Collects in memory what the base class hands to WriteTranscript.
class LoggingObject : public ObjectBase {
public:
    std::string transcript;

protected:
    int WriteTranscript(std::string_view text) override {
        transcript += text;
        return 0;
    }
};

TEST(DebugLogTest, WritesLinesAndDumps) {
    const TempFolder folder;
    LoggingObject object;
    LoggingObject other;
    // Without a log file the text is dropped and the call succeeds.
    EXPECT_EQ(object.WriteDebugLog("lost"), 0);
    object.SetLogDebugFile(folder.At("log"));
    other.SetLogDebugFile(folder.At("log"));
    EXPECT_EQ(object.WriteDebugLog("one"), 0);
    EXPECT_EQ(other.WriteDebugLog("two"), 0);
    EXPECT_EQ(object.WriteDebugDump("SEND", "AB\r", 3), 0);
    EXPECT_EQ(object.WriteDebugDump("SEND", "", 0), 0);

    // Each stamp has three groups, the first being the number of the object, so the objects of the
    // first three entries are groups 1, 4 and 7.
    const std::string kStamp = R"(\[(-?\d+)\]\[\d{4}(/\d\d){2} \d\d(:\d\d){2}\] )";
    const std::regex pattern(
        kStamp + "one\r\n" + kStamp + "two\r\n" + kStamp +
        "------SEND------\\(3 bytes\\)\r\n    00000000  41 42 0D *AB\\. *\r\n" + kStamp +
        "------SEND------\\(0 bytes\\)\r\n\r\n");
    std::smatch match;
    // The match keeps iterators into this string, so it needs a name and must outlive the
    // comparisons.
    const std::string log = folder.Content("log");
    ASSERT_TRUE(std::regex_match(log, match, pattern)) << log;
    EXPECT_NE(match[1], match[4]);  // the objects
    EXPECT_EQ(match[1], match[7]);

    // In code page 1252 the byte 0xFC is the letter whose UTF-8 form, C3 BC, names the file.
    object.SetCodePage(1252);
    object.SetLogDebugFile(folder.At("\xFC"));
    EXPECT_EQ(object.WriteDebugLog("named"), 0);
    EXPECT_NE(folder.Content("\xC3\xBC"), "");

    object.SetLogDebugFile(folder.At("none/log"));
    EXPECT_NE(object.WriteDebugLog("x"), 0);
    // A log that cannot be written must not replace the error state of the object.
    EXPECT_EQ(object.LastErrorCode(), 0);
}

TEST(DebugLogTest, EscapesTheTranscript) {
    LoggingObject object;
    // The length is given because of the zero byte. Bytes become three octal digits, 0x80 for
    // instance \200, while the carriage return stays.
    EXPECT_EQ(object.AppendEscapedLogData(std::string_view("A\0\r{\x80\x1B\"~\x7F", 9)), 0);
    EXPECT_EQ(object.transcript, "A\\000\r\\{\\200\\033\\\"~\\177");
}

}  // namespace
