// The ciphers of key files, under keys that come from a password.
//
// Decryption leaves the padding in place and notices no wrong password: the reader that follows
// stops at the end of its structure, or refuses the bytes.
#pragma once

#include <string_view>

#include "crypto/symmetric/cipher/Cipher.h"
#include "crypto/symmetric/kdf/PasswordKdf.h"
#include "pki/keyfiles/KeyFilePassword.h"

// A cipher with its key, for one message. `out` is replaced, and `bytes` may lie in it.
struct KeyedCipher {
    CipherId id;
    CipherMode mode;
    std::string_view key, iv;

    [[nodiscard]] int Encrypt(std::string_view bytes, CipherPadding padding,
                              SecretString& out) const;
    [[nodiscard]] int Decrypt(std::string_view bytes, SecretString& out) const;
};

struct PasswordCipherParameters {
    // "DES-EDE3-CBC", "3des-cbc", "DES-EDE3-CFB", "AES-128-CBC" or "AES-256-CBC"; else 2001.
    std::string_view cipherName = "DES-EDE3-CBC";
    std::string_view hashName = "MD5";  // as DerivePasswordKey takes it
    std::string_view salt{}, iv{};
    int iterations = 0;
    int keyLength = 0;  // where the file states one: 271 unless it is that of the cipher
    ChainOrder order = ChainOrder::BlockFirst;
};

// Pads as PKCS#5 says.
[[nodiscard]] int EncryptWithParameters(std::string_view bytes, std::string_view password,
                                        const PasswordCipherParameters& parameters,
                                        SecretString& out);
[[nodiscard]] int DecryptWithParameters(std::string_view bytes, KeyFilePassword& password,
                                        const PasswordCipherParameters& parameters,
                                        SecretString& out);

// In place, for "DEK-Info" headers, where the start of the IV is the salt, and for SSH2 key files,
// which give no IV and have the password first. Neither may name AES-256.
[[nodiscard]] int DecryptWithPassword(std::string_view cipherName, std::string_view iv,
                                      ChainOrder order, KeyFilePassword& password,
                                      SecretString& bytes);
