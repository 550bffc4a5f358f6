// Raw deflate data (RFC 1951) decoded into the caller's buffer, one step at a time: the only place
// that calls zlib's inflate. Decompressor adds the zlib and gzip frames and their checks.
#pragma once

#include <cstddef>
#include <string_view>

#include <zlib.h>

inline constexpr int kInflateFailed = 1;

class InflateStream {
public:
    InflateStream() = default;
    InflateStream(const InflateStream&) = delete;
    InflateStream& operator=(const InflateStream&) = delete;
    ~InflateStream() { End(); }

    // Ends the previous stream and starts one; false without memory.
    [[nodiscard]] bool InitRaw();
    void End();

    // The bytes are borrowed until HasPending is false.
    void SetInput(std::string_view bytes) { input_ = bytes; }
    // Writes at most `room` bytes, maybe none. kInflateFailed for damaged data.
    [[nodiscard]] int Inflate(char* out, std::size_t room, std::size_t& produced);
    // Whether Inflate may give more without new input.
    bool HasPending() const { return !finished_ && (!input_.empty() || filledRoom_); }

    bool IsFinished() const { return finished_; }
    // Once the stream is finished, the bytes behind it.
    std::string_view RemainingInput() const { return input_; }

private:
    z_stream stream_{};
    std::string_view input_;
    bool started_ = false;
    bool filledRoom_ = false;
    bool finished_ = false;
};
