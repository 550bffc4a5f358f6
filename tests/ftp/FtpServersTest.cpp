// Transfers and listings with real servers.
#include <algorithm>
#include <set>

#include "ftp/FtpHost.h"
#include "peers/Kdc.h"

namespace {

namespace fs = std::filesystem;

// Sends one name three times with different lengths and fetches it back after each upload. The
// empty content comes last on purpose: "f" and "down" then still hold 9,000,000 bytes, so a
// transfer that fails to truncate its target shows up. The ASSERTs leave just this helper, and the
// calling test goes on after a failure.
void ExpectBothWays(FtpHost& ftp, const peers::Server& server) {
    for (const std::size_t length : {std::size_t{100}, kBeyondBuffers, std::size_t{0}}) {
        const std::string content = Payload(length);
        ASSERT_EQ(ftp.Upload("f", content), "0") << ftp.trail;
        // Compared inside EXPECT_TRUE, because EXPECT_EQ would print both strings, which are
        // megabytes long for the second length.
        EXPECT_TRUE(server.Folder().Content("root/f") == content) << length;
        ASSERT_EQ(ftp.Download("f"), "0") << ftp.trail;
        EXPECT_TRUE(ftp.folder.Content("down") == content) << length;
    }
    // Closing the session here gives a caller a known number of connections: one for commands and
    // two for each of the three lengths.
    EXPECT_EQ(ftp.Result(ftp.Call(FTP_ID(DO_LOGOFF))), "0");
    EXPECT_EQ(ftp.errors, "");
}

TEST(FtpServersTest, FilesGoBothWaysOnEveryKindOfDataConnection) {
    for (const peers::ServerSetup& setup : {Vsftpd(), Proftpd(), PureFtpd(), Pyftpdlib()}) {
        peers::Server server;
        ASSERT_TRUE(server.Start(setup));
        // The number packs two choices: its low bit is the passive flag, and 2 or more asks for
        // the extended commands. So 0 is active with PORT, 1 passive with PASV, 2 active with EPRT
        // and 3 passive with EPSV.
        for (const int form : {0, 1, 2, 3}) {
            SCOPED_TRACE(setup.arguments[0] + " " + std::to_string(form));
            const std::string extended = form < 2 ? "False" : "True";
            FtpHost ftp(server.Port(), {"UseEPSV=" + extended, "UseEPRT=" + extended});
            ftp.SetNumber(FTP_ID(PASSIVE), form % 2);
            ExpectBothWays(ftp, server);
        }
    }
}

// This server starts a second login at home again, and knows whole seconds only. Under explicit TLS
// there is no second login.
TEST(FtpServersTest, ASecondLogonStaysInTheFolder) {
    peers::Server server;
    ASSERT_TRUE(server.Start(Pyftpdlib()));
    // The inner "in" is a trap. A client that applied the relative path "in" once more after a
    // second login would find a folder there and succeed quietly, with the file in root/in/in
    // instead of root/in.
    fs::create_directories(server.Folder().At("root/in/in"));
    server.HandOverFolder();
    for (const int startMode : {3, 2}) {
        FtpHost ftp(server.Port(), {"PreserveFileTime=True"});
        ftp.SetNumber(FTP_ID(SSL_START_MODE), startMode);
        // Explicit TLS brings up the server's certificate, and the fifth parameter is the
        // handler's answer: 1 accepts it. With start mode 3 this branch has nothing to do.
        ftp.onEvent = [&](int event, void** parameters) {
            if (event == FTP_ID(ON_SSL_SERVER_AUTHENTICATION)) {
                parameters[4] = QUORVELEDI_INT(1);
            }
        };
        ftp.Set(FTP_ID(REMOTE_PATH), "in");
        // The single bar runs both logons, where || would stop after a first failure. The second
        // logon meets a session that is already open.
        ASSERT_EQ(ftp.Call(FTP_ID(DO_LOGON)) | ftp.Call(FTP_ID(DO_LOGON)), 0) << ftp.trail;
        ftp.folder.Put("up", "x");
        // One hour from the clock's epoch is a whole number of seconds, so the exact comparison
        // below loses nothing on a server that drops fractions.
        fs::last_write_time(ftp.folder.At("up"), fs::file_time_type() + std::chrono::hours(1));
        ftp.Set(FTP_ID(LOCAL_FILE), ftp.folder.At("up"));
        EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "0") << ftp.trail;
        // Reading the time from root/in/f checks the folder as well: if the upload had gone
        // elsewhere, there would be no such file and this call would throw.
        EXPECT_EQ(fs::last_write_time(server.Folder().At("root/in/f")),
                  fs::last_write_time(ftp.folder.At("up")));
        // The next start mode must create its own file, and not pass on the one that this round
        // left behind.
        fs::remove(server.Folder().At("root/in/f"));
    }
}

