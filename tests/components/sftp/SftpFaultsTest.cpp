// A server that is a little off, a full disk, a lost connection: the file is right or the call
// fails, and the next call works.
#include "components/sftp/SftpHost.h"

namespace {

// Each test gets a server of its own, since googletest builds a new fixture object every time. The
// tests choose a fault by the name of the file they transfer, or by AskForFaults for a whole
// session, which they call while the host is not logged on.
class SftpFaultsTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(StartPythonSsh(server_, "handmade_server")); }

    peers::Server server_;
};

TEST_F(SftpFaultsTest, ShortAndReorderedAnswersGiveTheRightFile) {
    SftpHost host(server_);
    host.ExpectRoundTrip(500000, "short");
    host.ExpectRoundTrip(16 * 32768, "reorder");
    host.ExpectRoundTrip(150000, "grown");
    EXPECT_TRUE(host.transfers.ends_with(" 150000/100 >"));
    host.ExpectRoundTrip(150000, "estimated");  // is shorter than the server says, each time
}

TEST_F(SftpFaultsTest, TheWindowOpensAgainBeforeItIsUsedUp) {
    SftpHost host(server_);
    host.AskForFaults("impatient");
    host.ExpectRoundTrip(5 << 20);
}

TEST_F(SftpFaultsTest, AFailedTransferSaysSo) {
    const struct {
        int method;
        const char* name;
        int code;
        const char* text = nullptr;
    } cases[] = {
        {SFTP_DO(UPLOAD), "badwrite", 1103, "Write remote file failed [4]: Full."},
        {SFTP_DO(UPLOAD), "badclose", 1103, "Close file handle failed [4]: Quota."},
        {SFTP_DO(DOWNLOAD), "badread", 1103, "Read remote file failed [3]: Denied."},
        {SFTP_DO(DOWNLOAD), "long", 1105},
        {SFTP_DO(DOWNLOAD), "empty", 1105},
        {SFTP_DO(DOWNLOAD), "ok", 1105,
         "Received invalid response from server (expected response type 105; received 101)."},
        {SFTP_DO(DOWNLOAD), "stray", 1105},
        {SFTP_DO(DOWNLOAD), "huge", 1105},
        {SFTP_DO(DOWNLOAD), "cut", 10,
         "Cannot download file: RemoteFile has ended before its length."},
        {SFTP_DO(DOWNLOAD), "drop", 1001, "Connection closed unexpectedly."},
    };
    // Both ways of transferring must report the same code and text. One host serves the whole
    // table, so anything a failure left behind would spoil the cases after it.
    for (const std::string pipelined : {"True", "False"}) {
        SftpHost host(server_, {"AsyncTransfer=" + pipelined});
        for (const auto& c : cases) {
            SCOPED_TRACE(pipelined + " " + c.name);
            server_.Folder().Put(c.name, Noise(100000));
            host.folder.Put(c.name, Noise(100000));
            EXPECT_EQ(host.Move(c.method, c.name), c.code);
            // Without an expected text the error is compared with itself, which leaves the code to
            // decide.
            EXPECT_EQ(host.LastError(), c.text == nullptr ? host.LastError() : c.text);
            EXPECT_FALSE(host.transfers.ends_with('>'));
            host.ExpectRoundTrip(10);
        }
        // The file put into the local folder before the failed download is gone in the pipelined
        // mode and still exists in the other.
        EXPECT_EQ(std::filesystem::exists(host.folder.At("badread")), pipelined == "False");
    }
}

// With overwriting off, an upload that fails before a byte is stored must remove the file it made,
// or the next try would be refused because of its own remains.
TEST_F(SftpFaultsTest, AFailedUploadLeavesNoEmptyFileInItsWay) {
    SftpHost host(server_);
    host.SetNumber(SFTP_PROP(OVERWRITE), 0);
    EXPECT_EQ(host.Upload("badwrite", "content"), 1103);
    EXPECT_FALSE(std::filesystem::exists(server_.Folder().At("badwrite")));
    // One block and one byte: the first 32768 bytes are stored, the write after them fails, and
    // the file keeps what it has.
    EXPECT_EQ(host.Upload("badwrite", Noise(32769)), 1103);  // one that holds something stays
    EXPECT_EQ(server_.Folder().Content("badwrite").size(), 32768U);
    // A refused overwrite gives 1103 as well, so the text has to show that the second try got as
    // far as writing.
    EXPECT_EQ(host.LastError(), "Write remote file failed [4]: Full.");
}

