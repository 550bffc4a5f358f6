/*
 * Runs AES over whole blocks singly, chained or as a counter keystream. The methods of Aes hand
 * the schedule from SetKey to the kernels that Kernels() returns, while the free functions do the
 * same work portably. Counter kernels wrap within four bytes, and CryptCounters splits its input
 * so that the carry reaches the rest of the counter.
 */
#include "crypto/symmetric/aes/Aes.h"

#include <strings.h>

#include <algorithm>

#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/cpu.h"
#include "runtime/ByteOrder.h"

// The schedule is usable only in the direction given here, and a new key replaces it.
void Aes::SetKey(const std::uint8_t* key, int length, KeySchedule schedule) {
    schedule_.rounds = RijndaelRoundCount(length, 4);
    ExpandRijndaelKey(key, length, 4, schedule, Kernels().aesSubstituteWord, schedule_.words);
}

void Aes::EncryptBlocks(const std::uint8_t* in, std::uint8_t* out, std::size_t count) const {
    Kernels().aesEncryptBlocks(schedule_, in, out, count);
}

void Aes::DecryptBlocks(const std::uint8_t* in, std::uint8_t* out, std::size_t count) const {
    Kernels().aesDecryptBlocks(schedule_, in, out, count);
}

void Aes::EncryptChain(const std::uint8_t* previous, const std::uint8_t* in, std::uint8_t* out,
                       std::size_t count) const {
    Kernels().aesEncryptChain(schedule_, previous, in, out, count);
}

// Encrypts and decrypts alike, since both XOR the same keystream; the schedule has to be a forward
// one in either case. The counter ends at the next unused value, so a later call can go on from
// there.
void Aes::CryptCounters(std::uint8_t* counter, const std::uint8_t* in, std::uint8_t* out,
                        std::size_t count) const {
    while (count > 0) {
        // The kernels count in the last four bytes alone.
        const std::size_t untilCarry =
            (std::uint64_t{1} << 32) - LoadBig<std::uint32_t>(counter + 12);
        // A part ends at the latest where the low four bytes wrap. If they are FFFFFFFE and count
        // is 5, untilCarry is 2, so the parts have 2 and 3 blocks. For low bytes of zero the
        // 64-bit subtraction gives 2^32; in 32 bits it would be 0 and the loop would never end.
        const std::size_t part = std::min(count, untilCarry);
        Kernels().aesCryptCounters(schedule_, counter, in, out, part);
        if (part == untilCarry) {
            // The kernel has left the low four bytes at zero, so the carry goes into the twelve
            // before them.
            IncrementCounter(counter, 12);
        }
        in += 16 * part;
        out += 16 * part;
        count -= part;
    }
}

void AesEncryptBlocks(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                      std::size_t count) {
    for (; count > 0; count--, in += 16, out += 16) {
        RunRijndaelRounds<4, KeySchedule::Forward>(schedule.words, schedule.rounds, in, out);
    }
}

void AesDecryptBlocks(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                      std::size_t count) {
    for (; count > 0; count--, in += 16, out += 16) {
        RunRijndaelRounds<4, KeySchedule::Inverse>(schedule.words, schedule.rounds, in, out);
    }
}

void AesEncryptChain(const AesSchedule& schedule, const std::uint8_t* previous,
                     const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
    for (; count > 0; count--, in += 16, out += 16) {
        // `previous` is the caller's block at first and then the ciphertext last written, which is
        // why the blocks can't be done in parallel.
        XorBytes(out, in, previous, 16);
        AesEncryptBlocks(schedule, out, out, 1);
        previous = out;
    }
}

void AesCryptCounters(const AesSchedule& schedule, std::uint8_t* counter, const std::uint8_t* in,
                      std::uint8_t* out, std::size_t count) {
    std::uint8_t keystream[16];
    for (; count > 0; count--, in += 16, out += 16) {
        AesEncryptBlocks(schedule, counter, keystream, 1);
        // The counter moves on after its use, so the first block gets the value passed in.
        // FFFFFFFF becomes 0 and the other twelve bytes stay.
        StoreBig(counter + 12, LoadBig<std::uint32_t>(counter + 12) + 1);
        XorBytes(out, in, keystream, 16);
    }
    // Keystream and ciphertext together give the plaintext, so the last block is wiped with a call
    // that the compiler may not drop.
    explicit_bzero(keystream, sizeof keystream);
}