// By whatever each of them answers: MLST, SIZE, or only a listing.
TEST(FtpServersTest, TellsWhetherAFileExists) {
    for (const peers::ServerSetup& setup : {Vsftpd(), Proftpd(), PureFtpd(), Pyftpdlib()}) {
        SCOPED_TRACE(setup.arguments[0]);
        peers::Server server;
        ASSERT_TRUE(server.Start(setup));
        FtpHost ftp(server.Port());
        ASSERT_EQ(ftp.Call(FTP_ID(DO_MAKE_DIRECTORY), "folder"), 0);
        ASSERT_EQ(ftp.Upload("folder/order.edi", "x"), "0");
        ASSERT_EQ(ftp.Do(FTP_ID(DO_LIST_DIRECTORY), ""), "0");
        // Kept for the comparison after the loop. The existence checks may need a listing of their
        // own, and that one must not replace what the host has asked for.
        const std::string first = ftp.Text(FTP_ID(DIR_LIST_FILE_NAME), 0);
        // A path into a folder counts, and so does a folder itself. The bare "order.edi" does not,
        // since that file lies in "folder" and not in the current one.
        for (const auto& [name, exists] :
             {std::pair{"folder/order.edi", 1}, {"folder", 1}, {"order.edi", 0}}) {
            ftp.Set(FTP_ID(REMOTE_FILE), name);
            EXPECT_EQ(ftp.Number(FTP_ID(FILE_EXISTS)), exists) << name << "\n" << ftp.trail;
            // That a file is missing is an answer and not a failure, so the error code stays 0 for
            // "order.edi" too.
            EXPECT_EQ(ftp.LastErrorCode(), 0) << name << ftp.LastError();
        }
        EXPECT_EQ(ftp.Text(FTP_ID(DIR_LIST_FILE_NAME), 0), first);  // the listing stays
    }
}

TEST(FtpServersTest, WorksOverIpv6AndThroughAProxy) {
    peers::Server six, four, proxy;
    ASSERT_TRUE(six.Start(Vsftpd("listen=NO\nlisten_ipv6=YES\n")));
    for (const int passive : {0, 1}) {
        // Port 1 is a placeholder. The URL set next carries the real port, and a client that
        // ignored it would fail to connect.
        FtpHost ftp(1);
        ASSERT_EQ(
            ftp.Set(FTP_ID(REMOTE_HOST), "ftp://anonymous@[::1]:" + std::to_string(six.Port())), 0);
        // No setting asks for the extended commands here. PORT and PASV have room for an IPv4
        // address alone, so the client has to turn to EPRT and EPSV by itself.
        ftp.SetNumber(FTP_ID(PASSIVE), passive);
        ExpectBothWays(ftp, six);
    }
    ASSERT_TRUE(four.Start(Vsftpd()));
    ASSERT_TRUE(proxy.Start(
        {.arguments = {"microsocks", "-i", "127.0.0.1", "-p", "@PORT@", "-u", "u", "-P", "pw"}}));
    FtpHost ftp(four.Port(), {"FirewallType=3", "FirewallHost=127.0.0.1", "FirewallUser=u",
                              "FirewallPassword=pw", "FirewallPort=" + std::to_string(proxy.Port()),
                              "BlockConnectOnPASV=True"});
    ExpectBothWays(ftp, four);
    // One control connection, and six for data.
    const std::string log = proxy.Log();
    // The proxy's log is counted by its opening brackets, one for a connection. ExpectBothWays
    // makes three uploads and three downloads, which with the control connection gives 7. A data
    // connection that went around the proxy would lower the count.
    EXPECT_EQ(std::ranges::count(log, '['), 7) << log;

    // The data go the way of the commands, also where the user's exceptions name their address.
    const peers::ScopedVariable found("all_proxy",
                                      "socks5://127.0.0.1:" + std::to_string(proxy.Port())),
        exceptions("no_proxy", "127.0.0.1");
    FtpHost detecting(four.Port(), {"FirewallAutoDetect=True", "FirewallUser=u",
                                    "FirewallPassword=pw", "AutoSelectDataIP=False"});
    detecting.Set(FTP_ID(REMOTE_HOST), "localhost");
    ExpectBothWays(detecting, four);
    // The log goes on from the first client: 7 connections from there and 7 from this one. Had the
    // data connections obeyed the exception, it would be 8.
    EXPECT_EQ(std::ranges::count(proxy.Log(), '['), 14) << proxy.Log();
}

