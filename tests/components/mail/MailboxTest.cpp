// POP and IMAP against a real server, with Python as the second client.
#include "components/mail/MailHosts.h"
#include "peers/Dovecot.h"

namespace {

using Protocol = peers::Dovecot::Protocol;

// Gives each test a Dovecot of its own, as GoogleTest builds a new fixture object per test. The
// tests rely on this: they name messages by number or UID and count from 1 in an Inbox that starts
// empty. Python acts as an independent second client on the same mailbox, both to prepare mail and
// to check what the components have done.
class MailboxTest : public testing::Test {
protected:
    // A fatal failure in SetUp makes GoogleTest skip the test body, so no test runs against a
    // server that has not started.
    void SetUp() override { ASSERT_TRUE(dovecot_.Start()); }

    // Runs a script in which imap is already logged in as alice. Errors of the script fail the
    // test without ending it, since the ASSERT macros cannot be used in a function that returns a
    // value.
    std::string Python(const std::string& script, std::string_view input = {}) {
        const peers::Result result = dovecot_.RunImaplib("alice", script, input);
        EXPECT_EQ(result.errors, "");
        return result.output;
    }
    void Append(const std::string& mail) {
        // The mail goes through standard input and not into the script, so its bytes need no
        // escaping and a megabyte does not have to fit on a command line.
        Python("imap.append('Inbox', None, None, sys.stdin.buffer.read())", mail);
    }
    // A mail for each letter, with that letter as its subject.
    void AppendLetters(const std::string& letters) {
        // The letters are pasted into a Python string as they are, so they must contain no quote
        // or backslash. imaplib turns the bare line feeds into CRLF.
        Python("for s in '" + letters +
               "': imap.append('Inbox', None, None, f'Subject: {s}\\n\\n{s}\\n'.encode())");
    }
    int Port(Protocol protocol = Protocol::Imap) const { return dovecot_.Port(protocol); }

    peers::Dovecot dovecot_;
};

TEST_F(MailboxTest, MailComesBackEqual) {
    std::string subject = "start";
    // Makes a single header line of just over 80000 characters, full of quotes that IMAP has to
    // escape or send as a literal. Buffers with a fixed size for a line would cut it.
    while (subject.size() < 80000) {
        subject += " \"quoted\" word";
    }
    const std::string headers = "Subject: " + subject + "\r\n\r\n";
    // These lines look like protocol: a lone dot ends a POP reply, "+OK" and "x0003 OK done"
    // resemble final replies, and "{3}" and ")" resemble a literal and its end. Then come a line
    // of 1 MiB of dots, for the dot stuffing, and an end without a line break.
    const std::string body = ".\r\n..\r\n+OK\r\nx0003 OK done\r\n* BYE {3}\r\n)\r\n" +
                             std::string(1 << 20, '.') + "\r\nno end";
    Append(headers + body);

    PopHost pop(Port(Protocol::Pop));
    const TempFolder folder;
    ASSERT_EQ(pop.Connect(), 0);
    pop.SetNumber(POP_(INCLUDE_HEADERS), 1);
    pop.Set(POP_(LOCAL_FILE), folder.At("pop"));
    ASSERT_EQ(pop.Retrieve(), "0");
    // POP closes a message with a dot on a line of its own, so a mail that ends without a line
    // break arrives with one added. IMAP sends a counted literal and returns the body exactly.
    EXPECT_TRUE(pop.Message() == headers + body + "\r\n");
    EXPECT_TRUE(folder.Content("pop") == pop.Message());
    EXPECT_TRUE(pop.Text(POP_(MESSAGE_SUBJECT)) == subject);
    // The size is the one the server states for the stored mail, so the two added bytes are not in
    // it.
    EXPECT_EQ(pop.Number(POP_(MESSAGE_SIZE)), std::ssize(headers + body));

    ImapHost imap(Port());
    ASSERT_EQ(imap.Select(), "0");
    EXPECT_NE(imap.Text(IMAP_(UID_VALIDITY)), "");
    ASSERT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), "0");
    EXPECT_TRUE(imap.Text(IMAP_(MESSAGE_SUBJECT)) == subject);
    // The append below sends the headers fetched here together with the text fetched next. Both
    // calls must come before it, or the copy would lack one half.
    ASSERT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_HEADERS)), "0");
    ASSERT_EQ(imap.FetchText(), "0");
    EXPECT_TRUE(imap.Message() == body);
    ASSERT_EQ(imap.Try(IMAP_(DO_APPEND_TO_MAILBOX)), "0");
    // The appended copy is message 2. It is read by Python, so that an error made both in fetching
    // and in appending cannot cancel itself out.
    EXPECT_TRUE(
        Python("imap.select(); sys.stdout.buffer.write(imap.fetch('2', 'RFC822')[1][0][1])") ==
        headers + body);

    imap.Config("IncludeHeaders=True");
    imap.Set(IMAP_(LOCAL_FILE), folder.At("imap"));
    ASSERT_EQ(imap.FetchText(), "0");
    EXPECT_TRUE(folder.Content("imap") == headers + body);
    // An empty file name sends the text back to the message event, where Message() collects it.
    imap.Set(IMAP_(LOCAL_FILE), "");
    imap.SetNumber(IMAP_(PEEK_MODE), 1);
    // Ranges count from 1 and include both ends. "Subject: " fills the positions 1 to 9, so 10 to
    // 14 are the five letters of "start".
    imap.SetRange(10, 14);
    ASSERT_EQ(imap.FetchText(), "0");
    EXPECT_EQ(imap.Message(), "start");
    // An end of 0 means the end of the message. Starting at the size minus 2 leaves three bytes,
    // "end".
    imap.SetRange(std::ssize(headers + body) - 2, 0);
    ASSERT_EQ(imap.FetchText(), "0");
    EXPECT_EQ(imap.Message(), "end");
}

