/*
 * Drives zlib's deflate and hands its output to a sink in blocks of at most kStepSize bytes. Start
 * or StartZlibStream must come before Deflate, and End releases the zlib state. SetInput updates
 * the check value over the plain data, and Step then runs until the input is used up or the stream
 * ends.
 */
#include "mime/compress/DeflateState.h"

#include <climits>

namespace {

constexpr int kStepSize = 16384;
constexpr int kMemoryLevel = 8;

}  // namespace

int DeflateState::Start(int level, DeflateFormat frame) {
    // A negative window size makes zlib write raw deflate data, without header or trailer.
    return Init(level, -MAX_WBITS, frame);
}

int DeflateState::StartZlibStream(int level) {
    // Here zlib writes the header and the Adler-32 itself, so the check is set to Raw and computes
    // nothing.
    return Init(level, MAX_WBITS, DeflateFormat::Raw);
}

int DeflateState::Init(int level, int windowBits, DeflateFormat checked) {
    // Releases a stream that is still running, which deflateInit2 would otherwise overwrite and
    // leak.
    End();
    check_ = DataCheck(checked);
    RETURN_IF_ERROR(buffer_.SetLength(kStepSize));
    started_ = deflateInit2(&stream_, level, Z_DEFLATED, windowBits, kMemoryLevel,
                            Z_DEFAULT_STRATEGY) == Z_OK;
    return started_ ? 0 : kDeflateFailed.code;
}

void DeflateState::End() {
    if (started_) {
        deflateEnd(&stream_);
    }
    stream_ = {};
    buffer_.Clear();
    started_ = finished_ = false;
}

void DeflateState::SetInput(std::string_view bytes) {
    check_.Update(bytes);
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream_.avail_in = static_cast<uInt>(bytes.size());
}

int DeflateState::Step(DeflateFlush flush, std::string_view& produced) {
    stream_.next_out = buffer_.Bytes();
    stream_.avail_out = kStepSize;
    const int result = deflate(&stream_, static_cast<int>(flush));
    produced = buffer_.View().substr(0, kStepSize - stream_.avail_out);
    finished_ = result == Z_STREAM_END;
    // Z_BUF_ERROR only says that there was nothing to do.
    return result == Z_OK || finished_ || result == Z_BUF_ERROR ? 0 : kDeflateFailed.code;
}

int DeflateState::Deflate(std::string_view bytes, DeflateFlush flush, const ByteSink& sink) {
    // zlib counts its input in a uInt, so a larger size would be cut off.
    if (!started_ || bytes.size() > UINT_MAX || (finished_ && !bytes.empty())) {
        return kDeflateFailed.code;
    }
    SetInput(bytes);
    for (bool more = !finished_; more;) {
        std::string_view produced;
        RETURN_IF_ERROR(Step(flush, produced));
        // A full buffer may mean that more output is waiting. An output of 40000 bytes comes as
        // 16384, 16384 and 7232, and the short block ends the loop.
        more = produced.size() == kStepSize && !finished_;
        if (!produced.empty()) {
            RETURN_IF_ERROR(sink(produced));
        }
    }
    return 0;
}
