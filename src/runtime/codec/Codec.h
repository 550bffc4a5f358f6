// One encoding or decoding in progress.
//
// The input comes in pieces of any size, and a codec never notices where one ends: what a piece
// leaves unfinished waits inside it for the next one. It works on whole pieces, so the larger they
// are the better; callers that must know how much output a piece gives feed small ones.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"
#include "runtime/codec/CodecErrors.h"

class Codec {
public:
    Codec() = default;
    Codec(const Codec&) = delete;
    Codec& operator=(const Codec&) = delete;
    virtual ~Codec() = default;

    // Appends what the piece gives to `output`. `last` says that nothing follows: the codec writes
    // what it still holds, and is used up. The last piece may be empty. Returns 0, a code of
    // CodecErrors.h, -1, 200 or 434; the codec is of no further use after a failure.
    [[nodiscard]] virtual int Update(std::string_view input, bool last, ByteString& output) = 0;

    // The output moves to its next part file: appends the line that ends the present part to
    // `trailer`, and the one that opens the next part to `header`.
    [[nodiscard]] virtual int BreakPart(ByteString& trailer, ByteString& header) {
        (void)trailer;
        (void)header;
        return 0;
    }
};

class CodecStream;

// How an encoded output is cut into part files: between blocks of so many bytes of input, once the
// part has grown beyond the limit. A block size of 0 writes one part.
struct PartSplit {
    int blockSize = 0;
    std::int64_t limit = 0;
};

// Runs the input from where it stands to its end through the codec and writes the output, without
// a final Flush. Returns the code of the codec, else of the input, else of the output.
[[nodiscard]] int ConvertStream(Codec& codec, CodecStream& input, CodecStream& output,
                                const PartSplit& split = {});

// The same without a codec.
[[nodiscard]] int CopyStream(CodecStream& input, CodecStream& output);

// Converts bytes in memory at once; the output is appended.
[[nodiscard]] inline int ConvertBytes(Codec& codec, std::string_view input, ByteString& output) {
    return codec.Update(input, true, output);
}
