/*
 * Encrypts or decrypts a message in pieces with AES in counter mode and computes a tag over its
 * additional data, ciphertext and lengths. After SetKey, `stage_` leads each message from IV to
 * additional data, text and end: the first AddData closes the IV, the first Encrypt or Decrypt
 * closes the additional data, and Finish needs the text stage, so even a message without text
 * needs one such call. Bytes that fill no block wait in `unhashed_`, with `filled_` as their
 * count, for IV, data and text alike. Whole blocks go to the kernels that Kernels() supplies; the
 * free functions here are one set of them.
 */
#include "crypto/symmetric/aes/Gcm.h"

#include <strings.h>

#include <algorithm>

#include "crypto/symmetric/cipher/CipherErrors.h"
#include "crypto/symmetric/cpu.h"
#include "runtime/ByteOrder.h"
#include "runtime/Errors.h"

namespace {

// As many blocks as the counter has values besides the one that masks the tag.
constexpr std::uint64_t kMaxMessage = 0xffffffffull * 16;

// The first eight bytes become `high`, so the last bit of the block is the lowest bit of `low`.
GcmElement LoadElement(const std::uint8_t* bytes) {
    return {LoadBig<std::uint64_t>(bytes + 8), LoadBig<std::uint64_t>(bytes)};
}

// Makes up for the one-bit shift that products of bit-reversed elements need. `passed` is all ones
// when the top bit falls out and zero otherwise, so no branch depends on the secret. With high =
// 0x8000000000000000 and low = 0, the result is high = 0xc200000000000000 and low = 1.
GcmElement Double(GcmElement x) {
    const std::uint64_t passed = 0 - (x.high >> 63);
    return {(x.low << 1) ^ (passed & 1),
            (x.high << 1 | x.low >> 63) ^ (passed & 0xc200000000000000)};
}

// Swaps neighbouring bits, then pairs, then halves of bytes, then the bytes: 1 becomes 2, 8, 0x80
// and finally 0x8000000000000000.
std::uint64_t ReverseBits(std::uint64_t x) {
    x = (x & 0x5555555555555555) << 1 | (x >> 1 & 0x5555555555555555);
    x = (x & 0x3333333333333333) << 2 | (x >> 2 & 0x3333333333333333);
    x = (x & 0x0f0f0f0f0f0f0f0f) << 4 | (x >> 4 & 0x0f0f0f0f0f0f0f0f);
    return SwapBytes(x);
}

// The lower half of a product without carries, from ordinary products whose factors have only every
// fourth bit set: the carries fall into the gaps. Tables would tell the secret through the cache.
std::uint64_t LowProduct(std::uint64_t a, std::uint64_t b) {
    constexpr std::uint64_t kEveryFourth = 0x1111111111111111;
    std::uint64_t product = 0;
    for (int bit = 0; bit < 4; bit++) {
        std::uint64_t sum = 0;
        for (int i = 0; i < 4; i++) {
            // Bits at positions i and bit - i modulo 4 multiply into positions that are `bit`
            // modulo 4; for bit 0, i = 1 pairs with 3. Below the top four bits, at most fifteen
            // ones meet in one position, which fits before the next wanted bit. The mask then
            // keeps their parity, which is the carryless sum.
            sum ^= (a & kEveryFourth << i) * (b & kEveryFourth << ((bit - i) & 3));
        }
        product |= sum & kEveryFourth << bit;
    }
    return product;
}

// Reversing both factors reverses the 127-bit product, so its lower half holds bits 126 down to
// 63. Reversed again, it starts at bit 63, which `low` already has; the shift drops that bit.
GcmElement Product(std::uint64_t a, std::uint64_t b) {
    return {LowProduct(a, b), ReverseBits(LowProduct(ReverseBits(a), ReverseBits(b))) >> 1};
}

// Takes the lowest word of a double-length product away, by adding a multiple of the polynomial.
void FoldLowest(std::uint64_t lowest, std::uint64_t& next, std::uint64_t& afterNext) {
    // 63, 62 and 57 are the bits set in 0xc200000000000000. The left shifts give the lower half of
    // `lowest` times that constant, the right shifts the upper half.
    next ^= lowest << 63 ^ lowest << 62 ^ lowest << 57;
    afterNext ^= lowest ^ lowest >> 1 ^ lowest >> 2 ^ lowest >> 7;
}

// `factor` is doubled beforehand.
GcmElement Multiply(GcmElement x, GcmElement factor) {
    // Three products instead of four: `both`, with `low` and `high` XORed out, equals the two
    // cross products together.
    const GcmElement low = Product(x.low, factor.low);
    const GcmElement high = Product(x.high, factor.high);
    const GcmElement both = Product(x.low ^ x.high, factor.low ^ factor.high);
    std::uint64_t words[4] = {low.low, low.high ^ both.low ^ low.low ^ high.low,
                              high.low ^ both.high ^ low.high ^ high.high, high.high};
    // The order matters: the first fold changes words[1], which the second then removes. What
    // remains is the upper two words.
    FoldLowest(words[0], words[1], words[2]);
    FoldLowest(words[1], words[2], words[3]);
    return {words[2], words[3]};
}

// Wraps within the last four bytes; the first twelve never change.
void AdvanceCounter(std::uint8_t* counter) {
    StoreBig(counter + 12, LoadBig<std::uint32_t>(counter + 12) + 1);
}

}  // namespace

