/*
 * Converts between Unicode text and Punycode and writes host names with it. The encoder puts the
 * basic characters first and then one number for each other character, in rising order of code
 * points; the decoder reads the numbers and inserts the characters one by one. Both derive the
 * bias from the numbers so far, so PunycodeAdapt has to get the same arguments in the same order
 * on both sides. Outside these two functions, text passes through UTF-16, whose surrogates
 * ToCodePoints joins and ToUnits splits.
 */
#include "runtime/codec/Punycode.h"

#include <algorithm>

#include "platform/text/text.h"
#include "platform/text/utf8.h"
#include "runtime/codec/Codecs.h"
#include "runtime/codec/WholeTextCodec.h"
#include "runtime/text/CharacterSets.h"
#include "runtime/text/TextHelpers.h"

namespace {

// These parameters belong to the format of RFC 3492. Another value would make texts that other
// programs cannot read.
constexpr std::int64_t kBase = 36;
constexpr std::int64_t kTMin = 1;
constexpr std::int64_t kTMax = 26;
constexpr std::int64_t kSkew = 38;
constexpr std::int64_t kDamp = 700;
constexpr std::int64_t kInitialBias = 72;
constexpr char32_t kFirstExtended = 128;
constexpr char32_t kLastCodePoint = 0x10FFFF;
// The limit is 31 bits while the arithmetic has 64, so a digit times a weight cannot overflow
// before it is checked.
constexpr std::int64_t kMostDelta = 0x7FFFFFFF;
constexpr int kBadPunycode = -1;

// Besides the dot, the ideographic, full-width and half-width full stops separate labels.
constexpr char32_t kLabelSeparators[] = U".\u3002\uFF0E\uFF61";

// Fits the thresholds to the size of the last number. The first one is damped more strongly: 745
// with a count of 6 gives 745 / 700 = 1, then 1 / 6 adds 0, and the bias is 36 * 1 / 39 = 0.
std::int64_t PunycodeAdapt(std::int64_t delta, std::int64_t count, bool isFirst) {
    delta /= isFirst ? kDamp : 2;
    delta += delta / count;
    std::int64_t k = 0;
    for (; delta > (kBase - kTMin) * kTMax / 2; k += kBase) {
        delta /= kBase - kTMin;
    }
    return k + kBase * delta / (delta + kSkew);
}

// With the initial bias of 72, the first two digits have threshold 1 and the third has 26.
std::int64_t ThresholdAt(std::int64_t k, std::int64_t bias) {
    return std::clamp(k - bias, kTMin, kTMax);
}

// 36 for a character that is no digit.
int PunycodeDigitValue(char c) {
    if (IsAsciiDigit(c)) {
        return c - '0' + 26;
    }
    return IsAsciiLetter(c) ? ToLowerAscii(c) - 'a' : static_cast<int>(kBase);
}

// Writes the lowest digit first; a digit below its threshold ends the number, so no separator is
// needed. 745 with bias 72: the rest 744 gives digit 1 + 744 % 35 = 10, "k", and leaves 21; that
// gives "v" and leaves 0, which is "a".
int AppendVariableInteger(ByteString& out, std::int64_t value, std::int64_t bias) {
    constexpr std::string_view kDigits = "abcdefghijklmnopqrstuvwxyz0123456789";
    for (std::int64_t k = kBase;; k += kBase) {
        const std::int64_t threshold = ThresholdAt(k, bias);
        if (value < threshold) {
            return out.AppendChar(kDigits[static_cast<std::size_t>(value)]);
        }
        const std::int64_t rest = value - threshold;
        const std::int64_t digit = threshold + rest % (kBase - threshold);
        RETURN_IF_ERROR(out.AppendChar(kDigits[static_cast<std::size_t>(digit)]));
        value = rest / (kBase - threshold);
    }
}

// Reads one number from the front of the text and adds it to the value.
int ReadVariableInteger(std::string_view& text, std::int64_t bias, std::int64_t& value) {
    std::int64_t weight = 1;
    for (std::int64_t k = kBase;; k += kBase) {
        // The end of the text counts as a bad digit, so a number that is cut off fails.
        const int digit = text.empty() ? static_cast<int>(kBase) : PunycodeDigitValue(text[0]);
        // Dividing the remaining room by the weight tests the sum before it is made.
        if (digit == kBase || digit > (kMostDelta - value) / weight) {
            return kBadPunycode;
        }
        text.remove_prefix(1);
        value += digit * weight;
        const std::int64_t threshold = ThresholdAt(k, bias);
        if (digit < threshold) {
            return 0;
        }
        weight *= kBase - threshold;
        if (weight > kMostDelta) {
            return kBadPunycode;
        }
    }
}

bool IsBasic(char32_t codePoint) {
    return codePoint < kFirstExtended;
}

std::u32string ToCodePoints(std::u16string_view units) {
    std::u32string codePoints;
    codePoints.reserve(units.size());
    for (const char16_t unit : units) {
        // A high surrogate waits at the back until the next unit shows whether it can be joined.
        // Unpaired surrogates stay as they are.
        if (platform::IsLowSurrogate(unit) && !codePoints.empty() &&
            platform::IsHighSurrogate(codePoints.back())) {
            codePoints.back() = platform::JoinSurrogates(codePoints.back(), unit);
        } else {
            codePoints.push_back(unit);
        }
    }
    return codePoints;
}

std::u16string ToUnits(std::u32string_view codePoints) {
    std::u16string units;
    units.reserve(codePoints.size());
    for (const char32_t codePoint : codePoints) {
        if (codePoint < 0x10000) {
            units.push_back(static_cast<char16_t>(codePoint));
        } else {
            // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 that surrogate pairs leave
            // out: U+1F600 gives 0xD83D and 0xDE00.
            units.push_back(static_cast<char16_t>(0xD7C0 + (codePoint >> 10)));
            units.push_back(static_cast<char16_t>(0xDC00 + (codePoint & 0x3FF)));
        }
    }
    return units;
}

int AppendLabel(ByteString& out, std::u32string_view label) {
    // Only a label with an extended character is put into lower case and prefixed. Others, empty
    // ones included, are copied with their case.
    if (!std::all_of(label.begin(), label.end(), IsBasic)) {
        std::u32string folded(label);
        std::ranges::transform(folded, folded.begin(), platform::ToLowerCase);
        RETURN_IF_ERROR(out.Append("xn--"));
        return PunycodeEncode(folded, out);
    }
    for (const char32_t codePoint : label) {
        RETURN_IF_ERROR(out.AppendChar(static_cast<char>(codePoint)));
    }
    return 0;
}

int EncodeText(std::string_view text, ByteString& out) {
    ByteString wide;
    if (!Utf8ToUtf16(text, wide)) {
        return kConversionFailed;
    }
    return PunycodeEncode(ToCodePoints(wide.WideView()), out);
}

int DecodeText(std::string_view text, ByteString& out) {
    std::u32string codePoints;
    RETURN_IF_ERROR(PunycodeDecode(text, codePoints));
    const std::u16string units = ToUnits(codePoints);
    ByteString utf8;
    RETURN_IF_ERROR(utf8.AssignFromWideN(units.data(), static_cast<std::int64_t>(units.size()),
                                         platform::kUtf8CodePage));
    return out.AppendString(utf8);
}

}  // namespace

