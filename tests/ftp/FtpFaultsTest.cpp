// Servers that misbehave, local failures, and handlers that interfere.
#include <csignal>

#include <sys/wait.h>
#include <unistd.h>

#include "ftp/FtpHost.h"

namespace {

namespace fs = std::filesystem;

// Drives the FTP component against a scripted server that misbehaves according to the file and
// user names it is sent. Each test starts with a fresh server, connects an FtpHost to its port and
// compares results written as "0" or as a code with its text. Where it matters what went over the
// wire, Commands() gives what the server printed. Several tests also act from inside event
// handlers, that is, while an operation is still running.
class FtpFaultsTest : public testing::Test {
protected:
    // A fatal failure here keeps the test's body from running, so no test goes on without its
    // server.
    void SetUp() override { ASSERT_TRUE(server_.Start(ScriptedFtpServer())); }
    // Grows as long as one server runs, and starts empty again after Stop and Start.
    std::string Commands() { return server_.Program().Output(); }

    peers::Server server_;
};

TEST_F(FtpFaultsTest, NoDownloadPassesForWholeThatIsNot) {
    // `result` is only the beginning of what is expected. "10054 " leaves the system's text open,
    // while its space keeps a longer code from matching. "0" stands for success alone, as no other
    // code begins with that digit.
    static constexpr struct {
        const char *name, *setting, *result;
    } kCases[] = {
        {"early", "UseModeZ=False", "0"},
        {"short", "UseModeZ=False", "10053 The data connection ended after 7999 of 8000 bytes."},
        {"reset", "UseModeZ=False", "10054 "},
        {"failed", "UseModeZ=False", "141 FTP protocol error: 451 Failed"},
        {"more", "UseModeZ=False", "141 FTP protocol error: 350 More"},
        {"refused", "UseModeZ=False", "141 FTP protocol error: 550 No"},
        {"cut-z", "UseModeZ=True", "609 "},
        {"twice-z", "UseModeZ=True", "609 "},
        {"not deflated", "UseModeZ=True", "609 "},
    };
    FtpHost ftp(server_.Port());
    for (const auto& c : kCases) {
        // The case before may have left a file, which would then be taken for the work of this
        // one.
        fs::remove(ftp.folder.At("down"));
        ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), c.setting), 0);
        const std::string result = ftp.Download(c.name);
        EXPECT_TRUE(result.starts_with(c.result)) << c.name << ": " << result;
        // A failed download must leave no part of a file behind, not even an empty one.
        EXPECT_EQ(fs::exists(ftp.folder.At("down")), result == "0") << c.name;
        EXPECT_EQ(ftp.folder.Content("down").size(), result == "0" ? 8000u : 0u);
        // Shows that the session outlived the failure and is in step: a leftover reply would
        // appear here in place of the one to NOOP.
        EXPECT_EQ(ftp.Command("NOOP"), "200 NOOP") << c.name;
    }
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseModeZ=False"), 0);
    // One more than the 8000 bytes of "whole". An offset behind the end must be an error and not
    // an empty success.
    ftp.Set(FTP_ID(START_BYTE), "8001");
    EXPECT_EQ(ftp.Fetch("whole"), "10 The remote file ends before StartByte.");
    ftp.Set(FTP_ID(START_BYTE), "");
    // FtpHost switches Overwrite on, so this file may be replaced, but only by a download that
    // succeeds.
    ftp.folder.Put("down", "old");
    EXPECT_NE(ftp.Download("refused"), "0");
    EXPECT_EQ(ftp.folder.Content("down"), "old");
    ftp.SetNumber(FTP_ID(OVERWRITE), 0);
    EXPECT_EQ(ftp.Download("whole"), "148 LocalFile already exists and Overwrite is False.");

    // The content arrives whole and only the question for its time is refused. That is still
    // reported as a failure, but the file stays, unlike in the cases above.
    FtpHost timeless(server_.Port(), {"PreserveFileTime=True"});
    timeless.Set(FTP_ID(USER), "no-MDTM");
    EXPECT_EQ(timeless.Download("whole"), "141 FTP protocol error: 534 Refused");
    EXPECT_EQ(timeless.folder.Content("down").size(), 8000u);
}

