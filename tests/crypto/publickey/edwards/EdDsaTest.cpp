/*
 * Tests Ed25519 and Ed448 signatures with their context and prehash variants, and the X25519 and
 * X448 key agreement. Vector records pick a variant, which one small dispatcher maps to the right
 * function, so a single test body can sign, verify and then spoil each signature in turn. The
 * agreement tests compare results with vectors and also with a second way to the same point. The
 * remaining tests pin the error codes for wrong lengths, contexts and points.
 */
#include "crypto/VectorFile.h"
#include "crypto/publickey/edwards/Ed25519.h"
#include "crypto/publickey/edwards/Ed448.h"

namespace {

// Picks one of five signature variants from two flags and the context. It is filled by position,
// so the order of the fields matters to the test that builds it.
struct Scheme {
    bool isEd448, usesPrehash;
    std::string context;

    // Ed448 functions take the context right after the message, the Ed25519 ones behind the keys.
    // As these are all plain byte strings, a mix-up would compile. The false says that the message
    // itself is passed and not its hash.
    int Sign(std::string_view message, std::string_view key, std::string_view secret,
             ByteString& signature) const {
        if (isEd448) {
            return usesPrehash ? Ed448phSign(message, context, key, secret, false, signature)
                               : Ed448Sign(message, context, key, secret, signature);
        }
        if (usesPrehash) {
            return Ed25519phSign(message, key, secret, context, false, signature);
        }
        // Ed25519ctx refuses an empty context, so that case has to be plain Ed25519. Ed448 has a
        // context in its basic form and needs no third branch.
        return context.empty() ? Ed25519Sign(message, key, secret, signature)
                               : Ed25519ctxSign(message, key, secret, context, signature);
    }

