/*
 * Checks how an HTML mailer turns a page into a mail: it collects local images and links, points
 * the HTML to them by content id and derives a plain text. The first test sets properties and
 * reads them back without any server. The others send to a mail sink, directly or by way of a
 * queue folder, and let Python's mail parser read what arrived, so the result is judged by a
 * foreign reader. Settings stay in the mailer from one step to the next, so the order of the steps
 * within a test matters.
 */
#include "components/mail/MailHosts.h"
#include "peers/MailSink.h"

namespace {

// A Python expression on the received mail m. It lists the types of containers and parts from the
// outside in.
constexpr char kTypes[] = "' '.join(p.get_content_type() for p in m.walk())";

TEST(HtmlMailerTest, RewritesReferencesAndDerivesTheText) {
    const struct {
        // A content id keeps letters and digits and replaces other characters by their decimal
        // code, so a.png becomes a46png. Both p_1.png and p951.png give p95146png: the second gets
        // "-2", and a repeated reference to the same file gets its first id again.
        std::string html, sent, text;  // an empty `sent` is the HTML itself
    } cases[] = {
        {"a  &AMP;\n b<br/>&#60;&#228;&copy;", "a  &amp;\n b<br/>&#60;&#228;&copy;",
         "a & b\r\n<ä©"},
        {"&uuml;&Uuml; &euro;&hellip;&none;", "", "üÜ €…&none;"},
        {"<img src=\"//cdn.example/y.png\">", "", ""},
        {"<!-- a -- b --><h1>x</h1><pre>1  2</pre><li>y", "", "\r\nx1  2\r\n  y"},
        {"<style>p { }</style><b>x</b> <Script>'<br>' + 1</SCRIPT>y", "", "x y"},
        {"<a title='\"' href=\"?a&lt=1\" x xml:lang=\"en\">t</a>", "", "t"},
        {"<IMG src=a.png><img src='http://h/b.png'>",
         "<IMG src=\"cid:a46png\"><img src=\"http://h/b.png\">", ""},
        // Other names can give the same letters and digits.
        {"<img src=p_1.png><img src=p951.png><link href=p95146png><img src=p951.png>",
         "<img src=\"cid:p95146png\"><img src=\"cid:p95146png-2\"><link "
         "href=\"cid:p95146png-3\"><img src=\"cid:p95146png-2\">",
         ""},
        {"<link href=\"/a\"><link href=\"file:///a\">", "<link href=\"/a\"><link href=\"cid:47a\">",
         ""},
        {"<base href=\"http://h/\"><img src=\"a\">", "", ""},
        {"<base href=\"d\"><td background=\"a\">", "<base href=\"d\"><td background=\"cid:d47a\">",
         "  "},
        {"<img src=\"data:image/png;base64,YWJj\">", "", ""},
    };
    HtmlHost mailer;
    for (const auto& c : cases) {
        EXPECT_EQ(mailer.Outcome(mailer.Set(HTML_(MESSAGE_HTML), c.html)), "0");
        EXPECT_EQ(mailer.Text(HTML_(MESSAGE_HTML)), c.sent.empty() ? c.html : c.sent);
        EXPECT_EQ(mailer.Text(HTML_(MESSAGE_TEXT)), c.text) << c.html;
    }
    EXPECT_EQ(mailer.Outcome(mailer.Set(HTML_(IMAGE_ID), "x", 0)), "432 No images available.");

    mailer.Config("ConvertImgData2CID=True");
    mailer.Set(HTML_(MESSAGE_HTML), "<img src='data:image/png;base64,YWJj'><img src='data:,x'>");
    // The digest is that of sha1sum.
    EXPECT_EQ(mailer.Text(HTML_(IMAGE_ID)),
              "data-image47png-sha1-a9993e364706816aba3e25717850c26c9cd0d89d");
    // YWJj is base64 for these three bytes. The second image has no such data, so it is reported
    // by the error event while the first is still converted.
    EXPECT_EQ(mailer.Bytes(HTML_(IMAGE_DATA)), "abc");
    EXPECT_EQ(mailer.errors, Lines{"-1 Failed to convert IMG data to CID: data:,x"});
    EXPECT_EQ(mailer.Outcome(mailer.Set(HTML_(IMAGE_ID), "x", 1)), "432 Invalid image index.");

    // Of text and file the last one counts, and only its folder stays.
    const TempFolder folder;
    mailer.Set(HTML_(HTML_FILE), folder.Put("report.html", "<b>old report</b>"));
    EXPECT_EQ(mailer.Text(HTML_(MESSAGE_HTML)), "<b>old report</b>");
    mailer.Call(HTML_(DO_RESET));
    mailer.Set(HTML_(MESSAGE_HTML), "<b>new</b>");
    EXPECT_EQ(mailer.Text(HTML_(MESSAGE_HTML)), "<b>new</b>");
    // With parsing off the HTML stays as it is and no reference is collected, so the path below is
    // never taken for an image.
    mailer.SetNumber(HTML_(PARSE_HTML), 0);
    mailer.Set(HTML_(HTML_FILE), folder.Put("report.html", "<img src=a.png>"));
    EXPECT_EQ(mailer.Text(HTML_(MESSAGE_HTML)), "<img src=a.png>");
    mailer.Set(HTML_(MESSAGE_HTML), "<img src=/etc/passwd>");
    EXPECT_EQ(mailer.Text(HTML_(MESSAGE_HTML)), "<img src=/etc/passwd>");
    EXPECT_EQ(mailer.Number(HTML_(IMAGE_COUNT)), 0);
}

TEST(HtmlMailerTest, PythonReadsEveryPartSentOrQueued) {
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    const TempFolder files, queue, temporary;
    // The length is given because the data holds a zero byte, at which a plain literal would end.
    // A line with a single dot would end the mail in SMTP if it went out as it is.
    const std::string picture("\x89PNG\r\n.\r\n\0\xFF", 11);
    std::string order;
    for (int line = 0; line < 40000; ++line) {
        // This gives 200000 bytes in which every line begins with a dot. SMTP doubles such dots on
        // the way, and a large text shows whether this also holds where a buffer ends.
        order += ".ab\r\n";
    }
    files.Put("a+ b.png", picture);
    files.Put("style.css", "p { }\n");
    HtmlHost mailer(sink.Port());
    mailer.Config("Charset=utf-8");
    const std::string report = files.Put("report.edi", "ISA*00~");
    mailer.Call(HTML_(DO_ADD_ATTACHMENT), report);
    mailer.Config("TempFilePath=/none");
    EXPECT_EQ(mailer.Send(), "170 Can't create temp file. (/none: No such file or directory)");
    // Drops the report, so that the attachments below start at index 0 again.
    mailer.SetNumber(HTML_(ATTACHMENT_COUNT), 0);
    mailer.Config("TempFilePath=" + temporary.Path());
    mailer.Set(HTML_(OTHER_HEADERS), "X-Own: 1\n\n");
    // The page starts with a byte order mark, which must not show up in the text. The percent sign
    // of the reference goes into the content id as it is written: "+", "%" and "20" give 433720.
    const std::string html = "\xEF\xBB\xBF<link href=style.css>Grüße\n<img src='a+%20b.png'>";
    ASSERT_EQ(mailer.Set(HTML_(HTML_FILE), files.Put("page.html", html)), 0);
    mailer.Call(HTML_(DO_ADD_ATTACHMENT), files.Put("Aufträge.edi", order));
    mailer.Config("AttachmentEncoding[0]=0");
    // The text is given in hexadecimal digits, and an index just behind the last attachment adds
    // one. This one gets the three bytes 00, FF and 0A.
    mailer.Config("AttachmentText[1]=00ff0a");
    mailer.Set(HTML_(ATTACHMENT_NAME), "data.bin", 1);
    ASSERT_EQ(mailer.Send(), "0");
    ASSERT_EQ(mailer.Try(HTML_(DO_QUEUE), queue.Path()), "0");
    ASSERT_EQ(mailer.Try(HTML_(DO_PROCESS_QUEUE), queue.Path()), "0");
    // Neither the direct mail nor the queued one may leave temporary files behind.
    EXPECT_TRUE(std::filesystem::is_empty(temporary.Path()));

    ASSERT_EQ(sink.Received().size(), 2u);
    // One mail was sent directly and one came through the queue. Both must read the same.
    for (const auto& [envelope, mail] : sink.Received()) {
        EXPECT_EQ(ReadWithPython(
                      mail, "m['X-Own'] + ' '.join(p.get_content_maintype() for p in m.walk())"),
                  "1multipart multipart multipart text text image text application application");
        EXPECT_TRUE(ReadWithPython(mail,
                                   "b'|'.join(p.get_payload(decode=True) for p in m.walk() if not "
                                   "p.is_multipart())") ==
                    "Grüße |<link href=\"cid:style46css\">Gr&#252;&#223;e\r\n<img "
                    "src=\"cid:a433720b46png\">|" +
                        picture + "|p { }\n|" + order + std::string("|\0\xFF\n", 4));
        // The slice skips the three containers and the two versions of the body, which have no
        // name.
        EXPECT_EQ(
            ReadWithPython(mail, "[p['Content-Id'] or p.get_filename() for p in m.walk()][5:]"),
            "['<a433720b46png>', '<style46css>', 'Aufträge.edi', 'data.bin']");
    }
}

TEST(HtmlMailerTest, BuildsOnlyTheLevelsThatItNeeds) {
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    HtmlHost mailer(sink.Port());
    // Returns what Python reads from the newest mail, or the mailer's error if nothing was sent.
    // One comparison thus covers both outcomes.
    const auto send = [&](const char* expression) {
        const std::string outcome = mailer.Send();
        return outcome == "0" ? ReadWithPython(sink.Received().back().content, expression)
                              : outcome;
    };
    mailer.Set(HTML_(MESSAGE_TEXT), "a=1\n.b");  // which programs read that know no encodings
    EXPECT_EQ(send("str(m['Content-Transfer-Encoding']) + m.get_payload()"), "Nonea=1\r\n.b\r\n");
    // This selects quoted-printable, in which the equals sign itself has to be written as =3D.
    mailer.Config("MessageTextEncoding=1");
    EXPECT_EQ(send("m.get_payload() + m.get_content()"), "a=3D1\r\n.b\r\na=1\r\n.b\r\n");
    mailer.Config("AttachmentText[0]=41");
    EXPECT_EQ(send(kTypes),
              "multipart/mixed multipart/alternative text/plain application/octet-stream");
    const TempFolder folder;
    mailer.Set(HTML_(ATTACHMENT_FILE), folder.Put("a\\b.txt", "exactly this"), 0);
    // Emptying the text makes the file set before count as the content.
    mailer.Config("AttachmentText[0]=");
    EXPECT_EQ(send("m.get_payload(1).get_content()"), "exactly this");
    mailer.Set(HTML_(ATTACHMENT_FILE), folder.Put("a.eml", "Subject: inner\r\n\r\n.x\r\n"), 0);
    mailer.Config("AttachmentType[0]=message/rfc822");
    EXPECT_EQ(send("m.get_payload(1).get_content()['Subject']"), "inner");
    EXPECT_EQ(mailer.Config("AttachmentText[1]=414"), "error 432");
    // An attachment without a file name is accepted here and fails only when the mail is built.
    EXPECT_EQ(mailer.Call(HTML_(DO_ADD_ATTACHMENT), ""), 0);
    EXPECT_EQ(mailer.Send(), "283 File not found: ");
    mailer.SetNumber(HTML_(ATTACHMENT_COUNT), 0);
    EXPECT_EQ(mailer.Config("AttachmentType[0]"), "error 169");

    mailer.Config("CodePage=932");
    mailer.Config("CharsetMode=1");
    mailer.Set(HTML_(MESSAGE_HTML), "<b>\x93\xFA\x96\x7B</b>");
    EXPECT_EQ(send(kTypes), "multipart/alternative text/plain text/html");
    EXPECT_EQ(send("[p.get_content() for p in m.iter_parts()]"), "['日本', '<b>日本</b>']");

    mailer.Set(HTML_(MESSAGE_HTML), "<img src=\"/no/such.png\">");
    mailer.trace.clear();
    EXPECT_EQ(send(kTypes), "283 File not found: /no/such.png");
    // The empty trace shows that the missing image was noticed before anything was said to the
    // server.
    EXPECT_EQ(mailer.trace, "");
    // Digits that form whole bytes are decoded, so 4142 becomes AB. With an odd number of them, as
    // in 414, the data is taken as it is.
    for (const auto& [data, sent] : {std::pair{"4142", "AB"}, {"414", "414"}}) {
        mailer.SetBytes(HTML_(IMAGE_DATA), data);
        EXPECT_EQ(send("m.get_content_type().encode() + m.get_payload(1).get_content()"),
                  std::string("multipart/related") + sent);
    }
}

}  // namespace
