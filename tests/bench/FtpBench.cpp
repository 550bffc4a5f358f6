// FTP through the shared library beside curl and Python's ftplib, against vsftpd. It needs curl,
// and 3 GB in the folder for temporary files.

#include "bench/Measuring.h"
#include "ftp/FtpHost.h"

namespace {

// Takes the port and the local file as arguments and prints its own elapsed time. The clock starts
// after the imports, so starting Python is not held against ftplib.
constexpr char kSmallFiles[] = R"(
import ftplib, sys, time
start = time.monotonic()
ftp = ftplib.FTP()
ftp.connect("127.0.0.1", int(sys.argv[1]))
ftp.login()
for i in range(200):
    with open(sys.argv[2], "rb") as file:
        ftp.storbinary("STOR small%d" % i, file)
    with open(sys.argv[2] + ".copy", "wb") as file:
        ftp.retrbinary("RETR small%d" % i, file.write)
print(time.monotonic() - start)
)";

// The best of three each, in turns.
void Compare(const std::string& name, const std::function<double()>& ours,
             const std::function<double()>& theirs) {
    // Higher than any real time, so the first round replaces both. The ratio is theirs by ours: 2
    // s against the peer's 4 s prints 2.00.
    double ourBest = 1e9, theirBest = 1e9;
    for (int round = 0; round < 3; ++round) {
        ourBest = std::min(ourBest, ours());
        theirBest = std::min(theirBest, theirs());
    }
    std::printf("%-34s %6.3f s, the peer %6.3f s: %.2f times as fast\n", name.c_str(), ourBest,
                theirBest, theirBest / ourBest);
}

// The peak of this process never falls, so the figure covers whatever ran before it, including an
// earlier test. Child processes such as curl are not in it.
void PrintMemory() {
    std::printf("most memory so far: %ld MB\n", PeakKilobytes() / 1024);
}

TEST(FtpBench, LargeAndSmallFiles) {
    peers::Server server;
    ASSERT_TRUE(server.Start(Vsftpd()));
    const std::string url = "ftp://127.0.0.1:" + std::to_string(server.Port()) + "/large";
    const TempFolder folder;
    const std::string large = folder.Put("large", ""), copy = folder.At("copy");
    // Extending the empty file gives 1 GiB that reads as zeros, without writing them first.
    std::filesystem::resize_file(large, std::int64_t{1} << 30);
    for (const bool isSecure : {false, true}) {
        // The upload must come first: its last round leaves root/large on the server, which is the
        // file that the download then fetches.
        for (const bool isUpload : {true, false}) {
            // Each run makes its own FtpHost, so connecting and logging in are part of our time as
            // they are part of curl's.
            const auto ours = [&] {
                FtpHost ftp(server.Port());
                ftp.handler = [](int event, void** parameters) {
                    if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
                        parameters[4] = QUORVELEDI_INT(1);
                    }
                    return 0;
                };
                ftp.SetNumber(FTP_ID(SSL_START_MODE), isSecure ? 2 : 3);
                ftp.Set(FTP_ID(LOCAL_FILE), isUpload ? large : copy);
                EXPECT_EQ(ftp.Do(isUpload ? FTP_ID(DO_UPLOAD) : FTP_ID(DO_DOWNLOAD), "large"), "0");
            };
            std::vector<std::string> curl = {"curl", "-sS", url, isUpload ? "-T" : "-o",
                                             isUpload ? large : copy};
            if (isSecure) {
                curl.insert(curl.end(), {"--ssl-reqd", "-k", "--tls-max", "1.2"});
            }
            // Removes the target of the last run before the clock starts. Neither side then writes
            // over an existing file, and the deletion is not timed.
            const auto afresh = [&](const std::function<void()>& work) {
                std::filesystem::remove(isUpload ? server.Folder().At("root/large") : copy);
                return Seconds(work);
            };
            Compare(
                std::string(isUpload ? "1 GB up" : "1 GB down") + (isSecure ? ", TLS 1.2" : ""),
                [&] { return afresh(ours); },
                [&] { return afresh([&] { EXPECT_EQ(peers::Run({curl}).exitCode, 0); }); });
        }
    }
    const std::string small = folder.Put("small", Payload(4096));
    // One FtpHost serves all 400 transfers, as one ftplib session does in the script.
    const auto ours = [&] {
        FtpHost ftp(server.Port());
        for (int i = 0; i < 200; ++i) {
            ftp.Set(FTP_ID(LOCAL_FILE), small);
            EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "small" + std::to_string(i)), "0");
            EXPECT_EQ(ftp.Download("small" + std::to_string(i)), "0");
        }
    };
    Compare(
        "200 files of 4 KB, up and down", [&] { return Seconds(ours); },
        [&] {
            // Takes the time that the script printed, not that of the process. If the script
            // prints no number, std::stod throws and the test fails.
            return std::stod(
                peers::Run({{"python3", "-c", kSmallFiles, std::to_string(server.Port()), small}})
                    .output);
        });
    PrintMemory();
}

TEST(FtpBench, InflatingAndListing) {
    peers::Server server;
    ASSERT_TRUE(server.Start(ScriptedFtpServer()));
    FtpHost zeros(server.Port(), {"UseModeZ=True"});
    // Discarding the output keeps the disk out of the figure.
    zeros.Set(FTP_ID(LOCAL_FILE), "/dev/null");
    std::printf("1 GB of deflated zeros: %.3f s\n",
                Seconds([&] { EXPECT_EQ(zeros.Do(FTP_ID(DO_DOWNLOAD), "zeros-z"), "0"); }));
    PrintMemory();

    FtpHost ftp(server.Port());
    // The time covers both fetching the list and reading 100,000 names back by index, so a lookup
    // that slows down as the index grows would show here.
    std::printf("100,000 entries listed and read: %.3f s\n", Seconds([&] {
                    EXPECT_EQ(ftp.Do(FTP_ID(DO_LIST_DIRECTORY_LONG), "many"), "0");
                    for (int i = 0; i < 100000; ++i) {
                        EXPECT_EQ(ftp.Text(FTP_ID(DIR_LIST_FILE_NAME), i), "name");
                    }
                }));
}

}  // namespace
