// Records under AES-GCM in TLS 1.2 (RFC 5288), and under both AEADs of TLS 1.3.
#include <array>

#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/aes/Gcm.h"
#include "crypto/symmetric/stream/ChaCha20Poly1305.h"
#include "net/tls/engine/TlsCipherState.h"
#include "net/tls/engine/TlsPrimitives.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr std::size_t kTagLength = 16;
using Nonce = std::array<std::uint8_t, 12>;

// ChaCha20Poly1305 with the operations of Gcm.
class KeyedChaCha {
public:
    // The key is kept because each record initializes the cipher anew. The length is ignored:
    // exactly 32 bytes are read from `key`.
    void SetKey(const std::uint8_t* key, int) { std::memcpy(key_, key, sizeof key_); }
    // Must come first for each record, and the additional data before any text, since the tag is
    // computed over them in that order.
    int Start(std::string_view nonce, std::string_view additionalData) {
        RETURN_IF_ERROR(aead_.Init(key_, sizeof key_, BytesOf(nonce),
                                   static_cast<int>(nonce.size()),
                                   ChaCha20Poly1305::TagForm::Rfc8439));
        aead_.AddData(BytesOf(additionalData), additionalData.size());
        return 0;
    }
    // Cannot fail; the result is there so that the templates below can treat this class and Gcm
    // alike.
    int Encrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        aead_.Encrypt(in, out, length);
        return 0;
    }
    int Decrypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        aead_.Decrypt(in, out, length);
        return 0;
    }
    int Finish(std::uint8_t* tag) {
        aead_.Finish(tag);
        return 0;
    }

private:
    std::uint8_t key_[32];
    ChaCha20Poly1305 aead_;
};

// The keyed cipher and the nonce that both versions of TLS share. An object serves one direction
// only, because sealing and opening would otherwise draw on the same record count and cipher
// state.
template <class Aead>
class AeadState : public TlsCipherState {
public:
    explicit AeadState(const RecordKeys& keys) {
        aead_.SetKey(BytesOf(keys.key), static_cast<int>(keys.key.size()));
        // A shorter IV leaves the zeros behind it in place. One of more than twelve bytes would
        // overrun the array.
        std::memcpy(fixedIv_.data(), keys.iv.data(), keys.iv.size());
    }

protected:
    // The IV of TLS 1.2 has four bytes, and zeros behind them.
    Nonce MakeAeadNonce(std::uint64_t number) const {
        Nonce nonce{};
        // The number fills the last eight bytes and the IV is XORed over all twelve. A four-byte
        // IV meets only zeros, so the nonce is that IV followed by the number. A full IV mixes
        // with it: a last byte of 5 and record 1 give 4.
        StoreBig(nonce.data() + nonce.size() - sizeof number, number);
        XorBytes(nonce.data(), fixedIv_.data(), nonce.size());
        return nonce;
    }

    // Of the bytes from `offset` on, the last ones are the tag.
    OpenedRecord OpenFrom(std::size_t offset, std::span<std::uint8_t> fragment, const Nonce& nonce,
                          std::string_view additionalData) {
        std::uint8_t* const text = fragment.data() + offset;
        // Callers must first make sure that offset and tag fit, or this subtraction wraps round to
        // a huge length.
        const std::size_t length = fragment.size() - offset - kTagLength;
        std::uint8_t tag[kTagLength];
        // The text is decrypted in place before the tags are compared, so its bytes mean nothing
        // unless `isAuthentic` is set. A failure of the cipher counts as a wrong tag and isn't
        // reported apart. The comparison takes the same time wherever the tags differ.
        const bool isAuthentic = aead_.Start(TextOf(nonce), additionalData) == 0 &&
                                 aead_.Decrypt(text, text, length) == 0 && aead_.Finish(tag) == 0 &&
                                 EqualConstantTime(tag, text + length, kTagLength);
        return {.isAuthentic = MaskOfBit(isAuthentic), .offset = offset, .length = length};
    }

    Wiped<Aead> aead_;
    Wiped<Nonce> fixedIv_{};
};

// A fragment is the eight-byte record number, the encrypted content and the tag, so 100 bytes of
// content take 8 + 100 + 16 = 124.
class Tls12GcmState final : public AeadState<Gcm> {
public:
    using AeadState::AeadState;

    std::size_t FragmentLength(std::size_t contentLength) const override {
        return kSequenceLength + contentLength + kTagLength;
    }

