// IMAP against a scripted server.
#include "components/mail/MailHosts.h"
#include "peers/Server.h"

namespace {

// Lines that a server may send at any time, made to look like answers: BODY appears as a flag, a
// FETCH concerns another message, and {5} ends a text without announcing a literal.
const std::string kNoise =
    "* 7 EXISTS\r\n* FLAGS (\\Seen BODY)\r\n* 2 FETCH (FLAGS (BODY) UID 9)\r\n* OK [ALERT] {5}\r\n";

TEST(ImapScriptTest, PassesOverWhatACommandDidNotAskFor) {
    // Puts the answer between two helpings of noise and ends with the tagged line, where the
    // dollar sign stands for the tag of the command.
    const auto amid = [](const std::string& line) {
        return kNoise + line + "\r\n" + kNoise + "$ ok\r\n";
    };
    // The subject comes as a literal that reads like the end of a command, and a quoted string
    // holds a line break followed by such an end. A reader that looked for the tag without
    // following strings would stop too early.
    const std::string info = "(ENVELOPE (NIL " + Literal("x0003 OK") +
                             " NIL NIL NIL NIL NIL NIL \"\n$ NO\") BODY (a b))";
    const Dialogue server = Dialogue::Imap({
        {"SEARCH", amid("* SEARCH 4 7 (MODSEQ 9)")},
        {"FETCH 4 ", amid("* 4 FETCH " + info)},
        {"FETCH 7 ", amid("* 7 FETCH " + info)},
        {"HEADER", amid("* 1 FETCH (X " + Literal("B: 2\r\n") + " RFC822.HEADER " +
                        Literal("A: 1\r\n\r\n") + ")")},
        {"FETCH 1 RFC822.TEXT", amid("* 1 FETCH (RFC822.TEXT \"a\\\"b\" FLAGS ())")},
        {"LIST", amid("* LIST () NIL " + Literal("&AOQ- \"x\"") +
                      "\r\n* LIST () NIL \"R&D\"\r\n"
                      "* LIST () NIL \"R&-D\"\r\n* LIST () NIL \"&A-\"\r\n* LIST () NIL \"ä\"")},
        {"CHECK", "$ OKAY\r\n"},
    });
    ImapHost imap(server.Port());
    ASSERT_EQ(imap.Select(), "0");
    EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_HEADERS)), "0");
    // The X item also carries a literal that looks like headers, but just the one behind
    // RFC822.HEADER may be used.
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_HEADERS_STRING)), "A: 1\r\n");
    EXPECT_EQ(imap.Number(IMAP_(MESSAGE_COUNT)), 7);
    EXPECT_EQ(imap.FetchText(), "0");
    EXPECT_EQ(imap.Message(), "a\"b");
    imap.Set(IMAP_(MESSAGE_SET), "99");
    // The answer for message 99 holds no data for it. That is an error, and the text fetched
    // before must not remain.
    EXPECT_EQ(imap.FetchText(), "311 The message or part does not exist.");
    EXPECT_EQ(imap.Message(), "");
    // The event arrives while the search is still reading, so a command from its handler is
    // refused with 312 instead of being mixed into the session.
    imap.on[IMAP_(ON_MESSAGE_INFO)] = [&](void**) { EXPECT_EQ(imap.Call(IMAP_(DO_NOOP)), 312); };
    EXPECT_EQ(imap.Try(IMAP_(DO_SEARCH_MAILBOX), "ALL"), "0");
    EXPECT_EQ(imap.Subjects(), (Lines{"x0003 OK", "x0003 OK"}));
    // The search has left no message set, and without one the command is refused.
    EXPECT_EQ(imap.Call(IMAP_(DO_DELETE_FROM_MAILBOX)), 315);
    EXPECT_EQ(imap.Try(IMAP_(DO_LIST_MAILBOXES)), "0");
    // Names are in modified UTF-7: &AOQ- is ä and &- is a plain &. What isn't valid in it, such as
    // R&D, &A- or a bare ä, is kept as it came.
    EXPECT_EQ(imap.List(IMAP_(MAILBOX_LIST_COUNT), IMAP_(MAILBOX_LIST_NAME)),
              (Lines{"ä \"x\"", "R&D", "R&D", "&A-", "ä"}));
    // OKAY merely begins like OK and doesn't count as success.
    EXPECT_EQ(imap.Call(IMAP_(DO_CHECK_MAILBOX)), 311);
}

