/*
 * Compresses and inflates zlib streams block by block, and keeps the output of each direction in a
 * buffer of its own that the next call overwrites. Compress and Finish share one path, while
 * inflating goes either in steps or all at once under a limit.
 */
#include "mime/compress/ZlibCodec.h"

namespace {

// Narrows what the streams report to the few codes that callers are promised.
int CodecResult(int code) {
    const bool isKept = code == 0 || code == kOutOfMemory.code || code == kCannotStartZlib;
    return isKept ? code : kZlibStreamError;
}

}  // namespace

void ZlibCodec::Reset() {
    deflater_.End();
    inflater_.Reset(DeflateFormat::Zlib);
    deflated_.Clear();
    inflated_.Clear();
    inUse = false;
}

int ZlibCodec::Compress(std::string_view block, std::string_view& output) {
    return Deflate(block, DeflateFlush::Full, output);
}

int ZlibCodec::Finish(std::string_view& output) {
    return Deflate({}, DeflateFlush::Finish, output);
}

int ZlibCodec::Deflate(std::string_view block, DeflateFlush flush, std::string_view& output) {
    output = {};
    // Finish without an earlier Compress starts a stream here too.
    if (!deflater_.IsStarted() && deflater_.StartZlibStream(level_) != 0) {
        return kCannotStartZlib;
    }
    RETURN_IF_ERROR(deflated_.SetLength(0));
    RETURN_IF_ERROR(CodecResult(deflater_.Deflate(
        block, flush, [this](std::string_view bytes) { return deflated_.Append(bytes); })));
    output = deflated_.View();
    return 0;
}

int ZlibCodec::DecompressStep(std::string_view& output) {
    return CodecResult(inflater_.Next(output));
}

int ZlibCodec::Decompress(std::string_view block, std::int64_t limit, std::string_view& output) {
    output = {};
    RETURN_IF_ERROR(inflated_.SetLength(0));
    RETURN_IF_ERROR(CodecResult(inflater_.Feed(block, [&](std::string_view step) {
        // Checked before the step is stored, so the buffer never outgrows the limit: with 90 of
        // 100 bytes used, a step of 11 fails.
        const bool fits = static_cast<std::int64_t>(step.size()) <= limit - inflated_.Length();
        return fits ? inflated_.Append(step) : kZlibStreamError;
    })));
    output = inflated_.View();
    return 0;
}
