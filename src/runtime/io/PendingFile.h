// A file that nobody sees until it is published, whole and on the disk, and that vanishes if it
// never is; so it also serves as a spool. It can be read before and after publishing.
//
// The codes are those of File, and platform::LastError() has the cause.
// platform/files/NamelessFile.h says how it works.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/files/NamelessFile.h"
#include "runtime/io/File.h"

class PendingFile {
public:
    // Best in the folder where it will be published: to another volume it has to be copied. An
    // empty folder means the system's for temporary files. 4 on failure.
    [[nodiscard]] int Create(std::string_view folder);         // with rights by the umask
    [[nodiscard]] int CreatePrivate(std::string_view folder);  // for its owner alone (0600)
    bool IsOpen() const { return file_.Handle() >= 0; }
    void Close() { file_.Close(); }

    // Appends, without a buffer. After a failure (7) the file cannot be published.
    [[nodiscard]] int Write(const void* bytes, std::int64_t count);
    [[nodiscard]] int Write(std::string_view text) {
        return Write(text.data(), static_cast<std::int64_t>(text.size()));
    }
    // For a large file that is to be published: the disk then works beside the writer.
    void StartWriteback() const { file_.StartWriteback(); }
    // For a spool that is read once.
    void FreeBefore(std::int64_t offset) const { file_.FreeBefore(offset); }
    // Fewer than `count` bytes only at the end of the file.
    [[nodiscard]] int ReadAt(std::int64_t offset, void* buffer, std::int64_t count,
                             std::int64_t& bytesRead) const;
    std::int64_t GetSize() const;  // -1 on failure

    // A file is published once. Each of these answers 4 on failure.
    [[nodiscard]] int PublishReplacing(std::string_view path);
    // Never replaces: the cause is then platform::kAlreadyExists, and the file stays pending.
    [[nodiscard]] int PublishNew(std::string_view path);
    // Takes the first free one of pathFor(0), pathFor(1), ...; an empty path gives up.
    [[nodiscard]] int PublishUnderFreeName(const std::function<std::string(int)>& pathFor,
                                           ByteString& path);

private:
    int Publish(std::string_view path, platform::TakenName taken);

    platform::NamelessFile file_;
};
