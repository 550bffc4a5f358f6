// One open file with 64-bit sizes and offsets.
//
// The file layer answers codes alone; callers turn them into messages. 8-bit names are UTF-8, and
// "\" in them counts as "/". An operation that opens closes an open file first, and a failed read
// or write closes the file.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/files/file.h"
#include "runtime/text/DualString.h"

inline constexpr int kFileCannotOpen = 3;
inline constexpr int kFileCannotCreate = 4;
inline constexpr int kFileNotOpen = 5;
inline constexpr int kFileReadFailed = 6;
inline constexpr int kFileWriteFailed = 7;
inline constexpr int kFileSeekFailed = 8;
inline constexpr int kFileTooShort = 10;
inline constexpr int kFileNoTempFolder = 11;
inline constexpr int kFileNoTempName = 12;

class File {
public:
    File() = default;
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() { Close(); }

    // An existing file, which others may go on writing. With a start offset every failure is 8.
    [[nodiscard]] int OpenRead(std::string_view name, std::int64_t startOffset = 0);
    // A new or emptied file that nobody else writes to; with a start offset, an existing file from
    // there on.
    [[nodiscard]] int OpenWrite(std::string_view name, std::int64_t startOffset = 0);
    // As OpenWrite; of the attribute bits of GetFileAttributeBits, read-only has an effect.
    [[nodiscard]] int CreateWithAttributes(std::string_view name, int attributes);
    // A new or emptied file that only its owner can read (0600) before the first byte.
    [[nodiscard]] int CreatePrivate(std::string_view name);
    [[nodiscard]] int CreateNew(std::string_view name);   // the name must be free
    [[nodiscard]] int OpenAppend(std::string_view name);  // a new or existing file, at its end
    // An existing file that nobody else writes to; it keeps its content.
    [[nodiscard]] int OpenRewrite(std::string_view name) {
        return Open(name, platform::FileMode::Rewrite);
    }

    // The same for UTF-16 names, and for names that the host set in either form.
    [[nodiscard]] int OpenReadW(const char16_t* name, std::int64_t startOffset = 0);
    [[nodiscard]] int OpenWriteW(const char16_t* name, std::int64_t startOffset = 0);
    [[nodiscard]] int CreateWithAttributesW(const char16_t* name, int attributes);
    [[nodiscard]] int CreateNewW(const char16_t* name);
    [[nodiscard]] int OpenAppendW(const char16_t* name);
    [[nodiscard]] int OpenReadPath(const DualString& name, std::int64_t startOffset = 0) {
        return OpenRead(name.GetUtf8(), startOffset);
    }
    [[nodiscard]] int OpenWritePath(const DualString& name, std::int64_t startOffset = 0) {
        return OpenWrite(name.GetUtf8(), startOffset);
    }
    [[nodiscard]] int CreateWithAttributesPath(const DualString& name, int attributes) {
        return CreateWithAttributes(name.GetUtf8(), attributes);
    }
    [[nodiscard]] int CreateNewPath(const DualString& name) { return CreateNew(name.GetUtf8()); }
    [[nodiscard]] int OpenAppendPath(const DualString& name) { return OpenAppend(name.GetUtf8()); }

    bool IsOpen() const { return fd_ >= 0; }
    // Writes all bytes at the current position.
    [[nodiscard]] int Write(const void* bytes, std::int64_t count);
    [[nodiscard]] int Write(std::string_view text) {
        return Write(text.data(), static_cast<std::int64_t>(text.size()));
    }
    // Reads up to `count` bytes; 0 read bytes are the end of the file.
    [[nodiscard]] int Read(void* buffer, std::int64_t count, std::int64_t& bytesRead);
    // 10 when the file has fewer bytes.
    [[nodiscard]] int ReadExact(void* buffer, std::int64_t count);
    // `origin`: 0 start, 1 current position, 2 end. The new position; -1 on failure.
    std::int64_t Seek(std::int64_t offset, int origin);
    std::int64_t GetSize() const;                  // -1 on failure
    bool IsRegular() const { return isRegular_; }  // no pipe and no device
    [[nodiscard]] int Resize(std::int64_t size) {
        return platform::ResizeFile(fd_, size) == 0 ? 0 : kFileWriteFailed;
    }
    // Takes the room for so many bytes behind the end, or fails (7) because the disk is full.
    [[nodiscard]] int ReserveMore(std::int64_t count) {
        return platform::ReserveMore(fd_, count) == 0 ? 0 : kFileWriteFailed;
    }
    int Close();  // always 0
    // Closes a written file; 7 when the system lost some of it.
    [[nodiscard]] int Finish();

    // Deletes a file by name; 0, or 1 on failure.
    [[nodiscard]] static int DeletePath(const DualString& name);

private:
    int Open(std::string_view name, platform::FileMode mode, bool readOnlyAttribute = false);
    int SeekToStart(std::int64_t offset);

    int fd_ = -1;
    bool isRegular_ = false;
};
