/*
 * Sends mail through the two mailer hosts and checks both what the caller is told and what the
 * other side got. Three kinds of server take part: a sink whose mails are parsed with Python, a
 * real Exim that enforces the line limit, and scripted peers that give odd answers or record each
 * command. A test sets properties, sends, and compares the outcome, which is "0" or an error code
 * with its text. Messages with bad addresses or line breaks have to be stopped on the client's
 * side, before the server hears of them.
 */
#include "components/mail/MailHosts.h"
#include "peers/MailSink.h"
#include "peers/Server.h"

namespace {

TEST(SmtpTest, PythonReadsWhatWasSent) {
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    SmtpHost smtp(sink.Port());
    smtp.Config("Charset=utf-8");
    // The quoted name contains something that looks like an address. The envelope must use the one
    // outside the quotes.
    smtp.Set(SMTP_(FROM), "\"Jörg <boss@evil.test>\" <from@example.test>");
    smtp.Set(SMTP_(CC), "\"Doe, Jane\" <cc@example.test>");
    smtp.Set(SMTP_(BCC), "hidden@example.test; bad@example.test");
    // The break must not start a header of its own. It turns into blanks, so Python finds the text
    // in the subject and no X-Forged.
    smtp.Set(SMTP_(SUBJECT), "Grüße\r\nX-Forged: yes");
    smtp.Set(SMTP_(OTHER_HEADERS), "X-One: 1\nX-Two: 2");
    // Lines of an odd length put a full stop on each side of every block end.
    std::string text = "Grüße\n", expected = "Grüße\r\n";
    for (int line = 0; line < 70000; ++line) {
        text += ".a\n";
        expected += ".a\r\n";
    }
    // A line with nothing but a full stop would end the message if it were not doubled. The lone
    // CR behind it counts as a line break and arrives as CRLF.
    smtp.Set(SMTP_(MESSAGE_TEXT), text + ".\rend");
    ASSERT_EQ(smtp.Send(), "0");
    EXPECT_FALSE(smtp.IsConnected());
    EXPECT_EQ(smtp.errors, Lines{"161 SMTP protocol error. 550 No such user."});

    const auto [envelope, mail] = sink.Received().at(0);
    EXPECT_EQ(envelope, "from@example.test to@example.test cc@example.test hidden@example.test");
    // The Bcc recipient is in the envelope but must not be visible in the mail.
    EXPECT_FALSE(Contains(mail, "hidden"));
    // Comparing inside EXPECT_TRUE keeps some 280000 bytes of text out of a failure message.
    EXPECT_TRUE(ReadWithPython(mail, "m.get_content()") == expected + ".\r\nend\r\n");
    EXPECT_EQ(ReadWithPython(mail, "[str(m[n]) for n in ('Subject', 'Cc', 'X-Two', 'X-Forged')]"),
              "['Grüße  X-Forged: yes', '\"Doe, Jane\" <cc@example.test>', '2', 'None']");
    // The message id can be read back after sending as it went out, while the date property still
    // shows its "*".
    EXPECT_EQ(ReadWithPython(mail, "m['Message-Id']"), smtp.Text(SMTP_(MESSAGE_ID)));
    EXPECT_EQ(smtp.Text(SMTP_(MESSAGE_DATE)), "*");

    SmtpHost japanese(sink.Port());
    // The properties now hold code page 932 bytes. Python must decode them to the same characters,
    // which needs a fitting charset in the mail.
    japanese.Config("CodePage=932");
    japanese.Config("CharsetMode=1");
    japanese.Set(SMTP_(SUBJECT), "\x92\x8D\x95\xB6");
    japanese.Set(SMTP_(MESSAGE_TEXT), "\x93\xFA\x96\x7B");
    ASSERT_EQ(japanese.Send(), "0");
    EXPECT_EQ(ReadWithPython(sink.Received().at(1).content, "m['Subject'] + m.get_content()"),
              "注文日本\r\n");
}

// A server that refuses longer lines than the standard allows. Its programs look for the user that
// their package would have made.
class StrictServer {
public:
    // Runs Exim in the foreground as an ordinary user. The preloaded nss_wrapper answers user and
    // group lookups from the two files given here, so the system's own accounts need no entry for
    // it. The words between @ signs differ from run to run and are filled in when the server
    // starts.
    testing::AssertionResult Start() {
        const std::string user = "Debian-exim:x:@UID@:@GID@::/:\n@USER@:x:@UID@:@GID@::/:\n";
        return server_.Start(
            {.arguments = {"exim4", "-C", "@FOLDER@/conf", "-bdf"},
             .environment = {"LD_PRELOAD=libnss_wrapper.so", "NSS_WRAPPER_PASSWD=@FOLDER@/passwd",
                             "NSS_WRAPPER_GROUP=@FOLDER@/group"},
             .files = {{"conf", kConfiguration},
                       {"passwd", user},
                       {"group", "Debian-exim:x:@GID@:\n@GROUP@:x:@GID@:\n"}},
             .ordinaryUser = true});
    }
    int Port() const { return server_.Port(); }
    // The only mail in its queue, which is then empty. The server keeps each header behind its
    // length and a letter.
    std::string TakeMail() const {
        // Unpacking into [head] and [body] fails unless the spool holds exactly one mail, which is
        // why both files are removed at the end. In the header file the headers follow the first
        // blank line: for "004X a:b" and a line feed, the number covers the 4 bytes after the
        // blank. The first line of the body file is Exim's own and is cut off.
        return server_
            .Run({"python3", "-c", R"(
import glob, os, re, sys
[head], [body] = glob.glob('spool/input/*-H'), glob.glob('spool/input/*-D')
rest, mail = open(head, 'rb').read().split(b'\n\n', 1)[1], b''
while found := re.match(rb'(\d+). ', rest):
    end = found.end() + int(found[1])
    mail, rest = mail + rest[found.end():end], rest[end:]
sys.stdout.buffer.write(mail + b'\n' + open(body, 'rb').read().split(b'\n', 1)[1])
os.remove(head), os.remove(body))"})
            .output;
    }

private:
    // With queue_only the mail stays in the spool, where TakeMail finds it. Each recipient is
    // accepted, and the check after DATA refuses a message with a line of more than 998 bytes.
    static constexpr char kConfiguration[] = R"(
primary_hostname = localhost
exim_user = @USER@
exim_group = @GROUP@
spool_directory = @FOLDER@/spool
log_file_path = @FOLDER@/%s.log
pid_file_path = @FOLDER@/pid
local_interfaces = 127.0.0.1
daemon_smtp_ports = @PORT@
tls_advertise_hosts =
keep_environment =
queue_only = true
acl_smtp_rcpt = accept
acl_smtp_data = check_data
begin acl
check_data:
  deny message = The line is too long
       condition = ${if > {$max_received_linelength}{998}}
  accept
)";

