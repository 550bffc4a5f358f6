/*
 * Encrypts, decrypts and authenticates the packets of one direction in three layouts: a MAC over
 * the clear packet, a MAC over the encrypted one, and an AEAD tag. Encrypt does a whole packet in
 * one call, while reading calls DecryptHead and then Decrypt with the same sequence number and
 * buffer. Cipher state, GCM counter and the saved length field carry over between calls, so
 * packets must pass through in the order in which they travel.
 */
#include "ssh/transport/SshCipherContext.h"

#include "crypto/symmetric/ConstantTime.h"
#include "runtime/ByteOrder.h"
#include "ssh/SshProtocol.h"

namespace {

constexpr Failure kNotDecrypted{1015, "Packet Decryption failed: 0x0"};
constexpr Failure kMacNotComputed{1015, "Could not calculate HMAC on received packet"};
constexpr int kChaChaKeySize = 32;

}  // namespace

// The algorithm must be in place before StartCipher, which reads it without a null check. Whatever
// goes wrong there is reported as kSshBadKey.
int SshCipherContext::Setup(const SshDirectionKeys& keys, Direction direction) {
    algorithm_ = keys.cipher;
    mac_ = keys.mac;
    if (mac_ != nullptr) {
        hmac_.Init(FindHashAlgorithmId(mac_->hash), keys.macKey.Data(), keys.macKey.Length());
    }
    return StartCipher(keys, direction) == 0 ? 0 : kSshBadKey;
}

// ChaCha20 only stores its key, as each packet takes its nonce from the sequence number, and GCM
// also keeps the IV to count it up. The other ciphers start one stream that runs on across
// packets.
int SshCipherContext::StartCipher(const SshDirectionKeys& keys, Direction direction) {
    if (algorithm_->kind == Kind::ChaCha) {
        return chaChaKey_.Replace(keys.key.View());
    }
    if (algorithm_->kind == Kind::Gcm) {
        gcm_.SetKey(keys.key.Bytes(), keys.key.Length());
        return gcmIv_.Replace(keys.iv.View());
    }
    RETURN_IF_ERROR(cipher_.SetAlgorithm(algorithm_->id));
    cipher_.mode = algorithm_->kind == Kind::Ctr ? CipherMode::Ctr : CipherMode::Cbc;
    // SSH packets bring their own padding, so the cipher must neither add nor strip any.
    cipher_.padding = CipherPadding::None;
    const auto start =
        direction == Direction::Encrypt ? &Cipher::StartEncrypt : &Cipher::StartDecrypt;
    RETURN_IF_ERROR(
        (cipher_.*start)(keys.key.Data(), keys.key.Length(), keys.iv.Data(), keys.iv.Length()));
    // Encrypting zeros yields the key stream itself, here thrown away to move RC4 past its first
    // 1536 bytes for arcfour128 and arcfour256. The other rows discard 0 bytes, which makes this
    // an empty run.
    SecretString discarded;
    return Crypt(std::string(static_cast<std::size_t>(algorithm_->discardedBytes), '\0'),
                 discarded);
}

std::size_t SshCipherContext::BlockSize() const {
    return IsActive() ? static_cast<std::size_t>(algorithm_->blockLength) : 8;
}

std::size_t SshCipherContext::TrailerSize() const {
    if (IsAead()) {
        return kTagSize;
    }
    return mac_ == nullptr ? 0 : static_cast<std::size_t>(mac_->macLength);
}

// The body must be no shorter than the trailer, since the subtraction is unsigned. With AES and a
// 32-byte MAC, a body of 64 leaves 32 bytes, two whole blocks.
bool SshCipherContext::FitsBlocks(std::size_t bodySize) const {
    const bool takesAnyLength =
        !IsActive() || algorithm_->kind == Kind::Stream || algorithm_->kind == Kind::ChaCha;
    return takesAnyLength || (bodySize - TrailerSize()) % BlockSize() == 0;
}

int SshCipherContext::Crypt(std::string_view bytes, ByteString& output) {
    int length = static_cast<int>(bytes.size());
    return IsActive() ? cipher_.Update(bytes.data(), length, output) : output.Append(bytes);
}

// Takes the data in two pieces so that a clear length and an encrypted body need not be joined
// first. The result stays in hmac_.digest until the caller sends or compares it.
int SshCipherContext::ComputeMac(std::uint32_t sequence, std::string_view first,
                                 std::string_view second) {
    char number[4];
    StoreBig(number, sequence);
    RETURN_IF_ERROR(hmac_.Update(number, sizeof number));
    RETURN_IF_ERROR(hmac_.Update(first.data(), std::ssize(first)));
    RETURN_IF_ERROR(hmac_.Update(second.data(), std::ssize(second)));
    return hmac_.Final();
}

// Only ChaCha20 hides a length that stands apart.
int SshCipherContext::CryptLength(std::uint32_t sequence, std::uint8_t* length) {
    if (algorithm_->kind == Kind::ChaCha) {
        std::uint8_t nonce[8];
        StoreBig<std::uint64_t>(nonce, sequence);
        // The second half of the 64-byte key serves the length field alone; CryptAead uses the
        // first half.
        RETURN_IF_ERROR(
            chaCha_.SetHeaderKey(chaChaKey_.Bytes() + kChaChaKeySize, kChaChaKeySize, nonce));
        chaCha_.CryptLength(length);
    }
    return 0;
}