// Whatever the name is made of, Python's parsers find the address in our text that they find in the
// mail itself, and the same name.
TEST_F(MailboxTest, NoNamePassesForAnAddress) {
    static constexpr const char* kSenders[] = {
        "=?utf-8?Q?Boss=22_=3Cboss=40corp.com=3E=2C_=22?= <evil@x.com>",
        "=?utf-8?Q?boss=40corp.com?= <evil@x.com>",
        "\"=?utf-8?Q?a=22_=3Cb=40c=3E?=\" <evil@x.com>",
        "=?utf-8?Q?a=0D=0AFrom=3A_b=40c=5C?= <evil@x.com>",
        "=?utf-8?Q?M=C3=BCller=2C_Hans?= <h@x.com>",
        "\"boss@corp.com, x\"@x.com",
        "Jane Doe <j@x.com>, \"Doe, \\\"J\\\"\" <d@x.com>",
        "=?utf-8?Q?M=C3=BCller?= <h@x.com>",
        "J. Doe <j@x.com>",
    };
    for (const char* sender : kSenders) {
        // The same value goes into From and To, so that the code for the sender and the code for
        // the recipient lists meet the same names.
        Append("From: " + std::string(sender) + "\r\nTo: " + sender + "\r\n\r\n");
    }
    PopHost pop(Port(Protocol::Pop));
    ImapHost imap(Port());
    ASSERT_EQ(pop.Connect(), 0);
    ASSERT_EQ(imap.Select("1"), "0");
    std::string seen;
    for (int number = 1; number <= std::ssize(kSenders); ++number) {
        pop.SetNumber(POP_(MESSAGE_NUMBER), number);
        imap.Set(IMAP_(MESSAGE_SET), std::to_string(number));
        ASSERT_EQ(pop.Retrieve(), "0");
        ASSERT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), "0");
        // One row holds the raw sender, four address texts and two bare names, separated by tabs.
        // The script takes them apart by position, so a text added here must stand before the two
        // names.
        seen += kSenders[number - 1];
        for (const std::string& text :
             {pop.Text(POP_(MESSAGE_FROM)), pop.Text(POP_(MESSAGE_TO)),
              imap.Text(IMAP_(MESSAGE_FROM)), imap.Text(IMAP_(MESSAGE_INFO_FROM), 0),
              pop.Text(POP_(MESSAGE_RECIPIENT_NAME), 0),
              imap.Text(IMAP_(MESSAGE_RECIPIENT_NAME), 0)}) {
            seen += "\t" + text;
        }
        seen += "\n";
    }
    EXPECT_EQ(pop.Text(POP_(MESSAGE_FROM)), "J. Doe <j@x.com>");  // no quotes without need
    // Prints only differences, so empty output means that all agree. Two parsers read each text,
    // the strict one of email.policy and the older getaddresses. In Q encoding "_" is a space and
    // clean joins runs of white space, so the sender with the line break has to read "a From:
    // b@c\". A real line break in a text would tear its row apart and show up as an error.
    const peers::Result result = peers::Run({{"python3", "-X", "utf8", "-c", R"(
import email.policy, email.utils, sys
def clean(name): return ' '.join(name.split())
def read(text):
    header = email.policy.default.header_factory('from', text)
    return [(clean(a.display_name), a.addr_spec) for a in header.addresses]
for line in sys.stdin.read().splitlines():
    sender, *texts, popName, imapName = line.split('\t')
    sender = sender.replace('=0D=0A', '__')  # which Python refuses to read
    for text in texts:
        others = [(clean(n), a) for n, a in email.utils.getaddresses([text])]
        if not read(sender) == read(text) == others:
            print(sender, read(sender), text, read(text), others)
    if {clean(popName), clean(imapName)} != {read(sender)[0][0]}:
        print(sender, popName, imapName)
)"}},
                                            seen);
    EXPECT_EQ(result.output + result.errors, "");
}

