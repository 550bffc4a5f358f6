/*
 * Stretches passwords into keys in three ways: PBKDF2, the chained hash of PEM files and the
 * derivation of PKCS#12. DerivePasswordKey picks one of the first two from the algorithm's name,
 * while Pkcs12Kdf keeps its inputs in fields that have to be set before a derivation. The chained
 * hash and PKCS#12 share FinishIterated for their repeated hashing, and each cuts its last digest
 * to the length asked for.
 */
#include "crypto/symmetric/kdf/PasswordKdf.h"

#include <algorithm>
#include <cstring>

#include "crypto/symmetric/hash/HashState.h"
#include "crypto/symmetric/hash/HmacObject.h"

namespace {

constexpr struct {
    std::string_view name;
    int algorithm;
} kPrfNames[] = {
    // the first one found counts
    {"sha1", 0},   {"sha224", 3}, {"sha256", 2}, {"sha384", 7},
    {"sha512", 4}, {"md5", 1},    {"ripemd", 8},
};

void UpdateWith(HashState& hash, std::string_view bytes) {
    hash.Update(bytes.data(), static_cast<std::int64_t>(bytes.size()));
}

// Ends the running hash, and hashes its digest iterations - 1 more times.
void FinishIterated(HashState& hash, int iterations, std::uint8_t* digest) {
    // The algorithm is fetched first because every further iteration starts the hash anew with it.
    const HashAlgorithm& algorithm = hash.Algorithm();
    hash.Final(digest);
    for (int i = 1; i < iterations; i++) {
        hash.Start(algorithm);
        hash.Update(digest, algorithm.digestLength);
        hash.Final(digest);
    }
}

int DerivePbkdf2(int algorithm, std::string_view password, std::string_view salt, int iterations,
                 int length, ByteString& out, int maxBlocks = HmacObject::kMaxPbkdf2Blocks) {
    // Key files choose the length.
    if (length > maxBlocks * HashDigestLength(algorithm)) {
        return kOutOfMemory.code;
    }
    // Comes after the limit, so that a huge length is refused before memory is set aside for it.
    // With 255 blocks of SHA-1 the limit is 255 * 20 = 5100 bytes.
    RETURN_IF_ERROR(out.SetLength(length));
    HmacObject hmac;
    // Pbkdf2 takes the length in bits.
    return hmac.Pbkdf2(algorithm, password, salt, iterations, 8 * out.Length(), out.Bytes(),
                       maxBlocks);
}

// The derivation of encrypted PEM files: every block hashes the one before, password and salt.
int DeriveChained(const HashAlgorithm& algorithm, int iterations, std::string_view password,
                  std::string_view salt, int length, ChainOrder order, ByteString& out) {
    RETURN_IF_ERROR(out.SetLength(length));
    HashState hash;
    std::uint8_t block[kMaxDigestLength];
    for (int done = 0; done < length; done += algorithm.digestLength) {
        hash.Start(algorithm);
        if (order == ChainOrder::PasswordFirst) {
            UpdateWith(hash, password);
        }
        // In the first pass the length is 0, so the still unset `block` is not read. Afterwards it
        // holds the digest of the previous pass, already iterated.
        hash.Update(block, done > 0 ? algorithm.digestLength : 0);
        if (order == ChainOrder::BlockFirst) {
            UpdateWith(hash, password);
        }
        UpdateWith(hash, salt);
        FinishIterated(hash, iterations, block);
        std::copy_n(block, std::min(algorithm.digestLength, length - done), out.Bytes() + done);
    }
    explicit_bzero(&hash, sizeof hash);
    explicit_bzero(block, sizeof block);
    return 0;
}

// Repeats the start of the text until its length is a multiple of the block size.
int FillBlocks(ByteString& text, int start, int blockSize) {
    const int length = text.Length() - start;
    // With blocks of 64, a length of 20 lacks 44, 70 lacks 58 and 64 lacks none. An empty text
    // stays empty, as it has nothing to repeat.
    const int missing = length == 0 ? 0 : (blockSize - length % blockSize) % blockSize;
    for (int i = 0; i < missing; i++) {
        // For a short text the index runs on into bytes appended here, which continues the
        // repetition: with 20 bytes, i = 20 reads the copy of the first one.
        RETURN_IF_ERROR(text.AppendChar(text.Data()[start + i]));
    }
    return 0;
}

// Adds the digest, repeated to the block size, and 1 to the block as big-endian numbers.
void AddToBlock(std::uint8_t* block, int blockSize, const std::uint8_t* digest, int digestLength) {
    // Starting with a carry of 1 is what adds the 1.
    unsigned carry = 1;
    for (int i = blockSize - 1; i >= 0; i--) {
        // The sum is at most 1 + 255 + 255 = 511, so the carry stays 0 or 1. For 0xff + 0x01 + 1 =
        // 0x101, the byte becomes 0x01 and 1 is carried. The carry out of the first byte is
        // dropped, so the number wraps at the block size.
        carry += block[i] + digest[i % digestLength];
        block[i] = static_cast<std::uint8_t>(carry);
        carry >>= 8;
    }
}

}  // namespace

