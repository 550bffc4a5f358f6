/*
 * Builds messages from memory, files and host streams, and checks the result against literal text
 * or through Python's email package as an independent reader. The tests fill a MimeMessage, often
 * with AddPart, and call Encode with a mode that selects the target. ReadByPython then prints one
 * line for each innermost part, which is compared with what Line predicts. The field `message`
 * holds the built text in one mode and the path of the target in another, so its role changes
 * between calls.
 */
#include <regex>

#include "TempFolder.h"
#include "mime/MimeMessage.h"
#include "mime/MimePartStream.h"
#include "mime/MimeTestTools.h"

using namespace std::string_view_literals;

namespace {

// The old count is the index of the new part. An ASSERT that fails in here leaves only this
// helper, and the calling test goes on.
void AddPart(MimeMessage& mime, std::string_view data, int encoding = 0) {
    const int index = mime.PartCount();
    ASSERT_EQ(mime.SetPartCount(index + 1), 0);
    ASSERT_EQ(mime.SetPartEncoding(index, encoding), 0);
    ASSERT_EQ(mime.SetPartData(index, data), 0);
}

// A line for each innermost part: its type, its file name and its bytes. The only defect that
// Python may see is that of encoded words in a parameter.
std::string ReadByPython(std::string_view message) {
    // Content is printed in hex so that line breaks and zero bytes still fit on one line. An
    // assert that fails makes Python exit with an error, which Filter reports.
    return Python(R"(
for part in email.message_from_bytes(data, policy=email.policy.default).walk():
    content = None if part.is_multipart() else part.get_payload(decode=True)
    defects = part.defects + [d for value in part.values() for d in value.defects]
    assert all('inside quoted string' in str(d) or 'after encoded-word' in str(d) for d in defects), defects
    if content is not None:
        print(part.get_content_type(), part.get_filename(), content.hex())
)",
                  message);
}

// Line("text/plain None", "x") gives "text/plain None 78" and a line feed, just as the script
// prints it.
std::string Line(std::string_view start, std::string_view content) {
    ByteString line(start);
    EXPECT_EQ(line.AppendChar(' ') | line.AppendHexLower(content.data(), std::ssize(content)), 0);
    return std::string(line.View()) + "\n";
}

TEST(MimeBuildingTest, WritesDelimitersHeadersAndContent) {
    MimeMessage mime;
    mime.message = ByteString("stays");
    // Without parts a build succeeds and leaves the message as it was.
    EXPECT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
    EXPECT_EQ(mime.GetMessage(), "stays");

    AddPart(mime, "hello\r\n");
    // The first 54 zero bytes fill one base64 line of 72 characters, and the 55th becomes "AA=="
    // on the next. With encoding 0 the content decides: plain text stays 7bit, these zeros become
    // base64, and a single high byte leads to quoted-printable.
    AddPart(mime, std::string(55, '\0'));
    AddPart(mime, "caf\xE9");
    ASSERT_EQ(mime.SetPartContentId(2, "<1>") | mime.SetPartContentTypeAttr(2, "charset=x"), 0);
    mime.boundary = ByteString("b1");
    ASSERT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
    // The headers stand apart from the message as long as includeHeaders is off.
    EXPECT_EQ(mime.messageHeaders.View(),
              "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"b1\"");
    EXPECT_EQ(mime.GetMessage(),
              "--b1\r\nContent-Type: text/plain\r\nContent-Transfer-Encoding: 7bit\r\n\r\nhello\r\n"
              "\r\n--b1\r\nContent-Type: application/octet-stream\r\n"
              "Content-Transfer-Encoding: base64\r\n\r\n" +
                  std::string(72, 'A') +
                  "\r\nAA==\r\n--b1\r\nContent-Type: text/plain; charset=x\r\nContent-Id: <1>\r\n"
                  "Content-Transfer-Encoding: quoted-printable\r\n\r\ncaf=E9\r\n--b1--\r\n");

    ASSERT_EQ(mime.Encode(MimeMode::Reset), 0);
    AddPart(mime, "x");
    mime.SetMultipart(false);
    Configure(mime, "IncludeHeaders=true");
    ASSERT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
    EXPECT_EQ(mime.GetMessage(),
              "MIME-Version: 1.0\r\nContent-Type: text/plain\r\n"
              "Content-Transfer-Encoding: 7bit\r\n\r\nx");
    // Reset dropped "b1". A boundary is generated even though a message that is not multipart
    // shows no delimiter.
    EXPECT_TRUE(std::regex_match(mime.boundary.Data(),
                                 std::regex(R"(--boundary\.qrv\.\d{11,15}\.\d+\.0)")));
    mime.ResetState();
    // A setting named without a value is a query, so this reads what ResetState restored.
    EXPECT_EQ(Configure(mime, "IncludeHeaders"), "False");
    EXPECT_TRUE(mime.multipart);
}