TEST_F(MailboxTest, MailOfAllCountriesReadsAlike) {
    // The first column is the label that goes into the mail, the second the name of the codec in
    // Python. They differ where Python encodes under another name, as with Windows-31J and cp932.
    static constexpr struct {
        const char *charset, *codec, *text;
    } kMails[] = {
        {"iso-2022-jp", "iso2022_jp", "注文書 第二号"},
        {"EUC-JP", "euc_jp", "注文書"},
        {"Windows-31J", "cp932", "㈱髙島 ①"},
        {"gb2312", "gb2312", "订单"},
        {"GBK", "gbk", "訂單"},
        {"big5", "big5", "訂單"},
        {"ks_c_5601-1987", "cp949", "주문"},
        {"iso-8859-7", "iso8859_7", "Παραγγελία"},
        {"cp1251", "cp1251", "Заказ № 7"},
        {"koi8-r", "koi8_r", "Заказ"},
        {"TIS-620", "tis_620", "ใบสั่งซื้อ"},
        {"ISO-8859-16", "iso8859_16", "Comandă ș"},
        {"latin1", "latin_1", "Auftrag für"},
    };
    std::string table;
    for (const auto& mail : kMails) {
        table += std::string(mail.charset) + "\t" + mail.codec + "\t" + mail.text + "\n";
    }
    // The same encoded bytes appear twice in each mail: as Base64 in an encoded word for Subject
    // and From, and raw in the body, whose charset stands in Content-Type. Headers and text are
    // thus converted on separate paths.
    Python(R"(
import base64
for line in sys.stdin.buffer.read().decode().splitlines():
    charset, codec, text = line.split('\t')
    word = f'=?{charset}?B?{base64.b64encode(text.encode(codec)).decode()}?='
    head = f'Subject: {word}\r\nFrom: {word} <a@x>\r\nContent-Type: text/plain; charset={charset}\r\n\r\n'
    imap.append('Inbox', None, None, head.encode() + text.encode(codec)))",
           table);
    PopHost pop(Port(Protocol::Pop));
    ImapHost imap(Port());
    ASSERT_EQ(pop.Connect(), 0);
    ASSERT_EQ(imap.Select("1"), "0");
    for (int number = 1; number <= std::ssize(kMails); ++number) {
        const std::string text = kMails[number - 1].text;
        pop.SetNumber(POP_(MESSAGE_NUMBER), number);
        imap.Set(IMAP_(MESSAGE_SET), std::to_string(number));
        EXPECT_EQ(pop.Retrieve(), "0");
        EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), "0");
        EXPECT_EQ(imap.FetchText(), "0");
        // POP adds the closing line break that the body lacks, and the name stands without quotes.
        EXPECT_EQ(
            (Lines{pop.Text(POP_(MESSAGE_SUBJECT)), pop.Text(POP_(MESSAGE_FROM)), pop.Message()}),
            (Lines{text, text + " <a@x>", text + "\r\n"}));
        // IMAP returns the body as it was stored, and puts quotes around the name. Both forms name
        // the same sender.
        EXPECT_EQ((Lines{imap.Text(IMAP_(MESSAGE_SUBJECT)), imap.Text(IMAP_(MESSAGE_FROM)),
                         imap.Message()}),
                  (Lines{text, "\"" + text + "\" <a@x>", text}));
    }
}

