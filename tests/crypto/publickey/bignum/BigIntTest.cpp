/*
 * Pins down BigInt with small cases that can be worked out by hand, with the stress on edges:
 * signs, zero, word borders and input that can't be used. Most tests walk a table, build their
 * numbers from 64-bit integers or text, run one operation and compare the result as decimal text.
 * Where an operation can fail, its code and result are folded into one string, so that a row can
 * expect either a number or an error. The tests share no state and can run in any order.
 */
#include "crypto/publickey/bignum/BigInt.h"

#include "crypto/VectorFile.h"

namespace {

BigInt Of(std::int64_t value) {
    return BigInt::FromInt64(value);
}

std::string Text(const BigInt& value, int radix = 10) {
    ByteString digits;
    EXPECT_EQ(value.ToText(radix, digits), 0);
    return std::string(digits.View());
}

// The result of an operation that may fail, or its code.
std::string Text(int code, const BigInt& value) {
    // After a failure the value is not looked at, so the tests demand nothing of what an operation
    // leaves in its output.
    return code == 0 ? Text(value) : "error " + std::to_string(code);
}

// The bytes are the shortest big-endian two's complement form. 128 needs a leading 00, since 80
// alone reads as -128, and -129 needs ff before 7f.
TEST(BigIntTest, SignedBytesKeepOneSignBit) {
    static constexpr struct {
        std::int64_t value;
        const char* bytes;
    } kCases[] = {{0, "00"},    {127, "7f"},    {128, "0080"},  {255, "00ff"}, {-1, "ff"},
                  {-128, "80"}, {-129, "ff7f"}, {-256, "ff00"}, {-257, "feff"}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.value);
        ByteString bytes;
        ASSERT_EQ(Of(c.value).ToSignedBytes(bytes), 0);
        EXPECT_EQ(ToHex(bytes), c.bytes);
        EXPECT_EQ(BigInt::FromSignedBytes(bytes.View()).LongValue(), c.value);
    }
}

TEST(BigIntTest, WordsAndBitsAnswerInTwosComplement) {
    // The length leaves out the sign: -1 is nothing but sign bits, and -3 (...101) needs two bits.
    EXPECT_EQ(Of(-1).BitLength(), 0);
    EXPECT_EQ(Of(-3).BitLength(), 2);
    EXPECT_EQ(Of(std::int64_t{1} << 32).BitLength(), 33);
    EXPECT_EQ(Of(-1).GetInt(0), 0xFFFFFFFF);
    // Words past the end repeat the sign, so a negative number goes on as all ones.
    EXPECT_EQ(Of(-7).GetInt(5), 0xFFFFFFFF);
    // -2^64 has 64 zero bits and only ones above them, so words 0 and 1 are zero and word 2 is all
    // ones.
    const BigInt value = Of(1).ShiftLeft(64).Negate();
    EXPECT_EQ(value.GetInt(1), 0u);
    EXPECT_EQ(value.GetInt(2), 0xFFFFFFFF);
    EXPECT_FALSE(value.TestBit(63));
    EXPECT_TRUE(value.TestBit(64));
}

TEST(BigIntTest, TextsGoBothWays) {
    static constexpr struct {
        const char* text;
        int radix;
        const char* decimal;
    } kCases[] = {
        {"00012", 10, "12"},
        {"ff", 16, "255"},
        {"FF", 16, "255"},
        {"100000000", 16, "4294967296"},
        {"1000000000000000000000", 10, "1000000000000000000000"},  // a group of zeros
        {"10", 33, "0"},
        {"1 0", 10, "0"},
        {"", 10, "0"},
    };
    // Text that can't be read, be it for an unknown radix, a stray character or no digits, gives 0
    // and no error.
    for (const auto& c : kCases) {
        EXPECT_EQ(Text(BigInt::FromText(c.text, c.radix)), c.decimal) << c.text;
    }
    EXPECT_EQ(Text(Of(-255), 16), "-ff");
    EXPECT_EQ(Text(Of(0), 16), "0");
    EXPECT_EQ(Text(Of(35), 99), "35");  // an unknown radix counts as 10
    ByteString digits;
    // Unlike ToText, this function writes upper-case digits.
    ASSERT_EQ(Int64ToText(255, 16, digits), 0);
    EXPECT_EQ(digits.View(), "FF");
}

TEST(BigIntTest, DivisionRoundsTowardsZeroAndShiftsRoundDown) {
    // -7 is -3 * 2 - 1, so the remainder takes the sign of the dividend. Dividing by zero yields 0
    // for both results.
    EXPECT_EQ(Text(Of(-7).Divide(Of(2))), "-3");
    EXPECT_EQ(Text(Of(-7).Remainder(Of(2))), "-1");
    EXPECT_EQ(Text(Of(7).Remainder(Of(-2))), "1");
    EXPECT_EQ(Text(Of(7).Divide(Of(0))), "0");
    EXPECT_EQ(Text(Of(7).Remainder(Of(0))), "0");
    // -2.5 rounds down to -3, and for the same reason a long shift of a negative number ends at
    // -1, not 0. A negative count shifts left: 5 * 4 = 20.
    EXPECT_EQ(Text(Of(-5).ShiftRight(1)), "-3");
    EXPECT_EQ(Text(Of(-5).ShiftRight(1000)), "-1");
    EXPECT_EQ(Text(Of(5).ShiftRight(-2)), "20");
    BigInt quotient;
    // Returns the remainder of the magnitude, 100 = 14 * 7 + 2, while the quotient keeps the sign.
    EXPECT_EQ(Of(-100).DivideByWord(7, &quotient), 2u);
    EXPECT_EQ(Text(quotient), "-14");
}