// Adds a block, then multiplies by the hash key, which is the last entry of `powers`. The other
// powers are not needed for one block at a time.
void GcmHash(const GcmKey& key, std::uint8_t* hash, const std::uint8_t* data, std::size_t count) {
    GcmElement sum = LoadElement(hash);
    for (; count > 0; count--, data += 16) {
        const GcmElement block = LoadElement(data);
        sum = Multiply({sum.low ^ block.low, sum.high ^ block.high}, key.powers[kGcmPowers - 1]);
    }
    StoreBig(hash, sum.high);
    StoreBig(hash + 8, sum.low);
}

// The hash covers ciphertext, so here it follows the encryption and reads `out`.
void GcmEncrypt(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                std::size_t count) {
    AesCryptCounters(key.aes.Schedule(), state.counter, in, out, count);
    GcmHash(key, state.hash, out, count);
}

// Hashes first, because decrypting in place overwrites the ciphertext.
void GcmDecrypt(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                std::size_t count) {
    GcmHash(key, state.hash, in, count);
    AesCryptCounters(key.aes.Schedule(), state.counter, in, out, count);
}

void Gcm::SetKey(const std::uint8_t* key, int length) {
    key_.aes.SetKey(key, length);
    std::uint8_t power[16] = {};
    // The hash key is the encryption of a zero block.
    key_.aes.EncryptBlocks(power, power, 1);
    for (int i = kGcmPowers - 1; i >= 0; i--) {
        // Fills from the end: powers[15] is the hash key, powers[14] its square, powers[0] its
        // sixteenth power. `power` itself stays undoubled, as it is the next block to be hashed.
        key_.powers[i] = Double(LoadElement(power));
        // Hashing one block multiplies it by the hash key, which is in place since the first round.
        std::uint8_t next[16] = {};
        Kernels().gcmHash(key_, next, power, 1);
        std::copy_n(next, 16, power);
    }
    explicit_bzero(power, sizeof power);
    Restart();
}

// Allowed at any stage, which abandons the current message. `tagMask_` and `keystream_` may keep
// old bytes, since both are written again before they are read.
void Gcm::Restart() {
    state_ = {};
    stage_ = Stage::Iv;
    filled_ = 0;
    ivLength_ = additionalLength_ = messageLength_ = 0;
}

// Even empty additional data goes to AddData, since that call closes the IV.
int Gcm::Start(std::string_view iv, std::string_view additionalData) {
    Restart();
    RETURN_IF_ERROR(SetIv(reinterpret_cast<const std::uint8_t*>(iv.data()), iv.size()));
    return AddData(reinterpret_cast<const std::uint8_t*>(additionalData.data()),
                   additionalData.size());
}

int Gcm::SetIv(const std::uint8_t* iv, std::size_t length) {
    if (stage_ != Stage::Iv) {
        return kOutOfOrder;
    }
    // Only the total length decides how the IV is used, and it is not known yet. Hashing as pieces
    // arrive is harmless for twelve bytes: they fill no block and stay in `unhashed_`.
    ivLength_ += length;
    Hash(iv, length);
    return 0;
}

int Gcm::FinishIv() {
    if (ivLength_ == 0) {
        return kCipherBlockSize;
    }
    // Twelve bytes are used directly, followed by 0, 0, 0, 1; the zeros come from Restart.
    if (ivLength_ == 12) {
        std::copy_n(unhashed_, 12, state_.counter);
        state_.counter[15] = 1;
        filled_ = 0;
    } else {
        // Any other length is hashed, padded and with its length in bits. The hash must then
        // return to zero, since the additional data starts a new one.
        HashRest();
        HashLengths(0, ivLength_);
        std::copy_n(state_.hash, 16, state_.counter);
        std::fill_n(state_.hash, 16, std::uint8_t{0});
    }
    // The first counter value masks the tag and must not encrypt text, which starts with the next
    // value: 2 after a twelve-byte IV.
    key_.aes.EncryptBlocks(state_.counter, tagMask_, 1);
    AdvanceCounter(state_.counter);
    stage_ = Stage::AdditionalData;
    return 0;
}