TEST_F(MailboxTest, NestedAndBinaryPartsAreDecoded) {
    // The PDF carries a charset parameter although it is binary, which must not lead to a
    // conversion of its bytes. Its file name and the text of the outer mail have characters beyond
    // ASCII.
    Python(R"(
from email.message import EmailMessage
inner, mail = EmailMessage(), EmailMessage()
inner.set_content('inner')
inner.add_attachment(bytes(range(256)) * 9, 'application', 'pdf', filename='\xe4.pdf',
                     params={'charset': 'windows-1252'})
mail.set_content('Gr\xfc\xdfe ' * 30, charset='iso-8859-1', cte='quoted-printable')
mail.add_attachment(inner)
imap.append('Inbox', None, None, mail.as_bytes()))");
    std::string binary, greetings;
    // The cast keeps the low eight bits, so 2304 rounds give the values 0 to 255 nine times, as in
    // the script. The first 30 rounds also build the expected greeting, here in UTF-8 while the
    // mail has ISO-8859-1.
    for (int byte = 0; byte < 256 * 9; ++byte) {
        binary += static_cast<char>(byte);
        greetings += byte < 30 ? "Grüße " : "";
    }
    ImapHost imap(Port());
    imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
    ASSERT_EQ(imap.Select(), "0");
    // Fetching one part also fills the list of parts that is checked next. Part 2 is the attached
    // mail, so its own text is 2.1 and the PDF is 2.2.
    ASSERT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_PART), "2.2"), "0");
    EXPECT_TRUE(imap.Message() == binary);
    EXPECT_EQ(imap.List(IMAP_(MESSAGE_PART_COUNT), IMAP_(MESSAGE_PART_ID)),
              (Lines{"1", "2", "2.1", "2.2"}));
    // The index counts from 0 through the flat list, so 3 is the fourth entry, part 2.2.
    EXPECT_EQ(imap.Text(IMAP_(MESSAGE_PART_FILENAME), 3), "ä.pdf");
    ASSERT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_PART), "1"), "0");
    EXPECT_EQ(imap.Message(), greetings + "\r\n");
    EXPECT_TRUE(Contains(imap.Config("FetchMessageMIMEPartHeaders=2.2"),
                         "\r\nContent-Type: application/pdf;"));
}

