/*
 * Sends messages through elliptic-curve encryption and back, with different hashes, ciphers and
 * piece lengths. Encrypt and Decrypt wrap the streaming calls in the order they need: Init, any
 * number of updates, then the final call. A message starts with the 65 bytes of the sender's
 * one-time public point, followed by the encrypted data and a tag over it. The other tests change
 * or shorten messages, rebuild the key stream by hand, and pass keys or settings that Init has to
 * refuse.
 */
#include "crypto/publickey/ec/EcIes.h"

#include "crypto/VectorFile.h"
#include "crypto/publickey/ec/Ecdsa.h"
#include "crypto/symmetric/kdf/IesKdf.h"

namespace {

class EcIesTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(key_.GenerateKey(CurveId::P256), 0); }

    // Passes the data in pieces of the given length.
    std::string Encrypt(const EcIes::Settings& settings, std::string_view data,
                        std::size_t piece) const {
        EcIes ies;
        ByteString out;
        EXPECT_EQ(ies.Init(key_, settings, true), 0);
        // Empty data skips the loop, so EncryptFinal alone has to produce a complete message.
        for (std::size_t i = 0; i < data.size(); i += piece) {
            EXPECT_EQ(ies.EncryptUpdate(data.substr(i, piece), out), 0);
        }
        EXPECT_EQ(ies.EncryptFinal(out), 0);
        return std::string(out.View());
    }

    // Returns the first code that isn't 0. After a failed update DecryptFinal is not called, so
    // the tests see the code of the step that refused the message.
    int Decrypt(const EcIes::Settings& settings, std::string_view message, std::size_t piece,
                ByteString& out) const {
        EcIes ies;
        EXPECT_EQ(ies.Init(key_, settings, false), 0);
        for (std::size_t i = 0; i < message.size(); i += piece) {
            RETURN_IF_ERROR(ies.DecryptUpdate(message.substr(i, piece), out));
        }
        return ies.DecryptFinal(out);
    }

    EcKeyParts key_;
};

TEST_F(EcIesTest, MessagesOfEveryLengthComeBack) {
    EcIes::Settings shared;
    shared.kdfHash = EcIes::Hash::Sha256;
    shared.macHash = EcIes::Hash::Ripemd160;
    shared.kdfSharedData = "kdf";
    shared.macSharedData = "mac";
    shared.iv = "0123456789abcdef";
    shared.cipherKeyBits = 128;
    EcIes::Settings tripleDes;
    tripleDes.mode = EcIes::Mode::TripleDes;
    tripleDes.bindsEphemeralKey = false;
    // Lengths from 0 to 40 include the multiples of 8 and of 16 and the lengths on either side of
    // them, where padding is most easily wrong.
    const std::string text = "Forty characters pass every block length";
    for (const EcIes::Settings& settings : {EcIes::Settings(), shared, tripleDes}) {
        for (std::size_t length = 0; length <= text.size(); length++) {
            SCOPED_TRACE(length);
            // Pieces of 7 never line up with the cipher blocks, so data has to be held back
            // between calls.
            const std::string message = Encrypt(settings, text.substr(0, length), 7);
            ByteString whole, pieces;
            EXPECT_EQ(Decrypt(settings, message, 1000, whole), 0);
            EXPECT_EQ(whole.View(), text.substr(0, length));
            // Pieces of 5 spread the public point over the first 13 updates, while 1000 above
            // takes the message in one.
            EXPECT_EQ(Decrypt(settings, message, 5, pieces), 0);
            EXPECT_EQ(pieces.View(), text.substr(0, length));
        }
    }
}