// Keeps what fills no block.
void Gcm::Hash(const std::uint8_t* data, std::size_t length) {
    // With 10 bytes waiting and 30 new ones, 6 complete the block, 16 are hashed straight from
    // `data`, and 8 wait.
    if (filled_ > 0) {
        const std::size_t count = std::min(length, 16 - filled_);
        std::copy_n(data, count, unhashed_ + filled_);
        filled_ += count;
        if (filled_ < 16) {
            return;
        }
        HashRest();
        data += count;
        length -= count;
    }
    if (length >= 16) {
        Kernels().gcmHash(key_, state_.hash, data, length / 16);
    }
    filled_ = length % 16;
    std::copy_n(data + (length - filled_), filled_, unhashed_);
}

// Pads with zeros, so it may only be called on a full block or at the end of a section; in
// mid-section it would change the hash.
void Gcm::HashRest() {
    if (filled_ > 0) {
        std::fill(unhashed_ + filled_, unhashed_ + 16, std::uint8_t{0});
        Kernels().gcmHash(key_, state_.hash, unhashed_, 1);
        filled_ = 0;
    }
}

// Takes bytes and hashes bits, both as big-endian 64-bit numbers: 20 bytes become 160.
void Gcm::HashLengths(std::uint64_t first, std::uint64_t second) {
    std::uint8_t block[16];
    StoreBig(block, 8 * first);
    StoreBig(block + 8, 8 * second);
    Kernels().gcmHash(key_, state_.hash, block, 1);
}

int Gcm::AddData(const std::uint8_t* data, std::size_t length) {
    if (stage_ == Stage::Iv) {
        RETURN_IF_ERROR(FinishIv());
    }
    if (stage_ != Stage::AdditionalData) {
        return kOutOfOrder;
    }
    additionalLength_ += length;
    Hash(data, length);
    return 0;
}

// `filled_` is the position in both the keystream and the block to hash. The ciphertext is hashed
// either way: the output when encrypting, the input when decrypting. Each input byte is read
// before its output is written, so both may share a buffer.
template <bool kEncrypting>
std::size_t Gcm::UseRest(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    const std::size_t count = std::min(length, 16 - filled_);
    for (std::size_t i = 0; i < count; i++) {
        const std::uint8_t before = in[i];
        const std::uint8_t after = before ^ keystream_[filled_];
        unhashed_[filled_++] = kEncrypting ? after : before;
        out[i] = after;
    }
    if (filled_ == 16) {
        HashRest();
    }
    return count;
}

template <bool kEncrypting>
int Gcm::Process(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    // Text begins on a fresh block of the hash, so leftover additional data is padded first.
    if (stage_ == Stage::AdditionalData) {
        HashRest();
        stage_ = Stage::Text;
    }
    if (stage_ != Stage::Text) {
        return kOutOfOrder;
    }
    // `messageLength_` never exceeds the limit, so the subtraction cannot wrap, whereas adding
    // `length` could.
    if (length > kMaxMessage - messageLength_) {
        return kGcmDecryptedTooMuch;
    }
    messageLength_ += length;
    // After a piece of 20 bytes, 4 are waiting. A piece of 30 then uses 12 bytes of the old
    // keystream, one whole block, and 2 bytes of a new keystream.
    std::size_t done = filled_ > 0 ? UseRest<kEncrypting>(in, out, length) : 0;
    const std::size_t count = (length - done) / 16;
    const auto crypt = kEncrypting ? Kernels().gcmEncrypt : Kernels().gcmDecrypt;
    crypt(key_, state_, in + done, out + done, count);
    done += 16 * count;
    // Bytes are left only when no block is waiting, so the old keystream is used up and may be
    // replaced.
    if (done < length) {
        key_.aes.EncryptBlocks(state_.counter, keystream_, 1);
        AdvanceCounter(state_.counter);
        UseRest<kEncrypting>(in + done, out + done, length - done);
    }
    return 0;
}

int Gcm::Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    return Process<true>(in, out, length);
}

int Gcm::Decrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    return Process<false>(in, out, length);
}

int Gcm::Finish(std::uint8_t* tag) {
    if (stage_ != Stage::Text) {
        return kOutOfOrder;
    }
    stage_ = Stage::Done;
    // The text is padded before the lengths are hashed as the last block.
    HashRest();
    HashLengths(additionalLength_, messageLength_);
    for (int i = 0; i < 16; i++) {
        tag[i] = state_.hash[i] ^ tagMask_[i];
    }
    return 0;
}
