// Whatever fails: 0 means that the whole new content is there, anything else leaves the old one,
// and the next call works.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "components/certmgr/CertMgrHost.h"
#include "faults/FailingCalls.h"

namespace {

#define ID(name) QUORVELEDI_X12TRANSLATOR_##name

// The separators are * between elements and ~ after segments. The 3 in SE counts ST, BEG and SE
// itself, so a segment added between them needs a higher number there.
constexpr char kOrder[] =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*U*00401*000000001*0*P*>~GS*PO*S1*R1*20260709*1200*1*X*004010~"
    "ST*850*0001~BEG*00*SA*PO-1**20260709~SE*3*0001~GE*1*1~IEA*1*000000001~";

// The empty braces become the end iterator. Every entry counts, whatever its name, so a temporary
// file left beside the result gives 2 instead of 1.
std::ptrdiff_t CountFiles(const TempFolder& folder) {
    return std::distance(std::filesystem::directory_iterator(folder.Path()), {});
}

class FileJobsTest : public testing::TestWithParam<FailingCalls::Kind> {};

// Input and output are the same path, so the translation replaces its own source. A failure at any
// point must leave the order readable there.
TEST_P(FileJobsTest, ADocumentIsTranslatedIntoItsOwnFile) {
    const auto translate = [](const std::string& path) {
        ComponentHost translator(EXPORTS_OF(X12Translator));
        // The chain stops at the first setter that fails, and LastErrorCode then stands for the
        // whole job. A setter's failure thus counts like one of the translation.
        const bool isSet = translator.Set(ID(INPUT_FILE), path) == 0 &&
                           translator.Set(ID(OUTPUT_FILE), path) == 0 &&
                           translator.SetNumber(ID(OVERWRITE), 1) == 0;
        return isSet ? translator.Call(ID(DO_TRANSLATE)) : translator.LastErrorCode();
    };
    // A run without failures gives the text to compare with. The checks on it make sure that it
    // differs from the order, or the comparison in the loop could not tell new content from old.
    const TempFolder clean;
    ASSERT_EQ(translate(clean.Put("order", kOrder)), 0);
    const std::string translated = clean.Content("order");
    ASSERT_TRUE(translated.find("<") == 0 && translated.find("PO-1") != translated.npos);
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const TempFolder folder;
        const std::string path = folder.Put("order", kOrder);
        const int code = calls.Run([&] { return translate(path); });
        // Run sets the name, so the trace has to come after it. Before it, the name would still be
        // empty from Next.
        SCOPED_TRACE(calls.Name());
        EXPECT_EQ(folder.Content("order"), code == 0 ? translated : kOrder);
        // The order is put there again, since after a success the file already holds the
        // translation. The second call runs outside of Run, where no failure is planned.
        EXPECT_EQ(translate(folder.Put("order", kOrder)), 0);
        EXPECT_EQ(folder.Content("order"), translated);
        EXPECT_EQ(CountFiles(folder), 1);
    }
}

TEST_P(FileJobsTest, AKeyIsExportedOverAnother) {
    const TempFolder data;
    setenv("XDG_DATA_HOME", data.Path().c_str(), 1);
    const std::string oldKey = ReadFile(KeyFile("p256.pem"));
    // A file that can't be read gives a word that is no key, so a broken export compares as
    // unequal instead of stopping the test.
    const auto readsAs = [](const std::string& path) {
        CertMgrHost host;
        return host.Do(METHOD(READ_CERTIFICATE), {path}) == 0 ? host.Text(PROPERTY(CERT_PUBLIC_KEY))
                                                              : "unreadable";
    };
    const std::string newKey = readsAs(KeyFile("rsa.pem"));
    // The two keys must differ for the checks below to mean anything. This also stops the test if
    // neither file can be read, as both would then be "unreadable".
    ASSERT_NE(newKey, readsAs(KeyFile("p256.pem")));
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const TempFolder folder;
        const std::string path = folder.Put("key", oldKey);
        // Each call makes a host of its own, so the second write in a round can't profit or suffer
        // from what the first left in an instance.
        const auto write = [&] {
            CertMgrHost host;
            const bool isSet = host.Set(PROPERTY(EXPORT_FORMAT), "PKCS8") == 0 &&
                               host.SetNumber(PROPERTY(EXPORT_PRIVATE_KEY), 1) == 0 &&
                               host.Do(METHOD(READ_CERTIFICATE), {KeyFile("rsa.pem")}) == 0;
            return isSet ? host.Do(METHOD(EXPORT_CERTIFICATE), {path, ""}) : host.LastErrorCode();
        };
        const int code = calls.Run(write);
        SCOPED_TRACE(calls.Name());
        // A success is judged by the key that is read back, a failure by the bytes: the old file
        // must be untouched, not just still readable.
        if (code == 0) {
            EXPECT_EQ(readsAs(path), newKey);
        } else {
            EXPECT_EQ(folder.Content("key"), oldKey);
        }
        EXPECT_EQ(write(), 0);
        EXPECT_EQ(readsAs(path), newKey);
        EXPECT_EQ(CountFiles(folder), 1);
    }
}

