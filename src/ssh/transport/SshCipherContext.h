// The cipher and the MAC of one direction of a connection. Until Setup, packets pass in the clear.
//
// A packet here is all that RFC 4253, section 6, puts before the MAC: length, padding length,
// payload and padding.
#pragma once

#include <cstdint>
#include <string_view>

#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/aes/Gcm.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "crypto/symmetric/stream/ChaCha20Poly1305.h"
#include "runtime/SecretString.h"
#include "ssh/transport/SshAlgorithms.h"

// What a key exchange gives one direction.
struct SshDirectionKeys {
    const SshCipherAlgorithm* cipher = nullptr;
    const SshMacAlgorithm* mac = nullptr;  // null with an AEAD
    const SshCompressionAlgorithm* compression = nullptr;
    SecretString iv, key, macKey;
};

class SshCipherContext {
public:
    enum class Direction : std::uint8_t { Encrypt, Decrypt };
    static constexpr Failure kMacMismatch{1015, "SSH packet verification failed: HMAC mismatch"};

    // 1006 when the cipher refuses key or IV.
    [[nodiscard]] int Setup(const SshDirectionKeys& keys, Direction direction);

    bool IsActive() const { return algorithm_ != nullptr; }
    bool IsAead() const { return IsActive() && algorithm_->IsAead(); }
    const SshMacAlgorithm* Mac() const { return mac_; }
    std::size_t BlockSize() const;
    // Of the MAC or the tag.
    std::size_t TrailerSize() const;
    // Whether the length field stands outside the blocks.
    bool KeepsLengthApart() const { return IsAead() || (mac_ != nullptr && mac_->encryptThenMac); }

    // Whether a stranger who changes a block chooses the length that the next one decrypts to, and
    // so learns bytes of the text from what is made of it.
    bool HasExposedLength() const {
        return IsActive() && algorithm_->kind == Kind::Cbc && !KeepsLengthApart();
    }

    // Appends the packet as it travels.
    [[nodiscard]] int Encrypt(std::uint32_t sequence, std::string_view packet, ByteString& output);

    // Reading takes two steps. The first HeadSize bytes give the start of `packet`, which holds the
    // length; the body is all the rest, with the trailer. Nothing of a packet that fails may be
    // used.
    std::size_t HeadSize() const { return KeepsLengthApart() || !IsActive() ? 4 : BlockSize(); }
    [[nodiscard]] int DecryptHead(std::uint32_t sequence, std::string_view head,
                                  ByteString& packet);
    // Null, or what is wrong.
    const Failure* Decrypt(std::uint32_t sequence, std::string_view body, ByteString& packet);

private:
    using Kind = SshCipherAlgorithm::Kind;
    static constexpr std::size_t kTagSize = 16;

    int StartCipher(const SshDirectionKeys& keys, Direction direction);
    bool FitsBlocks(std::size_t bodySize) const;
    int Crypt(std::string_view bytes, ByteString& output);
    int ComputeMac(std::uint32_t sequence, std::string_view first, std::string_view second);
    int CryptLength(std::uint32_t sequence, std::uint8_t* length);
    int CryptAead(Direction direction, std::uint32_t sequence, std::string_view bytes,
                  ByteString& output, std::uint8_t* tag);

    const SshCipherAlgorithm* algorithm_ = nullptr;
    const SshMacAlgorithm* mac_ = nullptr;
    Cipher cipher_;
    HmacObject hmac_;
    Wiped<Gcm> gcm_{};
    Wiped<ChaCha20Poly1305> chaCha_{};
    SecretString chaChaKey_;
    SecretString gcmIv_;
    std::uint8_t wireLength_[4] = {};  // of the packet at hand, as the tag covers it
};
