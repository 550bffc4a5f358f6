// The codes of a ".Z" file, behind its three bytes of header: LZW, least significant bit first, 9
// bits wide at the start. They come in groups of eight; when the width changes, the rest of the
// group is padding. The format has no check value, so a cut file cannot be told from a whole one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "mime/compress/ByteSink.h"

inline constexpr int kLzwLeastWidth = 9;
inline constexpr int kLzwMostWidth = 16;

// Writes block mode with up to 16 bits, and never a clear code.
class LzwEncoder {
public:
    LzwEncoder();

    [[nodiscard]] int Feed(std::string_view bytes, const ByteSink& sink);
    [[nodiscard]] int Finish(const ByteSink& sink);

private:
    struct Slot {
        std::int32_t key = -1;  // a byte and the code of what precedes it
        std::uint16_t code = 0;
    };

    Slot& FindSlot(std::int32_t key, std::uint8_t byte);
    void WriteCode(std::uint32_t code);
    void WritePrefix();

    std::vector<Slot> slots_;
    std::int32_t prefix_ = -1;
    std::uint32_t nextCode_;
    int width_ = kLzwLeastWidth;
    int codesInGroup_ = 0;
    std::uint32_t bits_ = 0;
    int bitCount_ = 0;
    std::string output_;
};

class LzwDecoder {
public:
    // The width is 9 to 16. Block mode has the clear code.
    LzwDecoder(int mostWidth, bool blockMode);

    // Gives blocks of at most 128 KiB. 101 for a code that cannot be.
    [[nodiscard]] int Feed(std::string_view bytes, const ByteSink& sink);

private:
    struct Entry {
        std::uint16_t prefix;
        std::uint16_t length;
        char last;
    };

    bool TakeCode(std::uint32_t code);
    void AppendString(std::uint32_t code);
    void StartGroup(int width);

    std::vector<Entry> entries_;
    int mostWidth_;
    bool blockMode_;
    std::int32_t previous_ = -1;
    std::uint32_t nextCode_;
    int width_ = kLzwLeastWidth;
    int codesInGroup_ = 0;
    int paddingBytes_ = 0;
    std::uint32_t bits_ = 0;
    int bitCount_ = 0;
    std::string output_;
};
