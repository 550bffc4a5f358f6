/*
 * Gives bytes on demand from memory, from a file or from another stream. `count` goes into each
 * Read as the wish and comes back as the bytes given, or as -1 at the end. The two memory streams
 * share CopyNext, while the file stream counts against the size taken in Open. The tee reads its
 * source first and then hands the same bytes to its listener. AppendStreamToString drives a stream
 * until it gives nothing more, and BufferInputStream fills itself through it.
 */
#include "runtime/io/InputStream.h"

#include <algorithm>
#include <cstring>

#include "runtime/io/FileHelpers.h"
#include "runtime/text/HeaderEnd.h"

namespace {

constexpr Failure kNoReset{780, "Mark/Reset not supported."};
constexpr int kEndOfStream = 781;
constexpr std::int64_t kEndMark = -1;
constexpr int kBlockSize = 65536;

// Gives the next bytes of a content in memory.
void CopyNext(std::string_view content, std::int64_t& position, void* buffer, std::int64_t& count) {
    const std::int64_t available = static_cast<std::int64_t>(content.size()) - position;
    // The position can lie behind the end after shorter content came in; `available` is then
    // negative and reads as the end. With 10 bytes, position 8 and a wish of 5, 2 bytes move, and
    // the next call answers -1.
    const std::int64_t moved = std::min(available, count);
    if (moved <= 0) {
        count = kEndMark;
        return;
    }
    if (buffer != nullptr) {
        std::memcpy(buffer, content.data() + position, static_cast<std::size_t>(moved));
    }
    position += moved;
    count = moved;
}

}  // namespace

int InputStream::Skip(std::uint64_t /*count*/) {
    return 0;
}

int InputStream::ReadByte(std::uint8_t& byte) {
    std::uint8_t next = 0;
    std::int64_t count = 1;
    RETURN_IF_ERROR(Read(&next, count));
    // At the end `count` is -1, and the caller's byte stays as it was.
    if (count != 1) {
        return kEndOfStream;
    }
    byte = next;
    return 0;
}

int InputStream::Reset() {
    return ReportFailure(kNoReset);
}

int InputStream::ForwardLogLine(int level, const char* text, const char* category) {
    return logSink_ == nullptr ? 0 : logSink_->LogLine(level, text, category);
}

// A null leaves the present source and its position untouched.
bool MemoryInputStream::SetSource(const ByteString* source) {
    if (source == nullptr) {
        return false;
    }
    source_ = source;
    position_ = 0;
    return true;
}

int MemoryInputStream::Read(void* buffer, std::int64_t& count) {
    // Without a source the content is empty, so a read after Close finds the end and no error.
    CopyNext(source_ == nullptr ? std::string_view() : source_->View(), position_, buffer, count);
    return 0;
}

std::int64_t MemoryInputStream::Available() {
    return source_ == nullptr ? 0 : source_->Length() - position_;
}

int MemoryInputStream::Close() {
    source_ = nullptr;
    position_ = 0;
    return 0;
}

bool BufferInputStream::SetData(const void* bytes, std::int64_t count) {
    return data_.Assign(bytes, count) == 0;
}

int BufferInputStream::FillFrom(InputStream& source) {
    // Collected aside, so that a source failing midway leaves the old bytes in place.
    ByteString content;
    RETURN_IF_ERROR(AppendStreamToString(source, content));
    data_ = std::move(content);
    return 0;
}

int BufferInputStream::Read(void* buffer, std::int64_t& count) {
    CopyNext(data_.View(), position_, buffer, count);
    return 0;
}

int BufferInputStream::Close() {
    data_.Clear();
    position_ = 0;
    return 0;
}

bool FileInputStream::Open(std::string_view path) {
    Close();
    if (path_.Assign(path) != 0 || file_.OpenRead(path_.View()) != 0) {
        return false;
    }
    // Read and Available count against this size, so bytes appended to the file later are not
    // given.
    size_ = file_.GetSize();
    if (size_ < 0) {
        Close();
        return false;
    }
    return true;
}