TEST_F(SftpFaultsTest, WithoutOverwriteAFileStaysThoughTheServerWouldReplaceIt) {
    SftpHost host(server_);
    host.SetNumber(SFTP_PROP(OVERWRITE), 0);
    server_.Folder().Put("careless", "order");
    EXPECT_EQ(host.Upload("careless", "content"), 1103);
    EXPECT_EQ(host.Call(SFTP_DO(CREATE_FILE), "careless"), 1103);
    // This is the error of CREATE_FILE, the later call. It has no status number in brackets,
    // unlike the errors that pass on a server's answer.
    EXPECT_EQ(host.LastError(), "Overwrite is off, and the remote file exists.");
    EXPECT_EQ(server_.Folder().Content("careless"), "order");
}

// The server has one handle for the last two: what is written to one is in the other.
TEST_F(SftpFaultsTest, FilesThatTheServerMixesDoNotEndWell) {
    for (const int method : {SFTP_DO(UPLOAD), SFTP_DO(DOWNLOAD)}) {
        SftpHost host(server_);
        for (const std::string name : {"mixed", "mixed1", "mixed2"}) {
            server_.Folder().Put(name, Noise(100000));
            host.folder.Put(name, name == "mixed1" ? "" : Noise(100000));  // is closed at once
            host.CallWith(SFTP_DO(QUEUE_FILE), host.folder.At(name).c_str(), name.c_str());
        }
        // One failed file leaves the rest of a queue running, but with one handle for two files no
        // content can be relied on, so the whole call must fail.
        EXPECT_EQ(host.Call(method), 1105);
        EXPECT_EQ(host.transfers.find('>'), std::string::npos);
        host.Call(SFTP_DO(RESET_QUEUE));
        host.ExpectRoundTrip(10);
    }
}

// A silent program behind a live sshd.
TEST(SftpSilenceTest, KeepalivesDoNotProlongTheTimeout) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server, {.configuration = "ClientAliveInterval 1\n"
                                                       "ClientAliveCountMax 1000",
                                      .subsystem = "/bin/sleep 1000"}));
    SftpHost host(server);
    // sshd sends a keepalive after each second of silence, so about five arrive in this time. If
    // each one started the clock again, the logon would go on until sleep ends after 1000 seconds.
    host.SetNumber(SFTP_PROP(TIMEOUT), 5);
    EXPECT_EQ(host.Logon(), 301);
    EXPECT_EQ(host.LastError(), "Timeout.");
}

TEST_F(SftpFaultsTest, ALateAnswerIsNotTakenForTheNext) {
    SftpHost host(server_);
    ASSERT_OK(host, Logon());
    host.SetNumber(SFTP_PROP(TIMEOUT), 1);
    EXPECT_EQ(host.Download("late"), 301);
    EXPECT_EQ(host.LastError(), "Timeout.");
    // The answer to the abandoned request may still arrive during the next calls. They get a long
    // timeout, so that a mix-up is what fails them and not the clock.
    host.SetNumber(SFTP_PROP(TIMEOUT), peers::kPatienceSeconds);
    host.ExpectRoundTrip(10);
}

TEST_F(SftpFaultsTest, AnIdleSessionThatTheServerClosedIsOpenedAnew) {
    SftpHost host(server_);
    // First the transfer itself has to find the connection gone and log on again; then an explicit
    // logon has to replace the dead session.
    for (const bool byHand : {false, true}) {
        host.ExpectRoundTrip(10);
        server_.Stop();
        ASSERT_TRUE(StartPythonSsh(server_, "handmade_server"));
        if (byHand) {
            ASSERT_OK(host, CallWith(SFTP_DO(SSH_LOGON), "127.0.0.1", server_.Port()));
        }
        host.ExpectRoundTrip(10);
    }
}

