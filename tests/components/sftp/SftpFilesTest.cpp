// The operations on files, against real servers of every version.
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <utime.h>

#include "components/sftp/SftpHost.h"

namespace {

namespace fs = std::filesystem;

enum class Peer { OpenSsh, Gesftp, Asyncssh };

// Runs every test below against six pairs of server and protocol version. SetUp starts the server
// and logs on, so a test begins with a session whose version is known.
class SftpFilesTest : public testing::TestWithParam<std::pair<Peer, int>> {
protected:
    void SetUp() override {
        const auto [peer, version] = GetParam();
        OpenSshSetup setup;
        if (peer == Peer::Gesftp) {
            setup.subsystem = "@PACKAGES@/usr/libexec/gesftpserver";
        }
        ASSERT_TRUE(peer == Peer::Asyncssh ? StartPythonSsh(server_, "asyncssh_server")
                                           : StartOpenSsh(server_, setup));
        // OpenSSH is asked for version 6 and must settle on 3, which proves that the client steps
        // down; the other servers are asked for exactly the version under test.
        host_.emplace(server_, std::vector{"ProtocolVersion=" +
                                           std::to_string(peer == Peer::OpenSsh ? 6 : version)});
        ASSERT_OK(*host_, Logon());
        ASSERT_EQ(host_->Config("NegotiatedProtocolVersion"), std::to_string(version));
    }

    std::string Remote(const std::string& name) const { return server_.Folder().At(name); }
    // The folder is handed over after the write, so that the new file is included and the server
    // may change it.
    void PutRemote(const std::string& name, const std::string& content) const {
        server_.Folder().Put(name, content);
        server_.HandOverFolder();
    }
    static std::int64_t ChangeTime(const std::string& path) {
        struct stat status {};
        EXPECT_EQ(stat(path.c_str(), &status), 0);
        return status.st_mtime;
    }

    peers::Server server_;
    std::optional<SftpHost> host_;
};

INSTANTIATE_TEST_SUITE_P(Versions, SftpFilesTest,
                         testing::Values(std::pair{Peer::OpenSsh, 3}, std::pair{Peer::Gesftp, 4},
                                         std::pair{Peer::Gesftp, 5}, std::pair{Peer::Gesftp, 6},
                                         std::pair{Peer::Asyncssh, 4},
                                         std::pair{Peer::Asyncssh, 6}));

TEST_P(SftpFilesTest, TransfersOfEverySizeAndKind) {
    SftpHost& host = *host_;
    for (const std::string pipelined : {"True", "False"}) {
        SCOPED_TRACE(pipelined);
        host.Config("AsyncTransfer=" + pipelined);
        // Nothing, one byte, exactly one block, 37 blocks, and one byte over a block. The last
        // size has to stay last, for the events checked below are those of its transfer: 32768 of
        // 32769 bytes are 99 percent, rounded down.
        for (const std::size_t size : {0U, 1U, 32768U, 1200000U, 32769U}) {
            host.ExpectRoundTrip(size);
        }
        EXPECT_EQ(host.transfers, "<32768/99 32769/100 >");

        const std::string more = Noise(300000);
        PutRemote("log", "start");
        host.folder.Put("log", "skip" + more);
        // Skips the word "skip" in the local file. The append counts just the 300000 bytes it
        // sends, and a start byte serves one transfer, so it is back at 0 afterwards.
        host.SetInt64(SFTP_PROP(START_BYTE), 4);
        ASSERT_OK(host, Move(SFTP_DO(APPEND), "log"));
        EXPECT_TRUE(server_.Folder().Content("log") == "start" + more);
        EXPECT_TRUE(host.transfers.ends_with(" 300000/100 >"));
        EXPECT_EQ(host.Int64(SFTP_PROP(START_BYTE)), 0);

        host.Config("TransferredDataLimit=40000");
        ASSERT_OK(host, Download("log"));
        // Percentages refer to the whole remote file of 300005 bytes: 32768 of them are 10 percent
        // and 40000 are 13, so a limited transfer ends below 100.
        EXPECT_EQ(host.transfers, "<32768/10 40000/13 >");
        EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 300005);
        ASSERT_OK(host, Call(SFTP_DO(UPLOAD)));
        EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 40000);  // no longer the old file's
        EXPECT_TRUE(host.folder.Content("log") == ("start" + more).substr(0, 40000));
        EXPECT_EQ(host.Config("TransferredDataLimit"), "0");

