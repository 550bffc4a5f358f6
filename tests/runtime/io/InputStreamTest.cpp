/*
 * Checks that memory, buffer and file streams obey one reading contract, and that wrappers pass on
 * data, failures and ownership. A count carries the request into Read and the result out of it,
 * with -1 as the end mark. The tee copies what is read to a recording sink, while the adapter
 * loops over a host stream that moves only small pieces. Two tests swap or close a file's
 * descriptor from outside to cause real system errors.
 */
#include "runtime/io/InputStream.h"

#include <algorithm>
#include <filesystem>
#include <memory>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "TempFolder.h"
#include "runtime/io/StreamAdapter.h"

namespace {

// The counts of reads of two bytes until the end mark.
std::string CountsOfTwo(InputStream& stream) {
    std::string counts;
    std::int64_t count = 0;
    while (count >= 0) {
        char buffer[2];
        // Read overwrites the count with its result, so the request is set again for each call.
        count = 2;
        EXPECT_EQ(stream.Read(buffer, count), 0);
        counts += std::to_string(count) + " ";
    }
    return counts;
}

TEST(InputStreamTest, EveryStreamKeepsTheContract) {
    const TempFolder folder;
    const ByteString text("12345");
    MemoryInputStream memory;
    BufferInputStream buffer;
    FileInputStream file;
    EXPECT_TRUE(memory.SetSource(&text));
    EXPECT_TRUE(buffer.SetData("12345", 5));
    EXPECT_TRUE(file.Open(folder.Put("a", "12345")));
    for (InputStream* stream : std::initializer_list<InputStream*>{&memory, &buffer, &file}) {
        EXPECT_EQ(stream->Available(), 5);
        std::int64_t count = 1;
        // Without a buffer the byte is still consumed: "1" is skipped, and ReadByte gets "2".
        EXPECT_EQ(stream->Read(nullptr, count), 0);  // skips
        std::uint8_t byte = 0;
        EXPECT_EQ(stream->ReadByte(byte), 0);
        EXPECT_EQ(byte, '2');
        count = 0;
        // A request for nothing also answers -1, although "345" is still unread. The mark
        // therefore proves an end only after a request above zero.
        EXPECT_EQ(stream->Read(&byte, count), 0);
        EXPECT_EQ(count, -1);
        EXPECT_EQ(CountsOfTwo(*stream), "2 1 -1 ");
        // ReadByte has no count for an end mark, so the end comes as a code of its own.
        EXPECT_EQ(stream->ReadByte(byte), 781);
        EXPECT_FALSE(stream->MarkSupported());
        EXPECT_EQ(stream->Reset(), 780);
        EXPECT_STREQ(stream->LastErrorText(), "Mark/Reset not supported.");
        stream->Close();
        EXPECT_EQ(stream->Available(), 0);
    }
}

TEST(InputStreamTest, AFileThatFailsIsNoFileThatEnds) {
    const TempFolder folder;
    FileInputStream file;
    EXPECT_FALSE(file.Open(folder.At("none")));

    // Cut while it is read: the stream ends early.
    const std::string path = folder.Put("a", "12345");
    ASSERT_TRUE(file.Open(path));
    // The stream was opened with 5 bytes and now has 3, so it gives two, one and then the normal
    // end mark without an error.
    std::filesystem::resize_file(path, 3);
    EXPECT_EQ(CountsOfTwo(file), "2 1 -1 ");

    // The file gets the lowest free descriptor, which can then be made one that only writes.
    file.Close();
    const int descriptor = dup(0);
    close(descriptor);
    ASSERT_TRUE(file.Open(path));
    const int writeOnly = open("/dev/null", O_WRONLY);
    // The stream keeps its descriptor number, but behind it is now a file that cannot be read.
    ASSERT_EQ(dup2(writeOnly, descriptor), descriptor);
    close(writeOnly);
    char buffer[3];
    std::int64_t count = 3;
    EXPECT_EQ(file.Read(buffer, count), kFileReadFailed);
    // The count is -1 as at a normal end, so only the returned code tells a failure from an end.
    EXPECT_EQ(count, -1);
}

// Lines and data go into one string, so their order can be checked as well. The test sets the
// result to make the listener fail.
class RecordingSink : public LogSink {
public:
    bool IsDataLogOn() override { return true; }
    int GetLogLevel() override { return 1; }
    int LogLine(int level, const char* text, const char* category) override {
        content += std::to_string(level) + text + category;
        return result;
    }
    int LogData(const char*, const void*, int) override { return 0; }
    int WriteData(const char* suffix, const void* bytes, int count) override {
        content += std::string(suffix) + "<" +
                   std::string(static_cast<const char*>(bytes), static_cast<std::size_t>(count)) +
                   ">";
        return result;
    }

