// One deflate stream being written: the only place that calls zlib's deflate.
#pragma once

#include <string_view>

#include <zlib.h>

#include "mime/compress/ByteSink.h"
#include "mime/compress/DataCheck.h"
#include "runtime/ByteString.h"

inline constexpr Failure kDeflateFailed{112, "Compression error."};

enum class DeflateFlush {
    None = Z_NO_FLUSH,    // output may wait for more input
    Full = Z_FULL_FLUSH,  // the reader gets everything so far, and what follows doesn't refer to it
    Finish = Z_FINISH,
};

class DeflateState {
public:
    DeflateState() = default;
    DeflateState(const DeflateState&) = delete;
    DeflateState& operator=(const DeflateState&) = delete;
    ~DeflateState() { End(); }

    // Starts raw deflate data, which the caller frames: Check follows the input for that format.
    // Levels are 0 to 9, or -1 for zlib's default. 112 on failure.
    [[nodiscard]] int Start(int level, DeflateFormat frame = DeflateFormat::Raw);
    // Starts a stream whose header and trailer zlib writes.
    [[nodiscard]] int StartZlibStream(int level);
    void End();
    bool IsStarted() const { return started_; }
    bool IsFinished() const { return finished_; }
    const DataCheck& Check() const { return check_; }

    // Compresses the bytes and hands out what that gives. 112, or the failure of the sink.
    [[nodiscard]] int Deflate(std::string_view bytes, DeflateFlush flush, const ByteSink& sink);

private:
    int Init(int level, int windowBits, DeflateFormat checked);
    void SetInput(std::string_view bytes);
    int Step(DeflateFlush flush, std::string_view& produced);

    z_stream stream_{};
    ByteString buffer_;
    DataCheck check_;
    bool started_ = false;
    bool finished_ = false;
};