TEST(FtpServersTest, AnnouncesTheChosenAddressAndPorts) {
    peers::Server server;
    ASSERT_TRUE(server.Start(Vsftpd()));
    // The first port of the range is taken: by the server.
    const int taken = server.Port();
    // The range begins with the port on which the server listens, so binding to it fails and the
    // client has to move on to a later one.
    FtpHost ftp(taken, {"UseEPRT=True", "PortRange=" + std::to_string(taken) + "-65535"});
    ftp.SetNumber(FTP_ID(PASSIVE), 0);
    ASSERT_EQ(ftp.Upload("f", "x"), "0");
    EXPECT_GT(std::stoi(ftp.trail.substr(ftp.trail.find("EPRT |1|127.0.0.1|") + 18)), taken);
    // Both settings go to the same client and add up. In the second round ActiveModeIP is still
    // set, yet the other text is sent unchanged, without an address or port of the client's own.
    for (const auto& [setting, line] : {std::pair{"ActiveModeIP=127.0.0.9", "EPRT |1|127.0.0.9|"},
                                        {"ActiveModePORTAddress=as is", "EPRT as is\n"}}) {
        ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), setting), 0);
        // The server turns down both announcements, so no transfer can succeed. What counts is the
        // command that the trail shows.
        EXPECT_TRUE(ftp.Fetch("f").starts_with("141 "));
        EXPECT_NE(ftp.trail.find(line), std::string::npos) << ftp.trail;
    }
}

// Gives each test a fresh Proftpd and one client for it. A failed ASSERT in SetUp keeps the test
// body from running, so the bodies may dereference ftp_ without looking.
class ProftpdTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(server_.Start(Proftpd()));
        ftp_.emplace(server_.Port(), std::vector<std::string>{"VirtualHostName=127.0.0.1"});
    }
    std::string Stored(const std::string& name) { return server_.Folder().Content("root/" + name); }

    // Declared before the client, and so destroyed after it: the server is still there when the
    // client goes.
    peers::Server server_;
    // Optional because the port is known only once the server has started.
    std::optional<FtpHost> ftp_;
};

