// The byte encodings of ByteString and its parsers for received text. Encoders know the length of
// their result: they grow the string once and write into it.
#include <algorithm>
#include <array>
#include <cstring>

#include "runtime/ByteString.h"
#include "runtime/TextHelpers.h"

namespace {

constexpr std::string_view kBase64Alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kBase64UrlAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// The two characters of every 12-bit value: half the look-ups of a table of single characters.
using Base64Pairs = std::array<std::array<char, 2>, 4096>;

constexpr Base64Pairs MakeBase64Pairs(std::string_view alphabet) {
    Base64Pairs pairs{};
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        pairs[i] = {alphabet[i / 64], alphabet[i % 64]};
    }
    return pairs;
}
constexpr Base64Pairs kBase64Pairs = MakeBase64Pairs(kBase64Alphabet);
constexpr Base64Pairs kBase64UrlPairs = MakeBase64Pairs(kBase64UrlAlphabet);

// The value of every character; 0xFF outside the alphabet.
using Base64Values = std::array<std::uint8_t, 256>;
constexpr std::uint8_t kNoBase64 = 0xFF;

constexpr Base64Values MakeBase64Values(std::string_view alphabet) {
    Base64Values values{};
    values.fill(kNoBase64);
    for (std::size_t i = 0; i < alphabet.size(); ++i) {
        values[static_cast<unsigned char>(alphabet[i])] = static_cast<std::uint8_t>(i);
    }
    return values;
}
constexpr Base64Values kBase64Values = MakeBase64Values(kBase64Alphabet);
constexpr Base64Values kBase64UrlValues = MakeBase64Values(kBase64UrlAlphabet);

// Encodes groups of three bytes and returns the end of the output.
char* EncodeGroups(const char* bytes, std::int64_t groups, const Base64Pairs& pairs, char* out) {
    const auto* in = reinterpret_cast<const std::uint8_t*>(bytes);
    for (; groups > 0; --groups, in += 3, out += 4) {
        std::memcpy(out, pairs[in[0] << 4 | in[1] >> 4].data(), 2);
        std::memcpy(out + 2, pairs[(in[1] & 15) << 8 | in[2]].data(), 2);
    }
    return out;
}

// Writes the characters of a last group of one or two bytes, without padding.
void EncodeRest(const char* bytes, std::int64_t rest, const Base64Pairs& pairs, char* out) {
    const char last[3] = {bytes[0], rest == 2 ? bytes[1] : '\0', '\0'};
    char group[4];
    EncodeGroups(last, 1, pairs, group);
    std::memcpy(out, group, static_cast<std::size_t>(rest) + 1);
}

// The byte of two hex digits; -1 when they are none.
int HexPairValue(const char* digits) {
    const int high = HexDigitValue(digits[0]);
    const int low = high < 0 ? -1 : HexDigitValue(digits[1]);
    return low < 0 ? -1 : high * 16 + low;
}

// The position behind the line that holds the position. The line break itself is left to a decoder
// that skips it.
int EndOfLine(const ByteString& text, int position) {
    const std::size_t end = text.View().find_first_of("\r\n", static_cast<std::size_t>(position));
    return end == std::string_view::npos ? text.Length() : static_cast<int>(end);
}

}  // namespace

int ByteString::AppendBase64(const void* bytes, std::int64_t count, bool wrap, int lineLength,
                             bool urlSafe) {
    if (bytes == nullptr || count < 1) {
        return 0;
    }
    if (count > kMaxLength) {
        return kOutOfMemory.code;
    }
    const std::int64_t groups = count / 3;
    const std::int64_t rest = count % 3;
    const std::int64_t lastLength = rest == 0 ? 0 : urlSafe ? rest + 1 : 4;
    const std::int64_t groupsPerLine = lineLength > 0 && lineLength % 4 == 0 ? lineLength / 4 : 16;
    const std::int64_t breaks = wrap ? (groups + (rest != 0) - 1) / groupsPerLine : 0;

    const int oldLength = Length();
    const auto* in = static_cast<const char*>(bytes);
    RETURN_IF_ERROR(Extend(groups * 4 + lastLength + breaks * 2, in));
    const Base64Pairs& pairs = urlSafe ? kBase64UrlPairs : kBase64Pairs;
    char* out = Data() + oldLength;
    std::int64_t left = groups;
    for (std::int64_t i = 0; i < breaks; ++i) {
        const std::int64_t line = std::min(left, groupsPerLine);
        out = EncodeGroups(in, line, pairs, out);
        *out++ = '\r';
        *out++ = '\n';
        in += line * 3;
        left -= line;
    }
    out = EncodeGroups(in, left, pairs, out);
    if (rest != 0) {
        std::memset(out, '=', static_cast<std::size_t>(lastLength));
        EncodeRest(in + left * 3, rest, pairs, out);
    }
    return 0;
}