int PunycodeEncode(std::u32string_view codePoints, ByteString& out) {
    for (const char32_t codePoint : codePoints) {
        if (IsBasic(codePoint)) {
            RETURN_IF_ERROR(out.AppendChar(static_cast<char>(codePoint)));
        }
    }
    const auto basicCount = std::count_if(codePoints.begin(), codePoints.end(), IsBasic);
    // Without basic characters there is no delimiter, and the text consists of numbers alone.
    if (basicCount > 0) {
        RETURN_IF_ERROR(out.AppendChar('-'));
    }
    const auto length = static_cast<std::int64_t>(codePoints.size());
    std::int64_t handled = basicCount;
    std::int64_t delta = 0;
    std::int64_t bias = kInitialBias;
    // A round writes every occurrence of one code point. The step to the next code point adds one
    // to delta, for the position behind the last character.
    for (char32_t next = kFirstExtended; handled < length; ++next, ++delta) {
        // Does not survive the loop: as long as handled < length, some code point is at least
        // `next`.
        char32_t smallest = UINT32_MAX;
        for (const char32_t codePoint : codePoints) {
            smallest = codePoint >= next ? std::min(smallest, codePoint) : smallest;
        }
        // Each code point passed over costs one walk through handled + 1 insert positions. For
        // "bücher" that is (252 - 128) * 6 = 744; the "b" before the "ü" makes it 745, and the
        // result is "bcher-kva".
        delta += (std::int64_t{smallest} - next) * (handled + 1);
        next = smallest;
        for (const char32_t codePoint : codePoints) {
            // Smaller characters are already in the decoder's text, so each moves the insert
            // position by one.
            delta += codePoint < next ? 1 : 0;
            if (delta > kMostDelta) {
                return kBadPunycode;
            }
            if (codePoint == next) {
                RETURN_IF_ERROR(AppendVariableInteger(out, delta, bias));
                bias = PunycodeAdapt(delta, handled + 1, handled == basicCount);
                delta = 0;
                ++handled;
            }
        }
    }
    return 0;
}