TEST_F(ProftpdTest, ResumesAppendsAndKeepsTimes) {
    FtpHost& ftp = *ftp_;
    ASSERT_EQ(ftp.Upload("f", "0123"), "0");
    ASSERT_EQ(ftp.Upload("f", "45", FTP_ID(DO_APPEND)), "0");
    // The offset applies on both sides. The client skips the first six local bytes, the dots, and
    // the server writes from byte 6 on, behind "012345". A dot in the stored file would mean that
    // the local part was not skipped.
    ftp.Set(FTP_ID(START_BYTE), "6");
    ASSERT_EQ(ftp.Upload("f", "......6789"), "0");
    EXPECT_EQ(Stored("f"), "0123456789");
    EXPECT_EQ(ftp.Text(FTP_ID(START_BYTE)), "");  // it was for that file
    ftp.Set(FTP_ID(START_BYTE), "6");
    // Resuming needs a local file to continue, and none has been downloaded yet. Creating one
    // would leave a hole of six bytes at its start.
    EXPECT_EQ(ftp.Download("f"), "145 Local file does not exist and StartByte > 0");
    ftp.Set(FTP_ID(START_BYTE), "");
    ftp.folder.Put("down", "old ");
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "AppendToLocalFile=True"), 0);
    ASSERT_EQ(ftp.Download("f"), "0");
    EXPECT_EQ(ftp.folder.Content("down"), "old 0123456789");
    // Switched off again because the later downloads have to replace "down", or, with an offset,
    // write at that offset.
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "AppendToLocalFile=False"), 0);

    // No name is given, since the server picks one. Its reply is the one place to learn it: "150
    // FILE: " has 10 characters, and the name follows.
    ASSERT_EQ(ftp.Upload("", "unique", FTP_ID(DO_STORE_UNIQUE)), "0");
    const std::string reply = ftp.Text(FTP_ID(LAST_REPLY));
    ASSERT_TRUE(reply.starts_with("150 FILE: ")) << reply;
    EXPECT_EQ(Stored(reply.substr(10)), "unique");

    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "PreserveFileTime=True") |
                  ftp.Call(FTP_ID(DO_CONFIG), "FileTimeFormat=yyyy/MM"),
              0);
    // The middle of a month keeps the expected "2020/02" true in whatever time zone the client
    // formats it.
    ASSERT_EQ(peers::Run({{"touch", "-d", "2020-02-15T10:00:00Z", ftp.folder.At("up")}}).exitCode,
              0);
    // Do sends the file as it stands, with the time just set. It still holds the six bytes of
    // "unique" from the upload before, hence the size of 6 below.
    ASSERT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "0");
    ASSERT_EQ(ftp.Download("f"), "0");
    EXPECT_TRUE(fs::last_write_time(ftp.folder.At("down")) ==
                fs::last_write_time(ftp.folder.At("up")));
    EXPECT_EQ(ftp.Text(FTP_ID(FILE_TIME)), "2020/02");
    EXPECT_EQ(ftp.Int64(FTP_ID(FILE_SIZE)), 6);

    // Above 4,294,967,296, so an offset or a size that passes through 32 bits anywhere would wrap
    // and miss. Both files are stretched with resize_file, so the test need not write or send the
    // five billion bytes.
    constexpr std::int64_t kFar = 5'000'000'000;
    fs::resize_file(server_.Folder().At("root/f"), kFar);
    ftp.Set(FTP_ID(START_BYTE), std::to_string(kFar));
    fs::resize_file(ftp.folder.At("up"), kFar);
    std::ofstream(ftp.folder.At("up"), std::ios::app) << "end";
    ftp.Set(FTP_ID(LOCAL_FILE), ftp.folder.At("up"));
    ASSERT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "0");
    // Set once more, because the finished upload has cleared it.
    ftp.Set(FTP_ID(START_BYTE), std::to_string(kFar));
    ASSERT_EQ(ftp.Download("f"), "0");
    std::string end;
    std::ifstream(ftp.folder.At("down")).seekg(kFar) >> end;
    EXPECT_EQ(end, "end");
    // Progress counts from the start of the file and not from the offset: three bytes were moved,
    // but kFar + 3 is reported.
    EXPECT_EQ(ftp.progress.back(), std::pair(kFar + 3, 100));
}

TEST_F(ProftpdTest, CompressesAndConvertsWhenAsked) {
    FtpHost& ftp = *ftp_;
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseModeZ=True"), 0);
    ASSERT_EQ(ftp.Upload("f", Payload(3000)), "0");
    EXPECT_EQ(Stored("f"), Payload(3000));
    EXPECT_EQ(ftp.Fetch("f"), Payload(3000));
    // The bytes of the file are counted, not the compressed ones on the wire.
    EXPECT_EQ(ftp.progress.back(), std::pair(std::int64_t{3000}, 100));
    EXPECT_EQ(ftp.Number(FTP_ID(FILE_EXISTS)), 1);

    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseModeZ=False"), 0);
    ASSERT_EQ(ftp.Upload("f", "a\nb\n"), "0");
    // Switched after the upload, so the server holds bare line feeds. The carriage returns below
    // come from the download in text mode.
    ASSERT_EQ(ftp.SetNumber(FTP_ID(TRANSFER_MODE), 1), 0);
    EXPECT_EQ(ftp.Fetch("f"), "a\r\nb\r\n");
    EXPECT_EQ(ftp.progress.back().second, 0);  // SIZE was refused
}

