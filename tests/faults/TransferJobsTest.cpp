// Whatever fails: 0 means that the whole file has moved, and the same instance then moves it again.
#include "components/mail/MailHosts.h"
#include "components/sftp/SftpHost.h"
#include "faults/FailingCalls.h"
#include "ftp/FtpHost.h"

namespace {

class TransferJobsTest : public testing::TestWithParam<FailingCalls::Kind> {
protected:
    // `move` answers the host's code, and `target` the file that it makes.
    static void Try(const std::string& content, const std::string& target,
                    const std::function<int()>& move, bool removesItsFile = false) {
        for (FailingCalls calls(GetParam()); calls.Next();) {
            std::filesystem::remove(target);
            const int code = calls.Run(move);
            SCOPED_TRACE(calls.Name() + " gave " + std::to_string(code));
            if (code == 0) {
                EXPECT_TRUE(ReadFile(target) == content);
            } else if (removesItsFile) {
                EXPECT_FALSE(std::filesystem::exists(target));
            }
            std::filesystem::remove(target);
            ASSERT_EQ(move(), 0);
            EXPECT_TRUE(ReadFile(target) == content);
        }
    }
    void TryFtp(const std::vector<std::string>& settings, int startMode) {
        peers::Server server;
        // It waits so long for a data connection that never comes.
        ASSERT_TRUE(server.Start(Vsftpd("accept_timeout=1\n")));
        FtpHost ftp(server.Port(), settings);
        ftp.Set(FTP_ID(REMOTE_HOST), "localhost");  // as its certificate says
        ftp.SetNumber(FTP_ID(SSL_START_MODE), startMode);
        ftp.Set(FTP_ID(LOCAL_FILE), ftp.folder.Put("file", content_));
        ftp.Set(FTP_ID(REMOTE_FILE), "file");
        Try(content_, server.Folder().At("root/file"), [&] { return ftp.Call(FTP_ID(DO_UPLOAD)); });
        ftp.Set(FTP_ID(LOCAL_FILE), ftp.folder.At("copy"));
        // A longer shortage also takes the memory for the removal.
        Try(
            content_, ftp.folder.At("copy"), [&] { return ftp.Call(FTP_ID(DO_DOWNLOAD)); },
            GetParam() != FailingCalls::Kind::Shortage);
    }
    const std::string content_ = Noise(9000);
};

TEST_P(TransferJobsTest, Ftp) {
    constexpr int kNoTls = 3;
    TryFtp({}, kNoTls);
}

// A handshake has hundreds of allocations.
TEST_P(TransferJobsTest, FtpUnderTls) {
    for (const char* engine : {"UseInternalSecurityAPI=False", "UseInternalSecurityAPI=True"}) {
        if (GetParam() == FailingCalls::Kind::System) {
            SCOPED_TRACE(engine);
            constexpr int kExplicit = 2;
            TryFtp({engine, "SSLCACerts=" + TlsFile("root.pem")}, kExplicit);
        }
    }
}

TEST_P(TransferJobsTest, Sftp) {
    peers::Server server;
    ASSERT_TRUE(StartOpenSsh(server));
    SftpHost sftp(server);
    sftp.Set(SFTP_PROP(LOCAL_FILE), sftp.folder.Put("file", content_));
    sftp.Set(SFTP_PROP(REMOTE_FILE), "file");
    ASSERT_OK(sftp, Logon());  // its key exchange has thousands of allocations
    Try(content_, server.Folder().At("file"), [&] { return sftp.Call(SFTP_DO(UPLOAD)); });
    sftp.Set(SFTP_PROP(LOCAL_FILE), sftp.folder.At("copy"));
    Try(content_, sftp.folder.At("copy"), [&] { return sftp.Call(SFTP_DO(DOWNLOAD)); });
}

TEST_P(TransferJobsTest, Pop) {
    const Dialogue server = Dialogue::Pop({{"RETR", "+OK\r\n\r\nthe mail\r\n.\r\n"}});
    const TempFolder folder;
    PopHost pop(server.Port());
    pop.Set(POP_(LOCAL_FILE), folder.At("mail"));
    Try("the mail\r\n", folder.At("mail"), [&] {
        const int code = pop.IsConnected() ? 0 : pop.Connect();
        return code != 0 ? code : pop.Call(POP_(DO_RETRIEVE));
    });
}

TEST_P(TransferJobsTest, Imap) {
    const Dialogue server = Dialogue::Imap(
        {{"FETCH", "* 1 FETCH (RFC822.TEXT " + Literal("the text") + ")\r\n$ OK\r\n"}});
    const TempFolder folder;
    ImapHost imap(server.Port());
    imap.Set(IMAP_(LOCAL_FILE), folder.At("mail"));
    ASSERT_EQ(imap.Select(), "0");  // with the address that was found when the name was set
    Try("the text", folder.At("mail"), [&] {
        imap.Call(IMAP_(DO_DISCONNECT));  // so that each logs on
        const int code = imap.Call(IMAP_(DO_SELECT_MAILBOX));
        return code != 0 ? code : imap.Call(IMAP_(DO_FETCH_MESSAGE_TEXT));
    });
}

INSTANTIATE_TEST_SUITE_P(Each, TransferJobsTest, testing::ValuesIn(FailingCalls::Kinds()),
                         FailingCalls::NameOf);

}  // namespace
