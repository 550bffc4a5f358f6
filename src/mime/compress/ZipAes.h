// The keys and the ciphers of zip entries that are encrypted with AES. Failures are those of
// Cipher.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "crypto/symmetric/cipher/Cipher.h"
#include "runtime/SecretString.h"

class ZipAesKeys {
public:
    // For a new entry, which always gets a new salt: two may never share a key stream.
    [[nodiscard]] int SetPassword(std::string_view password, int saltLength, int keyLength);
    // The key length is 16, 24 or 32.
    [[nodiscard]] int Derive(std::string_view password, std::string_view salt, int keyLength);

    std::string_view Salt() const { return salt_.View(); }
    std::string_view AesKey() const { return derived_.View().substr(0, keyLength_); }
    std::string_view HmacKey() const { return derived_.View().substr(keyLength_, keyLength_); }
    std::string_view PasswordVerification() const { return derived_.View().substr(2 * keyLength_); }

private:
    SecretString password_;
    ByteString salt_;
    std::size_t keyLength_ = 0;
    SecretString derived_;
};

// Counter mode with a little-endian counter that starts at 1.
class AesCtrState {
public:
    [[nodiscard]] int Start(std::string_view key);
    // Both directions, in place. Every call starts a new block, so only the last piece of an entry
    // may be no multiple of 16 bytes.
    [[nodiscard]] int Crypt(std::span<char> data);

private:
    Cipher cipher_;
    std::array<std::uint8_t, 16> counter_{};
};

class AesCbcState {
public:
    [[nodiscard]] int Start(std::string_view key, std::string_view iv);
    // 16 bytes in place. Were it the last block, it would hold `dataBytes` before its padding; -1
    // when it cannot be the last.
    [[nodiscard]] int DecryptBlock(char* block, int& dataBytes);
    // The whole blocks of the data, in place.
    [[nodiscard]] int DecryptBlocks(std::span<char> data, std::size_t& done);
    // Appends the end of a message without its padding. 2003 unless it is whole blocks, 2004 for
    // padding outside 1 to 16.
    [[nodiscard]] int DecryptPadded(std::string_view data, ByteString& output);

private:
    Cipher cipher_;
};