TEST_F(EcIesTest, RefusesChangedMessages) {
    const std::string message = Encrypt({}, "data", 7);
    // Index 0 turns the point's leading 4 into 2, the mark of a compressed point. Index 20 lies in
    // the x coordinate, so the point leaves the curve and gets a code of its own. Index 65 is the
    // first encrypted byte, and the last index belongs to the tag.
    const struct {
        std::size_t index;
        char change;
        int code;
    } kCases[] = {{0, 6, 1418}, {20, 1, 1401}, {65, 1, 1418}, {message.size() - 1, 1, 1418}};
    for (const auto& c : kCases) {
        std::string changed = message;
        changed[c.index] ^= c.change;
        ByteString out;
        EXPECT_EQ(Decrypt({}, changed, 1000, out), c.code) << c.index;
    }
    ByteString out;
    // Nothing at all, a part of the point, the point alone, and the point with 15 bytes after it.
    // For 0 no update runs, so the final call has to notice.
    for (const std::size_t length : {0, 10, 65, 80}) {
        EXPECT_EQ(Decrypt({}, message.substr(0, length), 1000, out), 1418) << length;
    }
    // A refused point ends the message, whatever follows.
    EcIes ies;
    std::string changed = message;
    changed[20] ^= 1;
    ASSERT_EQ(ies.Init(key_, {}, false), 0);
    EXPECT_EQ(ies.DecryptUpdate(changed, out), 1401);
    EXPECT_EQ(ies.DecryptUpdate(changed, out), 1401);
    EXPECT_EQ(ies.DecryptFinal(out), 1418);
}

// Nothing here decrypts such a message, so this does it by hand.
TEST_F(EcIesTest, KeyStreamsEncryptWholeMessages) {
    EcIes ies;
    EcIes::Settings settings;
    settings.mode = EcIes::Mode::Xor;
    ByteString message;
    ASSERT_EQ(ies.Init(key_, settings, true), 0);
    // This mode takes the message in one call only, so the streaming call is refused.
    EXPECT_EQ(ies.EncryptUpdate("data", message), 1409);
    ASSERT_EQ(ies.EncryptXor("some data", message), 0);
    ASSERT_EQ(message.Length(), 65 + 9 + 20);
    EcKeyParts sender;
    ByteString secret, input, derived;
    // The first 65 bytes are the sender's one-time public key. With our private key they give the
    // same secret that the sender used.
    ASSERT_EQ(sender.DecodePublicPoint(message.View().substr(0, 65)), 0);
    ASSERT_EQ(EcdhComputeSharedSecret(key_.D.View(), sender, secret), 0);
    // The key derivation takes the public point first and then the secret. Another order would
    // give a different key stream.
    ASSERT_EQ(input.Append(message.Data(), 65), 0);
    ASSERT_EQ(input.AppendString(secret), 0);
    // 29 bytes are derived: 20 that are not used on the text, then one for each of its 9
    // characters. This is why the loop below starts at 20.
    ASSERT_EQ(KdfCounter(input.View(), "", 0, 20 + 9, true, derived), 0);
    std::string text(message.View().substr(65, 9));
    for (std::size_t i = 0; i < text.size(); i++) {
        text[i] ^= derived.View()[20 + i];
    }
    EXPECT_EQ(text, "some data");
}

TEST_F(EcIesTest, SaysWhatIsMissingOrUnknown) {
    EcIes ies;
    EcKeyParts edwards, publicKey, empty;
    EcIes::Settings settings;
    ASSERT_EQ(edwards.GenerateKey(CurveId::Ed25519), 0);
    // Copies the key without its private half, which is enough to encrypt but not to decrypt.
    ASSERT_EQ(publicKey.CopyFrom(key_, false), 0);
    EXPECT_EQ(ies.Init(edwards, settings, true), 1410);
    EXPECT_EQ(ies.Init(empty, settings, true), 1403);
    EXPECT_EQ(ies.Init(publicKey, settings, false), 1404);
    // The same hash is accepted for the tag in an earlier test, but not for deriving keys.
    settings.kdfHash = EcIes::Hash::Ripemd160;
    EXPECT_EQ(ies.Init(key_, settings, true), 1415);
    // The unsuitable hash for key derivation is still set, so this code shows that the tag's hash
    // is checked first.
    settings.macHash = static_cast<EcIes::Hash>(6);
    EXPECT_EQ(ies.Init(key_, settings, true), 1416);
    // Clears both wrong hashes, so that the mode is the only thing left to refuse.
    settings = {};
    settings.mode = static_cast<EcIes::Mode>(3);
    EXPECT_EQ(ies.Init(key_, settings, true), 1417);
}

}  // namespace