TEST_F(FtpFaultsTest, NoRefusalPassesForAMissingFile) {
    FtpHost ftp(server_.Port());
    // The user name tells the server which commands to refuse. FILE_EXISTS can only say 0 then, so
    // the error text is what sets a refusal apart from a plain no.
    ftp.Set(FTP_ID(USER), "no-MLST,SIZE,NLST");
    ftp.Set(FTP_ID(REMOTE_FILE), "whole");
    EXPECT_EQ(ftp.Number(FTP_ID(FILE_EXISTS)), 0);
    EXPECT_EQ(ftp.LastError(), "FTP protocol error: 534 Refused");
    // Here MLST is merely not offered, and the component must find the file by other means.
    ftp.Set(FTP_ID(USER), "lacks-MLST");
    EXPECT_EQ(ftp.Number(FTP_ID(FILE_EXISTS)), 1);
}

TEST_F(FtpFaultsTest, LocalFailuresAreTheResult) {
    FtpHost ftp(server_.Port());
    // Each write to this device fails for want of space. As "endless" doesn't end by itself, only
    // the write error can end the download.
    ftp.Set(FTP_ID(LOCAL_FILE), "/dev/full");
    EXPECT_EQ(ftp.Do(FTP_ID(DO_DOWNLOAD), "endless"),
              "7 Error writing to local file. (/dev/full: No space left on device)");
    // The folder "no" doesn't exist, so the path can be opened neither for the download nor for
    // the upload below.
    ftp.Set(FTP_ID(LOCAL_FILE), ftp.folder.At("no/folder"));
    EXPECT_EQ(ftp.Do(FTP_ID(DO_DOWNLOAD), "whole"), "4 Error opening local file. (" +
                                                        ftp.folder.At("no/folder") +
                                                        ": No such file or directory)");
    EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "145 Can't open LocalFile for reading. (" +
                                                  ftp.folder.At("no/folder") +
                                                  ": No such file or directory)");
    // A folder does exist, but is no file to send, and the error must say so differently from a
    // missing path.
    ftp.Set(FTP_ID(LOCAL_FILE), ftp.folder.Path());
    EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "145 Can't open LocalFile for reading. (" +
                                                  ftp.folder.Path() + ": Permission denied)");

    PipeStream stream;
    stream.limit = 100000;
    ftp.CallWith(FTP_ID(DO_SET_DOWNLOAD_STREAM), stream.Slot());
    EXPECT_EQ(ftp.Do(FTP_ID(DO_DOWNLOAD), "endless"), "7 Error writing to local file.");
    // The failed download left more than 100000 bytes in the stream, and the upload now reads them
    // from position 0. Read hands out at most 50000 at a time and fails once the position passes
    // the limit, so part of the content is already on its way when the error comes.
    ftp.CallWith(FTP_ID(DO_SET_UPLOAD_STREAM), stream.Slot());
    EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "144 Error reading from local file.");
    // The close of a data connection normally means the end of the file. After a read error it has
    // to be reset instead, or the server would keep the part as a complete upload.
    EXPECT_EQ(ftp.Text(FTP_ID(LAST_REPLY)), "426 Reset");  // and not 226
    // From /dev/full, the missing folder and the stream's Write, in this order. The uploads that
    // failed with 145 and 144 raise no error event.
    EXPECT_EQ(ftp.errors, "7 4 7 ");

    // The failed read left the position behind the limit, so it is set back. The stream cannot
    // seek to byte 1: error 8 is raised, yet the upload succeeds and sends all four bytes from
    // where the stream stands.
    stream.content = "rest";
    stream.position = 0;
    ftp.Set(FTP_ID(START_BYTE), "1");
    EXPECT_EQ(ftp.Do(FTP_ID(DO_UPLOAD), "f"), "0");
    EXPECT_EQ(ftp.Text(FTP_ID(LAST_REPLY)) + " " + ftp.errors, "226 4 bytes 7 4 7 8 ");
}

