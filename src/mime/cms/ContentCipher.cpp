/*
 * Encrypts or decrypts enveloped content piece by piece, and looks up the row of a cipher by
 * identifier, key size or RC2 version. Start sets the cipher up, Update passes whole blocks on but
 * holds the last one back in carry_, and Finish pads that rest or strips its padding. A stream
 * cipher has a block length of 0 and bypasses the carry. For decryption Start also keys the two
 * codes; Update does not feed them, so the caller adds the ciphertext itself.
 */
#include "mime/cms/ContentCipher.h"

#include <algorithm>

#include "crypto/publickey/bignum/limbs.h"
#include "crypto/symmetric/cipher/CipherErrors.h"
#include "mime/cms/CmsOids.h"

namespace {

// Has to equal the key size of an RC2 row: three rows share that identifier, and ContentKeyBits
// would return -1 for RC2 if none had this size.
constexpr int kDefaultRc2Bits = 128;

constexpr ContentAlgorithm kAlgorithms[] = {
    {Oid::kTripleDesCbc, "3DES", CipherId::TripleDes, 192, 8},
    {Oid::kDesCbc, "DES", CipherId::Des, 64, 8},
    {Oid::kRc2Cbc, "RC2CBC40", CipherId::Rc2, 40, 8, 160},
    {Oid::kRc2Cbc, "RC2CBC64", CipherId::Rc2, 64, 8, 120},
    {Oid::kRc2Cbc, "RC2CBC128", CipherId::Rc2, 128, 8, 58},
    {Oid::kRc4, "", CipherId::Rc4, 128, 0},
    {Oid::kAes128Cbc, "AESCBC128", CipherId::Aes, 128, 16},
    {Oid::kAes192Cbc, "AESCBC192", CipherId::Aes, 192, 16},
    {Oid::kAes256Cbc, "AESCBC256", CipherId::Aes, 256, 16},
};

// 0 for bad padding. Takes the same time for every block.
std::size_t PaddingLength(const std::uint8_t* block, std::size_t blockLength) {
    // A block that ends in 03 03 03 gives count 3; allEqual is still all ones at length 3, so good
    // is set there and stays set whatever the bytes before are. A count of 0 or above the block
    // length never equals a length, so the result is 0.
    const Limb count = block[blockLength - 1];
    Limb allEqual = ~Limb{0}, good = 0;
    for (std::size_t length = 1; length <= blockLength; ++length) {
        allEqual &= MaskIfEqual(block[blockLength - length], count);
        good |= allEqual & MaskIfEqual(length, count);
    }
    return count & good;
}

}  // namespace

ValueList ListContentAlgorithms() {
    ValueList list;
    for (const ContentAlgorithm& row : kAlgorithms) {
        if (!row.name.empty()) {
            list.push_back({std::string(row.name), std::to_string(row.keyBits) + " bits"});
        }
    }
    return list;
}

const ContentAlgorithm* FindContentAlgorithm(std::string_view oid, int keyBits) {
    const auto* row = std::ranges::find_if(kAlgorithms, [=](const ContentAlgorithm& algorithm) {
        // Only RC2 rows have a version, so AES-128 is found with any keyBits, while RC2 with 56
        // bits is not found.
        return algorithm.oid == oid && (algorithm.rc2Version == 0 || algorithm.keyBits == keyBits);
    });
    return row == std::end(kAlgorithms) ? nullptr : row;
}

const ContentAlgorithm* FindRc2Version(int version) {
    const auto* row = std::ranges::find(kAlgorithms, version, &ContentAlgorithm::rc2Version);
    // The other ciphers hold 0 as their version, so a search for 0 would hit the 3DES row.
    return version == 0 || row == std::end(kAlgorithms) ? nullptr : row;
}

int ContentKeyBits(std::string_view oid) {
    const ContentAlgorithm* algorithm = FindContentAlgorithm(oid, kDefaultRc2Bits);
    return algorithm == nullptr ? -1 : algorithm->keyBits;
}

