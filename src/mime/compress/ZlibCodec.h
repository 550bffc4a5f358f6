// One zlib stream (RFC 1950) in each direction, block by block: for MODE Z of FTP, the packets of
// SSH and the compressed data of CMS. Each direction starts with its first block. Output is valid
// until the next call in the same direction.
//
// Failures: 200 without memory, 508 when zlib cannot start (also for a bad level), else 609.
#pragma once

#include <cstdint>
#include <string_view>

#include "mime/compress/Decompressor.h"
#include "mime/compress/DeflateState.h"
#include "runtime/ByteString.h"

inline constexpr int kZlibStreamError = 609;

class ZlibCodec {
public:
    // 0 to 9; it counts from the next stream on, and outlives Reset.
    void SetLevel(int level) { level_ = level; }
    // Frees both streams and clears `inUse`.
    void Reset();

    // The peer can decode all of the block from this output and what went before.
    [[nodiscard]] int Compress(std::string_view block, std::string_view& output);
    // Gives the end of the stream, with its check value.
    [[nodiscard]] int Finish(std::string_view& output);

    // Inflating in steps: hand a block over, then take steps of at most 65,536 bytes until one is
    // empty. The block is borrowed so long. Bytes behind the end of the stream fail.
    void SetCompressedInput(std::string_view block) { inflater_.SetInput(block); }
    [[nodiscard]] int DecompressStep(std::string_view& output);
    // All that the block gives at once; 609 when that is more than `limit` bytes.
    [[nodiscard]] int Decompress(std::string_view block, std::int64_t limit,
                                 std::string_view& output);
    // Whether the received stream has ended, with the right check value.
    bool IsFinished() const { return inflater_.IsFinished(); }

    bool inUse = false;  // the owner's own

private:
    int Deflate(std::string_view block, DeflateFlush flush, std::string_view& output);

    int level_ = 1;
    DeflateState deflater_;
    Decompressor inflater_{DeflateFormat::Zlib};
    ByteString deflated_;
    ByteString inflated_;
};
