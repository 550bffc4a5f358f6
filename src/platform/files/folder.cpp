// The functions of file.h that work on names: questions, changes and listings.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/NativePath.h"
#include "platform/files/file.h"

namespace platform {

namespace {

constexpr mode_t kWriteRights = S_IWUSR | S_IWGRP | S_IWOTH;

template <typename Time>  // timespec or statx_timestamp
std::int64_t ToMillis(const Time& time) {
    // 2 seconds and 345'678'901 nanoseconds give 2345; the rest of a millisecond is dropped.
    return static_cast<std::int64_t>(time.tv_sec) * 1000 + time.tv_nsec / 1'000'000;
}

// Only times above 0 are set, so the remainder is never negative.
timespec ToTimespec(std::int64_t millis) {
    if (millis <= 0) {
        // UTIME_OMIT makes utimensat leave this time as it is.
        return {0, UTIME_OMIT};
    }
    // 1234 becomes 1 second and 234'000'000 nanoseconds.
    return {millis / 1000, millis % 1000 * 1'000'000};
}

bool IsFolder(const char* path) {
    struct stat status {};
    // stat follows links, so a link to a folder counts as one.
    return stat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

// Cuts the last name off. Where that is a link, ".." leads to the parent of its target.
void GoUp(std::string& path) {
    struct stat status {};
    if (lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode)) {
        // realpath allocates the text itself when it gets no buffer, hence std::free. For a
        // dangling link it fails, and the name is cut off as it stands.
        if (const std::unique_ptr<char, decltype(&std::free)> target(
                realpath(path.c_str(), nullptr), &std::free);
            target != nullptr) {
            path = target.get();
        }
    }
    // "/a" becomes "", which FullPath takes for the root. In "" no slash is found, and the smaller
    // number, the size 0, leaves it empty: ".." above the root stays there.
    path.resize(std::min(path.size(), path.find_last_of('/')));
}

}  // namespace

std::uint32_t QueryFile(std::string_view path, FileInfo* info) {
    const NativePath native(path);
    struct statx status {};
    // Without flags statx follows links, so the answers are about the target. On a failure `info`
    // is left as it was.
    if (statx(AT_FDCWD, native.CStr(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
        return native.Fail(errno);
    }
    info->directory = S_ISDIR(status.stx_mode);
    info->device = S_ISCHR(status.stx_mode) || S_ISBLK(status.stx_mode);
    info->readOnly = (status.stx_mode & kWriteRights) == 0;
    // Root may set the times of other users' files too, so nothing is foreign to it.
    info->foreign = geteuid() != 0 && status.stx_uid != geteuid();
    info->size = static_cast<std::int64_t>(status.stx_size);
    info->modified = ToMillis(status.stx_mtime);
    info->accessed = ToMillis(status.stx_atime);
    info->changed = ToMillis(status.stx_ctime);
    // A volume that keeps no creation time leaves this bit out of the mask, and the field then
    // means nothing.
    const bool knowsCreation = (status.stx_mask & STATX_BTIME) != 0;
    info->created = knowsCreation ? ToMillis(status.stx_btime) : info->modified;
    return 0;
}

bool IsMissing(std::uint32_t code) {
    // For these numbers IsSameFile answers "no" instead of failing, and ReplacedFile::Open goes on
    // to create the file.
    return code == kFileNotFound || code == kPathNotFound || code == kInvalidName;
}

std::uint32_t IsSameFile(std::string_view path, std::string_view other, bool* isSame) {
    struct stat status[2] = {};
    *isSame = false;
    for (const int index : {0, 1}) {
        const NativePath native(index == 0 ? path : other);
        if (stat(native.CStr(), &status[index]) != 0) {
            const std::uint32_t code = native.Fail(errno);
            return IsMissing(code) ? 0 : code;
        }
    }
    *isSame = status[0].st_dev == status[1].st_dev && status[0].st_ino == status[1].st_ino;
    return 0;
}

std::uint32_t SetFileTimes(std::string_view path, std::int64_t modified, std::int64_t accessed,
                           std::int64_t /*created*/) {
    const NativePath native(path);
    // utimensat wants the access time first, the other way round than the parameters here.
    const timespec times[] = {ToTimespec(accessed), ToTimespec(modified)};
    return utimensat(AT_FDCWD, native.CStr(), times, 0) == 0 ? 0 : native.Fail(errno);
}

std::uint32_t SetReadOnly(std::string_view path, bool readOnly) {
    const NativePath native(path);
    struct stat status {};
    if (stat(native.CStr(), &status) != 0) {
        return native.Fail(errno);
    }
    const mode_t rights = status.st_mode & 07777;
    // All three write rights go, but only the owner's comes back: 0664 turns into 0444 and then
    // into 0644.
    const mode_t wanted = readOnly ? rights & ~kWriteRights : rights | S_IWUSR;
    const bool isReadOnly = (rights & kWriteRights) == 0;
    // Nothing is changed when the file is already as wanted, so that succeeds even where chmod
    // would be refused.
    if (isReadOnly == readOnly || chmod(native.CStr(), wanted) == 0) {
        return 0;
    }
    return native.Fail(errno);
}

std::uint32_t RemoveFile(std::string_view path) {
    const NativePath native(path);
    return unlink(native.CStr()) == 0 ? 0 : native.Fail(errno);
}

std::uint32_t RemoveFolder(std::string_view path) {
    const NativePath native(path);
    return rmdir(native.CStr()) == 0 ? 0 : native.Fail(errno);
}

std::uint32_t RemoveTree(std::string_view path) {
    const NativePath native(path);
    std::error_code error;
    // A path where nothing exists is no error for remove_all, so the result is 0 then.
    std::filesystem::remove_all(native.Text(), error);
    return error ? native.Fail(error.value()) : 0;
}

std::uint32_t MakeFolder(std::string_view path) {
    // Less the umask. Only the last folder is made; its parent must exist.
    const NativePath native(path);
    return mkdir(native.CStr(), 0777) == 0 ? 0 : native.Fail(errno);
}

std::uint32_t ListNames(std::string_view directory,
                        const std::function<bool(std::string_view)>& each) {
    const NativePath native(directory);
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(native.CStr()), &closedir);
    if (folder == nullptr) {
        return native.Fail(errno);
    }
    while (true) {
        errno = 0;  // the end and a failure look the same otherwise
        const dirent* entry = readdir(folder.get());
        if (entry == nullptr) {
            return errno == 0 ? 0 : FailWith(errno);
        }
        // The name lies in the buffer of the folder stream and may be gone with the next readdir,
        // so `each` must copy what it wants to keep.
        const std::string_view name = entry->d_name;
        if (name != "." && name != ".." && !each(name)) {
            return 0;
        }
    }
}

std::uint32_t FullPath(std::string_view path, std::string* out) {
    const NativePath native(path);
    std::string_view rest = native.Text();
    // Also the case for a path with a NUL inside, whose text NativePath leaves empty.
    if (rest.empty()) {
        return FailWith(ENOENT);
    }
    std::string full;
    if (rest.front() != '/') {
        const std::unique_ptr<char, decltype(&std::free)> current(getcwd(nullptr, 0), &std::free);
        if (current == nullptr) {
            return FailWith(errno);
        }
        full = current.get();
        // A current folder of "/" becomes "", so that the first name gives "/a" and not "//a".
        full.resize(full.find_last_not_of('/') + 1);
    }
    while (!rest.empty()) {
        // "/a//b/../c" gives "", "a", "", "b", ".." and "c", which ends as "/a/c". The last name
        // has no slash behind it, so what is removed is limited to what is left.
        const std::string_view name = rest.substr(0, rest.find('/'));
        rest.remove_prefix(std::min(rest.size(), name.size() + 1));
        if (name == "..") {
            // Done at its turn, while `full` holds just the names before it: a link among them has
            // to be looked up before more is added.
            GoUp(full);
        } else if (!name.empty() && name != ".") {
            full.append("/").append(name);
        }
    }
    *out = full.empty() ? "/" : full;
    return 0;
}

std::uint32_t TempFolder(std::string* path) {
    // secure_getenv gives null when the program runs with raised rights, as with set-user-ID. The
    // empty path is no folder, and /tmp has its turn.
    for (const char* folder : {static_cast<const char*>(secure_getenv("TMPDIR")), "/tmp"}) {
        *path = folder == nullptr ? "" : folder;
        if (IsFolder(path->c_str())) {
            return 0;
        }
    }
    SetError(kPathNotFound);
    return kPathNotFound;
}

std::uint32_t MakeTempFile(std::string_view directory, std::string_view prefix, std::string* path) {
    std::string folder(directory);
    if (folder.empty()) {
        if (const std::uint32_t code = TempFolder(&folder); code != 0) {
            return code;
        }
    }
    // The folder can't be empty here, so back() is allowed: TempFolder succeeds only with a path
    // that stat accepts.
    if (folder.back() != '/' && folder.back() != '\\') {
        folder += '/';
    }
    while (true) {
        const NativePath native = RandomPath(folder + std::string(prefix));
        // O_EXCL makes looking and creating one step, so a name taken in between fails with EEXIST
        // and the loop draws another. The rights apply from the start, with no moment when others
        // could open the file.
        const int fd = OpenDescriptor(native.CStr(), O_RDWR | O_CREAT | O_EXCL, kPrivateRights);
        if (fd >= 0) {
            close(fd);
            *path = native.Text();
            return 0;
        }
        if (errno != EEXIST) {
            return native.Fail(errno);
        }
    }
}

}  // namespace platform
