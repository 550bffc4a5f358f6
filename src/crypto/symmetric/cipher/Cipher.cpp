/*
 * Keeps the settings of one symmetric cipher and drives the engine that lies as raw bytes in
 * state_. Init readies a message: a stream cipher starts its engine in StartStream, a block cipher
 * copies the IV into register_ and gets its key tables from PrepareBlocks. Update and Transform
 * then send data to ProcessStream or to the block modes. schedule_ records what state_ was built
 * for, and keyChanged_ that key_ has moved on since, so code that touches state_, key_ or row_
 * must keep these two in step.
 */
#include "crypto/symmetric/cipher/Cipher.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/cipher/CipherErrors.h"

Cipher::Cipher() {
    (void)SetAlgorithm(CipherId::Aes);
}

Cipher::~Cipher() {
    // A plain memset could be dropped by the compiler here, because nothing reads state_
    // afterwards.
    explicit_bzero(&state_, sizeof state_);
}

bool Cipher::IsStream() const {
    return row_ != nullptr && row_->stream != nullptr;
}

int Cipher::SetAlgorithm(CipherId id) {
    // An unknown id is stored too, with row_ null, and calls that need an engine then return
    // kUnknownCipher. The old key stays whether or not it fits; for block ciphers PrepareBlocks
    // checks it again.
    algorithm_ = id;
    row_ = FindCipher(id);
    if (row_ == nullptr) {
        return kUnknownCipher;
    }
    keyBits_ = row_->keyBits;
    blockBits_ = feedbackBits = row_->blockBits;
    if (row_->blocks != nullptr) {
        mode = CipherMode::Cbc;
        padding = CipherPadding::None;
    } else if (id == CipherId::AesGcm) {
        mode = CipherMode::Gcm;
        padding = CipherPadding::None;
        tagBits_ = 96;
    } else if (id == CipherId::ChaCha20Poly1305 || id == CipherId::XSalsa20) {
        padding = CipherPadding::None;
    }
    return 0;
}

int Cipher::SetAlgorithmByName(std::string_view name) {
    name = name.substr(0, name.find('\0'));
    while (name.starts_with(' ')) {
        name.remove_prefix(1);
    }
    while (name.ends_with(' ')) {
        name.remove_suffix(1);
    }
    ByteString lower(name);
    lower.ToLower();
    const CipherRow* row = FindCipherByName(lower.View());
    return row == nullptr ? kUnknownCipher : SetAlgorithm(row->id);
}

int Cipher::CheckKeySize(std::int64_t bits) const {
    const bool fits = row_ == nullptr ? bits == 0 : row_->keySizes.Allows(bits);
    return fits ? 0 : kCipherKeySize;
}

int Cipher::CheckIvSize(std::int64_t bits) const {
    const bool fits = row_ == nullptr ? bits == 0 : row_->ivSizes.Allows(bits);
    return fits ? 0 : kCipherBlockSize;
}

int Cipher::SetKeyBits(int bits) {
    RETURN_IF_ERROR(CheckKeySize(bits));
    keyBits_ = bits;
    return 0;
}

int Cipher::SetBlockBits(int bits) {
    RETURN_IF_ERROR(CheckIvSize(bits));
    blockBits_ = bits;
    return 0;
}

int Cipher::SetKey(const void* bytes, int length) {
    // The product is formed in 64 bits, since 8 times a length from 268435456 up overflows an int.
    // A negative length fails here, before the casts to size_t below.
    RETURN_IF_ERROR(CheckKeySize(std::int64_t{8} * length));
    // The same key does not clear keyChanged_, as an earlier change may still be waiting for an
    // initialisation.
    if (key_.Length() == length &&
        EqualConstantTime(key_.Data(), bytes, static_cast<std::size_t>(length))) {
        return 0;  // and the tables made from it can stay
    }
    keyChanged_ = true;
    return key_.Replace({static_cast<const char*>(bytes), static_cast<std::size_t>(length)});
}

int Cipher::SetIv(const void* bytes, int length) {
    // A stream cipher can carry Ecb left over from the block cipher before it, and must still get
    // its IV.
    if (!IsStream() && mode == CipherMode::Ecb) {
        return 0;
    }
    // The rows of the two AEADs accept 0 bits, which would refuse the usual nonce of 12 bytes, so
    // their engines get the IV unchecked when a message starts.
    const bool anyLength = algorithm_ == CipherId::AesGcm
                               ? mode == CipherMode::Gcm
                               : algorithm_ == CipherId::ChaCha20Poly1305;
    if (!anyLength) {
        RETURN_IF_ERROR(CheckIvSize(std::int64_t{8} * length));
    }
    return iv_.Assign(bytes, length);
}

