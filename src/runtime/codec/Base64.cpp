#include "runtime/codec/Base64.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "runtime/codec/Codecs.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::uint8_t kForeign = 0xFF;
constexpr std::string_view kBase64Characters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kBase64UrlCharacters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr std::string_view kBase32Characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
constexpr std::string_view kBase32HexCharacters = "0123456789ABCDEFGHIJKLMNOPQRSTUV";

constexpr SixBitPairs kBase64Pairs = MakeSixBitPairs(kBase64Characters);
constexpr SixBitPairs kBase64UrlPairs = MakeSixBitPairs(kBase64UrlCharacters);

constexpr BaseAlphabet MakeAlphabet(std::string_view characters, int bits, int perGroup) {
    BaseAlphabet alphabet{bits, perGroup, {}};
    alphabet.values.fill(kForeign);
    for (std::size_t i = 0; i < characters.size(); ++i) {
        alphabet.values[static_cast<unsigned char>(characters[i])] = static_cast<std::uint8_t>(i);
    }
    return alphabet;
}

std::uint8_t ByteOf(char character) {
    return static_cast<std::uint8_t>(character);
}

// Decodes whole groups of four characters up to the first that holds a foreign one.
void DecodeBase64Groups(const std::uint8_t* values, BlockCodec::Block& block) {
    const char* in = block.in;
    char* out = block.out;
    while (block.end - in >= 4) {
        const std::uint32_t a = values[ByteOf(in[0])];
        const std::uint32_t b = values[ByteOf(in[1])];
        const std::uint32_t c = values[ByteOf(in[2])];
        const std::uint32_t d = values[ByteOf(in[3])];
        if ((a | b | c | d) == kForeign) {
            break;
        }
        const std::uint32_t bits = a << 18 | b << 12 | c << 6 | d;
        out[0] = static_cast<char>(bits >> 16);
        out[1] = static_cast<char>(bits >> 8);
        out[2] = static_cast<char>(bits);
        in += 4;
        out += 3;
    }
    block.in = in;
    block.out = out;
}

}  // namespace

constinit const BaseAlphabet kBase64Alphabet = MakeAlphabet(kBase64Characters, 6, 4);
constinit const BaseAlphabet kBase64UrlAlphabet = MakeAlphabet(kBase64UrlCharacters, 6, 4);
constinit const BaseAlphabet kBase32Alphabet = MakeAlphabet(kBase32Characters, 5, 8);
constinit const BaseAlphabet kBase32HexAlphabet = MakeAlphabet(kBase32HexCharacters, 5, 8);

char* EncodeSixBitGroups(const char* bytes, std::int64_t groups, const SixBitPairs& pairs,
                         char* out) {
    const auto* in = reinterpret_cast<const std::uint8_t*>(bytes);
    for (; groups > 0; --groups, in += 3, out += 4) {
        std::memcpy(out, pairs[in[0] << 4 | in[1] >> 4].data(), 2);
        std::memcpy(out + 2, pairs[(in[1] & 15) << 8 | in[2]].data(), 2);
    }
    return out;
}

// --- Base64 encoding ---

Base64Encoder::Base64Encoder(bool urlAlphabet, int lineLength, Base64LineEnd lineEnd)
    : pairs_(urlAlphabet ? kBase64UrlPairs : kBase64Pairs),
      padding_(!urlAlphabet),
      lineEnd_(lineEnd),
      groupsPerLine_(lineLength / 4) {}

std::int64_t Base64Encoder::MostOutput(std::int64_t inputSize) const {
    const std::int64_t groups = inputSize / 3 + 1;
    return groups * 4 + (groupsPerLine_ == 0 ? 0 : (groups / groupsPerLine_ + 2) * 2);
}

// A full line ends only when more is to come.
void Base64Encoder::StartGroups(char*& out) {
    if (groupsPerLine_ > 0 && groupsOnLine_ == groupsPerLine_) {
        *out++ = '\r';
        *out++ = '\n';
        groupsOnLine_ = 0;
    }
}