    peers::Server server_;
};

// The transfer encoding must suit the text. A short line with umlauts can go as 8bit, a long ASCII
// line needs quoted-printable, a long line of mostly other letters base64, and ASCII of up to 998
// bytes needs none.
TEST(SmtpTest, AStrictServerTakesAnyText) {
    // The first line has 7 + 200 * 16 + 2 = 3209 bytes without a blank. Its "=" and the full stop
    // that starts the next line would be damaged by careless encoding.
    const std::string order = "ISA*00*" + Repeat("PO1*1*5*EA*9.95~", 200) + "=.\r\n.x\r\n";
    const std::string greek = Repeat("Παραγγελία ", 200) + ".", umlauts = "Grüße\r\n..\r\n";
    const std::string tooLong =
        "161 A line is longer than the 998 bytes that its transfer encoding carries.";
    const struct {
        std::string text, setting, encoding;  // or the outcome
        bool onlyHtmlMailer = false;
    } cases[] = {
        {umlauts, "Charset=utf-8", "8bit"},
        {order, "", "quoted-printable"},
        {greek, "Charset=utf-8", "base64"},
        {std::string(998, 'x'), "", "None"},
        {"short", "Charset=utf-8", "None"},
        {umlauts, "MessageTextEncoding=2", "base64", true},
        {order, "MessageTextEncoding=0", tooLong, true},
        {order, "MessageTextEncoding=3", tooLong, true},
    };
    StrictServer server;
    ASSERT_TRUE(server.Start());
    const auto check = [&](const std::string& outcome, const std::string& text,
                           const std::string& encoding) {
        // For a failed sending the encoding column holds the expected outcome, and there is no
        // mail to take from the server.
        if (outcome != "0") {
            EXPECT_EQ(outcome, encoding);
            return;
        }
        const std::string mail = server.TakeMail();
        // Pure ASCII without a Content-Type goes out with no MIME headers at all, so Python prints
        // None for the version too.
        const bool isPlain = encoding == "None" && !Contains(mail, "Content-Type");
        // Line ends at the end of the text are left out of the comparison on both sides, as are
        // all CRs.
        const std::string_view content =
            std::string_view(text).substr(0, text.find_last_not_of("\r\n") + 1);
        EXPECT_EQ(
            ReadWithPython(mail,
                           "f\"{m['MIME-Version']} {m['Content-Transfer-Encoding']}\\n\""
                           ".encode() + m.get_payload(decode=True).rstrip().replace(b'\\r', b'')"),
            (isPlain ? "None " : "1.0 ") + encoding + "\n" + WithoutCr(content));
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text.substr(0, 9) + " " + c.setting);
        // MessageTextEncoding is tried with the HTML mailer alone, which here also gets fixed
        // encodings that cannot carry the text.
        if (!c.onlyHtmlMailer) {
            SmtpHost smtp(server.Port());
            smtp.Config(c.setting);
            smtp.Set(SMTP_(MESSAGE_TEXT), c.text);
            check(smtp.Send(), c.text, c.encoding);
        }
        HtmlHost mailer(server.Port());
        mailer.Config(c.setting);
        mailer.Set(HTML_(MESSAGE_TEXT), c.text);
        // When left to choose, the HTML mailer takes quoted-printable wherever the other host
        // would pick any encoding. The Greek text is base64 from one and quoted-printable from the
        // other.
        check(mailer.Send(), c.text,
              c.onlyHtmlMailer || c.encoding == "None" ? c.encoding : "quoted-printable");
    }
    // Headers are folded where they have blanks.
    SmtpHost smtp(server.Port());
    // Together 60 * 38 + 5 = 2285 bytes, far more than one line may have, but with a blank after
    // each id where the header can be folded. Unfolding must give back the same text.
    const std::string references = Repeat("<a-long-message-id@mail.example.test> ", 60) + "<b@x>";
    smtp.Set(SMTP_(OTHER_HEADERS), "References: " + references + "\r\nX-Last: x");
    EXPECT_EQ(smtp.Send(), "0");
    EXPECT_EQ(ReadWithPython(server.TakeMail(),
                             "''.join((m['References'] + m['X-Last']).splitlines()).encode()"),
              references + "x");
    // With "Subject: " in front the line has 1007 bytes, and the value has no blank to fold at.
    // Even on a line of its own, behind the blank that folding needs, it would have 999.
    smtp.Set(SMTP_(SUBJECT), std::string(998, 'x'));
    EXPECT_EQ(smtp.Send(), "161 SMTP protocol error. 550 The line is too long.");
    smtp.Set(SMTP_(SUBJECT), "");
    // What the host says of the body holds, and this server refuses it.
    smtp.Set(SMTP_(MESSAGE_TEXT), order);
    // With a content type from the caller the body is not encoded on its own account, so its line
    // of 3209 bytes goes out as it is.
    smtp.Set(SMTP_(OTHER_HEADERS), "Content-Type: application/edi-x12");
    EXPECT_EQ(smtp.Send(), "161 SMTP protocol error. 550 The line is too long.");
    HtmlHost mailer(server.Port());
    // The attachment is given in hexadecimal: 999 times the letter A, one byte more than a line
    // may have. Encoding 3 does not break lines, so the client refuses it itself.
    mailer.Config("AttachmentText[0]=" + Repeat("41", 999));
    mailer.Config("AttachmentEncoding[0]=3");
    EXPECT_EQ(mailer.Send(), tooLong);
    // Sent as they are, these would arrive as something else.
    for (const char* bytes : {"410A42", "410D42", "410D0A420D"}) {
        // The bytes are A LF B, then A CR B, then A CRLF B CR. The last has one proper line break
        // and must still be refused for the CR at its end.
        mailer.Config(std::string("AttachmentText[0]=") + bytes);
        for (const char* encoding : {"0", "3", "4"}) {
            mailer.Config(std::string("AttachmentEncoding[0]=") + encoding);
            EXPECT_EQ(
                mailer.Send(),
                "161 The attachment has a lone CR or LF, which its transfer encoding does not "
                "carry.");
        }
    }
    // With a full CRLF between the letters the same encoding, still 4 from the loop, is accepted.
    mailer.Config("AttachmentText[0]=410D0A42");
    EXPECT_EQ(mailer.Send(), "0");
}