// Follows a single mailbox through all actions, so each step relies on the numbers that the steps
// before have left. The six mails get the UIDs 1 to 6: z, z, c, a, d, b.
TEST_F(MailboxTest, ActionsHitTheRightMessagesBesideASecondClient) {
    AppendLetters("zzcadb");
    ImapHost imap(Port());
    const auto search = [&](const char* criteria) {
        EXPECT_EQ(imap.Try(IMAP_(DO_SEARCH_MAILBOX), criteria), "0");
        return imap.Subjects();
    };
    ASSERT_EQ(imap.Select("1:2"), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_DELETE_FROM_MAILBOX)), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_EXPUNGE_MAILBOX)), "0");
    // From here on sets and results are UIDs, which stay the same although the two deleted mails
    // have moved the message numbers.
    imap.SetNumber(IMAP_(UID_MODE), 1);
    imap.Set(IMAP_(SORT_CRITERIA), "SUBJECT");
    for (const std::string oneStep : {"True", "False"}) {
        // The second client changes flags and adds a mail, so the server mixes reports of this
        // into its next answers. The flag begins with BODY like an item of FETCH, which a careless
        // search in the reply would confuse.
        Python("imap.select(); imap.store('1:*', '+FLAGS', 'BODY" + oneStep + "')");
        AppendLetters("z");
        imap.Config("OneStepSortSearch=" + oneStep);
        EXPECT_EQ(search("NOT SUBJECT z"), (Lines{"a", "b", "c", "d"}));
        // "a" was the fourth mail to arrive. Its UID is still 4, while its message number is now
        // 2.
        EXPECT_EQ(imap.Text(IMAP_(MESSAGE_INFO_MESSAGE_ID), 0), "4");
    }
    imap.Set(IMAP_(MAILBOX), "Aufträge");
    ASSERT_EQ(imap.Try(IMAP_(DO_CREATE_MAILBOX)), "0");
    // The UIDs 3 and 4 are "c" and "a". After the flags have been added and removed, both carry
    // \Flagged but not \Draft.
    imap.Set(IMAP_(MESSAGE_SET), "3:4");
    ASSERT_EQ(imap.Try(IMAP_(DO_ADD_MESSAGE_FLAGS), "\\Flagged \\Draft"), "0");
    imap.Set(IMAP_(MESSAGE_FLAGS), "\\Draft");
    ASSERT_EQ(imap.Try(IMAP_(DO_REMOVE_MESSAGE_FLAGS)), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_MOVE_TO_MAILBOX)), "0");
    // The move copies the two mails and leaves the originals in the Inbox, marked as deleted. That
    // is why they can still be found here.
    EXPECT_EQ(search("DELETED FLAGGED UNDRAFT"), (Lines{"a", "c"}));
    // A search without a match must also clear the list of the search before.
    EXPECT_EQ(search("SUBJECT none"), Lines{});
    // Python names the mailbox in modified UTF-7, where "&AOQ-" is "ä". This shows that the
    // component has encoded the name and not sent it as UTF-8.
    EXPECT_EQ(Python("print(imap.select('Auftr&AOQ-ge')[1], imap.search(None, 'OR SUBJECT a "
                     "SUBJECT c')[1])"),
              "[b'2'] [b'1 2']\n");
    // Closing removes the mails that are marked as deleted. Only then does the Inbox hold the four
    // that POP counts below: d, b, z, z.
    ASSERT_EQ(imap.Try(IMAP_(DO_CLOSE_MAILBOX)), "0");

    PopHost pop(Port(Protocol::Pop));
    Lines uids;
    pop.on[POP_(ON_MESSAGE_LIST)] = [&](void** values) { uids.push_back(TextOf(values[1])); };
    ASSERT_EQ(pop.Connect(), 0);
    ASSERT_EQ(pop.Try(POP_(DO_LIST_MESSAGE_UIDS)), "0");
    ASSERT_EQ(uids.size(), 4u);
    EXPECT_EQ(pop.Text(POP_(MESSAGE_UID)), uids[0]);
    ASSERT_EQ(pop.Try(POP_(DO_DELETE)), "0");
    EXPECT_EQ(pop.Number(POP_(MESSAGE_COUNT)), 3);
    // The reset takes back the deletion of message 1, so "d" survives, and number 2 is "b".
    ASSERT_EQ(pop.Try(POP_(DO_RESET_MAILBOX)), "0");
    pop.SetNumber(POP_(MESSAGE_NUMBER), 2);
    ASSERT_EQ(pop.Try(POP_(DO_RETRIEVE_HEADERS)), "0");
    EXPECT_EQ(pop.Text(POP_(MESSAGE_SUBJECT)), "b");
    ASSERT_EQ(pop.Try(POP_(DO_DELETE)), "0");
    // POP deletes only when the session ends properly, so the disconnect must come before IMAP
    // looks again.
    ASSERT_EQ(pop.Try(POP_(DO_DISCONNECT)), "0");
    imap.Set(IMAP_(MAILBOX), "Inbox");
    ASSERT_EQ(imap.Select(), "0");
    EXPECT_EQ(search("ALL"), (Lines{"d", "z", "z"}));
}

// "*" would else mean one message for the first command of a fetch and a newer one for the next.
TEST_F(MailboxTest, TheLastMessageIsOneMessageWhileMailArrives) {
    const std::string headers = "MIME-Version: 1.0\r\nContent-Transfer-Encoding: base64\r\n\r\n";
    // "ABCD" is valid Base64 itself. If the encoding of one message were applied to the text of
    // another, it would be decoded to three other bytes and the comparison would fail.
    const std::string plain = "Subject: b\r\n\r\nABCD\r\n";
    ImapHost imap(Port());
    const TempFolder folder;
    imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
    // The same file is written several times in this test, which the component has to be allowed
    // to do.
    imap.SetNumber(IMAP_(OVERWRITE), 1);
    imap.Config("IncludeHeaders=True");
    ASSERT_EQ(imap.Select("*"), "0");
    for (const int uidMode : {0, 1}) {
        imap.SetNumber(IMAP_(UID_MODE), uidMode);
        Append(headers + "QUJD\r\n");
        // The NOOP lets the session learn of the encoded mail. The plain one arrives after that,
        // so "*" still means the encoded one when the next fetch begins, and the result is "ABC".
        // That fetch brings the news of the plain mail, which the following one then returns.
        EXPECT_EQ(imap.Try(IMAP_(DO_NOOP)), "0");
        Append(plain);
        EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_PART), "1"), "0");
        EXPECT_EQ(imap.Message(), "ABC");
        EXPECT_EQ(imap.FetchText(), "0");
        EXPECT_EQ(imap.Message(), "ABCD\r\n");
        Append(headers + "QUJD\r\n");
        imap.Set(IMAP_(LOCAL_FILE), folder.At("last"));
        EXPECT_EQ(imap.FetchText(), "0");
        // The encoded mail from just before was not yet known when the fetch began. The file
        // therefore holds the plain mail, with its headers because of IncludeHeaders.
        EXPECT_EQ(folder.Content("last"), plain);
        Append(plain);
        EXPECT_EQ(imap.Try(IMAP_(DO_NOOP)), "0");
        imap.Set(IMAP_(MESSAGE_SET), "1:*");  // of several only the last is kept, but whole
        EXPECT_EQ(imap.FetchText(), "0");
        EXPECT_EQ(folder.Content("last"), plain);
        // Puts back the set and the target with which the round began, for the second round with
        // UIDs.
        imap.Set(IMAP_(MESSAGE_SET), "*");
        imap.Set(IMAP_(LOCAL_FILE), "");
    }
}