// It starts each session in text mode.
TEST_F(ProftpdTest, KeepsEveryByteUnlessTheHostAsksForText) {
    FtpHost& ftp = *ftp_;
    ftp.SetNumber(FTP_ID(TRANSFER_MODE), 0);
    // The mix of line ends shows a conversion in either direction: in text mode "\n" and "\r\n"
    // would not both survive.
    ASSERT_EQ(ftp.Upload("f", "a\nb\r\n"), "0");
    EXPECT_EQ(Stored("f"), "a\nb\r\n");
    // The size is asked for in a new session, which the server again starts in text mode, where it
    // refuses SIZE. The client has to choose binary before it asks.
    EXPECT_EQ(ftp.Call(FTP_ID(DO_LOGOFF)), 0);
    EXPECT_EQ(ftp.Int64(FTP_ID(FILE_SIZE)), 5);
    EXPECT_EQ(ftp.Fetch("f"), "a\nb\r\n");
    // The host's own command, here in small letters, is a request for text, and the download after
    // it must not undo that.
    EXPECT_EQ(ftp.Command("type a"), "200 Type set to a");
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "CalculatePercentDone=0"), 0);
    EXPECT_EQ(ftp.Fetch("f"), "a\r\nb\r\n");
}

TEST_F(ProftpdTest, UploadsStreamsThatCannotSeekAndFilesThatGrow) {
    FtpHost& ftp = *ftp_;
    PipeStream source;
    source.content = Payload(kBeyondBuffers);
    ftp.CallWith(FTP_ID(DO_SET_UPLOAD_STREAM), source.Slot());
    ASSERT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "0");
    EXPECT_TRUE(Stored("f") == source.content);
    // One event for each started block of 16000 bytes: 9,000,000 / 16000 is 562.5, so 563 are due.
    EXPECT_EQ(ftp.progress.size(), (kBeyondBuffers + 15999) / 16000);
    EXPECT_EQ(source.closes, 1);
    // The stream is rewound by hand and claims one byte more than it holds. A source that ends
    // early must fail the upload, or a truncated file would pass for complete.
    source.position = 0;
    source.length = kBeyondBuffers + 1;
    EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "144 Error reading from local file.");

    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "RealTimeUpload=True"), 0);
    // The handler recognizes the first block by the size of this list, so the events of the
    // earlier uploads have to go.
    ftp.progress.clear();
    ftp.onEvent = [&](int event, void**) {
        if (event == FTP_ID(ON_TRANSFER) && ftp.progress.size() == 1) {
            // The temporary stream closes at the end of the statement, so the text is in the file
            // before the upload reads on.
            std::ofstream(ftp.folder.At("up"), std::ios::app) << " grown";
        }
    };
    ASSERT_EQ(ftp.Upload("f", "has"), "0");
    EXPECT_EQ(Stored("f"), "has grown");
    // Three bytes of "has" and six of " grown". The percentage is -1 because a file that may still
    // grow has no known total.
    EXPECT_EQ(ftp.progress.back(), std::pair(std::int64_t{9}, -1));
}