TEST_F(FtpFaultsTest, WhatAHandlerSetsIsForTheNextOperation) {
    FtpHost ftp(server_.Port());
    const std::string next = ftp.folder.Put("next", "the second");
    ftp.onEvent = [&](int event, void**) {
        // The trail event already comes with the login's commands, so even the user and password
        // of the running operation must have been fixed before it began.
        if (event == FTP_ID(ON_PI_TRAIL) || event == FTP_ID(ON_START_TRANSFER)) {
            ftp.Set(FTP_ID(LOCAL_FILE), next);
            ftp.Set(FTP_ID(REMOTE_FILE), "second");
            ftp.Set(FTP_ID(USER), "other");
            ftp.Set(FTP_ID(PASSWORD), "other");
            ftp.Set(FTP_ID(START_BYTE), "4");
            ftp.SetNumber(FTP_ID(SSL_ENABLED), 0);
            ftp.SetNumber(FTP_ID(FIREWALL_TYPE), 3);  // a proxy that nobody runs
            ftp.Set(FTP_ID(FIREWALL_HOST), "127.0.0.1");
            ftp.SetNumber(FTP_ID(FIREWALL_PORT), 1);
            // The remote host, the remote port and a second operation are refused during an
            // operation. The settings above are accepted and wait for the next one.
            EXPECT_EQ(ftp.Set(FTP_ID(REMOTE_HOST), "127.0.0.9"), 143);
            EXPECT_EQ(ftp.SetNumber(FTP_ID(REMOTE_PORT), 1), 143);
            EXPECT_EQ(ftp.Call(FTP_ID(DO_UPLOAD)), 143);
        }
    };
    ASSERT_EQ(ftp.Upload("first", "first"), "0");
    // All five letters of "first" arrived. The start byte of 4 would have left only one.
    EXPECT_EQ(ftp.Text(FTP_ID(LAST_REPLY)), "226 5 bytes");
    ftp.onEvent = nullptr;
    // Now the handler's firewall settings count, and nothing listens on port 1. That they are used
    // at all shows that they were kept.
    EXPECT_EQ(ftp.Call(FTP_ID(DO_UPLOAD)), 10061);
    ftp.SetNumber(FTP_ID(FIREWALL_TYPE), 0);
    ASSERT_EQ(ftp.Call(FTP_ID(DO_UPLOAD)), 0);
    // The attempt through the firewall leaves no line here, as it never reached the server. REST 4
    // appears in the second upload alone.
    const std::string login = "\nPASS secret\nTYPE I\n", transfer = "PASV\nSTOR first\n";
    EXPECT_EQ(Commands(), "USER anonymous" + login + transfer +
                              "USER other\nPASS other\nTYPE I\nPASV\nREST 4\nSTOR second\n");
}

// Each line is what the host does, and what the server gets then.
TEST_F(FtpFaultsTest, AJobLeavesNothingToTheNext) {
    FtpHost ftp(server_.Port());
    ftp.Set(FTP_ID(REMOTE_FILE), "order.edi");
    // Returns what was added since its last call. `seen` lives in the lambda itself, which
    // therefore has to be mutable.
    auto sent = [&, seen = std::size_t{0}]() mutable {
        const std::string commands = Commands().substr(seen);
        seen += commands.size();
        return commands;
    };
    const std::string login = "PASS secret\nTYPE I\n";
    EXPECT_EQ(ftp.Call(FTP_ID(DO_DELETE_FILE), "old") | ftp.Call(FTP_ID(DO_MAKE_DIRECTORY), "new") |
                  ftp.Int64(FTP_ID(FILE_SIZE)),
              8000);
    EXPECT_EQ(sent(), "USER anonymous\n" + login + "DELE old\nMKD new\nSIZE order.edi\n");

    // What the server calls the folder can be read, and is no order for another account.
    EXPECT_EQ(ftp.Text(FTP_ID(REMOTE_PATH)), "/home/anonymous");
    ftp.Set(FTP_ID(PASSWORD), "");  // wiped, which names no other account
    EXPECT_EQ(ftp.Call(FTP_ID(DO_DELETE_FILE), "old"), 0);
    EXPECT_EQ(sent(), "PWD\nDELE old\n");
    ftp.Set(FTP_ID(USER), "b");
    ftp.Set(FTP_ID(PASSWORD), "secret");
    EXPECT_EQ(ftp.Call(FTP_ID(DO_DELETE_FILE), "old"), 0);
    EXPECT_EQ(sent(), "USER b\n" + login + "DELE old\n");

    // In an open session each assignment sends its CWD at once, and the second path is relative to
    // the first.
    EXPECT_EQ(ftp.Set(FTP_ID(REMOTE_PATH), "in") | ftp.Set(FTP_ID(REMOTE_PATH), "edi"), 0);
    EXPECT_EQ(sent(), "CWD in\nCWD edi\n");
    server_.Stop();
    ASSERT_TRUE(server_.Start(ScriptedFtpServer()));
    EXPECT_EQ(ftp.Call(FTP_ID(DO_DELETE_FILE), "old"), 0);
    // The new session gets both steps as one path, before the command that depends on it.
    // Commands() is read directly, because `seen` still counts the old server's output, and substr
    // throws for a start behind the end.
    EXPECT_EQ(Commands(), "USER b\n" + login + "CWD in/edi\nDELE old\n");
    ftp.Set(FTP_ID(USER), "c");
    // Set after the change of user, "out" replaces "in/edi" and isn't joined to it.
    EXPECT_EQ(ftp.Set(FTP_ID(REMOTE_PATH), "out"), 0);
    EXPECT_EQ(ftp.Call(FTP_ID(DO_DELETE_FILE), "old"), 0);
    EXPECT_TRUE(Commands().ends_with("USER c\n" + login + "CWD out\nDELE old\n")) << Commands();

    // Where no PWD tells whether a second login starts at home again, a new session does.
    ftp.Set(FTP_ID(USER), "no-PWD");
    ASSERT_EQ(ftp.Call(FTP_ID(DO_LOGON)) | ftp.Call(FTP_ID(DO_LOGON)), 0);
    // A folder that the host itself asked for goes along to the next user, unlike one that was
    // only read from the server.
    const std::string logon = "USER no-PWD\n" + login + "CWD out\n";
    EXPECT_TRUE(Commands().ends_with(logon + "PWD\n" + logon)) << Commands();
}