        host.SetNumber(SFTP_PROP(OVERWRITE), 0);
        EXPECT_EQ(host.Download("log"), 1108);
        EXPECT_EQ(host.Upload("log", "new"), 1103);
        host.SetNumber(SFTP_PROP(OVERWRITE), 1);
        // A download that cannot open its remote file must fail before it touches the local one,
        // and without any transfer event.
        host.folder.Put("missing", "precious");
        EXPECT_EQ(host.Download("missing"), 1103);
        EXPECT_EQ(host.folder.Content("missing") + host.transfers, "precious");
    }
}

TEST_P(SftpFilesTest, ResumesBeyondFourGibibytes) {
    SftpHost& host = *host_;
    constexpr std::int64_t kStart = 5'000'000'000;
    const std::string tail = Noise(70000);
    const auto tailOf = [&](const std::string& path) {
        std::ifstream file(path);
        file.seekg(kStart);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    PutRemote("big", "");
    // An append would put the tail ten bytes too late. kStart itself lies above 4294967296, where
    // a 32-bit offset would wrap.
    fs::resize_file(Remote("big"), kStart + 10);  // so that an append would show
    const std::string local = host.folder.Put("big", "");
    fs::resize_file(local, kStart);
    std::ofstream(local, std::ios::app) << tail;
    host.SetInt64(SFTP_PROP(START_BYTE), kStart);
    ASSERT_OK(host, Move(SFTP_DO(UPLOAD), "big"));
    EXPECT_TRUE(tailOf(Remote("big")) == tail);
    fs::resize_file(local, kStart);
    host.SetInt64(SFTP_PROP(START_BYTE), kStart);
    ASSERT_OK(host, Download("big"));
    EXPECT_TRUE(tailOf(local) == tail);
    EXPECT_TRUE(host.transfers.ends_with(" 5000070000/100 >"));
}

TEST_P(SftpFilesTest, TextModeConvertsAcrossBlocks) {
    SftpHost& host = *host_;
    for (const char* setting : {"TransferMode=1", "MaxFileData=1", "ServerEOL=\n"}) {
        host.Config(setting);
    }
    // With its line end, 4095 characters place the CR last in the first 4096 bytes and the LF
    // first in the next, so a block limit at 4096 splits the pair.
    const std::string line(4095, 'x');
    if (GetParam() == std::pair{Peer::Asyncssh, 6}) {  // it refuses the text flag
        EXPECT_EQ(host.Upload("text", line), 1103);
        return;
    }
    // The CR at the very end belongs to no line end and must come through both ways unchanged.
    ASSERT_OK(host, Upload("text", line + "\r\n" + line + "\r\n\r"));
    EXPECT_TRUE(server_.Folder().Content("text") == line + "\n" + line + "\n\r");
    ASSERT_OK(host, Download("text"));
    EXPECT_TRUE(host.folder.Content("text") == line + "\r\n" + line + "\r\n\r");
}

TEST_P(SftpFilesTest, FoldersNamesAndListings) {
    SftpHost& host = *host_;
    // A backslash in a name given by the host separates folders, so this makes both a and a/b.
    ASSERT_OK(host, Call(SFTP_DO(MAKE_DIRECTORY), "a\\b"));
    ASSERT_OK(host, Call(SFTP_DO(MAKE_DIRECTORY), Remote("a/b/c.d")));
    ASSERT_OK(host, Set(SFTP_PROP(REMOTE_PATH), "a\\b/c.d/.."));
    EXPECT_EQ(host.Text(SFTP_PROP(REMOTE_PATH)), Remote("a/b/"));
    ASSERT_OK(host, Call(SFTP_DO(CREATE_FILE), "old"));
    EXPECT_EQ(host.Call(SFTP_DO(MAKE_DIRECTORY), "old"), 1103);         // a file is in the way
    EXPECT_EQ(host.Call(SFTP_DO(RENAME_FILE), Remote("moved")), 1107);  // not the folder itself
    host.Set(SFTP_PROP(REMOTE_FILE), "old");
    EXPECT_TRUE(host.Number(SFTP_PROP(FILE_EXISTS)));
    ASSERT_OK(host, Call(SFTP_DO(RENAME_FILE), "other"));
    EXPECT_FALSE(host.Number(SFTP_PROP(FILE_EXISTS)));
    PutRemote("a/b/x.TXT", "12345");
    const utimbuf times{0, 1709647629};
    utime(Remote("a/b/x.TXT").c_str(), &times);
    fs::create_symlink("x.TXT", Remote("a/b/link.d"));
    EXPECT_EQ(host.Config("ReadLink=" + Remote("a/b/link.d")), "x.TXT");
    EXPECT_EQ(host.TryConfig("ReadLink=/no/such"), 1106);

    host.Config("FileMaskDelimiter=;");
    host.Config("UseServerFileTime=True");
    // Two masks, split at the delimiter set above. "*.txt" has to find x.TXT, so letter case does
    // not count.
    host.Set(SFTP_PROP(REMOTE_FILE), "*.txt;*.d");
    ASSERT_OK(host, Call(SFTP_DO(LIST_DIRECTORY)));
    std::map<std::string, int> kinds;
    for (int i = 0; i < host.Number(SFTP_PROP(DIR_LIST_COUNT)); ++i) {
        const std::string name = host.Text(SFTP_PROP(DIR_LIST_FILE_NAME), i);
        // A folder counts 1 and a link 2, so a link that was also reported as a folder would show
        // up as 3.
        kinds[name] = host.Number(SFTP_PROP(DIR_LIST_IS_DIR), i) +
                      2 * host.Number(SFTP_PROP(DIR_LIST_IS_SYMLINK), i);
        if (name == "x.TXT") {
            EXPECT_EQ(host.Int64(SFTP_PROP(DIR_LIST_FILE_SIZE), i), 5);
            EXPECT_EQ(host.Text(SFTP_PROP(DIR_LIST_FILE_TIME), i), "03/05/2024 14:07:09");
        }
    }
    EXPECT_EQ(kinds, (std::map<std::string, int>{{"c.d", 1}, {"link.d", 2}, {"x.TXT", 0}}));
    // The three entries have the indexes 0 to 2, so 3 is the first that gives an error.
    EXPECT_EQ(host.Text(SFTP_PROP(DIR_LIST_FILE_NAME), 3), "");
    EXPECT_EQ(host.LastErrorCode(), 432);
    EXPECT_EQ(host.Call(SFTP_DO(UPDATE_FILE_ATTRIBUTES)), 1100);  // no entry is left in the record

    ASSERT_OK(host, Call(SFTP_DO(DELETE_FILE), "other"));
    ASSERT_OK(host, Call(SFTP_DO(REMOVE_DIRECTORY), "c.d"));
    EXPECT_FALSE(fs::exists(Remote("a/b/other")) || fs::exists(Remote("a/b/c.d")));
    EXPECT_EQ(host.Call(SFTP_DO(DELETE_FILE), "other"), 1103);
    EXPECT_TRUE(host.LastError().starts_with("File delete failed [2]: "));
}

TEST_P(SftpFilesTest, AttributesTimesAndSpace) {
    SftpHost& host = *host_;
    PutRemote("file", "123");
    host.Set(SFTP_PROP(REMOTE_FILE), "file");
    EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 3);
    // The file grows from 3 to 20 bytes behind the host's back. An update that sent the size read
    // before along with the new attributes would cut it to 3 again.
    PutRemote("file", "123 and it has grown");
    EXPECT_EQ(host.Set(SFTP_PROP(FILE_ATTR_PERMISSIONS_OCTAL), "8"), 202);
    ASSERT_OK(host, Set(SFTP_PROP(FILE_ATTR_PERMISSIONS_OCTAL), "640"));
    ASSERT_OK(host, SetInt64(SFTP_PROP(FILE_ATTR_MODIFIED_TIME), 1500000000000));
    ASSERT_OK(host, Call(SFTP_DO(UPDATE_FILE_ATTRIBUTES)));
    EXPECT_EQ(host.Int64(SFTP_PROP(FILE_ATTR_SIZE)), 20);
    EXPECT_EQ(fs::status(Remote("file")).permissions(), fs::perms(0640));
    EXPECT_EQ(ChangeTime(Remote("file")), 1500000000);
    // Version 3 knows owners by number alone and has 32 bits for a time in seconds, so neither
    // value can be sent.
    if (GetParam().second == 3) {
        ASSERT_OK(host, Set(SFTP_PROP(FILE_ATTR_OWNER), "alice"));
        EXPECT_EQ(host.Call(SFTP_DO(UPDATE_FILE_ATTRIBUTES)), 1100);
        ASSERT_OK(host, SetInt64(SFTP_PROP(FILE_ATTR_MODIFIED_TIME), 5000000000000));  // 33 bits
        EXPECT_EQ(host.Call(SFTP_DO(UPDATE_FILE_ATTRIBUTES)), 1100);
    }
    host.Set(SFTP_PROP(REMOTE_FILE), ".");
    EXPECT_EQ(host.Number(SFTP_PROP(FILE_ATTR_FILE_TYPE)), 2);

    host.Config("PreserveFileTime=True");
    ASSERT_OK(host, Download("file"));
    EXPECT_EQ(ChangeTime(host.folder.At("file")), 1500000000);
    // The upload has to create the file anew, so a matching time can come from the local file
    // alone.
    fs::remove(Remote("file"));
    const int code = host.Move(SFTP_DO(UPLOAD), "file");
    if (GetParam().first == Peer::Gesftp) {  // it refuses a time of creation
        EXPECT_EQ(code, 1103);
        EXPECT_FALSE(host.transfers.ends_with('>'));
    } else {
        EXPECT_EQ(code, 0) << host.LastError();
        EXPECT_EQ(ChangeTime(Remote("file")), 1500000000);
    }

    struct statvfs space {};
    // Server and test share one machine, so the same folder can be asked directly. The total is
    // compared because free space may change in between.
    ASSERT_EQ(statvfs(Remote("").c_str(), &space), 0);
    host.Config("GetSpaceInfo");
    EXPECT_EQ(host.Config("TotalSpace"), std::to_string(space.f_blocks * space.f_frsize));
}

