/*
 * Tests RSA keys with vectors, with round trips and with blocks built by hand. The vectors are
 * read once into a map by key size, and tests borrow key parts from it; those that need a damaged
 * or shortened key copy the parts first. For decryption errors a block of chosen bytes is
 * encrypted without any padding step, so that each rule about the padding can be broken on its
 * own. Error codes and the verified flag are checked separately, since PKCS #1 and PSS report a
 * bad signature in different ways.
 */
#include "crypto/publickey/rsa/RsaKey.h"

#include "crypto/VectorFile.h"

namespace {

// The plaintext behind each ciphertext in the vector file, whatever padding it has.
constexpr std::string_view kMessage = "QuorvelEDI";

// The records of one key: its parts, and what was made with it.
struct RsaVectors {
    RsaKeyParts parts;
    std::vector<VectorCase> cases;
};

void Put(SecretString& part, const VectorCase& record, const char* name) {
    EXPECT_EQ(part.Assign(record.Bytes(name)), 0);
}

void ReadParts(const VectorCase& record, RsaKeyParts& parts) {
    Put(parts.E, record, "E");
    Put(parts.N, record, "N");
    Put(parts.P, record, "P");
    Put(parts.Q, record, "Q");
    Put(parts.D, record, "D");
    Put(parts.DP, record, "DP");
    Put(parts.DQ, record, "DQ");
    Put(parts.InverseQ, record, "INVERSEQ");
}

// Groups the records by section. The one with N fills in the key and the others become its cases.
// Since operator[] makes the entry at first sight, the key may stand before or after its cases.
std::map<std::string, RsaVectors> ReadVectors() {
    std::map<std::string, RsaVectors> keys;
    for (const VectorCase& record : ReadVectorFile("crypto/rsa.rsp")) {
        RsaVectors& key = keys[record.section];
        if (record.Has("N")) {
            ReadParts(record, key.parts);
        } else {
            key.cases.push_back(record);
        }
    }
    return keys;
}

// Reads the file at the first call and keeps the result until the program ends, so references into
// it stay valid. It is shared by the tests and therefore const.
const std::map<std::string, RsaVectors>& Vectors() {
    static const std::map<std::string, RsaVectors> vectors = ReadVectors();
    return vectors;
}

// at() throws when the file has no section such as "KEY 1024", so a missing key can't pass as an
// empty one.
const RsaKeyParts& PartsOf(int bits) {
    return Vectors().at("KEY " + std::to_string(bits)).parts;
}

// Not a hash, just a text of the wanted length. It also serves as a message, a false signature and
// an oversized number.
std::string HashOf(std::size_t length) {
    return std::string(length, 'h');
}

class RsaKeyTest : public KernelsTest {
protected:
    void Check(const RsaKey& key, const VectorCase& vector);
};
ON_ALL_KERNELS(RsaKeyTest);

// PKCS #1 signatures are the same each time and can be compared byte by byte. PSS adds a random
// salt, so its signatures are only verified. Any other scheme is a decryption, with OAEP chosen by
// passing parameters and PKCS #1 by a null pointer.
void RsaKeyTest::Check(const RsaKey& key, const VectorCase& vector) {
    SCOPED_TRACE(vector.place);
    const std::string digest = vector.Bytes("DIGEST"), signature = vector.Bytes("SIGNATURE");
    const std::string hash = vector.Text("HASH"), mgfHash = vector.Text("MGF");
    const std::string label = vector.Bytes("LABEL"), ciphertext = vector.Bytes("CIPHERTEXT");
    ByteString out;
    bool verified = false;
    if (vector.Text("SCHEME") == "PKCS1") {
        ASSERT_EQ(key.Sign(digest, hash, out), 0);
        EXPECT_EQ(ToHex(out), ToHex(signature));
        EXPECT_EQ(key.Verify(digest, hash, signature, verified), 0);
        EXPECT_TRUE(verified);
    } else if (vector.Text("SCHEME") == "PSS") {
        EXPECT_EQ(key.Verify(digest, hash, signature, verified, true, vector.Number("SALT")), 0);
        EXPECT_TRUE(verified);
    } else {
        const OaepParameters oaep = {label, hash, mgfHash};
        const bool useOaep = vector.Text("SCHEME") == "OAEP";
        ASSERT_EQ(key.Decrypt(ciphertext, out, useOaep ? &oaep : nullptr), 0);
        EXPECT_EQ(out.View(), kMessage);
    }
}

TEST_P(RsaKeyTest, AgreesWithOpenssl) {
    // Counts the cases so that an empty or shortened vector file fails the test instead of passing
    // without a check.
    int count = 0;
    for (const auto& [name, vectors] : Vectors()) {
        RsaKey key, shortKey;
        ASSERT_EQ(key.SetKey(vectors.parts), 0);
        // Two primes and E are a whole key.
        RsaKeyParts parts;
        ASSERT_EQ(parts.CopyFrom(vectors.parts), 0);
        // Removes what can be computed from P, Q and E. The short key must then do everything that
        // the full one does.
        for (SecretString* part : {&parts.D, &parts.DP, &parts.DQ, &parts.InverseQ}) {
            part->Clear();
        }
        ASSERT_EQ(shortKey.SetKey(parts), 0);
        for (const VectorCase& vector : vectors.cases) {
            Check(key, vector);
            Check(shortKey, vector);
            count++;
        }
    }
    EXPECT_GT(count, 40);
}

TEST_P(RsaKeyTest, OwnSignaturesAndMessagesComeBack) {
    // 1024 and 1032 bits make blocks of 128 and 129 bytes, so an odd block length is covered as
    // well.
    for (const int bits : {1024, 1032}) {
        RsaKey key;
        ASSERT_EQ(key.SetKey(PartsOf(bits)), 0);
        for (const int saltLength : {-1, 0, 20}) {
            ByteString signature;
            bool verified = false;
            ASSERT_EQ(key.Sign(HashOf(32), "SHA256", signature, true, saltLength), 0);
            EXPECT_EQ(
                key.Verify(HashOf(32), "SHA256", signature.View(), verified, true, saltLength), 0);
            EXPECT_TRUE(verified);
            // Another salt length than the signer's is refused.
            EXPECT_EQ(key.Verify(HashOf(32), "SHA256", signature.View(), verified, true, 21),
                      RsaKey::kBadPssSignature);
            EXPECT_FALSE(verified);
        }
        const OaepParameters oaep = {"label", "SHA256", "SHA256"};
        for (const OaepParameters* parameters :
             {static_cast<const OaepParameters*>(nullptr), &oaep}) {
            // PKCS #1 padding costs 11 bytes (128 - 11 = 117), OAEP with SHA-256 costs 2 * 32 + 2
            // (128 - 66 = 62). The longer key has room for one byte more, which is why the refusal
            // below uses most + 2: 119 and 64 are too long for both keys.
            const std::size_t most = parameters == nullptr ? 117 : 62;
            ByteString encrypted, decrypted;
            ASSERT_EQ(key.Encrypt(HashOf(most), encrypted, parameters), 0);
            ASSERT_EQ(key.Decrypt(encrypted.View(), decrypted, parameters), 0);
            EXPECT_EQ(decrypted.View(), HashOf(most));
            EXPECT_EQ(key.Encrypt(HashOf(most + 2), encrypted, parameters),
                      RsaKey::kMessageTooLong);
        }
    }
}

TEST_P(RsaKeyTest, AWrongHalfNeverLeavesThroughASignature) {
    RsaKeyParts parts;
    ASSERT_EQ(parts.CopyFrom(PartsOf(1024)), 0);
    // DP is used for the half of the signature modulo P, so that half comes out wrong. A signature
    // right modulo one prime only would give N's factors away through a common divisor. The key
    // must notice this and still deliver the right signature.
    parts.DP.Data()[20] ^= 1;
    RsaKey key, wholeKey;
    ASSERT_EQ(key.SetKey(parts), 0);
    ASSERT_EQ(wholeKey.SetKey(PartsOf(1024)), 0);
    ByteString signature, expected;
    ASSERT_EQ(key.Sign(HashOf(32), "SHA256", signature), 0);
    ASSERT_EQ(wholeKey.Sign(HashOf(32), "SHA256", expected), 0);
    EXPECT_EQ(ToHex(signature), ToHex(expected));
}

TEST(RsaKeyErrorsTest, HashesMustFitTheirNameAndTheKey) {
    RsaKey key, publicKey;
    ASSERT_EQ(key.SetKey(PartsOf(1024)), 0);
    RsaKeyParts parts;
    ASSERT_EQ(parts.CopyFrom(PartsOf(1024)), 0);
    parts.ClearPrivateParts();
    ASSERT_EQ(publicKey.SetKey(parts), 0);
    const RsaKey noKey;
    // The table holds references, so the three keys must outlive it. MD5SHA1 is two hashes in one,
    // 16 + 20 = 36 bytes. For PSS the hash, the salt and 2 more bytes must fit the block: 64 + 62
    // + 2 = 128 just does, a salt of 63 doesn't. The salt of 0x7FFFFFFF would overflow an int if
    // the other lengths were added to it.
    const struct {
        const RsaKey& key;
        int code;
        std::size_t hashLength;
        const char* hashName;
        bool usePss;
        int saltLength;
    } kCases[] = {
        {key, 0, 36, "MD5SHA1", false, 0},
        {key, RsaKey::kBadHashLength, 20, "MD5SHA1", false, 0},
        {key, 0, 20, "", false, 0},
        {key, RsaKey::kUnknownHash, 32, "SHA-256", false, 0},
        {key, RsaKey::kNoHash, 0, "SHA256", false, 0},
        {noKey, RsaKey::kNoPublicKey, 20, "SHA1", false, 0},
        {publicKey, RsaKey::kNoPrivateKey, 20, "SHA1", false, 0},
        {key, 0, 64, "SHA512", true, 62},  // the last byte of the block is used
        {key, RsaKey::kModulusTooShort, 64, "SHA512", true, 63},
        {key, RsaKey::kModulusTooShort, 20, "SHA1", true, 0x7FFFFFFF},
        {key, 2001, 20, "SHA0", true, 0},
    };
    for (const auto& c : kCases) {
        ByteString signature;
        EXPECT_EQ(c.key.Sign(HashOf(c.hashLength), c.hashName, signature, c.usePss, c.saltLength),
                  c.code)
            << c.hashName << " " << c.hashLength;
    }
    bool verified = true;
    // The same huge salt on the verifying side gives a code. A PKCS #1 signature of absurd length
    // is merely one that doesn't match.
    EXPECT_EQ(key.Verify(HashOf(20), "SHA1", HashOf(128), verified, true, 0x7FFFFFFF),
              RsaKey::kBadPssSignature);
    EXPECT_EQ(key.Verify(HashOf(20), "SHA1", HashOf(60000), verified), 0);
    EXPECT_FALSE(verified);
}

TEST(RsaKeyErrorsTest, KeysAreCheckedBeforeUse) {
    // An empty part counts as missing and a zero byte as a wrong value, so the two have different
    // codes. Sizes that don't fit give 1206. The even modulus gets through SetKey and has to fail
    // later, when the key is used.
    static const struct {
        const char* name;
        int code;
        std::string E, N, P, Q, D;
    } kCases[] = {
        {"no modulus", 1101, "\x03", "", "", "", ""},
        {"zero modulus", 1102, "\x03", std::string(3, '\0'), "", "", ""},
        {"no exponents", 1103, "", "\x21", "", "", ""},
        {"zero E", 1104, std::string(1, '\0'), "\x21", "", "", ""},
        {"zero D", 1105, "", "\x21", "", "", std::string(1, '\0')},
        {"long modulus", 1206, "\x03", HashOf(2049), "", "", ""},
        {"E longer than N", 1206, "\x01\x01\x01", "\x21\x21", "", "", ""},
        {"P longer than N", 1206, "\x03", HashOf(49), HashOf(50), "\x03", ""},
        {"Q longer than N", 1206, "\x03", HashOf(49), "\x03", HashOf(50), ""},
        {"even modulus", 0, "\x03", "\x22", "", "", "\x03"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        RsaKeyParts parts;
        // Adding the codes lets one assertion cover five assignments.
        ASSERT_EQ(parts.E.Assign(c.E) + parts.N.Assign(c.N) + parts.P.Assign(c.P) +
                      parts.Q.Assign(c.Q) + parts.D.Assign(c.D),
                  0);
        RsaKey key;
        EXPECT_EQ(key.SetKey(parts), c.code);
        ByteString out;
        // After a refused SetKey the object must not decrypt with anything left over from the
        // parts.
        EXPECT_NE(key.Decrypt("x", out), 0);
    }
}

// A block of 128 bytes, encrypted as it is.
std::string EncryptBlock(const std::string& block) {
    // Computes block^E mod N and nothing else, so a test decides about each byte that decryption
    // will see. The block must be below N, which the leading 00 ensures. The result is written
    // with 128 bytes because it may begin with zeros.
    BigInt out;
    EXPECT_EQ(
        BigInt::FromUnsignedBytes(block).ModPow(BigInt::FromUnsignedBytes(PartsOf(1024).E),
                                                BigInt::FromUnsignedBytes(PartsOf(1024).N), out),
        0);
    ByteString encrypted;
    EXPECT_EQ(out.ToBytes(encrypted, 128), 0);
    return std::string(encrypted.View());
}

// 00, the type, padding of this length, 00, the message.
std::string Block(char type, std::size_t padding, const std::string& message) {
    // Padding and message may have 125 bytes together, or the subtraction below wraps. What is
    // left is filled with 'm' and counts as message: Block(2, 8, "") has 2 + 8 + 1 = 11 bytes in
    // front and a message of 117. With 77 and 48 bytes nothing is left to fill.
    std::string block = {'\0', type};
    block += std::string(padding, 'p') + '\0' + message;
    return block + std::string(128 - block.size(), 'm');
}

TEST(RsaKeyErrorsTest, OneNumberStandsForAMessage) {
    RsaKey key;
    ASSERT_EQ(key.SetKey(PartsOf(1024)), 0);
    const std::string encrypted = EncryptBlock(Block(2, 8, ""));
    ByteString message, larger;
    // Two zeros in front leave the number as it was, so they are accepted.
    EXPECT_EQ(key.Decrypt(std::string(2, '\0') + encrypted, message), 0);
    const BigInt n = BigInt::FromUnsignedBytes(PartsOf(1024).N);
    // Adding N gives a number that would decrypt to the same message, so it must be refused for
    // not being below N. The sum may need one bit more than 1024, hence 129 bytes.
    ASSERT_EQ(BigInt::FromUnsignedBytes(encrypted).Add(n).ToBytes(larger, 129), 0);
    EXPECT_EQ(key.Decrypt(larger.View(), message), RsaKey::kMessageTooLong);
    // Just as long as the message in the block, so the length can't be the reason for the refusal.
    // The first byte would be 'm' if anything had been written.
    std::uint8_t secret[117] = {};
    EXPECT_EQ(key.DecryptOr(larger.View(), secret), 0u);
    EXPECT_EQ(secret[0], 0);
}

TEST(RsaKeyErrorsTest, PaddingOfMessagesIsChecked) {
    RsaKey key;
    ASSERT_EQ(key.SetKey(PartsOf(1024)), 0);
    // Types 1 and 2 are both accepted, and 8 is the least padding allowed. The last block has no
    // zero after its type, so the message never begins; its length is given because the text
    // starts with a zero.
    const struct {
        int code;
        std::string block;
    } kCases[] = {
        {0, Block(2, 8, "")},
        {0, Block(1, 8, "")},
        {RsaKey::kBadBlockType, Block(3, 8, "")},
        {RsaKey::kPaddingTooShort, Block(2, 7, "")},
        {RsaKey::kPaddingWithoutEnd, std::string("\0\2", 2) + std::string(126, 'p')},
    };
    for (const auto& c : kCases) {
        ByteString message;
        EXPECT_EQ(key.Decrypt(EncryptBlock(c.block), message), c.code) << ToHex(c.block);
    }
    ByteString message;
    const OaepParameters oaep;
    // A PKCS #1 block read as OAEP gives one general code, and nothing of the block reaches the
    // caller.
    EXPECT_EQ(key.Decrypt(EncryptBlock(Block(2, 8, "")), message, &oaep), RsaKey::kBadOaepBlock);
    EXPECT_TRUE(message.IsEmpty());
}

TEST(RsaKeyErrorsTest, ABadPremasterSecretLeavesTheFallback) {
    RsaKey key;
    ASSERT_EQ(key.SetKey(PartsOf(1024)), 0);
    // A premaster secret has 48 bytes, two for the version and 46 more. With 77 bytes of padding
    // the block is full: 2 + 77 + 1 + 48 = 128.
    const std::string secret = "\x03\x03" + std::string(46, 's');
    std::string broken = Block(2, 77, secret);
    // Byte 20 lies in the padding, so the message now seems to start at 21 and has 107 bytes
    // instead of 48. The padding before it has 18 bytes and is long enough, which leaves the
    // length as the fault.
    broken[20] = 0;
    const struct {
        const char* name;
        bool good;
        std::string message;
    } kCases[] = {
        {"good", true, EncryptBlock(Block(2, 77, secret))},
        {"other version", false, EncryptBlock(Block(2, 77, "\x03\x01" + std::string(46, 's')))},
        {"other type", false, EncryptBlock(Block(1, 77, secret))},
        {"a byte too long", false, EncryptBlock(Block(2, 76, secret))},
        {"ends early", false, EncryptBlock(broken)},
        {"nonsense", false, "x"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.name);
        std::uint8_t out[RsaKey::kPremasterLength];
        // The caller fills the buffer before the call, and these bytes must stay when decryption
        // fails. A TLS server can then go on with its own secret and not show that the padding was
        // wrong.
        std::fill(std::begin(out), std::end(out), std::uint8_t{'f'});
        // The result is a mask, all ones or zero, and not an error code. It doesn't say which of
        // the rules was broken.
        EXPECT_EQ(key.DecryptOr(c.message, 0x0303, out), c.good ? ~Limb{0} : 0);
        EXPECT_EQ(std::string(std::begin(out), std::end(out)),
                  c.good ? secret : std::string(48, 'f'));
    }
}

TEST(RsaKeyGenerateTest, NewKeysHaveTheirSizeAndWork) {
    for (const int method : {0, 1}) {
        RsaKey key;
        // A refused size leaves the key usable, as the next line sets another.
        EXPECT_EQ(key.SetKeyBits(1020), 1206);
        ASSERT_EQ(key.SetKeyBits(512), 0);
        RsaKeyParts parts, publicParts;
        ASSERT_EQ(key.Generate(true, parts, method), 0);
        // The modulus must have its top bit set; a product of two primes of 256 bits can also come
        // out with 511.
        EXPECT_EQ(BigInt::FromUnsignedBytes(parts.N).BitLength(), 512);
        EXPECT_TRUE(parts.HasPrivateKey());
        // A second call gives the same key.
        ASSERT_EQ(key.Generate(false, publicParts, method), 0);
        EXPECT_TRUE(publicParts.N.Equals(parts.N));
        EXPECT_FALSE(publicParts.HasPrivateKey());
        ByteString signature;
        bool verified = false;
        // Signs with the pair that Generate left in the key; the parts were never set by hand.
        ASSERT_EQ(key.Sign(HashOf(20), "SHA1", signature), 0);
        ASSERT_EQ(key.Verify(HashOf(20), "SHA1", signature.View(), verified), 0);
        EXPECT_TRUE(verified);
        // Changes one bit of the signature just accepted, so verified has to go from true to
        // false.
        signature.Data()[9] ^= 1;
        ASSERT_EQ(key.Verify(HashOf(20), "SHA1", signature.View(), verified), 0);
        EXPECT_FALSE(verified);
    }
}

}  // namespace