TEST_F(FtpFaultsTest, AnIdleSessionThatTheServerClosedIsOpenedAnew) {
    FtpHost ftp(server_.Port());
    ASSERT_EQ(ftp.Download("whole"), "0");
    // The host isn't told that its connection is gone and finds out when it next uses it. It still
    // has the port from its constructor, so the server must come back on the same one.
    server_.Stop();
    ASSERT_TRUE(server_.Start(ScriptedFtpServer()));
    EXPECT_EQ(ftp.Download("whole"), "0");
}

// The end of an upload is the close of its connection.
TEST_F(FtpFaultsTest, AChildThatHoldsTheConnectionDelaysNoUpload) {
    FtpHost ftp(server_.Port());
    pid_t child = 0;
    ftp.onEvent = [&](int event, void**) {
        // The child inherits the open data connection. While it sleeps, a mere close in the parent
        // would not end the connection, and the server would wait for more. It never gets past
        // pause(), so it doesn't run the rest of the test a second time.
        if (event == FTP_ID(ON_START_TRANSFER) && (child = fork()) == 0) {
            pause();
        }
    };
    // Bounds the wait, so that a transfer that hangs becomes a failure.
    ftp.SetNumber(FTP_ID(TIMEOUT), 5);
    EXPECT_EQ(ftp.Upload("f", "x"), "0");
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST_F(FtpFaultsTest, AnUploadNeedsEveryByteTaken) {
    FtpHost ftp(server_.Port());
    // These 18 million bytes are more than the connection can buffer, so the sender must run into
    // the server's close. Whether it sees 10053 or 10054 depends on timing, and the prefix admits
    // both.
    EXPECT_TRUE(ftp.Upload("closed", Payload(2 * kBeyondBuffers)).starts_with("1005"));
    EXPECT_EQ(ftp.Command("NOOP"), "200 NOOP");
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseModeZ=True"), 0);
    // An empty file still needs a complete deflated stream. The count in the reply must be that of
    // the content and not of the compressed bytes.
    for (const std::size_t length : {0, 1'000'000}) {
        EXPECT_EQ(ftp.Upload("z", Payload(length)), "0");
        EXPECT_EQ(ftp.Text(FTP_ID(LAST_REPLY)), "226 " + std::to_string(length) + " bytes");
    }
}

TEST_F(FtpFaultsTest, ListingsAndRepliesHaveLimits) {
    FtpHost ftp(server_.Port());
    EXPECT_EQ(ftp.Do(FTP_ID(DO_LIST_DIRECTORY), "none"), "0");
    EXPECT_EQ(ftp.Do(FTP_ID(DO_LIST_DIRECTORY), "unused"), "0");
    // A listing accepts this name just above, but a download must not take missing data for an
    // empty file.
    EXPECT_TRUE(ftp.Fetch("unused").starts_with("10054 "));
    // The server doesn't stop, so the component needs a limit of its own.
    EXPECT_EQ(ftp.Do(FTP_ID(DO_LIST_DIRECTORY), "endless"), "141 Unexpected server reply.");
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "UseModeZ=True"), 0);
    ASSERT_EQ(ftp.Do(FTP_ID(DO_LIST_DIRECTORY), "lines-z"), "0");
    EXPECT_EQ(ftp.Number(FTP_ID(DIR_LIST_COUNT)), 3);
    // Entries count from 0, so 2 is the last of the three. It would be missing if the end of the
    // inflated data were dropped.
    EXPECT_EQ(ftp.Text(FTP_ID(DIR_LIST_FILE_NAME), 2), "last");
    EXPECT_EQ(ftp.Fetch("endless-reply"), "141 Unexpected server reply.");
    // The rest of such a reply could not be told from the answer to a later command, so the
    // session is given up.
    EXPECT_EQ(ftp.Number(FTP_ID(CONNECTED)), 0);

    ftp.onEvent = [&](int event, void** parameters) {
        // The timeout is shortened only once RETR appears in the trail, so the login keeps the
        // longer one. Unlike the names and passwords set in handlers above, it takes effect in the
        // running operation.
        if (event == FTP_ID(ON_PI_TRAIL) &&
            std::strcmp(static_cast<char*>(parameters[1]), "RETR silent") == 0) {
            ftp.SetNumber(FTP_ID(TIMEOUT), 1);
        }
    };
    EXPECT_EQ(ftp.Fetch("silent"), "301 Timeout.");
    EXPECT_EQ(ftp.Number(FTP_ID(CONNECTED)), 0);  // its late reply would answer the next command
}