TEST_F(ProftpdTest, ListsAndManagesFolders) {
    FtpHost& ftp = *ftp_;
    // The quotes come back doubled in the server's replies about paths, and the other name has
    // letters outside ASCII, so both test more than plain names would.
    const std::string folder = "a \"quoted\" folder", file = "Müller und Söhne.txt";
    ASSERT_EQ(ftp.Call(FTP_ID(DO_MAKE_DIRECTORY), folder), 0);
    ASSERT_EQ(ftp.Upload("new", "12345"), "0");
    ASSERT_EQ(ftp.Call(FTP_ID(DO_RENAME_FILE), file), 0);
    // Runs one listing and turns it into a sorted set, so the server's order does not matter. A
    // folder becomes "name/" and a file "name size".
    const auto listed = [&](int method, const std::string& name) {
        EXPECT_EQ(ftp.Do(method, name), "0");
        std::set<std::string> entries;
        for (int i = 0; i < ftp.Number(FTP_ID(DIR_LIST_COUNT)); ++i) {
            const bool isFolder = ftp.Number(FTP_ID(DIR_LIST_IS_DIR), i) != 0;
            entries.insert(
                ftp.Text(FTP_ID(DIR_LIST_FILE_NAME), i) +
                (isFolder ? "/" : " " + std::to_string(ftp.Int64(FTP_ID(DIR_LIST_FILE_SIZE), i))));
        }
        return entries;
    };
    const std::set<std::string> all = {folder + "/", file + " 5"};
    // The short listing carries bare names, so the folder cannot be told from a file and both
    // sizes are 0.
    EXPECT_EQ(listed(FTP_ID(DO_LIST_DIRECTORY), ""), (std::set{folder + " 0", file + " 0"}));
    EXPECT_EQ(listed(FTP_ID(DO_LIST_DIRECTORY_LONG), ""), all);
    for (const auto& [mask, exists] : {std::pair{"*.txt", 1}, {"*.edi", 0}}) {
        ftp.Set(FTP_ID(REMOTE_FILE), mask);
        EXPECT_EQ(ftp.Number(FTP_ID(FILE_EXISTS)), exists) << ftp.trail;
    }
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseMLST=True"), 0);
    // MLST describes a single entry and may put a path before its name, so just the end is
    // compared.
    EXPECT_TRUE(listed(FTP_ID(DO_LIST_DIRECTORY), file).begin()->ends_with(file + " 5"));
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseMLSD=True"), 0);
    // MLSD may also name the folder itself and its parent, so the two expected entries need only
    // be among those found. std::ranges::includes relies on the order that both sets have.
    EXPECT_TRUE(std::ranges::includes(listed(FTP_ID(DO_LIST_DIRECTORY), ""), all));
    // Index 4 is past the end, since the listing has four entries at most. Reading there gives an
    // empty text and error 432.
    EXPECT_EQ(ftp.Text(FTP_ID(DIR_LIST_ENTRY), 4), "");
    EXPECT_EQ(ftp.LastErrorCode(), 432);

    ASSERT_EQ(ftp.Set(FTP_ID(REMOTE_PATH), folder), 0);
    EXPECT_EQ(ftp.Text(FTP_ID(REMOTE_PATH)), server_.Folder().At("root/" + folder));
    ASSERT_EQ(ftp.Set(FTP_ID(REMOTE_PATH), ".."), 0);
    EXPECT_EQ(ftp.Text(FTP_ID(REMOTE_PATH)), server_.Folder().At("root"));
    // A folder that was refused must not spoil the next logon.
    EXPECT_EQ(ftp.Set(FTP_ID(REMOTE_PATH), "missing"), 141);
    EXPECT_EQ(ftp.Call(FTP_ID(DO_LOGOFF)) | ftp.Call(FTP_ID(DO_LOGON)), 0);
    // Both names are relative, so removing them also proves that the logon led back to the root
    // and not to "missing".
    EXPECT_EQ(
        ftp.Call(FTP_ID(DO_REMOVE_DIRECTORY), folder) | ftp.Call(FTP_ID(DO_DELETE_FILE), file), 0);
    EXPECT_TRUE(fs::is_empty(server_.Folder().At("root")));
    // The session is still open at this point, and Reset answers with 143.
    EXPECT_EQ(ftp.Call(FTP_ID(DO_RESET)), 143);
}

