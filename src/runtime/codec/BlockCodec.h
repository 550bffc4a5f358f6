// The base of codecs that need no more than a few bytes of context.
//
// Such a codec is one function over a block: it reads as far as it can decide, and writes into room
// that is known to suffice. Where pieces end is handled here: the bytes that it left unread come
// again at the start of the next block.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "runtime/codec/Codec.h"

class BlockCodec : public Codec {
public:
    // Bytes that Convert may leave unread.
    static constexpr std::size_t kMostLeft = 48;

    struct Block {
        const char* in;
        const char* end;
        bool last;  // nothing follows, so everything must be read
        char* out;
    };

    // Moves `in` and `out` behind what was read and written, also when it fails. The output may
    // overwrite the input only where it never grows.
    [[nodiscard]] virtual int Convert(Block& block) = 0;
    // The room that Convert needs for so many bytes.
    virtual std::int64_t MostOutput(std::int64_t inputSize) const = 0;

    [[nodiscard]] int Update(std::string_view input, bool last, ByteString& output) override;

private:
    int ConvertTo(ByteString& output, std::string_view input, bool last, std::size_t& used);
    int FinishLeft(std::string_view& input, bool last, ByteString& output);

    char left_[2 * kMostLeft];
    std::size_t leftLength_ = 0;
};