TEST(SmtpTest, SpeaksEachCommand) {
    // The refused EHLO forces the older HELO. The answer to EXPN starts with a preliminary 150,
    // which must be skipped, and then spreads over two lines.
    const Dialogue server = Dialogue::Smtp({{"EHLO", "500 no\r\n"},
                                            {"EXPN", "150 wait\r\n250-a@x\r\n250 b@x\r\n"},
                                            {"VRFY", "250 <real@x> \r\n"}});
    SmtpHost smtp(server.Port());
    Lines members, progress;
    smtp.on[SMTP_(ON_EXPAND)] = [&](void** values) { members.push_back(TextOf(values[0])); };
    smtp.on[SMTP_(ON_TRANSFER)] = [&](void** values) {
        progress.push_back(std::to_string(*static_cast<std::int64_t*>(values[1])) + "/" +
                           std::to_string(QUORVELEDI_TO_INT(values[2])));
    };
    ASSERT_EQ(smtp.Try(SMTP_(DO_EXPAND), "list@x"), "0");
    EXPECT_EQ(members, (Lines{"a@x", "b@x"}));
    smtp.Set(SMTP_(RETURN_PATH), "<bounce@x>");
    smtp.Set(SMTP_(MESSAGE_RECIPIENT_OPTIONS), "NOTIFY=NEVER", 0);
    // The leading break again makes this the whole header. Its line starts with a full stop, which
    // must be doubled in headers just as in the text.
    smtp.Set(SMTP_(OTHER_HEADERS), "\r\n.Odd: 1");
    ASSERT_EQ(smtp.Try(SMTP_(DO_SEND_TO_TERMINAL_AND_MAILBOX)), "0");
    ASSERT_EQ(smtp.Try(SMTP_(DO_VERIFY), "alias@x"), "0");
    // The address that the server gave for the alias is added to the recipients.
    EXPECT_EQ(smtp.Text(SMTP_(TO)), "to@example.test, <real@x>");
    ASSERT_EQ(smtp.Try(SMTP_(DO_VERIFY), "alias"), "0");
    EXPECT_EQ(smtp.Set(SMTP_(COMMAND), "auth PLAIN abcd"), 0);
    // The credentials are hidden in the trace, even with the command in small letters, while the
    // server hears them in full.
    EXPECT_TRUE(Contains(smtp.trace, "0 auth **********\n"));
    EXPECT_EQ(server.Heard(),
              "|EHLO me\r\nHELO me\r\nEXPN list@x\r\nRSET\r\nSAML FROM:<bounce@x>\r\n"
              "RCPT TO:<to@example.test> NOTIFY=NEVER\r\nDATA\r\n..Odd: 1\r\n\r\ntext\r\n.\r\n"
              "VRFY alias@x\r\nVRFY alias\r\nauth PLAIN abcd\r\n");

    progress.clear();
    smtp.Set(SMTP_(MESSAGE_TEXT), std::string(10000, 'a'));
    // A change of the text during the transfer must not reach the mail under way: the progress
    // still adds up to the 10000 bytes it started with.
    smtp.on[SMTP_(ON_START_TRANSFER)] = [&](void**) { smtp.Set(SMTP_(MESSAGE_TEXT), "next"); };
    ASSERT_EQ(smtp.Try(SMTP_(DO_SEND_TO_TERMINAL)), "0");
    // Progress is told per block of 8192 bytes, with the percentage cut off: 8192 of 10000 is
    // 81.92, so 81.
    EXPECT_EQ(progress, (Lines{"8192/81", "10000/100"}));
    // The empty return path is valid in SMTP and must be sent as "<>", not replaced by the sender.
    smtp.Set(SMTP_(RETURN_PATH), "<>");
    ASSERT_EQ(smtp.Try(SMTP_(DO_SEND_TO_TERMINAL)), "0");
    EXPECT_TRUE(Contains(server.Heard(), "SEND FROM:<bounce@x>\r\n"));
    EXPECT_TRUE(Contains(server.Heard(), "SEND FROM:<>\r\n"));
}