TEST(ImapScriptTest, ParsesEnvelopeAndStructure) {
    // One part with a size beyond 32 bits, a NAME among its parameters and another name in its
    // disposition. The response below uses it four times at different depths.
    const std::string text =
        R"(("TEXT" "PLAIN" ("NAME" "n.txt") "<id>" NIL "7BIT" 5000000000 1 NIL ("attachment" ("FILENAME*" "utf-8''%C3%A4.txt"))))";
    const std::string response =
        R"(FetchMessageInfoResp=* 3 FETCH (X-GM-THRID 77 ENVELOPE ("today" "NIL" (("A \"B\"" NIL "a" "x")(NIL NIL "b" "x")))"
        R"( NIL NIL ((NIL NIL "team" NIL)("=?utf-8?Q?=C3=A4?=" NIL "c" "x")(NIL NIL NIL NIL)) NIL ((NIL NIL "d" "x")) NIL "<m@x>"))"
        " BODYSTRUCTURE (" +
        text + "(" + text + text +
        " \"ALTERNATIVE\")(\"MESSAGE\" \"RFC822\" NIL NIL NIL \"7BIT\" 9 () " + text +
        " 1) \"MIXED\"))";
    ImapHost imap;
    const auto parts = [&](int property) { return imap.List(IMAP_(MESSAGE_PART_COUNT), property); };
    // Setting this feeds a response to the parser without any connection.
    ASSERT_EQ(imap.Config(response), "");
    // The quoted "NIL" is a text of three letters, unlike the bare NIL that stands for a missing
    // value.
    EXPECT_EQ(imap.Subjects(), Lines{"NIL"});
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_FROM)), R"("A \"B\"" <a@x>, <b@x>)");
    // The entries without a host open and close a group and are no recipients. That leaves the one
    // named ä and the blind copy, which has no name and is of type 2.
    EXPECT_EQ(imap.List(IMAP_(MESSAGE_RECIPIENT_COUNT), IMAP_(MESSAGE_RECIPIENT_NAME)),
              (Lines{"ä", ""}));
    EXPECT_EQ(imap.Number(IMAP_(MESSAGE_RECIPIENT_TYPE), 1), 2);
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_IN_REPLY_TO)) + imap.Text(IMAP_(MESSAGE_ID_HEADER)), "<m@x>");
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_CONTENT_TYPE)), "multipart/mixed");
    // A multipart gets no entry of its own, so there is no 2. An enclosed message gets one, and
    // its body counts on below it as 3.1.
    EXPECT_EQ(parts(IMAP_(MESSAGE_PART_ID)), (Lines{"1", "2.1", "2.2", "3", "3.1"}));
    EXPECT_EQ(parts(IMAP_(MESSAGE_PART_MULTIPART_MODE)),
              (Lines{"mixed", "alternative", "alternative", "mixed", "mixed"}));
    EXPECT_EQ(imap.Int64(IMAP_(MESSAGE_PART_SIZE)), 5000000000);
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_PART_FILENAME)), "n.txt");
    imap.Config("UseAttachmentNameParam=False");
    imap.Config(response);
    // The setting turns from the NAME parameter to the file name in the disposition, whose percent
    // escapes are decoded as UTF-8.
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_PART_FILENAME)), "ä.txt");
    EXPECT_EQ(imap.Outcome(imap.Set(IMAP_(MESSAGE_HEADER_FIELD), "x", 0)).substr(0, 3), "432");
    EXPECT_EQ(imap.CheckIndex(IMAP_(MESSAGE_INFO_DATE), 2), 280);
}

