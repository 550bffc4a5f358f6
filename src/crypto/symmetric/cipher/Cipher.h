// One object for every symmetric cipher. Choose an algorithm, set key and IV, call InitEncrypt or
// InitDecrypt, then pass data: Update takes what it can without ending the message, Transform ends
// it, with padding or tag. Results are appended to the output; failures are codes without a text,
// which the owner has (CipherErrors.h).
//
// A key and its tables are kept from message to message. All secrets are wiped by the destructor.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "crypto/symmetric/cipher/CipherEngines.h"
#include "runtime/SecretString.h"

enum class CipherMode { Cbc = 1, Ecb, Ofb, Cfb, CbcCts, Gcm, Ctr };

enum class CipherPadding { None = 1, Pkcs5, Zeros, AnsiX923, Iso10126 };

class Cipher {
public:
    Cipher();  // AES with 256 bits, CBC, no padding
    ~Cipher();
    Cipher(const Cipher&) = delete;
    Cipher& operator=(const Cipher&) = delete;

    // Sets the defaults of the algorithm: sizes, mode and padding. Stream ciphers leave the mode.
    [[nodiscard]] int SetAlgorithm(CipherId id);
    // Without regard to case or to blanks at the ends.
    [[nodiscard]] int SetAlgorithmByName(std::string_view name);
    CipherId Algorithm() const { return algorithm_; }
    bool IsStream() const;

    [[nodiscard]] int CheckKeySize(std::int64_t bits) const;
    // For the IV and for the block length, since an IV is one block.
    [[nodiscard]] int CheckIvSize(std::int64_t bits) const;
    [[nodiscard]] int SetKeyBits(int bits);
    int KeyBits() const { return keyBits_; }
    [[nodiscard]] int SetBlockBits(int bits);
    int BlockBits() const { return blockBits_; }

    // Key and IV count from the next initialisation on. ECB ignores the IV.
    [[nodiscard]] int SetKey(const void* bytes, int length);
    const ByteString& GetKey() const { return key_; }
    [[nodiscard]] int SetIv(const void* bytes, int length);
    const ByteString& GetIv() const { return iv_; }
    // AES-GCM takes 96 to 128 in steps of 8.
    [[nodiscard]] int SetTagBits(int bits);
    // The tag of the message encrypted last.
    const ByteString& GetTag() const { return tag; }

    // Starts a message. The SSH form of ChaCha20-Poly1305 has a tag over the plain bytes alone.
    [[nodiscard]] int InitEncrypt(bool sshTagForm = false) { return Init(true, sshTagForm); }
    [[nodiscard]] int InitDecrypt(bool sshTagForm = false) { return Init(false, sshTagForm); }
    [[nodiscard]] int StartEncrypt(const void* key, int keyLength, const void* iv, int ivLength);
    [[nodiscard]] int StartDecrypt(const void* key, int keyLength, const void* iv, int ivLength);

    // Reports in `length` how many bytes it has taken: whole blocks, except in OFB, CFB and stream
    // ciphers. OFB and CFB start a new block with every call.
    [[nodiscard]] int Update(const void* data, int& length, ByteString& output);
    // The last piece of a message, or all of it. A wrong or missing tag empties the whole output.
    // Padding is taken off the end of the output, where the last byte alone says how much there is:
    // with PKCS#5, 1 to a block. So one wrong key in sixteen passes for the right one.
    [[nodiscard]] int Transform(const void* data, int length, ByteString& output);

    // One block, or any number of bytes for a stream cipher, outside every mode.
    [[nodiscard]] int EncryptBlock(const void* in, void* out, int length);
    [[nodiscard]] int DecryptBlock(const void* in, void* out, int length);

    // Takes over the settings and the message under way, but not the tag and what belongs to it.
    [[nodiscard]] int CopyFrom(const Cipher& source);

    CipherMode mode = CipherMode::Cbc;
    CipherPadding padding = CipherPadding::None;
    int feedbackBits = 128;  // 8 chooses the forms of OFB and CFB that work byte by byte
    // What an AEAD covers besides the message; set it before the initialisation.
    ByteString additionalData;
    // Written when a message has been encrypted. To decrypt, set it to the tag that came with it.
    ByteString tag;

private:
    using Bytes = std::span<const std::uint8_t>;

    // What the engine was made for.
    struct Schedule {
        const CipherRow* row = nullptr;
        int blockBits = 0;
        KeySchedule direction = KeySchedule::Forward;

        bool operator==(const Schedule&) const = default;
    };

    int Init(bool encrypting, bool sshTagForm);
    int StartStream(bool sshTagForm);
    Schedule NeededSchedule() const;
    int PrepareBlocks();
    int CryptBlock(const void* in, void* out, int length, bool encrypting);

    int ProcessStream(Bytes data, bool isLast, ByteString& output);
    int FinishTag(ByteString& output);

    // Modes and paddings (CipherModes.cpp).
    int ProcessBlocksByMode(Bytes data, ByteString& output);
    int RunMode(CipherMode which, Bytes data, ByteString& output);
    int ProcessCts(Bytes data, ByteString& output);
    int FinishCts(Bytes data, ByteString& output);
    int EncryptPadded(Bytes data, ByteString& output);
    int DecryptPadded(Bytes data, ByteString& output);
    int RemovePadding(ByteString& output);

    std::size_t BlockLength() const { return static_cast<std::size_t>(blockBits_) / 8; }
    bool IsFeedbackMode() const { return mode == CipherMode::Ofb || mode == CipherMode::Cfb; }

    const CipherRow* row_ = nullptr;  // null for an unknown id
    CipherId algorithm_;
    int keyBits_ = 0;
    int blockBits_ = 0;
    int tagBits_ = 0;
    bool encrypting_ = true;
    bool keyChanged_ = false;
    bool hasBlocks_ = false;  // some of this message has gone through a mode
    Schedule schedule_;
    SecretString key_;
    ByteString iv_;
    SecretString register_;    // carries the modes from call to call
    SecretString ctsPending_;  // the end of the message so far
    SecretString keystream_;
    CipherState state_;
};
