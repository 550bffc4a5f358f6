// A file or a host stream behind one set of operations; a file takes precedence. Both are borrowed.
#pragma once

#include <cstdint>

#include "runtime/io/File.h"
#include "runtime/io/HostStream.h"

struct StreamAdapter {
    HostStream* hostStream = nullptr;
    File* file = nullptr;
    bool owned = false;  // Close closes the host stream too

    bool IsOpen() const { return file != nullptr ? file->IsOpen() : hostStream != nullptr; }
    int Close();  // and forgets both; 7 when a written file lost some of its content
    std::int64_t GetSize() const;
    // `origin`: 0 start, 1 current position, 2 end. The new position; -1 on failure.
    std::int64_t Seek(std::int64_t offset, int origin) const;

    // The codes are those of File. A short ReadFully closes the adapter.
    [[nodiscard]] int WriteAll(const void* bytes, std::int64_t count);
    [[nodiscard]] int ReadFully(void* buffer, std::int64_t count);
    [[nodiscard]] int Read(void* buffer, std::int64_t count, std::int64_t& bytesRead);
};