// The client cannot know that ".." behind a link leads back to no folder of its own way.
TEST(FtpServersTest, TheNextLogonLeadsWhereTheServerSaidBehindALink) {
    for (const peers::ServerSetup& setup : {Vsftpd(), Proftpd(), PureFtpd(), Pyftpdlib()}) {
        SCOPED_TRACE(setup.arguments[0]);
        peers::Server server;
        ASSERT_TRUE(server.Start(setup));
        fs::create_directories(server.Folder().At("root/data/in"));
        // Behind this link, ".." has two meanings: root/data for a server that follows the real
        // path, and root for one that just shortens the text. The test accepts either, as long as
        // it stays the same.
        fs::create_directory_symlink("data/in", server.Folder().At("root/link"));
        server.HandOverFolder();
        FtpHost ftp(server.Port());
        ASSERT_EQ(ftp.Call(FTP_ID(DO_LOGON)), 0);
        ASSERT_EQ(ftp.Set(FTP_ID(REMOTE_PATH), "link") | ftp.Set(FTP_ID(REMOTE_PATH), ".."), 0);
        const std::string folder = ftp.Text(FTP_ID(REMOTE_PATH));
        ASSERT_EQ(ftp.Upload("before", "1"), "0");
        ASSERT_EQ(ftp.Call(FTP_ID(DO_LOGOFF)), 0);
        // Logs on again by itself, and has to reach the folder of the first upload from what the
        // client has remembered.
        ASSERT_EQ(ftp.Upload("after", "2"), "0") << ftp.trail;
        EXPECT_EQ(ftp.Text(FTP_ID(REMOTE_PATH)), folder);
        // Where "before" landed tells which meaning this server has. "after" must lie beside it,
        // and the two contents then join to "12".
        const std::string place =
            fs::exists(server.Folder().At("root/before")) ? "root/" : "root/data/";
        EXPECT_EQ(
            server.Folder().Content(place + "before") + server.Folder().Content(place + "after"),
            "12");
    }
}

// This server refuses to append behind REST, and keeps the offset.
TEST(FtpServersTest, TheOffsetOfARefusedTransferIsNotThatOfTheNext) {
    peers::Server server;
    ASSERT_TRUE(server.Start(Pyftpdlib()));
    FtpHost ftp(server.Port());
    ASSERT_EQ(ftp.Upload("f", "old content"), "0");
    ftp.Set(FTP_ID(START_BYTE), "3");
    // The client announces offset 3, and the server then refuses the append. The offset stays in
    // force there, waiting for the next transfer.
    EXPECT_TRUE(ftp.Upload("f", "0123456789", FTP_ID(DO_APPEND)).starts_with("141 "));
    ftp.Set(FTP_ID(START_BYTE), "");
    ASSERT_EQ(ftp.Upload("f", "new"), "0");
    // With the offset still at 3, the file would begin with the "old" of its former content.
    EXPECT_EQ(server.Folder().Content("root/f"), "new");
    ASSERT_EQ(ftp.Upload("f", "newer"), "0");
    EXPECT_EQ(ftp.trail.find("REST 0"), ftp.trail.rfind("REST 0"));  // once is enough
}

TEST(FtpServersTest, AbortLeavesTheSessionInStep) {
    for (const peers::ServerSetup& setup : {Vsftpd(), Proftpd()}) {
        peers::Server server;
        ASSERT_TRUE(server.Start(setup));
        FtpHost ftp(server.Port());
        ASSERT_EQ(ftp.Upload("f", Payload(kBeyondBuffers)), "0");
        // Installed after the first upload, which has to arrive whole. From here on a transfer is
        // aborted as soon as it reports progress, and the abort itself must return 0.
        ftp.onEvent = [&](int event, void**) {
            EXPECT_EQ(event == FTP_ID(ON_TRANSFER) ? ftp.Call(FTP_ID(DO_ABORT)) : 0, 0)
                << ftp.trail;
        };
        EXPECT_EQ(ftp.Download("f"), "301 Interrupted.");
        // An interrupted download leaves no partial file that could be taken for a complete one.
        EXPECT_FALSE(fs::exists(ftp.folder.At("down")));
        EXPECT_EQ(ftp.Upload("g", Payload(kBeyondBuffers)), "301 Interrupted.");
        // A reply left over from either abort would be read here in place of the 213. The size
        // also shows that "f" was not touched.
        EXPECT_EQ(ftp.Command("SIZE f"), "213 9000000") << ftp.trail;
    }
}

}  // namespace
