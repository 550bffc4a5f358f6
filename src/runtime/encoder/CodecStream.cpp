/*
 * Implements the shared reading and progress counting of codec streams, and the two streams that
 * work in memory: one on a caller's fixed block or view, one on a caller's string. Read and
 * ReadLine are loops over Peek and Consume, so a stream only has to supply `ready_`, either whole
 * in its constructor or piece by piece in Refill. Consume advances `ready_` and `bytesDone_`
 * together; the memory streams rely on that, because `bytesDone_` is also their position.
 */
#include "runtime/encoder/CodecStream.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr char kEndOfFileMark = 0x1A;

}  // namespace

CodecStream::~CodecStream() {
    if (!running_ || !finalReport_ || progressStep_ == 0 || bytesDone_ == 0 || !progress_) {
        return;
    }
    // With a step of 30 and 60 due next, the loop reports 60 and 90 and stops at 120, so 100 has
    // to follow separately. With a step of 25 and 100 already reported, 125 is due and nothing
    // more is sent.
    for (; nextPercentage_ < 100; nextPercentage_ += progressStep_) {
        progress_(nextPercentage_);
    }
    // Beyond 100 it was reported already, or the step doesn't meet it.
    if (nextPercentage_ == 100 || 100 % progressStep_ != 0) {
        progress_(100);
    }
}

int CodecStream::Open(std::string_view /*name*/, CodecAccess /*access*/, bool /*binary*/,
                      std::int64_t /*bufferHint*/) {
    return 0;
}

int CodecStream::Read(void* buffer, int count) {
    int done = 0;
    while (done < count) {
        const std::string_view bytes = Peek().substr(0, static_cast<std::size_t>(count - done));
        if (bytes.empty()) {
            break;
        }
        std::memcpy(static_cast<char*>(buffer) + done, bytes.data(), bytes.size());
        done += static_cast<int>(bytes.size());
        Consume(bytes.size());
    }
    return done;
}

int CodecStream::ReadLine(char* buffer, int count) {
    int done = 0;
    bool complete = false;
    while (done < count && !complete) {
        std::string_view bytes = Peek().substr(0, static_cast<std::size_t>(count - done));
        if (bytes.empty()) {
            break;
        }
        if (const std::size_t feed = bytes.find('\n'); feed != std::string_view::npos) {
            bytes = bytes.substr(0, feed + 1);
            complete = true;
        }
        std::memcpy(buffer + done, bytes.data(), bytes.size());
        done += static_cast<int>(bytes.size());
        Consume(bytes.size());
    }
    // "abc\r\n" arrives as 5 bytes; the LF moves onto the CR and 4 are returned. Without a CR LF,
    // a trailing end-of-file mark is dropped instead, so a line of just that mark returns 0.
    if (!binary_ && done > 1 && buffer[done - 2] == '\r' && buffer[done - 1] == '\n') {
        buffer[--done - 1] = '\n';
    } else if (!binary_ && done > 0 && buffer[done - 1] == kEndOfFileMark) {
        --done;
    }
    if (count > 0) {
        buffer[done] = 0;
    }
    return done;
}

void CodecStream::ReportProgress(std::uint64_t count) {
    // Counted even when nobody listens, since BytesDone, AtEnd and the memory streams depend on
    // it.
    bytesDone_ += count;
    if (progressStep_ == 0 || !progress_) {
        return;
    }
    const std::uint64_t total = GetTotalSize64();
    const int percentage =
        total == 0 ? 0 : static_cast<int>(std::min<std::uint64_t>(bytesDone_, total) * 100 / total);
    while (nextPercentage_ <= percentage) {
        // The next percentage is advanced before the callback runs. With a step of 25, a first
        // report at 60 of 100 bytes sends 0, 25 and 50 and leaves 75 due.
        progress_(std::exchange(nextPercentage_, nextPercentage_ + progressStep_));
    }
}

CodecMemoryStream::CodecMemoryStream(std::string_view source, ProgressCallback progress,
                                     int progressStep)
    : CodecStream(std::move(progress), progressStep) {
    ready_ = source;
    totalSize_ = source.size();
    // Sends the 0 percent. It is done here and not in the base constructor, which doesn't know the
    // total yet.
    ReportProgress(0);
}

CodecMemoryStream::CodecMemoryStream(char* block, std::int64_t size, ProgressCallback progress,
                                     int progressStep)
    : CodecMemoryStream(std::string_view(block, static_cast<std::size_t>(size)),
                        std::move(progress), progressStep) {
    block_ = block;
}

int CodecMemoryStream::Open(std::string_view /*name*/, CodecAccess /*access*/, bool binary,
                            std::int64_t /*bufferHint*/) {
    binary_ = binary;
    return 0;
}

// Stores what fits; reading goes on behind it.
bool CodecMemoryStream::Store(std::string_view bytes) {
    // `ready_` is the room left and `bytesDone_` the place to write at: with 3 bytes left, 5 bytes
    // store 3 and give false. A stream that only reads has no block and takes nothing.
    const std::size_t count = block_ == nullptr ? 0 : std::min(bytes.size(), ready_.size());
    if (count > 0) {
        std::memcpy(block_ + bytesDone_, bytes.data(), count);
        Consume(count);
    }
    return count == bytes.size();
}

int CodecMemoryStream::WriteString(std::string_view bytes) {
    while (!binary_ && !bytes.empty()) {
        const std::size_t feed = bytes.find('\n');
        if (feed == std::string_view::npos) {
            break;
        }
        // CR and LF are stored together or not at all. "abc\n" in a block of 4 leaves "abc" and
        // fails, as only one byte is left for the pair.
        if (!Store(bytes.substr(0, feed)) || ready_.size() < 2 || !Store("\r\n")) {
            return SetError(kCodecOutputFull);
        }
        bytes.remove_prefix(feed + 1);
    }
    return Store(bytes) ? 0 : SetError(kCodecOutputFull);
}

StringStream::StringStream(ByteString& text, ProgressCallback progress, int progressStep)
    : CodecStream(std::move(progress), progressStep), text_(text) {
    ReportProgress(0);
}

void StringStream::Refill() {
    // The bound keeps `substr` from throwing if the owner has shortened the text below the read
    // position.
    ready_ = text_.View().substr(std::min<std::size_t>(bytesDone_, text_.View().size()));
}

int StringStream::WriteString(std::string_view bytes) {
    ready_ = {};  // appending may move the text
    const int result = text_.Append(bytes);
    return result == 0 ? 0 : SetError(result);
}