TEST(SmtpTest, RefusesABadMessageBeforeTheServerHearsOfIt) {
    const std::string lineBreak = "161 Line break in a command.";
    const std::string endLine = "161 The message contains the end-of-data line.";
    // The values with line breaks would add commands of their own to the session. MESSAGE_BYTES
    // differs from the message text in that a line with a lone full stop is refused, not doubled.
    // It counts at the very start, after a bare LF and without a line end behind it.
    const struct {
        int property;
        std::string value, outcome;
    } cases[] = {
        {SMTP_(FROM), "", "164 Please specify a sender (From)."},
        {SMTP_(TO), "", "165 Please specify a recipient (To)."},
        {SMTP_(TO), "Jane Doe", "165 Please specify a recipient (To)."},
        {SMTP_(RETURN_PATH), "a@x>\r\nRCPT TO:<b@x", lineBreak},
        {SMTP_(MESSAGE_RECIPIENT_ADDRESS), "a@x>\nRCPT TO:<b@x", lineBreak},
        {SMTP_(MESSAGE_RECIPIENT_OPTIONS), "\rQUIT", lineBreak},
        {SMTP_(MESSAGE_BYTES), "a\r\n.\r\nQUIT", endLine},
        {SMTP_(MESSAGE_BYTES), "a\n.", endLine},
        {SMTP_(MESSAGE_BYTES), ".\r\n", endLine},
    };
    const Dialogue server = Dialogue::Smtp();
    for (const auto& c : cases) {
        SmtpHost smtp(server.Port());
        smtp.SetBytes(c.property, c.value);
        EXPECT_EQ(smtp.Send(), c.outcome) << c.value;
    }
    SmtpHost smtp(server.Port());
    smtp.Config("Hello=me\r\nMAIL FROM:<x>");
    EXPECT_EQ(smtp.Send(), lineBreak);
    // One server serves all the cases, so this shows that not one of them got as far as the sender
    // command.
    EXPECT_FALSE(Contains(server.Heard(), "MAIL"));
}

