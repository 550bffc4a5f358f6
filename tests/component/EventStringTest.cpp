/*
 * Checks that a text given to an EventString in 8-bit or UTF-16 form comes back in both, and that
 * an unusable code page is an error. The first test runs a table of cases, each with a fresh
 * record; the second reuses one record to see when its error goes away.
 */
#include "component/EventString.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/system.h"

namespace {

enum class Source { None, CopyAnsi, AttachAnsi, CopyWide, AttachWide };

// A null result becomes a visible text, so it can stand in the table and is told apart from an
// empty one.
std::u16string Wide(EventString& record) {
    const char16_t* text = record.GetWide();
    return text == nullptr ? u"(null)" : text;
}
std::string Ansi(EventString& record) {
    const char* text = record.GetAnsi();
    return text == nullptr ? "(null)" : text;
}

}  // namespace

TEST(EventStringTest, GivesBothForms) {
    // Page 0 acts as UTF-8 here, as 65001 does. In 1252 the ü is the single byte FC.
    static constexpr struct {
        Source source;
        std::uint32_t codePage;
        const char* ansi;
        const char16_t* wide;
    } kCases[] = {
        {Source::None, 0, "(null)", u"(null)"},
        {Source::CopyAnsi, 0, "Zürich", u"Zürich"},
        {Source::AttachAnsi, 1252, "Z\xFCrich", u"Zürich"},
        {Source::CopyWide, 1252, "Z\xFCrich", u"Zürich"},
        {Source::AttachWide, 65001, "Zürich", u"Zürich"},
        {Source::CopyAnsi, 0, "", u""},
        {Source::AttachWide, 0, "", u""},
        // Longer than a string's own room.
        {Source::AttachAnsi, 0, "0123456789012345678901234567890123456789",
         u"0123456789012345678901234567890123456789"},
        {Source::CopyWide, 1252, "?", u"\u4E2D"},  // no such letter in the page
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.ansi);
        EventString record(c.codePage);
        switch (c.source) {
            case Source::None:
                break;
            case Source::CopyAnsi:
                // The temporary string is gone after this statement, so the reads below pass only
                // if the record kept a copy. The attached texts are literals and stay.
                record.CopyAnsi(std::string(c.ansi).c_str());
                break;
            case Source::AttachAnsi:
                record.AttachAnsi(c.ansi);
                break;
            case Source::CopyWide:
                record.CopyWide(std::u16string(c.wide).c_str());
                break;
            case Source::AttachWide:
                record.AttachWide(c.wide);
                break;
        }
        EXPECT_EQ(Ansi(record), c.ansi);
        EXPECT_EQ(Wide(record), c.wide);
        // Compares pointers: a second read must give the same buffer.
        EXPECT_EQ(record.GetWide(), record.GetWide());
        EXPECT_EQ(record.Error(), 0U);
    }
}

TEST(EventStringTest, FailsForUnusablePagesUntilItIsCleared) {
    // Texts of UTF-16 and UTF-32 would end at the NUL of their first letter.
    for (const std::uint32_t codePage : {4711, 1200, 1201, 12000, 12001}) {
        SCOPED_TRACE(codePage);
        EventString record(codePage);
        record.AttachAnsi("text");
        EXPECT_EQ(record.GetWide(), nullptr);
        EXPECT_EQ(record.Error(), platform::kInvalidParameter);
        // After a failed conversion even the form that was attached is withheld.
        EXPECT_EQ(record.GetAnsi(), nullptr);
        record.AttachWide(u"text");
        EXPECT_EQ(record.GetAnsi(), nullptr);
        EXPECT_EQ(record.Error(), platform::kInvalidParameter);
        record.CopyAnsi("back");
        // The page is still unusable, but a new text clears the error, and reading it in its own
        // form needs no conversion.
        EXPECT_STREQ(record.GetAnsi(), "back");
        // A host may give a record its own text.
        record.CopyAnsi(record.GetAnsi() + 1);
        EXPECT_STREQ(record.GetAnsi(), "ack");
    }
}
