/*
 * Encodes and decodes the LZW codes of a ".Z" file, without its three-byte header. The encoder
 * finds known strings through a hash table of prefix code and next byte; the decoder rebuilds the
 * same strings from the codes alone, one entry behind. Both must widen their codes after the same
 * code, and in whole groups of eight codes, or all that follows is misread. Each collects output
 * in a string and passes it to the sink in large pieces.
 */
#include "mime/compress/Lzw.h"

#include "mime/compress/Decompressor.h"

namespace {

constexpr std::uint32_t kClearCode = 256;
constexpr std::int32_t kSlotCount = 69019;  // a prime, so that probing meets every slot
constexpr std::size_t kBlockSize = 65536;

// The output is emptied even if the sink fails.
int DrainInto(const ByteSink& sink, std::string& output) {
    const int result = output.empty() ? 0 : sink(output);
    output.clear();
    return result;
}

}  // namespace

LzwEncoder::LzwEncoder() : slots_(kSlotCount), nextCode_(kClearCode + 1) {}

LzwEncoder::Slot& LzwEncoder::FindSlot(std::int32_t key, std::uint8_t byte) {
    // Both operands fit in 16 bits, so the start lies inside the table. For prefix 97 and byte 98
    // it is 25185, then 50370, then 75555 - 69019 = 6536. At most 65279 codes are given out, so a
    // free slot ends the search.
    std::int32_t at = byte << 8 ^ prefix_;
    const std::int32_t step = at == 0 ? 1 : at;
    while (slots_[at].key >= 0 && slots_[at].key != key) {
        at = (at + step) % kSlotCount;
    }
    return slots_[at];
}

void LzwEncoder::WriteCode(std::uint32_t code) {
    // Codes are packed from the lowest bit up. Code 97 at nine bits gives the byte 0x61 and leaves
    // one zero bit for the next code.
    bits_ |= code << bitCount_;
    for (bitCount_ += width_; bitCount_ >= 8; bitCount_ -= 8, bits_ >>= 8) {
        output_ += static_cast<char>(bits_);
    }
    codesInGroup_ = (codesInGroup_ + 1) % 8;
}

void LzwEncoder::WritePrefix() {
    WriteCode(static_cast<std::uint32_t>(prefix_));
    // Tested before Feed adds the new entry, which is when the decoder's count stands at the same
    // number. The first widening follows the 256th code, with nextCode_ at 512.
    if (nextCode_ >> width_ != 0 && width_ < kLzwMostWidth) {
        while (codesInGroup_ != 0) {
            WriteCode(0);
        }
        ++width_;
    }
}

int LzwEncoder::Feed(std::string_view bytes, const ByteSink& sink) {
    for (const char c : bytes) {
        const auto byte = static_cast<std::uint8_t>(c);
        // Negative only before the first byte. The prefix outlasts a call, so strings may span
        // pieces.
        if (prefix_ < 0) {
            prefix_ = byte;
            continue;
        }
        // A prefix fits in 16 bits, so each pair has its own key, and none is negative, which
        // marks a free slot.
        const std::int32_t key = byte << 16 | prefix_;
        Slot& slot = FindSlot(key, byte);
        if (slot.key == key) {
            prefix_ = slot.code;
            continue;
        }
        // "aaa" writes 97 and stores "aa" as 257; the third byte then finds 257, which Finish
        // writes.
        WritePrefix();
        // Once the codes run out, encoding goes on with the strings known so far.
        if (nextCode_ >> kLzwMostWidth == 0) {
            slot = {key, static_cast<std::uint16_t>(nextCode_++)};
        }
        prefix_ = byte;
        if (output_.size() >= kBlockSize) {
            RETURN_IF_ERROR(DrainInto(sink, output_));
        }
    }
    return 0;
}