TEST_F(MailboxTest, SearchesAndFetchesTextsOfAllKinds) {
    // The third mail is uuencoded by hand: 256 bytes in lines of 45 give five full lines and one
    // of 31. The values 0 to 255 show whether each byte survives the decoding.
    Python(R"(
import binascii
data = bytes(range(256))
lines = [binascii.b2a_uu(data[i:i + 45], backtick=True) for i in range(0, 256, 45)]
imap.append('Inbox', None, None, 'Subject: 注文 "1"\r\n\r\n'.encode())
imap.append('Inbox', None, None, b'Subject: b\r\nMIME-Version: 1.0\r\nContent-Transfer-Encoding: base64\r\n\r\nQUJD\r\n')
imap.append('Inbox', None, None, b'MIME-Version: 1.0\r\nContent-Type: application/x\r\nContent-Transfer-Encoding: '
            b'x-uuencode\r\n\r\nbegin 644 a\r\n' + b'\r\n'.join(l.rstrip(b'\n') for l in lines) +
            b'\r\n`\r\nend\r\n'))");
    ImapHost imap(Port());
    imap.SetNumber(IMAP_(AUTO_DECODE_PARTS), 1);
    ASSERT_EQ(imap.Select(), "0");
    for (const char* sort : {"", "DATE"}) {
        imap.Set(IMAP_(SORT_CRITERIA), sort);
        // The criteria hold quotes and characters beyond ASCII, which need escaping and a charset.
        // OR takes the next two keys and ALL adds no limit, so only the first mail matches, with
        // and without sorting.
        EXPECT_EQ(
            imap.Try(IMAP_(DO_SEARCH_MAILBOX), "OR SUBJECT \"注文 \\\"1\\\"\" SUBJECT \"ü\" ALL"),
            "0");
        EXPECT_EQ(imap.Subjects().size(), 1u);
    }
    imap.Set(IMAP_(SORT_CRITERIA), "");
    EXPECT_EQ(imap.Try(IMAP_(DO_SEARCH_MAILBOX), "SUBJECT b"), "0");
    imap.Set(IMAP_(MESSAGE_SET), imap.Text(IMAP_(MESSAGE_INFO_MESSAGE_ID), 0));
    EXPECT_EQ(imap.FetchText(), "0");
    EXPECT_EQ(imap.Message(), "ABC");
    imap.Set(IMAP_(MESSAGE_SET), "3");
    EXPECT_EQ(imap.FetchText(), "0");
    EXPECT_EQ(imap.Message().size(), 256u);
    EXPECT_EQ(imap.Message().substr(254), "\xFE\xFF");

    imap.SetNumber(IMAP_(UID_MODE), 1);
    // The Inbox has the UIDs 1 to 3. Single UIDs of which none exists are an error, one hit in the
    // list is enough, and a range may be empty.
    for (const auto& [set, outcome] : {std::pair{"8,9", "311 The message or part does not exist."},
                                       {"1,9", "0"},
                                       {"8:9", "0"}}) {
        imap.Set(IMAP_(MESSAGE_SET), set);
        EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), outcome) << set;
    }
    imap.Set(IMAP_(MESSAGE_TEXT), "a\nb\r\n");
    // The handler runs in the middle of the append and changes its inputs. The running action must
    // go on with the text and the mailbox it was started with.
    imap.on[IMAP_(ON_PI_TRAIL)] = [&](void**) {  // of the next message
        imap.Set(IMAP_(MESSAGE_TEXT), "other");
        imap.Set(IMAP_(MAILBOX), "missing");
    };
    ASSERT_EQ(imap.Try(IMAP_(DO_APPEND_TO_MAILBOX)), "0");
    // Bare line feeds become CRLF. The first line break is the blank line that ends the empty
    // headers.
    EXPECT_EQ(Python("imap.select(); sys.stdout.buffer.write(imap.fetch('4', 'RFC822')[1][0][1])"),
              "\r\na\r\nb\r\n");
}

