/*
 * Derives key bytes from a secret and a seed for SSL 3.0 and for TLS up to 1.2. The SSL form
 * chains SHA-1 and MD5 in numbered blocks until the length is reached. The TLS forms all go
 * through HmacPrf, which keys an HMAC with the secret and lets PHash fill the output; TLS 1.0 and
 * 1.1 do so twice and XOR the two streams. An error in a step ends the derivation and is returned,
 * so the output counts only after success.
 */
#include "crypto/symmetric/kdf/TlsPrf.h"

#include <algorithm>

#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "crypto/symmetric/hash/HmacObject.h"
#include "runtime/SecretString.h"

namespace {

constexpr int kSha1 = 0;
constexpr int kMd5 = 1;
constexpr int kSha256 = 2;
constexpr int kSha384 = 7;

int HmacPrf(int algorithm, std::string_view secret, std::string_view labelAndSeed, int length,
            ByteString& out) {
    HmacObject hmac;
    hmac.Init(algorithm, secret.data(), static_cast<std::int64_t>(secret.size()));
    return hmac.PHash(labelAndSeed, length, out);
}

int UpdateWith(HashObject& hash, std::string_view bytes) {
    return hash.Update(bytes.data(), static_cast<std::int64_t>(bytes.size()));
}

// MD5(secret, SHA-1(label, secret, seed)), the label being n times the n-th letter.
int Ssl3Block(int number, std::string_view secret, std::string_view seed, HashObject& inner,
              HashObject& outer) {
    // Block 1 hashes "A", block 2 "BB", block 3 "CCC": the label alone makes blocks of the same
    // secret and seed differ.
    const char letter = static_cast<char>('A' + number - 1);
    inner.SetAlgorithm(kSha1);
    for (int i = 0; i < number; i++) {
        RETURN_IF_ERROR(inner.Update(&letter, 1));
    }
    RETURN_IF_ERROR(UpdateWith(inner, secret));
    RETURN_IF_ERROR(UpdateWith(inner, seed));
    RETURN_IF_ERROR(inner.Final());
    outer.SetAlgorithm(kMd5);
    RETURN_IF_ERROR(UpdateWith(outer, secret));
    // The inner digest can be read only after inner.Final(), so the two hashes cannot be
    // interleaved.
    RETURN_IF_ERROR(UpdateWith(outer, inner.digest.View()));
    return outer.Final();
}

}  // namespace

int Ssl3KeyMaterial(std::string_view secret, std::string_view seed, int length, ByteString& out) {
    HashObject inner, outer;
    RETURN_IF_ERROR(out.SetLength(length));
    int done = 0;
    for (int number = 1; done < length; number++) {
        RETURN_IF_ERROR(Ssl3Block(number, secret, seed, inner, outer));
        // MD5 yields 16 bytes a block, so a length of 40 takes 16, 16 and then 8 bytes.
        const int taken = std::min(outer.digest.Length(), length - done);
        std::copy_n(outer.digest.Data(), taken, out.Data() + done);
        done += taken;
    }
    return 0;
}

int TlsPrfMd5Sha1(std::string_view secret, std::string_view labelAndSeed, int length,
                  ByteString& out) {
    // The middle byte of an odd length belongs to both halves.
    const std::size_t half = (secret.size() + 1) / 2;
    // With a secret of 5 bytes, half is 3: MD5 gets bytes 0 to 2, SHA-1 bytes 2 to 4.
    RETURN_IF_ERROR(HmacPrf(kMd5, secret.substr(0, half), labelAndSeed, length, out));
    // The SHA-1 stream needs its own buffer, since `out` already holds the MD5 stream it is XORed
    // into.
    SecretString second;
    RETURN_IF_ERROR(
        HmacPrf(kSha1, secret.substr(secret.size() - half), labelAndSeed, length, second));
    XorBytes(out.Bytes(), second.Bytes(), static_cast<std::size_t>(second.Length()));
    return 0;
}

int TlsPrfWithLabel(std::string_view secret, std::string_view label, std::string_view seed,
                    int length, ByteString& out) {
    ByteString labelAndSeed;
    RETURN_IF_ERROR(labelAndSeed.Assign(label));
    RETURN_IF_ERROR(labelAndSeed.Append(seed));
    return TlsPrfMd5Sha1(secret, labelAndSeed.View(), length, out);
}

int TlsPrfSha256(std::string_view secret, std::string_view labelAndSeed, int length,
                 ByteString& out) {
    return HmacPrf(kSha256, secret, labelAndSeed, length, out);
}

int TlsPrfSha384(std::string_view secret, std::string_view labelAndSeed, int length,
                 ByteString& out) {
    return HmacPrf(kSha384, secret, labelAndSeed, length, out);
}
