// The bytes of one request, from memory or a file, maybe with its header block before them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/io/InputStream.h"

class IncomingBody : public InputStream {
public:
    // With the empty line.
    static constexpr std::size_t kLongestHeaderBlock = 5002;

    // The bytes are borrowed.
    explicit IncomingBody(std::string_view bytes = {}) : ready_(bytes) {}
    // In place of the bytes. It is read to its end, so it may be a pipe.
    [[nodiscard]] bool OpenFile(std::string_view utf8Path);
    bool IsFile() const { return isFile_; }

    // Before the first Read. 702 without a header block, 703 when the bytes end behind a CR.
    [[nodiscard]] int ReadHeaderBlock(std::string& block);
    bool HadHeaderBlock() const { return hadHeaderBlock_; }

    [[nodiscard]] int Read(void* buffer, std::int64_t& count) override;
    // Those that Read has given.
    std::uint64_t BytesRead() const { return bytesRead_; }
    bool HasEnded() const { return hasEnded_; }

private:
    void ReadAhead();

    File file_;
    bool isFile_ = false;
    bool hasEnded_ = false;
    bool hadHeaderBlock_ = false;
    std::string ahead_;       // the start of the file
    std::string_view ready_;  // what is left of that, or of the borrowed bytes
    std::uint64_t bytesRead_ = 0;
};
