// Expected values come from libcrypto ("openssl kdf", "openssl enc -P"), from python's hashlib
// where it has no such function, and from the RFCs named.
#include "crypto/VectorFile.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "crypto/symmetric/kdf/BcryptPbkdf.h"
#include "crypto/symmetric/kdf/Hkdf.h"
#include "crypto/symmetric/kdf/IesKdf.h"
#include "crypto/symmetric/kdf/PasswordKdf.h"
#include "crypto/symmetric/kdf/TlsPrf.h"

namespace {

using namespace std::string_literals;
using namespace std::string_view_literals;

// The escapes are octal, so \10 is the single byte 8 and the salt has eight bytes, 1 to 8.
constexpr std::string_view kSalt = "\1\2\3\4\5\6\7\10";

TEST(KeyDerivationTest, Pbkdf2GivesTheVectorsOfRfc6070) {
    static constexpr struct {
        std::string_view password, salt;
        int iterations;
        const char* key;
    } kCases[] = {
        {"password", "salt", 1, "0c0420aeb2698345cf5eac70bf2d83c965ad8ee6"},
        {"password", "salt", 2, "ea600e44311f192490414fa62d3027f05da0c066"},
        {"password", "salt", 4096, "4b26e5f19ecd8cad1b1bff6b7839d8b12183b633"},
        {"passwordPASSWORDpassword", "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096,
         "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"},
        {"pass\0word"sv, "sa\0lt"sv, 4096, "56fa6aa75548099dcc37d7f03425e0c3"},
    };
    for (const auto& c : kCases) {
        // The wanted length follows from the expected hex: 40 digits ask for 20 bytes, 50 digits
        // for 25, which needs a second block cut short. The last case has zero bytes inside
        // password and salt; its sv literals keep them, where a plain literal would end at the
        // first.
        const int length = static_cast<int>(std::string_view(c.key).size() / 2);
        ByteString key;
        ASSERT_EQ(Pbkdf2Sha1(c.password, c.salt, c.iterations, length, key), 0);
        EXPECT_EQ(ToHex(key), c.key);
    }
}

// SHA-1 gives 20 bytes a block, so 255 blocks make 5100 bytes. The comparison starts at byte 5080
// and thus covers block 255 alone. One byte more would need block 256 and is refused with 200.
TEST(KeyDerivationTest, Pbkdf2Sha1StopsAt255Blocks) {
    ByteString key;
    ASSERT_EQ(Pbkdf2Sha1("password", "salt", 2, 5100, key), 0);
    EXPECT_EQ(ToHex(key.View().substr(5080)),
              "6857d10b2c637f66cdf27bbb83c7d5184d255534");  // Python
    EXPECT_EQ(Pbkdf2Sha1("password", "salt", 2, 5101, key), 200);
}

// This form takes its length in bits. 580 bytes are 29 blocks of 20; 581 would need a thirtieth
// and give 200. An unknown algorithm gives 200 here as well, not the 2001 of Update and Final.
TEST(KeyDerivationTest, Pbkdf2StopsAt29Blocks) {
    std::uint8_t out[581];
    HmacObject hmac;
    EXPECT_EQ(hmac.Pbkdf2(0, "password", "salt", 1, 580 * 8, out), 0);
    EXPECT_EQ(hmac.Pbkdf2(0, "password", "salt", 1, 581 * 8, out), 200);
    EXPECT_EQ(hmac.Pbkdf2(18, "password", "salt", 1, 8, out), 200);

    // 100 / 8 is 12, the remaining four bits are dropped, and the thirteenth byte must keep its
    // zero.
    std::uint8_t tooShort[13] = {};
    EXPECT_EQ(hmac.Pbkdf2(0, "password", "salt", 1, 100, tooShort), 0);
    EXPECT_EQ(tooShort[12], 0);  // 100 bits are 12 bytes
}

// Names that begin with hmac and bare digest names lead to different derivations. Case and the
// hyphen may vary, but the order of the parts may not: sha256-hmac is refused. Of the bare names,
// MD5 and SHA1 work and SHA256 is refused. The keys for bare names are longer than one digest, 48
// bytes from MD5 being three, so the chaining of digests is covered too.
TEST(KeyDerivationTest, TheNameChoosesTheDerivationOfKeyFiles) {
    static constexpr struct {
        const char* name;
        int iterations;
        ChainOrder order;
        const char* key;  // null: 3001
    } kCases[] = {
        {"hmacWithSHA1", 3, ChainOrder::BlockFirst,
         "c8784a233d75737ee04943511ad60ab58febd989e4db1b87"},
        {"hmacWithSHA224", 3, ChainOrder::BlockFirst,
         "031693b12722ee64caff1e6f5e86553f96ce386b745cf495"},
        {"hmacsha256", 3, ChainOrder::BlockFirst,
         "3958de1ad919a05d5177a670d97f802291827d900b65380c"},
        {"hmacWithSHA384", 3, ChainOrder::BlockFirst,
         "bcc7329cccfac9eeec6add9830b0eed7bb40eb6a042f0654"},
        {"hmacwithsha512-256", 3, ChainOrder::BlockFirst,
         "de18516266bfc9baef310ef1a3044ce4303bf05ba9253f43"},
        {"hmacMD5", 3, ChainOrder::BlockFirst, "500615c903198a2a52536793656ffb6b1d07f9abcf794b55"},
        {"hmac-ripemd160", 3, ChainOrder::BlockFirst,
         "9de8e090dd487481bd7ec72c97cd9d60804f6f6b58bb2bc8"},
        {"sha256-hmac", 3, ChainOrder::BlockFirst, nullptr},
        {"hmacWithGost", 3, ChainOrder::BlockFirst, nullptr},
        {"MD5", 1, ChainOrder::BlockFirst,
         "e7b0971e52ca5cc8d0539fb3412f6316f7ba2e6ee293d9f3457b99436b51ce02"
         "8d450e2ed75a84a923d4eac9fe49226b"},
        {"md5", 3, ChainOrder::BlockFirst,
         "e0db83f6ef47b84a1571e25ee79a38c909f68cdc9715613b9c911ed2ec7bd88a1616649e89a6274e"},
        {"SHA1", 2, ChainOrder::PasswordFirst,
         "bcd6991db6b09dc0d2578c8cdcc471d4ed53324b35a8d80486e70b4a2ca0dd4e9c4b79f77fb74790"
         "654bbc3fa043ccbd1d14"},
        {"SHA256", 1, ChainOrder::BlockFirst, nullptr},
    };
    for (const auto& c : kCases) {
        // A refused name has no expected key, so the call asks for 0 bytes and the key must stay
        // empty.
        const std::string expected = c.key == nullptr ? "" : c.key;
        ByteString key;
        EXPECT_EQ(DerivePasswordKey(c.iterations, c.name, "password", kSalt,
                                    static_cast<int>(expected.size() / 2), c.order, key),
                  c.key == nullptr ? 3001 : 0);
        EXPECT_EQ(ToHex(key), expected) << c.name;
    }
}

// Hash name, password and salt are fields that stay set between calls. The three derivations get
// the same 7 iterations and 50 bytes, yet must differ, because each is for another purpose. 50
// bytes take three SHA-1 digests of 20, the last one cut. Each call replaces the contents of key.
TEST(KeyDerivationTest, Pkcs12KeysMatchLibcrypto) {
    Pkcs12Kdf kdf;
    ASSERT_EQ(kdf.hashName.Assign("SHA1"), 0);
    ASSERT_EQ(kdf.password.Assign("pass"), 0);
    ASSERT_EQ(kdf.salt.Assign(kSalt), 0);
    ByteString key;
    ASSERT_EQ(kdf.DeriveKey(7, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "0eb82cbcd2032dd5bb9cb8f9fdfd540be3f3d019d01de240790ff3e68f9bb903c650d788"
              "20e79c407c031c15000b0e610dac");
    ASSERT_EQ(kdf.DeriveIv(7, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "062904b8f2e9dba36864a45ac99007ebb2178b1a6f6e2a3be0222f48f08a85236e274d52"
              "4025b30d8fa8b644314f61dfc9a1");
    ASSERT_EQ(kdf.DeriveMacKey(7, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "84e52a4d3bb528320f7c37d86487244ca79a343dfef4ee447a1f11db06fec1b8889d72ad"
              "63ff2968bca088d4195fdd5188fe");

    // An empty password is accepted and still gives a key; hash name and salt remain from above.
    kdf.password.Clear();
    ASSERT_EQ(kdf.DeriveKey(1, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "39d3776b5e1e17a1db1cb6db5ebea05d6ea2fc0edf0c48cfac68d756dea8c4e481208f37"
              "ad6054b85933eddf91b4a3559e1d");

    ASSERT_EQ(kdf.hashName.Assign("SHA512"), 0);
    ASSERT_EQ(kdf.password.Assign("pass"), 0);
    // SHA-512 works on blocks of 128 bytes, and the block size is a field of its own that is set
    // beside the hash name. The 100 bytes asked for span two digests of 64.
    kdf.blockSize = 128;
    ASSERT_EQ(kdf.DeriveKey(7, 100, key), 0);
    EXPECT_EQ(ToHex(key),
              "32397180b1bef7cbb81da3f739fa9700c420b20df786ea149a5aeedef2309e90f8123823"
              "34ae10f0468d7e8e4572ba0709dc2159c6b7c72703b7c624ddd25e9bb43633aee60f0660"
              "d1ddb8ebea1916019e5c9ead2cad19295752c5dfb8235de08fdebea4");

    // Assign accepts any text, so an unknown hash shows up only when a key is derived.
    ASSERT_EQ(kdf.hashName.Assign("SHA-0"), 0);
    EXPECT_EQ(kdf.DeriveKey(1, 20, key), 2001);
}

TEST(KeyDerivationTest, TlsKeysMatchLibcrypto) {
    std::string secret;
    // The secret is the bytes 0 to 20. It begins with a zero byte and has an odd length, so it
    // must be passed on by length.
    for (int i = 0; i < 21; i++) {
        secret += static_cast<char>(i);
    }
    // TlsPrfWithLabel takes label and seed apart; the functions below expect them already joined,
    // label first.
    const std::string seed = "master secret" + std::string(kSalt);
    ByteString key;
    ASSERT_EQ(TlsPrfWithLabel(secret, "master secret", kSalt, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "f926871ffa85c5621fe90a44b92cad533ed4fdc41afcf538a36b42a8c242693ffef0ae9c"
              "ff919eb548f5feb14e872cb92264");
    // The middle byte of an odd secret belongs to both halves.
    ASSERT_EQ(TlsPrfMd5Sha1("\1\2\3\4\5", seed, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "02ac33f6c9d68cc57ab9a448840acb2f351a4aad4cc8192f2bcc9724bf5041fa0d4dc671"
              "d6ab390034c80c395f836e86ecb3");
    ASSERT_EQ(TlsPrfSha256(secret, seed, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "bbe489d310aaa4d159225db45c8c31c0a885699f31838906f01e77e0848505c2b4a2af29"
              "4d6df05bc834b11fdfb690489b92");
    ASSERT_EQ(TlsPrfSha384(secret, seed, 50, key), 0);
    EXPECT_EQ(ToHex(key),
              "833cbe9b9910faa6b55d7d05ca3c4d4670a6ca8c14f7bce4a2b111cfde5ccfb9ae64e333"
              "55a810625bb12dacad43b9d256be");
    ASSERT_EQ(Ssl3KeyMaterial("secret", "seed", 40, key), 0);
    EXPECT_EQ(ToHex(key),
              "53aea80594d05b400a6a11727e4e8deb13dafd0e1d892e3bb2f3dd8c6aac8309c212860d7723a48d");
}

TEST(KeyDerivationTest, BcryptMatchesItsPythonModule) {
    // The s literal keeps the leading zero byte, so the salt has 16 bytes, 0 to 15; a string made
    // from the plain literal would be empty.
    const std::string salt = "\0\1\2\3\4\5\6\7\10\11\12\13\14\15\16\17"s;
    ByteString key, iv;
    // One derivation fills both results, 32 bytes of key and 16 of IV. The name is accepted in
    // either case, and the second call below replaces what the first one left.
    ASSERT_EQ(BcryptPbkdf("correct horse", "BCrypt", salt, 3, key, iv), 0);
    EXPECT_EQ(ToHex(key), "9af5afd99f9ddea404e9410ab1d184a139176a15920c741cd16ae73b8af2ce82");
    EXPECT_EQ(ToHex(iv), "1cb160a7750474e5ad602424561c4e45");
    ASSERT_EQ(BcryptPbkdf("x", "bcrypt", salt, 1, key, iv), 0);
    EXPECT_EQ(ToHex(key), "e6beec44dc53339f0aec6669df93f90aafc07ed3e05b5ef48338272a7bb66251");
    EXPECT_EQ(ToHex(iv), "a5016d2ccc77fceae350e4af3f16f8ef");
}

// Zero, 2^16 + 1 and the largest 32-bit number are refused with 2001 under bcrypt. Under "none"
// the rounds do not matter: the call succeeds and leaves key and IV empty.
TEST(KeyDerivationTest, BcryptRefusesRoundsThatNeverEnd) {
    ByteString key, iv;
    for (const std::uint32_t rounds : {0u, 65537u, 0xffffffffu}) {
        EXPECT_EQ(BcryptPbkdf("x", "bcrypt", "salt", rounds, key, iv), 2001);
        EXPECT_EQ(BcryptPbkdf("x", "none", "", rounds, key, iv), 0);
    }
    EXPECT_TRUE(key.IsEmpty() && iv.IsEmpty());
}

TEST(KeyDerivationTest, HkdfAgreesWithOpenSsl) {
    ByteString secret, key;
    // Extract turns salt and input into the secret that Expand needs, so both must use the same
    // algorithm; 2 is SHA-256. The 70 bytes take two blocks of 32 and 6 bytes of a third.
    ASSERT_EQ(HkdfExtract(2, "salt", "input", secret), 0);
    ASSERT_EQ(HkdfExpand(2, secret.View(), "info", 70, key), 0);
    EXPECT_EQ(ToHex(key),
              "03b71afba4762882c6b8fe78cd35c97abf3d25fccfb7165a867ba25c026e35e416fe9e"
              "7fd68585d5ccc2cb0d9907bc665760f7d03e5abcbab3c43d93b9d3f09f98eb1695d85b");
    // Expand numbers its blocks with one byte, so 255 blocks of 32, or 8160 bytes, are the most it
    // can give. 8161 returns 432.
    EXPECT_EQ(HkdfExpand(2, secret.View(), "info", 255 * 32 + 1, key), 432);
}

TEST(KeyDerivationTest, CountedDerivationsPlaceTheCounter) {
    ByteString key;
    ASSERT_EQ(ConcatKdf("shared secret", "SHA256", 40, "info", key), 0);
    EXPECT_EQ(ToHex(key),
              "789377e10fc2fbfeea60b6a79a072d584bad2747d655bd0c8a0ff31a2c077cc2c8c591a10f8ae646");
    // The flag moves the start of the counter by one. With false, the first 20 bytes are an extra
    // block, and a30f27c1, which opens the output here, follows at byte 20.
    ASSERT_EQ(KdfCounter("shared secret", "info", 0, 32, true, key), 0);
    EXPECT_EQ(ToHex(key), "a30f27c12203f549d324dd2e061ae25933d0ec9ce9d73652d6462f03ab06801f");
    ASSERT_EQ(KdfCounter("shared secret", "info", 0, 32, false, key), 0);
    EXPECT_EQ(ToHex(key), "1bf95cb8f0e2120df0a4227ea13da6c0dd574fb3a30f27c12203f549d324dd2e");
    EXPECT_EQ(KdfCounter("shared secret", "info", 18, 32, false, key), 2001);
}

// The MAC is made of the data already in the object, then the label, then, if asked for, the
// label's length in bits as eight bytes with the highest first. "label" has 5 bytes, so that is
// 40, octal 50. The result is appended to out, after "tag:".
TEST(KeyDerivationTest, TheLabelOfAnIesMacMayBringItsLength) {
    for (const bool withLength : {false, true}) {
        HmacObject hmac, expected;
        hmac.Init(2, "key", 3);
        expected.Init(2, "key", 3);
        ASSERT_EQ(hmac.Update("data", 4), 0);
        ByteString out("tag:");
        ASSERT_EQ(IesMacFinish(hmac, "label", withLength, out), 0);
        const std::string_view whole = "datalabel\0\0\0\0\0\0\0\50"sv;
        ByteString mac;
        // One literal serves both cases: 9 bytes end after the label, 17 include the length.
        ASSERT_EQ(expected.Compute(whole.data(), withLength ? 17 : 9, mac), 0);
        EXPECT_EQ(out.View(), "tag:" + std::string(mac.View()));
    }
}

}  // namespace
