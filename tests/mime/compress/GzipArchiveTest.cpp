/*
 * Holds GzipArchive against the gzip and compress programs in both directions, and then against
 * hand-made headers, damaged bytes, aborts and file selection. The fixture keeps one archive
 * object for a whole test, and its archive, method, settings and last error stay from one call to
 * the next, so the order of the statements matters. Extract() sets up the archive and unpacks it
 * into "out"; tests that pack or need another target call the archive directly. The last test
 * leaves the fixture out and checks the memory channel alone.
 */
#include "mime/compress/GzipArchive.h"

#include "TempFolder.h"
#include "mime/MimeTestTools.h"
#include "runtime/io/FileHelpers.h"

using namespace std::string_literals;

namespace {

class GzipArchiveTest : public testing::Test {
protected:
    // Into the folder "out".
    int Extract(const std::string& name, const std::string& bytes) {
        EXPECT_EQ(archive.SetArchiveFile(folder.Put(name, bytes)), 0);
        // Goes by the last letter alone and respects case: "a.Z" is read as compress output,
        // "a.gz" and "out/f" as gzip. The method stays set for a later Compress().
        archive.method = name.ends_with('Z') ? GzipMethod::UnixCompress : GzipMethod::Gzip;
        archive.extractToPath = ByteString(folder.At("out"));
        return archive.Extract();
    }

