/*
 * Derives key bytes by hashing a shared secret with a running counter, and finishes the MAC that
 * goes with them. ConcatKdf and KdfCounter differ only in where the counter stands and where it
 * starts, so both rest on DeriveCounted. IesMacFinish works on an HMAC object that the caller has
 * already set up.
 */
#include "crypto/symmetric/kdf/IesKdf.h"

#include <algorithm>
#include <cstring>

#include "runtime/ByteOrder.h"
#include "runtime/SecretString.h"

namespace {

// Every block hashes `before`, the counter and `after`.
int DeriveCounted(int hashAlgorithm, std::string_view before, std::uint32_t counter,
                  std::string_view after, int length, ByteString& out) {
    const HashAlgorithm* algorithm = FindHashAlgorithm(hashAlgorithm);
    if (algorithm == nullptr) {
        return kUnknownAlgorithm;
    }
    RETURN_IF_ERROR(out.SetLength(length));
    HashState hash;
    std::uint8_t block[kMaxDigestLength];
    for (int done = 0; done < length; done += algorithm->digestLength, counter++) {
        // `block` serves for the counter as well as for the digest. Overwriting it is fine, as the
        // previous digest has been copied to `out` by then.
        StoreBig(block, counter);
        hash.Start(*algorithm);
        hash.Update(before.data(), static_cast<std::int64_t>(before.size()));
        hash.Update(block, sizeof counter);
        hash.Update(after.data(), static_cast<std::int64_t>(after.size()));
        hash.Final(block);
        // The last digest may be cut: 48 bytes from a 32-byte hash take all of the first and 16 of
        // the second.
        std::copy_n(block, std::min(algorithm->digestLength, length - done), out.Bytes() + done);
    }
    explicit_bzero(&hash, sizeof hash);
    explicit_bzero(block, sizeof block);
    return 0;
}

}  // namespace

int ConcatKdf(std::string_view secret, std::string_view hashName, int length,
              std::string_view otherInfo, ByteString& out) {
    SecretString secretAndInfo;
    // The counter comes first here, so `before` stays empty, and secret and information are joined
    // to pass as the one text behind it.
    RETURN_IF_ERROR(secretAndInfo.AppendAll({secret, otherInfo}));
    return DeriveCounted(FindHashAlgorithmId(hashName), {}, 1, secretAndInfo.View(), length, out);
}

int KdfCounter(std::string_view secret, std::string_view info, int hashAlgorithm, int length,
               bool counterFromOne, ByteString& out) {
    return DeriveCounted(hashAlgorithm, secret, counterFromOne ? 1 : 0, info, length, out);
}

int IesMacFinish(HmacObject& hmac, std::string_view label, bool appendLength, ByteString& out) {
    RETURN_IF_ERROR(hmac.Update(label.data(), static_cast<std::int64_t>(label.size())));
    if (appendLength) {
        std::uint8_t bits[8];
        // Eight big-endian bytes, multiplied in 64 bits: a label of 5 bytes gives 40, which ends
        // in 0x28.
        StoreBig(bits, std::uint64_t{8} * label.size());
        RETURN_IF_ERROR(hmac.Update(bits, sizeof bits));
    }
    RETURN_IF_ERROR(hmac.Final());
    return out.AppendString(hmac.digest);
}