int PunycodeDecode(std::string_view text, std::u32string& out) {
    // The last "-" counts, since the basic part may contain others. At the very front it is no
    // delimiter and then fails as a digit. `out` should come in empty, as it is replaced only when
    // a delimiter is found.
    const std::size_t delimiter = text.rfind('-');
    if (delimiter != std::string_view::npos && delimiter > 0) {
        out.assign(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(delimiter));
        if (!std::all_of(out.begin(), out.end(), IsBasic)) {
            return kBadPunycode;
        }
        text.remove_prefix(delimiter + 1);
    }
    std::int64_t codePoint = kFirstExtended;
    std::int64_t position = 0;
    std::int64_t bias = kInitialBias;
    while (!text.empty()) {
        const std::int64_t oldPosition = position;
        // The number is added to the position, so one value holds both the steps in code points
        // and the place.
        RETURN_IF_ERROR(ReadVariableInteger(text, bias, position));
        const auto count = static_cast<std::int64_t>(out.size()) + 1;
        // The position is 0 only before the first number, because it is raised after an insertion.
        // This matches the encoder's test for its first number.
        bias = PunycodeAdapt(position - oldPosition, count, oldPosition == 0);
        // Undoes the encoder's product: for "bcher-kva", 745 / 6 = 124 leads to code point 252,
        // and 745 % 6 = 1 inserts it behind the "b".
        codePoint += position / count;
        position %= count;
        // Surrogates are no characters of their own, and ToUnits would write them as broken
        // UTF-16.
        const bool isSurrogate = codePoint >= 0xD800 && codePoint < 0xE000;
        if (codePoint > std::int64_t{kLastCodePoint} || isSurrogate) {
            return kBadPunycode;
        }
        out.insert(static_cast<std::size_t>(position), 1, static_cast<char32_t>(codePoint));
        ++position;
    }
    return 0;
}

int AppendIdnHostName(ByteString& out, std::string_view hostName, std::uint32_t codePage,
                      std::size_t longestLabel) {
    if (hostName.empty()) {
        return 0;
    }
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(hostName, codePage));
    const std::u32string name = ToCodePoints(wide.WideView());
    std::u32string_view rest = name;
    while (true) {
        const std::size_t end = rest.find_first_of(kLabelSeparators);
        // For the last label `end` is npos, and substr takes the whole rest. After a trailing dot
        // that rest is empty, so the dot is kept and nothing follows it.
        const std::u32string_view label = rest.substr(0, end);
        RETURN_IF_ERROR(label.size() > longestLabel ? kBadPunycode : AppendLabel(out, label));
        if (end == std::u32string_view::npos) {
            return 0;
        }
        RETURN_IF_ERROR(out.AppendChar('.'));
        rest.remove_prefix(end + 1);
    }
}

std::unique_ptr<Codec> MakePunycodeEncoder() {
    return std::make_unique<WholeTextCodec>(EncodeText);
}

std::unique_ptr<Codec> MakePunycodeDecoder() {
    return std::make_unique<WholeTextCodec>(DecodeText);
}