// After a failure the host adds it again, and a created one would be there twice.
TEST_P(FileJobsTest, ACertificateIsInTheStoreOnlyAfterSuccess) {
    const std::string file = KeyFile("rsa-plain.pfx");
    // It stands outside the loop so that the last round's code is still there for the final check.
    // That check would fail on -1 if no round had run.
    int code = -1;
    for (FailingCalls calls(GetParam()); calls.Next();) {
        // Each round gets an empty data folder, or a certificate imported in an earlier round
        // would be found after a failure.
        const TempFolder data;
        setenv("XDG_DATA_HOME", data.Path().c_str(), 1);
        // The host lives only for the import. Select below asks a new one, which can't answer from
        // the memory of the first.
        code = calls.Run([&] {
            return CertMgrHost().Do(METHOD(IMPORT_CERTIFICATE), {file, "secret", ""});
        });
        SCOPED_TRACE(calls.Name());
        // Both directions count: a certificate must be found after 0, and must not be found after
        // any other code.
        EXPECT_EQ(CertMgrHost().Select("MY", 0) == 0, code == 0) << code;
    }
    EXPECT_EQ(code, 0);  // of the last, in which no call has failed
}

TEST_P(FileJobsTest, AProfileIsReadWholeOrNotAtAll) {
#define PROFILE(name) QUORVELEDI_AS2PROFILEMGR_##name
    const TempFolder folder;
    ComponentHost manager(EXPORTS_OF(AS2ProfileMgr));
    ASSERT_EQ(manager.Set(PROFILE(DATA_DIR), folder.Path()), 0);
    // Each profile has its own name as its URL, so the URL alone shows which of the two is loaded.
    for (const char* name : {"a", "b"}) {
        manager.Set(PROFILE(URL), name);
        ASSERT_EQ(manager.Call(PROFILE(DO_SAVE_PROFILE), name), 0);
    }
    std::string listed;
    manager.handler = [&](int event, void** parameters) {
        // The names have one letter each, so a whole list has the length 2 in whichever order they
        // come. A shorter list is accepted only together with an error code.
        listed += event == PROFILE(ON_PARTNER) ? static_cast<char*>(parameters[1]) : "";
        return 0;
    };
    for (FailingCalls calls(GetParam()); calls.Next();) {
        // Loading "a" first gives each round the same start. Listing must then leave the loaded
        // profile as it is, even if it fails halfway.
        ASSERT_EQ(manager.Call(PROFILE(DO_LOAD_PROFILE), "a"), 0);
        listed.clear();
        const int code = calls.Run([&] { return manager.Call(PROFILE(DO_LIST_PARTNERS)); });
        SCOPED_TRACE(calls.Name());
        EXPECT_TRUE(code != 0 || listed.size() == 2) << listed;
        EXPECT_EQ(manager.Text(PROFILE(URL)), "a");
    }
    for (FailingCalls calls(GetParam()); calls.Next();) {
        ASSERT_EQ(manager.Call(PROFILE(DO_LOAD_PROFILE), "a"), 0);
        const int code = calls.Run([&] { return manager.Call(PROFILE(DO_LOAD_PROFILE), "b"); });
        SCOPED_TRACE(calls.Name());
        // A failed load may leave neither "b" nor the earlier "a": the URL is empty, so nobody
        // goes on with the wrong partner's settings.
        EXPECT_EQ(manager.Text(PROFILE(URL)), code == 0 ? "b" : "");
    }
    for (FailingCalls calls(GetParam()); calls.Next();) {
        ASSERT_EQ(manager.Call(PROFILE(DO_LOAD_PROFILE), "a"), 0);
        // The code is ignored, as only the loaded profile matters here. It stays "a" whether the
        // deletion succeeds or fails.
        calls.Run([&] { return manager.Call(PROFILE(DO_DELETE_PROFILE), "self"); });
        SCOPED_TRACE(calls.Name());
        EXPECT_EQ(manager.Text(PROFILE(URL)), "a");
    }
}

