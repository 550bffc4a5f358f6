/*
 * Buffers what a stage makes of its source, so that a reader can look ahead, take whole blocks or
 * read by count. Read and Take go through Peek, which refills until enough is unread; Refill drops
 * the consumed front and lets the virtual Fill append. Reads of the source go through ReadSource,
 * which notes its end and counts its bytes.
 */
#include "mime/smime/streams/FilterInputStream.h"

#include <algorithm>
#include <cstring>

#include "mime/cms/CmsLog.h"

bool FilterInputStream::SetSource(InputStream* source, bool owned) {
    // A refused source is not stored, so it stays with the caller.
    if (source_ != nullptr || source == nullptr) {
        return false;
    }
    source_ = source;
    owned_ = owned;
    return true;
}

int FilterInputStream::Read(void* buffer, std::int64_t& count) {
    if (count <= 0) {
        return failure_;
    }
    // The shortcut needs an empty buffer, or bytes of the source would overtake those already
    // looked ahead at. At the end or on a failure it falls through to Peek, which settles the
    // result.
    if (failure_ == 0 && !ended_ && Unread().empty() && PassesThrough()) {
        std::int64_t got = count;
        failure_ = ReadSource(buffer, got);
        if (failure_ == 0 && got > 0) {
            count = got;
            return 0;
        }
    }
    std::string_view bytes;
    RETURN_IF_ERROR(Peek(1, bytes));
    // A short read is normal: with 100 bytes asked for and 30 unread, the reader gets 30 and count
    // becomes 30.
    bytes = bytes.substr(0, static_cast<std::size_t>(count));
    std::copy(bytes.begin(), bytes.end(), static_cast<char*>(buffer));
    Consume(bytes.size());
    count = bytes.empty() ? -1 : std::ssize(bytes);
    return 0;
}

std::int64_t FilterInputStream::Available() {
    return std::ssize(Unread()) + (source_ == nullptr ? 0 : source_->Available());
}

int FilterInputStream::Close() {
    if (owned_) {
        delete source_;
    }
    source_ = nullptr;
    owned_ = false;
    buffer_.Clear();
    position_ = 0;
    ended_ = true;
    return 0;
}

int FilterInputStream::Peek(std::size_t count, std::string_view& bytes) {
    // A loop, since Fill may succeed and append nothing, as when a stage has only read a header.
    while (failure_ == 0 && !ended_ && Unread().size() < count) {
        failure_ = Refill();
    }
    bytes = failure_ == 0 ? Unread() : std::string_view();
    return failure_;
}

int FilterInputStream::Refill() {
    if (position_ > 0) {
        // This moves the unread bytes to the front, which is why earlier views end with a refill.
        buffer_.DeleteLeft(static_cast<std::int64_t>(position_));
        position_ = 0;
    }
    const std::size_t before = buffer_.View().size();
    RETURN_IF_ERROR(Fill());
    if (logSuffix_ != nullptr) {
        // Only what this Fill has appended; the bytes ahead of it were logged when they came.
        LogStageData(GetLogSink(), logSuffix_, buffer_.View().substr(before));
    }
    return 0;
}

int FilterInputStream::Take(std::string_view& block) {
    RETURN_IF_ERROR(Peek(1, block));
    Consume(block.size());
    return 0;
}

int FilterInputStream::Drain() {
    std::string_view block;
    do {
        RETURN_IF_ERROR(Take(block));
    } while (!block.empty());
    return 0;
}

int FilterInputStream::Fill() {
    bool gotAny = false;
    RETURN_IF_ERROR(AppendFromSource(buffer_, gotAny));
    MarkEnd(!gotAny);
    return 0;
}

int FilterInputStream::AppendFromSource(ByteString& target, bool& gotAny) {
    const int start = target.Length();
    std::int64_t count = kBlockSize;
    // Room for a full block is made first and cut back afterwards: 10 bytes held and 500 read give
    // a length of 65,546, then 510.
    RETURN_IF_ERROR(target.SetLength(start + count));
    RETURN_IF_ERROR(ReadSource(target.Data() + start, count));
    gotAny = count > 0;
    return target.SetLength(start + (gotAny ? count : 0));
}

int FilterInputStream::ReadSource(void* buffer, std::int64_t& count) {
    // Once the source has ended it is not read again, and a missing source counts as one that has
    // ended.
    if (source_ == nullptr || sourceEnded_) {
        count = -1;
        return 0;
    }
    RETURN_IF_ERROR(Relay(*source_, source_->Read(buffer, count)));
    sourceEnded_ = count <= 0;
    sourceBytesRead_ += sourceEnded_ ? 0 : count;
    return 0;
}

int FilterInputStream::Relay(const ObjectBase& from, int code) {
    return code == 0 ? 0 : ReportFailure(code, from.LastErrorText());
}
