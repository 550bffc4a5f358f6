/*
 * Tests DSA keys with signatures from a vector file and with signatures they make themselves, both
 * as plain pairs of numbers and as DER. ReadVectors supplies the key parts, which SetKey has to
 * accept before Sign or Verify can work. Return codes say whether an operation could run at all,
 * while a signature that merely doesn't fit gives code 0 and `verified` false. Further tests cover
 * numbers out of range, incomplete or unsuitable keys, and newly generated ones.
 */
#include "crypto/publickey/dsa/DsaKey.h"

#include <deque>

#include "crypto/VectorFile.h"
#include "crypto/publickey/DerIntegers.h"
#include "crypto/publickey/bignum/primes.h"

namespace {

struct DsaVector {
    DsaKeyParts parts;
    std::string digest, signature;
};

// A deque leaves its elements in place when it grows at the end, so DsaKeyParts needs to be
// neither copyable nor movable.
std::deque<DsaVector> ReadVectors() {
    std::deque<DsaVector> vectors;
    for (const VectorCase& record : ReadVectorFile("crypto/dsa.rsp")) {
        vectors.emplace_back();
        DsaKeyParts& parts = vectors.back().parts;
        EXPECT_EQ(parts.P.Assign(record.Bytes("P")) + parts.Q.Assign(record.Bytes("Q")) +
                      parts.G.Assign(record.Bytes("G")) + parts.Y.Assign(record.Bytes("Y")) +
                      parts.X.Assign(record.Bytes("X")),
                  0);
        vectors.back().digest = record.Bytes("DIGEST");
        vectors.back().signature = record.Bytes("SIGNATURE");
    }
    return vectors;
}

// Expects code 0 even for a malformed signature, because that counts as a wrong signature and not
// as an error.
bool IsValid(const DsaKey& key, std::string_view hash, std::string_view signature) {
    bool verified = false;
    EXPECT_EQ(key.Verify(hash, signature, verified), 0);
    return verified;
}

TEST(DsaKeyTest, TakesSignaturesOfOpensslAndItsOwn) {
    const std::deque<DsaVector> vectors = ReadVectors();
    // An empty file would otherwise let the loop pass without testing anything.
    EXPECT_EQ(vectors.size(), 3u);
    for (const DsaVector& vector : vectors) {
        DsaKey key;
        ASSERT_EQ(key.SetKey(vector.parts), 0);
        EXPECT_TRUE(IsValid(key, vector.digest, vector.signature));
        std::string_view r, s;
        ASSERT_TRUE(DerReadIntegerPair(vector.signature, r, s));
        EXPECT_FALSE(IsValid(key, std::string(20, 'x'), vector.signature));
        // Adds a byte after s and raises the length of the outer sequence to cover it. The DER
        // header still agrees with the size, so the stray byte itself has to be refused.
        std::string longer = vector.signature + "\x05";
        longer[1]++;
        EXPECT_FALSE(IsValid(key, vector.digest, longer));

        const int length = vector.parts.Q.Length();
        for (const bool useDer : {false, true}) {
            key.SetDerSignatures(useDer);
            // The plain form is tried with a hash 40 characters longer, so signing and verifying
            // have to treat a long hash alike.
            const std::string hash = vector.digest + std::string(useDer ? 0 : 40, 'x');
            ByteString signature;
            ASSERT_EQ(key.Sign(hash, signature), 0);
            EXPECT_TRUE(IsValid(key, hash, signature.View()));
            if (useDer) {
                ASSERT_TRUE(DerReadIntegerPair(signature.View(), r, s));
                // r has to keep at least the length of Q in DER too, so a small r isn't shortened.
                EXPECT_GE(r.size(), static_cast<std::size_t>(length));
            } else {
                EXPECT_EQ(signature.Length(), 2 * length);
                // The plain form is r and then s, each as long as Q, so this index is the first
                // byte of s.
                signature.Data()[length] ^= 1;
                EXPECT_FALSE(IsValid(key, hash, signature.View()));
            }
        }
    }
}

TEST(DsaKeyTest, TakesStoredSignaturesOverTheWholeHash) {
    const std::deque<DsaVector> vectors = ReadVectors();
    const DsaVector& vector = vectors[0];
    DsaKey key;
    ASSERT_EQ(key.SetKey(vector.parts), 0);
    // A longer hash that is the signed one modulo Q.
    ByteString whole;
    // Adding a multiple of Q doesn't change the remainder: with Q = 7 and a hash of 3, 7 * 8 + 3 =
    // 59 leaves 3 again. The signature fits only if the whole hash is reduced, as its first bytes
    // alone are a different number.
    const BigInt multiple = BigInt::FromUnsignedBytes(vector.parts.Q).ShiftLeft(96);
    ASSERT_EQ(multiple.Add(BigInt::FromUnsignedBytes(vector.digest)).ToUnsignedBytes(whole), 0);
    EXPECT_TRUE(IsValid(key, whole.View(), vector.signature));
}

TEST(DsaKeyTest, NumbersOutOfRangeAreNoSignature) {
    const std::deque<DsaVector> vectors = ReadVectors();
    const DsaVector& vector = vectors[0];
    DsaKey key;
    ASSERT_EQ(key.SetKey(vector.parts), 0);
    // Each is 20 bytes long, like one half of a signature. Both r and s have to lie between 1 and
    // Q - 1, so 0 and Q are the nearest values outside. The `one` strings with a wrong total
    // length test the size instead.
    const std::string q(vector.parts.Q.View()), zero(20, '\0'), one = std::string(19, '\0') + '\1';
    for (const std::string& signature : {q + one, one + q, zero + one, one + zero, one + one + one,
                                         one, one + std::string(60000, 'x')}) {
        // The longest signature would fill 120040 digits, so the message is cut to 100.
        EXPECT_FALSE(IsValid(key, vector.digest, signature)) << ToHex(signature).substr(0, 100);
    }
}

TEST(DsaKeyTest, KeysAreCheckedBeforeUse) {
    const std::deque<DsaVector> vectors = ReadVectors();
    const DsaVector& vector = vectors[0];
    DsaKey key;
    ByteString signature;
    // Starts as true to show that Verify resets it even when it refuses to run.
    bool verified = true;
    EXPECT_EQ(key.Sign("hash", signature), DsaKey::kNoParameters);
    EXPECT_EQ(key.Verify("hash", "signature", verified), DsaKey::kNoParameters);
    EXPECT_FALSE(verified);

    DsaKeyParts parts;
    ASSERT_EQ(parts.CopyFrom(vector.parts), 0);
    // Leaves a public key, which SetKey accepts and which fails only when it has to sign.
    parts.X.Clear();
    ASSERT_EQ(key.SetKey(parts), 0);
    EXPECT_EQ(key.KeyBits(), 1024);
    EXPECT_EQ(key.Sign("hash", signature), DsaKey::kNoPrivateKey);
    // The private key is still absent, so this code shows that the hash is looked at first.
    EXPECT_EQ(key.Sign("", signature), DsaKey::kNoHash);
    EXPECT_EQ(key.Verify("hash", "", verified), DsaKey::kNoSignature);

    ASSERT_EQ(parts.Q.Assign(std::string(1000, 'q')), 0);
    EXPECT_EQ(key.SetKey(parts), AsymmetricKey::kBadKeySize);
    // A Q of the right length but with the value zero is reported as a bad key, not as a bad size.
    ASSERT_EQ(parts.Q.Assign(std::string(20, '\0')), 0);
    EXPECT_EQ(key.SetKey(parts), DsaKey::kBadKey);

    ASSERT_EQ(parts.P.Assign(std::string(2049, 'p')), 0);
    ASSERT_EQ(parts.Q.Assign(std::string(20, 'q')), 0);
    EXPECT_EQ(key.SetKey(parts), AsymmetricKey::kBadKeySize);

    // With numbers that don't belong together no draw gives a signature, and the search ends.
    ASSERT_EQ(parts.CopyFrom(vector.parts), 0);
    // Every power of 1 is 1, so r is the same for each draw, and Y is no longer G to the power of
    // X.
    ASSERT_EQ(parts.G.Assign("\x01"), 0);
    ASSERT_EQ(key.SetKey(parts), 0);
    EXPECT_EQ(key.Sign("hash", signature), DsaKey::kBadKey);
}

TEST(DsaKeyTest, NewKeysHaveTheirSizeAndWork) {
    for (const int method : {0, 1}) {
        DsaKey key;
        EXPECT_EQ(key.SetKeyBits(1000), AsymmetricKey::kBadKeySize);
        ASSERT_EQ(key.SetKeyBits(512), 0);
        DsaKeyParts parts;
        // Generate also puts the new key into `key`, which signs below without a call to SetKey.
        // `parts` receives a copy of the numbers for the checks.
        ASSERT_EQ(key.Generate(true, parts, method), 0);
        const BigInt p = BigInt::FromUnsignedBytes(parts.P), q = BigInt::FromUnsignedBytes(parts.Q);
        EXPECT_EQ(p.BitLength(), 512);
        EXPECT_EQ(q.BitLength(), 160);
        EXPECT_TRUE(FermatTest(p, 10) && FermatTest(q, 10));
        // Q has to divide P - 1, or there would be no subgroup of order Q. With 23 and 11, for
        // example, 23 leaves 1.
        EXPECT_TRUE(p.Remainder(q).Equals(BigInt::One()));
        ByteString signature;
        ASSERT_EQ(key.Sign("some hash", signature), 0);
        EXPECT_TRUE(IsValid(key, "some hash", signature.View()));
    }
}

}  // namespace
