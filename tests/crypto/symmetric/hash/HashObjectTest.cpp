/*
 * Feeds HashObject with published vectors, with one message in pieces of different lengths, and
 * with good and bad names and ids. DigestOfPieces resets the object, passes the pieces to Update
 * and leaves the end to DigestOf, which calls Final and reads the digest field; one object can so
 * serve several messages. Shake is tested by itself, because its caller chooses the output length.
 */
#include "crypto/symmetric/hash/HashObject.h"

#include "crypto/VectorFile.h"
#include "crypto/symmetric/hash/Sha3.h"

namespace {

class HashObjectTest : public KernelsTest {};
ON_ALL_KERNELS(HashObjectTest);

std::string DigestOf(HashObject& hash) {
    // EXPECT rather than ASSERT, since the fatal form can only be used in functions that return
    // void.
    EXPECT_EQ(hash.Final(), 0);
    return ToHex(hash.digest);
}

std::string DigestOfPieces(HashObject& hash, std::string_view message, std::size_t pieceLength) {
    hash.Reset();
    // The last piece is shorter if the length does not divide the message: 3000 bytes by 129 leave
    // 33. A piece length of 0 would loop forever.
    for (std::size_t at = 0; at < message.size(); at += pieceLength) {
        const std::string_view piece = message.substr(at, pieceLength);
        EXPECT_EQ(hash.Update(piece.data(), static_cast<std::int64_t>(piece.size())), 0);
    }
    return DigestOf(hash);
}

TEST_P(HashObjectTest, GivesThePublishedDigests) {
    int count = 0;
    for (const VectorCase& vector : ReadVectorFile("crypto/hashes.rsp")) {
        SCOPED_TRACE(vector.place);
        // LEN counts bits. A case with LEN 0 hashes the empty message, whatever MSG holds.
        const std::string message = vector.Bytes("MSG").substr(0, vector.Number("LEN") / 8);
        ByteString digest;
        ASSERT_EQ(HashBufferByName(message.data(), static_cast<std::int64_t>(message.size()),
                                   vector.Text("ALGORITHM"), digest),
                  0);
        // The vectors of SHAKE are shorter than what the library takes.
        const std::string expected = vector.Text("MD");
        EXPECT_EQ(ToHex(digest).substr(0, expected.size()), expected);
        count++;
    }
    // Without this, a vector file that yields no cases would pass.
    EXPECT_GT(count, 100);
}

TEST_P(HashObjectTest, PiecesGiveTheDigestOfTheWhole) {
    std::string message;
    for (int i = 0; i < 3000; i++) {
        // The cast keeps the low eight bits: for i = 70, 4900 >> 4 is 306, which is stored as 50.
        message += static_cast<char>(i * i >> 4);
    }
    for (int id = 0; id < kHashAlgorithms; id++) {
        HashObject hash;
        hash.SetAlgorithm(id);
        const std::string whole = DigestOfPieces(hash, message, message.size());
        EXPECT_EQ(whole.size(), 2u * static_cast<std::size_t>(HashDigestLength(id)));
        // The lengths lie around a 64-byte block, just past 128 bytes, and at both extremes.
        for (const std::size_t length : {1, 63, 64, 65, 129, 1000}) {
            EXPECT_EQ(DigestOfPieces(hash, message, length), whole) << id << " by " << length;
        }
    }
}

TEST(HashObjectNamesTest, NamesSelectAlgorithms) {
    static constexpr struct {
        const char* name;
        int id;
    } kCases[] = {
        {"sha-256", 2},    {"SHA-512/224", 5}, {"md160", 8},      {"SHA3_256", 13},
        {"SHA-3-256", 13}, {"SHA3-256", -1},   {"SHA-3_256", -1}, {"", -1},
    };
    for (const auto& c : kCases) {
        HashObject hash;
        // Algorithm 9 is chosen first to show that an unknown name leaves the selection alone.
        hash.SetAlgorithm(9);
        EXPECT_EQ(hash.SetAlgorithmByName(c.name), c.id < 0 ? 2001 : 0) << c.name;
        EXPECT_EQ(hash.Algorithm(), c.id < 0 ? 9 : c.id) << c.name;
    }
}

TEST(HashObjectStateTest, AnUnknownIdFailsAtTheFirstUse) {
    HashObject hash;
    for (const int id : {-1, kHashAlgorithms}) {
        hash.SetAlgorithm(id);
        EXPECT_EQ(hash.Update("abc", 3), 2001);
        EXPECT_EQ(hash.Final(), 2001);
        EXPECT_EQ(HashDigestLength(id), 0);
    }
}

TEST(HashObjectStateTest, AMessageCanRestartAndBranch) {
    const std::string abc = "a9993e364706816aba3e25717850c26c9cd0d89d";  // FIPS 180, SHA-1
    // No algorithm is set, so this also shows that a new object computes SHA-1.
    HashObject hash;
    ASSERT_EQ(hash.Update("ab", 2), 0);
    HashObject branch;
    branch.ContinueFrom(hash);
    ASSERT_EQ(branch.Update("c", 1), 0);
    EXPECT_EQ(DigestOf(branch), abc);
    EXPECT_EQ(DigestOf(branch), abc);  // SHA-1 pads only once
    // The object still holds "ab"; without the reset it would hash "ababc".
    hash.Reset();
    ASSERT_EQ(hash.Update("abc", 3), 0);
    EXPECT_EQ(DigestOf(hash), abc);
}

TEST(ShakeTest, GivesOutputsOfAnyLength) {
    for (const VectorCase& vector : ReadVectorFile("crypto/shake.rsp")) {
        const std::string message = vector.Bytes("MSG");
        // OUTPUTLEN counts bits too, and the size of the string tells Final how much to produce.
        std::string output(vector.Number("OUTPUTLEN") / 8, '\0');
        Shake shake;
        shake.Update(message.data(), static_cast<std::int64_t>(message.size()));
        shake.Final(reinterpret_cast<std::uint8_t*>(output.data()),
                    static_cast<int>(output.size()));
        EXPECT_EQ(ToHex(output), vector.Text("OUTPUT")) << vector.place;
    }
}

}  // namespace