// The trailer that stands in for the missing one lives no longer than its event.
TEST_P(FileJobsTest, TheEndOfAMessageLeavesItsLastSegmentShown) {
#define READER(name) QUORVELEDI_HL7READER_##name
    const auto handler = [](void*, int, int, void*[], int[]) { return 0; };
    for (FailingCalls calls(GetParam()); calls.Next();) {
        void* const reader =
            QuorvelEDI_HL7Reader_Create(handler, nullptr, nullptr, QUORVELEDI_UTF16);
        const auto run = [&](int method) {
            return QuorvelEDI_HL7Reader_Do(reader, method, 0, nullptr, nullptr, nullptr);
        };
        constexpr char kText[] = "MSH|^~\\&|A|B|||2026||ADT^A01|1|P|2.5\rPID|1\r";
        QuorvelEDI_HL7Reader_Set(reader, READER(BUILD_DOM), 0, QUORVELEDI_INT(3), 0);
        QuorvelEDI_HL7Reader_Set(reader, READER(INPUT_DATA), 0, kText, 0);
        // The parse runs without failures, so that PID is the current segment before the end of
        // the input is checked. Only that check gets a failing call.
        EXPECT_EQ(run(READER(DO_PARSE)), 0);
        calls.Run([&] { return run(READER(DO_CHECK_END_OF_INPUT)); });
        SCOPED_TRACE(calls.Name());
        EXPECT_STREQ(static_cast<const char*>(
                         QuorvelEDI_HL7Reader_Get(reader, READER(NODE_TAG), 0, nullptr, nullptr)),
                     "PID");
        QuorvelEDI_HL7Reader_Destroy(reader);
    }
}

// A used reader goes on with the next message, and two patients never mix.
TEST_P(FileJobsTest, NothingOfAFileThatFailedReachesTheNextMessage) {
    const auto handler = [](void* parameter, int event, int count, void* values[], int[]) {
        // The last value of these two events is taken as the segment's text. Joined in the order
        // of the events, the texts must give the whole message again, with its line ends.
        if (event == READER(ON_START_TRANSACTION) || event == READER(ON_SEGMENT)) {
            static_cast<std::string*>(parameter)->append(static_cast<char*>(values[count - 1]));
        }
        return 0;
    };
    const std::string next = "MSH|^~\\&|A|B|||2026||ADT^A01|2|P|2.5\rPID|2\r";
    const TempFolder folder;
    // One message is complete, and the second stops inside its header, without a line end. The
    // reader can therefore hold leftovers of either one when it is given the next input.
    const std::string path =
        folder.Put("cut",
                   "MSH|^~\\&|A|B|||2026||ADT^A01|1|P|2.5\rPID|1|of the first\rNTE|1\r"
                   "MSH|^~\\&|of a message that is cut off");
    for (FailingCalls calls(GetParam()); calls.Next();) {
        std::string texts;
        void* const reader = QuorvelEDI_HL7Reader_Create(handler, &texts, nullptr, 0);
        const auto parse = [&] {
            return QuorvelEDI_HL7Reader_Do(reader, READER(DO_PARSE), 0, nullptr, nullptr, nullptr);
        };
        // The room is made before the run, so that the handler's append needs no memory while
        // allocations fail. The file has far fewer than 1000 characters.
        texts.reserve(1000);
        QuorvelEDI_HL7Reader_Set(reader, READER(INPUT_FILE), 0, path.c_str(), 0);
        calls.Run(parse);
        SCOPED_TRACE(calls.Name());
        // What the first file gave is of no interest, but all that comes from here on must belong
        // to the next message.
        texts.clear();
        QuorvelEDI_HL7Reader_Set(reader, READER(INPUT_DATA), 0, next.c_str(), 0);
        EXPECT_EQ(parse(), 0);
        EXPECT_EQ(texts, next);
        QuorvelEDI_HL7Reader_Destroy(reader);
    }
}

