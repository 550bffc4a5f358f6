// Reads a file in chunks or lines through a buffer of 4,096 bytes. The mail queue uses it.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/io/File.h"

class ChunkFileReader {
public:
    [[nodiscard]] int Open(std::string_view name);  // a code of File::OpenRead
    // Hands out what is buffered, then further bytes of the file. `length` is the most that is
    // wanted, 0 for any size, and becomes the number of bytes; null data are the end of the file.
    // The bytes stay valid until the next read.
    [[nodiscard]] int ReadChunk(const char*& data, int& length);
    // The next line without its CR LF or LF; `atEnd` when there is none.
    [[nodiscard]] int ReadLine(ByteString& line, bool& atEnd);

private:
    int Refill();

    File file_;
    char buffer_[4096];
    int position_ = 0;
    int filled_ = 0;
};