// Each of the three, in each event of each kind of transfer in turn.
TEST_F(FtpFaultsTest, HandlersMayEndAnything) {
    for (const int operation :
         {FTP_ID(DO_DOWNLOAD), FTP_ID(DO_UPLOAD), FTP_ID(DO_LIST_DIRECTORY)}) {
        for (const int action : {int{FTP_ID(DO_ABORT)}, int{FTP_ID(DO_INTERRUPT)}, 0}) {
            // `when` is the index of the event that acts, and `seen` counts the events of a round.
            // Another round follows while the last one saw events beyond the one it acted in: 3
            // events at when = 1 lead to when = 2, and if that round sees 3 as well, it is the
            // last. Starting `seen` at 1 lets the first round in.
            for (int when = 0, seen = 1; seen > when; ++when) {
                SCOPED_TRACE(testing::Message() << operation << ", " << action << " at " << when);
                FtpHost ftp(server_.Port());
                seen = 0;
                int lastEvent = 0;
                ftp.onEvent = [&](int event, void**) {
                    // The count moves on before the action runs, so events raised by the action
                    // itself don't trigger it again.
                    if (seen++ == when) {
                        lastEvent = event;
                        EXPECT_EQ(ftp.Call(FTP_ID(DO_LOGOFF)), 143);
                        // Destroys the component while its own call is still on the stack. That
                        // call must nevertheless return with a proper code.
                        action == 0 ? ftp.Destroy() : void(ftp.Call(action));
                    }
                };
                ftp.Set(FTP_ID(LOCAL_FILE), operation == FTP_ID(DO_UPLOAD)
                                                ? ftp.folder.Put("up", "x")
                                                : ftp.folder.At("down"));
                ftp.Set(FTP_ID(REMOTE_FILE), "whole");
                const int code = ftp.Call(operation);
                ftp.onEvent = nullptr;
                // At the end of a transfer and for a directory entry the data is already complete,
                // so the action comes too late to change the result. 0 means that no event acted.
                const bool wasWhole = lastEvent == 0 || lastEvent == FTP_ID(ON_END_TRANSFER) ||
                                      lastEvent == FTP_ID(ON_DIR_LIST);
                EXPECT_EQ(code, wasWhole ? 0 : 301) << ftp.trail;
                EXPECT_EQ(fs::exists(ftp.folder.At("down")),
                          code == 0 && operation == FTP_ID(DO_DOWNLOAD));
                // After an abort or interrupt the session must still be usable. A destroyed
                // component cannot be asked, so the test of `action` has to come first.
                EXPECT_TRUE(action == 0 || ftp.Command("NOOP") == "200 NOOP") << ftp.trail;
            }
        }
    }
}

