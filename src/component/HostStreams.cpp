#include "component/HostStreams.h"

#include <algorithm>

namespace {

enum StreamEvent { kRead = 500, kWrite = 501, kSeek = 502, kClose = 504, kLength = 506 };

// Counts cross the interface as ints.
constexpr std::int64_t kLargestPiece = std::int64_t{1} << 30;

// The host's answer is not to be trusted: a negative count stays an error, and one above the
// request must not pass as data, nor as the end of it.
std::int64_t CheckedCount(std::int64_t answer, std::int64_t requested) {
    return answer > requested ? -1 : answer;
}

// Writes a large block piece by piece; a short piece ends it.
template <class WritePiece>
std::int64_t WriteInPieces(const void* buffer, std::int64_t count, WritePiece writePiece) {
    std::int64_t done = 0;
    do {
        const std::int64_t piece = std::min(count - done, kLargestPiece);
        const std::int64_t written = writePiece(static_cast<const char*>(buffer) + done, piece);
        if (written < 0) {
            return written;
        }
        done += written;
        if (written < piece) {
            break;
        }
    } while (done < count);
    return done;
}

}  // namespace

int CallbackStream::Call(int event, void* first, int& length, void* second) {
    if (callback_ == nullptr) {
        return -1;
    }
    // Arrays of this call alone: the handler may use the stream itself.
    int streamId = streamId_;
    void* parameters[3] = {&streamId, first, second};
    int lengths[3] = {0, length, 0};
    const int code = callback_(callbackParameter_, event, 0, parameters, lengths);
    length = lengths[1];
    return code;
}

int CallbackStream::Ask(int event, void* first, void* second) {
    int length = 0;
    return Call(event, first, length, second);
}

// A handler that fails must not pass as the end of the data.
std::int64_t CallbackStream::Transfer(int event, void* buffer, std::int64_t count) {
    int length = static_cast<int>(count);
    return Call(event, buffer, length, nullptr) == 0 ? CheckedCount(length, count) : -1;
}

std::int64_t CallbackStream::Read(void* buffer, std::int64_t count) {
    return Transfer(kRead, buffer, std::min(count, kLargestPiece));
}

std::int64_t CallbackStream::Write(const void* buffer, std::int64_t count) {
    return WriteInPieces(buffer, count, [this](const char* piece, std::int64_t size) {
        return Transfer(kWrite, const_cast<char*>(piece), size);
    });
}

void CallbackStream::Close() {
    (void)Ask(kClose, nullptr, nullptr);
}

void CallbackStream::Detach() {
    Close();
    callback_ = nullptr;
}

std::int64_t CallbackStream::GetLength() {
    std::int64_t length = 0;
    return Ask(kLength, &length, nullptr) == 0 ? length : 0;
}

std::int64_t CallbackStream::Seek(std::int64_t offset, int origin) {
    return Ask(kSeek, &offset, &origin) == 0 ? offset : -1;
}

std::int64_t HostObjectStream::Read(void* buffer, std::int64_t count) {
    const std::int64_t piece = std::min(count, kLargestPiece);
    return CheckedCount(stream_->table->read(stream_, buffer, static_cast<int>(piece)), piece);
}

std::int64_t HostObjectStream::Write(const void* buffer, std::int64_t count) {
    return WriteInPieces(buffer, count, [this](const char* piece, std::int64_t size) {
        return CheckedCount(stream_->table->write(stream_, piece, static_cast<int>(size)), size);
    });
}
