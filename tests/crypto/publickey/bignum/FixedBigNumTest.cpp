// The two fronts on BigInt. Long numbers are by Python.
#include "crypto/publickey/bignum/FixedBigNum.h"

#include "crypto/VectorFile.h"
#include "crypto/publickey/bignum/MutableBigInt.h"

namespace {

using F = FixedBigNum;

F Of(std::int64_t value) {
    return F(BigInt::FromInt64(value));
}
// Gives 2^bits + plus. A negative `plus` goes below the power: PowerOfTwo(127, -1) is the prime
// 2^127 - 1.
F PowerOfTwo(int bits, int plus = 0) {
    return F(BigInt::One().ShiftLeft(bits).Add(BigInt::FromInt64(plus)));
}
std::string Hex(const BigInt& value) {
    ByteString text;
    EXPECT_EQ(value.ToText(16, text), 0);
    return text.Data();
}

// Each row calls one operation and compares its code, its value and its width in words. A failing
// row expects 1 again, which shows that a refused operation leaves `out` as it was.
TEST(FixedBigNumTest, GivesResultsWidthsAndCodes) {
    // These are static because the lambdas below capture nothing and so can name only locals with
    // static storage. `full` fills 384 words of 32 bits with ones; `tooLong` is larger by one and
    // needs a 385th word.
    static const F prime = PowerOfTwo(127, -1), full = PowerOfTwo(384 * 32, -1),
                   tooLong = PowerOfTwo(384 * 32);
    const struct {
        int (*run)(F& out);
        int code;
        const char* value;  // `out` begins as 1
        int count;
    } kCases[] = {
        {[](F& out) { return F::Subtract(Of(3), Of(5), out); }, 0, "-2", 1},
        {[](F& out) { return F::AddMagnitudes(Of(-3), Of(5), out); }, 0, "8", 1},
        {[](F& out) { return F::MultiplyWord(Of(-2), 0x80000000, out); }, 0, "-100000000", 2},
        {[](F& out) { return F::AddWord(full, 1, out); }, 20480, "1", 1},
        {[](F& out) { return F::Mod(Of(-100), Of(7), out); }, 0, "2", 1},
        {[](F& out) { return F::Mod(Of(100), Of(0), out); }, 20481, "1", 1},
        {[](F& out) { return out.ShiftLeft(383 * 32); }, 20480, "1", 1},
        {[](F& out) { return out.SetBit(70, false) | out.SetBit(1, true); }, 0, "3", 3},
        {[](F& out) { return F::MontgomeryProduct(Of(2), Of(2), Of(7), 1, out); }, 0, "1", 1},
        {[](F& out) {
             // 3 * 0xaaaaaaab is 0x200000001, which leaves 1 modulo 2^32, so the factor is the
             // inverse of 3.
             F gcd;
             return F::BinaryExtendedGcd(Of(3), PowerOfTwo(32), gcd, out);
         },
         0, "aaaaaaab", 1},
        {[](F& out) {
             // Here `out` takes the place of the divisor, not of the factor: the greatest common
             // divisor of 36 and 12 is 12, or c.
             F factor;
             return F::BinaryExtendedGcd(Of(36), Of(12), out, factor);
         },
         0, "c", 1},
        {[](F& out) { return F::BinaryExtendedGcd(Of(3), Of(0), out, out); }, 20481, "1", 1},
        {[](F& out) { return FixedModPow(Of(7), PowerOfTwo(70, 1), prime, out); }, 0,
         "6dc8275b95add1e0bac9afa042fb235f", 4},
        {[](F& out) { return FixedModPowPadded(Of(3), Of(2), full, out); }, 0, "9", 384},
        {[](F& out) { return FixedModPow(tooLong, Of(2), prime, out); }, 20480, "1", 1},
        {[](F& out) { return FieldDivide(Of(10), Of(7), prime, out); }, 0,
         "4924924924924924924924924924924a", 4},
        {[](F& out) {
             // 1 is odd, so the modulus is added before halving: (1 + 2^127 - 1) / 2 = 2^126.
             // Input and output are the same object.
             FieldHalve(out, prime, out);
             return 0;
         },
         0, "40000000000000000000000000000000", 4},
    };
    for (const auto& c : kCases) {
        // The rows have no names, so a failure is reported with the row's position in the table.
        SCOPED_TRACE(&c - kCases);
        F out;
        EXPECT_EQ(c.run(out), c.code);
        EXPECT_EQ(Hex(out.Value()), c.value);
        // The width needs its own check because leading zero words don't show in the text: the
        // padded power is 9 but keeps the 384 words of its modulus.
        EXPECT_EQ(out.Count(), c.count);
    }

    ByteString bytes;
    // ToBytes writes whole words, so five bytes come back as eight. ToFixedBytes refuses a length
    // that is too short and fills a longer one with zeros in front.
    const F five = F::FromBytes("\1\2\3\4\5");
    EXPECT_EQ(five.ToBytes(bytes), 0);
    EXPECT_EQ(ToHex(bytes), "0000000102030405");
    EXPECT_EQ(five.ToFixedBytes(4, bytes), 1419);
    EXPECT_EQ(five.ToFixedBytes(6, bytes), 0);
    EXPECT_EQ(ToHex(bytes), "000102030405");
}

TEST(MutableBigIntTest, InvertsAndDividesInPlace) {
    MutableBigInt three(3), ten(10), out;
    EXPECT_EQ(InverseMod32(3), 0xaaaaaaabu);
    EXPECT_EQ(three.InverseModPowerOfTwo(100, out), 0);
    // Three times this number is 2^101 + 1, which is 1 modulo 2^100.
    EXPECT_EQ(Hex(out.Value()), "aaaaaaaaaaaaaaaaaaaaaaaab");
    // An even number has no inverse modulo a power of two.
    EXPECT_EQ(ten.InverseModPowerOfTwo(8, out), 2002);
    const MutableBigInt prime(PowerOfTwo(127, -1).Value());
    // Fixup divides by 2^70 modulo the prime. Since 2^127 is 1 there, that equals multiplying by
    // 2^57, and 5 * 2^57 is a followed by 14 zeros.
    EXPECT_EQ(Hex(MutableBigInt::Fixup(MutableBigInt(5), prime, 70).Value()), "a00000000000000");
    // 2^3 = 8 is 1 modulo 7, so its inverse is 1 too.
    EXPECT_TRUE(MutableBigInt::InverseOfPowerOfTwo(MutableBigInt(7), 3).IsOne());

    // The refused division must leave `ten` alone although it is also the remainder, as the next
    // steps still count on 10.
    EXPECT_EQ(ten.Divide(MutableBigInt(), out, ten), 2001);
    EXPECT_EQ(three.Difference(ten), -1);  // leaves 7 in the larger
    // The remainder goes back into the dividend: 7 = 2 * 3 + 1 leaves 2 in `out` and 1 in `ten`.
    EXPECT_EQ(ten.Divide(three, out, ten), 0);
    EXPECT_EQ(Hex(out.Value()) + " " + Hex(ten.Value()), "2 1");
}

}  // namespace
