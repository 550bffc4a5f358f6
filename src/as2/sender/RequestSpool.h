// The body of a request between its making and its sending, so that its length is known and it can
// be sent again. It is filled once, and then read as the stream of the HTTP client.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/ObjectBase.h"
#include "runtime/io/HostStream.h"
#include "runtime/io/PendingFile.h"

// 302 for a file of the sender's own.
int ReportCannotOpen(ObjectBase& owner, std::string_view path);

class RequestSpool final : public HostStream {
public:
    static constexpr std::int64_t kMostInMemory = 4 << 20;

    // Failures leave their text with the owner.
    explicit RequestSpool(ObjectBase& owner) : owner_(owner) {}

    // A nameless, private file in the folder. With the empty name it is memory first, and then such
    // a file in the system's folder.
    [[nodiscard]] int Create(std::string_view folder);
    [[nodiscard]] int Append(std::string_view bytes);
    // Of the last Append, for who has called it as Write.
    int AppendResult() const { return appendResult_; }
    // Gives the file a name, in place of any other that has it.
    [[nodiscard]] int Publish(std::string_view path);
    // In place of Create: a body that was published earlier.
    [[nodiscard]] int Open(std::string_view path);

    // Gives all from the position on to `take`, an int (std::string_view), and goes back there.
    template <class Take>
    [[nodiscard]] int ForEachBlock(Take take) {
        constexpr std::int64_t kBlockSize = 65536;
        const std::int64_t start = position_;
        std::string block(kBlockSize, '\0');
        while (position_ < size_) {
            const std::int64_t count = Read(block.data(), kBlockSize);
            if (count <= 0) {
                return ReportReadFailure();
            }
            RETURN_IF_ERROR(take(std::string_view(block.data(), static_cast<std::size_t>(count))));
        }
        position_ = start;
        return 0;
    }
    int ReportReadFailure();

    // Called once, at the next read. For the client that is when it has a connection, and maybe on
    // another thread.
    std::function<void()> onRead;

    std::int64_t Read(void* buffer, std::int64_t count) override;
    std::int64_t Write(const void* buffer, std::int64_t count) override;
    void Close() override {}
    std::int64_t GetLength() override { return size_; }
    std::int64_t Seek(std::int64_t offset, int origin) override;

private:
    int CreateFile();
    int WriteToFile(std::string_view bytes);

    ObjectBase& owner_;
    std::string folder_;
    ByteString memory_;
    PendingFile pending_;
    File published_;
    std::int64_t size_ = 0;
    std::int64_t position_ = 0;
    int appendResult_ = 0;
};