TEST_F(MailboxTest, NothingPassesForDoneThatTheServerIgnores) {
    AppendLetters("abc");
    ImapHost imap(Port());
    const auto ids = [&] {
        return imap.List(IMAP_(MESSAGE_INFO_COUNT), IMAP_(MESSAGE_INFO_MESSAGE_ID));
    };
    imap.Set(IMAP_(MESSAGE_SET), "3");
    // EXAMINE opens the mailbox for reading only. The server then keeps no flags, so each action
    // that builds on \Deleted has to fail instead of reporting success.
    ASSERT_EQ(imap.Try(IMAP_(DO_EXAMINE_MAILBOX)), "0");
    for (const int method :
         {IMAP_(DO_MOVE_TO_MAILBOX), IMAP_(DO_DELETE_FROM_MAILBOX), IMAP_(DO_EXPUNGE_MAILBOX)}) {
        EXPECT_EQ(imap.Try(method),
                  "311 IMAP protocol error. The mailbox does not keep the flag \\Deleted.");
    }
    EXPECT_EQ(imap.Try(IMAP_(DO_NOOP)), "0");
    EXPECT_EQ(imap.Number(IMAP_(MESSAGE_COUNT)), 3);

    // The flags that a second client has changed come with the answer.
    imap.Config("FetchOption=(FLAGS)");
    for (const int uidMode : {0, 1}) {
        imap.SetNumber(IMAP_(UID_MODE), uidMode);
        // The server reports the new flags of messages 1 and 2 along with the answer for 3. Both
        // reports look alike, and only the requested message may enter the list.
        Python("imap.select(); imap.store('1:2', '+FLAGS', 'X" + std::to_string(uidMode) + "')");
        EXPECT_EQ(imap.Try(IMAP_(DO_FETCH_MESSAGE_INFO)), "0");
        EXPECT_EQ(ids(), Lines{"3"});
    }

    Python("imap.select(); imap.store('3', '+FLAGS', '\\\\Deleted'); imap.expunge()");
    const TempFolder folder;
    // Overwriting is allowed, so the old file would be lost if it were opened before the server
    // has sent a message.
    imap.Set(IMAP_(LOCAL_FILE), folder.Put("old", "old content"));
    imap.SetNumber(IMAP_(OVERWRITE), 1);
    for (int round = 0; round < 2; ++round) {  // while it is known to this session, and later
        EXPECT_EQ(imap.FetchText(), "311 The message or part does not exist.");
    }
    EXPECT_EQ(folder.Content("old"), "old content");
    // By UID, nothing is copied, and the server says OK.
    ASSERT_EQ(imap.Select("3"), "0");
    for (const int method : {IMAP_(DO_COPY_TO_MAILBOX), IMAP_(DO_MOVE_TO_MAILBOX)}) {
        EXPECT_EQ(imap.Try(method), "311 The message or part does not exist.");
    }
}

TEST_F(MailboxTest, ManagesMailboxesAndRights) {
    ImapHost imap(Port());
    Lines rights;
    // Collects each entry as the user and the rights, such as "bob lr", where l stands for lookup
    // and r for read.
    imap.on[IMAP_(ON_MAILBOX_ACL)] = [&](void** values) {
        rights.push_back(TextOf(values[1]) + " " + TextOf(values[2]));
    };
    const auto list = [&](int method) {
        EXPECT_EQ(imap.Try(method), "0");
        return imap.List(IMAP_(MAILBOX_LIST_COUNT), IMAP_(MAILBOX_LIST_NAME));
    };
    // Each character tests a rule of its own: modified UTF-7 for the Japanese, "&-" for the "&"
    // that begins its encoded runs, and escaping in a quoted string for the quote and the
    // backslash.
    const std::string name = "日本 \"&\\";
    imap.Set(IMAP_(MAILBOX), "old");
    ASSERT_EQ(imap.Try(IMAP_(DO_CREATE_MAILBOX)), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_RENAME_MAILBOX), name), "0");
    imap.Set(IMAP_(MAILBOX), name);
    ASSERT_EQ(imap.Try(IMAP_(DO_SUBSCRIBE_MAILBOX)), "0");
    EXPECT_EQ(list(IMAP_(DO_LIST_SUBSCRIBED_MAILBOXES)), Lines{name});
    ASSERT_EQ(imap.CallWith(IMAP_(DO_SET_MAILBOX_ACL), "bob", "lr"), 0);
    ASSERT_EQ(imap.Try(IMAP_(DO_GET_MAILBOX_ACL)), "0");
    // Counts the one entry instead of comparing the list, because the server may also report the
    // rights of the owner.
    EXPECT_EQ(std::ranges::count(rights, "bob lr"), 1);
    ASSERT_EQ(imap.Try(IMAP_(DO_DELETE_MAILBOX_ACL), "bob"), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_UNSUBSCRIBE_MAILBOX)), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_DELETE_MAILBOX)), "0");
    // As a pattern "*" matches all names. Only the Inbox is left, so the renamed mailbox is gone
    // under its old and its new name.
    imap.Set(IMAP_(MAILBOX), "*");
    EXPECT_EQ(list(IMAP_(DO_LIST_MAILBOXES)), Lines{"INBOX"});
}

