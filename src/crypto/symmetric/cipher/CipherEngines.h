// The algorithms behind Cipher as one table. Each engine is plain data of its own type; a cipher
// has room for one, and the functions of a row know what lies there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "crypto/symmetric/block/KeySchedule.h"

enum class CipherId {
    Aes,
    Des,
    TripleDes,
    Cast128,
    Blowfish,
    Twofish,
    Idea,
    Rc4,
    Rc2,
    Tea,
    Xtea,
    Xxtea,
    AesGcm,
    Rijndael,
    ChaCha20,
    ChaCha20Poly1305,
    XSalsa20,
};

struct CipherState {
    alignas(16) std::uint8_t bytes[4352];
};

struct BlockKey {
    const std::uint8_t* bytes;
    int length;
    int blockLength;
    KeySchedule direction;
};

// Whole blocks; in and out may be the same.
struct BlockEngine {
    bool hasInverseSchedule;
    void (*setKey)(CipherState& state, const BlockKey& key);
    void (*encryptBlocks)(const CipherState& state, const std::uint8_t* in, std::uint8_t* out,
                          std::size_t count);
    void (*decryptBlocks)(const CipherState& state, const std::uint8_t* in, std::uint8_t* out,
                          std::size_t count);
    // CTR: XORs the encrypted counter into each block and moves it on. Here in and out differ.
    void (*cryptCounters)(const CipherState& state, std::uint8_t* counter, const std::uint8_t* in,
                          std::uint8_t* out, std::size_t count);
    // Each block is XORed with the result before it; `previous` is that of the first.
    void (*encryptChain)(const CipherState& state, const std::uint8_t* previous,
                         const std::uint8_t* in, std::uint8_t* out, std::size_t count);
};

struct MessageStart {
    std::string_view key;
    std::string_view iv;
    std::string_view additionalData;
    bool isKeyInPlace;  // the state was started with the same key before
    bool sshTagForm;
};

// Bytes in any pieces; in and out may be the same.
struct StreamEngine {
    int (*start)(CipherState& state, const MessageStart& message);
    int (*encrypt)(CipherState& state, const std::uint8_t* in, std::uint8_t* out,
                   std::size_t length);
    int (*decrypt)(CipherState& state, const std::uint8_t* in, std::uint8_t* out,
                   std::size_t length);
    void (*finish)(CipherState& state, std::uint8_t* tag);  // 16 bytes; null without a tag
};

struct SizeRule {  // in bits
    std::int64_t smallest;
    std::int64_t largest;
    std::int64_t step;

    constexpr bool Allows(std::int64_t bits) const {
        return bits >= smallest && bits <= largest && bits % step == 0;
    }
};

struct CipherRow {
    CipherId id;
    std::string_view names[2];
    int keyBits;
    SizeRule keySizes;
    int blockBits;
    SizeRule ivSizes;
    const BlockEngine* blocks;  // null for the stream ciphers
    const StreamEngine* stream;
};

// Null for an id outside the table.
const CipherRow* FindCipher(CipherId id);
const CipherRow* FindCipherByName(std::string_view name);  // in lower case
