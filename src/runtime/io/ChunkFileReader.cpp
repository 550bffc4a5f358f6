/*
 * Serves a file from one fixed buffer, either in chunks or in lines. ReadChunk refills only when
 * the buffer is used up, and ReadLine takes its chunks from there and gives back what lies behind
 * the line feed. So both can be mixed on one open file.
 */
#include "runtime/io/ChunkFileReader.h"

#include <cstring>

int ChunkFileReader::Open(std::string_view name) {
    position_ = 0;
    filled_ = 0;
    return file_.OpenRead(name);
}

int ChunkFileReader::Refill() {
    std::int64_t count = 0;
    RETURN_IF_ERROR(file_.Read(buffer_, sizeof buffer_, count));
    position_ = 0;
    filled_ = static_cast<int>(count);
    return 0;
}

int ChunkFileReader::ReadChunk(const char*& data, int& length) {
    const int wanted = length;
    data = nullptr;
    length = 0;
    if (position_ == filled_) {
        RETURN_IF_ERROR(Refill());
    }
    if (position_ == filled_) {
        return 0;
    }
    const int buffered = filled_ - position_;
    length = wanted > 0 && wanted < buffered ? wanted : buffered;
    data = buffer_ + position_;
    position_ += length;
    return 0;
}

int ChunkFileReader::ReadLine(ByteString& line, bool& atEnd) {
    atEnd = false;
    RETURN_IF_ERROR(line.SetLength(0));
    while (true) {
        const char* data = nullptr;
        int length = 0;
        RETURN_IF_ERROR(ReadChunk(data, length));
        if (data == nullptr) {
            // A last line without a line feed still counts; the call after it reports the end.
            atEnd = line.IsEmpty();
            return 0;
        }
        const auto* feed =
            static_cast<const char*>(std::memchr(data, '\n', static_cast<std::size_t>(length)));
        if (feed == nullptr) {
            RETURN_IF_ERROR(line.Append(data, length));
            continue;
        }
        // ReadChunk counted the whole chunk as used. With length 10 and the feed at index 3,
        // position_ goes back by 6, to index 4 of the chunk.
        position_ -= length - static_cast<int>(feed - data) - 1;
        RETURN_IF_ERROR(line.Append(data, feed - data));
        // Tested on the joined line, since CR and LF may arrive in different chunks.
        if (line.EndsWith("\r")) {
            line.Chop();
        }
        return 0;
    }
}
