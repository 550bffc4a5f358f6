// The three ciphers of the TEA family, with big-endian words.
#pragma once

#include <cstdint>

struct TeaKey {
    std::uint32_t words[4];
};

// The cycle counts are twice the published ones: stored data depend on it.
class Tea {
public:
    static constexpr int kBlockLength = 8;

    explicit Tea(int cycles = 64) : cycles_(cycles) {}

    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    TeaKey key_;
    int cycles_;
};

class Xtea {
public:
    static constexpr int kBlockLength = 8;

    // How a half is mixed with the key. The system's own form adds z to (z >> 5) alone, where the
    // published one adds it to (z << 4) ^ (z >> 5).
    enum class Mixing { Own, Published };

    explicit Xtea(int cycles = 64, Mixing mixing = Mixing::Own)
        : cycles_(cycles), mixing_(mixing) {}

    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    std::uint32_t Mix(std::uint32_t half, std::uint32_t sum, int keyWord) const;

    TeaKey key_;
    int cycles_;
    Mixing mixing_;
};

// Corrected block TEA: the whole message may be one block, of 8 bytes or more in steps of 4.
class Xxtea {
public:
    void SetBlockLength(int length) { blockLength_ = length; }
    int BlockLength() const { return blockLength_; }
    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

private:
    TeaKey key_;
    int blockLength_;
};
