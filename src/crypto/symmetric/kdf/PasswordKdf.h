// Keys from passwords, as key files, PFX files and encrypted archives make them. `out` gets exactly
// `length` bytes; password and salt must not lie in it. Iteration counts below 1 count as 1.
#pragma once

#include <string_view>

#include "runtime/SecretString.h"

inline constexpr int kUnsupportedDerivation = 3001;

// Where the iterated hash of PEM files puts the previous block: before the password or behind it.
enum class ChainOrder { BlockFirst, PasswordFirst };

// PBKDF2 when the name contains "hmac" and, behind its start, the name of a hash
// ("hmacWithSHA256"); the iterated hash of PEM files for "MD5", "SHA1" and "MD2". 3001 for other
// names.
[[nodiscard]] int DerivePasswordKey(int iterations, std::string_view algorithmName,
                                    std::string_view password, std::string_view salt, int length,
                                    ChainOrder order, ByteString& out);

// PBKDF2 with HMAC-SHA-1, for up to 255 blocks of 20 bytes; 200 for more.
[[nodiscard]] int Pbkdf2Sha1(std::string_view password, std::string_view salt, int iterations,
                             int length, ByteString& out);

// The derivation of PKCS#12 (RFC 7292, appendix B.2). Each byte of the password counts as one
// character; an empty password leaves the salt alone to derive from.
class Pkcs12Kdf {
public:
    [[nodiscard]] int DeriveKey(int iterations, int length, ByteString& out) const {
        return Derive(iterations, 1, length, out);
    }
    [[nodiscard]] int DeriveIv(int iterations, int length, ByteString& out) const {
        return Derive(iterations, 2, length, out);
    }
    [[nodiscard]] int DeriveMacKey(int iterations, int length, ByteString& out) const {
        return Derive(iterations, 3, length, out);
    }

    ByteString hashName{"MD5"};
    SecretString password;
    // The password is big-endian UTF-16 already, and brings its terminator if it is to have one.
    bool passwordInUnits = false;
    ByteString salt;
    int blockSize = 64;  // that of the hash: 128 for SHA-384 and SHA-512

private:
    int Derive(int iterations, std::uint8_t purpose, int length, ByteString& out) const;
    int MakeInput(ByteString& input) const;
};