TEST_F(SftpFaultsTest, TheLocalSideMayFail) {
    SftpHost host(server_);
    server_.Folder().Put("file", Noise(100000));
    host.Set(SFTP_PROP(REMOTE_FILE), "file");
    // The table is built before the loop starts, so "short" with its three bytes exists from the
    // first case on, although a middle row creates it.
    const struct {
        int method;
        std::string localFile;
        int startByte, code;
        const char* cause = "";  // at the end of the text
    } cases[] = {
        {SFTP_DO(DOWNLOAD), "/dev/full", 0, 7, " (/dev/full: No space left on device)"},
        {SFTP_DO(DOWNLOAD), host.folder.At("no/folder"), 0, 306, " (No such file or directory)"},
        {SFTP_DO(DOWNLOAD), host.folder.At("none"), 5, 1107},
        {SFTP_DO(DOWNLOAD), host.folder.Put("short", "123"), 100000, 0},
        {SFTP_DO(DOWNLOAD), host.folder.At("short"), 100001, 10},  // there is no such byte
        {SFTP_DO(UPLOAD), host.folder.At("short"), 3, 0},
        {SFTP_DO(UPLOAD), host.folder.At("short"), 4, 10},
        {SFTP_DO(UPLOAD), host.folder.At("none"), 0, 3, "/none: No such file or directory)"},
        {SFTP_DO(UPLOAD), "", 0, 1107},
    };
    for (const auto& c : cases) {
        host.Set(SFTP_PROP(LOCAL_FILE), c.localFile);
        // Start bytes of 100000 for the remote file and 3 for the local one are exactly the ends:
        // nothing is left to move, and that is a success. One byte further gives 10.
        host.SetInt64(SFTP_PROP(START_BYTE), c.startByte);
        EXPECT_EQ(host.Call(c.method), c.code) << c.localFile;
        EXPECT_TRUE(host.LastError().ends_with(c.cause)) << host.LastError();
    }
    // The events of all nine calls add up here. The two '>' belong to the two cases that succeed,
    // and nothing follows the last one, so the three uploads that fail do not even start.
    EXPECT_EQ(host.transfers, "<<><<>");
    EXPECT_EQ(server_.Folder().Content("file").size(), 100000U);
}

TEST_F(SftpFaultsTest, AListingOnlyTellsTheNamesAndFailsWhenItIsCut) {
    SftpHost host(server_);
    ASSERT_OK(host, Move(SFTP_DO(LIST_DIRECTORY), "*"));
    std::string names;
    for (int i = 0; i < host.Number(SFTP_PROP(DIR_LIST_COUNT)); ++i) {
        names += host.Text(SFTP_PROP(DIR_LIST_FILE_NAME), i) + " ";
    }
    // The names try to lead out of the folder, but a listing hands them on as they came and makes
    // no file for them.
    EXPECT_EQ(names, "../outside /etc/passwd a\\b ");
    host.Call(SFTP_DO(SSH_LOGOFF));
    host.AskForFaults("endless-listing");
    ASSERT_OK(host, Move(SFTP_DO(LIST_DIRECTORY), "*"));
    EXPECT_EQ(host.Number(SFTP_PROP(DIR_LIST_COUNT)), 3);
    EXPECT_TRUE(std::filesystem::is_empty(host.folder.Path()));

    host.Call(SFTP_DO(SSH_LOGOFF));
    host.AskForFaults("cut-listing");
    EXPECT_EQ(host.Move(SFTP_DO(LIST_DIRECTORY), "*"), 1105);
    EXPECT_EQ(host.transfers, "<");
}

TEST_F(SftpFaultsTest, HashesSpaceAndRawPackets) {
    SftpHost host(server_);
    // The argument is a packet in hex digits, here without the part that the longer one further
    // down has after the same start.
    EXPECT_EQ(host.TryConfig("SendSFTPPacket=1000000000"), 1001);
    EXPECT_EQ(host.TryConfig("ReadLink=x"), 1001);
    host.ExpectRoundTrip(100000);
    host.Config("CheckFileHash");
    host.folder.Put("file", "other");
    EXPECT_EQ(host.TryConfig("CheckFileHash"), 1109);
    host.Config("GetSpaceInfo");
    EXPECT_EQ(host.Config("FreeSpace") + " " + host.Config("TotalSpace"), "600 9000");
    EXPECT_EQ(host.errors, "1103 Statvfs failed [8]. \n");
    host.Call(SFTP_DO(SSH_LOGOFF));
    host.AskForFaults("statvfs");
    ASSERT_OK(host, Logon());
    host.Config("GetSpaceInfo");  // what only root may use is not free
    EXPECT_EQ(host.Config("FreeSpace") + " " + host.Config("TotalSpace"), "600 9000");
    host.Call(SFTP_DO(SSH_LOGOFF));
    host.AskForFaults("");
    ASSERT_OK(host, Logon());
    const std::string answer = host.Config("SendSFTPPacket=1000000000000000012e");
    EXPECT_EQ(answer.substr(0, 2) + answer.substr(10, 26), "6800000001000000052f686f6d65");
    EXPECT_EQ(host.Config("SendSFTPPacket=0100000003"), "0200000003");  // no id in these two

    SftpHost old(server_);
    old.AskForFaults("sftp2");
    EXPECT_EQ(old.Download("missing"), 1103);
    // A status of version 2 carries no message, so the words after the number have to be the
    // client's own.
    EXPECT_EQ(old.LastError(), "Open remote file failed [2]: no such file.");
    old.Call(SFTP_DO(SSH_LOGOFF));
    old.Config("ProtocolVersion=4");
    old.AskForFaults("long-line-end");
    ASSERT_OK(old, Logon());
    EXPECT_EQ(old.Config("ServerEOL"), "\r\n");
    old.Call(SFTP_DO(SSH_LOGOFF));
    host.Call(SFTP_DO(SSH_LOGOFF));
    // Reset keeps an open connection, so the logoff has to come first for the version to fall back
    // to 0.
    host.Call(SFTP_DO(RESET));
    EXPECT_EQ(host.Config("NegotiatedProtocolVersion"), "0");
    old.AskForFaults("no-channel");
    EXPECT_EQ(old.Download("file"), 1020);
    EXPECT_FALSE(old.IsConnected());
}