TEST(BigIntTest, ModularResultsLieBelowTheModulus) {
    // A modulus of zero or below gives 2003, a missing inverse 2002. Negative values are reduced
    // first: -4 is 3 modulo 7, and 3 * 5 = 15 leaves 1. Modulo 1 the only result is 0.
    static constexpr struct {
        int (BigInt::*operation)(const BigInt&, BigInt&) const;
        std::int64_t value, modulus;
        const char* result;
    } kCases[] = {
        {&BigInt::Mod, -7, 3, "2"},
        {&BigInt::Mod, 7, 0, "error 2003"},
        {&BigInt::Mod, 7, -3, "error 2003"},
        {&BigInt::ModInverse, 3, 7, "5"},
        {&BigInt::ModInverse, -4, 7, "5"},
        {&BigInt::ModInverse, 4, 8, "error 2002"},
        {&BigInt::ModInverse, 3, 8, "3"},
        {&BigInt::ModInverse, 3, 10, "7"},
        {&BigInt::ModInverse, 5, 1, "0"},
        {&BigInt::ModInverse, 0, 7, "error 2002"},
        {&BigInt::ModInverse, 3, 0, "error 2003"},
    };
    for (const auto& c : kCases) {
        BigInt out;
        const int code = (Of(c.value).*c.operation)(Of(c.modulus), out);
        EXPECT_EQ(Text(code, out), c.result) << c.value << " modulo " << c.modulus;
    }
}

TEST(BigIntTest, PowersTakeAnyExponentAndModulus) {
    // A negative exponent goes through the inverse: 3^-1 modulo 7 is 5, while 2 has none modulo 4.
    // Even moduli work as well: 7^3 = 343 = 28 * 12 + 7.
    static constexpr struct {
        std::int64_t base, exponent, modulus;
        const char* result;
    } kCases[] = {
        {4, 13, 497, "445"},      {9, 5, 1, "0"},    {9, 0, 1, "0"},
        {9, 0, 5, "1"},           {0, 5, 7, "0"},    {-1, 2, 7, "1"},
        {-2, 3, 7, "6"},          {3, -1, 7, "5"},   {2, -1, 4, "error 2002"},
        {3, 5, 16, "3"},  // a power of two
        {7, 3, 12, "7"},  // even, with an odd factor
        {10, 3, 12, "4"},         {1000, 1, 7, "6"}, {3, 5, 0, "error 2003"},
        {3, 5, -7, "error 2003"},
    };
    for (const auto& c : kCases) {
        BigInt out;
        const int code = Of(c.base).ModPow(Of(c.exponent), Of(c.modulus), out);
        EXPECT_EQ(Text(code, out), c.result)
            << c.base << " ^ " << c.exponent << " mod " << c.modulus;
    }
    BigInt out;
    // Here the exponent -1 gives 1, where ModPow gives the inverse 5; the two can't be exchanged
    // for negative exponents.
    ASSERT_EQ(Of(3).ModPowBinary(Of(-1), Of(7), out), 0);
    EXPECT_EQ(Text(out), "1");
    // 2^16384 is 16385 bits long, and ModPow refuses a modulus of that size.
    EXPECT_EQ(Of(3).ModPow(Of(5), Of(1).ShiftLeft(16384), out), BigInt::kBadModulus);
    EXPECT_EQ(Of(3).Pow(-1, out), BigInt::kNegativeExponent);
    ASSERT_EQ(Of(-2).Pow(3, out), 0);
    EXPECT_EQ(Text(out), "-8");
}

TEST(BigIntTest, PowersOfTwoCutTheHighBits) {
    const BigInt value = Of((std::int64_t{1} << 40) + 5);
    EXPECT_EQ(Text(value.ModPowerOfTwo(32)), "5");
    EXPECT_EQ(Text(value.ModPowerOfTwo(0)), "0");
    EXPECT_EQ(Text(value.ModPowerOfTwo(64)), Text(value));
    // The second argument counts bits: 3^5 = 243 modulo 2^4 = 16 is 3.
    EXPECT_EQ(Text(Of(3).ModPowOfTwo(Of(5), 4)), "3");
}

TEST(BigIntTest, RandomNumbersHaveTheirHighestBit) {
    // The sizes include both sides of the 64-bit limb border. With one bit, the only number
    // allowed is 1.
    for (const int bits : {1, 31, 64, 65, 128}) {
        EXPECT_EQ(BigInt::FromRandomBits(bits).BitLength(), bits);
    }
}

}  // namespace