    bool Verify(std::string_view message, std::string_view key, std::string_view signature) const {
        if (isEd448) {
            return usesPrehash ? Ed448phVerify(message, context, key, signature, false)
                               : Ed448Verify(message, context, key, signature);
        }
        if (usesPrehash) {
            return Ed25519phVerify(message, key, signature, context, false);
        }
        // Ed25519ctxVerify reports through both a code and a flag, and both must be good. The &&
        // also makes sure that the call has written the flag before it is read.
        bool verified = false;
        return context.empty()
                   ? Ed25519Verify(message, key, signature)
                   : Ed25519ctxVerify(message, key, signature, context, verified) == 0 && verified;
    }
};

// Adds the order of the base point to the second half of a signature, which makes another one for
// the same message if nobody looks.
std::string AddOrder(std::string signature, std::string_view order) {
    // The second half is a little-endian number, so the addition runs from its first byte upward.
    // 0xF0 + 0xED = 0x1DD, for example, stores 0xDD and carries 1.
    const std::size_t start = signature.size() / 2;
    int carry = 0;
    for (std::size_t i = 0; i < signature.size() - start; i++) {
        carry += static_cast<unsigned char>(signature[start + i]);
        // The order for Ed448 has 56 bytes but half a signature has 57; the last byte takes only
        // the carry.
        carry += i < order.size() ? static_cast<unsigned char>(order[i]) : 0;
        signature[start + i] = static_cast<char>(carry);
        carry >>= 8;
    }
    return signature;
}

// Little-endian like the number it is added to. The length is spelled out because the text
// contains zeros, and without it the view would end after 16 bytes.
constexpr std::string_view kOrder25519(
    "\xED\xD3\xF5\x5C\x1A\x63\x12\x58\xD6\x9C\xF7\xA2\xDE\xF9\xDE\x14\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0"
    "\x10",
    32);
constexpr std::string_view kOrder448(
    "\xF3\x44\x58\xAB\x92\xC2\x78\x23\x55\x8F\xC5\x8D\x72\xC2\x6C\x21\x90\x36\xD6\xAE\x49\xDB\x4E"
    "\xC4\xE9\x23\xCA\x7C\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"
    "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x3F",
    56);

// EdDSA draws no random numbers, so the signature must equal the published one byte for byte. The
// public key is derived from the secret first and used from there on.
TEST(EdDsaTest, AgreesWithTheStandard) {
    for (const VectorCase& record : ReadVectorFile("crypto/eddsa.rsp")) {
        SCOPED_TRACE(record.place);
        const Scheme scheme = {record.Number("CURVE") == 4, record.Has("PREHASH"),
                               record.Bytes("CONTEXT")};
        const std::string secret = record.Bytes("SECRET"), message = record.Bytes("MSG");
        const std::string expected = record.Bytes("SIGNATURE");
        ByteString key, signature;
        ASSERT_EQ(scheme.isEd448 ? Ed448PublicKey(secret, key) : Ed25519PublicKey(secret, key), 0);
        EXPECT_EQ(ToHex(key), record.Text("PUBLIC"));
        ASSERT_EQ(scheme.Sign(message, key.View(), secret, signature), 0);
        EXPECT_EQ(ToHex(signature), record.Text("SIGNATURE"));
        EXPECT_TRUE(scheme.Verify(message, key.View(), expected));

        const std::string_view order = scheme.isEd448 ? kOrder448 : kOrder25519;
        EXPECT_FALSE(scheme.Verify(message + "x", key.View(), expected));
        // Adding the order leaves the equation of the signature true, so only a check that the
        // second half is below the order can refuse this one.
        EXPECT_FALSE(scheme.Verify(message, key.View(), AddOrder(expected, order)));
        EXPECT_FALSE(scheme.Verify(message, key.View(), expected + "x"));
        EXPECT_FALSE(scheme.Verify(message, key.View(), expected.substr(1)));
        EXPECT_FALSE(scheme.Verify(message, key.View(), {}));
        EXPECT_FALSE(scheme.Verify(message, key.View().substr(1), expected));
        std::string changed = expected;
        // The first byte belongs to the point in the first half, so this covers the part that
        // AddOrder leaves alone.
        changed[0] ^= 1;
        EXPECT_FALSE(scheme.Verify(message, key.View(), changed));
    }
}

TEST(EdDsaTest, RefusesWrongLengths) {
    // 256 is one byte more than a context may have. digest also serves as a signature below, since
    // both have 64 bytes.
    const std::string key(32, 'k'), longKey(57, 'k'), context(256, 'c'), digest(64, 'd');
    ByteString out;
    bool verified = true;
    EXPECT_EQ(Ed25519Sign("", "short", key, out), 0x81000);
    // An empty context is an error for Ed25519ctx but not for Ed25519ph, as the next calls show.
    // With true the first argument must already be a hash of 64 bytes, so the empty one gives
    // 0x81004.
    EXPECT_EQ(Ed25519ctxSign("", key, key, "", out), 0x81005);
    EXPECT_EQ(Ed25519ctxSign("", key, key, context, out), 0x81005);
    EXPECT_EQ(Ed25519phSign("", key, key, "", false, out), 0);
    EXPECT_EQ(Ed25519phSign("", key, key, "", true, out), 0x81004);
    EXPECT_EQ(Ed25519phSign(digest, key, key, context, true, out), 0x81005);
    EXPECT_EQ(Ed25519ctxVerify("", "short", digest, "c", verified), 0x81001);
    EXPECT_EQ(Ed25519ctxVerify("", key, "short", "c", verified), 0x81003);
    EXPECT_EQ(Ed25519ctxVerify("", key, digest, "", verified), 0x81005);
    EXPECT_FALSE(verified);
    EXPECT_EQ(Ed448PublicKey(key, out), 0x81000);
    EXPECT_EQ(Ed448Sign("", "", key, longKey, out), 0x81000);
    EXPECT_EQ(Ed448Sign("", context, longKey, longKey, out), 0x81005);
    EXPECT_EQ(Ed448phSign("", "", longKey, longKey, true, out), 0x81004);
}

TEST(MontgomeryCurveTest, AgreesWithTheStandard) {
    for (const VectorCase& record : ReadVectorFile("crypto/xdh.rsp")) {
        SCOPED_TRACE(record.place);
        const std::string scalar = record.Bytes("SCALAR");
        std::string u = record.Bytes("U");
        const bool is448 = record.Number("CURVE") == 6;
        ByteString out;
        EXPECT_EQ(is448 ? X448(scalar, u, out) : X25519(scalar, u, out), 0);
        EXPECT_EQ(ToHex(out), record.Text("RESULT"));
        if (!is448) {
            // The top bit of the last byte isn't part of the coordinate, as 255 bits leave one
            // over in 32 bytes. X448 uses all 56 * 8 = 448 bits and has none to spare.
            u.back() ^= '\x80';  // a bit that doesn't count
            EXPECT_EQ(X25519(scalar, u, out), 0);
            EXPECT_EQ(ToHex(out), record.Text("RESULT"));
        }
    }
}

// The base point takes a way of its own. Written as 9 or 5 more than the prime, it doesn't.
TEST(MontgomeryCurveTest, BothWaysFromTheBasePointMeet) {
    // The prime 2^255 - 19 begins with 0xED in little-endian form, and 0xED + 9 = 0xF6. The number
    // is equal to 9 modulo the prime but has other bytes, so the general way is taken. The next
    // line does the same with 5 and 2^448 - 2^224 - 1, which gives 2^448 - 2^224 + 4.
    const std::string above25519 = "\xF6" + std::string(30, '\xFF') + "\x7F";
    const std::string above448 = "\4" + std::string(27, '\0') + std::string(28, '\xFF');
    for (int i = 0; i < 50; i++) {
        // 37 is odd, so the 50 fill bytes all differ, the zero scalar included. X25519 takes the
        // last 32 of the 56 bytes.
        const std::string scalar(56, static_cast<char>(37 * i));
        ByteString left, right;
        EXPECT_EQ(X25519PublicFromPrivate(scalar.substr(24), left), 0);
        EXPECT_EQ(X25519(scalar.substr(24), above25519, right), 0);
        EXPECT_EQ(ToHex(left), ToHex(right));
        EXPECT_EQ(X448PublicKey(scalar, left), 0);
        EXPECT_EQ(X448(scalar, above448, right), 0);
        EXPECT_EQ(ToHex(left), ToHex(right));
    }
}

TEST(MontgomeryCurveTest, RefusesPointsOfLowOrderAndWrongLengths) {
    const std::string scalar(56, 's');
    ByteString out;
    // 0 and 1 are points of low order: the result is zero whatever the scalar is. It is still
    // written out, so the code 0x90002 is what tells a caller not to use it.
    for (const char first : {'\0', '\1'}) {
        const std::string u = first + std::string(55, '\0');
        EXPECT_EQ(X25519(scalar.substr(24), u.substr(0, 32), out), 0x90002);
        EXPECT_EQ(out.View(), std::string(32, '\0'));
        EXPECT_EQ(X448(scalar, u, out), 0x90002);
        EXPECT_EQ(out.View(), std::string(56, '\0'));
        EXPECT_EQ(X25519(scalar.substr(24), u.substr(0, 31), out), 0x90001);
        EXPECT_EQ(X25519(scalar, u.substr(0, 32), out), 0x90001);
        EXPECT_EQ(X448(scalar, u.substr(1), out), 0x90001);
    }
    // The functions that make a public key report a wrong length as 1401, not with the 0x90001 of
    // the agreement.
    EXPECT_EQ(X25519PublicFromPrivate(scalar, out), 1401);
    EXPECT_EQ(X448PublicKey("short", out), 1401);
}

}  // namespace