TEST(ImapScriptTest, TheRicherNameOfAnAttachmentWins) {
    // In these rows an extended or encoded name beats a plain one, wherever either stands. In the
    // second row the pieces NAME*0* and NAME*1 are joined to ä.pdf and win over the plain _.pdf.
    static constexpr struct {
        const char *parameters, *disposition, *name;
    } kParts[] = {
        {R"("NAME*" "utf-8''%C3%A4.pdf")", "NIL", "ä.pdf"},
        {R"("NAME*0*" "iso-8859-1''%E4" "NAME*1" ".pdf" "NAME" "_.pdf")", "NIL", "ä.pdf"},
        {R"("X" "y")", R"(("attachment" ("FILENAME" "_.pdf" "FILENAME*" "utf-8''%C3%A4.pdf")))",
         "ä.pdf"},
        {R"("NAME" "=?utf-8?Q?=C3=A4?=.pdf")", R"(("attachment" ("FILENAME" "b.pdf")))", "ä.pdf"},
        {"\"X\" \"y\"", R"(("attachment" ("FILENAME" "a \"b\\c\".pdf")))", R"(a "b\c".pdf)"},
    };
    ImapHost imap;
    for (const auto& part : kParts) {
        EXPECT_EQ(
            imap.Config(std::string("FetchMessageInfoResp=* 1 FETCH (ENVELOPE (NIL) BODYSTRUCTURE "
                                    "((\"application\" \"pdf\" (") +
                        part.parameters + ") NIL NIL \"base64\" 1 NIL " + part.disposition +
                        ") \"mixed\"))"),
            "");
        EXPECT_EQ(imap.Text(IMAP_(MESSAGE_PART_FILENAME), 0), part.name);
    }
}

TEST(ImapScriptTest, AnyMethodLogsInAgainAfterARefusal) {
    const Dialogue server = Dialogue::Imap({{"wrong", "$ NO no\r\n"}});
    ImapHost imap(server.Port());
    imap.SetAccount("alice", "wrong");
    EXPECT_EQ(imap.Try(IMAP_(DO_NOOP)), "311 x0000 NO no");
    // The second attempt goes over the same connection, as its tag x0001 shows, and the login is
    // sent anew.
    EXPECT_EQ(imap.Try(IMAP_(DO_NOOP)), "311 x0001 NO no");
    imap.SetAccount("alice", "right");
    EXPECT_EQ(imap.Try(IMAP_(DO_NOOP)), "0");
    EXPECT_EQ(imap.Outcome(imap.Connect()), "0");
    // A bar marks the start of a connection. The new account led to a second one, on which the
    // tags start from x0000 again, while the last Connect found the session open and sent nothing.
    EXPECT_EQ(server.Heard(),
              "|x0000 LOGIN \"alice\" \"wrong\"\r\nx0001 LOGIN \"alice\" \"wrong\"\r\n"
              "|x0000 LOGIN \"alice\" \"right\"\r\nx0001 NOOP\r\n");
}

// Some servers refuse a quoted string with other characters than ASCII.
TEST(ImapScriptTest, AnAccountOutsideAsciiTravelsAsLiterals) {
    // The line with the password carries no tag of its own, so its reply has to spell out x0000.
    const Dialogue server = Dialogue::Imap({{"{", "+ go\r\n"}, {"sécret", "x0000 OK\r\n"}});
    ImapHost imap(server.Port());
    imap.SetAccount("älice", "sécret");
    EXPECT_EQ(imap.Outcome(imap.Connect()), "0");
    // The lengths count UTF-8 bytes: älice has five letters but six bytes, sécret six letters and
    // seven bytes.
    EXPECT_EQ(server.Heard(), "|x0000 LOGIN {6}\r\nälice {7}\r\nsécret\r\n");
    EXPECT_FALSE(Contains(imap.trace, "sécret"));
}

