// Blowfish, with the steps of its key schedule that bcrypt repeats.
#pragma once

#include <cstdint>

class Blowfish {
public:
    static constexpr int kBlockLength = 8;

    void SetKey(const std::uint8_t* key, int length);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const;

    // The start of every schedule: subkeys and S-boxes from the digits of pi.
    void InitState();
    // Takes a key into the state. With a salt, which bcrypt has and Blowfish has not, its words are
    // mixed into every step.
    void ExpandKey(const std::uint8_t* key, int keyLength, const std::uint8_t* salt = nullptr,
                   int saltLength = 0);
    // The next word of bytes that repeat without end; `length` is at least 1.
    static std::uint32_t StreamToWord(const std::uint8_t* data, int length, int& position);
    void EncipherWords(std::uint32_t& left, std::uint32_t& right) const;
    void DecipherWords(std::uint32_t& left, std::uint32_t& right) const;

private:
    std::uint32_t Substitute(std::uint32_t half) const;

    std::uint32_t subkeys_[18];
    std::uint32_t boxes_[4][256];
};

extern const std::uint32_t kBlowfishStart[18 + 4 * 256];
