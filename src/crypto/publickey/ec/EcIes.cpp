/*
 * Encrypts messages to the holder of a NIST curve key and decrypts them, with keys that follow
 * from an agreement. Init stores the settings; both directions meet in DeriveKeys, which turns the
 * agreed secret into a cipher key and a MAC key and then sets hasKeys_. Encryption in CBC mode
 * gets there during Init, decryption when the sender's point has arrived, and the mode Xor when
 * the whole message is known, as its key stream is as long as the message. The tag covers the
 * encrypted bytes, so decryption can check it before it looks at the padding.
 */
#include "crypto/publickey/ec/EcIes.h"

#include <iterator>

#include "crypto/publickey/ec/Ecdsa.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/hash/HashState.h"
#include "crypto/symmetric/kdf/IesKdf.h"

namespace {

// The algorithms of HashObject, in the order of EcIes::Hash.
constexpr int kHashAlgorithms[] = {0, 3, 2, 7, 4, 8};
// A hash added to the enumeration without an entry here stops the compilation.
static_assert(std::size(kHashAlgorithms) == static_cast<std::size_t>(EcIes::Hash::Count));
// Three DES keys of 8 bytes, parity bits included.
constexpr int kTripleDesKeyBits = 192;
// The first byte of an encoded point whose X and Y both follow in full; with 32 bytes for each,
// the point has 65.
constexpr char kUncompressed = 4;

// Gives -1 for Count and whatever lies beyond it. A negative number becomes a huge index in the
// cast and ends there too.
int AlgorithmOf(EcIes::Hash hash) {
    const auto index = static_cast<std::size_t>(hash);
    return index < std::size(kHashAlgorithms) ? kHashAlgorithms[index] : -1;
}

}  // namespace

int EcIes::Init(const EcKeyParts& key, const Settings& settings, bool encrypt) {
    hasKeys_ = false;
    if (!IsPrimeCurve(key.curveId)) {
        return kNoPrimeCurve;
    }
    if (encrypt ? !key.HasPublicKey() : !key.HasPrivateKey()) {
        return encrypt ? kNoPublicKey : kNoPrivateKey;
    }
    if (AlgorithmOf(settings.macHash) < 0) {
        return kUnknownMacHash;
    }
    // The private part is copied for decryption only; encrypting needs no more than the public
    // point.
    RETURN_IF_ERROR(key_.CopyFrom(key, !encrypt));
    mode_ = settings.mode;
    kdfHash_ = settings.kdfHash;
    macHash_ = settings.macHash;
    cipherKeyBits_ = settings.cipherKeyBits;
    macKeyBits_ = settings.macKeyBits;
    padding_ = settings.padding;
    counterFromOne_ = settings.counterFromOne;
    bindsEphemeralKey_ = settings.bindsEphemeralKey;
    RETURN_IF_ERROR(kdfSharedData_.Assign(settings.kdfSharedData));
    RETURN_IF_ERROR(macSharedData_.Assign(settings.macSharedData));
    RETURN_IF_ERROR(iv_.Assign(settings.iv));
    isEncrypting_ = encrypt;
    // Decryption leaves the sender's point here, and a message given up halfway leaves input in
    // pending_.
    point_.Clear();
    pending_.Wipe();
    // Decryption must wait for the sender's point, and Xor for the length of the message.
    // Otherwise the new key pair and both derived keys are made here, before any data.
    return encrypt && mode_ != Mode::Xor ? StartWithNewKey(CipherKeyLength()) : 0;
}

// For Triple DES cipherKeyBits_ is ignored: the key has 192 / 8 = 24 bytes, where AES with 256
// bits has 32.
int EcIes::CipherKeyLength() const {
    return (mode_ == Mode::TripleDes ? kTripleDesKeyBits : cipherKeyBits_) / 8;
}

int EcIes::TagLength() const {
    return HashDigestLength(AlgorithmOf(macHash_));
}

// Without a size of its own the MAC key is as long as the tag, so 20 bytes with SHA-1.
int EcIes::MacKeyLength() const {
    return macKeyBits_ > 0 ? macKeyBits_ / 8 : TagLength();
}

// The point has to be in point_ before DeriveKeys runs, which reads it there if the new key is
// bound. The scalar of the new pair is needed in this function alone; the receiver works with the
// point and its own scalar.
int EcIes::StartWithNewKey(int cipherLength) {
    EcKeyParts ephemeral;
    RETURN_IF_ERROR(ephemeral.GenerateKey(key_.curveId));
    RETURN_IF_ERROR(ephemeral.EncodePublicPoint(false, point_));
    return DeriveKeys(ephemeral.D.View(), key_, cipherLength);
}

