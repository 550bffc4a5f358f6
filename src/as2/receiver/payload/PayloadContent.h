// The bytes of a payload or an attachment on their way in: in a pending file that nobody sees until
// it is published, or in memory. They can be read back for as long as the object lives, whatever
// becomes of the published file.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/encoder/CodecStream.h"
#include "runtime/io/HostStream.h"
#include "runtime/io/PendingFile.h"

class PayloadContent : public CodecStream {
public:
    // For a MimeMessage.
    class Reader final : public HostStream {
    public:
        explicit Reader(const PayloadContent& content) : content_(content) {}

        std::int64_t Read(void* buffer, std::int64_t count) override;
        std::int64_t Write(const void*, std::int64_t) override { return -1; }
        void Close() override {}
        std::int64_t GetLength() override { return content_.size_; }
        std::int64_t Seek(std::int64_t offset, int origin) override;

    private:
        const PayloadContent& content_;
        std::int64_t position_ = 0;
    };

    // Moves what is in memory, and all that follows, into a pending file in the folder, which is
    // created when it is missing. Nothing happens for the empty name, or when there is a file.
    void MoveToFolder(std::string_view folder, std::uint32_t codePage);
    bool IsInMemory() const { return !file_.IsOpen(); }
    void LimitSize(std::int64_t bytes) { limit_ = bytes; }

    // The first failure stays in Error(), and later bytes are dropped.
    int WriteString(std::string_view bytes) override;
    // What the system said about it.
    const std::string& Cause() const { return cause_; }

    // Of a file that is read once.
    void FreeBefore(std::int64_t offset) const { file_.FreeBefore(offset); }

    // Takes the first free one of the UTF-8 paths.
    [[nodiscard]] int Publish(const std::function<std::string(int)>& pathFor);
    // 200 beyond 2 GiB. The view lasts as long as the object.
    [[nodiscard]] int ReadAll(std::string_view& bytes);

private:
    int Fail(int code);

    PendingFile file_;
    ByteString bytes_;  // with a file: what ReadAll has fetched
    std::int64_t size_ = 0;
    std::int64_t limit_ = INT64_MAX;
    std::string cause_;
};
