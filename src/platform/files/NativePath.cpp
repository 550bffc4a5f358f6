/*
 * Settles a path once, when the object is made, so that later calls all use the same text. The
 * constructor asks the disk what a backslash means before it changes one. Fail looks at the disk
 * again to split "not found" in two and leaves other errors to FailWith, which stores a number and
 * returns that same number.
 */
#include "platform/files/NativePath.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/files/file.h"

namespace platform {

NativePath::NativePath(std::string_view path) {
    // An empty path fails in every call with "not found".
    if (path.find('\0') == std::string_view::npos) {
        text_ = path;
        struct stat info {};
        // A name may hold a backslash: then the file of exactly that name is meant.
        if (text_.find('\\') != std::string::npos && lstat(text_.c_str(), &info) != 0) {
            std::replace(text_.begin(), text_.end(), '\\', '/');
        }
    }
}

std::string NativePath::Folder() const {
    // A name can be put right behind the result: "a/b" gives "a/", and a bare "b" gives "./".
    const std::size_t slash = text_.find_last_of('/');
    return slash == std::string::npos ? "./" : text_.substr(0, slash + 1);
}

std::uint32_t NativePath::Fail(int error) const {
    if (error == ENOENT) {
        // Slashes at the end are skipped: for "a/b/" the folder to ask about is "a". A bare name,
        // or one right below "/", needs no question.
        const std::size_t slash = text_.find_last_of('/', text_.find_last_not_of('/'));
        struct stat folder {};
        if (slash != std::string::npos && slash > 0 &&
            stat(text_.substr(0, slash).c_str(), &folder) != 0) {
            SetError(kPathNotFound);
            return kPathNotFound;
        }
    }
    return FailWith(error);
}

NativePath RandomPath(const std::string& start) {
    std::uint64_t number = 0;
    FillRandom(&number, sizeof(number));
    char ending[32];
    std::snprintf(ending, sizeof(ending), "%016llx.tmp", static_cast<unsigned long long>(number));
    return NativePath(start + ending);
}

std::uint32_t FailWith(int error) {
    const std::uint32_t code = FromErrno(error);
    SetError(code);
    return code;
}

Descriptor::~Descriptor() {
    if (fd_ >= 0) {
        CloseFile(fd_);
    }
}

int OpenDescriptor(const char* path, int flags, unsigned permissions) {
    int fd = 0;
    do {
        fd = open(path, flags | O_CLOEXEC, permissions);
    } while (fd < 0 && errno == EINTR);
    return fd;
}

}  // namespace platform
