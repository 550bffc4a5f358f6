#include "platform/files/NamelessFile.h"

#include <cerrno>
#include <cstdio>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/NativePath.h"
#include "platform/files/file.h"
#include "platform/files/move.h"
#include "platform/forks.h"

namespace platform {

namespace {

constexpr char kDotName[] = ".pending-";

unsigned RightsOf(FileAccess access) {
    return access == FileAccess::Private ? kPrivateRights : kUsualRights;
}

// The only way to a nameless file that needs no privilege.
std::string PathOfDescriptor(int fd) {
    return "/proc/thread-self/fd/" + std::to_string(fd);
}

// 0 or an errno value. `member` is an open file of that folder.
int SyncFolder(const std::string& path, int member) {
    const Descriptor folder(OpenDescriptor(path.c_str(), O_RDONLY | O_DIRECTORY, 0));
    // EINVAL: the volume has no such thing to do for folders.
    if (folder.Get() >= 0 && (fsync(folder.Get()) == 0 || errno == EINVAL)) {
        return 0;
    }
    // A folder for deliveries may be writable and yet not readable.
    return syncfs(member) == 0 ? 0 : errno;
}

std::uint32_t Refuse() {
    SetError(kInvalidParameter);
    return kInvalidParameter;
}

}  // namespace

std::uint32_t NamelessFile::Create(std::string_view folder, FileAccess access) {
    Close();
    access_ = access;
    // A full path, since the host may change its working folder before the dot name is removed.
    std::string path;
    if (const std::uint32_t code = folder.empty() ? TempFolder(&path) : FullPath(folder, &path);
        code != 0) {
        return code;
    }
    path += '/';
    // Volumes and kernels refuse nameless files in several ways; any other cause will show again.
    if (CreateNameless(path) != 0) {
        if (const int error = CreateWithDotName(path); error != 0) {
            return NativePath(path + kDotName).Fail(error);
        }
    }
    pending_ = true;
    return 0;
}

int NamelessFile::CreateNameless(const std::string& folder) {
    Descriptor file(
        OpenDescriptor(folder.c_str(), O_RDWR | O_APPEND | O_TMPFILE, RightsOf(access_)));
    struct stat status {};
    if (file.Get() < 0 || stat(PathOfDescriptor(file.Get()).c_str(), &status) != 0) {
        return errno;
    }
    fd_ = file.Release();
    return 0;
}

int NamelessFile::CreateWithDotName(const std::string& folder) {
    const NativePath path = RandomPath(folder + kDotName);
    fd_ = OpenDescriptor(path.CStr(), O_RDWR | O_APPEND | O_CREAT | O_EXCL, RightsOf(access_));
    if (fd_ < 0) {
        return errno;
    }
    dotPath_ = path.Text();
    return 0;
}

std::uint32_t NamelessFile::Write(const void* data, std::size_t size) {
    if (!pending_) {
        return Refuse();
    }
    pending_ = WriteBytes(fd_, data, size) >= 0;
    return pending_ ? 0 : LastError();
}

// It waits for nothing, so a failure of the disk is still there for fsync to tell.
void NamelessFile::StartWriteback() const {
    sync_file_range(fd_, 0, 0, SYNC_FILE_RANGE_WRITE);
}

void NamelessFile::FreeBefore(std::int64_t offset) const {
    (void)fallocate(fd_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, offset);
}

std::uint32_t NamelessFile::Publish(std::string_view path, TakenName taken) {
    if (!pending_) {
        return Refuse();
    }
    if (fsync(fd_) != 0) {
        pending_ = false;  // the system tells of lost blocks only once
        return FailWith(errno);
    }
    const NativePath target(path);
    const std::string folder = target.Folder();  // nothing may fail once the file has its name
    int error = TakeName(target, taken);
    if (error == EXDEV) {
        if (const std::uint32_t code = MoveToVolumeOf(target); code != 0) {
            return code;
        }
        error = TakeName(target, taken);
    }
    if (error != 0) {
        return target.Fail(error);
    }
    dotPath_.clear();
    pending_ = false;
    error = SyncFolder(folder, fd_);
    if (error != 0 && taken == TakenName::Fail) {
        unlink(target.CStr());  // whoever hears of a failure will deliver the file again
    }
    return error == 0 ? 0 : FailWith(error);
}

int NamelessFile::Link(const NativePath& path) const {
    const std::string self = PathOfDescriptor(fd_);
    return linkat(AT_FDCWD, self.c_str(), AT_FDCWD, path.CStr(), AT_SYMLINK_FOLLOW) == 0 ? 0
                                                                                         : errno;
}

int NamelessFile::TakeName(const NativePath& path, TakenName taken) {
    if (dotPath_.empty()) {
        if (const int error = Link(path); error != EEXIST || taken == TakenName::Fail) {
            return error;
        }
        // Only a file that has a name can replace another in one step.
        std::string folder;
        if (FullPath(path.Folder(), &folder) != 0) {
            return ENOENT;
        }
        const NativePath dotPath = RandomPath(folder + "/" + kDotName);
        dotPath_ = dotPath.Text();  // first, since no memory may be missing for it later
        if (const int error = Link(dotPath); error != 0) {
            dotPath_.clear();
            return error;
        }
    }
    if (taken == TakenName::Fail) {
        return RenameToFreeName(dotPath_.c_str(), path.CStr());
    }
    return rename(dotPath_.c_str(), path.CStr()) == 0 ? 0 : errno;
}

// The copy takes this file's place, so that trying further names there costs no further copy.
std::uint32_t NamelessFile::MoveToVolumeOf(const NativePath& path) {
    NamelessFile copy;
    if (const std::uint32_t code = copy.Create(path.Folder(), access_); code != 0) {
        return code;
    }
    struct stat status {};
    if (fstat(fd_, &status) != 0 || lseek(fd_, 0, SEEK_SET) != 0) {
        return FailWith(errno);
    }
    if (const std::uint32_t code = CopyContent(fd_, status, copy.fd_); code != 0) {
        return code;
    }
    std::swap(fd_, copy.fd_);
    std::swap(dotPath_, copy.dotPath_);
    return 0;
}

void NamelessFile::Close() {
    if (fd_ >= 0) {
        CloseFile(std::exchange(fd_, -1));  // what was published is on the disk already
    }
    if (!dotPath_.empty()) {
        if (!CopyRemoval::IsUnderWay()) {
            unlink(dotPath_.c_str());
        }
        dotPath_.clear();
    }
    pending_ = false;
}

}  // namespace platform
