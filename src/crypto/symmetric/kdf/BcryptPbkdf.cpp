/*
 * Derives a key and an IV by running a bcrypt-based hash over SHA-512 digests of passphrase and
 * salt. BcryptPbkdf hashes the passphrase once, then has DeriveBlock make two blocks that differ
 * only in a counter, and interleaves their bytes over key and IV. DeriveBlock alternates HashSalt
 * and BcryptHash, which hand their results on through the fields of one Workspace, so their order
 * is fixed.
 */
#include "crypto/symmetric/kdf/BcryptPbkdf.h"

#include <cstring>

#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/block/Blowfish.h"
#include "crypto/symmetric/hash/BlockHash.h"
#include "runtime/ByteOrder.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint32_t kMaxRounds = 65536;
constexpr int kBadRounds = 2001;
constexpr int kKeyLength = 32;
constexpr int kIvLength = 16;
constexpr int kHashLength = 32;  // of bcrypt
constexpr int kWords = kHashLength / 4;
// Its 32 characters are the eight words that get encrypted; the terminator is not read.
constexpr std::uint8_t kPlainText[] = "OxychromaticBlowfishSwatDynamite";

// What a derivation works with; all of it is secret.
struct Workspace {
    // Runs on every way out of BcryptPbkdf once the workspace exists; explicit_bzero is not
    // optimized away as a plain memset could be.
    ~Workspace() { explicit_bzero(this, sizeof *this); }

    Blowfish cipher;
    Sha512 hash;
    std::uint8_t passphrase[Sha512::kDigestLength];
    std::uint8_t salt[Sha512::kDigestLength];
    std::uint8_t block[kHashLength];
    std::uint8_t sum[kHashLength];
};

// Encrypts the text with a cipher whose schedule takes in passphrase and salt 64 times.
void BcryptHash(Workspace& work) {
    constexpr int kLength = Sha512::kDigestLength;
    work.cipher.InitState();
    // The salted expansion runs once, the two plain ones 64 times each, which makes 129 expansions
    // for every hash. This is where the time goes.
    work.cipher.ExpandKey(work.passphrase, kLength, work.salt, kLength);
    for (int i = 0; i < 64; i++) {
        work.cipher.ExpandKey(work.salt, kLength);
        work.cipher.ExpandKey(work.passphrase, kLength);
    }
    for (int i = 0; i < kWords; i += 2) {
        auto left = LoadBig<std::uint32_t>(kPlainText + 4 * i);
        auto right = LoadBig<std::uint32_t>(kPlainText + 4 * i + 4);
        for (int round = 0; round < 64; round++) {
            work.cipher.EncipherWords(left, right);
        }
        // Words are read as big-endian but stored as little-endian: 0x01020304 becomes 04 03 02
        // 01. The derived key depends on this swap.
        StoreLittle(work.block + 4 * i, left);
        StoreLittle(work.block + 4 * i + 4, right);
    }
}

void HashSalt(Workspace& work, std::string_view salt, std::string_view counter) {
    work.hash.Init();
    work.hash.Update(salt.data(), static_cast<std::int64_t>(salt.size()));
    work.hash.Update(counter.data(), static_cast<std::int64_t>(counter.size()));
    std::memcpy(work.salt, work.hash.Final(), sizeof work.salt);
}

// Leaves the result in `sum`.
void DeriveBlock(Workspace& work, std::string_view salt, std::string_view counter,
                 std::uint32_t rounds) {
    HashSalt(work, salt, counter);
    BcryptHash(work);
    std::memcpy(work.sum, work.block, kHashLength);
    // The first round is done above, so `rounds` = 1 skips the loop. Later rounds hash the
    // previous block in place of the salt, without a counter, and XOR every result into `sum`.
    for (std::uint32_t round = 1; round < rounds; round++) {
        HashSalt(work, {reinterpret_cast<const char*>(work.block), kHashLength}, {});
        BcryptHash(work);
        XorBytes(work.sum, work.block, kHashLength);
    }
}

}  // namespace

int BcryptPbkdf(std::string_view passphrase, std::string_view kdfName, std::string_view salt,
                std::uint32_t rounds, ByteString& key, ByteString& iv) {
    using namespace std::string_view_literals;
    if (!EqualsNoCase(kdfName, "bcrypt")) {
        return 0;
    }
    if (rounds < 1 || rounds > kMaxRounds) {
        return kBadRounds;
    }
    RETURN_IF_ERROR(key.SetLength(kKeyLength));
    RETURN_IF_ERROR(iv.SetLength(kIvLength));
    Workspace work;
    work.hash.Update(passphrase.data(), static_cast<std::int64_t>(passphrase.size()));
    std::memcpy(work.passphrase, work.hash.Final(), sizeof work.passphrase);
    // Two blocks share the 48 bytes, taking every second one.
    int first = 0;
    // The counter is 1 or 2 as four big-endian bytes. The sv suffix keeps the leading zeros, which
    // would end an ordinary C string at once.
    for (const std::string_view counter : {"\0\0\0\1"sv, "\0\0\0\2"sv}) {
        DeriveBlock(work, salt, counter, rounds);
        // Uses 24 of the 32 bytes of each sum.
        for (int i = 0; i < (kKeyLength + kIvLength) / 2; i++) {
            // The first block fills the even places and the second the odd ones. In the second, i
            // = 3 gives key byte 7 and i = 16 gives place 33, which is byte 1 of the IV.
            const int place = 2 * i + first;
            (place < kKeyLength ? key.Bytes()[place] : iv.Bytes()[place - kKeyLength]) =
                work.sum[i];
        }
        first++;
    }
    return 0;
}
