/*
 * Maps an algorithm id to its names, lengths and three functions, and finds rows by id or by name.
 * The functions of a row build a context in the raw bytes of a HashState, feed it and read its
 * digest, so one type can run all the algorithms. Hash makes the rows whose context knows its
 * digest length, Sponge those whose context is told it in Final.
 */
#include "crypto/symmetric/hash/HashState.h"

#include <cstring>
#include <new>
#include <type_traits>

#include "crypto/symmetric/hash/BlockHash.h"
#include "crypto/symmetric/hash/Md2Context.h"
#include "crypto/symmetric/hash/Sha3.h"
#include "runtime/text/TextHelpers.h"

namespace {

// The MD5 digest followed by the SHA-1 digest, as TLS signed handshakes before 1.2.
class Md5Sha1Context {
public:
    static constexpr int kDigestLength = Md5Context::kDigestLength + Sha1Context::kDigestLength;

    void Update(const void* data, std::int64_t length) {
        md5_.Update(data, length);
        sha1_.Update(data, length);
    }
    const std::uint8_t* Final() {
        // MD5 fills bytes 0 to 15 and SHA-1 bytes 16 to 35.
        std::memcpy(digest_, md5_.Final(), Md5Context::kDigestLength);
        std::memcpy(digest_ + Md5Context::kDigestLength, sha1_.Final(), Sha1Context::kDigestLength);
        return digest_;
    }

private:
    Md5Context md5_;
    Sha1Context sha1_;
    std::uint8_t digest_[kDigestLength];
};

using Names = std::string_view[3];

// Stops the build for a context that HashState cannot hold: it is copied as raw bytes, its
// destructor is not called, and the storage is 240 bytes aligned to 8.
template <class Context>
constexpr void CheckContext() {
    static_assert(std::is_trivially_copyable_v<Context>);
    static_assert(sizeof(Context) <= HashState::kContextSize && alignof(Context) <= 8);
}

// A row may give fewer than three names; the other slots stay empty.
template <class Context>
constexpr HashAlgorithm Hash(const Names& names, int macBlockLength = 64) {
    CheckContext<Context>();
    return {{names[0], names[1], names[2]},
            Context::kDigestLength,
            macBlockLength,
            [](void* context) { new (context) Context; },
            [](void* context, const void* data, std::int64_t length) {
                static_cast<Context*>(context)->Update(data, length);
            },
            [](void* context, std::uint8_t* digest) {
                std::memcpy(digest, static_cast<Context*>(context)->Final(),
                            Context::kDigestLength);
            }};
}

// kParameter goes to the constructor and kDigestLength to Final. They differ for SHAKE, whose
// output length is free: SHAKE128 passes 128 and settles on 32 bytes.
template <class Context, int kParameter, int kDigestLength>
constexpr HashAlgorithm Sponge(const Names& names) {
    CheckContext<Context>();
    return {{names[0], names[1], names[2]},
            kDigestLength,
            64,
            [](void* context) { new (context) Context(kParameter); },
            [](void* context, const void* data, std::int64_t length) {
                static_cast<Context*>(context)->Update(data, length);
            },
            [](void* context, std::uint8_t* digest) {
                static_cast<Context*>(context)->Final(digest, kDigestLength);
            }};
}

// The lengths in a row must stay within kMaxDigestLength and kMaxMacBlockLength, which size the
// stack buffers of HmacObject.
constexpr HashAlgorithm kAlgorithms[kHashAlgorithms] = {
    // row n serves id n
    Hash<Sha1Context>({"SHA1", "SHA-1"}),
    Hash<Md5Context>({"MD5"}),
    Hash<Sha256>({"SHA256", "SHA-256"}),
    Hash<Sha224>({"SHA224", "SHA-224"}),
    Hash<Sha512>({"SHA512", "SHA-512"}, 128),
    Hash<Sha512_224>({"SHA512/224", "SHA-512/224"}, 128),
    Hash<Sha512_256>({"SHA512/256", "SHA-512/256"}, 128),
    Hash<Sha384>({"SHA384", "SHA-384"}, 128),
    Hash<Ripemd160Context>({"RIPEMD160", "RIPEMD-160", "MD160"}),
    Hash<Md4Context>({"MD4"}),
    Hash<Md2Context>({"MD2"}),
    Hash<Md5Sha1Context>({"MD5SHA1"}),
    Sponge<Sha3, 28, 28>({"SHA3_224", "SHA-3-224"}),
    Sponge<Sha3, 32, 32>({"SHA3_256", "SHA-3-256"}),
    Sponge<Sha3, 48, 48>({"SHA3_384", "SHA-3-384"}),
    Sponge<Sha3, 64, 64>({"SHA3_512", "SHA-3-512"}),
    Sponge<Shake, 128, 32>({"SHAKE128"}),
    Sponge<Shake, 256, 64>({"SHAKE256"}),
};

}  // namespace

const HashAlgorithm* FindHashAlgorithm(int id) {
    return id >= 0 && id < kHashAlgorithms ? &kAlgorithms[id] : nullptr;
}

int FindHashAlgorithmId(std::string_view name) {
    for (int id = 0; id < kHashAlgorithms; id++) {
        for (const std::string_view known : kAlgorithms[id].names) {
            // Without the first test an empty name could match the unused third slot of row 0 and
            // select SHA-1.
            if (!known.empty() && EqualsNoCase(known, name)) {
                return id;
            }
        }
    }
    return -1;
}

int HashDigestLength(int id) {
    const HashAlgorithm* algorithm = FindHashAlgorithm(id);
    return algorithm == nullptr ? 0 : algorithm->digestLength;
}
