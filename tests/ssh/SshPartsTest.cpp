// The parts of SSH and SFTP that need no server.
#include <gtest/gtest.h>

#include <set>

#include "net/RemoteFolder.h"
#include "runtime/codec/Escapes.h"
#include "ssh/SshSettings.h"
#include "ssh/channels/SshParamCodec.h"
#include "ssh/channels/VtEscapeFilter.h"
#include "ssh/sftp/LineEndConverter.h"
#include "ssh/sftp/SftpAttributes.h"
#include "ssh/sftp/SftpTexts.h"
#include "ssh/transport/SshPacketReader.h"
#include "ssh/transport/SshPacketWriter.h"

namespace {

TEST(SshPacketTest, PaddingFillsTheBlocks) {
    for (const auto& [payload, total] : {std::pair{1U, 16U}, {7U, 16U}, {8U, 24U}}) {
        SshPacketWriter writer;
        ASSERT_EQ(writer.WritePacket(std::string(payload, '\2')), 0);
        EXPECT_EQ(writer.Output().size(), total);
        EXPECT_EQ(static_cast<unsigned>(writer.Output()[4]), total - 5 - payload);
    }
}

TEST(SshPacketTest, TheFirstCompressedPacketNeedsAZlibHeader) {
    const std::pair<const char*, const char*> cases[] = {
        {"\x79\x9C", "Unsupported compression algorithm, or stream is not in zlib format."},
        {"\x88\x1C", "Unsupported LZ77 window size."},
        {"\x78\xBB", "Dictionaries are not supported."},
        {"\x78\x9D", "FCHECK value is incorrect."},
        {"\x78\x9C\xFF", "Could not decompress packet"},
    };
    for (const auto& [bytes, text] : cases) {
        SshPacketWriter writer;
        SshPacketReader reader;
        ASSERT_EQ(writer.WritePacket(bytes), 0);
        reader.StartInflating();
        std::string_view input = writer.Output(), payload;
        EXPECT_EQ(reader.ReadPacket(input, payload), 1016);
        EXPECT_EQ(reader.LastFailure().text, text);
    }
}

void SetKeys(std::string_view cipher, std::string_view mac, SshPacketWriter& writer,
             SshPacketReader& reader) {
    SshDirectionKeys keys;
    keys.cipher = FindSshCipher(cipher);
    keys.mac = keys.cipher->IsAead() ? nullptr : FindSshMac(mac);
    const std::string key(64, 'k');
    EXPECT_EQ(keys.iv.Assign(key.data(), keys.cipher->ivLength), 0);
    EXPECT_EQ(keys.key.Assign(key.data(), keys.cipher->keyLength), 0);
    EXPECT_EQ(keys.macKey.Assign(key.data(), 20), 0);
    ASSERT_EQ(writer.SetKeys(keys, false) + reader.SetKeys(keys, false), 0);
}

// Else a stranger could read the bytes of a block, which he puts in the place of a length.
TEST(SshPacketTest, InCbcModeEveryFailureComesAtTheSameByteAndSaysTheSame) {
    const std::string payload(100, 'a'), filler(300'000, 'x');
    std::set<std::string> failures;
    for (int place = 0; place < 140; ++place) {
        SshPacketWriter writer;
        SshPacketReader reader;
        SetKeys("aes128-cbc", "hmac-sha2-256", writer, reader);
        ASSERT_EQ(writer.WritePacket(payload), 0);
        std::string bytes(writer.Output());
        bytes[static_cast<std::size_t>(place)] ^= 1;
        bytes += filler;
        std::string_view input = bytes, received;
        while (reader.ReadPacket(input, received) == 0 && !input.empty()) {
            EXPECT_EQ(received, "");
        }
        failures.insert(std::to_string(bytes.size() - input.size()) + " " +
                        reader.LastFailure().text);
    }
    EXPECT_EQ(failures,
              std::set<std::string>{"262180 SSH packet verification failed: HMAC mismatch"});
}

TEST(SshSettingsTest, NoSettingLetsANonceRepeat) {
    SshSettings settings;
    EXPECT_TRUE(settings.AreKeysUsedUp(1 << 30, 1));
    settings.rekeyThresholdBytes = 0;
    EXPECT_FALSE(settings.AreKeysUsedUp(std::uint64_t{1} << 40, 1 << 30));
    EXPECT_TRUE(settings.AreKeysUsedUp(0, std::uint64_t{1} << 31));
}

TEST(SshPacketTest, EncryptedPacketsMayArriveByteByByte) {
    const std::string payloads[] = {"\x32", std::string(31, 'a'), std::string(3000, 'b')};
    for (const std::string_view name : SplitList(kDefaultSshCiphers)) {
        for (const char* mac : {"hmac-sha1-96", "hmac-sha2-256-etm@openssh.com"}) {
            SCOPED_TRACE(testing::Message() << name << " " << mac);
            SshPacketWriter writer;
            SshPacketReader reader;
            SetKeys(name, mac, writer, reader);
            writer.StartDeflating();
            reader.StartInflating();
            std::string expected, received;
            for (const std::string& payload : payloads) {
                ASSERT_EQ(writer.WritePacket(payload), 0);
                expected += payload + '|';
            }
            for (const char& byte : writer.Output()) {
                std::string_view input(&byte, 1), payload;
                ASSERT_EQ(reader.ReadPacket(input, payload), 0) << reader.LastFailure().text;
                received.append(payload).append(payload.empty() ? "" : "|");
            }
            EXPECT_EQ(received, expected);
        }
    }
}

TEST(SshParamCodecTest, WritesAndReadsFields) {
    SshParamCodec codec;
    const std::pair<const char*, const char*> fields[] = {
        {"b", "98"},        {"i", "0x1F"}, {"s", "exit-signal"}, {"f", "yes"},
        {"sb", "4b494c4c"}, {"f", "TRUE"}, {"l", "4294967296"}};
    for (const auto& [type, value] : fields) {
        ASSERT_EQ(codec.AppendField(codec.Result(), type, value), nullptr);
    }
    const std::string payload = codec.Result();
    EXPECT_EQ(HexText(payload),
              "620000001f0000000b657869742d7369676e616c00000000044b494c4c010000000100000000");
    const std::pair<const char*, const char*> reads[] = {
        {"sshCommand", "b"},     {"channelId", "31"},    {"requestType", "exit-signal"},
        {"wantsReply", "false"}, {"COREDUMPED", "true"}, {"signalName", "KILL"},
        {"%s,b,l", "4294967296"}};
    for (const auto& [name, value] : reads) {
        ASSERT_EQ(codec.ReadField(payload, name), nullptr) << name;
        EXPECT_EQ(codec.Result(), value);
    }
    EXPECT_STREQ(codec.ReadField(payload, "colour")->text,
                 "Cannot read parameter: field name unknown.");
    EXPECT_EQ(codec.ReadField(payload, "%x")->code, 1500);
    EXPECT_EQ(codec.ReadField(payload, "%s,b,l,b")->code, 1080);
    EXPECT_EQ(codec.AppendField("", "x", "")->code, 1500);
}

TEST(VtEscapeFilterTest, DropsSequencesAcrossBlocks) {
    VtEscapeFilter filter;
    EXPECT_EQ(filter.Filter("a\x1B[1;7"), "a");
    EXPECT_EQ(filter.Filter("mb\x1B"
                            "7c\x1B[\"m\"pd"),
              "bcd");
}

TEST(LineEndConverterTest, TheResultDoesNotDependOnTheBlocks) {
    const std::string_view text = "a\r\n\r\r\nb\n\r";
    for (std::size_t size = 1; size <= text.size(); ++size) {
        LineEndConverter converter("\r\n", "|");
        std::string result;
        for (std::size_t at = 0; at < text.size(); at += size) {
            result += converter.Convert(text.substr(at, size), false);
        }
        EXPECT_EQ(result += converter.Convert({}, true), "a|\r|b\n\r") << size;
    }
}

TEST(SftpTextsTest, JoinsPaths) {
    const char* const cases[][3] = {{"/a/", "b\\c//./../d/", "/a/b/c/../d"},
                                    {"/a", "/x\\y/", "/x\\y/"},
                                    {"/", "", "/"},
                                    {"", "x", "x"},
                                    {"", "", "."},
                                    {".", "x", "./x"}};
    for (const auto& [folder, name, path] : cases) {
        EXPECT_EQ(JoinRemotePath(folder, name, true), path);
    }
    EXPECT_EQ(JoinRemotePath("/a", "b\\c", false), "/a/b\\c");
}

TEST(SftpTextsTest, FormatsTimes) {
    EXPECT_EQ(FormatFileTime(0, "", true, true), "01/01/1970 00:00:00");
    EXPECT_EQ(FormatFileTime(0, "hh tt", true, true), "00 AM");
    // date -u -d @1709647629
    EXPECT_EQ(FormatFileTime(1709647629000, "yy yyy M MMM d ddd h:m:s tt zzz", true, true),
              "24 2024 3 Mar 5 ddd 2:7:9 PM zzz");
}

TEST(SftpAttributesTest, OnlyFoldersAreFolders) {
    using Type = SftpAttributes::Type;
    for (const auto& [mode, type] : {std::pair{0140755U, Type::Socket},
                                     {0060660U, Type::BlockDevice},
                                     {0040755U, Type::Directory},
                                     {0120777U, Type::Symlink}}) {
        SshWriter old, recent;
        ByteReader oldReader(old.U32(4).U32(mode).View());
        ByteReader recentReader(recent.U32(0).U8(static_cast<std::uint8_t>(type)).View());
        SftpAttributes first, second;
        ASSERT_TRUE(first.Decode(oldReader, 3) && second.Decode(recentReader, 5));
        EXPECT_EQ(first.type, type);
        EXPECT_EQ(second.IsDirectory(), type == Type::Directory);
    }
}

}  // namespace
