/*
 * Drives Cipher through its settings, modes and ways of cutting a message, and compares the
 * results with stored vectors, with each other and with error codes. A message needs an algorithm
 * first, then mode, block size, key and IV, then InitEncrypt or InitDecrypt, then any number of
 * Update calls and a Transform that ends it. Transformed and TransformedInPieces follow this order
 * for a cipher that is already set up. Key, IV and tag stay in the object between messages, so the
 * tag made by an encryption is the one that the next decryption is checked against.
 */
#include "crypto/symmetric/cipher/Cipher.h"

#include <algorithm>
#include <map>

#include "crypto/VectorFile.h"
#include "crypto/symmetric/Random.h"

namespace {

// Tests written with TEST_P use this fixture and run once for each of its parameters. Their
// expected results are the same for all of them.
class CipherTest : public KernelsTest {};
ON_ALL_KERNELS(CipherTest);

// A failed ASSERT leaves this helper but not the test that called it, which then goes on with a
// half-prepared cipher. The same holds for Prepare and Select.
void SetKeyAndIv(Cipher& cipher, std::string_view key, std::string_view iv) {
    ASSERT_EQ(cipher.SetKey(key.data(), static_cast<int>(key.size())), 0);
    ASSERT_EQ(cipher.SetIv(iv.data(), static_cast<int>(iv.size())), 0);
}

// Transforms a whole message; the result starts with the code when that is not 0.
std::string Transformed(Cipher& cipher, bool encrypting, std::string_view data) {
    SeedRand(0);  // for the padding of ISO 10126
    EXPECT_EQ(encrypting ? cipher.InitEncrypt() : cipher.InitDecrypt(), 0);
    ByteString output;
    const int code = cipher.Transform(data.data(), static_cast<int>(data.size()), output);
    // The output is added after a failure too, so callers can tell "error 2004 " followed by text
    // from "error 2010 " followed by nothing.
    return (code == 0 ? "" : "error " + std::to_string(code) + " ") + std::string(output.View());
}

// The same in pieces of that length; what Update leaves comes again with the next piece.
std::string TransformedInPieces(Cipher& cipher, bool encrypting, std::string_view data,
                                std::size_t pieceLength) {
    // The same seed as in Transformed, or the random padding would differ between the whole and
    // the pieces.
    SeedRand(0);
    EXPECT_EQ(encrypting ? cipher.InitEncrypt() : cipher.InitDecrypt(), 0);
    ByteString output;
    std::string waiting;
    // The comparison is strict, so a last piece of full length is left for Transform and a message
    // that is not empty ends with data.
    while (data.size() > pieceLength) {
        waiting += data.substr(0, pieceLength);
        data.remove_prefix(pieceLength);
        int length = static_cast<int>(waiting.size());
        // Update replaces length with the number of bytes it took. With AES in CBC and pieces of
        // 13, the first call takes 0 of 13 and the second 16 of 26, so 10 bytes wait for the
        // third.
        EXPECT_EQ(cipher.Update(waiting.data(), length, output), 0);
        waiting.erase(0, static_cast<std::size_t>(length));
    }
    waiting += data;
    EXPECT_EQ(cipher.Transform(waiting.data(), static_cast<int>(waiting.size()), output), 0);
    return std::string(output.View());
}

void Prepare(Cipher& cipher, const VectorCase& vector) {
    static const std::map<std::string, CipherMode> kModes = {
        {"CBC", CipherMode::Cbc}, {"ECB", CipherMode::Ecb},    {"OFB", CipherMode::Ofb},
        {"CFB", CipherMode::Cfb}, {"CTS", CipherMode::CbcCts}, {"CTR", CipherMode::Ctr}};
    ASSERT_EQ(cipher.SetAlgorithmByName(vector.Text("ALGORITHM")), 0);
    // A mode that the map does not know leaves the cipher's mode as it is.
    if (const auto mode = kModes.find(vector.Text("MODE")); mode != kModes.end()) {
        cipher.mode = mode->second;
    }
    if (!vector.Text("FEEDBACK").empty()) {
        cipher.feedbackBits = vector.Number("FEEDBACK");
    }
    if (!vector.Text("BLOCK").empty()) {
        ASSERT_EQ(cipher.SetBlockBits(vector.Number("BLOCK")), 0);
    }
    const std::string additionalData = vector.Bytes("AAD");
    ASSERT_EQ(cipher.additionalData.Assign(additionalData), 0);
    SetKeyAndIv(cipher, vector.Bytes("KEY"), vector.Bytes("IV"));
}

TEST_P(CipherTest, GivesThePublishedResults) {
    int count = 0;
    for (const VectorCase& vector : ReadVectorFile("crypto/ciphers.rsp")) {
        SCOPED_TRACE(vector.place);
        Cipher cipher;
        Prepare(cipher, vector);
        const std::string tag = vector.Bytes("TAG"), encrypted = vector.Bytes("CT");
        if (!tag.empty()) {
            // The setting counts bits: a tag of 16 bytes gives 128.
            ASSERT_EQ(cipher.SetTagBits(8 * static_cast<int>(tag.size())), 0);
        }
        count++;
        if (vector.Has("FAIL")) {
            // The tag of a FAIL case does not belong to its text, so decryption must end with 2010
            // and give out nothing.
            ASSERT_EQ(cipher.tag.Assign(tag), 0);
            EXPECT_EQ(Transformed(cipher, false, encrypted), "error 2010 ");
            continue;
        }
        const auto offset = static_cast<std::size_t>(vector.Number("OFFSET"));
        // A case with an OFFSET describes a place further on in the message. Zeros stand in for
        // what comes before it, and the comparison starts behind them.
        const std::string plain = std::string(offset, '\0') + vector.Bytes("PT");
        // CTR takes whole blocks alone.
        const std::size_t missing = cipher.mode == CipherMode::Ctr ? (0 - plain.size()) % 16 : 0;
        // For 20 bytes of plain text in CTR, (0 - 20) % 16 is 12 in unsigned arithmetic, which
        // makes 32. The substr calls below cut the filling off again.
        const std::string result = Transformed(cipher, true, plain + std::string(missing, '\0'));
        EXPECT_EQ(ToHex(result.substr(offset, encrypted.size())), ToHex(encrypted));
        // A case without a tag expects an empty one here.
        EXPECT_EQ(ToHex(cipher.GetTag()), ToHex(tag));
        EXPECT_EQ(ToHex(Transformed(cipher, false, result).substr(0, plain.size())), ToHex(plain));
    }
    // Without this, a vector file that was cut short or read as empty would let the test pass with
    // nothing checked.
    EXPECT_GT(count, 250);
}

// Lengths are in bytes. For a block cipher ivLength is the block length as well, and Select sets
// the block size from it.
struct Choice {
    CipherId id;
    int keyLength;
    int ivLength;
};
// Xxtea and Rijndael run here with blocks of 20 and 24 bytes, so code that expects 8 or 16 would
// fail. The 56 bytes for Blowfish are its longest key: 448 bits pass the size check and 456 do
// not.
constexpr Choice kBlockCiphers[] = {
    {CipherId::Aes, 16, 16},    {CipherId::Des, 8, 8},       {CipherId::TripleDes, 16, 8},
    {CipherId::Cast128, 11, 8}, {CipherId::Blowfish, 56, 8}, {CipherId::Twofish, 32, 16},
    {CipherId::Idea, 16, 8},    {CipherId::Rc2, 5, 8},       {CipherId::Tea, 16, 8},
    {CipherId::Xtea, 16, 8},    {CipherId::Xxtea, 16, 20},   {CipherId::Rijndael, 24, 24},
};
constexpr Choice kStreamCiphers[] = {
    {CipherId::Rc4, 16, 0},       {CipherId::AesGcm, 24, 12},
    {CipherId::ChaCha20, 32, 8},  {CipherId::ChaCha20Poly1305, 32, 12},
    {CipherId::XSalsa20, 32, 24},
};

std::string Pattern(std::size_t length) {
    std::string text;
    for (std::size_t i = 0; i < length; i++) {
        // The text begins with the bytes 1, 1, 1, 1, 3. Since the lowest bit is set in each, none
        // is zero, and taking off zero padding cannot cut into the message.
        text += static_cast<char>(i * i >> 3 | 1);
    }
    return text;
}

void Select(Cipher& cipher, const Choice& choice) {
    ASSERT_EQ(cipher.SetAlgorithm(choice.id), 0);
    // Stream ciphers skip the block size, which AesGcm would refuse with 2006.
    if (!cipher.IsStream()) {
        ASSERT_EQ(cipher.SetBlockBits(8 * choice.ivLength), 0);
    }
    SetKeyAndIv(cipher, Pattern(static_cast<std::size_t>(choice.keyLength)),
                Pattern(static_cast<std::size_t>(choice.ivLength)));
}

void ExpectPiecesGiveTheWhole(Cipher& cipher, const std::string& message,
                              std::initializer_list<std::size_t> lengths) {
    const std::string whole = Transformed(cipher, true, message);
    // A cipher that changed nothing would pass the round trip below, so the start of the text has
    // to differ.
    EXPECT_NE(whole.substr(0, 16), message.substr(0, 16));
    EXPECT_EQ(Transformed(cipher, false, whole), message);
    for (const std::size_t length : lengths) {
        EXPECT_EQ(ToHex(TransformedInPieces(cipher, true, message, length)), ToHex(whole))
            << length;
        // Decryption gets the whole cipher text cut anew, so the pieces of the two directions need
        // not match.
        EXPECT_EQ(ToHex(TransformedInPieces(cipher, false, whole, length)), ToHex(message))
            << length;
    }
}

TEST_P(CipherTest, PiecesGiveTheWholeInEveryModeAndPadding) {
    for (const Choice& choice : kBlockCiphers) {
        Cipher cipher;
        Select(cipher, choice);
        const auto blockLength = static_cast<std::size_t>(choice.ivLength);
        for (int mode = 1; mode <= 7; mode++) {
            // The condition fails at once for mode 6 and so skips it altogether.
            for (int padding = 1; padding <= 5 && mode != 6; padding++) {
                // For ciphers with blocks of 8 bytes, 128 bits are more than a block and must
                // still be accepted.
                for (const int feedback : {128, 8}) {
                    SCOPED_TRACE(testing::Message()
                                 << static_cast<int>(choice.id) << " mode " << mode << " padding "
                                 << padding << " feedback " << feedback);
                    cipher.mode = static_cast<CipherMode>(mode);
                    cipher.padding = static_cast<CipherPadding>(padding);
                    cipher.feedbackBits = feedback;
                    // Full-block OFB and CFB start a new block with every call.
                    const std::size_t extra = padding == 1 && mode != 5 ? 0 : 3;
                    ExpectPiecesGiveTheWhole(cipher, Pattern(40 * blockLength + extra),
                                             {blockLength, 7 * blockLength});
                    // Pieces of 1 and 13 bytes end within a block, which suits modes that leave
                    // the rest waiting.
                    if (mode != 3 && mode != 4) {
                        ExpectPiecesGiveTheWhole(cipher, Pattern(9 * blockLength + extra), {1, 13});
                    }
                }
            }
        }
    }
}

TEST_P(CipherTest, PiecesGiveTheWholeForStreamCiphers) {
    for (const Choice& choice : kStreamCiphers) {
        SCOPED_TRACE(static_cast<int>(choice.id));
        Cipher cipher;
        Select(cipher, choice);
        ASSERT_EQ(cipher.additionalData.Assign("seventeen letters"), 0);
        // 63, 64 and 257 cut at or beside the edges of the 64-byte blocks in which ChaCha20 and
        // XSalsa20 make their key stream. In the short message, 16 and 17 do the same for AES.
        ExpectPiecesGiveTheWhole(cipher, Pattern(20000), {63, 64, 257, 1031, 9000});
        ExpectPiecesGiveTheWhole(cipher, Pattern(77), {1, 16, 17});
    }
}

TEST_P(CipherTest, TheCounterNeverChangesItsFirstByte) {
    std::string counters;
    for (int i = -20; i < 20; i++) {
        // The blocks run from 05 ff .. ff ec up to 05 ff .. ff ff and go on with 05 00 .. 00 00.
        // The carry out of the lower 15 bytes is dropped, and 05 stays.
        counters += "\x05" + std::string(14, i < 0 ? '\xff' : '\0') + static_cast<char>(i);
    }
    Cipher counter, blocks;
    Select(counter, {CipherId::Aes, 16, 16});
    counter.mode = CipherMode::Ctr;
    ASSERT_EQ(counter.SetIv(counters.data(), 16), 0);
    Select(blocks, {CipherId::Aes, 16, 16});
    blocks.mode = CipherMode::Ecb;
    // Zeros encrypted in CTR give the bare key stream, which is the ECB encryption of the counter
    // blocks. Starting from the first block as IV, all 40 must agree.
    EXPECT_EQ(ToHex(Transformed(counter, true, std::string(counters.size(), '\0'))),
              ToHex(Transformed(blocks, true, counters)));
}

TEST_P(CipherTest, AFlippedBitEmptiesTheOutput) {
    const std::string message = Pattern(300);
    for (const CipherId id : {CipherId::AesGcm, CipherId::ChaCha20Poly1305}) {
        Cipher cipher;
        Select(cipher, {id, 32, 12});
        ASSERT_EQ(cipher.additionalData.Assign("header"), 0);
        const std::string encrypted = Transformed(cipher, true, message);
        EXPECT_EQ(Transformed(cipher, false, encrypted), message);
        // A second call with the same place undoes the first, so each check starts from an intact
        // tag and header.
        const auto flip = [](ByteString& text, int at) { text.Data()[at] ^= 0x10; };
        for (const int at : {0, cipher.tag.Length() - 1}) {
            flip(cipher.tag, at);
            EXPECT_EQ(Transformed(cipher, false, encrypted), "error 2010 ");
            flip(cipher.tag, at);
        }
        flip(cipher.additionalData, 5);
        EXPECT_EQ(Transformed(cipher, false, encrypted), "error 2010 ");
        flip(cipher.additionalData, 5);
        // The first byte, one in the middle and the last of the 300.
        for (const std::size_t at : {0, 130, 299}) {
            std::string changed = encrypted;
            changed[at] ^= 1;
            EXPECT_EQ(Transformed(cipher, false, changed), "error 2010 ");
        }
        // What stood in the output before goes as well, and a cut tag is no tag.
        ASSERT_EQ(cipher.tag.SetLength(11), 0);
        ByteString output("before");
        ASSERT_EQ(cipher.InitDecrypt(), 0);
        EXPECT_EQ(cipher.Transform(encrypted.data(), 300, output), 2010);
        EXPECT_TRUE(output.IsEmpty());
    }
}

TEST(CipherSettingsTest, NamesAndSizesFollowTheTable) {
    Cipher cipher;
    // Upper and lower case are alike, spaces around a name are dropped and some ciphers have a
    // second name. A tab is not dropped, and a name with a mode behind it is unknown.
    for (const char* name : {" AES ", "Cast5", "tripleDES", "blocktea", "AES-GCM", "arcfour"}) {
        EXPECT_EQ(cipher.SetAlgorithmByName(name), 0) << name;
    }
    for (const char* name : {"cast-128", "3DES-CBC", "", "\taes"}) {
        EXPECT_EQ(cipher.SetAlgorithmByName(name), 2001) << name;
    }
    static constexpr struct {
        CipherId id;
        // The same number of bits is tried as key size and as block size. Xxtea with 96 shows that
        // the two are judged apart: too short for its key, but good as a block.
        int bits, keyCode, blockCode;
    } kCases[] = {
        {CipherId::Aes, 192, 0, 2006},      {CipherId::Aes, 160, 2005, 2006},
        {CipherId::Cast128, 40, 0, 2006},   {CipherId::Cast128, 32, 2005, 2006},
        {CipherId::Blowfish, 448, 0, 2006}, {CipherId::Blowfish, 456, 2005, 2006},
        {CipherId::Rijndael, 192, 0, 0},    {CipherId::Rijndael, 160, 2005, 2006},
        {CipherId::Xxtea, 96, 2005, 0},     {CipherId::Xxtea, 72, 2005, 2006},
        {CipherId::Rc4, 64, 0, 0},          {CipherId::XSalsa20, 128, 0, 0},
        {CipherId::AesGcm, 128, 0, 2006},   {static_cast<CipherId>(17), 128, 2005, 2006},
    };
    for (const auto& c : kCases) {
        // An unknown id gives 2001 and does not leave the earlier algorithm in force: 128 bits,
        // which suited AesGcm in the row before, are now refused as a key.
        EXPECT_EQ(cipher.SetAlgorithm(c.id), c.id > CipherId::XSalsa20 ? 2001 : 0);
        EXPECT_EQ(cipher.CheckKeySize(c.bits), c.keyCode) << static_cast<int>(c.id);
        EXPECT_EQ(cipher.SetBlockBits(c.bits), c.blockCode) << static_cast<int>(c.id);
    }
    EXPECT_EQ(cipher.InitEncrypt(), 2001);

    ASSERT_EQ(cipher.SetAlgorithm(CipherId::AesGcm), 0);
    EXPECT_EQ(cipher.SetTagBits(104), 0);
    // 100 bits are not whole bytes, and 136 are more than the 16 bytes of a full tag.
    EXPECT_EQ(cipher.SetTagBits(100), 2009);
    EXPECT_EQ(cipher.SetTagBits(136), 2009);
    ASSERT_EQ(cipher.SetAlgorithm(CipherId::ChaCha20Poly1305), 0);
    EXPECT_EQ(cipher.SetTagBits(32), 0);
}

TEST(CipherSettingsTest, TheAlgorithmDecidesWhateverModeIsLeftOver) {
    const std::string key = Pattern(32), message = Pattern(64);
    std::string expected;
    for (const CipherMode left : {CipherMode::Cbc, CipherMode::Gcm, CipherMode::Ecb}) {
        Cipher cipher;
        ASSERT_EQ(cipher.SetAlgorithm(CipherId::AesGcm), 0);
        SetKeyAndIv(cipher, key, Pattern(12));
        // The start gives the cipher a running GCM engine, which the change of algorithm in the
        // next line has to put out of use.
        ASSERT_EQ(cipher.InitEncrypt(), 0);
        ASSERT_EQ(cipher.SetAlgorithm(CipherId::ChaCha20), 0);
        cipher.mode = left;
        ByteString output;
        // The engine of the old algorithm does not serve the new one.
        EXPECT_EQ(cipher.Transform("x", 1, output), 2001);
        SetKeyAndIv(cipher, key, Pattern(8));
        const std::string encrypted = Transformed(cipher, true, message);
        // The first round has nothing to compare with. The later ones must give the same text,
        // whatever mode was set.
        EXPECT_TRUE(expected.empty() || encrypted == expected);
        expected = encrypted;
    }
    Cipher gcm;
    ASSERT_EQ(gcm.SetAlgorithm(CipherId::AesGcm), 0);
    SetKeyAndIv(gcm, key, Pattern(12));
    gcm.mode = CipherMode::Cbc;
    // AesGcm, unlike ChaCha20, does depend on the mode. Starting still succeeds, and the wrong
    // mode comes out as 2001 when data is transformed.
    EXPECT_EQ(Transformed(gcm, true, message), "error 2001 ");
}

TEST(CipherSettingsTest, KeysAndNoncesOfStreamCiphersAreCheckedAtTheStart) {
    static constexpr struct {
        CipherId id;
        int keyLength, ivLength, code;
    } kCases[] = {
        {CipherId::XSalsa20, 16, 24, 3001},
        {CipherId::XSalsa20, 32, 8, 3000},
        {CipherId::ChaCha20, 32, 16, 3000},
        {CipherId::ChaCha20, 0, 12, 3001},
        {CipherId::ChaCha20Poly1305, 32, 7, 3000},
        {CipherId::AesGcm, 0, 12, 2005},
        {CipherId::Rc4, 0, 0, 2005},
        {CipherId::Des, 0, 8, 2005},
    };
    for (const auto& c : kCases) {
        Cipher cipher;
        ASSERT_EQ(cipher.SetAlgorithm(c.id), 0);
        const std::string bytes = Pattern(32);
        // Length 0 means that no key is set at all.
        if (c.keyLength > 0) {
            ASSERT_EQ(cipher.SetKey(bytes.data(), c.keyLength), 0);
        }
        // SetIv takes a nonce of the wrong length without complaint; InitEncrypt is where it is
        // refused. ChaCha20 fails here with 16 bytes, while 8 are accepted in other tests.
        ASSERT_EQ(cipher.SetIv(bytes.data(), c.ivLength), 0);
        EXPECT_EQ(cipher.InitEncrypt(), c.code) << static_cast<int>(c.id);
    }
    Cipher cipher;
    Select(cipher, {CipherId::ChaCha20Poly1305, 32, 12});
    ASSERT_EQ(cipher.InitDecrypt(), 0);
    ByteString output;
    // No tag was assigned. The start does not mind, but the end of the message cannot be checked
    // and gives 2008.
    EXPECT_EQ(cipher.Transform("abc", 3, output), 2008);
    EXPECT_TRUE(output.IsEmpty());
}

TEST(CipherModesTest, UpdateTakesWholeBlocksAndKeepsTheRegister) {
    Cipher cipher;
    Select(cipher, {CipherId::Aes, 16, 16});
    const std::string message = Pattern(32);
    const std::string whole = Transformed(cipher, true, message);
    ByteString output;
    ASSERT_EQ(cipher.InitEncrypt(), 0);
    // Each call gets the start of the message again. Of 20 bytes 16 are taken, of 9 and 0 none,
    // and those two calls must leave the chaining register alone, or the second block would come
    // out wrong.
    for (const int given : {20, 9, 0}) {
        int length = given;
        ASSERT_EQ(cipher.Update(message.data(), length, output), 0);
        EXPECT_EQ(length, given / 16 * 16);
    }
    ASSERT_EQ(cipher.Transform(message.data() + 16, 16, output), 0);
    EXPECT_EQ(output.View(), whole);
    // The mode is changed without a new start, and the next Update already follows it: CFB needs
    // no whole blocks and takes all 20 bytes.
    cipher.mode = CipherMode::Cfb;
    int length = 20;
    ASSERT_EQ(cipher.Update(message.data(), length, output), 0);
    EXPECT_EQ(length, 20);
}

TEST(CipherModesTest, CfbPiecesWithinABlockMustBeCutAlike) {
    Cipher cipher;
    Select(cipher, {CipherId::Aes, 16, 16});
    cipher.mode = CipherMode::Cfb;
    const std::string message = Pattern(20);
    const std::string whole = Transformed(cipher, true, message);
    const std::string pieces = TransformedInPieces(cipher, true, message, 10);
    // The first ten bytes come from the same key stream either way. The second piece then starts a
    // new block where the whole message would use the remaining six bytes of the old one.
    EXPECT_EQ(pieces.substr(0, 10), whole.substr(0, 10));
    EXPECT_NE(pieces, whole);
    // The same cuts on the way back give the text again.
    EXPECT_EQ(TransformedInPieces(cipher, false, pieces, 10), message);
}

// What the padding looks like shows when it is not taken off again.
TEST(CipherModesTest, PaddingsFillTheLastBlock) {
    SeedRand(0);
    // Transformed seeds with 0 too, so these are the numbers that the ISO 10126 padding will draw.
    // Each gives its low byte, and the count of 3 comes last.
    const std::uint32_t first = Rand(), second = Rand();
    const std::string random = {static_cast<char>(first), static_cast<char>(second), 3};
    const struct {
        CipherPadding padding;
        std::string expected;
    } kCases[] = {
        {CipherPadding::Pkcs5, "\3\3\3"},
        {CipherPadding::Zeros, std::string(3, '\0')},
        {CipherPadding::AnsiX923, {0, 0, 3}},
        {CipherPadding::Iso10126, random},
    };
    for (const auto& c : kCases) {
        Cipher cipher;
        Select(cipher, {CipherId::Des, 8, 8});
        cipher.padding = c.padding;
        const std::string encrypted = Transformed(cipher, true, "hello");
        // "hello" lacks three bytes of a DES block. Without padding set, the decryption returns
        // them along with the text.
        cipher.padding = CipherPadding::None;
        EXPECT_EQ(Transformed(cipher, false, encrypted), "hello" + c.expected);
    }
}

TEST(CipherModesTest, OnlyTheLastByteOfThePaddingCounts) {
    // Pkcs5 accepts counts from 1 to the block length of 16. AnsiX923 is bounded by the output
    // instead: 0x14 takes off 20 of 32 bytes, 0x20 takes all, and 0x21 is one too many.
    static constexpr struct {
        CipherPadding padding;
        char last;
        int kept;  // of 32 bytes; -1: error 2004
    } kCases[] = {
        {CipherPadding::Pkcs5, 1, 31},      {CipherPadding::Pkcs5, 16, 16},
        {CipherPadding::Pkcs5, 0, -1},  // these two let every wrong key pass
        {CipherPadding::Pkcs5, 17, -1},     {CipherPadding::Pkcs5, '\xff', -1},
        {CipherPadding::AnsiX923, 0, 32},   {CipherPadding::AnsiX923, 0x14, 12},
        {CipherPadding::AnsiX923, 0x20, 0}, {CipherPadding::AnsiX923, 0x21, -1},
    };
    for (const auto& c : kCases) {
        Cipher cipher;
        Select(cipher, {CipherId::Aes, 16, 16});
        std::string message = Pattern(32);
        message.back() = c.last;
        // The message is encrypted without padding, so its own last byte is what the decryption
        // reads as the count.
        const std::string encrypted = Transformed(cipher, true, message);
        cipher.padding = c.padding;
        // After 2004 the decrypted text is still in the output, uncut.
        const std::string expected = c.kept < 0
                                         ? "error 2004 " + message
                                         : message.substr(0, static_cast<std::size_t>(c.kept));
        EXPECT_EQ(Transformed(cipher, false, encrypted), expected);
    }
}

TEST(CipherModesTest, PaddingComesOffTheOutputOfThisMessageAlone) {
    Cipher cipher;
    Select(cipher, {CipherId::Aes, 16, 16});
    cipher.padding = CipherPadding::Pkcs5;
    // The 18 bytes are filled up to 32. Their last byte is 1, so they would pass for padded text
    // if the end were taken off twice.
    const std::string encrypted = Transformed(cipher, true, "ends like padding\1");
    ByteString output;
    int length = static_cast<int>(encrypted.size());
    ASSERT_EQ(cipher.InitDecrypt(), 0);
    ASSERT_EQ(cipher.Update(encrypted.data(), length, output), 0);
    EXPECT_EQ(cipher.Transform("", 0, output), 0);
    EXPECT_EQ(cipher.Transform("", 0, output), 2004);  // a second end once cut the text
    EXPECT_EQ(output.View(), "ends like padding\1");

    ASSERT_EQ(cipher.InitDecrypt(), 0);
    // The output still holds the earlier text, but this message has added nothing to it, so there
    // is no padding to take off.
    EXPECT_EQ(cipher.Transform("", 0, output), 2004);
    EXPECT_EQ(Transformed(cipher, false, ""), "error 2004 ");

    for (const CipherId id : {CipherId::ChaCha20Poly1305, CipherId::XSalsa20}) {
        // Set anew in each round, because changing to a stream cipher puts it back to None.
        cipher.padding = CipherPadding::Pkcs5;
        ASSERT_EQ(cipher.SetAlgorithm(id), 0);
        EXPECT_EQ(cipher.padding, CipherPadding::None);
    }
}

// Its tag would give away the hash key.
TEST(CipherModesTest, GcmWithoutIvIsRefused) {
    Cipher cipher;
    ASSERT_EQ(cipher.SetAlgorithm(CipherId::AesGcm), 0);
    ASSERT_EQ(cipher.SetKey("0123456789abcdef", 16), 0);
    EXPECT_EQ(cipher.InitEncrypt(), 2006);
    // StartDecrypt brings key and IV in one call and must refuse the empty IV as well.
    EXPECT_EQ(cipher.StartDecrypt("0123456789abcdef", 16, "", 0), 2006);
    ByteString output;
    // After a refused start there must be no engine left to work with.
    EXPECT_NE(cipher.Transform("", 0, output), 0);
}

TEST(CipherModesTest, LengthsThatDoNotFitAreRefused) {
    static constexpr struct {
        CipherMode mode;
        // Ciphertext stealing needs more than one block, so 16 bytes are too few. Gcm is a mode of
        // AesGcm alone, and for plain Aes it counts as unknown, like the value 8.
        int length, code;
    } kCases[] = {
        {CipherMode::Cbc, 5, 2003},
        {CipherMode::Ecb, 5, 2003},
        {CipherMode::Ctr, 5, 2003},
        {CipherMode::Cfb, 5, 0},
        {CipherMode::Ofb, 5, 0},
        {CipherMode::CbcCts, 16, 2007},
        {CipherMode::CbcCts, 0, 2007},
        {CipherMode::Gcm, 16, 2002},
        {static_cast<CipherMode>(8), 16, 2002},
    };
    for (const auto& c : kCases) {
        for (const bool encrypting : {true, false}) {
            Cipher cipher;
            Select(cipher, {CipherId::Aes, 16, 16});
            cipher.mode = c.mode;
            // The start succeeds in each row; mode and length are judged when the data comes.
            ASSERT_EQ(encrypting ? cipher.InitEncrypt() : cipher.InitDecrypt(), 0);
            ByteString output;
            EXPECT_EQ(cipher.Transform(Pattern(16).data(), c.length, output), c.code);
            EXPECT_EQ(output.Length(), c.code == 0 ? c.length : 0);
        }
    }
}

TEST(CipherStateTest, DataMayLieInTheOutput) {
    Cipher cipher;
    Select(cipher, {CipherId::Aes, 16, 16});
    cipher.padding = CipherPadding::Pkcs5;
    const std::string message = Pattern(500);
    // Transform appends, so the plain text stays in front of the encrypted one.
    const std::string expected = message + Transformed(cipher, true, message);
    ByteString output(message);
    ASSERT_EQ(cipher.InitEncrypt(), 0);
    // The input points into the string that receives the output. It has to grow by 512 bytes, and
    // the input must be read correctly even if its memory moves.
    ASSERT_EQ(cipher.Transform(output.Data(), 500, output), 0);
    EXPECT_EQ(output.View(), expected);
}

TEST(CipherStateTest, ACopyGoesOnWithTheMessage) {
    for (const Choice& choice :
         {Choice{CipherId::Rc2, 16, 8}, Choice{CipherId::XSalsa20, 32, 24}}) {
        Cipher source, copy;
        Select(source, choice);
        ASSERT_EQ(copy.tag.Assign("kept"), 0);
        ASSERT_EQ(source.InitEncrypt(), 0);
        ByteString fromSource, fromCopy;
        // 24 bytes are three blocks for Rc2, so the copy needs the chaining register. For XSalsa20
        // they end within a block of key stream, so it needs the position too.
        int length = 24;
        ASSERT_EQ(source.Update(Pattern(24).data(), length, fromSource), 0);
        ASSERT_EQ(copy.CopyFrom(source), 0);
        // Drops the first part, which the copy did not write, so that both strings hold the second
        // part alone.
        fromSource.Clear();
        ASSERT_EQ(source.Transform(Pattern(48).data(), 48, fromSource), 0);
        ASSERT_EQ(copy.Transform(Pattern(48).data(), 48, fromCopy), 0);
        EXPECT_TRUE(fromCopy.Equals(fromSource));
        // CopyFrom takes over algorithm, key and running state, but the copy's own tag stays.
        EXPECT_EQ(copy.tag.View(), "kept");
    }
}

TEST(CipherStateTest, SingleBlocksPassOutsideTheModes) {
    Cipher cipher;
    ASSERT_EQ(cipher.SetAlgorithm(CipherId::AesGcm), 0);
    std::uint8_t block[16] = {};
    EXPECT_EQ(cipher.EncryptBlock(block, block, 16), 2001);
    Select(cipher, {CipherId::Aes, 16, 16});
    ASSERT_EQ(cipher.InitEncrypt(), 0);
    // The length must be exactly one block; 15 bytes give 2006.
    EXPECT_EQ(cipher.EncryptBlock(block, block, 15), 2006);
    ASSERT_EQ(cipher.EncryptBlock(block, block, 16), 0);
    // Each direction needs its own start before single blocks can pass.
    ASSERT_EQ(cipher.InitDecrypt(), 0);
    ASSERT_EQ(cipher.DecryptBlock(block, block, 16), 0);
    EXPECT_TRUE(std::all_of(block, block + 16, [](int byte) { return byte == 0; }));
}

}  // namespace