int LzwEncoder::Finish(const ByteSink& sink) {
    if (prefix_ >= 0) {
        // No code follows, so there is no widening to prepare. Empty input writes nothing at all.
        WriteCode(static_cast<std::uint32_t>(prefix_));
    }
    if (bitCount_ > 0) {
        output_ += static_cast<char>(bits_);
    }
    return DrainInto(sink, output_);
}

LzwDecoder::LzwDecoder(int mostWidth, bool blockMode)
    : entries_(std::size_t{1} << mostWidth),
      mostWidth_(mostWidth),
      blockMode_(blockMode),
      nextCode_(kClearCode + (blockMode ? 1 : 0)) {
    // Entries hold prefix, length and last byte. The table must have room for these 256.
    for (std::uint32_t byte = 0; byte < kClearCode; ++byte) {
        entries_[byte] = {0, 1, static_cast<char>(byte)};
    }
}

int LzwDecoder::Feed(std::string_view bytes, const ByteSink& sink) {
    for (const char c : bytes) {
        if (paddingBytes_ > 0) {
            --paddingBytes_;
            continue;
        }
        bits_ |= std::uint32_t{static_cast<std::uint8_t>(c)} << bitCount_;
        bitCount_ += 8;
        // Codes are wider than a byte, so one byte completes at most one code. Bits that don't
        // make up a code at the end are ignored.
        if (bitCount_ < width_) {
            continue;
        }
        const std::uint32_t code = bits_ & ((1u << width_) - 1);
        bits_ >>= width_;
        bitCount_ -= width_;
        codesInGroup_ = (codesInGroup_ + 1) % 8;
        if (!TakeCode(code)) {
            return kDamagedStream.code;
        }
        if (output_.size() >= kBlockSize) {
            RETURN_IF_ERROR(DrainInto(sink, output_));
        }
    }
    return DrainInto(sink, output_);
}

bool LzwDecoder::TakeCode(std::uint32_t code) {
    if (blockMode_ && code == kClearCode) {
        // Old entries stay in the table, but codes from nextCode_ up are refused or redefined
        // first.
        previous_ = -1;
        nextCode_ = kClearCode + 1;
        StartGroup(kLzwLeastWidth);
        return true;
    }
    // A code can be one ahead of the table, but only if a previous string exists to build it from.
    if (code > nextCode_ || (code == nextCode_ && previous_ < 0)) {
        return false;
    }
    // The next free code means the previous string and its own first byte.
    const std::size_t start = output_.size();
    const auto previous = static_cast<std::uint16_t>(previous_);
    // For the codes 97, 257 of "aaa", 257 isn't stored yet: it becomes "a" plus its own first
    // byte, "aa".
    AppendString(code == nextCode_ ? previous : code);
    const char first = output_[start];
    if (code == nextCode_) {
        output_ += first;
    }
    if (previous_ >= 0 && nextCode_ < entries_.size()) {
        entries_[nextCode_++] = {previous,
                                 static_cast<std::uint16_t>(entries_[previous].length + 1), first};
    }
    previous_ = static_cast<std::int32_t>(code);
    if (nextCode_ >> width_ != 0 && width_ < mostWidth_) {
        StartGroup(width_ + 1);
    }
    return true;
}

void LzwDecoder::AppendString(std::uint32_t code) {
    const std::size_t start = output_.size();
    output_.resize(start + entries_[code].length);
    // Entries lead from the last byte to the first, so the string is filled in from its end.
    for (std::size_t at = output_.size(); at > start; code = entries_[code].prefix) {
        output_[--at] = entries_[code].last;
    }
}

// A group ends with a whole byte.
void LzwDecoder::StartGroup(int width) {
    // Uses the old width, so it must come before the change. After three codes of nine bits, four
    // bytes are read, and 5 * 9 / 8 = 5 more complete the group of nine bytes.
    paddingBytes_ = (8 - codesInGroup_) % 8 * width_ / 8;
    codesInGroup_ = 0;
    bits_ = 0;
    bitCount_ = 0;
    width_ = width;
}