TEST(ImapScriptTest, NoTextAddsACommandOrAHeader) {
    // Keys are looked for within the line that the client sends. The mail's last line has no tag,
    // hence the written x0002, and the untagged line before the "+" must not be taken for the
    // permission to go on.
    const Dialogue server = Dialogue::Imap({{"APPEND", "* 1 EXISTS\r\n+ go\r\n"},
                                            {"end", "x0002 OK\r\n"},
                                            {"LOGIN", "$ OK\r\n"},
                                            {"SELECT", "$ OK\r\n"},
                                            {"", ""}});
    ImapHost imap(server.Port());
    ASSERT_EQ(imap.Select(), "0");
    imap.SetNumber(IMAP_(MESSAGE_HEADER_COUNT), 1);
    imap.Set(IMAP_(MESSAGE_HEADER_FIELD), "A", 0);
    // The break before "B: 2" would start a header of its own, so it is sent as two spaces. The
    // one before " folded" is a proper continuation and stays.
    imap.Set(IMAP_(MESSAGE_HEADER_VALUE), "1\r\nB: 2\r\n folded", 0);
    imap.Set(IMAP_(MESSAGE_TEXT), "end");
    imap.Set(IMAP_(MESSAGE_FLAGS), "(\\Recent \\Seen)");
    imap.Config("AppendToMailboxDateTime=date");
    ASSERT_EQ(imap.Try(IMAP_(DO_APPEND_TO_MAILBOX)), "0");

    const std::string evil = "a\r\nx LOGOUT", refused = "311 Line break in a command.";
    for (const int method :
         {IMAP_(DO_SEARCH_MAILBOX), IMAP_(DO_ADD_MESSAGE_FLAGS), IMAP_(DO_APPEND_TO_MAILBOX),
          IMAP_(DO_RENAME_MAILBOX), IMAP_(DO_DELETE_MAILBOX_ACL), IMAP_(DO_FETCH_MESSAGE_PART)}) {
        // The set is given anew in each round, since a missing one would bring another error than
        // the one expected.
        imap.Set(IMAP_(MESSAGE_SET), "1");  // a search leaves none
        EXPECT_EQ(imap.Try(method, evil), refused) << method;
    }
    imap.SetNumber(IMAP_(CONNECTED), 0);
    imap.SetAccount("alice", evil);
    EXPECT_EQ(imap.Outcome(imap.Connect()), refused);
    // The {26} covers the 19 bytes of the header, the two line breaks behind it and "end". The
    // refused commands leave no trace here, and neither does \Recent, which a client can't set.
    // The last bar is the connection on which the login was refused before a byte was sent.
    EXPECT_EQ(
        server.Heard(),
        "|x0000 LOGIN \"alice\" \"secret\"\r\nx0001 SELECT \"Inbox\"\r\n"
        "x0002 APPEND \"Inbox\" (\\Seen) \"date\" {26}\r\nA: 1  B: 2\r\n folded\r\n\r\nend\r\n|");
}

TEST(ImapScriptTest, AResponseHasLimitsAndAListHasNone) {
    // One line with a hundred thousand numbers is a legitimate answer and has to be read in full.
    // The entry at index 65536 is number 65537, as the numbers start at 1.
    std::string many = "* SEARCH";
    for (int number = 1; number <= 100000; ++number) {
        many += " " + std::to_string(number);
    }
    // Too large are a literal announced with 64 MiB, of which nothing is sent, and a list nested
    // 257 deep.
    const Dialogue server = Dialogue::Imap({{"SEARCH", many + "\r\n$ OK\r\n"},
                                            {"LSUB", "* LSUB () NIL {67108864}\r\n"},
                                            {"LIST", "* LIST " + std::string(257, '(') + "\r\n"}});
    ImapHost imap(server.Port());
    ASSERT_EQ(imap.Select(), "0");
    imap.Config("FetchAfterSearch=False");
    ASSERT_EQ(imap.Try(IMAP_(DO_SEARCH_MAILBOX), "ALL"), "0");
    EXPECT_EQ(imap.List(IMAP_(MESSAGE_INFO_COUNT), IMAP_(MESSAGE_INFO_MESSAGE_ID)).at(65536),
              "65537");
    for (const int method : {IMAP_(DO_LIST_SUBSCRIBED_MAILBOXES), IMAP_(DO_LIST_MAILBOXES)}) {
        EXPECT_EQ(imap.Try(method), "311 IMAP protocol error. Response too large.");
        // Nobody can tell where such a response ends, so the connection is given up. The next
        // method opens a new one, and the selected mailbox is lost with the old.
        EXPECT_FALSE(imap.IsConnected());
    }
    EXPECT_EQ(imap.Try(IMAP_(DO_EXPUNGE_MAILBOX)), "314 Please select a mailbox first.");
    EXPECT_EQ(imap.Call(IMAP_(DO_RESET)), 1);
}

