/*
 * Runs the encoder from end to end. Settings are plain fields; Run takes the decoded or the
 * encoded side from a file or a data field, picks the codec by the format number and writes the
 * other side. Failures come back as a code with a text. The tests go through round trips, files
 * and part files, names found in uuencoded data, digests from a codec factory handed to the
 * constructor, and settings given as text.
 */
#include "runtime/encoder/Encoder.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "TempFolder.h"

namespace {

constexpr int Code(EncoderFormat format) {
    return static_cast<int>(format);
}

// Fills the side that the operation reads and returns the other. A run that succeeds must also
// leave no error text, even right after a failed one.
std::string Converted(Encoder& encoder, int operation, std::string_view data) {
    (operation == Encoder::kEncode ? encoder.decodedData : encoder.encodedData) = ByteString(data);
    EXPECT_EQ(encoder.Run(operation), 0);
    EXPECT_STREQ(encoder.LastErrorText(), "");
    return std::string(encoder.GetOutput());
}

TEST(EncoderTest, EveryFormatFindsItsCodec) {
    static constexpr struct {
        EncoderFormat format;
        const char* plain;
        const char* encoded;
    } kCases[] = {
        {EncoderFormat::UuEncode, "abc", "begin 755 a.txt\r\n#86)C\r\n`\r\nend\r\n"},
        {EncoderFormat::Base64, "ab", "YWI="},
        {EncoderFormat::QuotedPrintable, "a=b", "a=3Db"},
        {EncoderFormat::Url, "a b*", "a%20b*"},
        {EncoderFormat::Iso2022Jp, "\x93\xFA.", "\x1B$BF|\x1B(B."},
        {EncoderFormat::Yenc, "abc",
         "=ybegin line=128 size=3\r\n\x8B\x8C\x8D\r\n=yend size=3 crc32=352441c2"},
        {EncoderFormat::Hex, "abc", "616263"},
        {EncoderFormat::XmlEntities, "a<b", "a&lt;b"},
        {EncoderFormat::Utf8, "\xC3\xA4", "\xC3\xA4"},
        {EncoderFormat::Utf7, "\xE2\x82\xAC", "+IKw-"},
        {EncoderFormat::Base32, "f", "MY======"},
        {EncoderFormat::Base64Url, "ab", "YWI"},
        {EncoderFormat::Punycode,
         "b\xC3\xBC"
         "cher",
         "bcher-kva"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(Code(c.format));
        // One encoder goes both ways, so each pair must match exactly in both directions, line
        // ends included. The file name shows up in the begin line of the uuencoded text.
        Encoder encoder;
        encoder.format = Code(c.format);
        encoder.fileName = ByteString("a.txt");
        EXPECT_EQ(Converted(encoder, Encoder::kEncode, c.plain), c.encoded);
        EXPECT_EQ(Converted(encoder, Encoder::kDecode, c.encoded), c.plain);
    }
}

TEST(EncoderTest, AnswersCodeAndTextOfEachFailure) {
    Encoder encoder;
    EXPECT_EQ(encoder.Run(3), 0);
    encoder.format = 17;
    EXPECT_EQ(encoder.Run(Encoder::kEncode), 25);
    // Digests cannot be undone. The answer is 19 although this encoder has no factory for digests,
    // so the direction is checked before a codec is asked for.
    for (const EncoderFormat digest :
         {EncoderFormat::Md5, EncoderFormat::Sha1, EncoderFormat::Hmac, EncoderFormat::Sha256}) {
        encoder.format = Code(digest);
        EXPECT_EQ(encoder.Run(Encoder::kDecode), 19);
        EXPECT_STREQ(encoder.LastErrorText(), "The current format does not support decoding.");
    }
    encoder.format = Code(EncoderFormat::Hmac);
    encoder.hmacAlgorithm = ByteString("sha-256");
    EXPECT_EQ(encoder.Run(Encoder::kEncode), 500);
    EXPECT_STREQ(encoder.LastErrorText(), "Invalid HMACAlgorithm.");

    encoder.format = Code(EncoderFormat::Base64);
    encoder.encodedData = ByteString("YW*J");
    EXPECT_EQ(encoder.Run(Encoder::kDecode), 26);
    EXPECT_STREQ(encoder.LastErrorText(), "Invalid character in base64 data.");
    // Now '*' is skipped, and the four characters left, "YWJj", make a full group.
    encoder.requireBase64Chars = false;
    EXPECT_EQ(Converted(encoder, Encoder::kDecode, "YW*Jj"), "abc");
}

TEST(EncoderTest, FilesThatFailReachTheCaller) {
    const TempFolder folder;
    const std::string present = folder.Put("present", "abc");
    // The paths depend on the folder, so the table is not static. Order matters for the checks
    // behind the loop: the last case writes "out" after the failed ones. The run from "present"
    // onto itself is refused and must leave that file whole.
    const struct {
        std::string from, to;
        bool overwrite;
        int code;
    } kCases[] = {
        {folder.At("none"), folder.At("out"), false, 4},
        {present, folder.At("none/out"), true, 3},
        {present, present, false, 8},
        {present, "/dev/full", true, 6},  // noticed only when the last block is written
        {"/proc/self/mem", folder.At("out"), true, 5},
        {present, folder.At("out"), true, 0},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.from + " to " + c.to);
        Encoder encoder;
        encoder.format = Code(EncoderFormat::Hex);
        encoder.decodedFile = ByteString(c.from);
        encoder.encodedFile = ByteString(c.to);
        encoder.overwrite = c.overwrite;
        EXPECT_EQ(encoder.Run(Encoder::kEncode), c.code);
        EXPECT_STREQ(encoder.LastErrorText(), CodecErrorText(c.code));
    }
    EXPECT_EQ(folder.Content("out"), "616263");
    EXPECT_EQ(folder.Content("present"), "abc");
}

// Every format that cuts its output gives parts of the asked size that decode as one.
TEST(EncoderTest, PartFilesHoldOneText) {
    std::string data;
    // 7 is odd, so i * 7 passes through all 256 byte values before it repeats, both those that
    // quoted-printable may keep and those it must escape.
    for (int i = 0; i < 5000; ++i) {
        data += static_cast<char>(i * 7);
    }
    for (const EncoderFormat format : {EncoderFormat::UuEncode, EncoderFormat::Base64,
                                       EncoderFormat::QuotedPrintable, EncoderFormat::Base32}) {
        SCOPED_TRACE(Code(format));
        const TempFolder folder;
        Encoder encoder;
        encoder.format = Code(format);
        encoder.decodedFile = ByteString(folder.Put("plain", data));
        encoder.encodedFile = ByteString(folder.At("out??"));
        encoder.maxFileSize = 1000;
        ASSERT_EQ(encoder.Run(Encoder::kEncode), 0);
        int parts = 0;
        for (const auto& entry : std::filesystem::directory_iterator(folder.Path())) {
            if (entry.path().filename() != "plain") {
                ++parts;
                EXPECT_LE(entry.file_size(), 1000u);
            }
        }
        // The 5000 bytes grow when encoded, so files of at most 1000 bytes must be at least six;
        // fewer would mean lost data.
        EXPECT_GT(parts, 5);
        if (format == EncoderFormat::UuEncode) {
            const std::string number = std::to_string(parts);
            // File names count from 0 and the marks from 1: with 8 parts the last file is out07
            // and says 8 of 8. The name built here holds for up to 10 parts.
            const std::string last = folder.Content("out0" + std::to_string(parts - 1) + ".UUE");
            EXPECT_NE(last.find("End of part " + number + " of " + number), std::string::npos);
        }

        // Without a file name the decoded text goes to the data field. encodedFile still has its
        // question marks, so decoding reads the parts in turn.
        encoder.decodedFile.Clear();
        ASSERT_EQ(encoder.Run(Encoder::kDecode), 0);
        EXPECT_EQ(encoder.GetOutput(), data);
    }
}

TEST(EncoderTest, PartsNeedAPlaceForTheirNumber) {
    const TempFolder folder;
    Encoder encoder;
    encoder.format = Code(EncoderFormat::Base64);
    // 1000 bytes become 1336 base64 characters, so a limit of 500 calls for a second part. The
    // name has no question marks to number it, and the run ends with 17.
    encoder.decodedData = ByteString(std::string(1000, 'a'));
    encoder.encodedFile = ByteString(folder.At("out"));
    encoder.maxFileSize = 500;
    EXPECT_EQ(encoder.Run(Encoder::kEncode), 17);
}

TEST(EncoderTest, UudecodingWritesOnlyIntoTheGivenFolder) {
    // The slash at the end of decodedFile makes it a folder, and the file name is taken from the
    // begin line. Folders in that name, in either style, are dropped. With ".." and "x/" no name
    // of a file is left, and the run fails with 3.
    static constexpr struct {
        const char* name;
        int code;
        const char* file;
    } kCases[] = {
        {"a.txt", 0, "in/a.txt"},     {"../../b.txt", 0, "in/b.txt"},
        {"C:\\c.txt", 0, "in/c.txt"}, {"..", 3, nullptr},
        {"x/", 3, nullptr},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        const TempFolder folder;
        std::filesystem::create_directory(folder.At("in"));
        Encoder encoder;
        // No format is set, so this also relies on uuencoding being the default.
        encoder.encodedData =
            ByteString(std::string("begin 644 ") + c.name + "\r\n#86)C\r\n`\r\nend\r\n");
        encoder.decodedFile = ByteString(folder.At("in/"));
        EXPECT_EQ(encoder.Run(Encoder::kDecode), c.code);
        if (c.file != nullptr) {
            EXPECT_EQ(folder.Content(c.file), "abc");
            EXPECT_EQ(encoder.fileMode.View(), "644");
        }
    }
}

// Stands in for the hashes: its digest is the key and the input.
class PlainDigest : public Codec {
public:
    explicit PlainDigest(const ByteString* key) : text_(key == nullptr ? "-" : key->View()) {}
    // Gathers the input and writes nothing until the last call, as a hash does.
    int Update(std::string_view input, bool last, ByteString& output) override {
        RETURN_IF_ERROR(text_.Append(input));
        return last ? output.AppendString(text_) : 0;
    }

private:
    ByteString text_;
};

TEST(EncoderTest, WritesDigestsAsAsked) {
    // Static, so the lambda can set it without a capture.
    static int algorithm = 0;
    Encoder encoder([](int id, const ByteString* key) -> std::unique_ptr<Codec> {
        algorithm = id;
        return std::make_unique<PlainDigest>(key);
    });
    encoder.format = Code(EncoderFormat::Sha256);
    // Without a key the digest starts with '-', so the bytes are '-', 'J' and 'k', in hex 2d, 4a
    // and 6b.
    EXPECT_EQ(Converted(encoder, Encoder::kEncode, "Jk"), "2d4a6b");
    EXPECT_EQ(algorithm, 2);
    encoder.upperCaseHash = true;
    EXPECT_EQ(Converted(encoder, Encoder::kEncode, "Jk"), "2D4A6B");
    encoder.encodeHash = false;
    EXPECT_EQ(Converted(encoder, Encoder::kEncode, "Jk"), "-Jk");

    encoder.format = Code(EncoderFormat::Hmac);
    // 0x marks a key written in hex: 4b45 stands for the bytes "KE".
    encoder.hmacKey = ByteString("0x4b45");
    encoder.hmacAlgorithm = ByteString("SHA-384");
    EXPECT_EQ(Converted(encoder, Encoder::kEncode, "Jk"), "KEJk");
    EXPECT_EQ(algorithm, 7);
    // Here the number behind the algorithm is a length in bits: 24 bits keep 3 bytes, so "KEJk" is
    // cut to "KEJ".
    encoder.hmacAlgorithm = ByteString("SHA1-24");
    EXPECT_EQ(Converted(encoder, Encoder::kEncode, "Jk"), "KEJ");

    Encoder without;
    without.format = Code(EncoderFormat::Md5);
    EXPECT_EQ(without.Run(Encoder::kEncode), 702);
}

TEST(EncoderTest, AnswersItsSettings) {
    Encoder encoder;
    encoder.base64LineBreak = false;
    encoder.hmacAlgorithm.Clear();
    // Must take back both changes above; the replies "1" and "MD5" below show it.
    encoder.Reset();
    // The cases share one encoder and run in order. A text with '=' sets a value and one without
    // asks for it; names may be written in lower case. Numbers may be hex (0x400 is 1024), and
    // 4294967295 comes back as -1, its value in 32 signed bits.
    static constexpr struct {
        const char* request;
        const char* query;
        const char* reply;
    } kCases[] = {
        {nullptr, "EncodeHash", "True"},
        {nullptr, "base64linebreak", "1"},
        {nullptr, "HMACAlgorithm", "MD5"},
        {nullptr, "URLUnreservedChars", "*"},
        {"EncodeHash=no", "EncodeHash", "False"},
        {"RequireBase64Chars=0", "RequireBase64Chars", "0"},
        {"MaxFileSize=0x400", "MaxFileSize", "1024"},
        {"MaxFileSize=4294967295", "MaxFileSize", "-1"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.query);
        const char* reply = nullptr;
        if (c.request != nullptr) {
            EXPECT_EQ(encoder.ConfigText(c.request, reply), 0);
        }
        EXPECT_EQ(encoder.ConfigText(c.query, reply), 0);
        EXPECT_STREQ(reply, c.reply);
    }
    const char* reply = nullptr;
    EXPECT_EQ(encoder.ConfigText("None", reply), -1);
    EXPECT_STREQ(encoder.LastErrorText(), "Unknown config setting. (None)");
}

}  // namespace