// Sender and receiver each pass their own scalar and the other's public part, and the agreement
// gives both the same secret. An unusable KDF hash shows here: for a sender in CBC mode during
// Init, for a receiver once the point is whole.
int EcIes::DeriveKeys(std::string_view ownScalar, const EcKeyParts& peer, int cipherLength) {
    const int kdfAlgorithm = kdfHash_ == Hash::Ripemd160 ? -1 : AlgorithmOf(kdfHash_);
    if (kdfAlgorithm < 0) {
        return kUnknownKdfHash;
    }
    if (mode_ > Mode::Xor || cipherLength < 0) {
        return kUnknownMode;
    }
    SecretString secret, input, derived;
    RETURN_IF_ERROR(EcdhComputeSharedSecret(ownScalar, peer, secret));
    RETURN_IF_ERROR(input.AppendAll({bindsEphemeralKey_ ? point_.View() : "", secret.View()}));
    RETURN_IF_ERROR(KdfCounter(input.View(), kdfSharedData_.View(), kdfAlgorithm,
                               cipherLength + MacKeyLength(), counterFromOne_, derived));
    // A key stream comes last if the new key is bound, so that the MAC key doesn't depend on the
    // length of the message.
    const bool macKeyFirst = mode_ == Mode::Xor && bindsEphemeralKey_;
    // AES with 256 bits and a SHA-1 tag derive 52 bytes, 0 to 31 for the cipher and 32 to 51 for
    // the MAC. Xor with a message of 100 bytes derives 120: if the new key is bound, the MAC key
    // is 0 to 19 and the key stream 20 to 119; if not, the stream is 0 to 99 and the MAC key 100
    // to 119.
    const char* macKey = derived.Data() + (macKeyFirst ? 0 : cipherLength);
    hmac_.Init(AlgorithmOf(macHash_), macKey, MacKeyLength());
    const auto keyStart = static_cast<std::size_t>(macKeyFirst ? MacKeyLength() : 0);
    RETURN_IF_ERROR(cipherKey_.Replace(
        derived.View().substr(keyStart, static_cast<std::size_t>(cipherLength))));
    if (mode_ != Mode::Xor) {
        RETURN_IF_ERROR(StartCipher());
    }
    // Set last, so that a failed step above leaves it off.
    hasKeys_ = true;
    return 0;
}

int EcIes::StartCipher() {
    RETURN_IF_ERROR(cipher_.SetAlgorithm(mode_ == Mode::Aes ? CipherId::Aes : CipherId::TripleDes));
    cipher_.mode = CipherMode::Cbc;
    cipher_.padding = padding_;
    RETURN_IF_ERROR(cipher_.SetKeyBits(8 * cipherKey_.Length()));
    // One block, so 16 bytes for AES and 8 for Triple DES; the algorithm has to be set before.
    // Init assigns iv_ anew, so that a filled-in one doesn't carry over to the next message.
    if (iv_.IsEmpty()) {
        RETURN_IF_ERROR(iv_.Resize(cipher_.BlockBits() / 8));
    }
    return isEncrypting_ ? cipher_.StartEncrypt(cipherKey_.Data(), cipherKey_.Length(), iv_.Data(),
                                                iv_.Length())
                         : cipher_.StartDecrypt(cipherKey_.Data(), cipherKey_.Length(), iv_.Data(),
                                                iv_.Length());
}

int EcIes::Encrypt(std::string_view data, bool isLast, ByteString& out) {
    if (!isEncrypting_ || mode_ == Mode::Xor) {
        return kNotInPieces;
    }
    if (!hasKeys_) {
        return kNoPublicKey;
    }
    // The point leads the message and goes out once: it is empty after the first call, which
    // writes it even if there are no data.
    RETURN_IF_ERROR(out.AppendString(point_));
    point_.Clear();
    RETURN_IF_ERROR(pending_.Append(data));
    // Kept apart from `out`, which may hold earlier pieces, so that the HMAC gets just the new
    // bytes.
    ByteString encrypted;
    int length = pending_.Length();
    if (isLast) {
        RETURN_IF_ERROR(cipher_.Transform(pending_.Data(), length, encrypted));
    } else {
        RETURN_IF_ERROR(cipher_.Update(pending_.Data(), length, encrypted));
    }
    // What Update left over waits for the next call; the last call leaves nothing.
    RETURN_IF_ERROR(pending_.Replace(pending_.View().substr(static_cast<std::size_t>(length))));
    RETURN_IF_ERROR(hmac_.Update(encrypted.Data(), encrypted.Length()));
    return out.AppendString(encrypted);
}

