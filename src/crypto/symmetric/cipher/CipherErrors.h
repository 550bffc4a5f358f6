// The codes of Cipher and its engines. They have no texts: whoever owns the cipher has.
#pragma once

inline constexpr int kUnknownCipher = 2001;  // or one that cannot do what was asked
inline constexpr int kUnknownCipherMode = 2002;
inline constexpr int kCipherDataLength = 2003;  // not a multiple of the block length
inline constexpr int kCipherPadding = 2004;
inline constexpr int kCipherKeySize = 2005;
inline constexpr int kCipherBlockSize = 2006;     // also of the IV, which is one block
inline constexpr int kCipherMessageShort = 2007;  // ciphertext stealing needs more than a block
inline constexpr int kCipherTagMissing = 2008;
inline constexpr int kCipherTagSize = 2009;
inline constexpr int kCipherTagWrong = 2010;
inline constexpr int kGcmEncryptedTooMuch = 2011;
inline constexpr int kGcmTagWrong = 1000;  // without a Cipher
inline constexpr int kGcmDecryptedTooMuch = 1001;
inline constexpr int kStreamNonceLength = 3000;
inline constexpr int kStreamKeyLength = 3001;
inline constexpr int kStreamRounds = 3002;
