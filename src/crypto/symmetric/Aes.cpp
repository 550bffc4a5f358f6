/*
 * Expands an AES key and runs whole blocks through it. The methods of Aes pass their schedule to
 * the kernels that Kernels() returns, and the free functions are portable kernels built on the
 * shared Rijndael rounds. SetKey has to come first, with the direction that the later calls use.
 */
#include "crypto/symmetric/Aes.h"

#include "crypto/symmetric/cpu.h"

// The 4 is the block length in words. Keys of 16, 24 and 32 bytes give 10, 12 and 14 rounds.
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
        for (int i = 0; i < 16; i++) {
            // Each byte is read before its place is written, so in and out may be the same buffer.
            out[i] = in[i] ^ previous[i];
        }
        AesEncryptBlocks(schedule, out, out, 1);
        // The chain goes on from the ciphertext just written. The caller's own block is not
        // updated, so a following call needs the last 16 bytes of this output as `previous`.
        previous = out;
    }
}