int DerivePasswordKey(int iterations, std::string_view algorithmName, std::string_view password,
                      std::string_view salt, int length, ChainOrder order, ByteString& out) {
    ByteString name;
    RETURN_IF_ERROR(name.Assign(algorithmName));
    name.ToLower();
    if (name.Contains("hmac")) {
        for (const auto& prf : kPrfNames) {
            // The hash must stand behind the start of the name: in "hmacwithsha256" it is found at
            // 8. Names are compared in lower case.
            if (name.Find(prf.name) > 0) {
                return DerivePbkdf2(prf.algorithm, password, salt, iterations, length, out);
            }
        }
        return kUnsupportedDerivation;
    }
    // Here the whole name has to match, so a longer one that merely contains "md5" is refused.
    if (!name.Equals("md5") && !name.Equals("sha1") && !name.Equals("md2")) {
        return kUnsupportedDerivation;
    }
    const HashAlgorithm& algorithm = *FindHashAlgorithm(FindHashAlgorithmId(name.View()));
    return DeriveChained(algorithm, iterations, password, salt, length, order, out);
}

int Pbkdf2Sha1(std::string_view password, std::string_view salt, int iterations, int length,
               ByteString& out) {
    return DerivePbkdf2(0, password, salt, iterations, length, out, 255);
}

// The salt and the password as big-endian UTF-16 with its terminator, each filled up to whole
// blocks.
int Pkcs12Kdf::MakeInput(ByteString& input) const {
    // Two bytes for each character, two for the terminator, and the salt; filling up adds less
    // than one block to each part. Computed in 64 bits, since doubling the length could overflow
    // an int.
    const std::int64_t longest = std::int64_t{2} * password.Length() + salt.Length() + 2;
    RETURN_IF_ERROR(input.Reserve(longest + 2 * blockSize));
    RETURN_IF_ERROR(input.AppendString(salt));
    RETURN_IF_ERROR(FillBlocks(input, 0, blockSize));
    // Marks where the password begins, so that filling up repeats the password and not the salt
    // before it.
    const int start = input.Length();
    if (passwordInUnits) {
        RETURN_IF_ERROR(input.AppendString(password));
        return FillBlocks(input, start, blockSize);
    }
    for (const char character : password.View()) {
        // The high byte is zero: "abc" becomes 00 61 00 62 00 63 and then 00 00, eight bytes that
        // fill a block of 64 eight times over.
        RETURN_IF_ERROR(input.AppendChar(0));
        RETURN_IF_ERROR(input.AppendChar(character));
    }
    // An empty password gets no terminator either, so its part stays empty.
    RETURN_IF_ERROR(input.AppendRepeat(password.IsEmpty() ? 0 : 2, 0));
    return FillBlocks(input, start, blockSize);
}

int Pkcs12Kdf::Derive(int iterations, std::uint8_t purpose, int length, ByteString& out) const {
    const HashAlgorithm* algorithm = FindHashAlgorithm(FindHashAlgorithmId(hashName.View()));
    if (algorithm == nullptr) {
        return kUnknownAlgorithm;
    }
    ByteString diversifier;
    SecretString input;
    // One block full of the purpose byte, 1 for a key, 2 for an IV and 3 for a MAC key, keeps the
    // three outputs apart although password and salt are the same.
    RETURN_IF_ERROR(diversifier.AppendRepeat(blockSize, static_cast<char>(purpose)));
    RETURN_IF_ERROR(MakeInput(input));
    RETURN_IF_ERROR(out.SetLength(length));
    HashState hash;
    std::uint8_t digest[kMaxDigestLength];
    for (int done = 0; done < length; done += algorithm->digestLength) {
        hash.Start(*algorithm);
        UpdateWith(hash, diversifier.View());
        UpdateWith(hash, input.View());
        FinishIterated(hash, iterations, digest);
        std::copy_n(digest, std::min(algorithm->digestLength, length - done), out.Bytes() + done);
        // Changes every block of the input with the digest, so that the next pass hashes something
        // different. MakeInput has filled both parts to whole blocks, so the last step ends
        // exactly at the end of the input.
        for (int block = 0; block < input.Length(); block += blockSize) {
            AddToBlock(input.Bytes() + block, blockSize, digest, algorithm->digestLength);
        }
    }
    explicit_bzero(&hash, sizeof hash);
    explicit_bzero(digest, sizeof digest);
    return 0;
}
