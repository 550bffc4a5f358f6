/*
 * Finds primes by sieving a run of numbers with a table of small primes and putting the survivors
 * to a strong probable-prime test. LargePrime draws an even base and lets BitSieve search the odd
 * numbers after it. SearchPrimeInRange lets RangeSieve walk an arithmetic progression up to a
 * limit, and RandomPrimeInRange calls it from random starting points. FermatTest has the last word
 * on both paths, so a sieve may leave composites unmarked at no cost but time.
 */
#include "crypto/publickey/bignum/primes.h"

#include <algorithm>
#include <utility>

#include "crypto/publickey/bignum/Montgomery.h"

namespace {

// A sieve of Eratosthenes over the odd numbers, run at compile time. Entry 0 stays 1, so loops
// over the table start at index 1; 2 is missing because the sieves handle parity themselves.
constexpr auto MakeSmallPrimeTable() {
    constexpr std::size_t kLimit = 32720;
    std::array<bool, kLimit> composite{};
    std::array<std::uint16_t, kSmallPrimes> table{1};
    std::size_t count = 1;
    for (std::size_t number = 3; number < kLimit; number += 2) {
        if (composite[number]) {
            continue;
        }
        table[count++] = static_cast<std::uint16_t>(number);
        // Smaller multiples have a smaller factor and are crossed out already, and the double step
        // skips the even ones: 3 crosses out 9, 15, 21.
        for (std::size_t i = number * number; i < kLimit; i += 2 * number) {
            composite[i] = true;
        }
    }
    return table;
}

}  // namespace

constexpr std::array<std::uint16_t, kSmallPrimes> kSmallPrimeTable = MakeSmallPrimeTable();
// A kSmallPrimes that is too large would leave zeros at the end of the table and fail here; one
// too small already fails as a write out of bounds in a constant expression.
static_assert(kSmallPrimeTable.back() == 32719);

namespace {

// More bases than the certainty asks for are no use; long numbers need fewer.
int TrialsFor(int bits, int certainty) {
    static constexpr struct {
        int bitsBelow, trials;
    } kTrials[] = {{100, 100}, {256, 43}, {512, 30}, {768, 16}, {1024, 8}, {INT32_MAX, 4}};
    const auto* row = kTrials;
    // Stops at the first row whose bound is above `bits`: 256 bits pass the row {256, 43} and get
    // 30 trials, which a certainty of 5 cuts to 5.
    while (bits >= row->bitsBelow) {
        row++;
    }
    return std::min(row->trials, certainty);
}

// With n - 1 = 2^twos * odd, a prime n has base^odd = 1, or -1 after at most twos - 1 squares.
bool PassesStrongTest(const Montgomery& n, const BigInt& base, const BigInt& odd, int twos) {
    const std::size_t count = n.Count();
    // All three vectors get the length of the modulus, since vectors of different lengths would
    // never compare equal.
    LimbVector power = base.Limbs(), one(count),
               minusOne(n.ModulusLimbs(), n.ModulusLimbs() + count);
    power.resize(count);
    one[0] = 1;
    // n is odd, so this cannot borrow from the next limb.
    minusOne[0]--;
    n.Exp(power.data(), power.data(), odd.Limbs().data(), odd.Limbs().size());
    if (power == one) {
        return true;
    }
    // For n = 13, n - 1 = 2^2 * 3; base 2 gives 2^3 = 8, and one square gives 64 mod 13 = 12,
    // which is -1. A power that becomes 1 here stays 1 and fails.
    for (int i = 1; i < twos && power != minusOne; i++) {
        n.Multiply(power.data(), power.data(), power.data());
    }
    return power == minusOne;
}

}  // namespace

bool FermatTest(const BigInt& n, int certainty) {
    static const BigInt three = BigInt::FromInt64(3);
    // Of the even numbers and those up to 3, just 3 passes; 2 gets false too. From here on n is
    // odd, as Montgomery arithmetic needs, and n - 1 has at least one factor 2.
    if (!n.IsOdd() || n.CompareTo(three) <= 0) {
        return n.Equals(three);
    }
    const Montgomery arithmetic(n.Limbs().data(), n.Limbs().size(), Montgomery::Modulus::Secret);
    const BigInt order = n.Subtract(BigInt::One());
    const int twos = order.LowestSetBit(), bits = n.BitLength();
    const BigInt odd = order.ShiftRight(twos);
    for (int trials = TrialsFor(bits, certainty); trials > 0; trials--) {
        // A base of bits - 1 bits is below n, so it needs no reduction.
        if (!PassesStrongTest(arithmetic, BigInt::FromRandomBits(bits - 1), odd, twos)) {
            return false;
        }
    }
    return true;
}