    // Declared before the archive, so that it is destroyed after it and the folder outlives the
    // object that works in it.
    TempFolder folder;
    GzipArchive archive;
    // It fills the table of 16-bit codes, and then compresses worse: a reason for clear codes.
    const std::string plain = Noise(900'000, 4) + Noise(200'000) + std::string(300'000, 'x');
};

TEST_F(GzipArchiveTest, GzipGoesBothWaysWithNameTimeAndMembers) {
    // In milliseconds. The header holds seconds: 1,000,000,000 is 0x3B9ACA00, which gives the
    // bytes 00 CA 9A 3B in little-endian order below.
    constexpr std::int64_t kModified = 1'000'000'000'000;
    const std::string input = folder.Put("input", plain);
    // Has to come before Compress(), which takes the time in the header from the input file.
    ASSERT_EQ(SetFileTimesByName(input, kModified, 0, 0), 0);
    ASSERT_EQ(archive.SetArchiveFile(folder.At("new/order.edi.GZ")), 0);
    Configure(archive, "FileComment=for you");
    ASSERT_EQ(archive.Compress(input), 0);
    // The second argument appends, so the archive now has two members, which gzip joins when it
    // unpacks.
    ASSERT_EQ(archive.Compress(folder.Put("more", "tail"), true), 0);
    const std::string packed = folder.Content("new/order.edi.GZ");
    // The flags 0x18 are 0x08 for a name and 0x10 for a comment. The name comes from the archive
    // without its ".GZ", not from "input". The suffix s keeps the zero bytes, at which a plain
    // literal would end.
    EXPECT_TRUE(
        packed.starts_with("\x1F\x8B\x08\x18\x00\xCA\x9A\x3B\x00\xFForder.edi\0for you\0"s));
    EXPECT_TRUE(Filter({"gzip", "-d"}, packed) == plain + "tail");
    // The same file as the archive, spelled differently. A comparison of the path texts would miss
    // it, and the archive would be packed into itself.
    EXPECT_EQ(archive.Compress(folder.At("new/../new/order.edi.GZ")), 112);
    EXPECT_EQ(archive.Compress(folder.At("none")), 112);
    EXPECT_EQ(archive.LastErrorText(), "Cannot open file to be compressed \"" + folder.At("none") +
                                           "\". (error 0x2). No such file or directory.");
    // Neither of the two refused inputs has touched the archive.
    EXPECT_TRUE(folder.Content("new/order.edi.GZ") == packed);

    ASSERT_EQ(archive.Reset(), 0);
    // With a file name, gzip stores name and time, so the output is "out/input" and not "out/a".
    // The second member comes from standard input without a name and continues the same file.
    ASSERT_EQ(Extract("a.gz", Filter({"gzip", "-c", input}, "") + Filter({"gzip"}, "tail")), 0);
    EXPECT_TRUE(folder.Content("out/input") == plain + "tail");
    EXPECT_EQ(GetFileModifiedLocal(folder.At("out/input")), GetFileModifiedLocal(input));
    // A name without a value reads the setting. It tells the size of the last member, "tail", not
    // the sum of both.
    EXPECT_EQ(Configure(archive, "FileDecompressedSize"), "4");
}

TEST_F(GzipArchiveTest, UnixCompressGoesBothWays) {
    // The widest code is 12 or 16 bits. With -f, compress writes its output even where that is no
    // shorter than the input.
    for (const char* width : {"-b12", "-b16"}) {
        ASSERT_EQ(Extract("a.Z", Filter({"compress", "-cf", width}, plain)), 0);
        EXPECT_TRUE(folder.Content("out/a") == plain) << width;
    }
    // Nothing is set up again here: "a.Z" and its method are left from the last Extract(), and
    // each Compress() replaces the archive. The contents of one byte and of none are the edge
    // cases for the first code.
    for (const std::string& content : {plain, "a"s, ""s}) {
        ASSERT_EQ(archive.Compress(folder.Put("input", content)), 0);
        EXPECT_TRUE(Filter({"gzip", "-d"}, folder.Content("a.Z")) == content);
    }
}

TEST_F(GzipArchiveTest, NamesStayInsideTheFolder) {
    // From standard input gzip stores no name, so the header is just its 10 fixed bytes.
    const std::string nameless = Filter({"gzip"}, "x");
    const auto named = [&](const std::string& name) {
        // Sets the name flag, keeps the time, extra flags and system byte (offsets 4 to 9), and
        // puts the name with its zero before the compressed data. The checksum at the end covers
        // only the content, so it still fits.
        return "\x1F\x8B\x08\x08" + nameless.substr(4, 6) + name + '\0' + nameless.substr(10);
    };
    // Without a stored name the archive's name serves, less ".gz"; one with another ending gets a
    // suffix. Of a stored path only the last part counts, and ".." leaves nothing usable, so
    // "e.gz" gives "e".
    for (const auto& [archiveName, bytes, name] : {std::tuple{"a.gz", nameless, "a"},
                                                   {"b.gzip", nameless, "b.gzip.0.unzipped"},
                                                   {"c.gz", named("../../d"), "d"},
                                                   {"e.gz", named(".."), "e"}}) {
        EXPECT_EQ(Extract(archiveName, bytes), 0);
        EXPECT_EQ(folder.Content("out/"s + name), "x") << name;
    }
    EXPECT_EQ(Extract("out/f", named("f")), 112);  // the archive itself
    EXPECT_EQ(Extract("g.gz", named(std::string(501, 'g'))), 102);
    EXPECT_STREQ(archive.LastErrorText(), "File name unreadable.");
}

TEST_F(GzipArchiveTest, ASecondUseOverwritesNothingOfTheFirst) {
    const std::string packed = Filter({"gzip"}, "one");
    ASSERT_EQ(Extract("a.gz", packed), 0);
    // The object has just written "out/a". Neither this packing nor the next extraction may go on
    // with that output.
    ASSERT_EQ(archive.Compress(folder.Put("more", "two"), true), 0);
    ASSERT_EQ(Extract("b.gz", Filter({"gzip"}, "other")), 0);
    EXPECT_EQ(folder.Content("out/a"), "one");

    TestHostStream stream(packed);
    ASSERT_EQ(archive.SetArchiveStream(&stream), 0);
    // The content alone could not show that the archive moved to the end before it appended. The
    // position does.
    ASSERT_EQ(archive.Compress(folder.At("more"), true), 0);
    EXPECT_EQ(stream.position, std::ssize(packed));  // its writes go to the end in any case
    EXPECT_EQ(Filter({"gzip", "-d"}, stream.bytes), "onetwo");
}

TEST_F(GzipArchiveTest, DamagedArchivesLeaveNoFile) {
    const std::string good = Filter({"gzip"}, plain);
    const char* kDamaged = "Error while decompressing content.";
    // The third byte of a .Z file has the code width in its low five bits: 0x91 asks for 17, 0xB0
    // sets bit 5 and 0xD0 bit 6. Codes start at 9 bits, lowest bit first: 01 01 gives 257, and 61
    // 04 02 gives 0x61 and then 258, while 257 is the highest code possible there. The length at
    // the end of the gzip data is below 2^24, so its last byte is zero and "x" surely changes it.
    const struct {
        std::string name, bytes;
        int code;
        const char* text;
    } kCases[] = {
        {"a.gz", good.substr(0, 9), 102, "The GZIP header is invalid."},
        {"a.gz", good.substr(0, good.size() / 2), 111, kDamaged},
        {"a.gz", good.substr(0, good.size() - 1) + "x", 111, kDamaged},
        {"a.gz", good + "junk", 111, kDamaged},
        {"a.Z", "\x1F", 102, "Unable to read magic number."},
        {"a.Z", good, 102, "Invalid input magic number."},
        {"a.Z", "\x1F\x9D", 102, "Unable to read header."},
        {"a.Z", "\x1F\x9D\x91", 102, "Data compressed with maxBits > 16."},
        {"a.Z", "\x1F\x9D\xB0", 102, "Header extension bit set."},
        {"a.Z", "\x1F\x9D\xD0", 102, "Header bit 6 set."},
        {"a.Z", "\x1F\x9D\x88", 111, kDamaged},
        {"a.Z", "\x1F\x9D\x90\x01\x01", 111, kDamaged},      // 257 with nothing before it
        {"a.Z", "\x1F\x9D\x90\x61\x04\x02", 111, kDamaged},  // "a", then 258
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(Extract(c.name, c.bytes), c.code);
        EXPECT_STREQ(archive.LastErrorText(), c.text);
        // Half an archive yields content before the error shows, so the file begun by then has to
        // be removed again.
        EXPECT_FALSE(PathExists(folder.At("out/a"))) << c.text;
    }
}

TEST_F(GzipArchiveTest, WorksInMemoryStreamsAndEvents) {
    const std::string input = folder.Put("input", plain);
    // No archive has been chosen yet, which both directions report with the same code.
    EXPECT_EQ(archive.Compress(input), 119);
    EXPECT_EQ(archive.Extract(), 119);
    TestHostStream stream("", 1000);
    ASSERT_EQ(archive.SetArchiveStream(&stream) | archive.Compress(input), 0);
    EXPECT_EQ(stream.timesClosed, 1);

    for (const char* setting :
         {"WriteToFile=false", "WriteToProperties=true", "WriteToProgressEvent=true"}) {
        Configure(archive, setting);
    }
    std::string inEvents;
    std::int64_t percentage = 0;
    const Listener listener(archive, [&](auto&, auto arguments) {
        inEvents += TextOf(arguments[0]);
        percentage = arguments[3].Number();
        // While an event runs, settings are locked: a change is refused with 125 and the
        // extraction goes on unharmed.
        const char* reply = nullptr;
        EXPECT_EQ(archive.ConfigText("WriteToProperties=false", reply), 125);
    });
    ASSERT_EQ(archive.Extract(), 0);
    EXPECT_TRUE(inEvents == plain && archive.extractedData.View() == plain);
    EXPECT_EQ(percentage, 100);

    ASSERT_EQ(archive.SetArchiveData("") | archive.Compress(input) | archive.Extract(), 0);
    // The same input has the same name and time, so memory and stream receive equal bytes. The
    // listener is still adding to inEvents, which is therefore not compared again.
    EXPECT_TRUE(archive.ArchiveData() == stream.bytes && archive.extractedData.View() == plain);
}

TEST_F(GzipArchiveTest, ReadOnlyFilesAndAbortsGoByTheSettings) {
    const std::string packed = Filter({"gzip"}, plain);
    std::filesystem::create_directory(folder.At("out"));
    ASSERT_EQ(platform::SetReadOnly(folder.Put("out/a", "old"), true), 0u);
    EXPECT_EQ(Extract("a.gz", packed), 112);
    EXPECT_EQ(archive.LastErrorText(), "File " + folder.At("out/a") + " exists and is readonly.");

    // Storing 1 in the error event lets the extraction pass over the file and return 0. Any other
    // event aborts, which also returns 0, so only the files tell the outcomes apart.
    const Listener listener(archive, [&](const EventType& type, auto arguments) {
        if (&type == &kArchiveErrorEvent) {
            arguments[3].StoreNumber(1);
        } else {
            archive.Abort();
        }
    });
    EXPECT_EQ(archive.Extract(), 0);
    EXPECT_EQ(folder.Content("out/a"), "old");
    Configure(archive, "OverwriteReadOnlyFiles=true");
    EXPECT_EQ(archive.Extract(), 0);
    // The read-only file was replaced before the abort, so deleting the partial output leaves
    // neither old nor new content.
    EXPECT_FALSE(PathExists(folder.At("out/a")));
    Configure(archive, "DeleteOnAbort=false");
    EXPECT_EQ(archive.Extract(), 0);
    // The abort came with the first block of 65536 bytes, and that much stays of the 1.4 million.
    EXPECT_EQ(folder.Content("out/a").size(), 65536u);
}

TEST_F(GzipArchiveTest, SelectsFiles) {
    ASSERT_EQ(archive.SetArchiveFile(folder.Put("self.edi", "")), 0);
    // Patterns are separated by "|" and ignore case, and a slash at the end makes one fit folders.
    archive.includedFiles = ByteString("*.EDI|d[12]/");
    archive.excludedFiles = ByteString("b?.*");
    Configure(archive, "ExcludedAttributes=HR");
    ASSERT_EQ(platform::SetReadOnly(folder.Put("fixed.edi", ""), true), 0u);
    std::filesystem::create_directory(folder.At("d1"));
    EXPECT_TRUE(archive.IsSelected(folder.Put("a.edi", "")));
    EXPECT_TRUE(archive.IsSelected(folder.At("d1")));
    // "self.edi" is the archive and "fixed.edi" has an excluded attribute. "d2" fits the folder
    // pattern, but there is no such folder.
    for (const char* name : {"self.edi", "fixed.edi", "b1.edi", "a.txt", "d2"}) {
        EXPECT_FALSE(archive.IsSelected(folder.At(name))) << name;
    }
    EXPECT_EQ(ArchiveBase::StoredPath("C:a\\b").View(), "a/b");
}

TEST(ArchiveChannelTest, MemoryGrowsOnlyAtItsEnd) {
    ByteString bytes("\x01\x02\x03\x04\xF5");
    MemoryChannel channel(bytes);
    EXPECT_EQ(channel.ReadUInt16LE(), 0x0201);
    // Position 2 of 5 is not the end, so the write is refused and does not move the position: one
    // step back gives 1. The four bytes from there, 02 03 04 F5, make 0xF5040302.
    EXPECT_EQ(channel.WriteByte('x'), -99);
    EXPECT_EQ(channel.SeekCurrent(-1), 1);
    EXPECT_EQ(channel.ReadUInt32LE(), 0xF5040302);
    EXPECT_EQ(channel.ReadByte(), -1);
    // A seek past the end fails and leaves the position at 5, where the next write may append.
    EXPECT_EQ(channel.SeekEnd(1), -1);
    EXPECT_EQ(channel.WriteByte('x'), 0);
    EXPECT_EQ(channel.GetSize(), 6);
}

}  // namespace
