/*
 * Checks the error state and the root settings that ObjectBase gives to its objects. Failures
 * return their code and leave a text, which a later report may quote or a reset clears, and a
 * RootObject passes its failures on to its owner.
 */
#include "runtime/ObjectBase.h"

#include <gtest/gtest.h>

#include "platform/system.h"

TEST(ObjectBaseTest, AddsTheLastFailureOfTheSystemToAText) {
    ObjectBase object;
    // Sets the system error directly before the call that reads it, as other calls in between
    // could change it.
    platform::SetError(platform::kDiskFull);
    object.SetErrorTextWithLastError("Cannot write");
    EXPECT_STREQ(object.LastErrorText(), "Cannot write (error 0x70). No space left on device.");
}

TEST(ObjectBaseTest, AnswersTheRootSettings) {
    // Requests to one object, in this order.
    static constexpr struct {
        const char* request;
        int code;
        // Values come back in the width of their field: mode 300 wraps to 44 and 200 to -56 in a
        // signed byte, and option -1 reads as 4294967295. Writing LastError succeeds but changes
        // nothing.
        const char* reply;
    } kCases[] = {
        {"CodePage", 0, "0"},
        {"CodePage=0x3A8", 0, ""},
        {"codepage", 0, "936"},
        {"CodePage=4294967295", 0, ""},
        {"CodePage", 0, "-1"},
        {"CharsetMode=300", 0, ""},
        {"CharsetMode", 0, "44"},
        {"CharsetMode=200", 0, ""},
        {"CharsetMode", 0, "-56"},
        {"LogDebugFile=\"/tmp/a log\"", 0, ""},
        {"LogDebugFile", 0, "/tmp/a log"},
        {"LogDebugOption=-1", 0, ""},
        {"LogDebugOption", 0, "4294967295"},
        {"ZeroMemory=yes", 0, ""},
        {"ZeroMemory", 0, "True"},
        {"ZeroMemory=on", 0, ""},
        {"ZeroMemory", 0, "False"},
        {"LastError", 0, ""},
        {"Nonsense=1", -1, ""},
        {"LastError=mine", 0, ""},
        {"LastError", 0, "Unknown config setting. (Nonsense)"},
        {"", -1, ""},
    };
    ObjectBase object;
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.request);
        // Starts as null, so a request that sets no reply fails the comparison even where an empty
        // text is expected.
        const char* reply = nullptr;
        EXPECT_EQ(object.ConfigText(c.request, reply), c.code);
        EXPECT_STREQ(reply, c.reply);
    }
}

TEST(ObjectBaseTest, KeepsErrors) {
    ObjectBase object;
    EXPECT_EQ(object.ReportFailure(7, {"file ", "a.edi", " is gone"}), 7);
    // The present text may be a part of the next one.
    EXPECT_EQ(object.ReportFailure(8, {"Load: ", object.LastErrorText()}), 8);
    EXPECT_STREQ(object.LastErrorText(), "Load: file a.edi is gone");
    // Returns the code but keeps the text that is already there.
    EXPECT_EQ(object.FillErrorText(kOutOfMemory.code), kOutOfMemory.code);
    EXPECT_STREQ(object.LastErrorText(), "Load: file a.edi is gone");
    // Turned off so that the reset has something to restore.
    object.SetWaitFlag(false);
    object.ResetState();
    EXPECT_EQ(object.LastErrorCode(), 0);
    EXPECT_STREQ(object.LastErrorText(), "");
    EXPECT_TRUE(object.KeepsWaiting());

    RootObject record;
    // Without an owner the text is lost, but the code still comes back.
    EXPECT_EQ(record.ReportToOwner(5, "nobody hears"), 5);
    record.SetOwner(&object);
    EXPECT_EQ(record.ReportToOwner(kOutOfMemory), 200);
    EXPECT_STREQ(object.LastErrorText(), "Out of memory.");
    // The owner receives only the text; its own code stays 0.
    EXPECT_EQ(object.LastErrorCode(), 0);
}