int Cipher::SetTagBits(int bits) {
    if (algorithm_ == CipherId::AesGcm) {
        const bool fits =
            mode == CipherMode::Gcm ? bits >= 96 && bits <= 128 && bits % 8 == 0 : bits == 0;
        if (!fits) {
            return kCipherTagSize;
        }
    }
    // Other algorithms store any number, but FinishTag reads tagBits_ for AES-GCM alone, and
    // choosing that sets 96 again.
    tagBits_ = bits;
    return 0;
}

int Cipher::StartEncrypt(const void* key, int keyLength, const void* iv, int ivLength) {
    RETURN_IF_ERROR(SetKey(key, keyLength));
    RETURN_IF_ERROR(SetIv(iv, ivLength));
    return InitEncrypt();
}

int Cipher::StartDecrypt(const void* key, int keyLength, const void* iv, int ivLength) {
    RETURN_IF_ERROR(SetKey(key, keyLength));
    RETURN_IF_ERROR(SetIv(iv, ivLength));
    return InitDecrypt();
}

int Cipher::Init(bool encrypting, bool sshTagForm) {
    encrypting_ = encrypting;
    hasBlocks_ = false;
    ctsPending_.Wipe();
    if (row_ == nullptr) {
        return kUnknownCipher;
    }
    if (row_->stream != nullptr) {
        return StartStream(sshTagForm);
    }
    // A copy, so that iv_ still has the start value at the next initialisation.
    RETURN_IF_ERROR(register_.Assign(iv_.View()));
    if (keyChanged_) {
        // Without this, PrepareBlocks would find row, block length and direction equal and go on
        // with the tables of the old key.
        schedule_ = {};
    }
    return PrepareBlocks();
}

int Cipher::StartStream(bool sshTagForm) {
    // Read before schedule_ is cleared. If start fails, the empty schedule_ makes ProcessStream
    // refuse data and the next start set the key anew.
    const bool isKeyInPlace = schedule_.row == row_ && !keyChanged_;
    schedule_ = {};
    RETURN_IF_ERROR(row_->stream->start(
        state_, {key_.View(), iv_.View(), additionalData.View(), isKeyInPlace, sshTagForm}));
    schedule_.row = row_;
    keyChanged_ = false;
    return 0;
}

// Only ECB and CBC ever run the inverse cipher.
Cipher::Schedule Cipher::NeededSchedule() const {
    const bool inverts =
        mode == CipherMode::Ecb || mode == CipherMode::Cbc || mode == CipherMode::CbcCts;
    // Twofish takes no direction with its key, so it gets Forward for decryption too. OFB, CFB and
    // CTR decrypt with the forward cipher.
    const bool inverse = !encrypting_ && inverts && row_->blocks->hasInverseSchedule;
    return {row_, blockBits_, inverse ? KeySchedule::Inverse : KeySchedule::Forward};
}

// Makes the schedule when there is none for these settings. Owners may change mode and block length
// after the initialisation, so data calls come here as well.
int Cipher::PrepareBlocks() {
    const Schedule needed = NeededSchedule();
    if (schedule_ == needed) {
        return 0;
    }
    schedule_ = {};
    // The key may date from another algorithm: 32 bytes set for AES give 256 bits, which the row
    // of DES, with 64 alone, refuses. A missing key counts as 0 bits and fails too.
    RETURN_IF_ERROR(CheckKeySize(std::int64_t{8} * key_.Length()));
    row_->blocks->setKey(state_, {key_.Bytes(), key_.Length(), blockBits_ / 8, needed.direction});
    schedule_ = needed;
    keyChanged_ = false;
    return 0;
}

int Cipher::Update(const void* data, int& length, ByteString& output) {
    if (row_ == nullptr) {
        return kUnknownCipher;
    }
    length = std::max(length, 0);
    if (row_->blocks != nullptr && !IsFeedbackMode()) {
        // The caller passes the remainder again: of 37 bytes with AES in CBC, 37 % 16 = 5 stay
        // behind and length becomes 32.
        length -= length % static_cast<int>(BlockLength());
    }
    const Bytes bytes(static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length));
    return row_->blocks != nullptr ? ProcessBlocksByMode(bytes, output)
                                   : ProcessStream(bytes, false, output);
}

int Cipher::Transform(const void* data, int length, ByteString& output) {
    if (row_ == nullptr) {
        return kUnknownCipher;
    }
    const Bytes bytes(static_cast<const std::uint8_t*>(data),
                      static_cast<std::size_t>(std::max(length, 0)));
    if (row_->stream != nullptr) {
        return ProcessStream(bytes, true, output);
    }
    if (mode == CipherMode::CbcCts) {
        return FinishCts(bytes, output);
    }
    return encrypting_ ? EncryptPadded(bytes, output) : DecryptPadded(bytes, output);
}