// Appends the result to the output and writes the tag, which the caller sends or compares.
// wireLength_ must already hold the length as it travels, because the tag covers it.
int SshCipherContext::CryptAead(Direction direction, std::uint32_t sequence, std::string_view bytes,
                                ByteString& output, std::uint8_t* tag) {
    const int start = output.Length();
    RETURN_IF_ERROR(output.SetLength(start + std::ssize(bytes)));
    const auto* in = reinterpret_cast<const std::uint8_t*>(bytes.data());
    // Taken only after SetLength, as growing the buffer may move it.
    std::uint8_t* out = output.Bytes() + start;
    const bool encrypts = direction == Direction::Encrypt;
    if (algorithm_->kind == Kind::Gcm) {
        RETURN_IF_ERROR(gcm_.Start(gcmIv_.View(), {reinterpret_cast<char*>(wireLength_), 4}));
        // The first 4 bytes of the 12-byte IV stay fixed and the other 8 are a big-endian counter,
        // raised once per packet so that no nonce follows itself: after 5 the next packet uses 6.
        char* counter = gcmIv_.Data() + 4;
        StoreBig(counter, LoadBig<std::uint64_t>(counter) + 1);
        RETURN_IF_ERROR(encrypts ? gcm_.Encrypt(in, out, bytes.size())
                                 : gcm_.Decrypt(in, out, bytes.size()));
        return gcm_.Finish(tag);
    }
    std::uint8_t nonce[8];
    StoreBig<std::uint64_t>(nonce, sequence);
    RETURN_IF_ERROR(chaCha_.Init(chaChaKey_.Bytes(), kChaChaKeySize, nonce, sizeof nonce,
                                 ChaCha20Poly1305::TagForm::Ssh));
    chaCha_.AddData(wireLength_, 4);
    encrypts ? chaCha_.Encrypt(in, out, bytes.size()) : chaCha_.Decrypt(in, out, bytes.size());
    chaCha_.Finish(tag);
    return 0;
}

int SshCipherContext::Encrypt(std::uint32_t sequence, std::string_view packet, ByteString& output) {
    if (IsAead()) {
        std::uint8_t tag[kTagSize];
        std::memcpy(wireLength_, packet.data(), 4);
        RETURN_IF_ERROR(CryptLength(sequence, wireLength_));
        RETURN_IF_ERROR(output.Append(wireLength_, 4));
        RETURN_IF_ERROR(CryptAead(Direction::Encrypt, sequence, packet.substr(4), output, tag));
        return output.Append(tag, sizeof tag);
    }
    const auto start = static_cast<std::size_t>(output.Length());
    const std::size_t clearSize = KeepsLengthApart() ? 4 : 0;
    RETURN_IF_ERROR(output.Append(packet.substr(0, clearSize)));
    RETURN_IF_ERROR(Crypt(packet.substr(clearSize), output));
    if (mac_ == nullptr) {
        return 0;
    }
    // Encrypt-then-MAC covers the clear length and the encrypted rest, cut from `start` because
    // the output may already hold earlier packets. Otherwise the MAC covers the packet before
    // encryption.
    RETURN_IF_ERROR(
        ComputeMac(sequence, mac_->encryptThenMac ? output.View().substr(start) : packet, {}));
    return output.Append(hmac_.digest.Data(), mac_->macLength);
}

int SshCipherContext::DecryptHead(std::uint32_t sequence, std::string_view head,
                                  ByteString& packet) {
    RETURN_IF_ERROR(packet.SetLength(0));
    if (!KeepsLengthApart()) {
        return Crypt(head, packet);
    }
    // Saved before CryptLength changes the copy in the packet, since the tag covers the length as
    // received.
    std::memcpy(wireLength_, head.data(), 4);
    RETURN_IF_ERROR(packet.Append(head));
    return CryptLength(sequence, packet.Bytes());
}

const Failure* SshCipherContext::Decrypt(std::uint32_t sequence, std::string_view body,
                                         ByteString& packet) {
    if (!FitsBlocks(body.size())) {
        return &kNotDecrypted;
    }
    const std::string_view trailer = body.substr(body.size() - TrailerSize());
    body.remove_suffix(trailer.size());
    if (IsAead()) {
        std::uint8_t tag[kTagSize];
        const bool isGenuine = CryptAead(Direction::Decrypt, sequence, body, packet, tag) == 0 &&
                               EqualConstantTime(tag, trailer.data(), sizeof tag);
        return isGenuine ? nullptr : &kNotDecrypted;
    }
    // With encrypt-then-MAC the body stays encrypted until its MAC has matched; otherwise it must
    // be decrypted first, as the MAC covers the clear text.
    const bool checksFirst = KeepsLengthApart();
    if (!checksFirst && Crypt(body, packet) != 0) {
        return &kNotDecrypted;
    }
    if (mac_ != nullptr) {
        // For encrypt-then-MAC the packet so far is just the 4-byte length from DecryptHead, so
        // the encrypted body follows as the second piece.
        if (ComputeMac(sequence, packet.View(), checksFirst ? body : std::string_view()) != 0) {
            return &kMacNotComputed;
        }
        if (!EqualConstantTime(hmac_.digest.Data(), trailer.data(), trailer.size())) {
            return &kMacMismatch;
        }
    }
    return checksFirst && Crypt(body, packet) != 0 ? &kNotDecrypted : nullptr;
}
