// The body of one action: the post data, then a stream or a file. It can be read again for a retry.
// The stream is borrowed, and is sent from where it stands at the start to its end.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/io/StreamAdapter.h"

class RequestBody {
public:
    static constexpr std::size_t kBlockSize = 256 * 1024;

    // 3 when the file cannot be opened; 151 for a source of unknown length. With a stream the file
    // is left alone.
    [[nodiscard]] int Open(std::shared_ptr<const ByteString> postData, HostStream* stream,
                           const DualString& fileName);
    // Leaves an empty body. It does not close the stream.
    void Close();

    std::int64_t Length() const { return std::ssize(PostData()) + sourceLength_; }
    std::int64_t Position() const { return position_; }
    bool IsAtEnd() const { return position_ == Length(); }
    bool HasSource() const { return source_.IsOpen(); }
    std::string_view PostData() const;
    bool IsInPostData() const { return position_ < std::ssize(PostData()); }
    // Where the next block comes from, for messages.
    const char* SourceName() const;

    // The next bytes, up to `most`, of the post data or the source; none at the end. They are valid
    // until the next call. 10 when the source ends early, 6 when it fails.
    [[nodiscard]] int Next(std::string_view& block, std::size_t most = kBlockSize);
    // 8 when the source cannot go back.
    [[nodiscard]] int Rewind();

    // The text for a failure of Next or Rewind.
    static const char* Describe(int code);

private:
    std::shared_ptr<const ByteString> postData_;  // a handler may replace the client's
    File file_;
    StreamAdapter source_;
    std::int64_t sourceStart_ = 0;
    std::int64_t sourceLength_ = 0;
    bool sourceHasMoved_ = false;
    std::int64_t position_ = 0;
    ByteString buffer_;
};
