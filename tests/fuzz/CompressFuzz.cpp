// Any bytes as zlib, gzip and ".Z": pieces give what the whole gives, and LZW gives its input back.
#include <cstdlib>
#include <string>

#include "mime/compress/Decompressor.h"
#include "mime/compress/GzipArchive.h"
#include "mime/compress/Lzw.h"

namespace {

// Keeps a small input that expands enormously from using up memory and time.
constexpr std::size_t kMostOutput = 1 << 20;

// Appends before it checks, so the output can pass the limit by one block. The string must outlive
// the sink.
ByteSink Into(std::string& output) {
    return [&output](std::string_view block) {
        output += block;
        return output.size() > kMostOutput ? -1 : 0;
    };
}

// How much came out before a failure depends on the cutting.
std::string Inflate(DeflateFormat format, std::string_view input, std::size_t pieceSize) {
    Decompressor inflater(format);
    std::string output;
    for (std::size_t at = 0; at < input.size(); at += pieceSize) {
        if (inflater.Feed(input.substr(at, pieceSize), Into(output)) != 0) {
            return "failed";
        }
    }
    // The mark tells a complete stream from one cut short with the same output.
    return output + (inflater.IsFinished() ? "." : "?");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    for (const DeflateFormat format : {DeflateFormat::Zlib, DeflateFormat::Gzip}) {
        // Empty input makes the first piece size 0, which is harmless as the loop then never runs.
        // The other size is 1 to 5: 12 bytes go in threes.
        if (Inflate(format, input, size) != Inflate(format, input, 1 + size % 5)) {
            std::abort();
        }
    }

    GzipArchive archive;
    archive.writeToFile = false;
    archive.method = input.starts_with("\x1F\x9D") ? GzipMethod::UnixCompress : GzipMethod::Gzip;
    if (archive.SetArchiveData(input) == 0) {
        (void)archive.Extract();
    }

    std::string codes;
    std::string plain;
    LzwEncoder encoder;
    // At most 256 KiB, which leaves room for codes longer than their input: a full sink would fail
    // the round trip.
    const std::string_view start = input.substr(0, kMostOutput / 4);
    if (encoder.Feed(start, Into(codes)) != 0 || encoder.Finish(Into(codes)) != 0 ||
        LzwDecoder(kLzwMostWidth, true).Feed(codes, Into(plain)) != 0 || plain != start) {
        std::abort();
    }
    return 0;
}
