/*
 * Encrypts with ChaCha20 and authenticates the ciphertext with Poly1305 under a key made anew for
 * each message. The order of calls is Init, AddData if there is additional data, Encrypt or
 * Decrypt in pieces, then Finish. Finish only computes the tag; after Decrypt the caller has to
 * compare it. The header cipher is separate and shares no state with the message.
 */
#include "crypto/symmetric/stream/ChaCha20Poly1305.h"

#include <strings.h>

#include <algorithm>

#include "runtime/ByteOrder.h"
#include "runtime/Errors.h"

namespace {

// Long pieces pass both algorithms in parts that stay in the processor's nearest cache.
constexpr std::size_t kPart = 8192;

}  // namespace

int ChaCha20Poly1305::Init(const std::uint8_t* key, int keyLength, const std::uint8_t* nonce,
                           int nonceLength, TagForm form) {
    RETURN_IF_ERROR(cipher_.SetKey(key, keyLength, nonce, nonceLength));
    std::uint8_t firstBlock[64] = {};
    // Encrypting zeros gives the bare keystream. Its first 32 bytes become the Poly1305 key, and
    // using up all 64 makes the message start at block 1.
    cipher_.Crypt(firstBlock, firstBlock, sizeof firstBlock);
    authenticator_.SetKey(firstBlock);
    explicit_bzero(firstBlock, sizeof firstBlock);
    form_ = form;
    additionalLength_ = messageLength_ = 0;
    return 0;
}

void ChaCha20Poly1305::AddData(const std::uint8_t* data, std::size_t length) {
    additionalLength_ = length;
    authenticator_.Update(data, length);
    if (form_ == TagForm::Rfc8439) {
        authenticator_.Pad();
    }
}

void ChaCha20Poly1305::Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    messageLength_ += length;
    for (std::size_t done = 0; done < length; done += kPart) {
        const std::size_t part = std::min(kPart, length - done);
        cipher_.Crypt(in + done, out + done, part);
        authenticator_.Update(out + done, part);
    }
}

void ChaCha20Poly1305::Decrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    messageLength_ += length;
    for (std::size_t done = 0; done < length; done += kPart) {
        const std::size_t part = std::min(kPart, length - done);
        // The tag covers the ciphertext, so it is read before Crypt may overwrite it in place;
        // Encrypt has the opposite order for the same reason.
        authenticator_.Update(in + done, part);
        cipher_.Crypt(in + done, out + done, part);
    }
}

void ChaCha20Poly1305::Finish(std::uint8_t* tag) {
    if (form_ == TagForm::Rfc8439) {
        // A message of 20 bytes gets 12 zeros here. The lengths then fill one more block, so that
        // bytes cannot pass between additional data and message without changing the tag.
        authenticator_.Pad();
        std::uint8_t lengths[16];
        StoreLittle(lengths, additionalLength_);
        StoreLittle(lengths + 8, messageLength_);
        authenticator_.Update(lengths, sizeof lengths);
    }
    authenticator_.Finish(tag);
}

int ChaCha20Poly1305::SetHeaderKey(const std::uint8_t* key, int length, const std::uint8_t* nonce) {
    return header_.SetKey(key, length, nonce, 8);
}
