/*
 * Offers DES on raw buffers in ECB and CBC mode, and the salted, iterated form behind the
 * traditional crypt password hash. The buffer functions build a chain of one or three schedules,
 * work in place and wipe the schedules when the chain is destroyed. The salted calls share one
 * routine; DesCipher takes its key from a per-thread copy, so DesSetKey must come first on the
 * same thread.
 */
#include "crypto/symmetric/block/DesCrypt.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "crypto/symmetric/block/DesRounds.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr int kBlockLength = 8;

constexpr std::string_view kAlphabet =
    "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

// Characters outside the alphabet count as the first one.
std::uint32_t SaltValue(char character) {
    // A place is a six-bit value: '.' is 0, 'a' is 38 and 'z' is 63.
    const std::size_t place = kAlphabet.find(character);
    return place == std::string_view::npos ? 0 : static_cast<std::uint32_t>(place);
}

// One DES or three in a row, wiped when done with.
class DesChain {
public:
    // A 16-byte key uses its first half for both outer steps. Decryption swaps the outer keys and
    // flips each direction, which undoes the steps last first.
    DesChain(const std::uint8_t* key, int keyLength, DesDirection direction) {
        const DesDirection other =
            direction == DesDirection::Encrypt ? DesDirection::Decrypt : DesDirection::Encrypt;
        const bool forward = direction == DesDirection::Encrypt;
        const std::uint8_t* middle = keyLength > 8 ? key + 8 : key;
        const std::uint8_t* last = keyLength > 16 ? key + 16 : key;
        // With one key only, the second step would undo the first.
        count_ = keyLength > 8 ? 3 : 1;
        MakeDesSchedule(forward ? key : last, direction, schedules_[0]);
        MakeDesSchedule(middle, other, schedules_[1]);
        MakeDesSchedule(forward ? last : key, direction, schedules_[2]);
    }
    // explicit_bzero is used because a plain memset of dying memory may be optimized away.
    ~DesChain() { explicit_bzero(schedules_, sizeof schedules_); }

    // The first byte of a block is the top byte of the value, so the modes can xor whole blocks as
    // integers.
    std::uint64_t Process(std::uint64_t value) const {
        std::uint8_t bytes[kBlockLength];
        StoreBig(bytes, value);
        DesBlock block = LoadDesBlock(bytes);
        for (int i = 0; i < count_; i++) {
            RunDesRounds(schedules_[i], block);
        }
        StoreDesBlock(block, bytes);
        return LoadBig<std::uint64_t>(bytes);
    }

private:
    int count_;
    DesSchedule schedules_[3];
};

void ProcessEcb(const DesChain& cipher, std::uint8_t* buffer, int blockCount) {
    for (; blockCount > 0; blockCount--, buffer += kBlockLength) {
        StoreBig(buffer, cipher.Process(LoadBig<std::uint64_t>(buffer)));
    }
}

// The sign of count picks the direction and its size the number of runs, each fed by the one
// before. in and out may be the same, as DesCrypt relies on.
void RunSalted(const std::uint8_t* key, const std::uint8_t* in, std::uint8_t* out,
               std::uint32_t saltBits, int count) {
    DesSchedule schedule;
    MakeDesSchedule(key, count < 0 ? DesDirection::Decrypt : DesDirection::Encrypt, schedule);
    const DesSalt salt = MakeDesSalt(saltBits);
    DesBlock block = LoadDesBlock(in);
    // Widened before abs, since the smallest int has no positive counterpart in an int.
    for (std::int64_t left = std::abs(std::int64_t{count}); left > 0; left--) {
        RunSaltedDesRounds(schedule, salt, block);
    }
    StoreDesBlock(block, out);
    explicit_bzero(&schedule, sizeof schedule);
}

thread_local std::uint8_t currentKey[kBlockLength];

}  // namespace

int DesSetKey(const std::uint8_t* key8) {
    std::memcpy(currentKey, key8, kBlockLength);
    return 0;
}

int DesCipher(const std::uint8_t* in8, std::uint8_t* out8, std::uint32_t salt, int count) {
    RunSalted(currentKey, in8, out8, salt, count);
    return 0;
}

// Returns a per-thread buffer that the next call on the same thread overwrites. Only the first
// eight characters of the password count.
const char* DesCrypt(const char* password, const char* setting) {
    static thread_local char result[14];
    std::uint8_t key[kBlockLength] = {};
    for (int i = 0; i < kBlockLength && password[i] != 0; i++) {
        // Seven bits of the character move to the top, leaving the lowest bit, the parity place in
        // a DES key, at zero: 'a', 0x61, becomes 0xc2.
        key[i] = static_cast<std::uint8_t>(password[i] << 1);
    }
    // A missing salt character becomes '.', and the second is not read when the setting is empty.
    result[0] = setting[0] == 0 ? '.' : setting[0];
    result[1] = setting[0] == 0 || setting[1] == 0 ? '.' : setting[1];
    std::uint8_t hash[kBlockLength] = {};
    // The second salt character gives the upper six bits: "ab" yields 39 << 6 | 38 = 2534. A zero
    // block is then encrypted 25 times.
    RunSalted(key, hash, hash, SaltValue(result[1]) << 6 | SaltValue(result[0]), 25);
    const std::uint64_t bits = LoadBig<std::uint64_t>(hash);
    for (int i = 0; i < 10; i++) {
        // Ten characters take the top 60 bits, with shifts from 58 down to 4.
        result[2 + i] = kAlphabet[bits >> (58 - 6 * i) & 63];
    }
    // The last four bits are padded with two zero bits to fill an eleventh character.
    result[12] = kAlphabet[bits << 2 & 63];
    result[13] = 0;
    explicit_bzero(key, sizeof key);
    return result;
}

void DesEcbEncryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8) {
    // The temporary chain lives until the whole call is done, and is wiped then.
    ProcessEcb(DesChain(key8, 8, DesDirection::Encrypt), buffer, blockCount);
}

void DesEcbDecryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8) {
    ProcessEcb(DesChain(key8, 8, DesDirection::Decrypt), buffer, blockCount);
}

void DesCbcEncryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8,
                          const std::uint8_t* iv8) {
    // A key length of 8 makes the chain run a single DES.
    TripleDesCbcEncryptInPlace(buffer, blockCount, key8, 8, iv8);
}

void DesCbcDecryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8,
                          const std::uint8_t* iv8) {
    TripleDesCbcDecryptInPlace(buffer, blockCount, key8, 8, iv8);
}

void TripleDesCbcEncryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key,
                                int keyLength, const std::uint8_t* iv8) {
    const DesChain cipher(key, keyLength, DesDirection::Encrypt);
    auto previous = LoadBig<std::uint64_t>(iv8);
    for (; blockCount > 0; blockCount--, buffer += kBlockLength) {
        // Each encrypted block is the chaining value for the next. The caller's iv8 is not
        // updated, so continuing a message takes its last encrypted block as the new one.
        previous = cipher.Process(previous ^ LoadBig<std::uint64_t>(buffer));
        StoreBig(buffer, previous);
    }
}

void TripleDesCbcDecryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key,
                                int keyLength, const std::uint8_t* iv8) {
    const DesChain cipher(key, keyLength, DesDirection::Decrypt);
    auto previous = LoadBig<std::uint64_t>(iv8);
    for (; blockCount > 0; blockCount--, buffer += kBlockLength) {
        // Kept aside because the store below overwrites it, and the next block needs it.
        const auto encrypted = LoadBig<std::uint64_t>(buffer);
        StoreBig(buffer, cipher.Process(encrypted) ^ previous);
        previous = encrypted;
    }
}
