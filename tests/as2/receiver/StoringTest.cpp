// Names, duplicates and restarts; and what a full disk, a crash and other processes can do.
#include <csignal>
#include <regex>
#include <set>

#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "as2/receiver/ReceiverHost.h"

namespace {

std::string Named(const std::string& name, const std::string& body = "body") {
    return PlainRequest(body, "Content-Disposition: attachment; filename=\"" + name + "\"\r\n");
}

TEST(StoringTest, NoNameLeavesTheFolder) {
    constexpr char kGenerated[] = R"(\d{4}(-\d\d){5}-\d{6}\.x12)";
    const struct {
        const char *given, *pattern, *asPart;
    } cases[] = {
        {"../../evil.txt", "evil.txt", "evil.txt"},
        {"..\\\\..\\\\evil.txt", "evil.txt", "evil.txt"},
        {"/tmp/evil", "evil", "evil"},
        {"=?utf-8?Q?..=2F..=2Fev=01il?=", "evil", "evil"},
        {"C:e<v>i|l*?", "Cevil", "Cevil"},
        {"..", kGenerated, "_attachment.dat"},
        {".?.", kGenerated, "_attachment.dat"},
        {"a/", kGenerated, "_attachment.dat"},
    };
    for (const auto& [given, pattern, asPart] : cases) {
        SCOPED_TRACE(given);
        ReceiverHost receiver;
        receiver.Set(RECEIVER(INCOMING_DIRECTORY), receiver.folder.At("a/b/in"));
        receiver.Config("InvalidFilenameMDNAction=1");
        ASSERT_EQ(receiver.Process(Named(given)), 0);
        EXPECT_EQ(receiver.Disposition(),
                  "processed/Warning: Illegal filename, unique filename generated");
        Files files = FilesIn(receiver.folder.Path());
        ASSERT_EQ(files.size(), 1u);
        EXPECT_TRUE(
            std::regex_match(files.begin()->first, std::regex(std::string("a/b/in/") + pattern)))
            << files.begin()->first;

        std::filesystem::remove_all(receiver.folder.At("a"));
        const std::string part = "--b\r\nContent-Disposition: attachment; filename=\"" +
                                 std::string(given) + "\"\r\n\r\npart\r\n";
        ASSERT_EQ(receiver.Process(PlainRequest(part + part + "--b--\r\n",
                                                "Content-Type: multipart/related; boundary=b\r\n")),
                  0);
        files = FilesIn(receiver.folder.At("a/b/in"));
        EXPECT_EQ(files.size(), 2u);
        EXPECT_EQ(files[asPart], "part");
        EXPECT_FALSE(Has(receiver.Text(RECEIVER(EDI_FILE_NAME)), ".."));
    }
}

TEST(StoringTest, FilenameSourceSaysWhereElseANameMayStand) {
    const TempFolder sources;
    const std::string request =
        "Content-Disposition: attachment; filename=outer\r\n" +
        partner::Make("",
                      {"layers=compress",
                       "entity=" + sources.Put("e", "Content-Type: text/xml; name=inner\r\n\r\nx")})
            .Whole();
    for (const auto& [source, name] :
         {std::pair{"0", ""}, {"1", "outer"}, {"2", "inner"}, {"-1", "inner"}}) {
        ReceiverHost receiver;
        receiver.Config(std::string("FilenameSource=") + source);
        ASSERT_EQ(receiver.Process(request), 0);
        EXPECT_EQ(receiver.Text(RECEIVER(EDI_FILE_NAME)), name);
        EXPECT_TRUE(receiver.Text(RECEIVER(EDI_FILE)).ends_with(*name == 0 ? ".xml" : name));
        EXPECT_EQ(ReadFile(receiver.Text(RECEIVER(EDI_FILE))), "x");
    }
}

TEST(StoringTest, ATakenNameIsToldAndNeverReplaced) {
    ReceiverHost receiver;
    ASSERT_EQ(receiver.Process(Named("a.tar.gz", "old")), 0);
    receiver.Config("InvalidFilenameMDNAction=2");
    EXPECT_EQ(receiver.Process(Named("a.tar.gz")), 776);
    EXPECT_EQ(receiver.Status(), 0x100);

    receiver.handler = [&](int event, void** values) {
        if (event == RECEIVER(ON_EDI_DATA_INFO)) {
            EXPECT_EQ(QUORVELEDI_TO_INT(values[2]), 1);
            values[2] = QUORVELEDI_INT(0);
        }
        return 0;
    };
    for (int number = 1; number < 1000; ++number) {
        receiver.folder.Put("in/a-duplicate-" + std::to_string(number) + ".tar.gz", "old");
    }
    ASSERT_EQ(receiver.Process(Named("a.tar.gz", "new")), 0);
    EXPECT_EQ(receiver.Text(RECEIVER(EDI_FILE)), receiver.folder.At("in/a-duplicate-1000.tar.gz"));
    ASSERT_EQ(receiver.Process(Named("a.tar.gz", "new")), 0);
    ASSERT_EQ(receiver.Process(Named("a.tar.gz", "new")), 0);
    std::map<std::string, int> counts;
    for (const auto& [name, content] : receiver.Stored()) {
        ++counts[content];
    }
    EXPECT_EQ(counts, (std::map<std::string, int>{{"new", 3}, {"old", 1000}}));
}

TEST(StoringTest, TheFolderThatHoldsAtTheEndGetsTheFile) {
    const partner::Message request = partner::Make("order", {"layers=compress"});
    const struct {
        const char *temporary, *incoming, *fromHandler, *expected;
    } cases[] = {{"temp", "in", "in", "in"},
                 {"temp", "", "", "temp"},
                 {"", "in", "other/new", "other/new"},
                 {"", "", "late", "late"}};
    for (const auto& c : cases) {
        ReceiverHost receiver;
        const auto path = [&](const char* name) { return *name ? receiver.folder.At(name) : ""; };
        receiver.Config("DecodeTempDirectory=" + path(c.temporary));
        receiver.Set(RECEIVER(INCOMING_DIRECTORY), path(c.incoming));
        receiver.handler = [&](int event, void**) {
            return event == RECEIVER(ON_EDI_DATA_INFO)
                       ? receiver.Set(RECEIVER(INCOMING_DIRECTORY), path(c.fromHandler))
                       : 0;
        };
        ASSERT_EQ(receiver.Process(request), 0) << receiver.LastError();
        EXPECT_EQ(FilesIn(receiver.folder.Path()),
                  (Files{{c.expected + std::string("/order.edi"), "order"}}));
    }
    ReceiverHost receiver;
    receiver.folder.Put("in", "no folder");
    EXPECT_EQ(receiver.Process(request), 304);
    EXPECT_EQ(receiver.Disposition(), "failed/Failure: Unable to write incoming file");
}

// --- Duplicates ---

TEST(StoringTest, OnlyAnIdInALogDirectoryMakesADuplicate) {
    ReceiverHost receiver;
    receiver.Configure({"DetectDuplicates=1", "QuoteEncodedMessageId=0", "LogFilename=name"});
    int errors = 0;
    receiver.handler = [&](int event, void** values) {
        errors += event == RECEIVER(ON_ERROR) && QUORVELEDI_TO_INT(values[0]) == 701;
        return 0;
    };
    const struct {
        std::string logs, id;
        int stored, errors;
        int code = 0;
    } cases[] = {
        {"", "<1>", 2, 2},
        // The log may be missing for a moment only, and then the next try would be stored again.
        {receiver.folder.Put("file", "") + "/logs", "<1>", 0, 2, 701},
        {receiver.folder.At("logs"), "", 2, 0},
        {receiver.folder.At("logs"), "<1>", 1, 0},
        {receiver.folder.At("logs"), "<.lock>", 1, 0},
        {receiver.folder.At("logs"), "<name.req>", 2, 2},  // a log is no marker
        {receiver.folder.At("logs"), std::string(300, 'x'), 2, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.logs + " " + c.id);
        std::filesystem::remove_all(receiver.folder.At("in"));
        receiver.Set(RECEIVER(LOG_DIRECTORY), c.logs);
        errors = 0;
        EXPECT_EQ(receiver.Process(PlainRequest("one", "", c.id)), c.code);
        EXPECT_EQ(receiver.Process(PlainRequest("two", "", c.id)), c.code);
        EXPECT_EQ(std::ssize(receiver.Stored()), c.stored);
        EXPECT_EQ(errors, c.errors);
    }
}

TEST(StoringTest, ARetryThatOverlapsTheFirstPostIsStoredOnce) {
    ReceiverHost slow, quick;
    for (ReceiverHost* receiver : {&slow, &quick}) {
        receiver->Set(RECEIVER(INCOMING_DIRECTORY), slow.folder.At("in"));
        receiver->Set(RECEIVER(LOG_DIRECTORY), slow.folder.At("logs"));
        receiver->Config("DetectDuplicates=1");
    }
    slow.handler = [&](int event, void**) {
        return event == RECEIVER(ON_EDI_DATA_INFO) ? quick.Process(PlainRequest("quick")) : 0;
    };
    EXPECT_EQ(slow.Process(PlainRequest("slow")), 0);
    EXPECT_EQ(slow.Disposition(), "processed/Warning: duplicate-document");
    EXPECT_EQ(slow.Text(RECEIVER(RECEIPT_MIC)), quick.Text(RECEIVER(RECEIPT_MIC)));
    EXPECT_EQ(slow.Stored(), (Files{{"order.edi", "quick"}}));
}

// --- Restarts ---

TEST(StoringTest, PiecesAreJoinedWithoutHolesOrOldTails) {
    const struct {
        const char *range, *piece;
        int code;
        const char* file;
    } steps[] = {
        {"bytes 3-9/10", "3456789", 775, nullptr},  // nothing to resume
        {"bytes 0-9/10", "0123", 732, "0123"},
        {"bytes 5-9/10", "56789", 775, "0123"},
        {"bytes -1-9/10", "56789", 775, "0123"},
        {"bytes 18446744073709551618-9/10", "x", 775, "0123"},
        {"bytes 2-19/20", "23-an-old-tail", 732, "0123-an-old-tail"},
        {"bytes 4-9/8", "456789", 775, "01234567"},  // once confirmed without its end
        {"bytes 4-9/10", "456789", 0, "0123456789"},
        {"bytes 8-9/10", "89", 0, "0123456789"},  // a duplicate
    };
    ReceiverHost receiver;
    receiver.Set(RECEIVER(RESTART_DIRECTORY), receiver.folder.At("restart"));
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Config("DetectDuplicates=1");
    for (const auto& [range, piece, code, file] : steps) {
        SCOPED_TRACE(range);
        EXPECT_EQ(receiver.Process(PlainRequest(
                      piece, "Etag: <../a.b/c>\r\nContent-Range: " + std::string(range) + "\r\n")),
                  code);
        EXPECT_EQ(receiver.Status(), code == 775 ? 0x800 : code == 732 ? 4 : 0);
        EXPECT_EQ(FilesIn(receiver.folder.At("restart")),
                  (file ? Files{{"%2E%2E%2Fa%2Eb%2Fc", file}} : Files()));
        EXPECT_EQ(receiver.Stored(), (code == 0 ? Files{{"order.edi", file}} : Files()));
    }
    EXPECT_EQ(receiver.Config("RequestFile"), receiver.folder.At("restart/%2E%2E%2Fa%2Eb%2Fc"));
    // The last piece alone, and the request behind a restart.
    EXPECT_EQ(receiver.Process(PlainRequest("89", "Content-Range: bytes 8-9/10\r\n", "<2>")), 732);
    EXPECT_EQ(receiver.Process(PlainRequest("23456789", "Content-Range: bytes 2-9/*\r\n", "<2>")),
              732);
    EXPECT_EQ(receiver.Config("RequestFile"), "");
}

TEST(StoringTest, EveryEtagHasAFileOfItsOwn) {
    ReceiverHost receiver;
    receiver.Set(RECEIVER(RESTART_DIRECTORY), receiver.folder.At("restart"));
    for (const char* tag : {"1.23", "12.3", "\"12_-3a\"", "%2E", "."}) {
        EXPECT_EQ(receiver.Process(PlainRequest(tag, "Etag: " + std::string(tag) + "\r\n")), 0);
    }
    EXPECT_EQ(FilesIn(receiver.folder.At("restart")), (Files{{"1%2E23", "1.23"},
                                                             {"12%2E3", "12.3"},
                                                             {"12_-3a", "\"12_-3a\""},
                                                             {"%252E", "%2E"},
                                                             {"%2E", "."}}));
}

TEST(StoringTest, ANewPostLeavesTheFileThatAnotherRequestStillReads) {
    ReceiverHost slow, quick;
    slow.Set(RECEIVER(RESTART_DIRECTORY), slow.folder.At("restart"));
    quick.Set(RECEIVER(RESTART_DIRECTORY), slow.folder.At("restart"));
    slow.handler = [&](int event, void**) {
        return event == RECEIVER(ON_EDI_DATA_INFO)
                   ? quick.Process(PlainRequest("quick", "Etag: e\r\n", "<2>"))
                   : 0;
    };
    EXPECT_EQ(slow.Process(PlainRequest("slow", "Etag: e\r\n")), 0);
    EXPECT_EQ(slow.Stored(), (Files{{"order.edi", "slow"}}));
    EXPECT_EQ(quick.Stored(), (Files{{"order.edi", "quick"}}));
}

TEST(StoringTest, AProtectedPostResumesInANewInstance) {
    const partner::Message whole =
        partner::Make(std::string(100'000, 'x'), {"layers=sign,encrypt"});
    const std::size_t size = whole.body.size();
    const TempFolder restarts;
    std::size_t start = 0;
    for (const std::size_t end : {std::size_t{1}, std::size_t{70'001}, size - 1, size}) {
        ReceiverHost receiver;
        receiver.Set(RECEIVER(RESTART_DIRECTORY), restarts.Path());
        const std::string range = "Content-Range: bytes " + std::to_string(start) + "-" +
                                  std::to_string(size - 1) + "/" + std::to_string(size) + "\r\n";
        const int code = receiver.Process("Etag: e\r\n" + range + whole.headers + "\r\n" +
                                          whole.body.substr(start, end - start));
        EXPECT_EQ(code == 0, end == size) << end;
        EXPECT_EQ(receiver.Stored().size(), end == size ? 1u : 0u);
        EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"), end == size ? whole["mic"] : "");
        start = end;
    }
}

// --- In processes of their own ---

constexpr int kMayNotMount = 3;

void MountSmallVolume(const std::string& folder, const char* options) {
    if (unshare(CLONE_NEWNS) != 0 ||
        mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("none", folder.c_str(), "tmpfs", 0, options) != 0) {
        _exit(kMayNotMount);
    }
}

template <class Work>
pid_t StartChild(Work work) {
    const pid_t child = fork();
    if (child == 0) {
        work();
        _exit(testing::Test::HasFailure() ? 1 : 0);
    }
    return child;
}

int StatusOf(pid_t child) {
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    return status;
}

TEST(StoringTest, AFailedWriteIsNeverConfirmed) {
    const std::string large(300'000, 'x');
    const TempFolder sources;
    const std::pair<std::string, int> cases[] = {
        {PlainRequest(large), 7},
        {partner::Make(large, {"layers=sign,encrypt"}).Whole(), 7},
        {PlainRequest(large, "Etag: e\r\n"), 7},
        // The entity waits in memory, and only its attachment is too large.
        {partner::Make("order", {"layers=compress", "attachment1=" + sources.Put("small", "s"),
                                 "attachment2=" + sources.Put("large", large)})
             .Whole(),
         774},
    };
    for (const auto& c : cases) {
        ReceiverHost receiver;
        receiver.Set(RECEIVER(RESTART_DIRECTORY), receiver.folder.At("restart"));
        if (c.second == 774) {
            receiver.Set(RECEIVER(INCOMING_DIRECTORY), "");
            receiver.handler = [&](int event, void**) {
                return event == RECEIVER(ON_EDI_DATA_INFO)
                           ? receiver.Set(RECEIVER(INCOMING_DIRECTORY), receiver.folder.At("in"))
                           : 0;
            };
        }
        EXPECT_EQ(StatusOf(StartChild([&] {
                      std::signal(SIGXFSZ, SIG_IGN);
                      rlimit usual{};
                      getrlimit(RLIMIT_FSIZE, &usual);
                      const rlimit small{100'000, usual.rlim_max};
                      setrlimit(RLIMIT_FSIZE, &small);
                      const int code = receiver.Process(c.first);
                      setrlimit(RLIMIT_FSIZE, &usual);
                      EXPECT_EQ(code, c.second);
                      EXPECT_EQ(receiver.Status(), 0x800);
                      EXPECT_EQ(receiver.Disposition(),
                                "failed/Failure: Unable to write incoming file");
                  })),
                  0);
        EXPECT_EQ(receiver.Stored(), Files());
    }
}

TEST(StoringTest, ADuplicateNeedsNoRoom) {
    const std::string request =
        partner::Make(std::string(300'000, 'x'), {"layers=sign,encrypt"}).Whole();
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Configure({"DetectDuplicates=1", "LogOptions=errors"});
    EXPECT_EQ(receiver.Process(request), 0);
    EXPECT_EQ(StatusOf(StartChild([&] {
                  std::signal(SIGXFSZ, SIG_IGN);
                  const rlimit small{100'000, RLIM_INFINITY};
                  setrlimit(RLIMIT_FSIZE, &small);
                  EXPECT_EQ(receiver.Process(request), 0) << receiver.LastError();
                  EXPECT_EQ(receiver.Disposition(), "processed/Warning: duplicate-document");
              })),
              0);
}

// Its ciphertext waits there until it has been compared, and then makes room for the payload.
TEST(StoringTest, AMessageThatComesAgainNeedsNoMoreRoom) {
    const std::string request =
        partner::Make(std::string(300'000, 'x'), {"layers=sign,encrypt"}).Whole();
    ReceiverHost receiver;
    const std::string folder = receiver.folder.At("in");
    std::filesystem::create_directory(folder);
    const int status = StatusOf(StartChild([&] {
        MountSmallVolume(folder, "size=400k");
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(receiver.Process(request), 0) << receiver.LastError();
            EXPECT_TRUE(std::filesystem::remove(folder + "/order.edi"));
        }
    }));
    if (WEXITSTATUS(status) == kMayNotMount) {
        GTEST_SKIP() << "This user may not mount.";
    }
    EXPECT_EQ(status, 0);
}

// Without its marker the partner's next try would be stored as well.
TEST(StoringTest, AMessageWhoseMarkerCannotBeWrittenIsRefused) {
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Configure({"DetectDuplicates=1", "LogOptions=errors"});
    std::filesystem::create_directory(receiver.folder.At("logs"));
    const int status = StatusOf(StartChild([&] {
        const std::string logs = receiver.folder.At("logs"), filling = logs + "/filling";
        MountSmallVolume(logs, "size=64k");
        std::ofstream(filling) << std::string(100'000, 'x') << std::flush;
        EXPECT_EQ(receiver.Process(PlainRequest("order")), 701);
        EXPECT_TRUE(Has(receiver.LastError(), "system error 112 (No space left on device)"))
            << receiver.LastError();
        EXPECT_EQ(receiver.Disposition(), "failed/Failure: Unable to write incoming file");
        EXPECT_EQ(receiver.Stored(), Files());
        std::filesystem::remove(filling);
        for (const char* disposition : {"processed", "processed/Warning: duplicate-document"}) {
            EXPECT_EQ(receiver.Process(PlainRequest("order")), 0);
            EXPECT_EQ(receiver.Disposition(), disposition);
        }
    }));
    if (WEXITSTATUS(status) == kMayNotMount) {
        GTEST_SKIP() << "This user may not mount.";
    }
    EXPECT_EQ(status, 0);
    EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", "order"}}));
}

TEST(StoringTest, AnotherUsersMarkerIsNoNewMessage) {
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Configure({"DetectDuplicates=1", "LogOptions=errors"});
    ASSERT_EQ(receiver.Process(PlainRequest("order")), 0);
    for (const char* folder : {"", "in", "logs"}) {
        std::filesystem::permissions(receiver.folder.At(folder), std::filesystem::perms::all);
    }
    for (const auto& entry : std::filesystem::directory_iterator(receiver.folder.At("logs"))) {
        std::filesystem::permissions(entry, std::filesystem::perms::none);
    }
    EXPECT_EQ(StatusOf(StartChild([&] {
                  EXPECT_TRUE(geteuid() != 0 || setuid(65534) == 0);
                  EXPECT_EQ(receiver.Process(PlainRequest("order")), 701);
              })),
              0);
    EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", "order"}}));
}

TEST(StoringTest, AProcessThatIsKilledInMidMessageLeavesNoFile) {
    const std::string request = PlainRequest(std::string(1'000'000, 'x'));
    ReceiverHost receiver;
    int logged = 0;
    receiver.handler = [&](int event, void**) {
        logged += event == RECEIVER(ON_LOG) ? receiver.lengths[1] : 0;
        return logged > 500'000 ? raise(SIGKILL) : 0;
    };
    EXPECT_EQ(StatusOf(StartChild([&] { receiver.Process(request); })), SIGKILL);
    EXPECT_TRUE(std::filesystem::exists(receiver.folder.At("in")));
    // Where the volume has no nameless files, a hidden one stays.
    for (const auto& [name, content] : receiver.Stored()) {
        EXPECT_TRUE(name.starts_with(".pending-")) << name;
    }
}

TEST(StoringTest, FourProcessesStoreEachMessageOnce) {
    constexpr int kMessages = 50;
    ReceiverHost receiver;
    receiver.Set(RECEIVER(LOG_DIRECTORY), receiver.folder.At("logs"));
    receiver.Configure({"DetectDuplicates=1", "LogOptions=errors"});
    std::multiset<std::string> sent, stored;
    for (int number = 0; number < kMessages; ++number) {
        sent.insert("order " + std::to_string(number));
    }
    pid_t children[4];
    for (pid_t& child : children) {
        child = StartChild([&] {
            for (const std::string& order : sent) {
                EXPECT_EQ(receiver.Process(PlainRequest(order, "", "<" + order + ">")), 0);
            }
        });
    }
    for (const pid_t child : children) {
        EXPECT_EQ(StatusOf(child), 0);
    }
    for (const auto& [name, content] : receiver.Stored()) {
        stored.insert(content);
    }
    EXPECT_EQ(stored, sent);
}

}  // namespace