int FileInputStream::ReportFileFailure(int code, std::string_view text) {
    return ReportFailure(code, DescribeFileFailure(text, path_.View()));
}

int FileInputStream::Read(void* buffer, std::int64_t& count) {
    const std::int64_t wanted = std::min(Available(), count);
    // Set before anything can fail or come back empty; only bytes that really came replace it.
    // With size 100, position 90 and a wish of 50, `wanted` is 10.
    count = kEndMark;
    if (wanted <= 0) {
        return 0;
    }
    std::int64_t got = 0;
    if (buffer == nullptr) {
        // Skipping moves on from the current position (origin 1) and reads nothing.
        got = file_.Seek(wanted, 1) >= 0 ? wanted : 0;
    } else if (file_.Read(buffer, wanted, got) != 0) {
        return ReportFileFailure(kFileReadFailed, "Can't read from file");
    }
    // A file that became shorter ends here.
    if (got > 0) {
        position_ += got;
        count = got;
    }
    return 0;
}

int FileInputStream::Close() {
    position_ = 0;
    size_ = 0;
    return file_.Close();
}

bool TeeInputStream::Attach(InputStream* source, LogSink* listener, std::string_view suffix,
                            std::string_view header, bool owned) {
    if (listener_ != nullptr || source_ != nullptr || source == nullptr || listener == nullptr) {
        return false;
    }
    if (suffix_.Assign(suffix) != 0) {
        return false;
    }
    source_ = source;
    listener_ = listener;
    // WriteHeader goes through listener_, which must be set by now. Ownership is taken only after
    // it, so a caller that gets false still has to delete the source.
    if (WriteHeader(header) != 0) {
        return false;
    }
    owned_ = owned;
    return true;
}

int TeeInputStream::WriteHeader(std::string_view header) {
    if (header.empty()) {
        return 0;
    }
    ByteString block;
    RETURN_IF_ERROR(block.AppendAll({header, MissingHeaderEnd(header)}));
    return listener_->WriteData(suffix_.Data(), block.Data(), block.Length());
}

int TeeInputStream::Read(void* buffer, std::int64_t& count) {
    if (source_ == nullptr) {
        count = kEndMark;
        return 0;
    }
    int result = source_->Read(buffer, count);
    // Skipped bytes have no copy to hand on, so the listener misses them. At the end `count` is -1
    // and the loop does not run.
    if (result == 0 && listener_ != nullptr && buffer != nullptr) {
        // Sizes of the sink are int.
        for (std::int64_t at = 0; at < count && result == 0;) {
            // A read of 3,000,000,000 bytes goes out as 2,147,483,647 and then 852,516,353.
            const auto size = static_cast<int>(std::min<std::int64_t>(count - at, INT32_MAX));
            result = listener_->WriteData(suffix_.Data(), static_cast<char*>(buffer) + at, size);
            at += size;
        }
    }
    return result == 0 ? 0 : ReportFailure(result, source_->LastErrorText());
}

int TeeInputStream::Close() {
    listener_ = nullptr;
    suffix_.Clear();
    if (owned_) {
        delete source_;
        // Cleared so that the destructor, which calls Close again, does not delete it twice; a
        // later Read answers with the end.
        source_ = nullptr;
        owned_ = false;
    }
    return 0;
}

int AppendStreamToString(InputStream& stream, ByteString& text) {
    ByteString block;
    RETURN_IF_ERROR(block.SetLength(kBlockSize));
    while (true) {
        // Set anew in each round, since Read overwrites it with what it gave.
        std::int64_t count = kBlockSize;
        RETURN_IF_ERROR(stream.Read(block.Data(), count));
        // Zero stops too, or a stream that gives nothing would keep the loop going for ever.
        if (count <= 0) {
            return 0;
        }
        RETURN_IF_ERROR(text.Append(block.Data(), count));
    }
}