    std::string content;
    int result = 0;
};

TEST(TeeInputStreamTest, CopiesHeaderAndDataToTheListener) {
    // The header is logged with exactly one blank line after it: what is missing of the two line
    // ends is added, and nothing is added when both are there. An empty header is not logged.
    static constexpr struct {
        const char* header;
        const char* written;
    } kCases[] = {
        {"", ""},
        {"A: b", ".in<A: b\r\n\r\n>"},
        {"A: b\r\n", ".in<A: b\r\n\r\n>"},
        {"A: b\r\n\r\n", ".in<A: b\r\n\r\n>"},
    };
    for (const auto& c : kCases) {
        auto source = std::make_unique<BufferInputStream>();
        ASSERT_TRUE(source->SetData("xyz", 3));
        RecordingSink sink;
        TeeInputStream tee;
        // The last argument hands over ownership. The tee then deletes the source, so the smart
        // pointer must release it, but only once attaching has succeeded.
        ASSERT_TRUE(tee.Attach(source.get(), &sink, ".in", c.header, true));
        EXPECT_FALSE(tee.Attach(source.get(), &sink, ".in", c.header, false));
        source.release();
        ByteString text;
        EXPECT_EQ(AppendStreamToString(tee, text), 0);
        EXPECT_EQ(text.View(), "xyz");
        // The data appears once, so reaching the end logs no empty piece.
        EXPECT_EQ(sink.content, std::string(c.written) + ".in<xyz>");
    }
}

TEST(TeeInputStreamTest, AFailingListenerStopsTheStream) {
    BufferInputStream source;
    ASSERT_TRUE(source.SetData("xyz", 3));
    RecordingSink sink;
    TeeInputStream tee;
    // The source lives on the stack, so the tee must not own it.
    ASSERT_TRUE(tee.Attach(&source, &sink, ".in", "", false));
    sink.result = 701;
    ByteString text;
    // The listener's own code reaches the caller unchanged, although the source was read without
    // trouble.
    EXPECT_EQ(AppendStreamToString(tee, text), 701);
}

// Moves at most two bytes at a time and accepts four in all.
class SmallHostStream : public HostStream {
public:
    std::int64_t Read(void* buffer, std::int64_t count) override { return Move(buffer, count); }
    std::int64_t Write(const void*, std::int64_t count) override { return Move(nullptr, count); }
    void Close() override { closed = true; }
    std::int64_t GetLength() override { return 4; }
    std::int64_t Seek(std::int64_t offset, int) override { return offset; }

    bool closed = false;

private:
    std::int64_t Move(void* buffer, std::int64_t count) {
        // A request for 3 bytes is served as 2 and 1, which leaves 1 of the 4. The next request
        // for 3 gets that one and then 0, so a loop must treat 0 as the end.
        const std::int64_t moved = std::min<std::int64_t>({count, left_, 2});
        if (buffer != nullptr) {
            std::fill_n(static_cast<char*>(buffer), moved, 'h');
        }
        left_ -= moved;
        return moved;
    }
    std::int64_t left_ = 4;
};

TEST(StreamAdapterTest, LoopsOverAHostStream) {
    char buffer[8];
    SmallHostStream reader;
    StreamAdapter adapter{&reader, nullptr, true};
    EXPECT_TRUE(adapter.IsOpen());
    EXPECT_EQ(adapter.GetSize(), 4);
    EXPECT_EQ(adapter.ReadFully(buffer, 3), 0);
    EXPECT_EQ(std::string_view(buffer, 3), "hhh");
    EXPECT_EQ(adapter.ReadFully(buffer, 3), kFileTooShort);
    // The adapter owns this stream, so the failed read has closed it too.
    EXPECT_TRUE(reader.closed);
    EXPECT_FALSE(adapter.IsOpen());

    SmallHostStream writer;
    adapter = {&writer, nullptr, false};
    EXPECT_EQ(adapter.WriteAll(buffer, 3), 0);
    EXPECT_EQ(adapter.WriteAll(buffer, 3), kFileWriteFailed);
    adapter.Close();
    // This adapter does not own its stream, so neither the failed write nor Close may close it.
    EXPECT_FALSE(writer.closed);
}

TEST(StreamAdapterTest, TellsWhenClosingAFileFails) {
    const TempFolder folder;
    const int next = dup(0);  // the number that the file will get
    close(next);
    File file;
    ASSERT_EQ(file.OpenWrite(folder.At("new")), 0);
    StreamAdapter adapter{nullptr, &file, false};
    EXPECT_EQ(adapter.WriteAll("text", 4), 0);
    // Closing the descriptor behind the file's back makes the file's own close fail. The write had
    // succeeded, so Close is the only place left to report it.
    ASSERT_EQ(close(next), 0);
    EXPECT_EQ(adapter.Close(), kFileWriteFailed);
}

}  // namespace
