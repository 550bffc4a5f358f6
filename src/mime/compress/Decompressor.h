// Reads a raw, zlib or gzip stream that arrives in pieces, checks its header and its trailer, and
// gives the data in steps, so that a small input cannot take much memory.
//
//     decompressor.SetInput(piece);
//     do {
//         RETURN_IF_ERROR(decompressor.Next(block));
//         ...
//     } while (!block.empty());
//
// The stream was whole only if IsFinished holds after its last piece.
#pragma once

#include <string>
#include <string_view>

#include "mime/compress/ByteSink.h"
#include "mime/compress/DataCheck.h"
#include "mime/compress/GzipHeader.h"
#include "mime/compress/InflateStream.h"
#include "runtime/ByteString.h"

inline constexpr Failure kDamagedStream{101, "Error decoding compressed data."};
inline constexpr int kCannotStartZlib = 508;

class Decompressor {
public:
    static constexpr int kStepSize = 65536;

    explicit Decompressor(DeflateFormat format = DeflateFormat::Raw) { Reset(format); }
    // Frees everything and waits for a new stream.
    void Reset(DeflateFormat format);

    // The bytes are borrowed until Next gives an empty block.
    void SetInput(std::string_view bytes) { input_ = bytes; }
    // At most kStepSize bytes, valid until the next call; none when the input is used up. 204 for a
    // bad header, 101 for damaged data, a wrong check value or bytes behind the end, 508 or 200
    // without memory. A failure stays. Behind a gzip member others may follow, and zeros.
    [[nodiscard]] int Next(std::string_view& block);
    // The loop above, for callers that can take all that a piece gives.
    [[nodiscard]] int Feed(std::string_view bytes, const ByteSink& sink);

    bool IsFinished() const { return stage_ == Stage::Finished && failure_ == 0; }

private:
    enum class Stage { Header, Data, Trailer, Finished };

    bool HasWork() const;
    int Advance(std::string_view& block);
    int ReadHeader();
    int ReadZlibHeader(bool& isComplete);
    int ReadData(std::string_view& block);
    int ReadTrailer();
    int ReadBehindEnd();

    DeflateFormat format_;
    Stage stage_;
    int failure_;
    std::string_view input_;
    std::string frame_;  // the zlib header so far; then what is still expected of the trailer
    GzipHeaderReader gzipHeader_;
    InflateStream inflater_;
    DataCheck check_;
    ByteString buffer_;
};
