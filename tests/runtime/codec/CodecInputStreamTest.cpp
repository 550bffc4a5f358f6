/*
 * Drives encoding stages that are themselves input streams: a stage pulls bytes from its source
 * and hands out the encoded text, so stages can be stacked. ReadAll empties a stream and turns a
 * failure into text, which lets the tests compare good and failed runs the same way.
 */
#include "runtime/codec/CodecInputStream.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string ReadAll(InputStream& stream, std::int64_t pieceSize) {
    std::string all;
    std::string piece(static_cast<std::size_t>(pieceSize), '\0');
    while (true) {
        // Read takes the room in count and answers the length in it, so count is set anew before
        // each call. Below zero it means the end; zero just goes round again.
        std::int64_t count = pieceSize;
        const int code = stream.Read(piece.data(), count);
        if (code != 0) {
            return "failed with " + std::to_string(code) + " " + stream.LastErrorText();
        }
        if (count < 0) {
            return all;
        }
        all.append(piece, 0, static_cast<std::size_t>(count));
    }
}

class BrokenStream : public InputStream {
public:
    int Read(void* /*buffer*/, std::int64_t& /*count*/) override {
        return ReportFailure(6, "Can't read from file");
    }
};

TEST(CodecInputStreamTest, EncodesMessageBodiesInLinesOf76) {
    // 57 bytes fill a line; the source is longer than the blocks of the stage.
    constexpr int kLines = 2000;
    ByteString body;
    std::string expected;
    for (int i = 0; i < kLines; ++i) {
        ASSERT_EQ(body.AppendRepeat(57, '\0'), 0);
        expected += std::string(76, 'A') + "\r\n";
    }
    for (const std::int64_t pieceSize : {1, 1000, 1 << 20}) {
        auto* source = new MemoryInputStream;
        ASSERT_TRUE(source->SetSource(&body));
        Base64EncodeInputStream stage;
        stage.SetSource(source);
        EXPECT_TRUE(ReadAll(stage, pieceSize) == expected);
        EXPECT_EQ(ReadAll(stage, pieceSize), "");  // the end stays the end
    }
}

TEST(CodecInputStreamTest, StagesFormChains) {
    const ByteString text("=\r\n");
    MemoryInputStream source;
    ASSERT_TRUE(source.SetSource(&text));
    QpEncodeInputStream quoted;
    quoted.SetSource(&source, false);
    Base64EncodeInputStream stage;
    stage.SetSource(&quoted, false);
    // The quoted stage hands on "=3D\r\n"; its first three bytes become PTNE and the last two
    // DQo=.
    EXPECT_EQ(ReadAll(stage, 5), "PTNEDQo=");  // "=3D" and the line end
}

TEST(CodecInputStreamTest, FailuresOfTheSourceAreNoEnd) {
    Base64EncodeInputStream stage;
    EXPECT_EQ(ReadAll(stage, 10), "");  // without a source
    stage.SetSource(new BrokenStream);
    EXPECT_EQ(ReadAll(stage, 10), "failed with 6 Can't read from file");
}

}  // namespace