TEST(ImapScriptTest, TheGreetingDecidesOnTheLogin) {
    // One server turns the client away, one has already accepted it, and one takes no login
    // without TLS.
    const Dialogue leaving("* BYE busy\r\n", {{"", ""}}),
        knowing("* PREAUTH\r\n", {{"", "$ OK\r\n"}}),
        careful("* OK [CAPABILITY IMAP4rev1 STARTTLS LOGINDISABLED]\r\n", {{"", "$ NO\r\n"}});
    ImapHost refused(leaving.Port()), known(knowing.Port()), open(careful.Port());
    EXPECT_EQ(refused.Try(IMAP_(DO_NOOP)), "311 * BYE busy");
    EXPECT_EQ(open.Try(IMAP_(DO_NOOP)),
              "311 The IMAP server takes no password without TLS. Set SSLStartMode.");
    // The client gives up by itself, before the account or any other command has gone out.
    EXPECT_EQ(careful.Heard(), "|");
    EXPECT_EQ(known.Try(IMAP_(DO_NOOP)), "0");
    // After PREAUTH no login is sent, so the first tag already belongs to the NOOP.
    EXPECT_EQ(knowing.Heard(), "|x0000 NOOP\r\n");
    EXPECT_EQ(known.Try(IMAP_(DO_START_IDLE)), "311 The IMAP server doesn't support IDLE command.");
}

TEST(ImapScriptTest, AnIdleSessionThatTheServerClosedIsOpenedAnew) {
    ImapHost imap;
    {
        // The server ends with this block, so its port refuses later connections. A client that
        // merely used its old connection would report another error.
        const Dialogue server = Dialogue::Imap({{"NOOP", "$ OK\r\n<close>"}});
        imap.SetNumber(IMAP_(MAIL_PORT), server.Port());
        ASSERT_EQ(imap.Try(IMAP_(DO_NOOP)), "0");
    }
    EXPECT_EQ(imap.Call(IMAP_(DO_NOOP)), 10061);  // refused, so it has tried
}

TEST(ImapScriptTest, AMoveDeletesOnlyWhatWasCopied) {
    const Dialogue server =
        Dialogue::Imap({{"COPY 2", "* 1 EXPUNGE\r\n$ OK [COPYUID 1 20 5] done\r\n"},
                        {"COPY 1:*", "* 9 EXISTS\r\n$ OK\r\n"}});
    ImapHost imap(server.Port());
    ASSERT_EQ(imap.Select("2"), "0");
    EXPECT_EQ(imap.Try(IMAP_(DO_MOVE_TO_MAILBOX)), "0");
    imap.Set(IMAP_(MESSAGE_SET), "1:*");
    // New mail has come during this copy, and the reply names no UIDs. 1:* could now include
    // messages that weren't copied, so the move fails and no STORE follows the COPY.
    EXPECT_EQ(imap.Call(IMAP_(DO_MOVE_TO_MAILBOX)), 311);
    EXPECT_TRUE(server.Heard().ends_with(
        "x0003 UID STORE 20 +FLAGS (\\Deleted)\r\nx0004 COPY 1:* \"Inbox\"\r\n"));
}

TEST(ImapScriptTest, DecodesAndConvertsByTheStructureOfTheSameMessage) {
    // Describes a message of one part. From this the client learns charset and encoding before it
    // fetches the content.
    const auto info = [](const std::string& charset, const std::string& encoding) {
        return " FETCH (BODY (text plain (charset " + charset + ") NIL NIL " + encoding +
               " 9))\r\n$ OK\r\n";
    };
    const auto body = [](const std::string& item, const std::string& bytes) {
        return "* 1 FETCH (" + item + " " + Literal(bytes) + ")\r\n$ OK\r\n";
    };
    const Dialogue server =
        Dialogue::Imap({{"FETCH 1 (", "* 1" + info("iso-8859-1", "BASE64")},
                        {"FETCH 1 BODY[1]", body("BODY[1]", "5G\r\nF\r\niYw==")},
                        {"FETCH 2 RFC", body("RFC822.TEXT", "\xE4")},
                        {"FETCH 3 (", "* 3" + info("iso-2022-jp", "7bit")},
                        {"FETCH 3 RFC", body("RFC822.TEXT",
                                             "\x1B\x24"
                                             "BF|K\\\x1B(B")}});
    ImapHost imap(server.Port());
    ASSERT_EQ(imap.Select(), "0");
    imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
    EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_PART), "1"), "0");
    EXPECT_EQ(imap.Message(), "äabc");
    imap.Set(IMAP_(MESSAGE_SET), "2");
    EXPECT_EQ(imap.FetchText(), "0");
    // The script has no structure for message 2, so its byte stays as it is. What is known of
    // message 1 must not be applied to it.
    EXPECT_EQ(imap.Message(), "\xE4");
    imap.Config("CodePage=932");
    imap.Config("CharsetMode=1");
    imap.Set(IMAP_(MESSAGE_SET), "3");
    EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), "0");
    EXPECT_EQ(imap.FetchText(), "0");
    // The same two characters in code page 932, converted from the iso-2022-jp that the structure
    // of message 3 names.
    EXPECT_EQ(imap.Message(), "\x93\xFA\x96\x7B");
}