int Base64Encoder::Convert(Block& block) {
    std::int64_t groups = (block.end - block.in) / 3;
    while (groups > 0) {
        StartGroups(block.out);
        const std::int64_t count =
            groupsPerLine_ == 0 ? groups
                                : std::min<std::int64_t>(groups, groupsPerLine_ - groupsOnLine_);
        block.out = EncodeSixBitGroups(block.in, count, pairs_, block.out);
        block.in += count * 3;
        groupsOnLine_ += groupsPerLine_ == 0 ? 0 : static_cast<int>(count);
        groups -= count;
    }
    if (!block.last) {
        return 0;
    }
    if (const auto rest = block.end - block.in; rest > 0) {
        StartGroups(block.out);
        const char lastGroup[3] = {block.in[0], rest == 2 ? block.in[1] : '\0', '\0'};
        EncodeSixBitGroups(lastGroup, 1, pairs_, block.out);
        std::fill(block.out + rest + 1, block.out + 4, '=');
        block.out += padding_ ? 4 : rest + 1;
        block.in = block.end;
        ++groupsOnLine_;
    }
    if (lineEnd_ == Base64LineEnd::AfterFullLines) {
        StartGroups(block.out);
    }
    return 0;
}

// --- Base32 encoding ---

Base32Encoder::Base32Encoder(bool extendedHex)
    : alphabet_(extendedHex ? kBase32HexCharacters : kBase32Characters) {}

int Base32Encoder::Convert(Block& block) {
    while (block.end - block.in >= (block.last ? 1 : 5)) {
        const auto count = std::min<std::ptrdiff_t>(block.end - block.in, 5);
        std::uint64_t bits = 0;
        for (int i = 0; i < 5; ++i) {
            bits = bits << 8 | (i < count ? ByteOf(block.in[i]) : 0);
        }
        const auto characters = (count * 8 + 4) / 5;
        for (int i = 0; i < 8; ++i) {
            block.out[i] = i < characters ? alphabet_[bits >> (35 - 5 * i) & 31] : '=';
        }
        block.in += count;
        block.out += 8;
    }
    return 0;
}

// --- Decoding ---

// Writes the whole bytes of the group. A character too many, which holds no bit of them, means that
// the text was cut, and the group is worthless. So do bits of another byte where no padding tells
// that the text is whole: encoders leave them 0.
void BaseDecoder::EndGroup(char*& out) {
    const int bitCount = characters_ * alphabet_.bitsPerCharacter;
    const int spareBits = bitCount % 8;
    const bool isWorthless = spareBits >= alphabet_.bitsPerCharacter;
    for (int shift = bitCount - 8; shift >= 0 && !isWorthless; shift -= 8) {
        *out++ = static_cast<char>(bits_ >> shift);
    }
    wasCut_ |= isWorthless || (pads_ == 0 && (bits_ & ((1U << spareBits) - 1)) != 0);
    bits_ = 0;
    characters_ = 0;
    pads_ = 0;
}

void BaseDecoder::DropForeign(char character, char*& out) {
    if (character == ' ' || character == '\t') {
        return;
    }
    foreignOnLine_ = character != '\n';
    sawForeign_ |= !IsBlankChar(character);
    if (character == '=' && characters_ > 0 &&
        characters_ + ++pads_ >= alphabet_.charactersPerGroup) {
        EndGroup(out);
    }
}

