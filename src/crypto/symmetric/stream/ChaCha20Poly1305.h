// The AEAD of ChaCha20 and Poly1305: RFC 8439, and the form of SSH packets.
#pragma once

#include <cstddef>
#include <cstdint>

#include "crypto/symmetric/stream/ChaCha20.h"
#include "crypto/symmetric/stream/Poly1305.h"

class ChaCha20Poly1305 {
public:
    static constexpr int kTagLength = Poly1305::kTagLength;

    // What the tag covers: in SSH the plain bytes, else also padding and the two lengths.
    enum class TagForm { Rfc8439, Ssh };

    // Starts a message. 3001 unless the key has 32 bytes, 3000 unless the nonce has 8 or 12.
    [[nodiscard]] int Init(const std::uint8_t* key, int keyLength, const std::uint8_t* nonce,
                           int nonceLength, TagForm form);
    // The additional data, in one call before the message.
    void AddData(const std::uint8_t* data, std::size_t length);
    void Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    void Decrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length);
    void Finish(std::uint8_t* tag);

    // SSH encrypts the length of a packet with a key of its own, so that it can be read before the
    // packet is there. The nonce is the packet's number.
    [[nodiscard]] int SetHeaderKey(const std::uint8_t* key, int length, const std::uint8_t* nonce);
    void CryptLength(std::uint8_t* length) { header_.Crypt(length, length, 4); }

private:
    ChaCha20 cipher_;
    ChaCha20 header_;
    Poly1305 authenticator_;
    TagForm form_;
    std::uint64_t additionalLength_;
    std::uint64_t messageLength_;
};