TEST_P(SftpFilesTest, TheQueueGoesOnAfterAFailedFile) {
    SftpHost& host = *host_;
    for (const std::string limit : {"0", "3"}) {
        host.Config("SimultaneousTransferLimit=" + limit);
        host.Config(limit == "0" ? "AsyncTransfer=False" : "AsyncTransfer=True");
        for (const int method : {SFTP_DO(UPLOAD), SFTP_DO(DOWNLOAD)}) {
            // A new folder for each direction, so that a download cannot be mistaken for the file
            // left by the upload.
            const TempFolder folder;
            host.errors.clear();
            for (const std::size_t size : {90000U, 0U, 7U, 200000U, 1U}) {
                const std::string name = "q" + limit + std::to_string(size);
                // The file of 7 bytes is left out on purpose. Its upload fails for want of a local
                // file, and its later download because it never reached the server, so the uploads
                // must run first.
                if (method == SFTP_DO(UPLOAD) && size != 7) {
                    folder.Put(name, Noise(size));
                }
                host.CallWith(SFTP_DO(QUEUE_FILE), folder.At(name).c_str(), name.c_str());
            }
            ASSERT_OK(host, Move(method, "unused"));
            // Four of five files are reported as finished, and the call as a whole still succeeds;
            // the failed one shows in an error event.
            EXPECT_EQ(std::ranges::count(host.transfers, '>'), 4);
            EXPECT_TRUE(host.errors.ends_with(" q" + limit + "7\n")) << host.errors;
            EXPECT_TRUE(folder.Content("q" + limit + "200000") == Noise(200000));
        }
    }
}

TEST_P(SftpFilesTest, FilesOfTheQueueForOneRemoteFileDoNotMix) {
    SftpHost& host = *host_;
    PutRemote("all", "");
    std::string expected;
    for (const std::string name : {"a", "b", "c"}) {
        const std::string content(700000, name[0]);  // more than goes out at once
        expected += content;
        host.CallWith(SFTP_DO(QUEUE_FILE), host.folder.Put(name, content).c_str(), "all");
    }
    // Each file must be appended whole before the next one starts. Two at a time would find the
    // same end and write over each other.
    ASSERT_OK(host, Move(SFTP_DO(APPEND), "unused"));
    EXPECT_TRUE(server_.Folder().Content("all") == expected);
}

}  // namespace
