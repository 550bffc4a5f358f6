/*
 * Computes HMAC from three hash states and builds PBKDF2 and P_hash on top. Init absorbs the
 * masked key block into inner_ and outer_, and running_ starts as a copy of inner_ to take the
 * message. Finish closes the inner hash, passes its digest through a copy of outer_ and sets
 * running_ back to inner_. The derivations rely on that reset: after Finish, the next Update
 * begins a new message under the same key.
 */
#include "crypto/symmetric/hash/HmacObject.h"

#include <algorithm>
#include <cstring>

#include "crypto/symmetric/ByteHelpers.h"
#include "runtime/ByteOrder.h"

namespace {

// The mask changes keyBlock in place, so the mask of a second call must also cancel the first.
void StartWithKeyBlock(const HashAlgorithm& algorithm, std::uint8_t* keyBlock, std::uint8_t mask,
                       HashState& state) {
    for (int i = 0; i < algorithm.macBlockLength; i++) {
        keyBlock[i] ^= mask;
    }
    state.Start(algorithm);
    state.Update(keyBlock, algorithm.macBlockLength);
}

std::uint8_t* FillKeyBlock(const HashAlgorithm& algorithm, const void* key, std::int64_t keyLength,
                           std::uint8_t* block) {
    // The branches below overwrite the front of the block and need zeros behind it: a 100-byte key
    // under SHA-1 becomes 20 digest bytes and 44 zeros. With a length below 1 the key pointer is
    // not read.
    std::fill_n(block, algorithm.macBlockLength, std::uint8_t{0});
    if (keyLength > algorithm.macBlockLength) {
        HashState hash;
        hash.Start(algorithm);
        hash.Update(key, keyLength);
        hash.Final(block);
        explicit_bzero(&hash, sizeof hash);
    } else if (keyLength > 0) {
        std::memcpy(block, key, static_cast<std::size_t>(keyLength));
    }
    return block;
}

// The name must be in the table, as the result of the lookup is dereferenced unchecked.
const HashAlgorithm& Named(std::string_view name) {
    return *FindHashAlgorithm(FindHashAlgorithmId(name));
}

}  // namespace

HmacObject::~HmacObject() {
    explicit_bzero(&running_, sizeof running_);
    explicit_bzero(&inner_, sizeof inner_);
    explicit_bzero(&outer_, sizeof outer_);
    digest.Wipe();
}

void HmacObject::Init(int algorithm, const void* key, std::int64_t keyLength) {
    algorithm_ = FindHashAlgorithm(algorithm);
    if (algorithm_ == nullptr) {
        return;
    }
    std::uint8_t keyBlock[kMaxMacBlockLength];
    FillKeyBlock(*algorithm_, key, keyLength, keyBlock);
    constexpr std::uint8_t kInner = 0x36, kOuter = 0x5c;
    StartWithKeyBlock(*algorithm_, keyBlock, kInner, inner_);
    // The block now holds the key under 0x36. The combined mask is 0x6a, which turns a key byte of
    // 0 from 0x36 into 0x5c.
    StartWithKeyBlock(*algorithm_, keyBlock, kInner ^ kOuter, outer_);
    running_ = inner_;
    explicit_bzero(keyBlock, sizeof keyBlock);
}

int HmacObject::Update(const void* data, std::int64_t length) {
    if (algorithm_ == nullptr) {
        return kUnknownAlgorithm;
    }
    running_.Update(data, length);
    return 0;
}

// `mac` carries the inner digest between the passes and then the result, so it needs room for
// digestLength bytes. algorithm_ must not be null.
void HmacObject::Finish(std::uint8_t* mac) {
    running_.Final(mac);
    running_ = outer_;
    running_.Update(mac, algorithm_->digestLength);
    running_.Final(mac);
    running_ = inner_;
}

int HmacObject::Final() {
    if (algorithm_ == nullptr) {
        return kUnknownAlgorithm;
    }
    RETURN_IF_ERROR(digest.SetLength(algorithm_->digestLength));
    Finish(digest.Bytes());
    return 0;
}

int HmacObject::Compute(const void* data, std::int64_t length, ByteString& out) {
    running_ = inner_;
    RETURN_IF_ERROR(Update(data, length));
    RETURN_IF_ERROR(Final());
    return out.AssignString(digest);
}

