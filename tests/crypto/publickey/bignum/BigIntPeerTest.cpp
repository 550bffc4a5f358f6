// Thousands of random operations, each done by libcrypto as well.
#include <openssl/bn.h>

#include <memory>
#include <random>

#include "crypto/VectorFile.h"
#include "crypto/publickey/bignum/BigInt.h"
#include "crypto/publickey/bignum/Montgomery.h"

namespace {

using Number = std::unique_ptr<BIGNUM, decltype(&BN_free)>;

Number NewNumber() {
    return {BN_new(), BN_free};
}

// Carries the magnitude over as bytes and the sign separately. Zero stays non-negative, as
// BN_set_negative ignores the sign for it.
Number Theirs(const BigInt& value) {
    ByteString bytes;
    EXPECT_EQ(value.ToUnsignedBytes(bytes), 0);
    Number number(BN_bin2bn(bytes.Bytes(), bytes.Length(), nullptr), BN_free);
    BN_set_negative(number.get(), value.Sign() < 0);
    return number;
}

// Results are compared as decimal text, so a failure prints both numbers and the conversion of
// long numbers is tested along the way.
std::string Text(const BIGNUM* number) {
    std::unique_ptr<char, void (*)(char*)> digits(BN_bn2dec(number),
                                                  [](char* text) { OPENSSL_free(text); });
    return digits.get();
}

std::string Text(const BigInt& value) {
    ByteString digits;
    EXPECT_EQ(value.ToText(10, digits), 0);
    return std::string(digits.View());
}

// Numbers whose limbs are often all zeros or all ones, where carries and estimates go wrong.
class NumberSource {
public:
    // Draws the length first, evenly from 1 to mostBits, so short numbers turn up as often as long
    // ones. The top bit is not forced, so the value may be shorter than drawn, or zero.
    BigInt Draw(int mostBits) {
        const int bits = 1 + static_cast<int>(random_() % static_cast<unsigned>(mostBits));
        LimbVector limbs(LimbsForBits(static_cast<std::size_t>(bits)));
        for (Limb& limb : limbs) {
            const Limb edges[] = {0, ~Limb{0}, 1, Limb{1} << 63};
            limb = random_() % 3 == 0 ? edges[random_() % 4] : random_();
        }
        // Clears what lies above the drawn length. For 70 bits there are two limbs, the shift is
        // 128 - 70 = 58, and the last limb keeps its low 6 bits.
        limbs.back() &= ~Limb{0} >> (limbs.size() * 64 - static_cast<std::size_t>(bits));
        return BigInt::FromLimbs(limbs.data(), limbs.size());
    }
    BigInt DrawSigned(int mostBits) {
        const BigInt value = Draw(mostBits);
        return random_() % 2 == 0 ? value : value.Negate();
    }
    // Doubling and adding 3 gives an odd number of at least 3: a draw of 0 becomes 3, a draw of 5
    // becomes 13. The result can be up to two bits longer than mostBits.
    BigInt DrawOddModulus(int mostBits) {
        return Draw(mostBits).ShiftLeft(1).Add(BigInt::FromInt64(3));
    }
    unsigned Below(unsigned limit) { return static_cast<unsigned>(random_() % limit); }

private:
    // The fixed seed makes each run repeat the same numbers, so a failure can be reproduced. An
    // added or removed draw changes all later ones.
    std::mt19937_64 random_{20};
};

class BigIntPeerTest : public KernelsTest {
protected:
    void Arithmetic();
    void Modular();

