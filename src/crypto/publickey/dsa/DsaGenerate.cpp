// New parameters and keys for DSA.
#include "crypto/publickey/bignum/primes.h"
#include "crypto/publickey/dsa/DsaKey.h"
#include "crypto/symmetric/hash/HashObject.h"

namespace {

// Makes DSA primes either by direct search or from hashed seeds, then derives a generator and a
// key pair from them. Generate does this only while the key has no G, and afterwards hands out
// copies of the stored parts. In the seeded way this constant is the length of the seed, of a
// SHA-1 digest and of Q alike.
constexpr int kSeedBits = 160;

// P and Q of these lengths, with Q dividing P - 1.
void DrawPrimes(int bits, int subgroupBits, BigInt& p, BigInt& q) {
    const auto lowest = [](int length) { return BigInt::One().ShiftLeft(length - 1); };
    const auto highest = [](int length) {
        return BigInt::One().ShiftLeft(length).Subtract(BigInt::One());
    };
    // If no P is found for this Q, both are drawn anew.
    do {
        while (!RandomPrimeInRange(lowest(subgroupBits), highest(subgroupBits), BigInt::Zero(),
                                   BigInt::One(), q)) {
        }
    } while (!RandomPrimeInRange(lowest(bits), highest(bits), BigInt::One(), q, p));
}

// SHA-1 of seed + offset, as a number.
int HashOfSeed(const BigInt& seed, int offset, BigInt& out) {
    // The sum wraps at 2^160 and is written with a fixed length, so leading zeros are hashed too.
    ByteString bytes, digest;
    RETURN_IF_ERROR(
        seed.Add(BigInt::FromInt64(offset)).ModPowerOfTwo(kSeedBits).ToBytes(bytes, kSeedBits / 8));
    RETURN_IF_ERROR(Sha1Digest(digest, bytes.Data(), bytes.Length()));
    out = BigInt::FromUnsignedBytes(digest);
    return 0;
}

// The digests of the seeds that follow, put together to a number of exactly so many bits.
int StretchSeed(const BigInt& seed, int offset, int bits, BigInt& out) {
    BigInt sum, hash;
    // For 1024 bits, seven digests give 1120 bits, cut to 1023 below before the top bit is added.
    // offset is a copy, so the caller must advance its own.
    for (int shift = 0; shift < bits - 1; shift += kSeedBits) {
        RETURN_IF_ERROR(HashOfSeed(seed, offset++, hash));
        sum = sum.Add(hash.ShiftLeft(shift));
    }
    out = sum.ModPowerOfTwo(bits - 1).Add(BigInt::One().ShiftLeft(bits - 1));
    return 0;
}

// FIPS 186-2, appendix 2.2.
int DrawPrimesFromSeed(int bits, BigInt& p, BigInt& q) {
    const int digests = (bits - 1) / kSeedBits + 1;
    while (true) {
        const BigInt seed = BigInt::FromRandomBits(kSeedBits + 1).ModPowerOfTwo(kSeedBits);
        BigInt first, second;
        RETURN_IF_ERROR(HashOfSeed(seed, 0, first));
        RETURN_IF_ERROR(HashOfSeed(seed, 1, second));
        LimbVector mixed = first.Limbs();
        LimbVector other = second.Limbs();
        // Equal lengths keep the loop below within both numbers.
        mixed.resize(LimbsForBits(kSeedBits));
        other.resize(mixed.size());
        for (std::size_t i = 0; i < mixed.size(); i++) {
            mixed[i] ^= other[i];
        }
        // Q becomes odd, and bit 159 gives it its full length.
        mixed.front() |= 1;
        mixed.back() |= Limb{1} << ((kSeedBits - 1) % 64);
        q = BigInt::FromLimbs(mixed.data(), mixed.size());
        if (!FermatTest(q, 20)) {
            continue;
        }
        // Offsets 0 and 1 went into Q. After 4096 failures a new seed is drawn.
        for (int counter = 0, offset = 2; counter < 4096; counter++, offset += digests) {
            BigInt x;
            RETURN_IF_ERROR(StretchSeed(seed, offset, bits, x));
            // Makes P - 1 a multiple of 2Q: for Q = 11, x = 100 gives 100 - 12 + 1 = 89, and 88 =
            // 8 * 11. This can push P below its length, hence the check.
            p = x.Subtract(x.Remainder(q.ShiftLeft(1))).Add(BigInt::One());
            if (p.BitLength() == bits && FermatTest(p, 10)) {
                return 0;
            }
        }
    }
}

}  // namespace

int DsaKey::Generate(bool includePrivate, DsaKeyParts& out, int method) {
    if (parts_.G.IsEmpty()) {
        RETURN_IF_ERROR(GenerateParts(method));
    }
    RETURN_IF_ERROR(out.CopyFrom(parts_));
    if (!includePrivate) {
        // Only the copy loses X.
        out.X.Wipe();
    }
    return 0;
}

int DsaKey::GenerateParts(int method) {
    BigInt p, q;
    if (method == 0) {
        DrawPrimes(keyBits_, keyBits_ < 2048 ? 160 : 256, p, q);
    } else {
        RETURN_IF_ERROR(DrawPrimesFromSeed(keyBits_, p, q));
    }
    return GenerateKeyPair(p, q);
}

int DsaKey::GenerateKeyPair(const BigInt& p, const BigInt& q) {
    const BigInt cofactor = p.Subtract(BigInt::One()).Divide(q);
    BigInt g, x;
    // The power has order Q unless it is 1: P = 23, Q = 11 and h = 2 give 4.
    for (int h = 2; g.CompareTo(BigInt::One()) <= 0; h++) {
        RETURN_IF_ERROR(BigInt::FromInt64(h).ModPow(cofactor, p, g));
    }
    // Drawing again instead of reducing modulo Q avoids favouring small values.
    do {
        x = BigInt::FromRandomBits(q.BitLength() + 1).ModPowerOfTwo(q.BitLength());
    } while (x.IsZero() || x.CompareTo(q) >= 0);
    RETURN_IF_ERROR(p.ToUnsignedBytes(parts_.P));
    RETURN_IF_ERROR(q.ToUnsignedBytes(parts_.Q));
    RETURN_IF_ERROR(g.ToUnsignedBytes(parts_.G));
    RETURN_IF_ERROR(x.ToUnsignedBytes(parts_.X));
    return parts_.DerivePublicKey();
}
