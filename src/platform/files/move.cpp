// MovePath of file.h: in one step on one volume, by a complete copy to another.
#include "platform/files/move.h"

#include <cerrno>
#include <cstdio>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/NativePath.h"
#include "platform/files/file.h"
#include "platform/forks.h"

namespace platform {

void RemoveQuietly(const NativePath& path) noexcept {
    if (!CopyRemoval::IsUnderWay()) {
        unlink(path.CStr());
    }
}

void MoveQuietly(const NativePath& from, const NativePath& to) noexcept {
    if (!CopyRemoval::IsUnderWay()) {
        (void)RenameToFreeName(from.CStr(), to.CStr());
    }
}

void SetModifiedQuietly(const NativePath& path, std::int64_t millis) noexcept {
    const timespec times[] = {{0, UTIME_OMIT}, {millis / 1000, millis % 1000 * 1'000'000}};
    utimensat(AT_FDCWD, path.CStr(), times, 0);
}

int RenameToFreeName(const char* from, const char* to) {
    if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) {
        return 0;
    }
    if (errno != EINVAL && errno != ENOSYS) {
        return errno;
    }
    // Some network volumes know only the plain call, which replaces. A second name for the file
    // never does; for folders nothing better is left than to look first.
    if (link(from, to) == 0) {
        return unlink(from) == 0 ? 0 : errno;
    }
    struct stat status {};
    if (errno == EEXIST || lstat(to, &status) == 0) {
        return EEXIST;
    }
    return rename(from, to) == 0 ? 0 : errno;
}

std::uint32_t CopyContent(int from, const struct stat& status, int to) {
    std::vector<char> buffer(256 * 1024);
    std::int64_t count = 0;
    while ((count = ReadBytes(from, buffer.data(), buffer.size())) > 0) {
        if (WriteBytes(to, buffer.data(), static_cast<std::size_t>(count)) < 0) {
            return LastError();
        }
    }
    if (count < 0) {
        return LastError();
    }
    // Some volumes keep neither rights nor times; the content is what has to arrive.
    const timespec times[] = {status.st_atim, status.st_mtim};
    fchmod(to, status.st_mode & 0777);
    futimens(to, times);
    return fsync(to) == 0 ? 0 : FailWith(errno);
}

namespace {

std::uint32_t CopyFile(const NativePath& from, const std::string& to) {
    const Descriptor source(OpenDescriptor(from.CStr(), O_RDONLY | O_NONBLOCK, 0));
    struct stat status {};
    if (source.Get() < 0 || fstat(source.Get(), &status) != 0) {
        return from.Fail(errno);
    }
    if (!S_ISREG(status.st_mode)) {
        return FailWith(EXDEV);
    }
    const Descriptor target(OpenDescriptor(to.c_str(), O_WRONLY, 0));
    return target.Get() < 0 ? FailWith(errno) : CopyContent(source.Get(), status, target.Get());
}

// The copy gets its name when it is complete, and the source goes last: at every moment there is
// a whole file under one of the two names.
std::uint32_t MoveToOtherVolume(const NativePath& from, const NativePath& to) {
    std::string copy;
    if (const std::uint32_t code = MakeTempFile(to.Folder(), ".move-", &copy); code != 0) {
        return code;
    }
    std::uint32_t code = CopyFile(from, copy);
    if (code == 0) {
        const int error = RenameToFreeName(copy.c_str(), to.CStr());
        code = error == 0 ? 0 : FailWith(error);
    }
    if (code != 0) {
        unlink(copy.c_str());
        return code;
    }
    if (unlink(from.CStr()) != 0) {
        // Two files would be processed twice.
        code = from.Fail(errno);
        unlink(to.CStr());
    }
    return code;
}

}  // namespace

std::uint32_t MovePath(std::string_view from, std::string_view to) {
    const NativePath source(from);
    const NativePath target(to);
    const int error = RenameToFreeName(source.CStr(), target.CStr());
    if (error == EXDEV) {
        return MoveToOtherVolume(source, target);
    }
    return error == 0 ? 0 : target.Fail(error);
}

}  // namespace platform