BitSieve::BitSieve(const BigInt& base, int length)
    : base_(base), composite_(static_cast<std::size_t>(length)) {
    constexpr int kPrimeLimit = 19200;  // further primes cost more than the tests they save
    for (std::size_t i = 1; i < kSmallPrimes && kSmallPrimeTable[i] < kPrimeLimit; i++) {
        const int prime = kSmallPrimeTable[i];
        // base + first is the first odd multiple above the base.
        int first = prime - static_cast<int>(base.DivideByWord(static_cast<std::uint32_t>(prime)));
        // The base is even, so an even distance leads to an even multiple, and one more prime
        // makes it odd. For base 100 and prime 3, the distance 2 becomes 5, which is 105.
        first += first % 2 == 0 ? prime : 0;
        // An odd distance d belongs to bit d / 2, and a step of `prime` bits is 2 * prime in
        // numbers: 105 is bit 2, the next is 111 at bit 5.
        MarkMultiples(first / 2, prime);
    }
}

void BitSieve::MarkMultiples(std::int64_t start, int step) {
    const auto length = static_cast<std::int64_t>(composite_.size());
    for (std::int64_t i = start; i < length; i += step) {
        composite_[static_cast<std::size_t>(i)] = true;
    }
}

int BitSieve::Search(int start) const {
    // Retrieve asks for i + 1 even after the last bit, so the start is cut to the end of the
    // vector.
    const auto found =
        std::find(composite_.begin() + std::min<std::ptrdiff_t>(start, std::ssize(composite_)),
                  composite_.end(), false);
    return found == composite_.end() ? -1 : static_cast<int>(found - composite_.begin());
}

// `out` takes each candidate in turn, so after a false it may hold a composite.
bool BitSieve::Retrieve(int certainty, BigInt& out) const {
    for (int i = Search(0); i >= 0; i = Search(i + 1)) {
        out = base_.Add(BigInt::FromInt64(2 * i + 1));
        if (FermatTest(out, certainty)) {
            return true;
        }
    }
    return false;
}

BigInt LargePrime(int bits, int certainty) {
    // For 1024 bits this gives 51 * 64 = 3264 odd numbers. About one in 355 of that size is prime,
    // so an empty window is rare.
    const int length = std::max(bits / 20, 1) * 64;
    BigInt prime;
    while (true) {
        const BigInt base = BigInt::FromRandomBits(bits).ShiftRight(1).ShiftLeft(1);
        // A window that starts close to 2^bits can run past it, so the length is checked and a new
        // base drawn if it is wrong.
        if (BitSieve(base, length).Retrieve(certainty, prime) && prime.BitLength() == bits) {
            return prime;
        }
    }
}

namespace {

// Extended Euclid: each rest stays equal to its factor times `value` modulo `prime`. For 3 modulo
// 7 the last factor is -2, returned as 5, and 3 * 5 = 15 = 1. `value` must not be a multiple of
// `prime`.
std::uint32_t InverseModulo(std::uint32_t value, std::uint32_t prime) {
    std::int64_t factor = 1, lastFactor = 0, rest = value, lastRest = prime;
    while (rest > 0) {
        const std::int64_t quotient = lastRest / rest;
        lastRest = std::exchange(rest, lastRest - quotient * rest);
        lastFactor = std::exchange(factor, lastFactor - quotient * factor);
    }
    return static_cast<std::uint32_t>(lastFactor < 0 ? lastFactor + prime : lastFactor);
}

// Goes through base, base + step, base + 2 * step, and so on, without the multiples of small
// primes.
class RangeSieve {
public:
    RangeSieve(const BigInt& base, const BigInt& limit, const BigInt& step)
        : base_(base), limit_(limit), step_(step) {
        Mark();
    }

    // index_ keeps the place between calls, so candidates come in ascending order and once each.
    // After the last window base_ is above limit_, and further calls keep returning false.
    bool Next(BigInt& out) {
        while (base_.CompareTo(limit_) <= 0) {
            for (; index_ < composite_.size(); index_++) {
                if (!composite_[index_]) {
                    out = Candidate(index_++);
                    return true;
                }
            }
            base_ = Candidate(composite_.size());
            Mark();
        }
        return false;
    }

private:
    // Just above the largest small prime, 32719, so the first index found for a prime always lies
    // within a full window.
    static constexpr std::int64_t kWindow = 32768;

