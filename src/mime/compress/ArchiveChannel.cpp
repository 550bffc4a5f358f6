/*
 * Moves an archive's bytes to and from a file, a host stream or a string in memory, and lets one
 * channel write through another. FileChannel sets its file up on opening; a stream that is not
 * open answers kFileNotOpen. DeflateChannel needs Reset before its first Write, since DeflateState
 * refuses data until it is started. ProgressChannel raises the event first and then passes the
 * same bytes on.
 */
#include "mime/compress/ArchiveChannel.h"

#include <cstring>
#include <iterator>

#include "mime/compress/ArchiveBase.h"
#include "runtime/ByteOrder.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kNotAtEnd = -99;

}  // namespace

std::int64_t ArchiveChannel::SeekFrom(std::int64_t origin, std::int64_t offset) {
    std::int64_t position = 0;
    // A negative origin is a failed Tell or GetSize, which must not be taken for a position; the
    // sum is also checked for overflow.
    const bool isValid = origin >= 0 && !__builtin_add_overflow(origin, offset, &position);
    return isValid && position >= 0 ? SeekSet(position) : -1;
}

std::int64_t ArchiveChannel::ReadLittle(int count) {
    std::uint8_t bytes[4] = {};
    // The buffer limits count to 4, and the 64-bit result keeps the value 0xFFFFFFFF apart from
    // the failure -1.
    return Read(bytes, count) == 0 ? static_cast<std::int64_t>(GetUInt64LE(bytes, count)) : -1;
}

int StreamChannel::Read(void* buffer, std::int64_t count) {
    return stream_.IsOpen() ? stream_.ReadFully(buffer, count) : kFileNotOpen;
}

int StreamChannel::Write(std::string_view bytes) {
    return stream_.IsOpen() ? stream_.WriteAll(bytes.data(), std::ssize(bytes)) : kFileNotOpen;
}

int FileChannel::Prepare(ByteString& utf8) {
    // Set here because the base class is constructed before file_ exists.
    stream_.file = &file_;
    return PathToUtf8(path_.View(), codePage_, utf8);
}

int FileChannel::OpenRead() {
    ByteString utf8;
    RETURN_IF_ERROR(Prepare(utf8));
    return file_.OpenRead(utf8.View());
}

int FileChannel::OpenWrite(bool append) {
    ByteString utf8;
    RETURN_IF_ERROR(Prepare(utf8));
    return append ? file_.OpenAppend(utf8.View()) : file_.OpenWrite(utf8.View());
}

int MemoryChannel::OpenWrite(bool append) {
    if (!append) {
        bytes_.Recycle();
    }
    position_ = bytes_.Length();
    return 0;
}

std::int64_t MemoryChannel::SeekSet(std::int64_t position) {
    return position < 0 || position > bytes_.Length() ? -1 : position_ = position;
}

int MemoryChannel::Read(void* buffer, std::int64_t count) {
    // Comparing with what is left avoids an overflowing sum: at position 8 of 10 bytes, a count of
    // 3 fails and the position stays.
    if (count < 0 || count > bytes_.Length() - position_) {
        return kFileTooShort;
    }
    std::memcpy(buffer, bytes_.Data() + position_, static_cast<std::size_t>(count));
    position_ += count;
    return 0;
}

int MemoryChannel::Write(std::string_view bytes) {
    if (position_ != bytes_.Length()) {
        return kNotAtEnd;
    }
    RETURN_IF_ERROR(bytes_.Append(bytes));
    position_ = bytes_.Length();
    return 0;
}

int DeflateChannel::Deflate(std::string_view bytes, DeflateFlush flush) {
    return state_.Deflate(bytes, flush,
                          [this](std::string_view block) { return inner_.Write(block); });
}

int DeflateChannel::Close() {
    // After an earlier Flush this adds nothing, because a finished stream accepts empty input and
    // returns 0.
    const int result = state_.IsStarted() ? Flush() : 0;
    state_.End();
    return result;
}

int ProgressChannel::Write(std::string_view bytes) {
    archive_.FireProgress(bytes);
    return inner_.Write(bytes);
}