TEST_F(SftpFaultsTest, RequestsOfTheServerAreRefusedAndItsSilenceCloses) {
    SftpHost host(server_, {"SSHKeepAliveInterval=1", "SSHKeepAliveCountMax=1"});
    ASSERT_OK(host, Logon());
    // With an interval of one second and a count of one, a single unanswered keepalive ends the
    // connection, provided that events are handled meanwhile.
    ASSERT_TRUE(
        peers::WaitUntil([&] { return host.Call(SFTP_DO(DO_EVENTS)), !host.IsConnected(); }));
    const std::string expected =
        "52\n5c00000007000000020000001e436f6e6e656374696f6e2064656e69656420627920736f6674776172652e"
        "00000000\n50000000156b656570616c697665406f70656e7373682e636f6d01\n";
    // The server writes this file in its own time. Waiting for at least the expected size also
    // ends when it holds too much, and the comparison below then shows it.
    EXPECT_TRUE(peers::WaitUntil(
        [&] { return server_.Folder().Content("heard").size() >= expected.size(); }));
    EXPECT_EQ(server_.Folder().Content("heard"), expected);
}

TEST(SftpReconnectionTest, BringsAWorkingSessionThroughAProxy) {
    peers::Server server, proxy;
    const peers::ServerSetup socks{.arguments = {"microsocks", "-i", "127.0.0.1", "-p", "@PORT@"}};
    ASSERT_TRUE(StartOpenSsh(server));
    ASSERT_TRUE(proxy.Start(socks));
    // Started and stopped at once: the proxy now has a port to give the host, but nobody listens
    // there, so the logon below fails.
    proxy.Stop();
    SftpHost host(
        server, {"AutoReconnect=2", "RetryInterval=0", "SSHCompressionAlgorithms=zlib@openssh.com",
                 "SSHMacAlgorithms=hmac-sha2-512-etm@openssh.com"});
    host.SetNumber(SFTP_PROP(FIREWALL_TYPE), 3);
    host.Set(SFTP_PROP(FIREWALL_HOST), "127.0.0.1");
    host.SetNumber(SFTP_PROP(FIREWALL_PORT), proxy.Port());
    EXPECT_NE(host.CallWith(SFTP_DO(SSH_LOGON), "127.0.0.1", server.Port()), 0);
    // After the failed logon, and again after a lost connection.
    for (const bool wasConnected : {false, true}) {
        EXPECT_EQ(host.IsConnected(), wasConnected);
        proxy.Stop();
        ASSERT_TRUE(
            peers::WaitUntil([&] { return host.Call(SFTP_DO(DO_EVENTS)), !host.errors.empty(); }));
        ASSERT_TRUE(proxy.Start(socks));
        ASSERT_TRUE(
            peers::WaitUntil([&] { return host.Call(SFTP_DO(DO_EVENTS)), host.IsConnected(); }));
        host.ExpectRoundTrip(100000);
        // Otherwise the wait for an error in the next round would end at once on an old one.
        host.errors.clear();
    }
    host.Call(SFTP_DO(SSH_LOGOFF));
    // A logoff by hand is no lost connection, so handling events must not bring the session back.
    host.Call(SFTP_DO(DO_EVENTS));
    EXPECT_FALSE(host.IsConnected());
}

TEST(SftpPacketSizeTest, ZeroLetsNoServerSendEmptyPacketsForEver) {
    peers::Server server;
    ASSERT_TRUE(StartPythonSsh(server, "asyncssh_server"));
    // A client that passed the 0 on as its largest packet would allow the server nothing but empty
    // ones, and the transfer would not end.
    SftpHost host(server, {"MaxPacketSize=0"});
    host.ExpectRoundTrip(1000);
}

}  // namespace
