/*
 * Prepares keys for the code that reads and writes key files: bounds the cost of those read, fills
 * in missing parts on a copy for writing, compares public halves and estimates buffer sizes. The
 * source of a copy is const, so a shared key is left as it was. RSA and DSA parts are measured
 * together whatever the kind, with empty parts counting as zero.
 */
#include "pki/keyfiles/KeyCompletion.h"

#include <algorithm>
#include <initializer_list>

#include "crypto/publickey/rsa/RsaKey.h"
#include "pki/keyfiles/KeyFileErrors.h"

namespace {

using Kind = KeyMaterial::Kind;
using Numbers = std::initializer_list<const ByteString*>;

// Comes to 2049 bytes, so numbers of up to 16384 bits are taken.
constexpr int kMaxNumberLength = 16384 / 8 + 1;  // with a zero byte in front
constexpr int kRoomForCurveKey = 1024;

int Longest(Numbers numbers) {
    int longest = 0;
    for (const ByteString* number : numbers) {
        longest = std::max(longest, number->Length());
    }
    return longest;
}

int LongestPart(const RsaKeyParts& rsa) {
    return Longest({&rsa.N, &rsa.E, &rsa.D, &rsa.P, &rsa.Q, &rsa.DP, &rsa.DQ, &rsa.InverseQ});
}

int LongestPart(const DsaKeyParts& dsa) {
    return Longest({&dsa.P, &dsa.Q, &dsa.G, &dsa.Y, &dsa.J, &dsa.X});
}

// Eight parts at most, each a third longer in base64.
std::int64_t RoomForParts(std::int64_t longest) {
    // Eight base64 parts come to 8 * 4/3, about 10.7 times the longest; 12 leaves some over. A
    // longest part of 257 bytes gives 12 * 257 + 1024 = 4108. With no RSA or DSA parts, as in a
    // curve key, the constant is the whole estimate.
    return 12 * longest + kRoomForCurveKey;
}

// Leading zeros don't count, so 00 C1 equals C1. Two empty numbers are not the same, or two keys
// that lack a part would match in it.
bool SameNumber(const ByteString& left, const ByteString& right) {
    return !left.IsEmpty() && SignificantBytes(left.View()) == SignificantBytes(right.View());
}

}  // namespace

int CompleteReadKey(KeyMaterial& key) {
    if (key.HasPrivateKey() &&
        std::max(LongestPart(key.rsa), LongestPart(key.dsa)) > kMaxNumberLength) {
        return kKeyFileRefused;
    }
    if (key.kind == Kind::PrimeCurve && !key.ec.Check(true)) {
        return kKeyFileRefused;
    }
    return key.CompletePublicParts();
}

int CompleteReadKey(DsaKeyParts& parts) {
    return LongestPart(parts) > kMaxNumberLength ? kKeyFileRefused : parts.DerivePublicKey();
}

int CopyCompleted(const KeyMaterial& key, KeyMaterial& copy) {
    RETURN_IF_ERROR(copy.CopyFrom(key));
    return copy.CompletePublicParts();
}

int CopyCompletedPrivate(const KeyMaterial& key, KeyMaterial& copy) {
    RETURN_IF_ERROR(copy.CopyFrom(key));
    if (!copy.HasPrivateKey()) {
        return kKeyNotPrivate;
    }
    // Left out, its place in the file would go to the first prime.
    if (copy.kind == Kind::Rsa && copy.rsa.D.IsEmpty()) {
        RsaKey withExponent;
        if (withExponent.SetKey(key.rsa) != 0 || withExponent.Generate(true, copy.rsa) != 0) {
            return kKeyNotPrivate;
        }
    }
    // A failure to complete always becomes 290 here, whereas CopyCompleted passes the code on.
    return copy.CompletePublicParts() == 0 ? 0 : kKeyNotPrivate;
}

bool HaveSamePublicKey(const KeyMaterial& left, const KeyMaterial& right) {
    if (left.kind != right.kind) {
        return false;
    }
    switch (left.kind) {
        case Kind::Rsa:
            return SameNumber(left.rsa.N, right.rsa.N) && SameNumber(left.rsa.E, right.rsa.E);
        case Kind::Dsa:
            return SameNumber(left.dsa.Y, right.dsa.Y) && SameNumber(left.dsa.P, right.dsa.P) &&
                   SameNumber(left.dsa.Q, right.dsa.Q) && SameNumber(left.dsa.G, right.dsa.G);
        case Kind::PrimeCurve:
            return left.ec.curveId == right.ec.curveId && SameNumber(left.ec.X, right.ec.X) &&
                   SameNumber(left.ec.Y, right.ec.Y);
        case Kind::OctetCurve:
            // These are octet strings and not numbers, so they are compared whole, leading zeros
            // included.
            return left.okp.curveId == right.okp.curveId && !left.okp.PublicOctets.IsEmpty() &&
                   left.okp.PublicOctets.Equals(right.okp.PublicOctets);
        default:
            return false;
    }
}

std::int64_t RoomForKey(const RsaKeyParts& parts) {
    return RoomForParts(LongestPart(parts));
}

std::int64_t RoomForKey(const DsaKeyParts& parts) {
    return RoomForParts(LongestPart(parts));
}

std::int64_t RoomForKey(const KeyMaterial& key) {
    return std::max(RoomForKey(key.rsa), RoomForKey(key.dsa));
}