    NumberSource source_;
    std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> context_{BN_CTX_new(), BN_CTX_free};
};
ON_ALL_KERNELS(BigIntPeerTest);

// Eight results of one pair of numbers.
void BigIntPeerTest::Arithmetic() {
    const BigInt a = source_.DrawSigned(4200), b = source_.DrawSigned(4200);
    const Number x = Theirs(a), y = Theirs(b), result = NewNumber(), rest = NewNumber();
    ASSERT_EQ(BN_add(result.get(), x.get(), y.get()), 1);
    ASSERT_EQ(Text(a.Add(b)), Text(result.get()));
    ASSERT_EQ(BN_sub(result.get(), x.get(), y.get()), 1);
    ASSERT_EQ(Text(a.Subtract(b)), Text(result.get()));
    ASSERT_EQ(BN_mul(result.get(), x.get(), y.get(), context_.get()), 1);
    ASSERT_EQ(Text(a.Multiply(b)), Text(result.get()));
    ASSERT_EQ(BN_sqr(result.get(), x.get(), context_.get()), 1);
    ASSERT_EQ(Text(a.Square()), Text(result.get()));
    // BN_div fails for a zero divisor, which the source can draw.
    if (!b.IsZero()) {
        BigInt quotient, remainder;
        a.DivideAndRemainder(b, quotient, remainder);
        ASSERT_EQ(BN_div(result.get(), rest.get(), x.get(), y.get(), context_.get()), 1);
        ASSERT_EQ(Text(quotient), Text(result.get())) << Text(a) << " / " << Text(b);
        ASSERT_EQ(Text(remainder), Text(rest.get()));
    }
    // The count may exceed the length of a, so shifts that leave nothing are covered too.
    const int bits = static_cast<int>(source_.Below(4200));
    ASSERT_EQ(BN_lshift(result.get(), x.get(), bits), 1);
    ASSERT_EQ(Text(a.ShiftLeft(bits)), Text(result.get()));
    ASSERT_EQ(BN_rshift(result.get(), x.get(), bits), 1);
    // BN_rshift shifts the magnitude, while ours rounds down: -5 shifted by 1 is -2 there and -3
    // here. So only magnitudes are compared, and substr drops the minus sign, as BN_is_negative is
    // 1 or 0.
    ASSERT_EQ(Text(a.Abs().ShiftRight(bits)),
              Text(result.get()).substr(BN_is_negative(result.get())));
}

// Four results for one odd modulus.
void BigIntPeerTest::Modular() {
    const int bits = source_.Below(8) == 0 ? 4200 : 700;
    const BigInt modulus = source_.DrawOddModulus(bits);
    // The base may be negative and up to 70 bits longer than the number behind the modulus, so
    // ModPow and ModInverse have to reduce it themselves.
    const BigInt a = source_.DrawSigned(bits + 70), b = source_.Draw(bits);
    // Long exponents only where they are quick.
    const BigInt exponent = source_.Draw(bits > 700 ? 70 : 700);
    const Number m = Theirs(modulus), x = Theirs(a), result = NewNumber();
    BigInt ours;
    ASSERT_EQ(a.ModPow(exponent, modulus, ours), 0);
    // Brings x into the range from 0 to m - 1; the inverse below uses this reduced value again.
    ASSERT_EQ(BN_nnmod(x.get(), x.get(), m.get(), context_.get()), 1);
    ASSERT_EQ(BN_mod_exp(result.get(), x.get(), Theirs(exponent).get(), m.get(), context_.get()),
              1);
    ASSERT_EQ(Text(ours), Text(result.get()))
        << Text(a) << " ^ " << Text(exponent) << " mod " << Text(modulus);

    // Null means that a and the modulus share a factor, as 6 and 9 do; ours must then answer
    // kNoInverse. Otherwise the result passed in is returned, so there is nothing more to free.
    const bool hasInverse =
        BN_mod_inverse(result.get(), x.get(), m.get(), context_.get()) != nullptr;
    ASSERT_EQ(a.ModInverse(modulus, ours), hasInverse ? 0 : BigInt::kNoInverse);
    if (hasInverse) {
        ASSERT_EQ(Text(ours), Text(result.get()));
    }

    // The arithmetic that private keys use, with a modulus that must not show.
    const std::size_t count = modulus.Limbs().size();
    const Montgomery arithmetic(modulus.Limbs().data(), count, Montgomery::Modulus::Secret);
    LimbVector wide = a.Multiply(b).Limbs(), reduced(count), product(count);
    arithmetic.Reduce(reduced.data(), wide.data(), wide.size());
    // Built from the same limbs that Reduce gets, so the sign of a plays no part in the
    // comparison.
    const Number value = Theirs(BigInt::FromLimbs(wide.data(), wide.size()));
    ASSERT_EQ(BN_nnmod(result.get(), value.get(), m.get(), context_.get()), 1);
    ASSERT_EQ(Text(BigInt::FromLimbs(reduced.data(), count)), Text(result.get()));
    // The expected value is the plain square modulo m, so no Montgomery factor may be left in the
    // product.
    arithmetic.Multiply(product.data(), reduced.data(), reduced.data());
    ASSERT_EQ(BN_mod_sqr(result.get(), result.get(), m.get(), context_.get()), 1);
    ASSERT_EQ(Text(BigInt::FromLimbs(product.data(), count)), Text(result.get()));
}

TEST_P(BigIntPeerTest, AgreesWithLibcrypto) {
    // A failed ASSERT leaves only the method it stands in, so the loop has to ask for itself
    // whether to stop.
    for (int i = 0; i < 1700 && !HasFatalFailure(); i++) {
        Arithmetic();
        Modular();
    }
}

}  // namespace
