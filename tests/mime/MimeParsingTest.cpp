/*
 * Parses messages from memory, files and streams and checks the parts, headers, events and error
 * codes that result. Parse loads a text into a MimeMessage and returns the code of the parser, and
 * Contents then decodes the parts it found. Parts of a stream are read from it again when they are
 * decoded, so the stream must live on and still work after the parse. Other tests make decoding
 * fail and check that no file stays behind, or go to the limits on size and number.
 */
#include <csignal>

#include <sys/resource.h>

#include "TempFolder.h"
#include "mime/MimeMessage.h"
#include "mime/MimeTestTools.h"

namespace {

// Its 45 bytes enter into the offsets that later tests compute.
const std::string kMultipart = "Content-Type: multipart/mixed; boundary=b\r\n\r\n";

// Lets one object serve many cases. Settings made with Configure outlive the Reset in here, so a
// test makes them once and parses several times.
int Parse(MimeMessage& mime, std::string_view text) {
    EXPECT_EQ(mime.Encode(MimeMode::Reset) | mime.message.Assign(text), 0);
    return mime.Encode(MimeMode::ParseMemory);
}

std::vector<std::string> Contents(MimeMessage& mime) {
    std::vector<std::string> contents;
    for (int i = 0; i < mime.PartCount(); ++i) {
        std::string_view content;
        EXPECT_EQ(mime.DecodePart(i, content), 0);
        // After decoding, the size is exactly the number of decoded bytes.
        EXPECT_EQ(mime.PartAt(i)->size, std::ssize(content));
        contents.emplace_back(content);
    }
    return contents;
}

TEST(MimeParsingTest, ReadsWhatPythonBuilds) {
    const std::string content = Noise(3000);
    // Python's text ends in CR LF under both policies once it is decoded, although the second
    // policy writes LF alone.
    for (const std::string policy : {"SMTP", "default"}) {  // CR LF, and LF
        const std::string message = Python("policy = email.policy." + policy + R"(
import email.message
m = email.message.EmailMessage(policy)
m.set_content('Grüße ' * 30 + '\n', cte='quoted-printable')
m.add_attachment(data, 'application', 'edi-x12', filename='Grüße, "Bob\'s" 100% ' * 6, cid='<1@x>')
m['Content-Transfer-Encoding'] = '7bit'
m['Content-Disposition'] = 'inline'
write(bytes(m)))",
                                           content);
        // Makes sure that Python did split the long file name into numbered pieces, at least three
        // of them. Otherwise the check of the name below would prove little.
        ASSERT_NE(message.find("filename*2*="), std::string::npos);
        MimeMessage mime;
        mime.requireVersionHeader = true;
        ASSERT_EQ(Parse(mime, message), 0);
        EXPECT_EQ(Contents(mime), (std::vector{Repeat("Grüße ", 30) + "\r\n", content}));
        EXPECT_EQ(mime.contentType.View(), "multipart/mixed");
        EXPECT_STREQ(mime.GetPartContentType(1), "application/edi-x12");
        EXPECT_STREQ(mime.GetPartContentTypeParams(0), "charset=\"utf-8\"");
        EXPECT_STREQ(mime.GetPartContentId(1), "<1@x>");
        EXPECT_EQ(mime.GetPartFilename(1), Repeat("Grüße, \"Bob's\" 100% ", 6));
    }
}