TEST(MimeBuildingTest, PythonReadsEveryEncodingAloneAndNested) {
    // The index of a content is also the encoding it is built with. The explicit length 4 keeps
    // the last one whole although it starts with a zero byte.
    const std::string contents[] = {"plain\r\n.\r\n--\r\n", Repeat("中文", 3000) + " \n=\r",
                                    Noise(70'000), "Grüße\r\n", std::string("\0\xFF\nx", 4)};
    MimeMessage inner;
    std::string expected;
    for (int encoding = 0; encoding < 5; ++encoding) {
        AddPart(inner, contents[encoding], encoding);
        expected += Line("text/plain None", contents[encoding]);

        MimeMessage single;
        AddPart(single, contents[encoding], encoding);
        single.multipart = false;
        single.includeHeaders = true;
        ASSERT_EQ(single.Encode(MimeMode::BuildMemory), 0);
        // EXPECT_TRUE keeps a mismatch from printing the whole content; the encoding number tells
        // which case failed.
        EXPECT_TRUE(ReadByPython(single.GetMessage()) ==
                    Line("text/plain None", contents[encoding]))
            << encoding;
    }
    ASSERT_EQ(inner.Encode(MimeMode::BuildMemory), 0);
    MimeMessage outer;
    // The finished inner message becomes the only part of the outer one. Python finds parts inside
    // it only if encoding 4 leaves its bytes as they are.
    AddPart(outer, inner.GetMessage(), 4);
    ASSERT_EQ(outer.SetPartContentType(0, inner.contentType.View()), 0);
    // The attributes carry the inner boundary, without which the nested parts could not be told
    // apart.
    ASSERT_EQ(outer.SetPartContentTypeAttr(0, inner.contentTypeAttr.View()), 0);
    outer.includeHeaders = true;
    ASSERT_EQ(outer.Encode(MimeMode::BuildMemory), 0);
    EXPECT_TRUE(ReadByPython(outer.GetMessage()) == expected);
}

// The content looks like a header itself. If the empty line after the part's headers were missing,
// Python would read "B: 2" as a field and find no content. This must hold for no headers, for a
// last line without its line end, and for one with it.
TEST(MimeBuildingTest, GivenHeadersNeverTakeInTheContent) {
    for (const char* headers : {"", "A: 1", "A: 1\r\n"}) {
        MimeMessage mime;
        mime.includeHeaders = true;
        AddPart(mime, "B: 2");
        ASSERT_EQ(mime.SetPartHeaders(0, headers), 0);
        ASSERT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
        EXPECT_EQ(ReadByPython(mime.GetMessage()), Line("text/plain None", "B: 2")) << headers;
    }
}

TEST(MimeBuildingTest, FileNamesArriveAsTheyWere) {
    // `given` holds the bytes in the charset of the setting, `read` the same name in UTF-8: the
    // byte E9 comes back as é. In the last case the second byte of each character equals an ASCII
    // backslash and must not be treated as one.
    const struct {
        const char* setting;
        std::string given, read;
    } kCases[] = {
        {"Charset=", R"(a "b" \c;.PDF)", R"(a "b" \c;.PDF)"},
        {"Charset=utf-8", Repeat("Grüße \"", 9) + ".pdf", Repeat("Grüße \"", 9) + ".pdf"},
        {"Charset=iso-8859-1", "caf\xE9.pdf", "café.pdf"},
        {"CharsetMode=1", Repeat("\x95\x5C", 40) + ".pdf", Repeat("表", 40) + ".pdf"},
    };
    for (const auto& c : kCases) {
        MimeMessage mime;
        Configure(mime, c.setting);
        AddPart(mime, "x");
        ASSERT_EQ(mime.AttachFile(0, c.given), 0);
        mime.includeHeaders = true;
        ASSERT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
        // Inside quotes this reader keeps the white space between words, so the older one decodes.
        EXPECT_EQ(Python(R"(
name = email.message_from_bytes(data).get_payload(0).get_filename()
print(email.header.make_header(email.header.decode_header(name)))
)",
                         mime.GetMessage()),
                  c.read + "\n");
        // The type follows from the extension, also when it is written ".PDF".
        EXPECT_TRUE(ReadByPython(mime.GetMessage()).starts_with("application/pdf"));

        // The build left its headers here, and the parser would take them as given instead of
        // reading those in the message.
        mime.messageHeaders.Clear();
        ASSERT_EQ(mime.Encode(MimeMode::ParseMemory), 0);
        EXPECT_EQ(mime.GetPartFilename(0), c.read);
        EXPECT_EQ(mime.GetPartName(0), c.read);
    }
}

// Line breaks and zero bytes are put into the fields from which headers are made. The suffix sv
// keeps what follows the zero byte in the last value.
TEST(MimeBuildingTest, NoFieldAddsAHeader) {
    for (const std::string_view evil :
         {"a\r\nEvil: 1"sv, "\xC3\xA9\nEvil: 1\r\n\r\n"sv, "a\0\rEvil: 1"sv}) {
        MimeMessage mime;
        mime.charset = ByteString(evil);
        mime.contentType = ByteString("multipart/" + std::string(evil));
        mime.boundary = ByteString("\"b\r\nEvil: 1");
        mime.includeHeaders = true;
        AddPart(mime, "x");
        ASSERT_EQ(mime.AttachFile(0, evil) | mime.SetPartContentType(0, evil) |
                      mime.SetPartContentTypeAttr(0, evil) | mime.SetPartContentId(0, evil) |
                      mime.SetPartContentDisposition(0, evil),
                  0);
        ASSERT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
        EXPECT_EQ(mime.GetMessage().find('\0'), std::string_view::npos);
        // Python counts the headers of the message and then of its part. A line break that got
        // through would raise a count, and a boundary that did not match its delimiters would
        // leave only one number.
        EXPECT_EQ(Python("print(*(len(p.keys()) for p in email.message_from_bytes(data).walk()))",
                         mime.GetMessage()),
                  "2 4\n");
    }
}

TEST(MimeBuildingTest, EverySourceReachesEveryTarget) {
    const TempFolder folder;
    const std::string content = Noise(150'000);
    // The source hands out at most 999 bytes in a call, so its 150,000 bytes arrive in many short
    // reads.
    TestHostStream source(content, 999);
    MimeMessage mime;
    ASSERT_EQ(mime.SetPartCount(2), 0);
    EXPECT_EQ(mime.SetPartFile(0, folder.At("none")), 283);
    EXPECT_EQ(mime.LastErrorText(), "File not found: " + folder.At("none"));
    ASSERT_EQ(mime.SetPartFile(0, folder.Put("a.gif", content)), 0);
    ASSERT_EQ(mime.SetPartStream(1, &source) | mime.SetPartEncoding(1, 2), 0);
    EXPECT_EQ(mime.PartAt(0)->size + mime.PartAt(1)->size, 300'000);
    mime.includeHeaders = true;

    std::vector<std::int64_t> progress;
    {
        // The handler runs in the middle of the build, where changes to the message must be
        // refused with 284. The listener ends with this block, so the later builds do not call it.
        const Listener listener(mime, [&](auto&, auto arguments) {
            progress.push_back(arguments[0].Number());
            EXPECT_EQ(mime.Encode(MimeMode::Reset), 284);
            EXPECT_EQ(mime.SetPartCount(0), 284);
            EXPECT_EQ(mime.SetPartData(0, "x"), 284);
        });
        ASSERT_EQ(mime.Encode(MimeMode::BuildMemory), 0);
    }
    EXPECT_EQ(progress, (std::vector<std::int64_t>{0, 25, 50, 50, 75, 100}));
    // A copy is needed because `message` is overwritten below.
    const std::string built(mime.GetMessage());
    EXPECT_TRUE(ReadByPython(built) ==
                Line("image/gif a.gif", content) + Line("text/plain None", content));

    EXPECT_EQ(mime.Encode(MimeMode::BuildMemory), 5);  // the stream stands at its end
    // A build reads a stream from where it stands, so the source must be rewound before each one.
    source.position = 0;
    mime.message = ByteString(folder.Put("out", "old"));
    ASSERT_EQ(mime.Encode(MimeMode::BuildFile), 0);
    // The outputs can only be equal if the generated boundary is kept from one build to the next.
    EXPECT_TRUE(folder.Content("out") == built);

    source.position = 0;
    // Write accepts at most 777 bytes in a call, so the builder must offer the rest again.
    TestHostStream target("", 777);
    mime.targetStream = &target;
    ASSERT_EQ(mime.Encode(MimeMode::BuildStream), 0);
    EXPECT_TRUE(target.bytes == built);
    EXPECT_EQ(source.timesClosed + target.timesClosed, 0);

    ASSERT_EQ(mime.SetPartData(0, "text"), 0);  // the part is no attachment any more
    EXPECT_STREQ(mime.GetPartHeaders(0),
                 "Content-Type: text/plain\r\nContent-Transfer-Encoding: 7bit\r\n");
}

// Cuts the file whose content it gets.
struct CuttingStream : TestHostStream {
    explicit CuttingStream(std::string file) : path(std::move(file)) {}
    std::int64_t Write(const void* buffer, std::int64_t count) override {
        // The source shrinks after the build has begun, so fewer bytes can be read than were
        // expected.
        std::filesystem::resize_file(path, 10);
        return TestHostStream::Write(buffer, count);
    }

    std::string path;
};

TEST(MimeBuildingTest, NothingIsLostWithoutAFailure) {
    const TempFolder folder;
    MimeMessage mime;
    AddPart(mime, "x");
    EXPECT_EQ(mime.SetPartName(1, "x"), 280);
    EXPECT_EQ(mime.GetPartHeaders(-1), nullptr);
    EXPECT_STREQ(mime.LastErrorText(), "Invalid PartIdx");
    // 7 is refused at once, while 5 and 6 are accepted below and fail only when the message is
    // built.
    EXPECT_EQ(mime.SetPartEncoding(0, 7), 432);

    // This Linux device can be opened, but each write fails as on a full disk. That separates code
    // 6 from 3, where the file cannot be created.
    mime.message = ByteString("/dev/full");
    EXPECT_EQ(mime.Encode(MimeMode::BuildFile), 6);
    mime.message = ByteString(folder.At("no/folder"));
    EXPECT_EQ(mime.Encode(MimeMode::BuildFile), 3);
    EXPECT_EQ(mime.LastErrorText(), "Can't create the file for write (illegal name ?) (" +
                                        folder.At("no/folder") + ": No such file or directory)");
    TestHostStream failing("0123456789", 3);
    // As a target the stream already holds 10 bytes, so its first write fails. As a source it
    // gives 3 bytes, then 2, and then fails.
    failing.failsAt = 5;
    mime.targetStream = &failing;
    EXPECT_EQ(mime.Encode(MimeMode::BuildStream), 6);

    ASSERT_EQ(mime.SetPartStream(0, &failing), 0);
    for (const auto& [encoding, code] : {std::pair{0, 5}, {2, 5}, {5, 432}, {6, 432}}) {
        failing.position = 0;
        ASSERT_EQ(mime.SetPartEncoding(0, encoding), 0);
        EXPECT_EQ(mime.Encode(MimeMode::BuildMemory), code);
        // Even a build that failed ends the message with the closing delimiter.
        EXPECT_TRUE(mime.message.EndsWith("--\r\n"));
    }

    CuttingStream cutting(folder.Put("large", Noise(10'000'000)));
    mime.targetStream = &cutting;
    ASSERT_EQ(mime.SetPartFile(0, cutting.path) | mime.SetPartEncoding(0, 4), 0);
    EXPECT_EQ(mime.Encode(MimeMode::BuildStream), 5);

    ASSERT_EQ(mime.SetPartFile(0, folder.Put("a", "content")) | mime.SetPartEncoding(0, 0), 0);
    mime.message = ByteString(folder.At("a"));
    // The target is also the source of the part. The build must refuse before it empties the file,
    // as the next check shows.
    EXPECT_EQ(mime.Encode(MimeMode::BuildFile), 3);
    EXPECT_EQ(folder.Content("a"), "content");
    std::filesystem::remove(folder.At("a"));
    // A file that vanishes after it was set gives 4 at the build, not the 283 of SetPartFile.
    EXPECT_EQ(mime.Encode(MimeMode::BuildMemory), 4);
}

TEST(MimePartStreamTest, JoinsShortReadsAndClosesWhatItOwns) {
    TestHostStream host("one\r\ntwo three", 2);
    MimePartStream stream(&host, true);
    char buffer[16];
    // The host moves 2 bytes at a time. ReadLine joins them up to and including the line end,
    // which makes 5 bytes. Read then takes "two thr", and the last ReadLine ends at the end of the
    // data. The limit of 15 leaves one byte of the buffer for the closing zero.
    EXPECT_EQ(stream.ReadLine(buffer, 15), 5);
    EXPECT_EQ(stream.Read(buffer, 7), 7);
    EXPECT_EQ(stream.ReadLine(buffer, 15), 2);
    EXPECT_STREQ(buffer, "ee");
    EXPECT_EQ(stream.Read(buffer, 1), 0);
    EXPECT_EQ(stream.CloseSource(), 0);
    EXPECT_EQ(host.timesClosed, 1);
}

}  // namespace
