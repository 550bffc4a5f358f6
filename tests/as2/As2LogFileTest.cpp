/*
 * Checks how the log expands templates, how it picks file names, and what it tells its host about
 * data and failures. The fixture is that host: it resolves one name and collects what it hears,
 * while the files go to a temporary folder.
 */
#include "as2/As2LogFile.h"

#include <regex>
#include <vector>

#include "TempFolder.h"

namespace {

class As2LogFileTest : public testing::Test, public As2LogHost {
protected:
    bool ResolveLogName(std::string_view name, ByteString& out) override {
        return name == "Who" && out.Append("acme") == 0;
    }
    void OnLogData(const char* type, std::string_view bytes) override {
        heard_.push_back(type + (" " + std::string(bytes)));
    }
    void OnLogFailure(const char* text) override { failures_.emplace_back(text); }

    // Declared before log_, so that the log is gone when the folder is removed.
    TempFolder folder_;
    As2LogFile log_{*this};
    std::vector<std::string> heard_, failures_;
};

TEST_F(As2LogFileTest, ExpandsTemplates) {
    static constexpr struct {
        const char *text, *pattern;
    } kCases[] = {
        {"%", "%"},
        {"a%Who%b%abc", "aacmeb%abc"},
        {"%No%Who%%No%", "%Noacme%No%"},  // the sign that closes an unknown name opens the next
        {"%timestamp%-sent", R"(\d{4}(-\d\d){5}-\d{3}-sent)"},
        {"%DATE%/%date:yyyyMMdd%", R"(\d{4}-\d\d-\d\d/\d{8})"},
    };
    for (const auto& c : kCases) {
        ByteString out;
        ASSERT_EQ(log_.ExpandTemplate(c.text, out), 0);
        EXPECT_TRUE(std::regex_match(out.Data(), std::regex(c.pattern))) << out.Data();
    }
}

TEST_F(As2LogFileTest, GivesEachMessageFilesOfItsOwn) {
    log_.Write(".log", "no file yet");
    log_.directoryTemplate = ByteString(folder_.At("%Who%/new"));
    log_.fileNameTemplate = ByteString("same");
    // The files keep every byte, but the host hears the first text without its outer line breaks
    // and the second not at all.
    for (const char* text : {"\r\n\r\none\r\n", "\r\n"}) {
        ASSERT_EQ(log_.Create(), 0);
        log_.Write(".mdn", text);
    }
    EXPECT_EQ(log_.Directory().View(), folder_.At("acme/new/"));
    EXPECT_EQ(folder_.Content("acme/new/same.mdn"), "\r\n\r\none\r\n");
    EXPECT_EQ(folder_.Content("acme/new/same-2.mdn"), "\r\n");
    EXPECT_EQ(heard_, (std::vector<std::string>{"LOG no file yet", "MDN one"}));

    // With the two names used above, these take all 2000, from same and same-2 to same-2000, so
    // the next Create finds none left.
    for (int i = 3; i <= 2000; ++i) {
        folder_.Put("acme/new/same-" + std::to_string(i) + ".log", "");
    }
    EXPECT_EQ(log_.Create(), 701);
    EXPECT_TRUE(ViewOf(log_.LastErrorText()).ends_with("given this name to 2000 logs already)"))
        << log_.LastErrorText();
    log_.directoryTemplate = ByteString(folder_.At("acme/new/same.log/below"));
    EXPECT_EQ(log_.Create(), 701);
    EXPECT_FALSE(log_.IsOpen());
}

TEST_F(As2LogFileTest, ReportsOneFailedWriteForEachMessage) {
    log_.directoryTemplate = ByteString(folder_.Path());
    for (std::size_t message = 1; message <= 2; ++message) {
        ASSERT_EQ(log_.Create(), 0);
        const std::string base = log_.BasePath().Data();
        // A folder in the file's place makes both writes fail. Only the first is reported, and the
        // next Create allows one report again.
        std::filesystem::create_directory(base + ".dat");
        log_.Write(".dat", "a");
        log_.Write(".dat", "b");
        ASSERT_EQ(failures_.size(), message);
        EXPECT_TRUE(failures_.back().starts_with("Unable to write log file " + base + ": "));
    }
    // Two messages with two writes each: the host hears the data even when the file fails.
    EXPECT_EQ(heard_.size(), 4u);
}

}  // namespace
