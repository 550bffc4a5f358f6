// AES-GCM (NIST SP 800-38D).
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/symmetric/aes/Aes.h"

inline constexpr int kGcmPowers = 16;

// A product of GHASH takes an element of the field in two words: the bytes of a block reversed, and
// one factor doubled beforehand, which saves a shift in every product.
struct GcmElement {
    std::uint64_t low;
    std::uint64_t high;
};

struct GcmKey {
    // Falling powers of the hash key, doubled, so that groups of blocks pass in one reduction.
    GcmElement powers[kGcmPowers];
    Aes aes;
};

// Both as bytes in the standard's order. Only the last four bytes of the counter count.
struct GcmState {
    std::uint8_t counter[16];  // of the next block
    std::uint8_t hash[16];
};

class Gcm {
public:
    static constexpr int kTagLength = 16;

    void SetKey(const std::uint8_t* key, int length);
    // Starts a message under the same key. The IV may have any length.
    void Start(const std::uint8_t* iv, std::size_t length);
    // The additional data, in one call before the message.
    void AddData(const std::uint8_t* data, std::size_t length);
    // -1, and no data done, when the counter would come round to where it began.
    [[nodiscard]] int Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    [[nodiscard]] int Decrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    void Finish(std::uint8_t* tag);

private:
    template <bool kEncrypting>
    int Process(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    template <bool kEncrypting>
    std::size_t UseRest(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    void HashPadded(const std::uint8_t* data, std::size_t length);
    void HashLengths(std::uint64_t first, std::uint64_t second);

    GcmKey key_;
    GcmState state_;
    std::uint8_t tagMask_[16];  // the first counter block, encrypted
    // A block that the message has not filled yet: the keystream, and the ciphertext so far.
    std::uint8_t keystream_[16];
    std::uint8_t ciphertext_[16];
    std::size_t filled_;
    std::uint64_t additionalLength_;
    std::uint64_t messageLength_;
};

// Whole blocks, in all forms; cpu.h chooses one. In and out may be the same.
void GcmHash(const GcmKey& key, std::uint8_t* hash, const std::uint8_t* data, std::size_t count);
void GcmEncrypt(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                std::size_t count);
void GcmDecrypt(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                std::size_t count);
#if defined(__x86_64__)
void GcmHashNi(const GcmKey& key, std::uint8_t* hash, const std::uint8_t* data, std::size_t count);
void GcmEncryptNi(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                  std::size_t count);
void GcmDecryptNi(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                  std::size_t count);
void GcmEncryptVaes(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                    std::size_t count);
void GcmDecryptVaes(const GcmKey& key, GcmState& state, const std::uint8_t* in, std::uint8_t* out,
                    std::size_t count);
#endif
