// A file that gets its name only when it is whole and on the disk.
//
// Until then it has none, and is gone with this object or with the process. On a volume that cannot
// do so it has a name that starts with a dot, which only a killed process leaves behind.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

class NativePath;

enum class FileAccess { Usual, Private };  // by the umask, or for the owner alone (0600)
enum class TakenName { Fail, Replace };

class NamelessFile {
public:
    NamelessFile() = default;
    NamelessFile(const NamelessFile&) = delete;
    NamelessFile& operator=(const NamelessFile&) = delete;
    ~NamelessFile() { Close(); }

    // An empty `folder` means TempFolder(). Closes the file that it had.
    [[nodiscard]] std::uint32_t Create(std::string_view folder, FileAccess access);
    // Appends. After a failure the file is not whole, and can't be published any more.
    [[nodiscard]] std::uint32_t Write(const void* data, std::size_t size);
    // Lets the disk begin with what is written so far, so that Publish has less to wait for.
    void StartWriteback() const;
    // Nobody reads what is in front of the offset any more: where the volume can, its room is free.
    void FreeBefore(std::int64_t offset) const;

    // Syncs the file, names it and syncs the folder; to another volume it is copied first. When the
    // name is refused (kAlreadyExists, for one) the file stays pending, and another can be tried.
    // A replaced file passes on neither its rights nor its other names.
    [[nodiscard]] std::uint32_t Publish(std::string_view path, TakenName taken);

    // For reading, before and after publishing; -1 when there is no file. Publish may change it.
    int Handle() const { return fd_; }
    void Close();

private:
    // These return 0 or an errno value.
    int CreateNameless(const std::string& folder);
    int CreateWithDotName(const std::string& folder);
    int TakeName(const NativePath& path, TakenName taken);
    int Link(const NativePath& path) const;

    std::uint32_t MoveToVolumeOf(const NativePath& path);

    int fd_ = -1;
    FileAccess access_ = FileAccess::Usual;
    std::string dotPath_;
    bool pending_ = false;  // open, whole and not yet published
};

}  // namespace platform
