// Signing, verifying, encrypting and decrypting: the padding joined to the two operations.
#include <algorithm>

#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/publickey/rsa/RsaPadding.h"
#include "runtime/ByteOrder.h"

// Pads the hash into a block and sends the block through the private operation. The result is
// collected apart and appended at the end, so an error in padding or in the operation leaves
// `signature` as it was. The PKCS #1 branch has its check for a modulus inside EncodePkcs1, while
// the PSS branch needs its own.
int RsaKey::Sign(std::string_view hash, std::string_view hashName, ByteString& signature,
                 bool usePss, int saltLength) const {
    if (hash.empty()) {
        return kNoHash;
    }
    SecretString block, result;
    if (usePss) {
        if (parts_.N.IsEmpty()) {
            return kNoPublicKey;
        }
        RETURN_IF_ERROR(EncodePss(hash, hashName, saltLength, keyBits_, block));
    } else {
        RETURN_IF_ERROR(EncodePkcs1(hash, hashName, block));
    }
    RETURN_IF_ERROR(PrivateOperation(block.View(), result));
    return signature.Append(result.View());
}

// Sign and VerifyPkcs1 both build their block here, so a verifier compares with exactly what a
// signer would have made. The order of the checks decides which error comes first: hash name, hash
// length, missing key, short modulus.
int RsaKey::EncodePkcs1(std::string_view hash, std::string_view hashName, ByteString& block) const {
    const DigestInfo* const info = FindDigestInfo(hashName);
    if (info == nullptr) {
        return kUnknownHash;
    }
    if (hash.size() != static_cast<std::size_t>(info->digestLength)) {
        return kBadHashLength;
    }
    if (parts_.N.IsEmpty()) {
        return kNoPublicKey;
    }
    // EncodePkcs1Signature reports no errors, so the room for prefix, digest and padding has to be
    // settled before it runs.
    if (!FitsPkcs1(*info, ModulusLength())) {
        return kModulusTooShort;
    }
    RETURN_IF_ERROR(block.SetLength(ModulusLength()));
    EncodePkcs1Signature(*info, hash, block);
    return 0;
}

// A result of 0 is not yet a valid signature: a PKCS #1 mismatch returns 0 with `verified` false,
// whereas a PSS mismatch returns an error. Callers have to look at both.
int RsaKey::Verify(std::string_view hash, std::string_view hashName, std::string_view signature,
                   bool& verified, bool usePss, int saltLength, bool checkDigestInfo) const {
    verified = false;
    if (hash.empty()) {
        return kNoHash;
    }
    if (signature.empty()) {
        return kNoSignature;
    }
    if (usePss) {
        if (parts_.N.IsEmpty()) {
            return kNoPublicKey;
        }
        if (signature.size() != static_cast<std::size_t>(ModulusLength())) {
            return kBadPssSignature;
        }
        return VerifyPss(hash, hashName, BigInt::FromUnsignedBytes(signature), saltLength,
                         verified);
    }
    return VerifyPkcs1(hash, hashName, BigInt::FromUnsignedBytes(signature), checkDigestInfo,
                       verified);
}

// Rebuilds the expected block and compares it whole instead of parsing the decrypted one, so there
// is no padding parser that could be too lenient.
int RsaKey::VerifyPkcs1(std::string_view hash, std::string_view hashName, const BigInt& signature,
                        bool checkDigestInfo, bool& verified) const {
    ByteString block, expected;
    RETURN_IF_ERROR(EncodePkcs1(hash, hashName, expected));
    RETURN_IF_ERROR(PublicOperation(signature, block));
    if (!checkDigestInfo) {
        // The zero byte and the DigestInfo may differ; padding and hash may not.
        const std::size_t length = FindDigestInfo(hashName)->prefix.size() + 1;
        // Counts back from the end, where the hash lies. For SHA-256 and a modulus of 256 bytes
        // the prefix has 19 bytes, so length is 20 and from is 256 - 32 - 20 = 204; the hash
        // itself starts at 224 and is still compared.
        const std::size_t from = expected.Length() - hash.size() - length;
        std::copy_n(expected.Bytes() + from, length, block.Bytes() + from);
    }
    // The signature plus N would give the same block, so without the range check a second number
    // would pass for the same signature.
    verified =
        signature.CompareTo(BigInt::FromUnsignedBytes(parts_.N)) < 0 && block.Equals(expected);
    return 0;
}

