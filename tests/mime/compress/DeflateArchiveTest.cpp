/*
 * Compresses and decompresses with DeflateArchive in raw, zlib and gzip form, with Python's zlib
 * and the gzip program as the other side. Inflate runs a stream through a fresh archive in chunks
 * and turns each outcome into a text, so that data, an error and a missing end can be compared
 * alike. Whole streams must come back unchanged however they are cut, and damaged ones must not
 * pass as good.
 */
#include "mime/compress/DeflateArchive.h"

#include "mime/MimeTestTools.h"

namespace {

// The data, or the code of the failure, or that the stream did not end.
std::string Inflate(DeflateFormat format, std::string_view stream, std::size_t chunkSize) {
    DeflateArchive archive;
    archive.format = format;
    std::string plain;
    // The last chunk may be shorter, since substr stops at the end. An empty stream never enters
    // the loop and counts as unfinished.
    for (std::size_t at = 0; at < stream.size(); at += chunkSize) {
        std::string_view output;
        if (const int code = archive.DecompressChunk(stream.substr(at, chunkSize), output);
            code != 0) {
            return std::to_string(code) + " " + archive.LastErrorText();
        }
        plain += output;
    }
    return archive.IsFinished() ? plain : "unfinished";
}

TEST(DeflateArchiveTest, ThreeFormatsGoBothWays) {
    const std::string plain = Noise(300'000, 20);
    // The numbers are zlib's window bits: negative for no header, 15 for zlib, and 16 more for
    // gzip.
    for (const auto& [format, bits] : {std::pair{DeflateFormat::Raw, std::string("-15")},
                                       {DeflateFormat::Zlib, "15"},
                                       {DeflateFormat::Gzip, "31"}}) {
        DeflateArchive archive;
        archive.format = format;
        std::string stream;
        std::string inEvents;
        const Listener listener(archive, [&](auto&, auto arguments) {
            inEvents += TextOf(arguments[0]);
            // The archive is at work while it reports, so Reset is refused here and allowed only
            // after the calls.
            EXPECT_EQ(archive.Reset(), 125);
        });
        std::string_view output;
        // Empty chunks in the middle must neither end the stream nor fail.
        for (const std::string& chunk :
             {plain.substr(0, 7), std::string(), std::string(), plain.substr(7)}) {
            ASSERT_EQ(archive.CompressChunk(chunk, false, output), 0);
            stream += output;
        }
        // Finishing again succeeds and adds nothing, or Python would find unused data behind the
        // end.
        for (int twice = 0; twice < 2; ++twice) {
            ASSERT_EQ(archive.CompressChunk("", true, output), 0);
            stream += output;
        }
        EXPECT_EQ(archive.CompressChunk("late", true, output), 112);
        EXPECT_TRUE(inEvents == stream);
        EXPECT_TRUE(Python("d = zlib.decompressobj(" + bits +
                               "); write(d.decompress(data)); assert d.eof and not d.unused_data",
                           stream) == plain);

        const std::string foreign = Python(
            "c = zlib.compressobj(wbits=" + bits + "); write(c.compress(data) + c.flush())", plain);
        EXPECT_TRUE(Inflate(format, foreign, 1) == plain);
        // The same archive now decompresses, and the events still hold its compressed output.
        inEvents.clear();
        EXPECT_EQ(archive.Decompress(foreign), 0);
        EXPECT_TRUE(inEvents == plain);
        EXPECT_EQ(archive.Reset(), 0);
        EXPECT_FALSE(archive.IsFinished());
    }
}

TEST(DeflateArchiveTest, OneDirectionMayFeedTheOther) {
    const std::string plain = Noise(300'000, 20);
    DeflateArchive archive;
    std::string_view packed;
    std::string_view unpacked;
    ASSERT_EQ(archive.CompressChunk(plain, true, packed), 0);
    // The input is a view of the archive's own output, so decompressing must not overwrite it
    // while reading.
    ASSERT_EQ(archive.DecompressChunk(packed, unpacked), 0);
    EXPECT_TRUE(unpacked == plain);
}

TEST(DeflateArchiveTest, EveryCutAndEveryFlippedByteFails) {
    const std::string plain = "ISA*00*an order, an order, an order~";
    // Cuts the ten plain header bytes off Python's gzip output and puts a header with all optional
    // fields in front, closed by its own checksum.
    const std::string withAllFields = Python(R"(
import gzip, struct
header = b'\x1f\x8b\x08\x1e' + bytes(6) + b'\x04\x00AB\x00\x00' + b'name\0comment\0'
write(header + struct.pack('<H', zlib.crc32(header) & 0xFFFF) + gzip.compress(data)[10:]))",
                                             plain);
    // The gzip program must accept the stream first, so a later failure lies with the archive.
    ASSERT_EQ(Filter({"gzip", "-d"}, withAllFields), plain);
    for (const auto& [format, stream] :
         {std::pair{DeflateFormat::Gzip, withAllFields},
          {DeflateFormat::Zlib, Python("write(zlib.compress(data))", plain)}}) {
        for (std::size_t at = 0; at < stream.size(); ++at) {
            EXPECT_EQ(Inflate(format, stream, at + 1), plain);
            EXPECT_EQ(Inflate(format, stream.substr(0, at), 100), "unfinished");
            std::string flipped = stream;
            // A changed bit may also make the archive wait for more data, so "unfinished" is
            // allowed, but the plain text never is.
            flipped[at] ^= 1;
            const std::string result = Inflate(format, flipped, 100);
            EXPECT_TRUE(result == "204 Invalid file header." || result == "unfinished" ||
                        result == "101 Error decoding compressed data.")
                << at << ": " << result;
        }
        EXPECT_TRUE(Inflate(format, "x" + stream, 100).starts_with("204"));
        // The last byte belongs to the closing check, so this fails after all the data has been
        // unpacked.
        EXPECT_TRUE(
            Inflate(format, stream.substr(0, stream.size() - 1) + "x", 100).starts_with("101"));
        EXPECT_NE(Inflate(format, stream + "x", 100), plain);
    }
    // Two gzip streams in a row read as one, and zeros behind them are ignored.
    EXPECT_EQ(Inflate(DeflateFormat::Gzip, withAllFields + withAllFields + std::string(9, '\0'), 5),
              plain + plain);
}

}  // namespace
