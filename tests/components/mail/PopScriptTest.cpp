// POP against a scripted server.
#include "components/mail/MailHosts.h"
#include "peers/Server.h"

namespace {

// Dots and status words count only at the start of a line that really begins there. The header
// line is "Subject: " (9 bytes), 2039 letters and a full stop, so the stop sits at offset 2048,
// just as in the first body line. A client that takes each 2048-byte piece for a line would see a
// lone "." there and end the message too early.
TEST(PopScriptTest, OnlyTheStartOfARealLineMeansAnything) {
    const std::string full(2048, 'a');
    const std::string subject = full.substr(9) + ".";
    const std::string body = full + ".\r\n+OK forged\r\nlone\n.\r\n";
    const Dialogue server =
        Dialogue::Pop({{"RETR", "+OK\r\nSubject: " + subject + "\r\n\r\n..x\r\n" + body + ".\r\n"},
                       {"DELE", "-ERR no\r\n"}});
    PopHost pop(server.Port());
    std::string pieces;
    pop.on[POP_(ON_TRANSFER)] = [&](void** values) {
        // One entry per event: the length, then a bar if the piece ends its line. The 2048 letters
        // come without a bar and their full stop follows as "1|". "lone\n." counts as 6 bytes of
        // one line, because a bare LF ends none.
        pieces += std::to_string(pop.lengths[3]) + (values[4] != nullptr ? "| " : " ");
        // The count has to come from the server, which is in the middle of a RETR here. Asking for
        // it must give 0 and error 174, not put a command into the running transfer.
        EXPECT_EQ(pop.Number(POP_(MESSAGE_COUNT)), 0);
        EXPECT_EQ(pop.LastErrorCode(), 174);
    };
    ASSERT_EQ(pop.Connect(), 0);
    ASSERT_EQ(pop.Retrieve(), "0");
    EXPECT_EQ(pop.Message(), ".x\r\n" + body);
    EXPECT_EQ(pop.Text(POP_(MESSAGE_SUBJECT)), subject);
    EXPECT_EQ(pieces, "2| 2048 1| 10| 6| ");
    // Had "+OK forged" been left over as a reply, the deletion would pass as done. The outcome
    // must be the server's own -ERR.
    EXPECT_EQ(pop.Try(POP_(DO_DELETE)), "171 -ERR no");
}

TEST(PopScriptTest, DecodesHeadersAndText) {
    const Dialogue server = Dialogue::Pop(
        {{"RETR 1",
          "+OK\r\nTo: =?utf-8?Q?a=2C_b?= <a@x>,\r\n c@x\r\nCc: Team: d@x, e@x;\r\n"
          "Cc: nobody:;\r\nCc: f@[IPv6:::1]\r\nSubject: "
          "=?utf-8?Q?=C3=A4?=\r\n"
          "Content-Type: text/plain; charset=\"iso-8859-1\"\r\n\r\n\xE4\r\n.\r\n"},
         {"RETR 2",
          "+OK\r\nSubject: =?ISO-2022-JP?B?GyRCRnxLXBsoQg==?=\r\n\r\n\x1B\x24"
          "BF|K\\\x1B(B\r\n.\r\n"},
         {"RETR 3",
          "+OK\r\nContent-Transfer-Encoding: base64\r\n"
          "Content-Type: text/plain; charset=utf-16\r\n\r\nQQBCAA==\r\n.\r\n"},
         {"RETR 4", "+OK\r\nContent-Type: text/plain; charset=us-ascii\r\n\r\nä\r\n.\r\n"},
         {"RETR 5",
          "+OK\r\nContent-Type: application/EDIFACT; charset=iso-8859-1\r\n\r\n\xE4\r\n.\r\n"},
         {"RETR 6",
          "+OK\r\nSubject: =?x-a?Q?=E4?=\r\nContent-Type: text/plain; charset=x-b\r\n\r\n"
          "\xE4\r\n.\r\n"}});
    PopHost pop(server.Port());
    ASSERT_EQ(pop.Connect(), 0);
    ASSERT_EQ(pop.Retrieve(), "0");
    // Both characters arrive in different charsets, the subject as the UTF-8 bytes C3 A4 and the
    // body as the single ISO-8859-1 byte E4, and come out alike.
    EXPECT_EQ(pop.Text(POP_(MESSAGE_SUBJECT)) + pop.Message(), "ää\r\n");
    // The encoded comma (=2C) belongs to the name and separates nothing. A group gives its
    // members, an empty group gives none, and the colons inside the IPv6 literal open no group.
    EXPECT_EQ(pop.List(POP_(MESSAGE_RECIPIENT_COUNT), POP_(MESSAGE_RECIPIENT_ADDRESS)),
              (Lines{"a@x", "c@x", "d@x", "e@x", "f@[IPv6:::1]"}));
    EXPECT_EQ(pop.Number(POP_(MESSAGE_RECIPIENT_TYPE), 2), 1);
    pop.SetNumber(POP_(MESSAGE_NUMBER), 3);
    ASSERT_EQ(pop.Retrieve(), "0");
    // The body is still in base64, so its letters are not UTF-16 and must be left as they came.
    EXPECT_EQ(pop.Message(), "QQBCAA==\r\n");
    pop.SetNumber(POP_(MESSAGE_NUMBER), 4);
    ASSERT_EQ(pop.Retrieve(), "0");
    EXPECT_EQ(pop.Message(), "ä\r\n");
    pop.SetNumber(POP_(MESSAGE_NUMBER), 5);
    ASSERT_EQ(pop.Retrieve(), "0");
    // The type is not text, so the byte stays E4 although the header names a charset.
    EXPECT_EQ(pop.Message(), "\xE4\r\n");
    EXPECT_FALSE(Contains(pop.trace, "charset"));
    pop.SetNumber(POP_(MESSAGE_NUMBER), 6);
    ASSERT_EQ(pop.Retrieve(), "0");
    EXPECT_EQ(pop.Message(), "\xE4\r\n");
    EXPECT_TRUE(Contains(pop.trace,
                         "2 Text in an unknown charset is not converted: x-a\n"
                         "2 Text in an unknown charset is not converted: x-b\n"));
    pop.SetNumber(POP_(MESSAGE_NUMBER), 2);
    // A new message number already drops the headers of message 6, before anything is retrieved.
    EXPECT_EQ(pop.Number(POP_(MESSAGE_HEADER_COUNT)), 0);
    pop.Config("CodePage=932");
    ASSERT_EQ(pop.Retrieve(), "0");
    // Message 2 names no charset for its body, yet the ISO-2022-JP escape sequences are converted
    // to code page 932 just like the encoded subject. Each gives the same four bytes.
    EXPECT_EQ(pop.Text(POP_(MESSAGE_SUBJECT)) + pop.Message(),
              "\x93\xFA\x96\x7B\x93\xFA\x96\x7B\r\n");
    EXPECT_EQ(pop.Call(POP_(DO_LOCALIZE_DATE), "yesterday"), 303);
    EXPECT_EQ(pop.Call(POP_(DO_LOCALIZE_DATE), "Sun, 15 Mar 2026 12:00:00 +0000"), 0);
    // Noon UTC on the 15th is the 15th or the 16th in local time, depending on the zone, so the
    // check stops after the first digit of the day.
    EXPECT_TRUE(TextOf(pop.second).starts_with("03/1"));
}

// The local file may be touched only once the server has agreed to send. A refusal creates no file
// and keeps an old one, while a transfer that breaks off leaves what had arrived.
TEST(PopScriptTest, LocalFileSurvivesARefusalAndKeepsWhatCame) {
    const Dialogue server = Dialogue::Pop({{"RETR 1", "-ERR gone\r\n"},
                                           {"RETR 2", "+OK\r\n\r\nhalf\r\n<close>"},
                                           {"RETR 3", "+OK\r\n\r\nwhole\r\n.\r\n"}});
    const TempFolder folder;
    PopHost pop(server.Port());
    const auto retrieve = [&](int number, const std::string& path) {
        // The script closes the connection during message 2, so each retrieval starts with a
        // connection of its own.
        EXPECT_EQ(pop.Connect(), 0);
        pop.SetNumber(POP_(MESSAGE_NUMBER), number);
        pop.Set(POP_(LOCAL_FILE), path);
        return pop.Retrieve();
    };
    EXPECT_EQ(retrieve(1, folder.At("new")), "171 -ERR gone");
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
    EXPECT_EQ(retrieve(1, folder.Put("old", "old content")), "171 -ERR gone");
    EXPECT_EQ(folder.Content("old"), "old content");
    EXPECT_EQ(retrieve(2, folder.At("old")), "301 Interrupted.");
    EXPECT_EQ(folder.Content("old"), "half\r\n");
    // Linux lets this device be opened but fails each write with "no space left", which tests the
    // write error apart from the open error below.
    EXPECT_EQ(retrieve(3, "/dev/full"),
              "7 Error writing to LocalFile (/dev/full: No space left on device)");
    EXPECT_EQ(retrieve(3, folder.At("no/file")), "302 Can't open local file for writing. (" +
                                                     folder.At("no/file") +
                                                     ": No such file or directory)");
    EXPECT_EQ(retrieve(3, folder.At("old")), "0");
    EXPECT_EQ(folder.Content("old"), "whole\r\n");
}

TEST(PopScriptTest, FailuresAreToldAndANewConnectionAsksAgain) {
    const Dialogue server = Dialogue::Pop({{"STAT", "+OK 2 5000000000\r\n"},
                                           {"UIDL", "+OK\r\n1 a\r\n<close>"},
                                           {"NOOP", ""},
                                           {"QUIT", "-ERR not removed\r\n"}});
    PopHost pop(server.Port());
    ASSERT_EQ(pop.Connect(), 0);
    // The size needs more than 32 bits. It and the message count are answered from one STAT, as
    // the list of heard commands shows.
    EXPECT_EQ(pop.Int64(POP_(TOTAL_SIZE)), 5000000000);
    EXPECT_EQ(pop.Number(POP_(MESSAGE_COUNT)), 2);
    EXPECT_EQ(pop.Call(POP_(DO_LIST_MESSAGE_UIDS)), 301);
    ASSERT_EQ(pop.Connect(), 0);
    // Numbers from the first connection must not be reused: the second one sends STAT again.
    EXPECT_EQ(pop.Number(POP_(MESSAGE_COUNT)), 2);
    // The break would smuggle in a second command, DELE. The whole text is refused, and not even
    // LIST is among the commands heard below.
    EXPECT_EQ(pop.Outcome(pop.Set(POP_(COMMAND), "LIST\r\nDELE 1")),
              "171 Line break in a command.");
    EXPECT_EQ(pop.Try(POP_(DO_DISCONNECT)), "171 -ERR not removed");
    // A bar marks the start of each connection.
    EXPECT_EQ(server.Heard(),
              "|USER alice\r\nPASS secret\r\nSTAT\r\nUIDL\r\n|USER alice\r\nPASS "
              "secret\r\nSTAT\r\nQUIT\r\n");

    ASSERT_EQ(pop.Connect(), 0);
    pop.Config("TimeoutInMilliseconds=True");
    // The script answers NOOP with nothing, so the timeout alone ends the wait. The connection
    // must then be dropped, since a late reply would be taken for that of the next command.
    EXPECT_EQ(pop.Outcome(pop.Set(POP_(COMMAND), "NOOP")), "301 Timeout.");
    EXPECT_FALSE(pop.IsConnected());
    pop.Config("TimeoutInMilliseconds=False");
    pop.SetAccount("alice", "x\r\nDELE 1");
    EXPECT_EQ(pop.Outcome(pop.Connect()), "171 Line break in a command.");
    pop.SetNumber(POP_(AUTH_MECHANISM), 3);
    EXPECT_EQ(pop.Outcome(pop.Connect()), "175 APOP timestamp not found.");
}

// A raw LIST leaves lines of its reply unread. A retrieval that took the next line for its own
// answer would mix up the two, so it has to fail and close the connection.
TEST(PopScriptTest, NoReplyPassesForThatOfAnotherCommand) {
    const Dialogue server = Dialogue::Pop({{"LIST", "+OK\r\n1 9\r\n.\r\n"},
                                           {"USER", "+OK\r\n"},
                                           {"PASS", "+OK\r\n"},
                                           {"RETR", "+OK\r\n\r\nmail\r\n.\r\n"},
                                           {"", "-ERR what\r\n"}});
    PopHost pop(server.Port());
    for (const int linesRead : {1, 2, 3}) {
        ASSERT_EQ(pop.Connect(), 0);
        EXPECT_EQ(pop.Set(POP_(COMMAND), "LIST"), 0);
        for (int line = 1; line < linesRead; ++line) {
            // An empty command reads one more reply line. With linesRead at 3 this runs twice and
            // the last reply is ".", yet the retrieval must still fail.
            EXPECT_EQ(pop.Set(POP_(COMMAND), ""), 0);
        }
        EXPECT_EQ(pop.Text(POP_(LAST_REPLY)), (Lines{"+OK", "1 9", "."}[linesRead - 1]));
        EXPECT_EQ(pop.Retrieve().substr(0, 3), "171");
        EXPECT_FALSE(pop.IsConnected());
    }
}

// A POP3 server carries out deletions when it gets QUIT. After a DELE was accepted but the
// connection went away, the disconnect must therefore report that nothing was deleted.
TEST(PopScriptTest, ALostConnectionDeletesNothing) {
    const Dialogue server = Dialogue::Pop({{"DELE", "+OK\r\n<close>"}});
    PopHost pop(server.Port());
    ASSERT_EQ(pop.Connect(), 0);
    ASSERT_EQ(pop.Try(POP_(DO_DELETE)), "0");
    // The client notices the closed connection while it handles events, so they have to be pumped
    // until it does.
    ASSERT_TRUE(
        peers::WaitUntil([&] { return pop.Call(POP_(DO_DO_EVENTS)) == 0 && !pop.IsConnected(); }));
    EXPECT_EQ(pop.Try(POP_(DO_DISCONNECT)),
              "171 The connection was lost, so no message is deleted.");
    // The loss is reported once; the next disconnect has nothing left to tell.
    EXPECT_EQ(pop.Try(POP_(DO_DISCONNECT)), "0");
}

}  // namespace