int ByteString::Base64DecodeInPlace(bool urlSafe) {
    const Base64Values& values = urlSafe ? kBase64UrlValues : kBase64Values;
    const std::uint8_t* in = Bytes();
    const std::uint8_t* end = in + Length();
    std::uint8_t* out = Bytes();
    std::uint32_t bits = 0;
    int pending = 0;  // characters collected in `bits`
    while (in < end && *in != '=' && *in != 0) {
        const std::uint8_t value = values[*in++];
        if (value == kNoBase64) {
            continue;
        }
        bits = bits << 6 | value;
        if (++pending == 4) {
            *out++ = static_cast<std::uint8_t>(bits >> 16);
            *out++ = static_cast<std::uint8_t>(bits >> 8);
            *out++ = static_cast<std::uint8_t>(bits);
            pending = 0;
        }
    }
    if (pending >= 2) {
        bits <<= 6 * (4 - pending);
        *out++ = static_cast<std::uint8_t>(bits >> 16);
        if (pending == 3) {
            *out++ = static_cast<std::uint8_t>(bits >> 8);
        }
    }
    return SetLength(out - Bytes());
}

int ByteString::AppendHexLower(const void* bytes, std::int64_t count) {
    if (bytes == nullptr || count < 1) {
        return 0;
    }
    if (count > kMaxLength) {
        return kOutOfMemory.code;
    }
    const int oldLength = Length();
    const auto* in = static_cast<const char*>(bytes);
    RETURN_IF_ERROR(Extend(count * 2, in));
    char* out = Data() + oldLength;
    for (; count > 0; --count) {
        const auto byte = static_cast<unsigned char>(*in++);
        *out++ = "0123456789abcdef"[byte >> 4];
        *out++ = "0123456789abcdef"[byte & 15];
    }
    return 0;
}

int ByteString::AppendHexDecoded(const char* text) {
    const std::string_view digits = ViewOf(text);
    ByteString decoded;
    RETURN_IF_ERROR(decoded.SetLength(static_cast<std::int64_t>(digits.size() + 1) / 2));
    for (int i = 0; i < decoded.Length(); ++i) {
        // A lone last character is read together with the terminator, which is no digit.
        decoded.Data()[i] = static_cast<char>(HexPairValue(text + 2 * i));
    }
    return AppendString(decoded);
}

int ByteString::AppendEscaped(const char* text) {
    const std::string_view plain = ViewOf(text);
    if (plain.find_first_of("\"\\") == std::string_view::npos) {
        return Append(plain);
    }
    ByteString escaped;
    RETURN_IF_ERROR(escaped.Reserve(static_cast<std::int64_t>(plain.size())));
    for (const char c : plain) {
        if (c == '\t' || c == '\v' || c == '"' || c == '\\') {
            RETURN_IF_ERROR(escaped.AppendChar('\\'));
        }
        RETURN_IF_ERROR(escaped.AppendChar(c));
    }
    return AppendString(escaped);
}

int ByteString::AppendQuoted(const char* text) {
    if (text == nullptr) {
        return 0;
    }
    const std::string_view plain = text;
    const int oldLength = Length();
    const char* source = text;
    RETURN_IF_ERROR(Extend(static_cast<std::int64_t>(plain.size()) + 2, source));
    char* out = Data() + oldLength;
    std::memmove(out + 1, source, plain.size());
    out[0] = out[plain.size() + 1] = '"';
    return 0;
}

int ByteString::AppendPercentEncoded(const char* text, const std::uint8_t (&safe)[96]) {
    ByteString encoded;
    for (const char c : ViewOf(text)) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte >= 0x20 && byte < 0x80 && (safe[byte - 0x20] & 1) != 0) {
            RETURN_IF_ERROR(encoded.AppendChar(c));
            continue;
        }
        const char escape[3] = {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
        RETURN_IF_ERROR(encoded.Append(escape, sizeof escape));
    }
    return AppendString(encoded);
}

int ByteString::PercentDecode() {
    const char* in = Data();
    const char* end = in + std::strlen(in);
    char* out = Data();
    while (in < end) {
        const char c = *in++;
        if (c != '%') {
            *out++ = c == '+' ? ' ' : c;
            continue;
        }
        if (end - in < 2) {
            break;
        }
        int value = HexPairValue(in);
        if (value < 0) {
            // Known to peers and kept: the character behind a bad "%" is dropped, and the next two
            // are tried as its digits.
            value = HexPairValue(++in);
        }
        if (value < 0) {
            ++in;
            continue;
        }
        *out++ = static_cast<char>(value);
        in += 2;
    }
    *out = 0;
    return SetLength(static_cast<std::int64_t>(std::strlen(Data())));
}

char* ByteString::SplitHeaderLine() {
    if (IsEmpty()) {
        return nullptr;
    }
    char* at = Data();
    if (static_cast<unsigned char>(*at) <= ' ') {
        *at = 0;
        return at + 1;
    }
    bool quoted = false;
    for (; *at != 0; ++at) {
        if (*at == '"') {
            quoted = !quoted;
        } else if (*at == ':' && !quoted) {
            *at++ = 0;
            return at + std::strspn(at, " \t");
        }
    }
    return at;
}

int ByteString::ExtractPemBody(std::string_view marker, const void* bytes, std::int64_t count) {
    RETURN_IF_ERROR(Assign(bytes, count));
    const auto isBinary = [](char c) { return static_cast<unsigned char>(c) >= 0x80; };
    if (std::any_of(Data(), Data() + Length(), isBinary)) {
        return 0;
    }
    const int found = marker.empty() ? -1 : Find(marker);
    if (found >= 0) {
        DeleteLeft(EndOfLine(*this, found + static_cast<int>(marker.size())));
        const int end = Find("---");
        if (end >= 0) {
            RETURN_IF_ERROR(SetLength(end));
        }
    }
    return Base64DecodeInPlace(false);
}