    BigInt Candidate(std::size_t index) const {
        return base_.Add(step_.Multiply(BigInt::FromInt64(static_cast<std::int64_t>(index))));
    }

    void Mark() {
        // Both ends count: base 7, limit 30 and step 10 give 23 / 10 + 1 = 3 candidates, 7, 17 and
        // 27.
        const BigInt count = limit_.Subtract(base_).Divide(step_).Add(BigInt::One());
        const std::int64_t length =
            count.CompareTo(BigInt::FromInt64(kWindow)) < 0 ? count.LongValue() : kWindow;
        composite_.assign(static_cast<std::size_t>(std::max<std::int64_t>(length, 0)), false);
        index_ = 0;
        for (std::size_t i = 1; i < kSmallPrimes; i++) {
            MarkMultiplesOf(kSmallPrimeTable[i]);
        }
    }

    void MarkMultiplesOf(std::uint32_t prime) {
        const std::uint32_t step = step_.DivideByWord(prime);
        if (step == 0) {
            return;  // all candidates or none are multiples, and the test will tell
        }
        const std::uint32_t missing = (prime - base_.DivideByWord(prime)) % prime;
        // Solves base + i * step = 0 modulo the prime. For base 11, step 10 and prime 7, `missing`
        // is 3 and the inverse of 3 is 5, so i = 15 % 7 = 1, which is 21.
        std::size_t i = static_cast<std::uint64_t>(missing) * InverseModulo(step, prime) % prime;
        // The length check spares long numbers the BigInt work, as they cannot equal a 16-bit
        // prime.
        if (base_.BitLength() <= 32 && i < composite_.size() &&
            Candidate(i).Equals(BigInt::FromInt64(prime))) {
            i += prime;  // a small prime is no multiple of itself
        }
        for (; i < composite_.size(); i += prime) {
            composite_[i] = true;
        }
    }

    BigInt base_;
    const BigInt limit_, step_;
    std::vector<bool> composite_;
    std::size_t index_ = 0;
};

}  // namespace

bool SearchPrimeInRange(BigInt& candidate, const BigInt& limit, const BigInt& residue,
                        const BigInt& modulus) {
    // Doubling skips the even candidates: 2 modulo 5 becomes 7 modulo 10. The doubled modulus is
    // even, so this recurses just once.
    if (modulus.IsOdd()) {
        // The same primes, except for 2, are odd residues modulo the double.
        const BigInt odd = residue.IsOdd() ? residue : residue.Add(modulus);
        return SearchPrimeInRange(candidate, limit, odd, modulus.ShiftLeft(1));
    }
    BigInt distance;
    // The way up to the first number of the residue class: from 20 to 7 modulo 10 it is -13 mod 10
    // = 7, which gives 27.
    if (residue.Subtract(candidate).Mod(modulus, distance) != 0) {
        return false;
    }
    RangeSieve sieve(candidate.Add(distance), limit, modulus);
    BigInt next;
    while (sieve.Next(next)) {
        if (FermatTest(next, 5)) {
            // `candidate` changes on success alone; RandomPrimeInRange counts on that when it
            // passes `out`.
            candidate = std::move(next);
            return true;
        }
    }
    return false;
}

bool RandomPrimeInRange(const BigInt& lower, const BigInt& upper, const BigInt& residue,
                        const BigInt& modulus, BigInt& out) {
    const BigInt range = upper.Subtract(lower);
    if (range.Sign() < 0) {
        return false;
    }
    // Wide enough for about as many candidates as `upper` has bits, which keeps each random
    // attempt short.
    const BigInt window = modulus.Multiply(BigInt::FromInt64(upper.BitLength()));
    for (int attempt = 1; attempt <= 15; attempt++) {
        BigInt offset;
        // Draws above the range are thrown away, not reduced, as a reduction would favour small
        // offsets. The range has its top bit set, so at least half of the possible values fit.
        do {
            const int bits = range.BitLength();
            offset = BigInt::FromRandomBits(bits + 1).ModPowerOfTwo(bits);
        } while (offset.CompareTo(range) > 0);
        out = lower.Add(offset);
        const BigInt end = out.Add(window);
        if (SearchPrimeInRange(out, end.CompareTo(upper) < 0 ? end : upper, residue, modulus)) {
            return true;
        }
    }
    // Few or no primes: take the first there is.
    out = lower;
    // This goes through the whole range, so a false means that no candidate in it passed, not that
    // the random attempts had bad luck.
    return SearchPrimeInRange(out, upper, residue, modulus);
}