TEST(SmtpTest, OnlyAnAcceptedMessageIsASuccess) {
    // A mail counts as sent only with a complete positive answer to its end. A 250 in reply to
    // DATA, a 354 after the text and a "250-" line whose last line never comes are all failures.
    // Trouble at QUIT comes after the acceptance and changes nothing.
    const struct {
        std::string line, answer, outcome;
        bool staysConnected;
    } cases[] = {
        {"EHLO", "421 busy\r\n<close>", "161 SMTP protocol error. 421 busy.", false},
        {"RSET", "421 idle\r\n<close>", "161 SMTP protocol error. 421 idle.", false},
        {"RCPT", "550 no\r\n", "161 SMTP protocol error. 550 no.", true},
        {"DATA", "250 ok\r\n", "161 SMTP protocol error. 250 ok.", true},
        {"<end of data>", "354 more\r\n", "161 SMTP protocol error. 354 more.", false},
        {"<end of data>", "250-almost\r\n<close>", "301 Interrupted.", false},
        {"QUIT", "500 no\r\n", "0", false},
        {"QUIT", "<close>", "0", false},
    };
    for (const auto& c : cases) {
        const Dialogue server = Dialogue::Smtp({{c.line, c.answer}});
        SmtpHost smtp(server.Port());
        EXPECT_EQ(smtp.Send(), c.outcome) << c.line;
        // A refused recipient or DATA leaves a usable session. After 421, or a wrong answer to the
        // end of the data, the connection is given up.
        EXPECT_EQ(smtp.IsConnected(), c.staysConnected) << c.line;
    }
}

