/*
 * Checks how a mail message turns its fields into header text: address lists, encoded subjects and
 * names, message ids, and the stored form of the body. Fields are set first, then BuildHeaders
 * writes headerText, which is compared with a literal or handed to Python's email package as an
 * independent reader. Recipients and the sender's domain are shared by several headers, so a name
 * that is read wrongly can spoil more than one of them. The last test does the same for a CRAM-MD5
 * response.
 */
#include "mime/MailMessage.h"

#include <regex>

#include "mime/CramMd5.h"
#include "mime/MimeTestTools.h"
#include "mime/headers/CodePages.h"
#include "mime/headers/HeaderEncoding.h"

namespace {

TEST(AddressListTest, SplitsListsIntoNamesAndAddresses) {
    // A comma splits the list only outside quotes, comments and encoded words. A comment serves as
    // the name only if there is no other: j@x (Doe, Jane) takes it, Jane (work) <j@x> does not.
    // Text without an address stays as an entry with an empty one, shown as <>.
    static constexpr struct {
        std::string_view text, formatted;
    } kCases[] = {
        {"\"Doe, Jane\" <j@x>;b@x , Bob\r\n Ray<r@x>,",
         R"("Doe, Jane" <j@x>, b@x, "Bob Ray" <r@x>)"},
        {R"("a \"b\", \\" <j@x>)", R"("a \"b\", \\" <j@x>)"},
        {"j@x (Doe, Jane), Jane (j@x), Jane (work) <j@x>",
         R"("Doe, Jane" <j@x>, "Jane" <j@x>, "Jane" <j@x>)"},
        {"\"Jane\" j@x, b@y <c@z>, word", R"("Jane" <j@x>, "b@y" <c@z>, "word" <>)"},
        {R"("j d"@x, <"a>b"@x>)", R"("j d"@x, "a>b"@x)"},
        {"a@x (open, b@x", R"("open" <a@x>, b@x)"},
        // No stray parenthesis, quote or backslash costs a recipient.
        {"a@x (open, b@x (B)", R"("open" <a@x>, "B" <b@x>)"},
        {R"(a@x, "Jane <j@x>, b@x)", R"(a@x, "Jane" <j@x>, b@x)"},
        {"a@x (b (c), d), Sad :( <e@x>", R"("b (c), d" <a@x>, "Sad :" <e@x>)"},
        {R"(D\, J <a@x>, "B" <b@x>)", R"("D\\, J" <a@x>, "B" <b@x>)"},
        {"=?utf-8?Q?a,_b:?= <a@x>, =?, b@x", R"("=?utf-8?Q?a,_b:?=" <a@x>, "=?" <>, b@x)"},
        {"", ""},
    };
    AddressList list;
    // This entry is of another kind, so it must survive each Set for To and never show in the To
    // text.
    ASSERT_EQ(list.Add(" cc@x ", "", "NOTIFY=NEVER", kRecipientCc), 0);
    ByteString text;
    for (const auto& c : kCases) {
        ASSERT_EQ(list.Set(c.text, kRecipientTo) | list.Format(kRecipientTo, text), 0);
        EXPECT_EQ(text.View(), c.formatted);
    }
    // The last case emptied To, so cc@x is alone at index 0 and index 1 is out of range: removing
    // it must change nothing.
    list.Remove(1);
    EXPECT_EQ(list.CheckIndex(1), 432);
    EXPECT_EQ(list.At(0)->address.View(), "cc@x");
    list.Remove(0);
    EXPECT_EQ(list.Count(), 0);
}

// A look back, or ahead to the end, at every piece would take minutes.
TEST(AddressListTest, TakesLinearTime) {
    for (const char* piece : {" \"\"", "(", "(<>", "=?", "x=?a?Q?"}) {
        AddressList list;
        ASSERT_EQ(list.Set(Repeat(piece, 300'000) + ", b@x", kRecipientTo), 0);
        // All the repeated pieces together make one entry, and the address after the comma is
        // still found.
        ASSERT_EQ(list.Count(), 2) << piece;
        EXPECT_EQ(list.At(1)->address.View(), "b@x");
    }
}

TEST(MailMessageTest, ComposesTheHeadersInOrder) {
    MailMessage mail;
    // Joined with |, the codes give 0 only if each call gave 0. The bcc recipient must not appear
    // in the expected headers.
    ASSERT_EQ(mail.recipients.Set("to@x", kRecipientTo) |
                  mail.recipients.Set("cc@x", kRecipientCc) | mail.recipients.Set("bcc@x", 2) |
                  mail.EncodeHeaderText("\"a@b\" <me@here.org>"),
              0);
    mail.subject = ByteString("plain");
    mail.replyTo = ByteString("reply@x");
    mail.date = ByteString("yesterday");
    mail.messageId = ByteString("word");
    mail.dispositionNotificationTo = ByteString("d@x");
    mail.returnReceiptTo = ByteString("r@x");
    mail.priority = mail.importance = 2;
    mail.sensitivity = 3;
    mail.charset = ByteString("utf-8");
    // One header of each sort: X-A gets its space and keeps its continuation line, the line
    // without a colon passes as it is, X-B has no value and is dropped, and in X-C the é, bytes C3
    // A9, becomes w6k=. The empty line at the end must not end the headers early.
    mail.extraHeaders = ByteString("X-A:1\r\n\t2\r\nno colon\r\nX-B:\r\nX-C: é\r\n\r\n");
    ASSERT_EQ(mail.BuildHeaders(true), 0);
    EXPECT_EQ(mail.headerText.View(),
              "To: to@x\r\nFrom: \"a@b\" <me@here.org>\r\nSubject: plain\r\nReply-To: reply@x\r\n"
              "Date: yesterday\r\nMessage-Id: <word@here.org>\r\nCc: cc@x\r\n"
              "Disposition-Notification-To: d@x\r\nReturn-Receipt-To: r@x\r\nPriority: Urgent\r\n"
              "Importance: Normal\r\nSensitivity: Company-Confidential\r\nX-A: 1\r\n\t2\r\n"
              "no colon\r\nX-C: =?utf-8?B?w6k=?=\r\nMIME-Version: 1.0\r\n"
              "Content-Type: text/plain; charset=\"utf-8\"\r\n\r\n");

    // An empty first line makes the extra headers replace all the others, although the fields are
    // still set.
    mail.extraHeaders = ByteString("\r\nOnly: this");
    ASSERT_EQ(mail.BuildHeaders(true), 0);
    EXPECT_EQ(mail.headerText.View(), "Only: this\r\n\r\n");

    mail.ResetComposition();
    mail.extraHeaders = ByteString("content-type: a/b");
    // With false the Message-Id stays a bare * instead of being made. The given content-type
    // stands in for the usual one.
    ASSERT_EQ(mail.BuildHeaders(false), 0);
    EXPECT_TRUE(std::regex_match(
        mail.headerText.Data(),
        std::regex("Date: .* GMT\r\nMessage-Id: \\*\r\ncontent-type: a/b\r\n\r\n")));

    // The host's own replace what would be made.
    mail.charset.Clear();
    // Names are compared without regard to case, so Message-ID and date keep a second Message-Id
    // and Date from being written.
    mail.extraHeaders = ByteString("Message-ID: <a@x>\r\ndate: today");
    ASSERT_EQ(mail.BuildHeaders(true), 0);
    EXPECT_EQ(mail.headerText.View(), "Message-ID: <a@x>\r\ndate: today\r\n\r\n");
}

TEST(MailMessageTest, MakesAndCompletesMessageIds) {
    // A leading * asks for a new id, and the digits show the digest: 40 for SHA1, 32 for MD5 and
    // 64 for SHA256. Other ids are kept, with brackets or the domain of me@x added where they lack
    // them, and an empty one stays empty.
    static constexpr struct {
        const char *given, *algorithm, *pattern;
    } kCases[] = {
        {"*", "SHA1", "<[0-9a-f]{40}@x>"},
        {"*<old>", "MD5", "<[0-9a-f]{32}@x>"},
        {"*", "sha256", "<[0-9a-f]{64}@x>"},
        {"a@b", "", "<a@b>"},
        {"<a@b> (c)", "", "<a@b> \\(c\\)"},
        {"<a>", "", "<a@x>"},
        {"", "", ""},
    };
    for (const auto& c : kCases) {
        MailMessage mail;
        mail.from = ByteString("me@x (Me)");
        mail.messageId = ByteString(c.given);
        mail.messageIdAlgorithm = ByteString(c.algorithm);
        std::string_view id;
        ASSERT_EQ(mail.GetMessageId(id), 0);
        // Copied, because id is a view that the next call sets anew.
        const std::string first(id);
        EXPECT_TRUE(std::regex_match(first, std::regex(c.pattern))) << first;
        ASSERT_EQ(mail.GetMessageId(id), 0);
        // An id that was asked for with * differs on each call, and a given one stays the same.
        EXPECT_EQ(id != first, c.given[0] == '*');
    }
}

TEST(MailMessageTest, PythonReadsSubjectsAndNamesAsTheyWere) {
    const struct {
        const char* charset;  // none in the Japanese mode
        int codePage;
        std::string subject, name;
    } kCases[] = {
        {"utf-8", 0, "Re: " + Repeat("Grüße \"aus\" Köln, ", 9) + "end", "Müller, Jörg \"JM\""},
        {"utf-8", 0, Repeat("中", 200), "中 文"},
        {"iso-8859-1", 1252, "café  à la carte", "Zoë <x@y>"},
        {"", 932, "Re: " + Repeat("注文の 確認, ", 9) + "No.1", "能登 表, A"},
    };
    for (const auto& c : kCases) {
        ByteString subject;
        ByteString name;
        // The cases are written in UTF-8, but the message expects text in its own charset, so it
        // is converted first.
        ASSERT_EQ(ConvertCodePage(c.subject, 0, c.codePage, subject), 0);
        ASSERT_EQ(ConvertCodePage(c.name, 0, c.codePage, name), 0);
        MailMessage mail;
        mail.charset = ByteString(c.charset);
        // No charset stands for the Japanese mode, where the text is in code page 932.
        mail.recipients.japanese = mail.charset.IsEmpty();
        for (const char* address : {"a@x.org", "b@x.org", "c@x.org", "d@x.org"}) {
            ASSERT_EQ(mail.recipients.Add(address, name.View(), "", kRecipientTo), 0);
        }
        // Searching bytes is enough in code page 932 too: the second byte of a character is never
        // below 40 hex, so it cannot be a blank or a comma.
        const std::string word(name.View().substr(0, name.View().find_first_of(", ")));
        ASSERT_EQ(mail.EncodeHeaderText("A " + word + "<me@x.org> (" + word + ")"), 0);
        ASSERT_EQ(EncodeSubjectTextJp(mail.subject, subject.View(), 72, mail.IsJapanese()), 0);
        ASSERT_EQ(mail.BuildHeaders(true), 0);
        // The script insists on pure ASCII, no defects and no word above 75 characters, the limit
        // of RFC 2047 for an encoded word. It then prints the decoded subject, the four recipients
        // and the sender for comparison with the originals.
        EXPECT_EQ(Python(R"(
m = email.message_from_bytes(data, policy=email.policy.default)
assert data.isascii() and not m.defects + [d for value in m.values() for d in value.defects]
assert all(len(word) <= 75 for word in data.split())
print(m['Subject'], *(a.display_name + '|' + a.domain for a in m['To'].addresses + m['From'].addresses), sep='\n')
)",
                         mail.headerText.View()),
                  c.subject + "\n" + Repeat(c.name + "|x.org\n", 4) + "A " +
                      c.name.substr(0, c.name.find_first_of(", ")) + "|x.org\n")
            << mail.headerText.View();
    }
}

// In these charsets a byte of the name looks like a backslash, a quote or a parenthesis.
TEST(MailMessageTest, ANameDoesNotSwallowItsAddress) {
    for (const auto& [charset, text] : {std::pair<std::string, std::string>{"big5", "許功蓋"},
                                        {"shift_jis", "表"},
                                        {"gb18030", "誠"},
                                        {"iso-2022-jp", "あぜぼ"}}) {
        const std::string name = Python("write(data.decode().encode('" + charset + "'))", text);
        MailMessage mail;
        mail.charset = ByteString(charset);
        // In Shift_JIS 表 is 95 5C, and 5C is also the backslash. Read byte by byte, it would
        // escape the closing quote here and draw the address into the name.
        mail.from = ByteString("\"" + name + "\" <me@x>");
        mail.replyTo = ByteString(name + " <re@x>");
        ASSERT_EQ(mail.recipients.Add("a@x", name, "", kRecipientTo) |
                      mail.recipients.Add("b@x", "B", "", kRecipientTo),
                  0);
        ASSERT_EQ(mail.BuildHeaders(true), 0);
        // The end of the Message-Id is printed as well: @x> shows that the domain was found behind
        // the name in From.
        EXPECT_EQ(Python(R"(
m = email.message_from_bytes(data, policy=email.policy.default)
print(*(a.display_name + a.addr_spec for n in ('To', 'From', 'Reply-To') for a in m[n].addresses), m['Message-Id'][-3:])
)",
                         mail.headerText.View()),
                  text + "a@x Bb@x " + text + "me@x " + text + "re@x @x>\n")
            << mail.headerText.View();
    }
}

TEST(MailMessageTest, NeverEncodesAnAddress) {
    MailMessage mail;
    mail.charset = ByteString("utf-8");
    ASSERT_EQ(mail.AddHeader("cc", "é@x, \"é\" <é@x>,\"é\"@x"), 0);
    // Only the display name is encoded. A bare address and a quoted local part go through as they
    // are, since encoding would change where the mail goes. The lower case cc is still treated as
    // a list of addresses.
    EXPECT_STREQ(mail.headers.GetValue(0), "é@x,\r\n =?utf-8?B?w6k=?= <é@x>,\"é\"@x");
}

TEST(MailMessageTest, NoFieldAddsAHeader) {
    for (const char* charset : {"", "utf-8", "x\r\nEvil: 1"}) {
        for (const int width : {0, 72}) {
            // Has each kind of line break, a line with just a blank, and an empty line that would
            // end the headers if it got through.
            const std::string evil = "é\r\nEvil: 1\nEvil: 2\rEvil: 3\r\n \r\n\r\nbody";
            MailMessage mail;
            mail.charset = ByteString(charset);
            mail.recipients.width = width;
            for (ByteString* field :
                 {&mail.from, &mail.subject, &mail.replyTo, &mail.date, &mail.messageId,
                  &mail.dispositionNotificationTo, &mail.returnReceiptTo}) {
                *field = ByteString(evil);
            }
            ASSERT_EQ(mail.recipients.Add(evil, evil, "", kRecipientTo) | mail.BuildHeaders(true),
                      0);
            // Python counts 8 headers, To and the seven fields above, and 10 when a charset adds
            // MIME-Version and Content-Type. One more would be an injected line, and a payload
            // that is not empty would mean the headers ended early.
            EXPECT_EQ(
                Python("m = email.message_from_bytes(data); print(len(m), repr(m.get_payload()))",
                       mail.headerText.View()),
                *charset == 0 ? "8 ''\n" : "10 ''\n");
        }
    }
}

TEST(MailMessageTest, StoresTheBodyAsItTravels) {
    MailMessage mail;
    ByteString plain, japanese;
    // A dot at the start of a line is doubled, after a bare LF too, because a lone dot ends the
    // message in SMTP. The dot behind the a is not at the start and stays single.
    ASSERT_EQ(mail.EncodeBody(plain, ".a.\r\n.\n..b"), 0);
    EXPECT_EQ(plain.View(), "..a.\r\n..\n...b");
    mail.recipients.japanese = true;
    // In the Japanese mode the body is converted as well: 82 A0 becomes 24 22 between the escape
    // sequences of ISO-2022-JP, and the dot is doubled as before.
    ASSERT_EQ(mail.EncodeBody(japanese, "\x82\xA0\r\n."), 0);
    EXPECT_EQ(japanese.View(), "\x1B$B$\"\x1B(B\r\n..");
}

TEST(CramMd5Test, AgreesWithPython) {
    ByteString response;
    // The challenge is Base64 for <1.2@host>. The response is the Base64 of the user name, a space
    // and the HMAC-MD5 of the decoded challenge in hex, with the password as the key.
    ASSERT_EQ(CramMd5Response("PDOpFoOcd6Y7Bw==", "tim", "secret", response), 0);
    EXPECT_EQ(response.View(), Python(R"(
import base64, hmac
write(base64.b64encode(b'tim ' + hmac.new(b'secret', b'<1.2@host>', 'md5').hexdigest().encode())))"));
}

}  // namespace
