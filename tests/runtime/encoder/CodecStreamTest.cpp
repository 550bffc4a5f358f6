/*
 * Exercises the streams that codecs read from and write to, over memory, files, numbered part
 * files and a growing string, and ConvertStream, which joins them. ConvertStream reads a block,
 * passes it through Update of a codec and writes the result; between blocks it may start a new
 * part with the marks that BreakPart gives. File streams buffer what they write, so the tests end
 * the scope of the writer before they look at the file.
 */
#include "runtime/encoder/CodecStream.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "TempFolder.h"
#include "runtime/codec/Codec.h"

namespace {

// Collects the percentages of a stream as text.
ProgressCallback Into(std::string& reports) {
    // The string is held by reference and a stream may still report while it is destroyed, so the
    // string has to outlive the stream.
    return [&reports](int percentage) { reports += std::to_string(percentage) + " "; };
}

TEST(CodecStreamTest, ReportsEachPercentageOnce) {
    std::string reports;
    char buffer[200] = {};
    {
        CodecMemoryStream stream({buffer, 200}, Into(reports), 10);
        EXPECT_EQ(reports, "0 ");
        EXPECT_EQ(stream.Read(buffer, 200), 200);
        EXPECT_EQ(reports, "0 10 20 30 40 50 60 70 80 90 100 ");
        // These two calls make the destructor report the rest up to 100. Here reading has reported
        // it all, so nothing may come twice.
        stream.SetRunning(true);
        stream.SetFinalReport(true);
    }
    EXPECT_EQ(reports, "0 10 20 30 40 50 60 70 80 90 100 ");

    // A codec that was done before the end of its input.
    reports.clear();
    {
        CodecMemoryStream stream({buffer, 200}, Into(reports), 30);
        // 70 of 200 bytes are 35 percent, which passes the step at 30. The destructor adds 60, 90
        // and the final 100, though 100 is no multiple of 30.
        stream.Read(buffer, 70);
        stream.SetRunning(true);
        stream.SetFinalReport(true);
    }
    EXPECT_EQ(reports, "0 30 60 90 100 ");

    reports.clear();
    CodecMemoryStream empty(std::string_view(), Into(reports), 1);
    EXPECT_EQ(empty.Read(buffer, 1), 0);
    EXPECT_EQ(reports, "0 ");
}

TEST(CodecStreamTest, TranslatesLineEndsInTextMode) {
    const TempFolder folder;
    const std::string path = folder.At("a");
    char line[11];
    {
        CodecFileStream out;
        ASSERT_EQ(out.Open(path, CodecAccess::Write, false), 0);
        EXPECT_EQ(out.PutChar('A'), 0);
        EXPECT_EQ(out.PutChar('\n'), 0);
        EXPECT_EQ(out.WriteString("\nB\x1A"), 0);
    }
    EXPECT_EQ(folder.Content("a"), "A\r\n\r\nB\x1A");
    CodecFileStream in;
    ASSERT_EQ(in.Open(path, CodecAccess::Read, false), 0);
    // Reading turns CR LF back into one newline, so "A" and its line end count 2. The byte 1A ends
    // the text, and "B" comes without it.
    EXPECT_EQ(in.ReadLine(line, 10), 2);
    EXPECT_STREQ(line, "A\n");
    EXPECT_EQ(in.ReadLine(line, 10), 1);
    EXPECT_EQ(in.ReadLine(line, 10), 1);
    EXPECT_STREQ(line, "B");
    EXPECT_EQ(in.ReadLine(line, 10), 0);
}

TEST(CodecStreamTest, ReadsALongLineInPieces) {
    CodecMemoryStream stream(std::string_view("0123456789\r\nx"));
    char line[5];
    std::string pieces;
    // Up to 4 characters fit before the terminator. CR LF is kept and counted here, so "89\r\n" is
    // one piece.
    while (stream.ReadLine(line, 4) > 0) {
        pieces += std::string(line) + "|";
    }
    EXPECT_EQ(pieces, "0123|4567|89\r\n|x|");
}

TEST(CodecStreamTest, AFullBlockAnswersNine) {
    char block[10];
    CodecMemoryStream stream(block, 10);
    EXPECT_EQ(stream.WriteString("123456789"), 0);
    EXPECT_EQ(stream.PutChar('0'), 0);
    EXPECT_EQ(stream.PutChar('x'), kCodecOutputFull);
    EXPECT_EQ(std::string_view(block, 10), "1234567890");
    // TakeError answers the error and clears it, so Error then finds none.
    EXPECT_EQ(stream.TakeError(), kCodecOutputFull);
    EXPECT_EQ(stream.Error(), 0);

    CodecMemoryStream text(block, 4);
    text.SetBinary(false);
    EXPECT_EQ(text.WriteString("\nb"), 0);
    EXPECT_EQ(text.PutChar('\n'), kCodecOutputFull);  // room for one byte, not for CR LF
}

TEST(CodecStreamTest, AStringGrowsWhileItIsRead) {
    ByteString text("ab");
    StringStream stream(text);
    char buffer[100];
    EXPECT_EQ(stream.Read(buffer, 1), 1);
    // Writing may move the buffer of the string, yet the reading position stays at 1: 'b' and 80
    // times 'c' make the 81 bytes.
    EXPECT_EQ(stream.WriteString(std::string(80, 'c')), 0);
    EXPECT_EQ(stream.Read(buffer, 100), 81);
    EXPECT_EQ(std::string_view(buffer, 2), "bc");
    EXPECT_TRUE(stream.AtEnd());
}

TEST(CodecFileStreamTest, AnswersTheCodeOfEachFailure) {
    const TempFolder folder;
    folder.Put("a", "old");
    CodecFileStream keeps;
    EXPECT_EQ(keeps.Open(folder.At("none"), CodecAccess::Read), kCodecCannotOpen);
    EXPECT_EQ(keeps.Open(folder.At("a"), CodecAccess::Write), kCodecFileExists);
    EXPECT_EQ(keeps.Open(folder.At("none/a"), CodecAccess::Write), kCodecCannotCreate);
    EXPECT_EQ(keeps.Open(std::string(1024, 'a'), CodecAccess::Read), kCodecNameTooLong);
    EXPECT_EQ(folder.Content("a"), "old");

    CodecFileStream replaces({.overwrite = true});
    // This device opens like a file but refuses data, so the failure shows only once the buffer is
    // written out.
    ASSERT_EQ(replaces.Open("/dev/full", CodecAccess::Write), 0);
    EXPECT_EQ(replaces.PutChar('a'), 0);  // still in the buffer
    EXPECT_EQ(replaces.Flush(), kCodecWriteFailed);
    EXPECT_EQ(replaces.WriteString(std::string(5000, 'a')), kCodecWriteFailed);
}

TEST(CodecFileStreamTest, TellsWhenClosingFails) {
    const TempFolder folder;
    // The system gives out the lowest free descriptor, so nothing else may open a file before the
    // stream does. Closing that number behind the back of the stream makes its own close fail,
    // which must be told although the flush went well.
    const int next = dup(0);  // the number that the file will get
    close(next);
    CodecFileStream stream;
    ASSERT_EQ(stream.Open(folder.At("new"), CodecAccess::Write), 0);
    EXPECT_EQ(stream.Flush(), 0);
    ASSERT_EQ(close(next), 0);
    EXPECT_EQ(stream.CloseSource(), kCodecWriteFailed);
}

TEST(CodecFileStreamTest, WritesAndReadsNumberedParts) {
    const TempFolder folder;
    const CodecFileOptions parts{.numberedParts = true, .format = 1};
    {
        CodecFileStream out(parts);
        // The question marks give way to a number that starts at 00, and the ending to that of the
        // format, so .txt becomes .B64.
        ASSERT_EQ(out.Open(folder.At("out??.txt"), CodecAccess::Write), 0);
        EXPECT_EQ(out.WriteString("first li"), 0);
        EXPECT_EQ(out.NextPart(), 0);
        EXPECT_EQ(out.BytesDone(), 0u);
        EXPECT_EQ(out.WriteString("ne\nsecond"), 0);
    }
    EXPECT_EQ(folder.Content("out00.B64"), "first li");
    EXPECT_EQ(folder.Content("out01.B64"), "ne\nsecond");

    CodecFileStream in(parts);
    ASSERT_EQ(in.Open(folder.At("out??"), CodecAccess::Read), 0);
    // The parts of 8 and 9 bytes count as one text, and ReadLine joins the line that was cut
    // between them.
    EXPECT_EQ(in.GetTotalSize64(), 17u);
    char line[100];
    EXPECT_EQ(in.ReadLine(line, 99), 11);
    EXPECT_STREQ(line, "first line\n");
    EXPECT_EQ(in.ReadLine(line, 99), 6);
    EXPECT_EQ(in.ReadLine(line, 99), 0);
    EXPECT_EQ(in.Error(), 0);

    // Without a place for the number there is one part.
    CodecFileStream single(parts);
    ASSERT_EQ(single.Open(folder.At("single"), CodecAccess::Write), 0);
    EXPECT_EQ(single.NextPart(), kCodecNoMoreParts);
}

// Doubles every byte, and marks parts and the end.
class DoublingCodec : public Codec {
public:
    int Update(std::string_view input, bool last, ByteString& output) override {
        for (const char byte : input) {
            // Bytes ahead of '!' are already in output when this fails, which lets a test see that
            // they still get written.
            if (byte == '!') {
                return kCodecBadCrc;
            }
            RETURN_IF_ERROR(output.AppendRepeat(2, byte));
        }
        return last ? output.AppendChar('.') : 0;
    }
    int BreakPart(ByteString& trailer, ByteString& header) override {
        RETURN_IF_ERROR(trailer.AppendChar(')'));
        return header.AppendChar('(');
    }
};

TEST(ConvertStreamTest, SplitsTheOutputBetweenBlocks) {
    const TempFolder folder;
    CodecMemoryStream in(std::string_view("abcde"));
    DoublingCodec codec;
    {
        CodecFileStream out({.numberedParts = true});
        ASSERT_EQ(out.Open(folder.At("p?"), CodecAccess::Write), 0);
        // The size is checked between blocks, here after each input byte: "aa" is below 3 and
        // "aabb" is not, so the part closes with ')' at 5 bytes. The last part ends with the '.'
        // of the last call instead of a trailer.
        EXPECT_EQ(ConvertStream(codec, in, out, {.blockSize = 1, .limit = 3}), 0);
    }
    EXPECT_EQ(folder.Content("p0.UUE"), "aabb)");
    EXPECT_EQ(folder.Content("p1.UUE"), "(ccdd)");
    EXPECT_EQ(folder.Content("p2.UUE"), "(ee.");
}

TEST(ConvertStreamTest, PassesFailuresOfAllThreeSides) {
    DoublingCodec codec;
    ByteString text;
    StringStream out(text);
    CodecMemoryStream bad(std::string_view("ab!c"));
    EXPECT_EQ(ConvertStream(codec, bad, out), kCodecBadCrc);
    EXPECT_EQ(text.View(), "aabb");

    // Memory of the process at address 0 cannot be read.
    CodecFileStream unreadable;
    ASSERT_EQ(unreadable.Open("/proc/self/mem", CodecAccess::Read), 0);
    EXPECT_EQ(ConvertStream(codec, unreadable, out), kCodecReadFailed);
    EXPECT_EQ(text.View(), "aabb");  // without the mark of a complete text

    char block[3];
    CodecMemoryStream in(std::string_view("ab"));
    CodecMemoryStream small(block, 3);
    // "ab" becomes "aabb.", which is 5 bytes for a block of 3.
    EXPECT_EQ(ConvertStream(codec, in, small), kCodecOutputFull);
}

}  // namespace