// The server refuses the mail while the client is still writing it, then closes. The client's
// write fails, but it must report the waiting 552 and not just a broken connection.
TEST(SmtpTest, TellsWhyTheServerClosesInTheMiddleOfAMessage) {
    const peers::ScriptedPeer server({.onConnection = [](auto& client) {
        // The greeting and four answers, each followed by reading one command. The last command
        // read is DATA, which gets the 354 below.
        for (const char* answer : {"220 \r\n", "250 \r\n", "250 \r\n", "250 \r\n", "250 \r\n"}) {
            client.Send(answer);
            client.ReadThrough("\r\n");
        }
        client.Send("354 go\r\n");
        // Reads no further than the first blank line, so most of the 30 million bytes are still
        // unsent when the refusal goes out.
        client.ReadThrough("\r\n\r\n");
        client.Send("552 too large\r\n");
    }});
    SmtpHost smtp(server.Port());
    smtp.SetBytes(SMTP_(MESSAGE_BYTES), std::string(30'000'000, 'x'));  // more than any buffer
    EXPECT_EQ(smtp.Send(), "161 SMTP protocol error. 552 too large.");
    EXPECT_FALSE(smtp.IsConnected());
}

// Needs no server, since neither reset opens a connection. The first puts settings back to their
// defaults but keeps the message and the certificate store password; the second empties the
// message.
TEST(SmtpTest, ResetKeepsTheMessageAndResetHeadersEmptiesIt) {
    SmtpHost smtp(2525);
    smtp.Config("SendRSET=False");
    smtp.Set(SMTP_(SSL_CERT_STORE_PASSWORD), "kept");
    EXPECT_EQ(smtp.Try(SMTP_(DO_RESET)), "0");
    // Without "=" the call reads the setting. It was False before the reset.
    EXPECT_EQ(smtp.Config("SendRSET"), "True");
    EXPECT_EQ(smtp.Number(SMTP_(MAIL_PORT)), 25);
    EXPECT_EQ(smtp.Number(SMTP_(TIMEOUT)), 60);
    EXPECT_EQ(smtp.Text(SMTP_(SSL_CERT_STORE_PASSWORD)), "kept");
    EXPECT_TRUE(Contains(smtp.Text(SMTP_(MESSAGE_HEADERS_STRING)), "Message-Id: *\r\n"));
    EXPECT_EQ(smtp.Text(SMTP_(MESSAGE_HEADER_VALUE), 0), "to@example.test");
    EXPECT_EQ(smtp.Try(SMTP_(DO_RESET_HEADERS)), "0");
    EXPECT_EQ(smtp.Text(SMTP_(TO)) + smtp.Text(SMTP_(FROM)) + smtp.Text(SMTP_(MESSAGE_TEXT)), "");
}

}  // namespace
