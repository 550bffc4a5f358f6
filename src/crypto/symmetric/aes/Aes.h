// AES (FIPS 197).
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/symmetric/aes/RijndaelRounds.h"
#include "crypto/symmetric/block/KeySchedule.h"

struct AesSchedule {
    std::uint32_t words[4 * (kMaxRijndaelRounds + 1)];
    int rounds;
};

class Aes {
public:
    static constexpr int kBlockLength = 16;

    // The key has 16, 24 or 32 bytes. One schedule serves one direction.
    void SetKey(const std::uint8_t* key, int length, KeySchedule schedule = KeySchedule::Forward);

    // Whole blocks; in and out may be the same.
    void EncryptBlocks(const std::uint8_t* in, std::uint8_t* out, std::size_t count) const;
    void DecryptBlocks(const std::uint8_t* in, std::uint8_t* out, std::size_t count) const;
    // Each block is XORed with the ciphertext before it; `previous` is that of the first.
    void EncryptChain(const std::uint8_t* previous, const std::uint8_t* in, std::uint8_t* out,
                      std::size_t count) const;
    // XORs the encrypted counter into each block and moves it on.
    void CryptCounters(std::uint8_t* counter, const std::uint8_t* in, std::uint8_t* out,
                       std::size_t count) const;

    const AesSchedule& Schedule() const { return schedule_; }

private:
    AesSchedule schedule_;
};

// The kernels in all forms; cpu.h chooses one.
void AesEncryptBlocks(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                      std::size_t count);
void AesDecryptBlocks(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                      std::size_t count);
void AesEncryptChain(const AesSchedule& schedule, const std::uint8_t* previous,
                     const std::uint8_t* in, std::uint8_t* out, std::size_t count);
// Only the last four bytes of the counter count, without a carry.
void AesCryptCounters(const AesSchedule& schedule, std::uint8_t* counter, const std::uint8_t* in,
                      std::uint8_t* out, std::size_t count);
#if defined(__x86_64__)
std::uint32_t AesSubstituteWordNi(std::uint32_t word);
void AesEncryptBlocksNi(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                        std::size_t count);
void AesDecryptBlocksNi(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                        std::size_t count);
void AesEncryptChainNi(const AesSchedule& schedule, const std::uint8_t* previous,
                       const std::uint8_t* in, std::uint8_t* out, std::size_t count);
void AesCryptCountersNi(const AesSchedule& schedule, std::uint8_t* counter, const std::uint8_t* in,
                        std::uint8_t* out, std::size_t count);
void AesEncryptBlocksVaes(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                          std::size_t count);
void AesDecryptBlocksVaes(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                          std::size_t count);
void AesCryptCountersVaes(const AesSchedule& schedule, std::uint8_t* counter,
                          const std::uint8_t* in, std::uint8_t* out, std::size_t count);
#endif
