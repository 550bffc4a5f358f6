/*
 * Works through the arrays limb by limb, handing a carry or borrow on to the next position. The
 * modular functions compute a plain sum or difference first and then correct it by a masked
 * modulus, so no branch shows which case occurred. Division scales copies of its inputs, estimates
 * one quotient digit at a time from the top limbs, subtracts that multiple of the divisor and
 * repairs an estimate that was one too large.
 */
#include "crypto/publickey/bignum/limbs.h"

#include "runtime/ByteOrder.h"

void MultiplyLimbs(Limb* out, const Limb* left, std::size_t leftCount, const Limb* right,
                   std::size_t rightCount) {
    // AddProduct adds to what is there, so the array must start at zero. The limb behind each row
    // is still untouched, which is why its carry can simply be assigned.
    std::fill_n(out, leftCount + rightCount, 0);
    for (std::size_t i = 0; i < leftCount; i++) {
        out[i + rightCount] = AddProduct(out + i, right, rightCount, left[i]);
    }
}

// Every product of two different limbs counts twice, so it is computed once and doubled.
void SquareLimbs(Limb* out, const Limb* source, std::size_t count) {
    std::fill_n(out, 2 * count, 0);
    // With three limbs, the first turn puts limb 0 times limbs 1 and 2 at out[1], and the second
    // puts limb 1 times limb 2 at out[3].
    for (std::size_t i = 0; i + 1 < count; i++) {
        out[i + count] = AddProduct(out + 2 * i + 1, source + i + 1, count - i - 1, source[i]);
    }
    Limb shiftedOut = 0, carry = 0;
    for (std::size_t i = 0; i < count; i++) {
        const WideLimb square = static_cast<WideLimb>(source[i]) * source[i];
        const Limb low = out[2 * i], high = out[2 * i + 1];
        // Doubling and adding the squares share one pass: shiftedOut brings the top bit of the
        // previous pair, and carry links the additions.
        out[2 * i] = AddWithCarry(low << 1 | shiftedOut, static_cast<Limb>(square), carry);
        out[2 * i + 1] =
            AddWithCarry(high << 1 | low >> 63, static_cast<Limb>(square >> 64), carry);
        shiftedOut = high >> 63;
    }
}

void ShiftLimbsLeft(Limb* limbs, std::size_t count, std::size_t bits) {
    const std::size_t whole = bits / 64, rest = bits % 64;
    // Runs from the top down, because each limb is built from lower ones that must still hold
    // their old values.
    for (std::size_t i = count; i-- > 0;) {
        const Limb from = i >= whole ? limbs[i - whole] : 0;
        const Limb below = i > whole ? limbs[i - whole - 1] : 0;
        // A shift by 64 is undefined in C++, so whole-limb shifts take their own path. For 70
        // bits, each limb joins the one below shifted left by 6 and the one below that shifted
        // right by 58.
        limbs[i] = rest == 0 ? from : from << rest | below >> (64 - rest);
    }
}

void ShiftLimbsRight(Limb* limbs, std::size_t count, std::size_t bits) {
    const std::size_t whole = bits / 64, rest = bits % 64;
    // Runs upwards, since the sources lie above the limb being written.
    for (std::size_t i = 0; i < count; i++) {
        const Limb from = whole < count - i ? limbs[i + whole] : 0;
        const Limb above = whole + 1 < count - i ? limbs[i + whole + 1] : 0;
        limbs[i] = rest == 0 ? from : from >> rest | above << (64 - rest);
    }
}

Limb MaskIfZero(const Limb* limbs, std::size_t count) {
    Limb all = 0;
    for (std::size_t i = 0; i < count; i++) {
        all |= limbs[i];
    }
    return MaskIfZero(all);
}

Limb MaskIfLess(const Limb* left, const Limb* right, std::size_t count) {
    Limb borrow = 0;
    for (std::size_t i = 0; i < count; i++) {
        // Only the final borrow matters: it is 1 exactly when left is smaller, so equal numbers
        // give an empty mask.
        SubtractWithBorrow(left[i], right[i], borrow);
    }
    return MaskOfBit(borrow);
}

void AddModulo(Limb* out, const Limb* left, const Limb* right, const Limb* modulus,
               std::size_t count) {
    const Limb carry = AddLimbs(out, left, right, count);
    // A carry means the sum outgrew the array, even if what remains looks smaller than the
    // modulus. The subtraction then wraps around to the right value, and its last borrow cancels
    // the carry.
    const Limb tooBig = MaskOfBit(carry) | ~MaskIfLess(out, modulus, count);
    Limb borrow = 0;
    for (std::size_t i = 0; i < count; i++) {
        out[i] = SubtractWithBorrow(out[i], modulus[i] & tooBig, borrow);
    }
}

void SubtractModulo(Limb* out, const Limb* left, const Limb* right, const Limb* modulus,
                    std::size_t count) {
    // For 3 - 5 modulo 7 in one limb, the difference wraps to 2^64 - 2; adding 7 wraps back to 5.
    const Limb negative = MaskOfBit(SubtractLimbs(out, left, right, count));
    Limb carry = 0;
    for (std::size_t i = 0; i < count; i++) {
        out[i] = AddWithCarry(out[i], modulus[i] & negative, carry);
    }
}

void LimbsFromBytes(Limb* out, std::size_t count, const std::uint8_t* bytes, std::size_t length) {
    for (std::size_t i = 0; i < count; i++) {
        // Takes limbs from the end of the bytes. Ten bytes fill the first limb from bytes 2 to 9
        // and the second from bytes 0 and 1; later limbs find no length left and become zero.
        if (length >= 8) {
            length -= 8;
            out[i] = LoadBig<Limb>(bytes + length);
            continue;
        }
        out[i] = 0;
        for (std::size_t j = 0; j < length; j++) {
            out[i] = out[i] << 8 | bytes[j];
        }
        length = 0;
    }
}