// "--bx" is content because more than the boundary stands on its line. A line break before a
// delimiter belongs to the delimiter, so of two empty lines after the headers one "\r\n" remains.
// If the closing "--" is missing the code is 282, yet parts that ended at a delimiter are kept;
// "cut" is lost only where no delimiter follows it. Of two Content-Type headers the first one
// counts. Where the lines end in LF alone, a CR before the last LF stays in the content.
TEST(MimeParsingTest, FindsTheParts) {
    // In the single messages, a boundary inside a quoted value or with spaces around its equals
    // sign is not recognized, so "--b--" is plain content. A comment after the encoding is
    // ignored, and an empty or unknown encoding leaves the content as it is. Headers without an
    // empty line still give one part, which is empty.
    const struct {
        std::string message;
        int code;
        std::vector<std::string> contents;
    } kCases[] = {
        {kMultipart + "pre\r\n--b\r\nA: 1\r\n\r\nxyz\r\n--bx\r\n--b--\r\npost", 0, {"xyz\r\n--bx"}},
        {kMultipart + "--b\r\n--b\r\nA: 1\r\n--b\r\nA: 1\r\n\r\n--b\r\n\r\n\r\n\r\n--b--",
         0,
         {"", "", "", "\r\n"}},
        {kMultipart + "--b\r\n\r\none\r\n--b\r\n\r\ncut\r\n--b", 282, {"one", "cut"}},
        {kMultipart + "--b\r\n\r\none\r\n--b\r\n\r\ncut", 282, {"one"}},
        {"Content-Type: a/b; boundary=b\r\nContent-Type: a/b; boundary=c\r\n\r\n--b\n\nx\r\n--b--",
         0,
         {"x\r"}},
        {"Content-Type: a/b; x=\"boundary=b\"\r\n\r\n--b--", 0, {"--b--"}},
        {"Content-Type: a/b; boundary = b\r\n\r\n--b--", 0, {"--b--"}},
        {"Content-Transfer-Encoding: base64 (x)\n\nYWJj\n", 0, {"abc"}},
        {"Content-Transfer-Encoding: x-uue\n\nbegin 644 a\n#86)C\n`\nend\n", 0, {"abc"}},
        {"Content-Transfer-Encoding:\r\n\r\nabc", 0, {"abc"}},
        {"Content-Transfer-Encoding: rot13\r\n\r\nabc", 0, {"abc"}},
        {"A: 1", 0, {""}},
    };
    MimeMessage mime;
    for (const auto& c : kCases) {
        EXPECT_EQ(Parse(mime, c.message), c.code) << c.message;
        // The object is shared, so the text of a failed case must be gone after the next one that
        // succeeds.
        EXPECT_STREQ(mime.LastErrorText(), c.code == 0 ? "" : "Could not find final boundary.");
        EXPECT_EQ(Contents(mime), c.contents) << c.message;
    }
}

TEST(MimeParsingTest, TakesGivenHeadersAndReportsAllOfThem) {
    MimeMessage mime;
    Configure(mime, "SpaceAroundBoundary=true");
    Configure(mime, "DecodeMessageHeaders=true");
    // The encoded word holds CR LF. Both become spaces when it is decoded, so the text "B: c" does
    // not turn into a header of its own.
    mime.messageHeaders =
        ByteString("Subject: =?utf-8?Q?a=0D=0AB:_c?=\r\nContent-Type: a/b;boundary = b");
    const std::string longLine = "A: " + std::string(5000, 'a');
    mime.message = ByteString("--b\n" + longLine + "\n b;c\nContent-Transfer-Encoding: base64\n\n" +
                              std::string(100, 'A') + "\n--b--");
    std::string events;
    std::int64_t progress = -1;
    const Listener listener(mime, [&](const EventType& type, auto arguments) {
        // Event types are told apart by the address of their descriptor. Header events carry the
        // name and the value at 1 and 2, the others a percentage at 0.
        if (&type == &kMimeHeaderEvent) {
            events += TextOf(arguments[1]) + "=" + TextOf(arguments[2]) + "|";
        } else {
            // The percentages must come without a gap or a repeat, from 0 to 100.
            EXPECT_EQ(arguments[0].Number(), ++progress);
        }
    });
    ASSERT_EQ(mime.Encode(MimeMode::Parse), 0);
    EXPECT_EQ(progress, 100);
    // The values in events get a space after a semicolon, while the raw headers of the part keep
    // "b;c". In both the folded line stays folded, with CR LF in place of LF.
    EXPECT_EQ(events, "Subject=a  B: c|Content-Type=a/b; boundary = b|A=" + longLine.substr(3) +
                          "\r\n b; c|Content-Transfer-Encoding=base64|");
    EXPECT_EQ(mime.CountMessageHeaders(), 2);
    EXPECT_STREQ(mime.GetMessageHeaderName(1), "Content-Type");
    EXPECT_STREQ(mime.GetMessageHeaderValue(0), "a  B: c");
    // An index past the end gives an empty text, not null.
    EXPECT_STREQ(mime.GetMessageHeaderValue(2), "");
    EXPECT_EQ(mime.GetPartHeaders(0),
              longLine + "\r\n b;c\r\nContent-Transfer-Encoding: base64\r\n");
    // Before decoding, the size is neither the 100 raw characters nor the 75 bytes they stand for.
    EXPECT_EQ(mime.PartAt(0)->size, 85);
    ByteString raw;
    EXPECT_EQ(mime.GetPartRawData(0, raw), 0);
    EXPECT_EQ(raw.View(), std::string(100, 'A'));
}

