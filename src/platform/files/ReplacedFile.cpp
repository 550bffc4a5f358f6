/*
 * Gives a file new content through a nameless file that takes over its name, or by writing into
 * the old file where that swap can't be done. Open decides and Write carries it out: a new_
 * without a handle means in place. The old file stays open from Open on, which keeps its lock and
 * leaves a way back when Publish is refused. Write needs an Open that returned 0, since the way in
 * place relies on old_.
 */
#include "platform/files/ReplacedFile.h"

#include <cerrno>
#include <filesystem>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "platform/files/file.h"

namespace platform {

namespace {

constexpr int kMostLinks = 40;  // as the system has it

// The file need not exist.
std::uint32_t FollowLinks(std::string& path) {
    for (int links = 0; links < kMostLinks; ++links) {
        std::error_code error;
        const std::filesystem::path target = std::filesystem::read_symlink(path, error);
        if (error) {
            // EINVAL means that the path is no link, ENOENT that nothing is there yet. Both end
            // the search, so a dangling link leads to the file that is to be created.
            const bool isNoLink = error.value() == EINVAL || error.value() == ENOENT;
            return isNoLink ? 0 : NativePath(path).Fail(error.value());
        }
        // A relative target counts from the folder of the link: "/a/link" to "../b" gives
        // "/a/../b". An absolute one replaces the whole path.
        path = std::filesystem::path(path).replace_filename(target);
    }
    return FailWith(ELOOP);
}

// Volumes without access lists have none to pass on.
bool CopyAccessList(int from, int to) {
    constexpr char kName[] = "system.posix_acl_access";
    char list[4096];
    // A list that is longer than the buffer fails with ERANGE. That counts as not copied, and Open
    // then chooses to write in place.
    const ssize_t size = fgetxattr(from, kName, list, sizeof(list));
    return size >= 0 ? fsetxattr(to, kName, list, static_cast<std::size_t>(size), 0) == 0
                     : errno == ENODATA || errno == ENOTSUP;
}

// What keeps a new file from taking the place of one that may itself be written.
bool IsRefusedPlace(std::uint32_t code) {
    return code == kAccessDenied || code == kWriteProtected || code == kBusy;
}

}  // namespace

std::uint32_t ReplacedFile::Open(std::string_view path, FileAccess access, TakenName taken) {
    path_ = NativePath(path).Text();
    access_ = access;
    taken_ = taken;
    if (taken == TakenName::Replace) {
        int fd = -1;
        // Taking over a name asks for rights to the folder alone, so this opening is what checks
        // the rights to the file itself.
        const std::uint32_t code = OpenPath(path, FileMode::Rewrite, false, &fd, &isRegular_);
        if (code == 0) {
            old_.emplace(fd);
        } else if (!IsMissing(code)) {
            return code;
        }
        if (const std::uint32_t code = FollowLinks(path_); code != 0) {
            return code;
        }
    }
    if (old_ && !IsReplaceable()) {
        return 0;
    }
    const std::uint32_t code = new_.Create(NativePath(path_).Folder(), access);
    if (old_ && (code == 0 ? !PassOnRights() : IsRefusedPlace(code))) {
        new_.Close();
        return 0;
    }
    return code;
}

// A path below /proc may lead to a file without being its name.
bool ReplacedFile::IsReplaceable() const {
    struct stat opened {};
    struct stat named {};
    // With a second name, a swap would leave the old content under that one.
    return isRegular_ && fstat(old_->Get(), &opened) == 0 && lstat(path_.c_str(), &named) == 0 &&
           opened.st_nlink == 1 && opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

bool ReplacedFile::PassOnRights() const {
    struct stat old {};
    struct stat fresh {};
    if (fstat(old_->Get(), &old) != 0 || fstat(new_.Handle(), &fresh) != 0) {
        return false;
    }
    const bool isSameOwner = old.st_uid == fresh.st_uid && old.st_gid == fresh.st_gid;
    // A change of owner may clear the set-user-ID and set-group-ID bits, so the mode is set after
    // it.
    if (!isSameOwner && fchown(new_.Handle(), old.st_uid, old.st_gid) != 0) {
        return false;
    }
    return access_ == FileAccess::Private ? fchmod(new_.Handle(), kPrivateRights) == 0
                                          : fchmod(new_.Handle(), old.st_mode & 07777) == 0 &&
                                                CopyAccessList(old_->Get(), new_.Handle());
}

std::uint32_t ReplacedFile::Write(std::string_view content) {
    if (new_.Handle() < 0) {
        return WriteInPlace(content);
    }
    if (const std::uint32_t code = new_.Write(content.data(), content.size()); code != 0) {
        return code;
    }
    const std::uint32_t code = new_.Publish(path_, taken_);
    return old_ && IsRefusedPlace(code) ? WriteInPlace(content) : code;
}

// The old content stays until the disk has room for the new one.
std::uint32_t ReplacedFile::WriteInPlace(std::string_view content) const {
    const int fd = old_->Get();
    if (access_ == FileAccess::Private && fchmod(fd, kPrivateRights) != 0) {
        return FailWith(errno);
    }
    const auto size = static_cast<std::int64_t>(content.size());
    // Room comes first and the cut last. With 10 old bytes and 4 new ones, the length stays 10
    // until the 4 are written, then becomes 4.
    std::uint32_t code = isRegular_ ? ReserveFile(fd, size) : 0;
    code = code == 0 && WriteBytes(fd, content.data(), content.size()) < 0 ? LastError() : code;
    code = code == 0 && isRegular_ ? ResizeFile(fd, size) : code;
    return code == 0 && isRegular_ && fsync(fd) != 0 ? FailWith(errno) : code;
}

}  // namespace platform
