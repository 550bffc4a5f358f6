// HMAC (RFC 2104) over any hash algorithm, and the derivations that are made of it.
//
// The hash states after the inner and the outer key block are kept, so that each further message
// under the same key costs two compressions less.
#pragma once

#include <cstdint>
#include <string_view>

#include "crypto/symmetric/hash/HashState.h"
#include "runtime/ByteString.h"

class HmacObject {
public:
    HmacObject() { Init(0, nullptr, 0); }
    ~HmacObject();
    HmacObject(const HmacObject&) = delete;
    HmacObject& operator=(const HmacObject&) = delete;

    // Takes the key and starts a message. After an id outside the table of HashState.h everything
    // else answers 2001.
    void Init(int algorithm, const void* key, std::int64_t keyLength);
    [[nodiscard]] int Update(const void* data, std::int64_t length);
    // Leaves the result in `digest` and starts the next message under the same key.
    [[nodiscard]] int Final();
    // A whole message at once, dropping one that was begun.
    [[nodiscard]] int Compute(const void* data, std::int64_t length, ByteString& out);

    // PBKDF2 (RFC 8018) with this HMAC: derives keyBits / 8 bytes into `out`. 200 for more blocks
    // and for an unknown algorithm. The password is the object's key afterwards.
    static constexpr int kMaxPbkdf2Blocks = 29;
    [[nodiscard]] int Pbkdf2(int algorithm, std::string_view password, std::string_view salt,
                             int iterations, int keyBits, std::uint8_t* out,
                             int maxBlocks = kMaxPbkdf2Blocks);
    // P_hash (RFC 5246, section 5) under the key of Init.
    [[nodiscard]] int PHash(std::string_view seed, int length, ByteString& out);

    ByteString digest;  // the MAC of the last Final

private:
    void Finish(std::uint8_t* mac);
    void Pbkdf2Block(std::string_view salt, std::uint32_t index, int iterations, std::uint8_t* out);

    const HashAlgorithm* algorithm_;  // null when the id was unknown
    HashState running_;
    HashState inner_;
    HashState outer_;
};

// The key as HMAC uses it: itself or, if it is longer than a block, its digest, filled up with
// zeros. They return the block, which begins the buffer; that of SHA-512 begins 64 bytes into it.
std::uint8_t* HmacKeyBlockMd5(std::uint8_t* buffer, const void* key, int keyLength);
std::uint8_t* HmacKeyBlockSha1(std::uint8_t* buffer, const void* key, int keyLength);
std::uint8_t* HmacKeyBlockSha256(std::uint8_t* buffer, const void* key, int keyLength);
std::uint8_t* HmacKeyBlockSha512(std::uint8_t* buffer, const void* key, int keyLength);
std::uint8_t* HmacKeyBlockRipemd160(std::uint8_t* buffer, const void* key, int keyLength);