TEST(ImapScriptTest, TheEncodingOfOneMessageIsNotThatOfTheNext) {
    const std::string base64 = "* 1 FETCH (BODY (text plain NIL NIL NIL BASE64 9))\r\n$ OK\r\n";
    // The tags single out the requests for the structure that are to say base64: 2, 6 and 10 open
    // the three rounds, and 13 is for the last fetch. Requests with other tags get 7BIT, so ORDER
    // comes out whole only if the client asks again after the change. A further command in between
    // would shift the numbers.
    const Dialogue server = Dialogue::Imap(
        {{"x0002 FETCH 1 (", base64},
         {"x0006 FETCH 1 (", base64},
         {"x0010 FETCH 1 (", base64},
         {"x0013 FETCH 1 (", base64},
         {"FETCH 1 (", "* 1 FETCH (BODY (text plain NIL NIL NIL 7BIT 9))\r\n$ OK\r\n"},
         {"FETCH 1 RFC", "* 1 FETCH (RFC822.TEXT " + Literal("ORDER") + ")\r\n$ OK\r\n"},
         {"FETCH 1 BODY[1]", "* 1 FETCH (BODY[1] " + Literal("UNB+UNOC:3'") + ")\r\n$ OK\r\n"},
         {"EXPUNGE", "* 1 EXPUNGE\r\n$ OK\r\n"}});
    ImapHost imap(server.Port());
    imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
    ASSERT_EQ(imap.Select(), "0");
    // After each of these the number 1 may mean another message: a mailbox is selected again, a
    // message is removed, or the number is now read as a UID.
    const std::function<void()> changes[] = {
        [&] { EXPECT_EQ(imap.Select(), "0"); },
        [&] { EXPECT_EQ(imap.Try(IMAP_(DO_EXPUNGE_MAILBOX)), "0"); },
        [&] { imap.SetNumber(IMAP_(UID_MODE), 1); }};
    for (const auto& change : changes) {
        EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), "0");
        change();
        EXPECT_EQ(imap.FetchText(), "0");
        EXPECT_EQ(imap.Message(), "ORDER");
    }
    // What is wrongly called base64 would shrink to a few bytes.
    imap.SetNumber(IMAP_(UID_MODE), 0);
    EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_PART), "1"), "26 Invalid character in base64 data.");
}

// A server tells of it at the end of a command, and knows it only from then on.
TEST(ImapScriptTest, MailThatHasJustComeIsDecoded) {
    const Dialogue server = Dialogue::Imap(
        {{"x0002 FETCH 1 (", "* 1 EXISTS\r\n$ OK\r\n"},
         {"FETCH 1 (", "* 1 FETCH (BODY (text plain NIL NIL NIL BASE64 9))\r\n$ OK\r\n"},
         {"FETCH 1 RFC", "* 1 FETCH (RFC822.TEXT " + Literal("QUJD") + ")\r\n$ OK\r\n"}});
    ImapHost imap(server.Port());
    imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
    ASSERT_EQ(imap.Select(), "0");
    EXPECT_EQ(imap.FetchText(), "0");
    EXPECT_EQ(imap.Message(), "ABC");
}

