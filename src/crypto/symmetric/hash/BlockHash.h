// The hashes that compress whole blocks: MD4, MD5, RIPEMD-160, SHA-1 and SHA-2.
//
// Contexts are plain data: a copy of one goes on from the same point. Whoever hashes secrets wipes
// the context afterwards.
#pragma once

#include <array>
#include <cstdint>

#include "crypto/symmetric/cpu.h"
#include "crypto/symmetric/hash/MdBlocks.h"

template <class Rules>
class BlockHash {
public:
    static constexpr int kDigestLength = Rules::kDigestLength;

    BlockHash() { Init(); }

    // Starts a new message.
    void Init();
    // Whole blocks are compressed where they lie. Nothing happens for a length below 1.
    void Update(const void* data, std::int64_t length);
    // The digest lies in the context until the next Init. A second call returns it again.
    const std::uint8_t* Final();
    // Update and Final for a message whose length is a secret: `most` bytes are read, `length` of
    // them count, and only `most` decides on time and memory access. Padded TLS records need it.
    const std::uint8_t* FinalWithSecretLength(const std::uint8_t* data, std::uint64_t length,
                                              std::size_t most);

private:
    using Word = typename Rules::Word;
    static constexpr int kBlockLength = 16 * sizeof(Word);

    void Pad();
    const std::uint8_t* StoreDigest();

    std::array<Word, Rules::kInitial.size()> state_;
    std::uint64_t length_;  // of the message so far, in bytes
    std::uint8_t buffer_[kBlockLength];
    bool finished_;
};

struct Md4Rules {
    using Word = std::uint32_t;
    static constexpr bool kBigEndian = false;
    static constexpr int kDigestLength = 16;
    static constexpr std::array<Word, 4> kInitial = {0x67452301, 0xefcdab89, 0x98badcfe,
                                                     0x10325476};
    static void Blocks(Word* state, const std::uint8_t* data, std::size_t count) {
        Md4Blocks(state, data, count);
    }
};

struct Md5Rules : Md4Rules {
    static void Blocks(Word* state, const std::uint8_t* data, std::size_t count) {
        Md5Blocks(state, data, count);
    }
};

struct Ripemd160Rules {
    using Word = std::uint32_t;
    static constexpr bool kBigEndian = false;
    static constexpr int kDigestLength = 20;
    static constexpr std::array<Word, 5> kInitial = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476,
                                                     0xc3d2e1f0};
    static void Blocks(Word* state, const std::uint8_t* data, std::size_t count) {
        Ripemd160Blocks(state, data, count);
    }
};

struct Sha1Rules : Ripemd160Rules {
    static constexpr bool kBigEndian = true;
    static void Blocks(Word* state, const std::uint8_t* data, std::size_t count) {
        Kernels().sha1Blocks(state, data, count);
    }
};

struct Sha256Rules {
    using Word = std::uint32_t;
    static constexpr bool kBigEndian = true;
    static constexpr int kDigestLength = 32;
    static constexpr std::array<Word, 8> kInitial = {0x6a09e667, 0xbb67ae85, 0x3c6ef372,
                                                     0xa54ff53a, 0x510e527f, 0x9b05688c,
                                                     0x1f83d9ab, 0x5be0cd19};
    static void Blocks(Word* state, const std::uint8_t* data, std::size_t count) {
        Kernels().sha256Blocks(state, data, count);
    }
};

struct Sha224Rules : Sha256Rules {
    static constexpr int kDigestLength = 28;
    static constexpr std::array<Word, 8> kInitial = {0xc1059ed8, 0x367cd507, 0x3070dd17,
                                                     0xf70e5939, 0xffc00b31, 0x68581511,
                                                     0x64f98fa7, 0xbefa4fa4};
};

struct Sha512Rules {
    using Word = std::uint64_t;
    static constexpr bool kBigEndian = true;
    static constexpr int kDigestLength = 64;
    static constexpr std::array<Word, 8> kInitial = {
        0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
        0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
    static void Blocks(Word* state, const std::uint8_t* data, std::size_t count) {
        Kernels().sha512Blocks(state, data, count);
    }
};

struct Sha384Rules : Sha512Rules {
    static constexpr int kDigestLength = 48;
    static constexpr std::array<Word, 8> kInitial = {
        0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
        0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4};
};

struct Sha512_224Rules : Sha512Rules {
    static constexpr int kDigestLength = 28;
    static constexpr std::array<Word, 8> kInitial = {
        0x8c3d37c819544da2, 0x73e1996689dcd4d6, 0x1dfab7ae32ff9c82, 0x679dd514582f9fcf,
        0x0f6d2b697bd44da8, 0x77e36f7304c48942, 0x3f9d85a86a1d36c8, 0x1112e6ad91d692a1};
};

struct Sha512_256Rules : Sha512Rules {
    static constexpr int kDigestLength = 32;
    static constexpr std::array<Word, 8> kInitial = {
        0x22312194fc2bf72c, 0x9f555fa3c84c64c2, 0x2393b86b6f53b151, 0x963877195940eabd,
        0x96283ee2a88effe3, 0xbe5e1e2553863992, 0x2b0199fc2c85b8aa, 0x0eb72ddc81c52ca2};
};

using Md4Context = BlockHash<Md4Rules>;
using Md5Context = BlockHash<Md5Rules>;
using Ripemd160Context = BlockHash<Ripemd160Rules>;
using Sha1Context = BlockHash<Sha1Rules>;
using Sha224 = BlockHash<Sha224Rules>;
using Sha256 = BlockHash<Sha256Rules>;
using Sha384 = BlockHash<Sha384Rules>;
using Sha512 = BlockHash<Sha512Rules>;
using Sha512_224 = BlockHash<Sha512_224Rules>;
using Sha512_256 = BlockHash<Sha512_256Rules>;

extern template class BlockHash<Md4Rules>;
extern template class BlockHash<Md5Rules>;
extern template class BlockHash<Ripemd160Rules>;
extern template class BlockHash<Sha1Rules>;
extern template class BlockHash<Sha224Rules>;
extern template class BlockHash<Sha256Rules>;
extern template class BlockHash<Sha384Rules>;
extern template class BlockHash<Sha512Rules>;
extern template class BlockHash<Sha512_224Rules>;
extern template class BlockHash<Sha512_256Rules>;