TEST_F(FtpFaultsTest, AbortDoesNotWaitForAReplyThatNeverComes) {
    FtpHost ftp(server_.Port());
    // Long enough that an abort which waited for the missing reply would visibly hang the test.
    ftp.SetNumber(FTP_ID(TIMEOUT), 600);
    int aborted = -1;
    ftp.onEvent = [&](int event, void**) {
        if (event == FTP_ID(ON_START_TRANSFER)) {
            aborted = ftp.Call(FTP_ID(DO_ABORT));
        }
    };
    EXPECT_EQ(ftp.Fetch("silent"), "301 Interrupted.");  // ABOR is answered, and RETR is not
    EXPECT_EQ(aborted, 0) << ftp.trail;
    EXPECT_EQ(ftp.Number(FTP_ID(CONNECTED)), 0);
    // The session was given up, so this command has to open a new one by itself.
    EXPECT_EQ(ftp.Command("NOOP"), "200 NOOP");
}

TEST_F(FtpFaultsTest, NoTextAddsACommand) {
    // Sent as it is, the line break would end one command and make "DELE b" the next.
    const std::string bad = "a\r\nDELE b";
    for (const int property : {FTP_ID(ACCOUNT), FTP_ID(PASSWORD), FTP_ID(USER), FTP_ID(REMOTE_FILE),
                               FTP_ID(REMOTE_PATH), FTP_ID(START_BYTE)}) {
        // A new host for each property, so that just one value is bad at a time.
        FtpHost ftp(server_.Port());
        ftp.Set(property, bad);
        EXPECT_EQ(ftp.Result(ftp.Call(FTP_ID(DO_DOWNLOAD))), "141 Line break in a command.");
    }
    for (const char* setting : {"VirtualHostName=", "ActiveModeIP=", "ActiveModePORTAddress="}) {
        EXPECT_EQ(FtpHost(server_.Port(), {setting + bad}).Fetch("f"),
                  "141 Line break in a command.");
    }
    // Port 1 is only a placeholder: the URL below brings the real port, and a file name whose
    // %0D%0A turns into a line break when decoded.
    FtpHost ftp(1);
    ASSERT_EQ(ftp.Set(FTP_ID(REMOTE_HOST),
                      "ftp://127.0.0.1:" + std::to_string(server_.Port()) + "/a%0D%0ADELE%20b"),
              0);
    EXPECT_EQ(ftp.Call(FTP_ID(DO_DOWNLOAD)), 141);
    // Replaces the bad name from the URL, so that the rename can only fail for its new name.
    ftp.Set(FTP_ID(REMOTE_FILE), "f");
    EXPECT_EQ(ftp.Call(FTP_ID(DO_RENAME_FILE), bad), 141);
    EXPECT_EQ(ftp.Set(FTP_ID(COMMAND), bad), 141);
    // Not even a login was sent, so the texts are checked before anything goes out.
    EXPECT_EQ(Commands(), "");
}

TEST_F(FtpFaultsTest, StrangersAndTracesGetNothing) {
    FtpHost ftp(server_.Port(), {"RecordToString=on"});
    ASSERT_EQ(ftp.Call(FTP_ID(DO_CONFIG), "RecordToFile=" + ftp.folder.At("talk.txt")), 0);
    EXPECT_EQ(ftp.Fetch("whole").size(), 8000u);
    EXPECT_EQ(ftp.Command("BAIT"), "200 Untouched");
    // In active mode the component listens and the server connects, so someone else could get
    // there first. The server's script reports what such a stranger received: nothing, while the
    // upload arrives whole.
    ftp.SetNumber(FTP_ID(PASSIVE), 0);
    EXPECT_EQ(ftp.Upload("f", "ours"), "0");
    EXPECT_EQ(ftp.Text(FTP_ID(LAST_REPLY)), "226 4 bytes");
    EXPECT_NE(Commands().find("stranger got b''"), std::string::npos);

    EXPECT_EQ(ftp.Command("PASS secret"), "230 In");
    // "secret" is also the password of the normal login, so this covers both that and the command
    // typed by hand.
    EXPECT_EQ((ftp.trail + ftp.folder.Content("talk.txt")).find("secret"), std::string::npos);
    EXPECT_NE(ftp.folder.Content("talk.txt").find("PASS ******"), std::string::npos);
    EXPECT_EQ(std::distance(fs::directory_iterator(ftp.folder.Path()), {}), 4);  // "up", and three

    // The password alone isn't enough for this user. A login that stops halfway must not leave a
    // session that counts as connected.
    FtpHost halfway(server_.Port());
    halfway.Set(FTP_ID(USER), "account");
    EXPECT_EQ(halfway.Result(halfway.Call(FTP_ID(DO_LOGON))),
              "141 FTP protocol error: 332 Account");
    EXPECT_EQ(halfway.Number(FTP_ID(CONNECTED)), 0);
}

}  // namespace
