// Random primes for new keys. Candidates are sieved by small primes before the costly test.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "crypto/publickey/bignum/BigInt.h"

// 1 and all odd primes below 32720.
inline constexpr std::size_t kSmallPrimes = 3511;
extern const std::array<std::uint16_t, kSmallPrimes> kSmallPrimeTable;

// Whether n passes the strong test of Miller and Rabin to random bases: at most `certainty` of
// them, and fewer for longer numbers, which are rarely composite and pass.
bool FermatTest(const BigInt& n, int certainty);

// One bit for each odd number of a window; a set bit means composite.
class BitSieve {
public:
    // Bit i stands for base + 2 * i + 1; the base is even.
    BitSieve(const BigInt& base, int length);

    void MarkMultiples(std::int64_t start, int step);
    // The first clear bit from `start` on; -1 when there is none.
    int Search(int start) const;
    // The first number of the window that passes the test.
    bool Retrieve(int certainty, BigInt& out) const;

private:
    const BigInt base_;
    std::vector<bool> composite_;
};

// A prime of exactly so many bits.
BigInt LargePrime(int bits, int certainty);

// The smallest prime from `candidate` on that is `residue` modulo `modulus`, at most `limit`.
bool SearchPrimeInRange(BigInt& candidate, const BigInt& limit, const BigInt& residue,
                        const BigInt& modulus);
// A random one. False if there is none between the bounds.
bool RandomPrimeInRange(const BigInt& lower, const BigInt& upper, const BigInt& residue,
                        const BigInt& modulus, BigInt& out);
