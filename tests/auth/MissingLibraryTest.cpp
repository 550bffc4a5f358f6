/*
 * Checks which errors appear when the GSS-API library or its NTLM mechanism cannot be used. Each
 * test prepares the environment, then lets a child process run the operations and print their
 * codes to stderr, where a pattern checks them. The last one returns its verdict as the exit code
 * instead.
 */
#include <cstdio>

#include <dlfcn.h>
#include <sys/resource.h>

#include "auth/SspiGssContext.h"
#include "peers/Kdc.h"
#include "platform/security/auth.h"

namespace {

// Libraries and mechanisms are loaded once, so each case runs in a process of its own.
class MissingLibraryTest : public testing::Test {
protected:
    // This style starts the test program afresh for the child. The dynamic loader reads
    // LD_LIBRARY_PATH at program start, so a plain fork would not see the changed path.
    void SetUp() override { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    [[noreturn]] void LogInAndExit(const char* package) {
        {
            SspiGssContext context;
            ByteString text;
            bool flag;
            int code = context.SetCredentials(package, "EX\\alice", "secret");
            std::fprintf(stderr, "%d %s;", code, context.LastErrorText());
            std::fprintf(stderr, " %d", context.GetToken(text, package, "host", ""));
            std::fprintf(stderr, " %d", context.Decrypt("x", text, flag));
            code = QueryDefaultRealm(context, text);
            std::fprintf(stderr, " %d %s", code, context.LastErrorText());
        }
        // _Exit runs no destructors, so the child removes its own folder here. The block above has
        // already destroyed the context.
        std::filesystem::remove_all(folder_.Path());
        std::_Exit(0);
    }

    TempFolder folder_;
};

TEST_F(MissingLibraryTest, EveryOperationSaysThatTheLibraryIsMissing) {
    folder_.Put("libgssapi_krb5.so.2", "no library");
    const peers::ScopedVariable path("LD_LIBRARY_PATH", folder_.Path());
    EXPECT_EXIT(LogInAndExit("Kerberos"), testing::ExitedWithCode(0),
                "^270 The security library could not be loaded; 270 270 1119 Could not query for "
                "the Domain Controller information \\(0xffffffff\\)");
}

TEST_F(MissingLibraryTest, ALibraryWithoutOurFunctionsCountsAsMissing) {
    Dl_info other;
    // Finds the file of a real library that loads but has none of the GSS-API functions.
    ASSERT_NE(dladdr(dlsym(dlopen("libz.so.1", RTLD_NOW), "crc32"), &other), 0);
    std::filesystem::create_symlink(other.dli_fname, folder_.At("libgssapi_krb5.so.2"));
    const peers::ScopedVariable path("LD_LIBRARY_PATH", folder_.Path());
    EXPECT_EXIT(LogInAndExit("Kerberos"), testing::ExitedWithCode(0), "^270 .*; 270 270 1119 ");
}

TEST_F(MissingLibraryTest, AMissingNtlmMechanismNamesTheWaysOut) {
    const peers::ScopedVariable mechanisms("GSS_MECH_CONFIG", folder_.Put("none", ""));
    const peers::ScopedVariable realms("KRB5_CONFIG", folder_.At("none"));
    EXPECT_EXIT(LogInAndExit("ntlm"), testing::ExitedWithCode(0),
                "^880 Could not acquire .*gss-ntlmssp.*UseSystemSSPI.*; 882 885 1119 ");
}

TEST_F(MissingLibraryTest, AMomentWithoutDescriptorsDoesNoLastingHarm) {
    const auto load = [this] {
        rlimit usual{};
        getrlimit(RLIMIT_NOFILE, &usual);
        // Lowering just the soft limit allows it to be raised again. With no descriptors the first
        // load fails, and the second call must try again instead of remembering that failure.
        const rlimit none{0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        const bool failed = !platform::HasSecurityLibrary();
        setrlimit(RLIMIT_NOFILE, &usual);
        std::filesystem::remove_all(folder_.Path());
        return failed && platform::HasSecurityLibrary();
    };
    EXPECT_EXIT(std::_Exit(load() ? 0 : 1), testing::ExitedWithCode(0), "");
}

}  // namespace