int Cipher::ProcessStream(Bytes data, bool isLast, ByteString& output) {
    const bool wrongMode = algorithm_ == CipherId::AesGcm && mode != CipherMode::Gcm;
    // The rows differ when the algorithm was changed or the last start failed, with no good
    // initialisation since.
    if (schedule_.row != row_ || wrongMode) {
        return kUnknownCipher;
    }
    const int start = output.Length();
    const char* source = reinterpret_cast<const char*>(data.data());
    RETURN_IF_ERROR(output.Extend(static_cast<std::int64_t>(data.size()), source));
    const StreamEngine& engine = *row_->stream;
    const int code = (encrypting_ ? engine.encrypt : engine.decrypt)(
        state_, reinterpret_cast<const std::uint8_t*>(source), output.Bytes() + start, data.size());
    if (code != 0) {
        (void)output.SetLength(start);  // nothing was written there
        return code;
    }
    return isLast && engine.finish != nullptr ? FinishTag(output) : 0;
}

int Cipher::FinishTag(ByteString& output) {
    // AES-GCM has the length of its tag as a setting, ChaCha20-Poly1305 in the tag itself.
    const bool isGcm = algorithm_ == CipherId::AesGcm;
    // A setting outside 1 to 16 bytes falls back to a default: AES-GCM makes 12 bytes from 96 bits
    // and also from 0, ChaCha20-Poly1305 makes 16 when tag is empty. If tag holds 8 bytes before
    // encrypting, the new one has 8 as well.
    const int set = isGcm ? tagBits_ / 8 : tag.Length();
    const int length = set >= 1 && set <= 16 ? set : isGcm ? 12 : 16;
    std::uint8_t computed[16];
    if (encrypting_) {
        row_->stream->finish(state_, computed);
        return tag.Assign(computed, length);
    }
    row_->stream->finish(state_, computed);
    const int expected = isGcm ? length : 16;
    const bool matches =
        tag.Length() == expected &&
        EqualConstantTime(tag.Data(), computed, static_cast<std::size_t>(expected));
    // After a mismatch, computed is the right tag for a message just refused, so it must not stay
    // on the stack.
    explicit_bzero(computed, sizeof computed);
    if (!matches) {
        output.Wipe();
        return !isGcm && tag.IsEmpty() ? kCipherTagMissing : kCipherTagWrong;
    }
    return 0;
}

int Cipher::EncryptBlock(const void* in, void* out, int length) {
    return CryptBlock(in, out, length, true);
}

int Cipher::DecryptBlock(const void* in, void* out, int length) {
    // OFB and CFB decrypt by encrypting the register, so both directions run the forward cipher.
    return CryptBlock(in, out, length, IsFeedbackMode());
}

int Cipher::CryptBlock(const void* in, void* out, int length, bool encrypting) {
    const auto* from = static_cast<const std::uint8_t*>(in);
    auto* to = static_cast<std::uint8_t*>(out);
    // AEADs are refused, as the bytes would enter the tag of the message under way.
    if (row_ == nullptr || (row_->stream != nullptr && row_->stream->finish != nullptr)) {
        return kUnknownCipher;
    }
    if (row_->stream != nullptr) {
        return schedule_.row == row_
                   ? row_->stream->encrypt(state_, from, to, static_cast<std::size_t>(length))
                   : kUnknownCipher;
    }
    if (length < static_cast<int>(BlockLength())) {
        return kCipherBlockSize;
    }
    RETURN_IF_ERROR(PrepareBlocks());
    (encrypting ? row_->blocks->encryptBlocks : row_->blocks->decryptBlocks)(state_, from, to, 1);
    return 0;
}

int Cipher::CopyFrom(const Cipher& source) {
    if (this == &source) {
        return 0;
    }
    RETURN_IF_ERROR(key_.Assign(source.key_.View()));
    RETURN_IF_ERROR(iv_.Assign(source.iv_.View()));
    RETURN_IF_ERROR(register_.Assign(source.register_.View()));
    row_ = source.row_;
    algorithm_ = source.algorithm_;
    keyBits_ = source.keyBits_;
    blockBits_ = source.blockBits_;
    mode = source.mode;
    padding = source.padding;
    feedbackBits = source.feedbackBits;
    encrypting_ = source.encrypting_;
    keyChanged_ = source.keyChanged_;
    hasBlocks_ = source.hasBlocks_;
    schedule_ = source.schedule_;
    // Engines are trivially copyable, which Create asserts, so the bytes are the whole engine, and
    // schedule_, copied above, says what it was made for.
    std::memcpy(&state_, &source.state_, sizeof state_);
    return 0;
}
