/*
 * Tests elliptic-curve keys from single points up to whole key objects. Records from vector files
 * are loaded into EcKeyParts and held against expected signatures and shared secrets; the other
 * tests mostly generate a pair, pass it through signing, agreement, octets or blobs, and look at
 * what comes back. Two results are kept apart: the returned code says whether a call could be
 * carried out, and a flag says whether a signature matched, so a wrong signature often gives code
 * 0 and false. Flags that should end as false mostly start as true, which shows that the call
 * really writes them.
 */
#include "crypto/publickey/ec/EcKey.h"

#include "crypto/VectorFile.h"
#include "crypto/publickey/KeyMaterial.h"
#include "crypto/publickey/curves/CurveParameters.h"
#include "crypto/publickey/curves/PrimeCurve.h"
#include "crypto/publickey/ec/EccBlob.h"
#include "crypto/symmetric/hash/HashObject.h"

namespace {

// These curves have keys made of X, Y and D. The other four below keep theirs as octets, so tests
// that touch coordinates loop over this shorter list.
constexpr CurveId kPrimeCurves[] = {CurveId::P256, CurveId::P384, CurveId::P521};
constexpr CurveId kAllCurves[] = {CurveId::P256,  CurveId::P384,   CurveId::P521, CurveId::Ed25519,
                                  CurveId::Ed448, CurveId::X25519, CurveId::X448};

// ASSERT_EQ needs a function that returns void, and it leaves only this helper. A failed Assign is
// reported, but the calling test goes on with the part as it is.
void Set(SecretString& part, const std::string& bytes) {
    ASSERT_EQ(part.Assign(bytes), 0);
}

// The field names are parameters because an ECDH record holds two points, QX/QY and PEERX/PEERY,
// on one curve. CURVE in the file is the numeric value of the CurveId, so renumbering the enum
// would break the vector files.
void LoadPoint(EcKeyParts& parts, const VectorCase& record, const char* x, const char* y) {
    parts.curveId = static_cast<CurveId>(record.Number("CURVE"));
    Set(parts.X, record.Bytes(x));
    Set(parts.Y, record.Bytes(y));
}

// 521 bits take 66 bytes (65 * 8 = 520 is one bit short), so the same call reads the numbers of
// all three prime curves. A failed read is reported, yet the number is still returned.
PrimeCurve::Number NumberOf(const std::string& bytes) {
    PrimeCurve::Number number;
    EXPECT_TRUE(PrimeCurve::Read(bytes, 66, number));
    return number;
}

// Hashes MSG with the algorithm that the record names. The result is copied into a string because
// the digest buffer ends with this function.
std::string HashOf(const VectorCase& record) {
    const std::string message = record.Bytes("MSG");
    ByteString digest;
    EXPECT_EQ(HashBufferByName(message.data(), static_cast<std::int64_t>(message.size()),
                               record.Text("HASH"), digest),
              0);
    return std::string(digest.View());
}

class PublishedCurvesTest : public KernelsTest {};
ON_ALL_KERNELS(PublishedCurvesTest);

// Signing is tested one level down, on PrimeCurve, because only there can the record's K be handed
// in; with a K of its own choice the signer would give another r and s each time. Verification
// goes through EcdsaVerify for each record, with or without K.
TEST_P(PublishedCurvesTest, EcdsaAgrees) {
    for (const VectorCase& record : ReadVectorFile("crypto/ecdsa.rsp")) {
        SCOPED_TRACE(record.place);
        EcKeyParts parts;
        LoadPoint(parts, record, "QX", "QY");
        // Find's result is dereferenced at once, so this vector file may name prime curves only.
        const PrimeCurve& curve = *PrimeCurve::Find(parts.curveId);
        const std::string r = record.Bytes("R"), s = record.Bytes("S"), hash = HashOf(record);
        if (record.Has("K")) {
            PrimeCurve::Signature signature;
            // The leftmost bits of a longer hash; P-521 has no shorter order than any hash here.
            const std::string number =
                hash.substr(0, static_cast<std::size_t>(curve.OrderLength()));
            // With D and K given, r and s are fixed and can be compared as numbers, which makes
            // leading zeros in the file irrelevant.
            EXPECT_TRUE(curve.Sign(signature, NumberOf(number), NumberOf(record.Bytes("D")),
                                   NumberOf(record.Bytes("K"))));
            EXPECT_EQ(signature.r, NumberOf(r));
            EXPECT_EQ(signature.s, NumberOf(s));
        }
        // The raw form is split after a fixed number of bytes, so r must fill its half: on P-256
        // an r of 31 bytes gets one zero in front and s starts at byte 32. s needs no padding
        // because it is whatever follows. The std::min keeps the unsigned subtraction from
        // wrapping when r is longer than the order.
        const auto length = static_cast<std::size_t>(curve.OrderLength());
        const std::string raw = std::string(length - std::min(length, r.size()), '\0') + r + s;
        // Starts as the opposite of what is expected, so a call that leaves the flag alone fails
        // in both directions.
        bool verified = record.Has("INVALID");
        EXPECT_EQ(EcdsaVerify(parts, hash, raw, false, verified), 0);
        EXPECT_EQ(verified, !record.Has("INVALID"));
    }
}

TEST_P(PublishedCurvesTest, EcdhAgrees) {
    for (const VectorCase& record : ReadVectorFile("crypto/ecdh.rsp")) {
        SCOPED_TRACE(record.place);
        EcKeyParts own, peer;
        LoadPoint(own, record, "QX", "QY");
        LoadPoint(peer, record, "PEERX", "PEERY");
        Set(own.D, record.Bytes("D"));
        // RESULT decides three expectations. 1 and 2 make the agreement fail with 1401, 5 to 7
        // make the check of the own key fail, and 8 stands for a Z that must not come out. With 6,
        // for example, Check is false, the agreement still returns 0, and the secret isn't
        // compared.
        const int result = record.Number("RESULT");
        EXPECT_EQ(own.Check(true), result < 5 || result > 7);
        SecretString secret;
        const int code = EcdhComputeSharedSecret(own.D.View(), peer, secret);
        EXPECT_EQ(code, result == 1 || result == 2 ? 1401 : 0);
        if (own.Check(true) && code == 0) {
            EXPECT_EQ(secret.View() == record.Bytes("Z"), result != 8);
        }
    }
}

// The key starts with nothing but a curve, so the first GetKeyParts has to make the pair. That
// pair must then pass full validation when it is handed back to the same key.
TEST(EcKeyTest, NewKeysPassEveryCheckAndWork) {
    for (const CurveId id : kAllCurves) {
        SCOPED_TRACE(static_cast<int>(id));
        EcKey key;
        EcKeyParts parts, derived;
        key.SetCurve(id);
        key.SetFullValidation(true);
        ASSERT_EQ(key.GetKeyParts(true, parts), 0);
        EXPECT_TRUE(parts.Check(true));
        EXPECT_EQ(key.SetKeyParts(parts), 0);

        // A private key that comes alone gets its own public key, not a new pair.
        derived.curveId = id;
        // Both private forms are copied, so the loop needs no branch for the kind of curve. No
        // public part is set, which leaves SetKeyParts to work it out.
        Set(derived.D, std::string(parts.D.View()));
        Set(derived.PrivateOctets, std::string(parts.PrivateOctets.View()));
        ASSERT_EQ(key.SetKeyParts(derived), 0);
        // derived still holds the private key from above. Asking for the public half must
        // therefore clear the private parts, not merely leave them unwritten.
        ASSERT_EQ(key.GetKeyParts(false, derived), 0);
        EXPECT_FALSE(derived.HasPrivateKey());
        EXPECT_TRUE(derived.X.Equals(parts.X) && derived.PublicOctets.Equals(parts.PublicOctets));

        // X25519 and X448 only agree on secrets and have no signatures, so the rest is for the
        // other five curves.
        if (IsMontgomeryCurve(id)) {
            continue;
        }
        ASSERT_EQ(key.SetKeyParts(parts), 0);
        // One setting covers both directions: the key must read back the signature form it has
        // just written.
        for (const bool der : {false, true}) {
            ByteString signature;
            key.SetDerSignatures(der);
            ASSERT_EQ(key.SignData("data", 4, signature), 0);
            bool verified = false;
            EXPECT_EQ(key.VerifyData("data", signature.View(), 4, verified), 0);
            EXPECT_TRUE(verified);
            // verified is true from the call before, so the changed message shows that a refusal
            // overwrites an older result.
            EXPECT_EQ(key.VerifyData("date", signature.View(), 4, verified), 0);
            EXPECT_FALSE(verified);
        }
    }
    EcKey unknown;
    EcKeyParts parts;
    // 7 isn't accepted as a curve: the key reports 1410 when a pair is wanted, not when the curve
    // is set.
    unknown.SetCurve(static_cast<CurveId>(7));
    EXPECT_EQ(unknown.GetKeyParts(true, parts), 1410);
}

// A hash longer than the order can be turned into a number in two ways, and SetReduceHash picks
// one. Both ways give different numbers for this hash, so the two runs with equal settings verify
// and the two mixed runs don't.
TEST(EcKeyTest, LongHashesCountTheSameWayInBothDirections) {
    const std::string hash(64, '\xEE');  // twice as long as the order
    for (const bool signReduced : {false, true}) {
        for (const bool verifyReduced : {false, true}) {
            EcKey key;
            EcKeyParts parts;
            ByteString signature;
            ASSERT_EQ(key.GetKeyParts(true, parts), 0);
            key.SetReduceHash(signReduced);
            ASSERT_EQ(key.SignHash(hash, signature), 0);
            // The setting changes on the same key between signing and verifying, so the pair can't
            // be the reason for a mismatch.
            key.SetReduceHash(verifyReduced);
            bool verified = false;
            EXPECT_EQ(key.VerifyHash(hash, signature.View(), verified), 0);
            EXPECT_EQ(verified, signReduced == verifyReduced);
        }
    }
}

// What a peer may send in place of a signature.
TEST(EcKeyTest, RefusesSignaturesOutOfRange) {
    for (const CurveId id : kPrimeCurves) {
        SCOPED_TRACE(static_cast<int>(id));
        EcKeyParts parts;
        ByteString signature, order;
        ASSERT_EQ(parts.GenerateKey(id), 0);
        const std::string hash(32, 'h');
        ASSERT_EQ(EcdsaSign(parts, hash, {}, signature), 0);
        // EcdsaSign writes r and s with this many bytes each, which is why the signature can be
        // cut in the middle below.
        const auto length = static_cast<std::size_t>(CurveKeyLength(id));
        ASSERT_EQ(PrimeCurve::Write(PrimeCurve::Find(id)->Order(), CurveKeyLength(id), order), 0);
        const std::string r(signature.View().substr(0, length)), s(signature.View().substr(length));
        const std::string zero(length, '\0'), n(order.View()), long60k(60000, '\1');
        // Valid r and s lie from 1 to n - 1, so 0 and n are tried for each, along with missing and
        // overlong halves. The two strings that begin with 0x30 are DER sequences that end too
        // soon: one holds a single integer and no second, the other announces 0xFFFFFFFF bytes and
        // brings one. The last case keeps the right length but moves s one byte to the left, so
        // only its value is wrong.
        const std::string cases[] = {{},
                                     r,
                                     r + zero,
                                     zero + s,
                                     r + n,
                                     n + s,
                                     zero + zero,
                                     r + long60k,
                                     long60k,
                                     r + s + "x",
                                     "\x30\x03\x02\x01\x01",
                                     "\x30\x84\xFF\xFF\xFF\xFF\x02",
                                     r + s.substr(1) + '\0'};
        for (const std::string& wrong : cases) {
            bool verified = true;
            EXPECT_EQ(EcdsaVerify(parts, hash, wrong, false, verified), 0);
            EXPECT_FALSE(verified) << ToHex(wrong.substr(0, 100));
        }
        // Zeros in front of s are harmless.
        bool verified = false;
        // s is read as a number from everything behind r. Leading zeros don't change it, while the
        // trailing "x" above does.
        EXPECT_EQ(EcdsaVerify(parts, hash, r + std::string(1000, '\0') + s, false, verified), 0);
        EXPECT_TRUE(verified);
    }
}

// An agreement with a point off the curve gives the private key away, a few bits at a time.
TEST(EcKeyTest, RefusesPointsOffTheCurve) {
    for (const CurveId id : kPrimeCurves) {
        SCOPED_TRACE(static_cast<int>(id));
        const CurveParameters& curve = *CurveParameters::Find(id);
        const std::string x(curve.baseX.View()), y(curve.baseY.View()), p(curve.field.View());
        std::string changed = y;
        changed.back() ^= 1;
        // The base point is surely on the curve, so each case spoils one thing: a flipped bit in
        // Y, swapped coordinates, a coordinate equal to the prime p instead of below it, the pair
        // 0 and 0, or nonzero bytes in front of X. The long one must be turned down, not cut to
        // size.
        const std::pair<std::string, std::string> cases[] = {
            {x, changed},
            {y, x},
            {p, y},
            {std::string(1, '\0'), std::string(1, '\0')},
            {x, p},
            {"\1" + x, y},
            {std::string(100000, '\1') + x, y}};
        for (const auto& [badX, badY] : cases) {
            EcKeyParts peer;
            peer.curveId = id;
            Set(peer.X, badX);
            Set(peer.Y, badY);
            SecretString secret;
            bool verified = true;
            EXPECT_EQ(EcdhComputeSharedSecret("scalar", peer, secret), 1401);
            // Both halves consist of 0x01 bytes and are numbers in range, so the point is what
            // gets refused. Unlike the agreement, verification treats a bad point as a signature
            // that doesn't match and returns 0.
            EXPECT_EQ(EcdsaVerify(peer, "hash", std::string(2 * x.size(), '\1'), false, verified),
                      0);
            EXPECT_FALSE(verified);
            EXPECT_FALSE(peer.Check(true));
        }
        // X = 0 is a point like any other, and zeros in front don't count.
        EcKeyParts peer;
        peer.curveId = id;
        // 2 announces a compressed point with an even Y. Decoding has to find that Y from X = 0,
        // so a zero coordinate can't be taken as a sign of a missing one.
        ASSERT_EQ(peer.DecodePublicPoint("\2" + std::string(x.size(), '\0')), 0);
        SecretString secret;
        EXPECT_EQ(EcdhComputeSharedSecret("scalar", peer, secret), 0);
        Set(peer.X, std::string(5, '\0') + x);
        Set(peer.Y, y);
        EXPECT_EQ(EcdhComputeSharedSecret("scalar", peer, secret), 0);
        // The private key may not make infinity either.
        EXPECT_EQ(EcdhComputeSharedSecret(curve.order.View(), peer, secret), 1401);
        // 70 bytes are longer than the order of P-521 with its 66, so this scalar is too large on
        // all three curves.
        EXPECT_EQ(EcdhComputeSharedSecret(std::string(70, '\1'), peer, secret), 1401);
    }
    EcKeyParts edwards;
    SecretString secret;
    ASSERT_EQ(edwards.GenerateKey(CurveId::Ed25519), 0);
    // An Edwards key has no place in this agreement and gives the same code as a bad point.
    EXPECT_EQ(EcdhComputeSharedSecret("scalar", edwards, secret), 1401);
}

// Uncompressed octets are 4, X, Y; compressed ones are 2 or 3 and X. For P-256 that makes 1 + 2 *
// 32 = 65 or 1 + 32 = 33 bytes.
TEST(EcKeyTest, PointsTravelAsOctets) {
    for (const CurveId id : kPrimeCurves) {
        const auto length = static_cast<std::size_t>(CurveKeyLength(id));
        EcKeyParts parts, decoded;
        ASSERT_EQ(parts.GenerateKey(id), 0);
        for (const bool compressed : {false, true}) {
            ByteString octets;
            ASSERT_EQ(parts.EncodePublicPoint(compressed, octets), 0);
            EXPECT_EQ(octets.View().size(), 1 + (compressed ? 1 : 2) * length);
            // Y is big-endian, so its last byte shows whether it is odd: an odd Y gives 2 + 1 = 3.
            EXPECT_EQ(octets.CharAt(0), compressed ? 2 + (parts.Y.View().back() & 1) : 4);
            decoded.curveId = id;
            ASSERT_EQ(decoded.DecodePublicPoint(octets.View()), 0);
            EXPECT_TRUE(decoded.X.Equals(parts.X) && decoded.Y.Equals(parts.Y));
            // Without the leading byte 64 or 32 bytes are left on P-256. Neither is a valid
            // length, so the refusal doesn't depend on what X happens to begin with.
            EXPECT_EQ(decoded.DecodePublicPoint(octets.View().substr(1)), 1401);
            EXPECT_EQ(decoded.DecodePublicPoint({}), 1401);
        }
    }
}

// Each missing or unsuitable input has its own code, and callers can tell them apart. The key
// agrees with its own public point here, which is enough because the inputs around it are what
// counts.
TEST(EcKeyTest, SaysWhatIsMissing) {
    EcKeyParts parts, other, edwards;
    ASSERT_EQ(parts.GenerateKey(CurveId::P256), 0);
    ASSERT_EQ(other.GenerateKey(CurveId::P384), 0);
    ASSERT_EQ(edwards.GenerateKey(CurveId::Ed25519), 0);
    ByteString out;
    EcKey key;
    ASSERT_EQ(key.SetKeyParts(parts), 0);
    bool verified = true;
    EXPECT_EQ(key.SignHash("", out), 1402);
    EXPECT_EQ(key.VerifyHash("", "signature", verified), 1402);
    // An error also has to clear the flag, or a caller who looks at it alone would see the true
    // from above.
    EXPECT_FALSE(verified);
    const std::string seed(64, 's');
    // For TlsPrf the two texts serve as label and seed. A short seed gives 1407 and an empty label
    // 1408, while 64 bytes of seed with a label give 48 bytes of key.
    EXPECT_EQ(key.DeriveKey(parts, KeyDerivation::TlsPrf, "label", "short", "", out), 1407);
    EXPECT_EQ(key.DeriveKey(parts, KeyDerivation::TlsPrf, "", seed, "", out), 1408);
    EXPECT_EQ(key.DeriveKey(parts, KeyDerivation::TlsPrf, "label", seed, "", out), 0);
    EXPECT_EQ(out.Length(), 48);
    // The key is on P-256 and the peer on P-384; points of different curves can't be combined.
    EXPECT_EQ(key.DeriveKey(other, KeyDerivation::Sha256, "", "", "", out), 1414);
    // The first three texts are required, and each has its own code when it is empty. The last two
    // may stay empty, as the call that succeeds shows.
    EXPECT_EQ(key.DeriveConcatKdf(parts, "", {"", "u", "v", "", ""}, out), 1411);
    EXPECT_EQ(key.DeriveConcatKdf(parts, "", {"a", "", "v", "", ""}, out), 1412);
    EXPECT_EQ(key.DeriveConcatKdf(parts, "", {"a", "u", "", "", ""}, out), 1413);
    EXPECT_EQ(key.DeriveConcatKdf(parts, "", {"a", "u", "v", "", ""}, out), 0);
    EXPECT_EQ(out.Length(), 32);

    // With the public half alone the key is still accepted; signing and agreement are what fail,
    // both with 1404.
    parts.ClearPrivateParts();
    ASSERT_EQ(key.SetKeyParts(parts), 0);
    EXPECT_EQ(key.SignHash("hash", out), 1404);
    EXPECT_EQ(key.DeriveKey(parts, KeyDerivation::Sha256, "", "", "", out), 1404);
    EcKeyParts empty;
    EXPECT_EQ(key.SetKeyParts(empty), 1401);

    // Ed25519 signs hashes only when it is told that they are hashes.
    ASSERT_EQ(key.SetKeyParts(edwards), 0);
    EXPECT_EQ(key.SignHash(std::string(64, 'h'), out), 1400);
    key.SetPrehash(true);
    EXPECT_EQ(key.SignHash(std::string(64, 'h'), out), 0);
    EXPECT_EQ(key.VerifyHash(std::string(64, 'h'), out.View(), verified), 0);
    EXPECT_TRUE(verified);
    // The hash of a message is signed as the message is.
    ByteString hash, ofMessage;
    ASSERT_EQ(Sha512Digest(hash, "message", 7), 0);
    // A length of 0 stands for the whole text here: the result must equal the signature of the
    // hash over all 7 bytes. Comparing bytes works because Ed25519 signatures contain no fresh
    // randomness.
    EXPECT_EQ(key.SignData("message", 0, ofMessage), 0);
    EXPECT_EQ(key.SignHash(hash.View(), out), 0);
    EXPECT_TRUE(out.Equals(ofMessage));
    // SetContext takes 300 bytes although Ed25519ph contexts end at 255. Verification then reports
    // no match instead of an error, and has to overwrite the true from above.
    ASSERT_EQ(key.SetContext(std::string(300, 'c')), 0);
    EXPECT_EQ(key.VerifyHash(std::string(64, 'h'), out.View(), verified), 0);
    EXPECT_FALSE(verified);
}

// A signature with somebody else's public key tells the private key to who has one with the right.
TEST(EcKeyTest, RefusesForeignPublicKeysForEdDsa) {
    for (const CurveId id : {CurveId::Ed25519, CurveId::Ed448}) {
        EcKeyParts parts, other;
        ASSERT_EQ(parts.GenerateKey(id), 0);
        ASSERT_EQ(other.GenerateKey(id), 0);
        // An EdDSA signature is S = r + h * a, where r comes from the secret and the message but h
        // also covers the public key. Two public keys with one secret would give the same r with
        // two values of h, and a follows from the difference. SetKeyParts must therefore compare
        // the halves even though full validation isn't switched on.
        Set(parts.PublicOctets, std::string(other.PublicOctets.View()));
        EcKey key;
        EXPECT_EQ(key.SetKeyParts(parts), 1401);
    }
}

TEST(EcKeyTest, KeyMaterialCompletesPublicKeys) {
    for (const CurveId id : {CurveId::P384, CurveId::X448}) {
        EcKeyParts parts, completed;
        ASSERT_EQ(parts.GenerateKey(id), 0);
        KeyMaterial key;
        key.kind = IsPrimeCurve(id) ? KeyMaterial::Kind::PrimeCurve : KeyMaterial::Kind::OctetCurve;
        // kind says which of the two members is read, so the parts must go into the matching one:
        // ec for P-384, okp for X448. Only the private half is stored, and GetEcParts must compute
        // the public one without handing out the private one.
        EcKeyParts& stored = IsPrimeCurve(id) ? key.ec : key.okp;
        stored.curveId = id;
        Set(stored.D, std::string(parts.D.View()));
        Set(stored.PrivateOctets, std::string(parts.PrivateOctets.View()));
        ASSERT_EQ(key.GetEcParts(completed, true), 0);
        EXPECT_TRUE(completed.X.Equals(parts.X) &&
                    completed.PublicOctets.Equals(parts.PublicOctets));
        EXPECT_FALSE(completed.HasPrivateKey());
    }
}

TEST(EcKeyTest, BothSidesDeriveOneKey) {
    EcKeyParts ours, theirs;
    ASSERT_EQ(ours.GenerateKey(CurveId::X25519), 0);
    ASSERT_EQ(theirs.GenerateKey(CurveId::X25519), 0);
    EcKey key, peer;
    ASSERT_EQ(key.SetKeyParts(ours), 0);
    ASSERT_EQ(peer.SetKeyParts(theirs), 0);
    // Each side uses its own private and the other's public key. Both must pass the same texts in
    // the same order, since these go into the derived key as well.
    for (const KeyDerivation kind : {KeyDerivation::Sha384, KeyDerivation::HmacSha256}) {
        ByteString left, right;
        EXPECT_EQ(key.DeriveKey(theirs, kind, "before", "behind", "", left), 0);
        EXPECT_EQ(peer.DeriveKey(ours, kind, "before", "behind", "", right), 0);
        EXPECT_EQ(ToHex(left), ToHex(right));
        EXPECT_EQ(left.Length(), kind == KeyDerivation::Sha384 ? 48 : 32);
    }
    // Unknown kinds once read outside the table.
    ByteString first, unknown;
    EXPECT_EQ(key.DeriveKey(theirs, KeyDerivation::Sha1, "a", "b", "", first), 0);
    // Values that name no derivation, negative and very large ones included, come down to Sha1.
    for (const int kind : {-1, 13, 1 << 28}) {
        EXPECT_EQ(key.DeriveKey(theirs, static_cast<KeyDerivation>(kind), "a", "b", "", unknown),
                  0);
        EXPECT_EQ(ToHex(unknown), ToHex(first));
    }
}

TEST(EcKeyTest, TheSequenceOfASignatureEndsWithS) {
    EcKey key;
    EcKeyParts parts;
    ByteString signature;
    ASSERT_EQ(key.GetKeyParts(true, parts), 0);
    key.SetDerSignatures(true);
    ASSERT_EQ(key.SignHash("hash", signature), 0);
    std::string longer = std::string(signature.View()) + "foreign";
    bool verified = false;
    EXPECT_EQ(key.VerifyHash("hash", longer, verified), 0);
    EXPECT_TRUE(verified);  // behind the sequence
    // The second byte is the length of the sequence. Raised by 7, the size of "foreign", it takes
    // the added bytes in, so something now follows s inside the sequence. A length such as 70
    // becomes 77, still below 128, where one byte is enough.
    longer[1] += 7;
    EXPECT_EQ(key.VerifyHash("hash", longer, verified), 0);
    EXPECT_FALSE(verified);
}

// The name follows from the curve alone, so the key needs no point. Numbers without a name give an
// empty text.
TEST(EccBlobTest, NamesAlgorithms) {
    EcKeyParts key;
    key.curveId = CurveId::P521;
    EXPECT_TRUE(CngCurveAlgorithmName(key) == u"ECDSA_P521");
    EXPECT_TRUE(CngHashAlgorithmName(9) == u"SHA384" && CngKdfName(2) == u"TLS_PRF");
    EXPECT_TRUE(CngHashAlgorithmName(12).empty() && CngKdfName(-1).empty());
}

TEST(EccBlobTest, CarriesKeysBothWays) {
    for (const CurveId id : kPrimeCurves) {
        EcKeyParts key, copy;
        ByteString blob;
        ASSERT_EQ(key.GenerateKey(id), 0);
        ASSERT_EQ(BuildEccBlob(key, true, true, blob), 0);
        EXPECT_EQ(blob.View().substr(0, 3), "ECS");
        // The fourth character tells curve and kind together: private ECDSA blobs carry 2 for
        // P-256, 4 for P-384 and 6 for P-521.
        EXPECT_EQ(blob.CharAt(3), '2' + 2 * static_cast<int>(id));
        ASSERT_EQ(ReadEccBlob(blob.View(), copy), 0);
        EXPECT_EQ(copy.curveId, id);
        EXPECT_TRUE(copy.Check(true));
        EXPECT_TRUE(copy.D.Equals(key.D));
        ASSERT_EQ(BuildEccBlob(key, false, false, blob), 0);
        // copy still has the private key of the first blob, so reading a public blob must remove
        // it.
        ASSERT_EQ(ReadEccBlob(blob.View(), copy), 0);
        EXPECT_FALSE(copy.HasPrivateKey());
        // The header takes 8 bytes, so these cut before it, inside it, right behind it and within
        // the coordinates. 70 is too short even for P-256, whose public blob has 8 + 64 = 72
        // bytes.
        for (const std::size_t length : {0, 7, 8, 70}) {
            EXPECT_EQ(ReadEccBlob(blob.View().substr(0, length), copy), 1409);
        }

        ByteString raw, der, again;
        ASSERT_EQ(EcdsaSign(key, "hash", {}, raw), 0);
        ASSERT_EQ(SignatureRawToDer(raw.View(), der), 0);
        // DER drops leading zeros and puts one in front of a number with its top bit set. The
        // curve is needed on the way back to restore halves of fixed width.
        ASSERT_EQ(SignatureDerToRaw(der.View(), id, again), 0);
        EXPECT_EQ(ToHex(again), ToHex(raw));
    }
}

}  // namespace
