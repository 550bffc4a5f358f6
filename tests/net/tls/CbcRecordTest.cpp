// Records with padding that no peer makes by itself, built from the plain cipher and HMAC.
#include <gtest/gtest.h>

#include "crypto/symmetric/aes/Aes.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "net/tls/engine/TlsCipherState.h"
#include "net/tls/engine/TlsPrimitives.h"
#include "net/tls/engine/TlsWriter.h"

namespace {

// Long enough for the suites used here. Keys cuts the cipher key and the MAC key to the lengths of
// a suite and keeps views, so these strings must outlive it.
const std::string kKey(32, 'k'), kIv(16, 'i'), kMacKey(48, 'm');

struct Keys : RecordKeys {
    explicit Keys(const TlsCipherSuite& suite)
        : RecordKeys{std::string_view(kKey).substr(0, suite.keyLength), kIv,
                     std::string_view(kMacKey).substr(0, DigestLength(suite.macHash))} {}
};

// Lays out a block in place of the explicit IV, the content, its MAC and the padding. The MAC
// covers a sequence number of 0, as two zeros of four bytes, then type, version, length and
// content. Each padding byte holds the count less one: 3 bytes are 02 02 02.
std::string PlainFragment(const TlsCipherSuite& suite, const std::string& content, int padding) {
    TlsWriter covered;
    covered.Number(0, 4).Number(0, 4).U8(23).U16(kTls12).Field(2, content);
    HmacObject hmac;
    ByteString mac;
    hmac.Init(static_cast<int>(suite.macHash), kMacKey.data(), DigestLength(suite.macHash));
    EXPECT_EQ(hmac.Compute(covered.View().data(), std::ssize(covered.View()), mac), 0);
    return (std::string(16, 'v') + content)
        .append(mac.View())
        .append(padding, static_cast<char>(padding - 1));
}

// A new cipher state for each call expects sequence number 0, which is what PlainFragment put
// under the MAC. The size must be a multiple of 16, as whole blocks are encrypted. The caller's
// text stays as it was, because plain is a copy.
OpenedRecord EncryptAndOpen(const TlsCipherSuite& suite, std::string plain) {
    Aes aes;
    aes.SetKey(BytesOf(kKey), suite.keyLength);
    auto* const bytes = reinterpret_cast<std::uint8_t*>(plain.data());
    aes.EncryptChain(BytesOf(kIv), bytes, bytes, plain.size() / 16);
    return MakeCipherState(suite, kTls12, Keys(suite), RecordDirection::Read)
        ->Open(ContentType::ApplicationData, kTls12, {bytes, plain.size()});
}

}  // namespace

TEST(CbcRecordTest, EveryLengthOfPaddingPassesAndEveryChangeIsFound) {
    for (const std::uint16_t id : {0x002F, 0x003C, 0xC028}) {
        const TlsCipherSuite& suite = *FindCipherSuiteById(id);
        const int macLength = DigestLength(suite.macHash);
        for (int padding = 1; padding <= 256; padding++) {
            // Starts at the shortest content that fills whole blocks. 1024 is a multiple of 16
            // that keeps the difference positive. With a MAC of 20 bytes and 1 of padding, 1003 %
            // 16 is 11, and 11 + 20 + 1 = 32.
            for (int length = (1024 - macLength - padding) % 16; length < 400; length += 16) {
                SCOPED_TRACE(testing::Message() << id << ": " << length << " and " << padding);
                const std::string plain = PlainFragment(suite, std::string(length, 'c'), padding);
                const OpenedRecord opened = EncryptAndOpen(suite, plain);
                ASSERT_NE(opened.isAuthentic, 0u);
                ASSERT_EQ(plain.substr(opened.offset, opened.length), std::string(length, 'c'));

                std::string badMac = plain, badPadding = plain;
                // The MAC starts at 16 + length, and the remainder moves the changed bit through
                // all of its bytes as the padding grows.
                badMac[16 + length + padding % macLength] ^= 1;
                badPadding[plain.size() - padding] ^= 0x10;
                const OpenedRecord refused = EncryptAndOpen(suite, badMac);
                ASSERT_TRUE(refused.isAuthentic == 0 && refused.hasGoodPadding != 0);
                ASSERT_EQ(EncryptAndOpen(suite, badPadding).isAuthentic, 0u);
                // A single padding byte is the length byte itself, which the change turns from 0
                // into 16, so that case only has to be refused.
                ASSERT_TRUE(padding == 1 || EncryptAndOpen(suite, badPadding).hasGoodPadding == 0);
            }
        }
    }
}

TEST(CbcRecordTest, PaddingThatLeavesNoRoomForTheMacCountsAsABadMac) {
    const TlsCipherSuite& suite = *FindCipherSuiteById(0x002F);
    // 0x2F stands for 47 bytes and the length byte, 48 in all. That is the whole fragment, leading
    // block included, with no room for a MAC.
    const OpenedRecord full = EncryptAndOpen(suite, std::string(48, '\x2F'));
    EXPECT_TRUE(full.isAuthentic == 0 && full.hasGoodPadding != 0);
    // 0x30 claims 49 bytes, one more than there are, so the padding itself is bad.
    const OpenedRecord beyond = EncryptAndOpen(suite, std::string(48, '\x30'));
    EXPECT_TRUE(beyond.isAuthentic == 0 && beyond.hasGoodPadding == 0);
}
