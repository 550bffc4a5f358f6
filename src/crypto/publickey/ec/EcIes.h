// Integrated encryption for a key of a NIST curve: a key pair made for one message agrees with the
// receiver's, and what follows from the secret encrypts the message and authenticates it.
//
// A message is the new public key as an uncompressed point, the encrypted data and an HMAC tag. It
// passes in pieces: after Init, call the Update of the direction any number of times and then its
// Final; results are appended. Plain bytes from DecryptUpdate are worth nothing until DecryptFinal
// has checked the tag. An object serves one message after the other and wipes its secrets.
#pragma once

#include "crypto/publickey/KeyParts.h"
#include "crypto/symmetric/cipher/Cipher.h"
#include "crypto/symmetric/hash/HmacObject.h"

class EcIes {
public:
    static constexpr int kNoPublicKey = 1403;
    static constexpr int kNoPrivateKey = 1404;
    static constexpr int kNotInPieces = 1409;  // a key stream needs the whole message
    static constexpr int kNoPrimeCurve = 1410;
    static constexpr int kUnknownKdfHash = 1415;
    static constexpr int kUnknownMacHash = 1416;
    static constexpr int kUnknownMode = 1417;
    static constexpr int kBadMessage = 1418;

    enum class Mode { Aes, TripleDes, Xor };
    enum class Hash { Sha1, Sha224, Sha256, Sha384, Sha512, Ripemd160, Count };

    // Both sides need the same ones.
    struct Settings {
        Mode mode = Mode::Aes;      // both ciphers in CBC mode
        Hash kdfHash = Hash::Sha1;  // RIPEMD-160 is for the tag only
        Hash macHash = Hash::Sha1;
        int cipherKeyBits = 256;  // of AES
        int macKeyBits = 0;       // 0 for the length of the tag
        CipherPadding padding = CipherPadding::Pkcs5;
        bool counterFromOne = true;
        // The new public key counts for the derived keys, and the length of the shared data for the
        // tag.
        bool bindsEphemeralKey = true;
        std::string_view kdfSharedData, macSharedData;
        std::string_view iv;  // all zeros if empty
    };

    // Starts a message to the public part of the key, or for its private part.
    [[nodiscard]] int Init(const EcKeyParts& key, const Settings& settings, bool encrypt);

    [[nodiscard]] int EncryptUpdate(std::string_view data, ByteString& out);
    [[nodiscard]] int EncryptFinal(ByteString& out);
    [[nodiscard]] int DecryptUpdate(std::string_view data, ByteString& out);
    [[nodiscard]] int DecryptFinal(ByteString& out);
    // A whole message in the mode Xor.
    [[nodiscard]] int EncryptXor(std::string_view data, ByteString& out);

private:
    int StartWithNewKey(int cipherLength);
    int DeriveKeys(std::string_view ownScalar, const EcKeyParts& peer, int cipherLength);
    int StartCipher();
    int AppendTag(ByteString& out);
    int Encrypt(std::string_view data, bool isLast, ByteString& out);
    int TakePoint(std::string_view& data);
    int CipherKeyLength() const;
    int MacKeyLength() const;
    int PointLength() const { return 1 + 2 * CurveKeyLength(key_.curveId); }
    int TagLength() const;

    EcKeyParts key_;
    Mode mode_ = Mode::Aes;
    Hash kdfHash_ = Hash::Sha1, macHash_ = Hash::Sha1;
    int cipherKeyBits_ = 0, macKeyBits_ = 0;
    CipherPadding padding_ = CipherPadding::Pkcs5;
    bool counterFromOne_ = true, bindsEphemeralKey_ = true, isEncrypting_ = false;
    ByteString kdfSharedData_, macSharedData_, iv_;

    Cipher cipher_;
    HmacObject hmac_;
    SecretString cipherKey_;  // or the key stream of the mode Xor
    ByteString point_;        // the new public key, until it is written
    SecretString pending_;    // input that waits for more, or for the end
    bool hasKeys_ = false;    // for this message; without them nothing passes
};
