// Base64 and base32 (RFC 4648), for codec streams, texts in memory and the stages of messages.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "runtime/codec/BlockCodec.h"

// The two characters of every 12-bit value: half the look-ups of a table of single characters.
using SixBitPairs = std::array<std::array<char, 2>, 4096>;

constexpr SixBitPairs MakeSixBitPairs(std::string_view alphabet) {
    SixBitPairs pairs{};
    for (std::size_t i = 0; i < pairs.size(); ++i) {
        pairs[i] = {alphabet[i / 64], alphabet[i % 64]};
    }
    return pairs;
}

// Writes four characters for each group of three bytes and returns the end of the output.
char* EncodeSixBitGroups(const char* bytes, std::int64_t groups, const SixBitPairs& pairs,
                         char* out);

// CR LF goes between lines; MIME bodies also have it after a last line that is full.
enum class Base64LineEnd { BetweenLines, AfterFullLines };

class Base64Encoder : public BlockCodec {
public:
    // The line length is a multiple of 4, or 0 for a single line. The URL alphabet has no padding.
    Base64Encoder(bool urlAlphabet, int lineLength,
                  Base64LineEnd lineEnd = Base64LineEnd::BetweenLines);

    [[nodiscard]] int Convert(Block& block) override;
    std::int64_t MostOutput(std::int64_t inputSize) const override;

private:
    void StartGroups(char*& out);

    const SixBitPairs& pairs_;
    bool padding_;
    Base64LineEnd lineEnd_;
    int groupsPerLine_;
    int groupsOnLine_ = 0;
};

class Base32Encoder : public BlockCodec {
public:
    explicit Base32Encoder(bool extendedHex);

    [[nodiscard]] int Convert(Block& block) override;
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize * 2 + 8; }

private:
    std::string_view alphabet_;
};

// What decoding needs to know about an alphabet.
struct BaseAlphabet {
    int bitsPerCharacter;
    int charactersPerGroup;
    std::array<std::uint8_t, 256> values;  // 0xFF outside the alphabet
};
extern const BaseAlphabet kBase64Alphabet;
extern const BaseAlphabet kBase64UrlAlphabet;
extern const BaseAlphabet kBase32Alphabet;
extern const BaseAlphabet kBase32HexAlphabet;

// Drops characters outside the alphabet before it forms groups. Padding ends a group, and another
// encoded text may follow. May decode in place.
class BaseDecoder : public BlockCodec {
public:
    // Strict decoding fails with 26 for a foreign character, unless it is a blank or only other
    // foreign characters follow it on its line; for a text of foreign characters alone; and for one
    // that was cut inside a group, as far as that shows. Whole groups and padding may be missing.
    BaseDecoder(const BaseAlphabet& alphabet, bool strict) : alphabet_(alphabet), strict_(strict) {}

    [[nodiscard]] int Convert(Block& block) override;
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize + 8; }

private:
    void DropForeign(char character, char*& out);
    void EndGroup(char*& out);

    const BaseAlphabet& alphabet_;
    bool strict_;
    bool foreignOnLine_ = false;
    bool sawForeign_ = false, sawOwn_ = false, wasCut_ = false;
    std::uint64_t bits_ = 0;  // of the characters in the unfinished group
    int characters_ = 0;
    int pads_ = 0;
};

// Whether the text is well-formed base64: whole groups, broken at line ends only.
bool IsBase64Content(std::string_view text);
// In place, for keys, of which one lost character makes another key. Takes either alphabet, with or
// without padding, and blanks anywhere; 26 for anything else.
[[nodiscard]] int DecodeWholeBase64(ByteString& text);
// With the flag set, decodes data that consists of base64 characters, blanks, line ends and "=";
// other data clear the flag and leave the output.
[[nodiscard]] int DecodeIfBase64(std::string_view data, bool& isBase64, ByteString& out);