int BaseDecoder::Convert(Block& block) {
    const bool isBase64 = alphabet_.charactersPerGroup == 4;
    const char* start = block.out;
    while (block.in < block.end) {
        if (isBase64 && characters_ == 0 && !foreignOnLine_) {
            DecodeBase64Groups(alphabet_.values.data(), block);
            if (block.in == block.end) {
                break;
            }
        }
        const char character = *block.in++;
        const std::uint8_t value = alphabet_.values[ByteOf(character)];
        if (value == kForeign) {
            DropForeign(character, block.out);
            continue;
        }
        if (strict_ && foreignOnLine_) {
            return kCodecBadBase64;
        }
        foreignOnLine_ = false;
        pads_ = 0;
        bits_ = bits_ << alphabet_.bitsPerCharacter | value;
        if (++characters_ == alphabet_.charactersPerGroup) {
            EndGroup(block.out);
        }
    }
    sawOwn_ |= block.out > start || characters_ > 0;
    if (block.last) {
        EndGroup(block.out);
    }
    const bool hasNone = block.last && sawForeign_ && !sawOwn_;
    return strict_ && (wasCut_ || hasNone) ? kCodecBadBase64 : 0;
}

// --- Texts ---

bool IsBase64Content(std::string_view text) {
    const auto isBase64 = [](char c) { return kBase64Alphabet.values[ByteOf(c)] != kForeign; };
    const auto skipSpace = [&text](std::size_t at) {
        return std::min(text.find_first_not_of(" \t\r\n", at), text.size());
    };
    std::size_t at = skipSpace(0);
    std::size_t count = 0;
    while (at < text.size() && isBase64(text[at])) {
        ++count;
        ++at;
        const std::size_t next = skipSpace(at);
        if (next < text.size() && isBase64(text[next])) {
            const std::string_view space = text.substr(at, next - at);
            if (!space.empty() && space.find_first_of("\r\n") == std::string_view::npos) {
                return false;
            }
            at = next;
        }
    }
    for (int pads = 0; pads < 2 && count > 0 && at < text.size() && text[at] == '='; ++pads) {
        ++count;
        ++at;
    }
    return skipSpace(at) == text.size() && count > 0 && count % 4 == 0;
}

int DecodeWholeBase64(ByteString& text) {
    std::size_t count = 0;
    int pads = 0;
    for (char& c : std::span(text.Data(), text.View().size())) {
        c = c == '-' ? '+' : c == '_' ? '/' : c;
        if (c == '=') {
            pads++;
        } else if (!IsBlankChar(c)) {
            const bool isForeign = kBase64Alphabet.values[ByteOf(c)] == kForeign;
            RETURN_IF_ERROR(isForeign || pads > 0 ? kCodecBadBase64 : 0);
            count++;
        }
    }
    const bool isWhole = count % 4 != 1 && (pads == 0 || (pads < 3 && (count + pads) % 4 == 0));
    return isWhole ? text.Base64DecodeInPlace(false) : kCodecBadBase64;
}

int DecodeIfBase64(std::string_view data, bool& isBase64, ByteString& out) {
    const auto mayStand = [](char c) {
        return kBase64Alphabet.values[ByteOf(c)] != kForeign || c == ' ' || c == '\r' ||
               c == '\n' || c == '=';
    };
    isBase64 = isBase64 && std::all_of(data.begin(), data.end(), mayStand);
    if (!isBase64) {
        return 0;
    }
    RETURN_IF_ERROR(out.Assign(data));
    return out.Base64DecodeInPlace(false);
}

// --- Factories ---

std::unique_ptr<Codec> MakeBase64Encoder(bool urlAlphabet, int lineLength) {
    return std::make_unique<Base64Encoder>(urlAlphabet, urlAlphabet ? 0 : lineLength);
}

std::unique_ptr<Codec> MakeBase64Decoder(bool urlAlphabet, bool strict) {
    return std::make_unique<BaseDecoder>(urlAlphabet ? kBase64UrlAlphabet : kBase64Alphabet,
                                         strict);
}

std::unique_ptr<Codec> MakeBase32Encoder(bool extendedHex) {
    return std::make_unique<Base32Encoder>(extendedHex);
}

std::unique_ptr<Codec> MakeBase32Decoder(bool extendedHex) {
    return std::make_unique<BaseDecoder>(extendedHex ? kBase32HexAlphabet : kBase32Alphabet, false);
}
