/*
 * Turns input secrets into keys of a chosen length with HMAC. HkdfExtract condenses the input into
 * one digest, which serves as the key for HkdfExpand; that chains HMACs until enough bytes exist.
 * HkdfExpandLabel packs label, context and length into the `info` of an expansion, and
 * DeriveSecret is the case where the context is a transcript hash and the output one digest long.
 */
#include "crypto/symmetric/kdf/Hkdf.h"

#include <algorithm>

#include "crypto/symmetric/hash/HmacObject.h"

namespace {

// The block number is a single byte that starts at 1.
constexpr int kMaxBlocks = 255;
constexpr std::size_t kMaxFieldLength = 255;

int BuildHkdfLabel(std::string_view label, int length, std::string_view context,
                   ByteString1024& out) {
    constexpr std::string_view kPrefix = "tls13 ";
    // Each field has a length prefix of one byte. The prefix "tls13 " takes 6 of the 255, leaving
    // 249 for the label.
    if (kPrefix.size() + label.size() > kMaxFieldLength || context.size() > kMaxFieldLength) {
        return kBadArgument;
    }
    // The length comes first, in two big-endian bytes, then that of the prefixed label: 32 bytes
    // for "key" start with 00 20 09.
    const char start[] = {static_cast<char>(length >> 8), static_cast<char>(length),
                          static_cast<char>(kPrefix.size() + label.size())};
    RETURN_IF_ERROR(out.Assign(start, sizeof start));
    RETURN_IF_ERROR(out.Append(kPrefix));
    RETURN_IF_ERROR(out.Append(label));
    RETURN_IF_ERROR(out.AppendChar(static_cast<char>(context.size())));
    return out.Append(context);
}

}  // namespace

int HkdfExtract(int algorithm, std::string_view salt, std::string_view input, ByteString& out) {
    HmacObject hmac;
    hmac.Init(algorithm, salt.data(), std::ssize(salt));
    return hmac.Compute(input.data(), std::ssize(input), out);
}

int HkdfExpand(int algorithm, std::string_view key, std::string_view info, int length,
               ByteString& out) {
    const int blockLength = HashDigestLength(algorithm);
    if (blockLength == 0) {
        return kUnknownAlgorithm;
    }
    if (length > kMaxBlocks * blockLength) {
        return kBadArgument;
    }
    RETURN_IF_ERROR(out.SetLength(length));
    HmacObject hmac;
    hmac.Init(algorithm, key.data(), std::ssize(key));
    std::uint8_t number = 1;
    for (int done = 0; done < length; done += blockLength, number++) {
        // Each block covers the previous digest, `info` and the number. In the first pass there is
        // no previous digest, so this adds nothing. The key is set only once, before the loop.
        RETURN_IF_ERROR(hmac.Update(hmac.digest.Data(), hmac.digest.Length()));
        RETURN_IF_ERROR(hmac.Update(info.data(), std::ssize(info)));
        RETURN_IF_ERROR(hmac.Update(&number, 1));
        RETURN_IF_ERROR(hmac.Final());
        // The last block is cut to fit: 42 bytes from a 32-byte digest are 32 and then 10.
        std::copy_n(hmac.digest.Data(), std::min(blockLength, length - done), out.Data() + done);
    }
    return 0;
}

int HkdfExpandLabel(int algorithm, std::string_view secret, std::string_view label,
                    std::string_view context, int length, ByteString& out) {
    ByteString1024 info;
    RETURN_IF_ERROR(BuildHkdfLabel(label, length, context, info));
    return HkdfExpand(algorithm, secret, info.View(), length, out);
}

int DeriveSecret(int algorithm, std::string_view secret, std::string_view label,
                 std::string_view transcriptHash, ByteString& out) {
    // For an unknown algorithm the length is 0, and HkdfExpand reports the error.
    return HkdfExpandLabel(algorithm, secret, label, transcriptHash, HashDigestLength(algorithm),
                           out);
}