int ContentCipher::Start(const ContentAlgorithm& algorithm, bool encrypting, std::string_view key,
                         std::string_view iv) {
    blockLength_ = static_cast<std::size_t>(algorithm.ivLength);
    encrypting_ = encrypting;
    RETURN_IF_ERROR(cipher_.SetAlgorithm(algorithm.cipher));
    // Decryption leaves the padding to FinishDecrypting, which can then note bad padding without
    // failing.
    cipher_.padding = encrypting ? CipherPadding::Pkcs5 : CipherPadding::None;
    RETURN_IF_ERROR(cipher_.SetKey(key.data(), static_cast<int>(key.size())));
    RETURN_IF_ERROR(iv.empty() ? 0 : cipher_.SetIv(iv.data(), static_cast<int>(iv.size())));
    RETURN_IF_ERROR(encrypting ? 0 : StartCodes(key, iv));
    return encrypting ? cipher_.InitEncrypt() : cipher_.InitDecrypt();
}

// To hash the ciphertext would take longer than to decrypt it. An authenticator is far quicker, and
// as good against whoever lacks the key that its own is made of.
int ContentCipher::StartCodes(std::string_view key, std::string_view iv) {
    RETURN_IF_ERROR(keyCode_.SetAlgorithmByName("sha-256"));
    RETURN_IF_ERROR(keyCode_.Update(key.data(), std::ssize(key)));
    SecretString code;
    // The authenticator's key is the SHA-256 of the content key followed by the IV: 32 bytes, as
    // Poly1305 takes.
    RETURN_IF_ERROR(GetKeyCode(iv, code));
    ciphertextCode_.SetKey(code.Bytes());
    return 0;
}

int ContentCipher::GetKeyCode(std::string_view text, ByteString& code) const {
    HashObject hash;
    // Goes on from a copy of the state that has already taken the key, so keyCode_ stays as it was
    // and serves for further texts.
    hash.ContinueFrom(keyCode_);
    RETURN_IF_ERROR(hash.Update(text.data(), std::ssize(text)));
    RETURN_IF_ERROR(hash.Final());
    return code.AssignString(hash.digest);
}

void ContentCipher::AddToCode(std::string_view ciphertext) {
    ciphertextCode_.Update(reinterpret_cast<const std::uint8_t*>(ciphertext.data()),
                           ciphertext.size());
}

int ContentCipher::GetCiphertextCode(ByteString& code) const {
    RETURN_IF_ERROR(code.SetLength(Poly1305::kTagLength));
    // Finishes a copy, so that more ciphertext can still be added to the running code.
    Wiped<Poly1305>(ciphertextCode_).Finish(code.Bytes());
    return 0;
}

int ContentCipher::Convert(std::string_view blocks, ByteString& output) {
    int length = static_cast<int>(blocks.size());
    return length == 0 ? 0 : cipher_.Update(blocks.data(), length, output);
}

int ContentCipher::Update(std::string_view bytes, ByteString& output) {
    if (blockLength_ == 0) {
        return Convert(bytes, output);
    }
    const std::string_view rest = bytes.substr(0, blockLength_ - carry_.View().size());
    RETURN_IF_ERROR(carry_.Append(rest));
    bytes.remove_prefix(rest.size());
    // Even a full carry waits here, because it may turn out to be the last block.
    if (bytes.empty()) {
        return 0;
    }
    // The -1 keeps 1 to blockLength_ bytes back. With blocks of 16, a carry of 10 and a piece of
    // 38, 6 bytes fill the carry, 32 remain, 16 of them are converted and 16 become the new carry.
    const std::size_t whole = (bytes.size() - 1) / blockLength_ * blockLength_;
    RETURN_IF_ERROR(Convert(carry_.View(), output));
    RETURN_IF_ERROR(Convert(bytes.substr(0, whole), output));
    return carry_.Assign(bytes.substr(whole));
}

int ContentCipher::Finish(ByteString& output) {
    if (blockLength_ == 0) {
        return 0;
    }
    return encrypting_ ? cipher_.Transform(carry_.Data(), carry_.Length(), output)
                       : FinishDecrypting(output);
}

int ContentCipher::FinishDecrypting(ByteString& output) {
    // Ciphertext that is empty or no multiple of the block length ends up here.
    if (carry_.View().size() != blockLength_) {
        return kCipherDataLength;
    }
    // The output may already hold earlier content; only the block appended next is searched for
    // padding.
    const int start = output.Length();
    RETURN_IF_ERROR(Convert(carry_.View(), output));
    strippedLength_ = PaddingLength(output.Bytes() + start, blockLength_);
    hasBadPadding_ = strippedLength_ == 0;
    return output.SetLength(output.Length() - static_cast<int>(strippedLength_));
}