    int Seal(ContentType type, std::string_view content, std::uint8_t* fragment) override {
        // The number travels in the clear so that the peer can rebuild the nonce. It must be the
        // one that the nonce below is made from.
        StoreBig(fragment, sequence_);
        const Nonce nonce = MakeAeadNonce(sequence_);
        std::uint8_t header[kPseudoHeaderLength];
        // The authenticated length is that of the content alone, without the number and the tag;
        // Open subtracts both to get the same value.
        WritePseudoHeader(type, kTls12, content.size(), header);
        std::uint8_t* const text = fragment + kSequenceLength;
        RETURN_IF_ERROR(aead_.Start(TextOf(nonce), TextOf(header)));
        RETURN_IF_ERROR(aead_.Encrypt(BytesOf(content), text, content.size()));
        return aead_.Finish(text + content.size());
    }

    OpenedRecord Open(ContentType type, TlsVersion version,
                      std::span<std::uint8_t> fragment) override {
        // Exactly 24 bytes pass and mean empty content. The check also keeps the subtraction below
        // from wrapping.
        if (fragment.size() < kSequenceLength + kTagLength) {
            return {.isTooShortForTag = true};
        }
        std::uint8_t header[kPseudoHeaderLength];
        WritePseudoHeader(type, version, fragment.size() - kSequenceLength - kTagLength, header);
        // The nonce comes from the number that the peer sent, not from a count of our own.
        return OpenFrom(kSequenceLength, fragment,
                        MakeAeadNonce(LoadBig<std::uint64_t>(fragment.data())), TextOf(header));
    }
};

// Here the nonce is never sent: both sides count records. The true content type is encrypted
// behind the content as one more byte, so 100 bytes take 100 + 1 + 16 = 117.
template <class Aead>
class Tls13State final : public AeadState<Aead> {
public:
    using AeadState<Aead>::AeadState;

    std::size_t FragmentLength(std::size_t contentLength) const override {
        return contentLength + 1 + kTagLength;
    }

    int Seal(ContentType type, std::string_view content, std::uint8_t* fragment) override {
        std::uint8_t header[kRecordHeaderLength];
        // Outwardly each record is application data of TLS 1.2. The header is authenticated, so
        // its length must already include type byte and tag.
        WriteRecordHeader(ContentType::ApplicationData, kTls12, FragmentLength(content.size()),
                          header);
        const auto innerType = static_cast<std::uint8_t>(type);
        Aead& aead = this->aead_;
        // The count moves on even if a later step fails, so a nonce isn't used twice under one
        // key.
        RETURN_IF_ERROR(aead.Start(TextOf(this->MakeAeadNonce(this->sequence_++)), TextOf(header)));
        RETURN_IF_ERROR(aead.Encrypt(BytesOf(content), fragment, content.size()));
        // Continues the same stream as the content, so one tag covers both.
        RETURN_IF_ERROR(aead.Encrypt(&innerType, fragment + content.size(), 1));
        return aead.Finish(fragment + content.size() + 1);
    }

    OpenedRecord Open(ContentType type, TlsVersion version,
                      std::span<std::uint8_t> fragment) override {
        // One byte beyond the tag is the least, since even empty content has its type.
        if (fragment.size() <= kTagLength) {
            return {.isTooShortForTag = true};
        }
        std::uint8_t header[kRecordHeaderLength];
        WriteRecordHeader(type, version, fragment.size(), header);
        // The header is rebuilt from the values as received, because the peer authenticated those.
        // The resulting length still counts the inner type byte.
        return this->OpenFrom(0, fragment, this->MakeAeadNonce(this->sequence_++), TextOf(header));
    }
};

}  // namespace

std::unique_ptr<TlsCipherState> MakeAeadState(RecordProtection protection, const RecordKeys& keys) {
    switch (protection) {
        case RecordProtection::Tls12Gcm:
            return std::make_unique<Tls12GcmState>(keys);
        case RecordProtection::Tls13Gcm:
            return std::make_unique<Tls13State<Gcm>>(keys);
        case RecordProtection::Tls13ChaCha:
            return std::make_unique<Tls13State<KeyedChaCha>>(keys);
        // These protections are no AEADs and get null. Listing them instead of a default lets
        // compilers warn when a value is added.
        case RecordProtection::Rc4Md5:
        case RecordProtection::Rc4Sha1:
        case RecordProtection::CbcSha1:
        case RecordProtection::CbcSha256:
        case RecordProtection::CbcSha384:
            break;
    }
    return nullptr;
}
