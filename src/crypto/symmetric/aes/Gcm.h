// AES-GCM (NIST SP 800-38D).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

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

// A message is its IV, its additional data, its text and the tag, in this order; the first three
// may come in any pieces, also empty ones. A call out of order answers -1.
class Gcm {
public:
    static constexpr int kTagLength = 16;
    static constexpr int kOutOfOrder = -1;

    // Both start a message; Restart keeps the key.
    void SetKey(const std::uint8_t* key, int length);
    void Restart();

    [[nodiscard]] int SetIv(const std::uint8_t* iv, std::size_t length);
    // 2006 when there was no IV: the tag would give away the hash key.
    [[nodiscard]] int AddData(const std::uint8_t* data, std::size_t length);
    // Restart, SetIv and AddData.
    [[nodiscard]] int Start(std::string_view iv, std::string_view additionalData);
    // 1001, and no data done, when the counter would come round to where it began.
    [[nodiscard]] int Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    [[nodiscard]] int Decrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    [[nodiscard]] int Finish(std::uint8_t* tag);

private:
    enum class Stage { Iv, AdditionalData, Text, Done };

    int FinishIv();
    template <bool kEncrypting>
    int Process(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    template <bool kEncrypting>
    std::size_t UseRest(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    void Hash(const std::uint8_t* data, std::size_t length);
    void HashRest();
    void HashLengths(std::uint64_t first, std::uint64_t second);

    GcmKey key_;
    GcmState state_;
    std::uint8_t tagMask_[16];  // the first counter block, encrypted
    // A block that is not full yet: its keystream, and what there is of it to hash.
    std::uint8_t keystream_[16];
    std::uint8_t unhashed_[16];
    std::size_t filled_;
    Stage stage_;
    std::uint64_t ivLength_;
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