// So Dovecot answers where another client has removed the second message, whose number still
// counts.
TEST(ImapScriptTest, AnEmptyShellIsNoMessage) {
    // The reply has a size of 0 and an envelope of nothing but NIL, and it ends with OK. The
    // client has to treat it as a message that doesn't exist.
    const std::string shell =
        "* 2 FETCH (UID 7 RFC822.SIZE 0 ENVELOPE (NIL NIL NIL NIL NIL NIL NIL NIL NIL NIL))\r\n"
        "$ OK [EXPUNGEISSUED] Some messages were already expunged\r\n";
    const Dialogue server =
        Dialogue::Imap({{"FETCH 1:2", "* 1 FETCH (RFC822.SIZE 9 ENVELOPE (NIL one))\r\n" + shell},
                        {"FETCH", shell}});
    ImapHost imap(server.Port());
    imap.Config("FetchOption=(RFC822.SIZE ENVELOPE)");
    const std::string gone = "311 The message or part does not exist.";
    // A set that finds nothing but the shell fails. With 1:2 there is a real message too, so the
    // call succeeds and lists that one alone.
    for (const auto& [set, outcome] : {std::pair{"2", gone}, {"*", gone}, {"1:2", "0"}}) {
        ASSERT_EQ(imap.Select(set), "0");
        EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), outcome) << set;
    }
    EXPECT_EQ(imap.Subjects(), Lines{"one"});
}

TEST(ImapScriptTest, AFooterBehindBase64IsDropped) {
    // A full line of base64: 19 groups make 76 characters and decode to 57 bytes.
    const std::string line = Repeat("QUJD", 19) + "\r\n", abc = Repeat("ABC", 19);
    const std::string footer = "____\r\nlist@example.test: see here\r\n";
    const std::string damaged = "26 Invalid character in base64 data.";
    const auto unixLines = [](std::string text) {
        std::erase(text, '\r');
        return text;
    };
    const struct {
        std::string body, outcome;  // the decoded text, or the error
        // The end of the requested range, where 0 sets none. An incomplete last group is damage in
        // a whole text, but expected in one that the host itself has cut, and then the rest of it
        // is dropped.
        int endByte = 0;
    } cases[] = {
        {"QQ==\r\n" + footer, "A"},
        {line + "QUJD\r\n" + footer, abc + "ABC"},
        {line + "\r\n" + footer, abc},
        // Some servers pass on the lines as they are stored.
        {unixLines(line + "QUJD\r\n" + footer), abc + "ABC"},
        {unixLines(Repeat(line, 3000)), Repeat(abc, 3000)},
        {"QQ==\r\nQUJD\r\nQg==", "AABCB"},  // some writers close each piece
        {line + "QU*D" + line, damaged},
        {line + "QUJDQ", damaged},         // cut
        {line + "QUJDQ", abc + "ABC", 9},  // by the host
        // Lines of any length are data, also where groups of four end with some of them.
        {"QUJDQU\r\nJDQUJD\r\nQUJDQU\r\nJDQUJD\r\nQUJD", Repeat("ABC", 7)},
        {"QUJDQU\r\n\r\nJDQUJD\r\n\r\nQUJDQU\r\n\r\nJDQUJD", Repeat("ABC", 6)},
        {"QUJD\r\nQUJD\r\nQU*D\r\nQUJD", damaged},
        {"UNB+UNOC:3'\r\n", damaged},
    };
    // Every case gets its own server and client, so neither a remembered structure nor an error
    // carries over.
    for (const auto& c : cases) {
        const Dialogue server = Dialogue::Imap(
            {{"FETCH 1 (", "* 1 FETCH (BODY (text plain NIL NIL NIL BASE64 9))\r\n$ OK\r\n"},
             {"FETCH 1 ", "* 1 FETCH (BODY[1] " + Literal(c.body) + ")\r\n$ OK\r\n"}});
        ImapHost imap(server.Port());
        imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
        imap.SetRange(0, c.endByte);
        ASSERT_EQ(imap.Select(), "0");
        const std::string outcome = imap.Try(IMAP_(DO_FETCH_MESSAGE_PART), "1");
        EXPECT_EQ(outcome == "0" ? imap.Message() : outcome, c.outcome) << c.body;
    }
}

