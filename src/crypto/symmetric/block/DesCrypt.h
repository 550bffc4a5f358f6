// DES on buffers of whole 8-byte blocks, in place, and the old password hash of Unix. NTLM answers
// challenges with it; other encryption goes through Cipher.
#pragma once

#include <cstdint>

// The key of DesCipher on this thread; it stays until the next call. Both return 0.
int DesSetKey(const std::uint8_t* key8);
// Encrypts one block `count` times, or decrypts it for a negative count; in and out may be the
// same. A salt other than 0 changes the cipher as crypt(3) does.
int DesCipher(const std::uint8_t* in8, std::uint8_t* out8, std::uint32_t salt, int count);

// crypt(3) with DES: two characters of salt and eleven of hash. Only the first eight characters of
// the password count; a salt that is too short is filled up with ".". The result belongs to the
// thread and lasts until its next call.
const char* DesCrypt(const char* password, const char* setting);

void DesEcbEncryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8);
void DesEcbDecryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8);
void DesCbcEncryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8,
                          const std::uint8_t* iv8);
void DesCbcDecryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key8,
                          const std::uint8_t* iv8);

// Keys of 8, 16 or 24 bytes; the first eight stand in for what is missing.
void TripleDesCbcEncryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key,
                                int keyLength, const std::uint8_t* iv8);
void TripleDesCbcDecryptInPlace(std::uint8_t* buffer, int blockCount, const std::uint8_t* key,
                                int keyLength, const std::uint8_t* iv8);
