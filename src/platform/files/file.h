// Files and folders by UTF-8 path. "\" in a path counts as "/".
//
// Results are 0 or a published system number (system.h); functions that return a count or a
// position give -1 instead and leave the number in LastError(). Descriptors are closed on exec,
// and interrupted calls and short writes never reach the caller.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace platform {

enum class FileMode {
    Read,       // an existing file
    Update,     // an existing file, for reading and writing
    Replace,    // a new or emptied file that no one else writes to
    CreateNew,  // the same, but the name must be free (kFileExists)
    Append,     // a new or existing file; every write goes behind what others wrote meanwhile
    Private,    // a new or existing file that no one else writes to, made its owner's alone (0600)
    Rewrite,    // an existing file, which keeps its content, and that no one else writes to
};

// Writers exclude each other as FileMode says: the later one gets kSharingViolation, and the file
// keeps its content. Readers always get in. Folders cannot be opened (kAccessDenied).
// `readOnlyAttribute` marks the file read-only for later openings (Replace and CreateNew).
// `isRegular` gets whether it is no pipe and no device.
[[nodiscard]] std::uint32_t OpenPath(std::string_view path, FileMode mode, bool readOnlyAttribute,
                                     int* fd, bool* isRegular = nullptr);
// Fails when the system lost what was written before, as network volumes may tell only now. The
// descriptor is closed in any case.
std::uint32_t CloseFile(int fd);

// Waits until no other thread or process holds the lock of this file, which is created when it is
// missing. CloseFile, or the end of the process, gives the lock back.
[[nodiscard]] std::uint32_t LockPath(std::string_view path, int* fd);

// One read: what is there, up to `size` bytes. 0 is the end of the file.
std::int64_t ReadBytes(int fd, void* out, std::size_t size);
// Reads until `size` bytes are there; fewer only at the end of the file.
std::int64_t ReadFully(int fd, void* out, std::size_t size);
// The same from `offset` on, without moving the position.
std::int64_t ReadFullyAt(int fd, std::int64_t offset, void* out, std::size_t size);
// Writes all of it, or fails.
std::int64_t WriteBytes(int fd, const void* data, std::size_t size);

// `origin`: 0 start, 1 current position, 2 end. Returns the new position.
std::int64_t SeekTo(int fd, std::int64_t offset, int origin);
std::int64_t FileSize(int fd);
// Cuts the file, or fills it with zeros, to `size` bytes.
[[nodiscard]] std::uint32_t ResizeFile(int fd, std::int64_t size);
// Takes the room for `size` bytes from the start, so that writing them cannot fill the disk. What
// the file holds stays.
[[nodiscard]] std::uint32_t ReserveFile(int fd, std::int64_t size);
// The same for `size` bytes behind the end of the file, whose length stays. Only a full disk is a
// failure: not every volume can do it.
[[nodiscard]] std::uint32_t ReserveMore(int fd, std::int64_t size);

struct FileInfo {
    bool directory = false;
    bool device = false;
    bool readOnly = false;  // no one has the right to write
    bool foreign = false;   // another user's, so this one can't set its times
    std::int64_t size = 0;
    std::int64_t modified = 0;  // milliseconds since 1970 UTC, as all times here
    std::int64_t accessed = 0;
    std::int64_t changed = 0;  // also by a new name
    std::int64_t created = 0;  // the time of the last change where the volume keeps no other
};
// That there is no such file is an answer; with any other number it can't be told.
[[nodiscard]] std::uint32_t QueryFile(std::string_view path, FileInfo* info);
bool IsMissing(std::uint32_t code);

// Whether both paths lead to one file, through links too. They don't when one is missing.
[[nodiscard]] std::uint32_t IsSameFile(std::string_view path, std::string_view other, bool* isSame);

// Sets the times that are above 0. A creation time is accepted, but the system cannot set it.
[[nodiscard]] std::uint32_t SetFileTimes(std::string_view path, std::int64_t modified,
                                         std::int64_t accessed, std::int64_t created);
[[nodiscard]] std::uint32_t SetReadOnly(std::string_view path, bool readOnly);

[[nodiscard]] std::uint32_t RemoveFile(std::string_view path);
[[nodiscard]] std::uint32_t RemoveFolder(std::string_view path);  // an empty one
// A folder with all that it holds. A link is removed, never what it leads to.
[[nodiscard]] std::uint32_t RemoveTree(std::string_view path);
[[nodiscard]] std::uint32_t MakeFolder(std::string_view path);  // kAlreadyExists when taken

// Never replaces: kAlreadyExists when the new name is taken. Files also move to other volumes,
// and appear there only when they are complete.
[[nodiscard]] std::uint32_t MovePath(std::string_view from, std::string_view to);

// Calls `each` with every name but "." and ".." in the system's order, until it returns false.
[[nodiscard]] std::uint32_t ListNames(std::string_view directory,
                                      const std::function<bool(std::string_view)>& each);

// The absolute path without ".", ".." and doubled separators, with "/" between the names and none
// at the end. The path need not exist.
[[nodiscard]] std::uint32_t FullPath(std::string_view path, std::string* out);

// The folder that TMPDIR names, or else /tmp: `path` gets it also with kPathNotFound, for neither.
[[nodiscard]] std::uint32_t TempFolder(std::string* path);

// Creates an empty file with a new name that starts with `prefix`, readable by its owner only.
// An empty `directory` means TempFolder().
[[nodiscard]] std::uint32_t MakeTempFile(std::string_view directory, std::string_view prefix,
                                         std::string* path);

}  // namespace platform