// Expects running_ to equal inner_. The first MAC covers the salt and the big-endian index, each
// later one the MAC before it, and `out` is the XOR of them all. An iteration count below 1 works
// like 1.
void HmacObject::Pbkdf2Block(std::string_view salt, std::uint32_t index, int iterations,
                             std::uint8_t* out) {
    const int length = algorithm_->digestLength;
    std::uint8_t mac[kMaxDigestLength];
    StoreBig(mac, index);
    running_.Update(salt.data(), static_cast<std::int64_t>(salt.size()));
    running_.Update(mac, sizeof index);
    Finish(mac);
    std::copy_n(mac, length, out);
    for (int i = 1; i < iterations; i++) {
        running_.Update(mac, length);
        Finish(mac);
        XorBytes(out, mac, static_cast<std::size_t>(length));
    }
    explicit_bzero(mac, sizeof mac);
}

int HmacObject::Pbkdf2(int algorithm, std::string_view password, std::string_view salt,
                       int iterations, int keyBits, std::uint8_t* out, int maxBlocks) {
    Init(algorithm, password.data(), static_cast<std::int64_t>(password.size()));
    const int blockLength = HashDigestLength(algorithm);
    const int keyLength = keyBits / 8;
    // The digest length is 0 for an unknown algorithm. With SHA-1 and 29 blocks the limit is 580
    // bytes.
    if (blockLength == 0 || keyLength > maxBlocks * blockLength) {
        return kOutOfMemory.code;
    }
    std::uint8_t block[kMaxDigestLength];
    for (int done = 0; done < keyLength; done += blockLength) {
        // Block numbers start at 1. For 48 bytes with SHA-256, `done` is 0 and then 32: block 1
        // gives 32 bytes and block 2 the remaining 16.
        Pbkdf2Block(salt, static_cast<std::uint32_t>(done / blockLength + 1), iterations, block);
        std::copy_n(block, std::min(blockLength, keyLength - done), out + done);
    }
    explicit_bzero(block, sizeof block);
    return 0;
}

int HmacObject::PHash(std::string_view seed, int length, ByteString& out) {
    if (algorithm_ == nullptr) {
        return kUnknownAlgorithm;
    }
    const auto seedLength = static_cast<std::int64_t>(seed.size());
    RETURN_IF_ERROR(out.SetLength(length));
    std::uint8_t chained[kMaxDigestLength], block[kMaxDigestLength];
    running_ = inner_;
    running_.Update(seed.data(), seedLength);
    const int blockLength = algorithm_->digestLength;
    for (int done = 0; done < length; done += blockLength) {
        // In the first pass running_ already holds the seed, so `chained` becomes the MAC of the
        // seed; later it becomes the MAC of its own last value.
        if (done > 0) {
            running_.Update(chained, blockLength);
        }
        Finish(chained);
        running_.Update(chained, blockLength);
        running_.Update(seed.data(), seedLength);
        // A separate buffer, because the next pass still needs `chained`.
        Finish(block);
        std::copy_n(block, std::min(blockLength, length - done), out.Bytes() + done);
    }
    explicit_bzero(chained, sizeof chained);
    explicit_bzero(block, sizeof block);
    return 0;
}

std::uint8_t* HmacKeyBlockMd5(std::uint8_t* buffer, const void* key, int keyLength) {
    return FillKeyBlock(Named("MD5"), key, keyLength, buffer);
}

std::uint8_t* HmacKeyBlockSha1(std::uint8_t* buffer, const void* key, int keyLength) {
    return FillKeyBlock(Named("SHA1"), key, keyLength, buffer);
}

std::uint8_t* HmacKeyBlockSha256(std::uint8_t* buffer, const void* key, int keyLength) {
    return FillKeyBlock(Named("SHA256"), key, keyLength, buffer);
}

std::uint8_t* HmacKeyBlockSha512(std::uint8_t* buffer, const void* key, int keyLength) {
    // The block takes 128 bytes from offset 64, so the buffer needs 192.
    return FillKeyBlock(Named("SHA512"), key, keyLength, buffer + 64);
}

std::uint8_t* HmacKeyBlockRipemd160(std::uint8_t* buffer, const void* key, int keyLength) {
    return FillKeyBlock(Named("RIPEMD160"), key, keyLength, buffer);
}