// Any failure returns before `verified` is set, which leaves it at the false that Verify stored.
int RsaKey::VerifyPss(std::string_view hash, std::string_view hashName, const BigInt& signature,
                      int saltLength, bool& verified) const {
    if (signature.CompareTo(BigInt::FromUnsignedBytes(parts_.N)) >= 0) {
        return kBadPssSignature;
    }
    ByteString block;
    RETURN_IF_ERROR(PublicOperation(signature, block));
    RETURN_IF_ERROR(CheckPss(hash, hashName, saltLength, keyBits_, block));
    verified = true;
    return 0;
}

// The block gets the length of the modulus before either padding runs, because the encoders fill
// it rather than choose its size.
int RsaKey::Encrypt(std::string_view data, ByteString& out, const OaepParameters* oaep) const {
    if (data.empty()) {
        return kNoData;
    }
    if (parts_.N.IsEmpty()) {
        return kNoPublicKey;
    }
    SecretString block;
    RETURN_IF_ERROR(block.SetLength(ModulusLength()));
    if (oaep != nullptr) {
        RETURN_IF_ERROR(EncodeOaep(data, *oaep, block));
    } else if (static_cast<std::int64_t>(data.size()) > ModulusLength() - 11) {
        // PKCS #1 padding takes at least 11 bytes: 00 02, eight random ones and 00. A modulus of
        // 256 bytes thus carries up to 245. The comparison is signed, so a modulus below 11 bytes
        // gives a negative limit that no message meets.
        return kMessageTooLong;
    } else {
        EncodePkcs1Encryption(data, block);
    }
    ByteString encrypted;
    RETURN_IF_ERROR(PublicOperation(BigInt::FromUnsignedBytes(block), encrypted));
    return out.Append(encrypted.View());
}

int RsaKey::Decrypt(std::string_view data, ByteString& out, const OaepParameters* oaep) const {
    if (data.empty()) {
        return kNoData;
    }
    if (parts_.N.IsEmpty()) {
        return kNoPublicKey;
    }
    if (ModulusLength() < 11) {
        return kModulusTooShort;
    }
    SecretString block;
    RETURN_IF_ERROR(PrivateOperation(data, block));
    return oaep != nullptr ? DecodeOaep(block, *oaep, out) : DecodePkcs1Encryption(block, out);
}

// Gives a mask instead of an error for bad padding, so that the caller can go on without a branch.
// `secret` keeps its former content unless padding, length and version are all right.
Limb RsaKey::DecryptOr(std::string_view data, std::uint16_t version,
                       std::uint8_t (&secret)[kPremasterLength]) const {
    SecretString block;
    if (PrivateOperation(data, block) != 0 || block.Length() < static_cast<int>(kPremasterLength)) {
        return 0;  // for want of a key, or above the modulus, as everybody can see
    }
    // If the padding is right, the message is the last kPremasterLength bytes, and it starts with
    // the two bytes of the version. They are read before the padding is known to be good, which
    // the length check above makes possible. Bytes 03 03 match version 0x0303.
    const std::uint8_t* const message = block.Bytes() + block.Length() - kPremasterLength;
    return TakePkcs1Message(block, MaskIfEqual(GetUInt64BEn(message, 2), version), secret);
}

// Here nothing but the padding and the length of the span decides, so `wanted` is all ones from
// the start.
Limb RsaKey::DecryptOr(std::string_view data, std::span<std::uint8_t> secret) const {
    SecretString block;
    return PrivateOperation(data, block) != 0 ? 0 : TakePkcs1Message(block, ~Limb{0}, secret);
}