int EcIes::EncryptUpdate(std::string_view data, ByteString& out) {
    return Encrypt(data, false, out);
}

// The tag must come after the last block, which it covers too. The next message needs another
// Init, which makes a new point and new keys.
int EcIes::EncryptFinal(ByteString& out) {
    RETURN_IF_ERROR(Encrypt({}, true, out));
    return AppendTag(out);
}

int EcIes::AppendTag(ByteString& out) {
    return IesMacFinish(hmac_, macSharedData_.View(), bindsEphemeralKey_, out);
}

int EcIes::EncryptXor(std::string_view data, ByteString& out) {
    // The limit keeps the length within an int and leaves room for the point, the MAC key and the
    // tag.
    if (!isEncrypting_ || mode_ != Mode::Xor || data.size() > ByteString::kMaxLength / 2) {
        return kUnknownMode;
    }
    // Each call makes new keys, since a key stream used twice would give away the XOR of two
    // messages.
    RETURN_IF_ERROR(StartWithNewKey(static_cast<int>(data.size())));
    // The key stream turns into the encrypted data in place, and that is what the HMAC and `out`
    // get below.
    for (std::size_t i = 0; i < data.size(); i++) {
        cipherKey_.Data()[i] ^= data[i];
    }
    RETURN_IF_ERROR(hmac_.Update(cipherKey_.Data(), cipherKey_.Length()));
    RETURN_IF_ERROR(out.AppendString(point_));
    RETURN_IF_ERROR(out.AppendString(cipherKey_));
    return AppendTag(out);
}

// Collects the sender's point, and derives the keys once it is whole.
int EcIes::TakePoint(std::string_view& data) {
    // With coordinates of 32 bytes the point needs 65. Of pieces with 40 and 100 bytes, the first
    // is used up and the second gives 25; `data` then goes back to DecryptUpdate with the other
    // 75.
    const std::size_t missing = static_cast<std::size_t>(PointLength() - point_.Length());
    const std::string_view part = data.substr(0, missing);
    RETURN_IF_ERROR(point_.Append(part));
    data.remove_prefix(part.size());
    // Checked as soon as there is one byte. It stays in point_, so that further pieces of this
    // message are refused too.
    if (!point_.IsEmpty() && point_.CharAt(0) != kUncompressed) {
        return kBadMessage;
    }
    if (point_.Length() < PointLength()) {
        return 0;
    }
    // The message doesn't name its curve; the point is read as one of the receiver's.
    EcKeyParts sender;
    sender.curveId = key_.curveId;
    RETURN_IF_ERROR(sender.DecodePublicPoint(point_.View()));
    return DeriveKeys(key_.D.View(), sender, CipherKeyLength());
}

int EcIes::DecryptUpdate(std::string_view data, ByteString& out) {
    if (isEncrypting_ || mode_ == Mode::Xor) {
        return kNotInPieces;
    }
    if (!hasKeys_) {
        RETURN_IF_ERROR(TakePoint(data));
    }
    if (!hasKeys_) {
        return 0;
    }
    RETURN_IF_ERROR(pending_.Append(data));
    // The end may be the tag, and the block before it has the padding.
    const int held = TagLength() + cipher_.BlockBits() / 8;
    // With a SHA-1 tag and AES, 20 + 16 = 36 bytes are held back, so that of 100 pending ones up
    // to 64 pass.
    int length = pending_.Length() - held;
    if (length <= 0) {
        return 0;
    }
    // Update goes before the HMAC because it may take less than `length` and then says so there;
    // the HMAC and the cut below must cover the same bytes.
    RETURN_IF_ERROR(cipher_.Update(pending_.Data(), length, out));
    RETURN_IF_ERROR(hmac_.Update(pending_.Data(), length));
    return pending_.Slice(length, pending_.Length());
}

// The tag comes first: what is wrong with the padding of a forged message is nobody's business.
int EcIes::DecryptFinal(ByteString& out) {
    // If 36 bytes are left with a SHA-1 tag, the first 16 are encrypted data and the last 20 the
    // tag. A negative length means that not even a tag has arrived.
    const int length = pending_.Length() - TagLength();
    if (isEncrypting_ || !hasKeys_ || length < 0) {
        return kBadMessage;
    }
    ByteString tag;
    RETURN_IF_ERROR(hmac_.Update(pending_.Data(), length));
    RETURN_IF_ERROR(AppendTag(tag));
    // The time doesn't tell how many bytes of a guessed tag were right.
    if (!EqualConstantTime(tag.Data(), pending_.Data() + length, tag.View().size())) {
        return kBadMessage;
    }
    return cipher_.Transform(pending_.Data(), length, out);
}
