// A stream that the host supplies in place of a file: its callback or an object of its own.
#pragma once

#include <cstdint>

class HostStream {
public:
    virtual ~HostStream() = default;

    // Bytes read or written; negative on error. Never more than asked for.
    virtual std::int64_t Read(void* buffer, std::int64_t count) = 0;
    virtual std::int64_t Write(const void* buffer, std::int64_t count) = 0;
    virtual void Close() = 0;
    virtual std::int64_t GetLength() = 0;
    // `origin`: 0 start, 1 current position, 2 end. The new position; -1 on error.
    virtual std::int64_t Seek(std::int64_t offset, int origin) = 0;
};