TEST(ImapScriptTest, HeadersMayEndTheirLinesWithALoneLf) {
    const Dialogue server =
        Dialogue::Imap({{"HEADER", "* 1 FETCH (RFC822.HEADER " + Literal("A: 1\nB: 2\n 3\n\n") +
                                       ")\r\n$ OK\r\n"}});
    ImapHost imap(server.Port());
    ASSERT_EQ(imap.Select(), "0");
    EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_HEADERS)), "0");
    // The lone line feeds become CRLF, and the folded third line is joined to its header.
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_HEADERS_STRING)), "A: 1\r\nB: 2 3\r\n");
}

TEST(ImapScriptTest, AnEmptyLineEndsTheHeadersInAFile) {
    // Whether the headers come without a line end, with one or with the empty line too, the file
    // must hold exactly one empty line before the text.
    for (const char* headers : {"Subject: x", "Subject: x\r\n", "Subject: x\r\n\r\n"}) {
        const Dialogue server = Dialogue::Imap(
            {{"HEADER", "* 1 FETCH (RFC822.HEADER " + Literal(headers) + ")\r\n$ OK\r\n"},
             {"FETCH", "* 1 FETCH (RFC822.TEXT " + Literal("To: text") + ")\r\n$ OK\r\n"}});
        ImapHost imap(server.Port());
        const TempFolder folder;
        imap.Config("IncludeHeaders=True");
        imap.Set(IMAP_(LOCAL_FILE), folder.At("mail"));
        ASSERT_EQ(imap.Select(), "0");
        EXPECT_EQ(imap.FetchText(), "0");
        EXPECT_EQ(folder.Content("mail"), "Subject: x\r\n\r\nTo: text");
    }
}

TEST(ImapScriptTest, LocalFileSurvivesARefusalAndKeepsWhatCame) {
    const Dialogue server =
        Dialogue::Imap({{"FETCH 1", "$ NO gone\r\n"},
                        {"FETCH 4", "* 4 FETCH (RFC822.TEXT NIL)\r\n$ OK expunged\r\n"},
                        {"FETCH 2", "* 2 FETCH (RFC822.TEXT {99}\r\nhalf\r\n<close>"},
                        {"FETCH 3", "* 3 FETCH (RFC822.TEXT {5}\r\nwhole)\r\n$ OK\r\n"}});
    const TempFolder folder;
    ImapHost imap(server.Port());
    // Selects anew each time, which also opens a new connection after one has been lost.
    const auto fetch = [&](const char* set, const std::string& path) {
        EXPECT_EQ(imap.Select(set), "0");
        imap.Set(IMAP_(LOCAL_FILE), path);
        return imap.Call(IMAP_(DO_FETCH_MESSAGE_TEXT));
    };
    EXPECT_EQ(fetch("1", folder.At("new")), 311);
    // Overwriting is still off, so this succeeds only because the refused fetch before it has
    // created no file. The same call again meets the file and gives 318.
    EXPECT_EQ(fetch("3", folder.At("new")), 0);
    EXPECT_EQ(fetch("3", folder.At("new")), 318);
    imap.SetNumber(IMAP_(OVERWRITE), 1);
    EXPECT_EQ(fetch("1", folder.At("new")), 311);
    EXPECT_EQ(fetch("4", folder.At("new")), 311);
    // Neither the NO nor the answer without a text may touch the old content, although overwriting
    // is allowed by now.
    EXPECT_EQ(folder.Content("new"), "whole");
    EXPECT_EQ(fetch("2", folder.At("new")), 301);
    // Once data has come, the file is replaced, and the part that arrived is kept even though the
    // call fails with 301.
    EXPECT_EQ(folder.Content("new"), "half\r\n");
    EXPECT_EQ(fetch("3", "/dev/full"), 7);
    EXPECT_EQ(imap.errors,
              Lines{"7 Error writing to LocalFile (/dev/full: No space left on device)"});

    imap.Set(IMAP_(LOCAL_FILE), "");
    ASSERT_EQ(imap.Select("3"), "0");
    imap.handler = [](int event, void**) { return event == IMAP_(ON_TRANSFER) ? 42 : 0; };
    EXPECT_EQ(imap.FetchText(), "42 An unhandled error occurred in the Transfer event handler");
    // The handler's code 42 becomes the result of the fetch. The rest of the text is still unread
    // at that point, so the connection can't be used for another command and is closed.
    EXPECT_FALSE(imap.IsConnected());
}

}  // namespace
