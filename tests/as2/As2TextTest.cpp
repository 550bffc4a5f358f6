/*
 * Checks the text helpers that stand between foreign input and headers, file names and logs.
 * Values are quoted and read back, names are made fit for a folder or hashed, and secrets are
 * masked before a header is shown. The search for a free file name is held to a number of
 * questions as well as to its answer.
 */
#include "as2/As2Text.h"

#include <gtest/gtest.h>

#include "as2/receiver/payload/PayloadNames.h"

namespace {

TEST(As2TextTest, QuotesNamesAndReadsThemBack) {
    static constexpr struct {
        const char *name, *written;
    } kCases[] = {{"abc", "abc"},
                  {"a b", "\"a b\""},
                  {"a\"b", R"("a\"b")"},
                  {R"(x\"y\)", R"("x\\\"y\\")"},
                  {"", ""}};
    for (const auto& c : kCases) {
        // read starts as "old", so the case of the empty name shows that reading replaces the
        // former content.
        ByteString written, read("old");
        ASSERT_EQ(AppendHeaderValueQuoted(c.name, written), 0);
        EXPECT_EQ(written.View(), c.written);
        ASSERT_EQ(UnquoteHeaderText(c.written, read), 0);
        EXPECT_EQ(read.View(), c.name);
    }
}

TEST(As2TextTest, MakesFileNamesThatStayInTheirFolder) {
    // Of the dots only the leading one is escaped, while both kinds of slash and the line feed
    // are.
    EXPECT_EQ(EscapeFileName("../a\\b\n.c d@e"), "%2E.%2Fa%5Cb%0A.c d@e");
    ByteString name;
    ASSERT_EQ(SanitizeFileNameText("<a/b_c-1.d>", true, name), 0);
    EXPECT_EQ(name.View(), "ab_c-1");
    ASSERT_EQ(HashLogName("abc", name), 0);
    EXPECT_EQ(name.View(), "a9993e364706816aba3e25717850c26c9cd0d89d");  // sha1sum
}

// A folder with a thousand files of one name cost a message four times as long.
TEST(As2TextTest, AFreeNameIsFoundWithFewQuestions) {
    for (const int taken : {0, 1, 2, 3, 9, 500, 1000, 1001}) {
        int questions = 0;
        EXPECT_EQ(payload_names::FindFreeAttempt([&](int attempt) {
                      // Counts every probe: with 1001 names taken, asking one by one would need
                      // 1002 questions.
                      ++questions;
                      return attempt < taken;
                  }),
                  taken);
        EXPECT_LE(questions, 22);
    }
}

TEST(As2TextTest, MasksSecretsInHeaders) {
    // Each masked byte becomes one star, folding included: "Basic", CR LF, a blank and "ab" make 5
    // + 2 + 1 + 2 = 10. In the URL only the password goes, and the a:b@c of its path stays.
    EXPECT_EQ(MaskSecretHeaders("authorization: Basic\r\n ab\r\nCookie: a=b\r\nSubject: a:b@c\r\n"
                                "Receipt-Delivery-Option: https://u:pw@h/a:b@c\r\nCookie:\r\n"),
              "authorization: **********\r\nCookie: ***\r\nSubject: a:b@c\r\n"
              "Receipt-Delivery-Option: https://u:**@h/a:b@c\r\nCookie:\r\n");
}

}  // namespace