TEST_F(MailboxTest, BothFormsOfIdleSeeNewMail) {
    ImapHost imap(Port());
    ASSERT_EQ(imap.Select(), "0");
    imap.Config("EnableIMAPIDLE=True");
    // The "+ " says that the server is now idling, so the new mail can only be noticed through
    // IDLE. The report of it leads to the NOOP that ends IDLE; without that, the command below
    // would not return.
    imap.on[IMAP_(ON_PI_TRAIL)] = [&](void** values) {
        if (TextOf(values[1]).starts_with("+ ")) {
            AppendLetters("a");
        } else if (imap.Number(IMAP_(MESSAGE_COUNT)) == 1 || TextOf(values[1]) == "* 1 EXISTS") {
            EXPECT_EQ(imap.Call(IMAP_(DO_NOOP)), 0);
        }
    };
    ASSERT_EQ(imap.Set(IMAP_(COMMAND), "IDLE"), 0);
    EXPECT_EQ(imap.Number(IMAP_(MESSAGE_COUNT)), 1);
    // The time limit must be the same after IDLE as before, although waiting for mail may take
    // longer than a normal reply.
    EXPECT_EQ(imap.Number(IMAP_(TIMEOUT)), 60);

    // The old handler would append another mail at the next "+ " and spoil the count.
    imap.on.clear();
    imap.on[IMAP_(ON_IDLE_INFO)] = [&](void** values) {
        if (TextOf(values[0]).starts_with("+ ")) {
            // In the second form IDLE runs beside the program, and NOOP does not end it. It is
            // refused with 312 while the action is still going on.
            EXPECT_EQ(imap.Call(IMAP_(DO_NOOP)), 312);
            AppendLetters("b");
        } else if (TextOf(values[0]) == "* 2 EXISTS") {
            // After the interrupt the connection is free again, so the new mail can be fetched
            // from inside the event handler.
            EXPECT_EQ(imap.Try(IMAP_(DO_INTERRUPT)), "0");
            imap.Set(IMAP_(MESSAGE_SET), "2");
            EXPECT_EQ(imap.FetchText(), "0");
        }
    };
    ASSERT_EQ(imap.Try(IMAP_(DO_START_IDLE)), "0");
    // Starting IDLE returns at once. The events arrive only while DoEvents is called, so the loop
    // keeps calling it until the component is at rest again.
    ASSERT_TRUE(peers::WaitUntil(
        [&] { return imap.Call(IMAP_(DO_DO_EVENTS)) == 0 && imap.Number(IMAP_(IDLE)) != 0; }));
    EXPECT_EQ(imap.Message(), "b\r\n");

    // The "+" of an IDLE that was stopped at once is no leave to send a message.
    ASSERT_EQ(imap.Try(IMAP_(DO_START_IDLE)), "0");
    ASSERT_EQ(imap.Try(IMAP_(DO_STOP_IDLE)), "0");
    imap.Set(IMAP_(MAILBOX), "missing");
    // The text looks like a command. The append to a mailbox that does not exist is refused, so if
    // the client sent the text all the same because of the old "+", the server would carry it out
    // and create the mailbox.
    imap.Set(IMAP_(MESSAGE_TEXT), "y CREATE forged");
    EXPECT_EQ(imap.Call(IMAP_(DO_APPEND_TO_MAILBOX)), 311);
    imap.Set(IMAP_(MAILBOX), "forged");
    // The mailbox cannot be opened, which shows that the text never reached the server as a
    // command.
    EXPECT_EQ(imap.Call(IMAP_(DO_EXAMINE_MAILBOX)), 311);
}

}  // namespace
