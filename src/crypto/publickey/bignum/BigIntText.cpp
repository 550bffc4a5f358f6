// Numbers from bytes and texts, and back.
#include <algorithm>
#include <string>

#include "crypto/publickey/bignum/BigInt.h"
#include "platform/system.h"

namespace {

bool IsRadix(int radix) {
    // The digits in AppendDigits end with v for 31, which makes 32 the highest radix.
    return radix >= 2 && radix <= 32;
}

// -1 for a character that is no digit in any radix.
int DigitValue(char character) {
    if (character >= '0' && character <= '9') {
        return character - '0';
    }
    // Clearing this bit turns small letters into capitals: f becomes F and counts 15.
    const char upper = static_cast<char>(character & ~0x20);
    return upper >= 'A' && upper <= 'Z' ? upper - 'A' + 10 : -1;
}

// Digits are converted in groups of as many as fit a limb.
struct DigitGroup {
    explicit DigitGroup(int radix) {
        // Dividing the limit rather than multiplying the base avoids an overflow. Radix 10 stops
        // at 18 digits, with a base of 10^18.
        while (base <= INT64_MAX / static_cast<Limb>(radix)) {
            base *= static_cast<Limb>(radix);
            digits++;
        }
    }
    Limb base = 1;  // radix to the power of digits
    int digits = 0;
};

// Appends the lowest digit first and pads with zeros up to atLeast: 5 with 3 digits becomes 500,
// which reads 005 once turned round.
void AppendDigits(std::string& reversed, Limb value, int radix, int atLeast) {
    for (; value > 0 || atLeast > 0; atLeast--) {
        reversed += "0123456789abcdefghijklmnopqrstuv"[value % static_cast<Limb>(radix)];
        value /= static_cast<Limb>(radix);
    }
}

}  // namespace

BigInt BigInt::FromUnsignedBytes(std::string_view bytes, int sign) {
    LimbVector magnitude(LimbsForBytes(bytes.size()));
    LimbsFromBytes(magnitude.data(), magnitude.size(),
                   reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    return BigInt(std::move(magnitude), sign);
}

BigInt BigInt::FromSignedBytes(std::string_view bytes) {
    const BigInt magnitude = FromUnsignedBytes(bytes);
    if (bytes.empty() || (bytes[0] & 0x80) == 0) {
        return magnitude;
    }
    // A set top bit counts negative, so 2^(8 * length) comes off: the byte 0xFF is 255 - 256 = -1.
    return magnitude.Subtract(One().ShiftLeft(static_cast<int>(bytes.size()) * 8));
}

BigInt BigInt::FromText(std::string_view text, int radix, int sign) {
    if (!IsRadix(radix)) {
        return Zero();
    }
    // No digit of any radix needs more than 6 bits.
    LimbVector magnitude(text.size() * 6 / 64 + 1);
    for (const char character : text) {
        const int digit = DigitValue(character);
        // One bad character, a sign included, makes the whole number zero.
        if (digit < 0) {
            return Zero();
        }
        // Each digit moves the number up by one place and is added at the bottom: 12 is 1 * 10 +
        // 2.
        MultiplyByLimb(magnitude.data(), magnitude.data(), magnitude.size(),
                       static_cast<Limb>(radix));
        AddLimb(magnitude.data(), magnitude.size(), static_cast<Limb>(digit));
    }
    return BigInt(std::move(magnitude), sign);
}

BigInt BigInt::FromRandomBits(int bits) {
    const auto count = static_cast<std::size_t>(bits);
    LimbVector magnitude(LimbsForBits(count));
    platform::FillRandom(magnitude.data(), magnitude.size() * sizeof(Limb));
    const Limb top = Limb{1} << ((count - 1) % 64);
    // Clears the random bits above the wanted length and sets the highest one. For 65 bits top is
    // 1, so the second limb becomes exactly 1.
    magnitude.back() = (magnitude.back() & (top - 1)) | top;
    return BigInt(std::move(magnitude), 1);
}

int BigInt::ToSignedBytes(ByteString& out) const {
    const int length = BitLength() / 8 + 1;
    if (sign_ >= 0) {
        return ToBytes(out, length);
    }
    // ToBytes writes magnitudes only, so a negative value is first moved up by 2^(8 * length): -1
    // in one byte becomes 255, or 0xFF.
    return One().ShiftLeft(length * 8).Add(*this).ToBytes(out, length);
}

int BigInt::ToUnsignedBytes(ByteString& out) const {
    // BitLength() would be too short for some negative values: -256 has 8 bits there, but its
    // magnitude needs 9 and thus two bytes.
    const std::size_t bits = BitLengthOfLimbs(magnitude_.data(), magnitude_.size());
    return ToBytes(out, static_cast<int>((bits + 7) / 8));
}

int BigInt::ToBytes(ByteString& out, int length) const {
    RETURN_IF_ERROR(out.SetLength(length));
    BytesFromLimbs(out.Bytes(), static_cast<std::size_t>(out.Length()), magnitude_.data(),
                   magnitude_.size());
    return 0;
}

int BigInt::ToText(int radix, ByteString& out) const {
    if (!IsRadix(radix)) {
        radix = 10;
    }
    const DigitGroup group(radix);
    LimbVector rest = magnitude_;
    std::string reversed;
    do {
        const Limb value = DivideLimbsByLimb(rest.data(), rest.size(), group.base);
        rest.resize(SignificantLimbs(rest.data(), rest.size()));
        // Groups below the top one need their leading zeros: 10^18 in radix 10 is a group of 18
        // zeros and then a 1. The top group gets at least one digit, which writes zero as 0.
        AppendDigits(reversed, value, radix, rest.empty() ? 1 : group.digits);
    } while (!rest.empty());
    if (sign_ < 0) {
        // Comes last because the text is turned round below.
        reversed += '-';
    }
    return out.Assign(std::string(reversed.rbegin(), reversed.rend()));
}

int Int64ToText(std::int64_t value, int radix, ByteString& out) {
    std::string digits;
    // The digits arrive lowest first: 26 in radix 16 gives a1, then A1, and 1A after the reversal.
    AppendDigits(digits, static_cast<Limb>(value), radix, 0);
    RETURN_IF_ERROR(out.Append(digits));
    out.ToUpper();
    std::reverse(out.Data(), out.Data() + out.Length());
    return 0;
}
