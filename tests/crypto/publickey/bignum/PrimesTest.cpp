/*
 * Holds the primality test, the sieve and the prime searches against answers found by simpler
 * means: the table of small primes, trial division and short ranges worked out by hand. FermatTest
 * is tried first on known primes and composites, and then serves as the judge of random primes and
 * of a Diffie-Hellman modulus. The group lookup is checked both for exact sizes and for what each
 * family gives when a size is unknown.
 */
#include "crypto/publickey/bignum/primes.h"

#include <gtest/gtest.h>

#include "crypto/publickey/dsa/DhGroups.h"

namespace {

BigInt Of(std::int64_t value) {
    return BigInt::FromInt64(value);
}

TEST(PrimesTest, TheTestKnowsPrimes) {
    EXPECT_EQ(kSmallPrimeTable[1], 3);
    EXPECT_EQ(kSmallPrimeTable[kSmallPrimes - 1], 32719);
    const BigInt mersenne = BigInt::One().ShiftLeft(127).Subtract(BigInt::One());
    EXPECT_TRUE(FermatTest(mersenne, 100));
    // The square of a large prime has no small factor, so trial division can't turn it away.
    EXPECT_FALSE(FermatTest(mersenne.Multiply(mersenne), 100));
    // Index of the next prime expected. It moves on only when `number` reaches that prime, so the
    // table and the test are compared without gaps.
    std::size_t next = 1;
    for (int number = 3; number < 2000; number++) {
        const bool isPrime = number == kSmallPrimeTable[next];
        // Such a number, 561 = 3 * 11 * 17 for example, passes the plain Fermat test for every
        // base that shares no factor with it.
        EXPECT_EQ(FermatTest(Of(number), 100), isPrime) << number;  // with the Carmichael numbers
        next += isPrime ? 1 : 0;
    }
}

TEST(PrimesTest, SievesKeepPrimesAndDropMultiplesOfSmallOnes) {
    // Entry i of the sieve stands for 1000000 + 2i + 1, so even numbers have no entry.
    const BitSieve sieve(Of(1000000), 500);
    int next = sieve.Search(0);
    for (int i = 0; i < 500; i++) {
        const int number = 1000000 + 2 * i + 1;
        bool isPrime = true;  // below 19200^2, the sieve alone decides
        for (int factor = 3; factor * factor <= number; factor += 2) {
            isPrime = isPrime && number % factor != 0;
        }
        EXPECT_EQ(next == i, isPrime) << number;
        // Search runs again only after its last find has been passed, so a skipped prime and a
        // composite let through both show up. The first find is 1, for 1000003, as 1000001 = 101 *
        // 9901.
        next = next == i ? sieve.Search(i + 1) : next;
    }
    EXPECT_EQ(sieve.Search(500), -1);
}

TEST(PrimesTest, SearchFindsTheNextPrimeOfAResidueClass) {
    // A `prime` of 0 means that the search must fail. In the row from 90, the numbers that leave 4
    // modulo 5 are 94, 99, 104 and 109, and only the last is prime. In the last row the start lies
    // above the limit, so the range is empty.
    static constexpr struct {
        int from, limit, residue, modulus, prime;
    } kCases[] = {
        {14, 100, 1, 6, 19}, {14, 100, 0, 1, 17},
        {17, 17, 0, 1, 17},  // a small prime is no multiple of itself
        {24, 28, 0, 1, 0},   {90, 400, 4, 5, 109},
        {200, 100, 0, 1, 0},
    };
    for (const auto& c : kCases) {
        BigInt candidate = Of(c.from);
        // The candidate is both the start of the search and, on success, the prime found.
        const bool found = SearchPrimeInRange(candidate, Of(c.limit), Of(c.residue), Of(c.modulus));
        EXPECT_EQ(found ? candidate.LongValue() : 0, c.prime) << c.from;
    }
    BigInt out;
    // Without a prime between 24 and 28 the random search has to give up instead of drawing for
    // ever. The next line shows that both ends belong to the range.
    EXPECT_FALSE(RandomPrimeInRange(Of(24), Of(28), Of(0), Of(1), out));
    EXPECT_TRUE(RandomPrimeInRange(Of(23), Of(23), Of(0), Of(1), out) && out.Equals(Of(23)));
}

TEST(PrimesTest, RandomPrimesHaveTheirSize) {
    for (const int bits : {16, 64, 256, 512}) {
        const BigInt prime = LargePrime(bits, 100);
        EXPECT_EQ(prime.BitLength(), bits);
        EXPECT_TRUE(FermatTest(prime, 100));
    }
}

TEST(DhGroupsTest, GroupsAreFoundByTheirExactSize) {
    // A size that the family lacks gives the family's default, not the nearest size: 2049 leads to
    // 1024 for Modp, and 1024 leads to 2048 for Ffdhe.
    static constexpr struct {
        DhFamily family;
        int bits, found;
    } kCases[] = {
        {DhFamily::Modp, 2048, 2048},  {DhFamily::Modp, 2049, 1024},  {DhFamily::Modp, 0, 1024},
        {DhFamily::Ffdhe, 8192, 8192}, {DhFamily::Ffdhe, 1024, 2048}, {DhFamily::Export, 0, 512},
    };
    for (const auto& c : kCases) {
        const DhGroup& group = FindDhGroup(c.family, c.bits);
        EXPECT_EQ(group.bits, c.found);
        // Measures the prime itself, so a wrong digit count in the table can't hide behind a
        // correct `bits`.
        EXPECT_EQ(BigInt::FromText(group.prime, 16).BitLength(), c.found);
    }
    const BigInt prime = BigInt::FromText(FindDhGroup(DhFamily::Export, 512).prime, 16);
    EXPECT_TRUE(FermatTest(prime, 100));
    // Shifting an odd prime right gives (p - 1) / 2, as 23 gives 11. When that is prime as well,
    // the only orders possible in the group are 1, 2, (p - 1) / 2 and p - 1.
    EXPECT_TRUE(FermatTest(prime.ShiftRight(1), 100));
}

}  // namespace
