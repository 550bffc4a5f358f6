// DES and triple DES as block ciphers. One routine serves both directions; the schedule makes the
// difference.
#pragma once

#include <cstdint>

#include "crypto/symmetric/block/DesRounds.h"
#include "crypto/symmetric/block/KeySchedule.h"

class Des {
public:
    static constexpr int kBlockLength = 8;

    void SetKey(const std::uint8_t* key, int length, KeySchedule schedule);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const { EncryptBlock(in, out); }

private:
    DesSchedule schedule_;
};

// Encrypts, decrypts and encrypts with the three keys in turn.
class TripleDes {
public:
    static constexpr int kBlockLength = 8;

    // A key of 24 bytes, or of 16, whose first half then serves twice.
    void SetKey(const std::uint8_t* key, int length, KeySchedule schedule);
    void EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const;
    void DecryptBlock(const std::uint8_t* in, std::uint8_t* out) const { EncryptBlock(in, out); }

private:
    DesSchedule schedules_[3];
};