TEST(MimeParsingTest, SettingsCheckTheVersionAndTheNames) {
    MimeMessage mime;
    Configure(mime, "RequireVersionHeader=true");
    EXPECT_EQ(Parse(mime, "A: 1\r\n\r\n"), 281);
    EXPECT_EQ(Parse(mime, "MIME-Version: 1.1\r\n\r\n"), 281);
    // The version may be followed by a comment. The two names differ, which shows that each is
    // read from its own header.
    const std::string message =
        "MIME-Version: 1.0 (x)\r\nContent-Type: a/b; name=\"n\"; x=y\r\n"
        "Content-Disposition: attachment; filename=\"=?utf-8?Q?=2E=2E/a?=\"\r\n\r\n";
    EXPECT_EQ(Parse(mime, message), 0);
    EXPECT_STREQ(mime.GetPartName(0), "n");
    EXPECT_STREQ(mime.GetPartFilename(0), "../a");
    Configure(mime, "SanitizeFilename=true");
    EXPECT_EQ(Parse(mime, message), 0);
    // The slash of the decoded name became an underscore.
    EXPECT_STREQ(mime.GetPartFilename(0), ".._a");
}

TEST(MimeParsingTest, MemoryFileAndStreamGiveTheSameParts) {
    const TempFolder folder;
    const auto check = [&](const std::string& content, std::int64_t step) {
        const std::string text =
            kMultipart + "--b\r\n\r\n" + content + "\r\n--b\r\n\r\nend\r\n--b--";
        TestHostStream stream("skipped" + text, step);
        // Parsing must begin where the stream stands, which is behind the 7 bytes of "skipped".
        stream.position = 7;
        for (const MimeMode mode :
             {MimeMode::ParseMemory, MimeMode::ParseFile, MimeMode::ParseStream}) {
            MimeMessage mime;
            // For a file, `message` holds the path instead of the text.
            mime.message = ByteString(mode == MimeMode::ParseFile ? folder.Put("m", text) : text);
            mime.sourceStream = &stream;
            ASSERT_EQ(mime.Encode(mode), 0);
            EXPECT_TRUE(Contents(mime) == (std::vector<std::string>{content, "end"}))
                << content.size() << " bytes in mode " << static_cast<int>(mode);
        }
    };
    // One line, in which what looks like a delimiter stands everywhere.
    check(Repeat(std::string("--b\r\0", 5), 200'000).substr(1) + "\r", 1);
    // The blocks of a stream and of a file both end at 512 KiB.
    const std::size_t blockEnd = 524'288 - kMultipart.size() - 7;
    // The 7 in blockEnd is the length of "--b\r\n\r\n". The twelve sizes move the delimiter byte
    // by byte across the end of the block, from lying wholly before it to starting behind it.
    for (std::size_t size = blockEnd - 10; size <= blockEnd + 1; ++size) {
        check(std::string(size, 'x'), 65536);
    }

    TestHostStream unmeasured("A: 1\r\n\r\nall of it", 1);
    // The length is now reported as -1, so the parser has to read until nothing more comes.
    unmeasured.knowsLength = false;
    MimeMessage mime;
    mime.sourceStream = &unmeasured;
    ASSERT_EQ(mime.Encode(MimeMode::ParseStream), 0);
    EXPECT_EQ(Contents(mime), std::vector<std::string>{"all of it"});
}

// The folder must be empty at the start, because each attempt checks that no partial file is left
// in it. The second attempt shows that a failure is not remembered as a result. Pass false for
// inMemoryToo if only writing the file can fail.
void ExpectDecodingFails(MimeMessage& mime, const TempFolder& folder, int code,
                         bool inMemoryToo = true) {
    Configure(mime, "TempFilePath=" + folder.Path());
    for (int attempt = 0; attempt < 2; ++attempt) {
        std::string_view content;
        if (inMemoryToo) {
            EXPECT_EQ(mime.DecodePart(0, content), code);
            EXPECT_TRUE(content.empty());
        }
        EXPECT_STREQ(mime.DecodePartToFile(0), "");
        EXPECT_EQ(mime.DecodeError(), code);
        EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
    }
}

TEST(MimeParsingTest, AFailedDecodingLeavesNothing) {
    const TempFolder folder;
    MimeMessage mime;
    // The first line is valid, so decoding has already produced "abc" when it meets the asterisk.
    ASSERT_EQ(Parse(mime, "Content-Transfer-Encoding: base64\r\n\r\nYWJj\r\nYW*Jj"), 0);
    ExpectDecodingFails(mime, folder, 26);
    EXPECT_STREQ(mime.LastErrorText(), "Invalid character in base64 data.");

    ASSERT_EQ(Parse(mime, "Content-Transfer-Encoding: quoted-printable\r\n\r\na=zz"), 0);
    ExpectDecodingFails(mime, folder, -1);
    Configure(mime, "IgnoreInvalidQPEncoding=true");
    // The setting works on the part already parsed, and the invalid sequence stays as it was
    // written.
    EXPECT_EQ(Contents(mime), std::vector<std::string>{"a=zz"});

    TestHostStream stream(kMultipart + "--b\r\n\r\n" + Noise(100'000, 8) + "\r\n--b--");
    mime.sourceStream = &stream;
    // The first failure falls into the headers, the second into the content of the part.
    for (const std::int64_t failsAt : {10, 90'000}) {
        stream.position = 0;
        stream.failsAt = failsAt;
        mime.messageHeaders.Clear();
        EXPECT_EQ(mime.Encode(MimeMode::ParseStream), 5);
    }
    stream.position = 0;
    stream.failsAt = INT64_MAX;
    mime.messageHeaders.Clear();
    ASSERT_EQ(mime.Encode(MimeMode::ParseStream), 0);
    // The parse succeeded, but decoding goes back to the stream and fails there, with 286 instead
    // of the parser's 5.
    stream.failsAt = 90'000;
    ExpectDecodingFails(mime, folder, 286);
    stream.failsAt = INT64_MAX;

    rlimit old{};  // a disk that is full after 1,000 bytes
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &old), 0);
    // The hard limit stays, since without privileges it could not be raised again.
    const rlimit small{1000, old.rlim_max};
    // Writing past the limit raises this signal, which ends the process by default. Ignored, it
    // lets the write return an error. It must be ignored before the limit falls and restored after
    // the limit is back.
    const auto oldHandler = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    ExpectDecodingFails(mime, folder, 6, false);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &old), 0);
    std::signal(SIGXFSZ, oldHandler);

    mime.tempFilePath = ByteString(folder.At("missing"));
    EXPECT_STREQ(mime.DecodePartToFile(0), "");
    EXPECT_EQ(mime.DecodeError(), 285);
    // Null means that there is no such part, while the empty text above means that decoding
    // failed.
    EXPECT_EQ(mime.DecodePartToFile(1), nullptr);

    mime.tempFilePath = ByteString(folder.Path());
    const std::string path = mime.DecodePartToFile(0);
    EXPECT_TRUE(folder.Content(path.substr(folder.Path().size())) == Noise(100'000, 8));
    // A second call gives the same path again.
    EXPECT_EQ(mime.DecodePartToFile(0), path);
    EXPECT_EQ(mime.PartAt(0)->size, 100'000);
}

TEST(MimeParsingTest, PartsAndHeadersHaveLimits) {
    MimeMessage mime;
    EXPECT_EQ(Parse(mime, kMultipart + Repeat("--b\n", 100'000) + "--b--"), 0);
    // Too many parts give 200, but those up to the limit remain.
    EXPECT_EQ(Parse(mime, kMultipart + Repeat("--b\n", 1'000'000) + "--b--"), 200);
    EXPECT_EQ(mime.PartCount(), 100'000);
    EXPECT_EQ(Parse(mime, std::string((16 << 20) + 1, 'a')), 200);
    // Each header is far below the limit, but 16 of 1,048,579 bytes make 16,777,264, more than the
    // 16,777,216 allowed. So the headers of all parts count together.
    EXPECT_EQ(Parse(mime, kMultipart + Repeat("--b\nA: " + std::string(1 << 20, 'a') + "\n\n", 16)),
              200);
}

// Zeros in place of a first part of 5 GB.
class SparseStream : public TestHostStream {
public:
    // The base class stores only the tail. Its `position` counts within the tail, while at_ counts
    // over the whole stream.
    SparseStream(std::string head, std::string tail)
        : TestHostStream(std::move(tail)), head_(head) {}

    std::int64_t Read(void* buffer, std::int64_t count) override {
        if (at_ >= kTailStart) {
            position = at_ - kTailStart;
            count = TestHostStream::Read(buffer, count);
        } else {
            // A read stops where the tail starts, so one call never mixes zeros and tail.
            count = std::min(count, kTailStart - at_);
            std::memset(buffer, 0, count);
            // The head is laid over the zeros only in a read from offset 0, which must be long
            // enough to hold it.
            if (at_ == 0) {
                head_.copy(static_cast<char*>(buffer), count);
            }
        }
        at_ += count;
        return count;
    }
    std::int64_t Seek(std::int64_t offset, int origin) override {
        // Offsets count from the start, unless origin is 1, which adds the current place.
        return at_ = offset + (origin == 1 ? at_ : 0);
    }

    // More than 4,294,967,296, so an offset cut to 32 bits would land at 705,032,704, among the
    // zeros.
    static constexpr std::int64_t kTailStart = 5'000'000'000;

private:
    std::string head_;
    std::int64_t at_ = 0;
};

TEST(MimeParsingTest, APartBeyondFourGigabytesDecodes) {
    SparseStream stream(kMultipart + "--b\r\n\r\n", "\r\n--b\r\n\r\nfar\r\n--b--");
    MimeMessage mime;
    mime.sourceStream = &stream;
    ASSERT_EQ(mime.Encode(MimeMode::ParseStream), 0);
    // 5,000,000,000 less 45 and 7 bytes of headers and delimiter is 4,999,999,948. The tail begins
    // with the line break of the next delimiter and adds nothing.
    EXPECT_EQ(mime.PartAt(0)->size, SparseStream::kTailStart - std::ssize(kMultipart) - 7);
    std::string_view content;
    // Only the small part behind the large one is decoded, which takes a seek past 4 GiB but
    // little memory.
    EXPECT_EQ(mime.DecodePart(1, content), 0);
    EXPECT_EQ(content, "far");
}

}  // namespace
