/*
 * Runs the message "abc" through an Encoder that gets its codec from MakeDigestCodec, and compares
 * the bytes from GetOutput with known digests.
 */
#include "crypto/symmetric/hash/DigestCodec.h"

#include "crypto/VectorFile.h"
#include "runtime/encoder/Encoder.h"

namespace {

TEST(DigestCodecTest, TheEncoderGivesDigestsAndMacs) {
    static constexpr struct {
        EncoderFormat format;
        const char* expected;
    } kCases[] = {
        {EncoderFormat::Md5, "900150983cd24fb0d6963f7d28e17f72"},           // RFC 1321
        {EncoderFormat::Sha1, "a9993e364706816aba3e25717850c26c9cd0d89d"},  // FIPS 180
        {EncoderFormat::Hmac,
         "9c196e32dc0175f86f4b1cb89289d661"},  // openssl dgst -sha256 -hmac key, the first half
    };
    for (const auto& c : kCases) {
        Encoder encoder(MakeDigestCodec);
        encoder.format = static_cast<int>(c.format);
        // With this off the output is the raw digest, which ToHex then makes comparable.
        encoder.encodeHash = false;
        // Key and algorithm are set for every row, and the MD5 and SHA-1 rows must still give
        // plain digests.
        ASSERT_EQ(encoder.hmacKey.Assign("key"), 0);
        ASSERT_EQ(encoder.hmacAlgorithm.Assign("SHA-256-128"), 0);
        ASSERT_EQ(encoder.decodedData.Assign("abc"), 0);
        ASSERT_EQ(encoder.Run(Encoder::kEncode), 0);
        EXPECT_EQ(ToHex(encoder.GetOutput()), c.expected);
    }
}

}  // namespace
