#include "auth/NtlmResponses.h"

#include <array>
#include <bit>

#include "auth/AuthText.h"
#include "auth/NtlmBuffer.h"
#include "crypto/publickey/Wiped.h"
#include "crypto/symmetric/block/Des.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr int kKeyLength = 7;

void DesKeyFromSevenBytes(const std::uint8_t* bytes, std::array<std::uint8_t, 8>& key) {
    const std::uint64_t bits = GetUInt64BEn(bytes, kKeyLength);
    for (int i = 0; i < 8; i++) {
        key[i] = WithOddParity(static_cast<std::uint8_t>(bits >> (49 - 7 * i) << 1));
    }
}

// Cuts the material, filled up with zeros, into keys, and encrypts the block under each.
int EncryptUnderKeys(std::string_view material, int keyCount, std::string_view block,
                     ByteString& output) {
    if (block.size() < Des::kBlockLength) {
        return kBadArgument;
    }
    SecretString keys;
    RETURN_IF_ERROR(keys.Assign(material.substr(0, kKeyLength * keyCount)));
    RETURN_IF_ERROR(keys.Resize(kKeyLength * keyCount));
    RETURN_IF_ERROR(output.SetLength(Des::kBlockLength * keyCount));
    for (int i = 0; i < keyCount; i++) {
        Wiped<std::array<std::uint8_t, 8>> key;
        DesKeyFromSevenBytes(keys.Bytes() + kKeyLength * i, key);
        Wiped<Des> des;
        des.SetKey(key.data(), 8, KeySchedule::Forward);
        des.EncryptBlock(reinterpret_cast<const std::uint8_t*>(block.data()),
                         output.Bytes() + Des::kBlockLength * i);
    }
    return 0;
}

}  // namespace

std::uint8_t WithOddParity(std::uint8_t byte) {
    const unsigned upper = byte & 0xFEu;
    return static_cast<std::uint8_t>(upper | (~std::popcount(upper) & 1));
}

int NtlmNtHash(std::string_view password, std::uint32_t codePage, ByteString& hash) {
    SecretString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(password, codePage));
    return Md4Digest(hash, wide.Data(), wide.Length());
}

int NtlmLmHash(std::string_view password, ByteString& hash) {
    SecretString upper;
    RETURN_IF_ERROR(upper.Assign(password));
    upper.ToUpper();
    return EncryptUnderKeys(upper.View(), 2, "KGS!@#$%", hash);
}

int NtlmDesResponse(std::string_view hash, std::string_view challenge, ByteString& response) {
    return EncryptUnderKeys(hash, 3, challenge, response);
}

int NtlmResponses::Compute(std::uint32_t flags, std::string_view password, std::uint32_t codePage,
                           std::string_view serverChallenge, std::string_view clientChallenge) {
    SecretString hash;
    RETURN_IF_ERROR(NtlmNtHash(password, codePage, hash));
    if ((flags & NtlmFlag::kSessionSecurity) != 0) {
        ByteString session;
        RETURN_IF_ERROR(JoinParts({serverChallenge, clientChallenge}, session));
        RETURN_IF_ERROR(Md5DigestInPlace(session));
        RETURN_IF_ERROR(NtlmDesResponse(hash.View(), session.View(), nt));
        RETURN_IF_ERROR(lm.Assign(clientChallenge));
        return lm.Resize(nt.Length());
    }
    RETURN_IF_ERROR(NtlmDesResponse(hash.View(), serverChallenge, nt));
    if ((flags & NtlmFlag::kNtOnly) != 0) {
        return lm.AssignString(nt);
    }
    RETURN_IF_ERROR(NtlmLmHash(password, hash));
    return NtlmDesResponse(hash.View(), serverChallenge, lm);
}