void BytesFromLimbs(std::uint8_t* out, std::size_t length, const Limb* limbs, std::size_t count) {
    for (std::size_t i = 0; i < length; i++) {
        const Limb limb = i / 8 < count ? limbs[i / 8] : 0;
        out[length - 1 - i] = static_cast<std::uint8_t>(limb >> (i % 8 * 8));
    }
}

std::size_t BitLengthOfLimbs(const Limb* limbs, std::size_t count) {
    count = SignificantLimbs(limbs, count);
    return count == 0 ? 0 : (count - 1) * 64 + BitLengthOfLimb(limbs[count - 1]);
}

int CompareLimbs(const Limb* left, const Limb* right, std::size_t count) {
    // The highest limb that differs decides.
    for (std::size_t i = count; i-- > 0;) {
        if (left[i] != right[i]) {
            return left[i] < right[i] ? -1 : 1;
        }
    }
    return 0;
}

Limb DivideLimbsByLimb(Limb* limbs, std::size_t count, Limb divisor) {
    Limb remainder = 0;
    for (std::size_t i = count; i-- > 0;) {
        // The remainder is always below the divisor, so the quotient of these two limbs fits in
        // one.
        const WideLimb value = static_cast<WideLimb>(remainder) << 64 | limbs[i];
        limbs[i] = static_cast<Limb>(value / divisor);
        remainder = static_cast<Limb>(value % divisor);
    }
    return remainder;
}

namespace {

// The quotient digit of Knuth's algorithm D from the three top limbs of the dividend and the two
// of the normalised divisor: right, or one too large.
Limb EstimateDigit(const Limb* top, Limb divisorHigh, Limb divisorLow) {
    const WideLimb value = static_cast<WideLimb>(top[0]) << 64 | top[-1];
    // When the top limbs are equal the quotient would not fit in a limb, so the largest digit is
    // the starting guess.
    Limb digit = top[0] >= divisorHigh ? ~Limb{0} : static_cast<Limb>(value / divisorHigh);
    WideLimb rest = value - static_cast<WideLimb>(digit) * divisorHigh;
    // Once rest exceeds one limb, the digit can't be too large any more, and shifting rest by 64
    // would lose its top bits.
    while (rest >> 64 == 0 && static_cast<WideLimb>(digit) * divisorLow > (rest << 64 | top[-2])) {
        digit--;
        rest += divisorHigh;
    }
    return digit;
}

// dividend -= digit * divisor, where the dividend has one limb more; returns the borrow.
Limb SubtractProduct(Limb* dividend, const Limb* divisor, std::size_t count, Limb digit) {
    Limb carry = 0, borrow = 0;
    for (std::size_t i = 0; i < count; i++) {
        // A full product plus a full carry still fits in 128 bits. The carry of the products and
        // the borrow of the differences are kept apart until the last limb.
        const WideLimb product = static_cast<WideLimb>(divisor[i]) * digit + carry;
        carry = static_cast<Limb>(product >> 64);
        dividend[i] = SubtractWithBorrow(dividend[i], static_cast<Limb>(product), borrow);
    }
    dividend[count] = SubtractWithBorrow(dividend[count], carry, borrow);
    return borrow;
}

}  // namespace

void DivideLimbs(Limb* quotient, Limb* dividend, std::size_t dividendCount, const Limb* divisor,
                 std::size_t divisorCount) {
    // The estimate needs two divisor limbs, so a single one is handled separately.
    if (divisorCount == 1) {
        const Limb remainder = DivideLimbsByLimb(dividend, dividendCount, divisor[0]);
        if (quotient != nullptr) {
            std::copy_n(dividend, dividendCount, quotient);
        }
        std::fill_n(dividend, dividendCount, 0);
        dividend[0] = remainder;
        return;
    }
    // Sets the top bit of the divisor, which keeps the estimates close. Scaling both numbers alike
    // leaves the quotient unchanged; the extra limb of the dividend catches the bits shifted out.
    const std::size_t shift = 64 - BitLengthOfLimb(divisor[divisorCount - 1]);
    LimbVector scaled(divisor, divisor + divisorCount);
    ShiftLimbsLeft(scaled.data(), divisorCount, shift);
    LimbVector rest(dividendCount + 1);
    std::copy_n(dividend, dividendCount, rest.data());
    ShiftLimbsLeft(rest.data(), dividendCount + 1, shift);

    const Limb high = scaled[divisorCount - 1], low = scaled[divisorCount - 2];
    // Before each turn, the limbs from i upwards are below the divisor times 2^64, so the next
    // digit fits in one limb.
    for (std::size_t i = dividendCount - divisorCount + 1; i-- > 0;) {
        Limb digit = EstimateDigit(&rest[i + divisorCount], high, low);
        if (SubtractProduct(&rest[i], scaled.data(), divisorCount, digit) != 0) {
            digit--;
            // The borrow left the top limb at all ones; the carry of adding the divisor back turns
            // it to zero.
            rest[i + divisorCount] += AddLimbs(&rest[i], &rest[i], scaled.data(), divisorCount);
        }
        if (quotient != nullptr) {
            quotient[i] = digit;
        }
    }
    // Undoes the scaling, which had multiplied the remainder too.
    ShiftLimbsRight(rest.data(), dividendCount + 1, shift);
    std::copy_n(rest.data(), dividendCount, dividend);
}