// What a process loads and computes once, it must not remember as missing.
class FirstUseTest : public FileJobsTest {
protected:
    // The numbers of the curve, and with libcrypto the chain of a certificate.
    static int ReadKeyAndChain() {
        // The result becomes the exit status of a child: 1 if the key can't be read, 2 if the
        // chain can't be listed as expected, and 0 if all is well. The chain is tried only when
        // system calls fail.
        CertMgrHost host;
        if (host.Do(METHOD(READ_CERTIFICATE), {KeyFile("p256.pem")}) != 0 ||
            host.Text(PROPERTY(CERT_PUBLIC_KEY)).find("-----BEGIN") != 0) {
            return 1;
        }
        if (GetParam() != FailingCalls::Kind::System) {
            return 0;
        }
        constexpr char kWithoutLibrary[] = "\t0x100\t";
        const bool isListed = host.Do(METHOD(READ_CERTIFICATE), {KeyFile("ca.crt")}) == 0 &&
                              host.Do(METHOD(LIST_CERTIFICATE_CHAIN)) == 0;
        return isListed && !Contains(host.result, kWithoutLibrary) ? 0 : 2;
    }
    // Each in a process that has used nothing yet. Answers how many have failed for good.
    static int CountLastingHarm() {
        int harmed = 0;
        for (FailingCalls calls(GetParam()); calls.Next();) {
            // After the fork the child has its own copy of `calls`, so the name that Run stores
            // there never reaches the parent. The pipe carries it over.
            int pipeEnds[2];
            EXPECT_EQ(pipe(pipeEnds), 0);
            const pid_t child = fork();
            if (child == 0) {
                // The first use gets the failure, and its result is dropped. The second use, in
                // the same process and without a failure, decides the exit status. The name is
                // sent in between, so that it arrives even if the second use crashes.
                calls.Run(ReadKeyAndChain);
                const std::string name = calls.Name();
                (void)!write(pipeEnds[1], name.data(), name.size());
                _exit(ReadKeyAndChain());
            }
            // The parent must close its own writing end before it reads. Otherwise the read would
            // never see the end of the pipe when a child sends nothing, as in the last round.
            close(pipeEnds[1]);
            char name[64] = {};
            (void)!read(pipeEnds[0], name, sizeof name - 1);
            close(pipeEnds[0]);
            // A child that ended by a signal also gives a status other than 0, and the -1 counts
            // as harm if waitpid fails.
            int status = -1;
            waitpid(child, &status, 0);
            if (status != 0) {
                std::fprintf(stderr, "%s; ", name);
                ++harmed;
            }
            // An empty name is what ends the loop, so this must happen in each round, harmed or
            // not.
            calls.TakeName(name);
        }
        return harmed;
    }
};

TEST_P(FirstUseTest, AFailureIsNotRemembered) {
    // In this style the test program is started anew for the statement below, instead of only
    // being forked. What earlier tests have loaded is therefore not there yet.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const TempFolder folder;
    setenv("XDG_DATA_HOME", folder.At("data").c_str(), 1);
    const auto run = [&] {
        const int harmed = CountLastingHarm();
        // _exit runs no destructors, so the folder has to be removed by hand before it.
        std::filesystem::remove_all(folder.Path());
        return harmed;
    };
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(0), "");
}

// The derived fixture needs its own line: tests are tied to the name of their fixture, and those
// of FileJobsTest are not run again for it.
INSTANTIATE_TEST_SUITE_P(Each, FirstUseTest, testing::ValuesIn(FailingCalls::Kinds()),
                         FailingCalls::NameOf);
INSTANTIATE_TEST_SUITE_P(Each, FileJobsTest, testing::ValuesIn(FailingCalls::Kinds()),
                         FailingCalls::NameOf);

}  // namespace
