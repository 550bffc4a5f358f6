/*
 * Opens, locks, reads, writes and sizes files through descriptors. OpenPath takes flags and lock
 * from one table; Prepare then checks the file, locks it and only after that changes it, so a
 * refused opening leaves the content alone. A Descriptor holds the file until all steps have
 * succeeded. While CopyRemoval::IsUnderWay() is true, CloseFile doesn't unlock and WriteBytes
 * writes nothing but reports success.
 */
#include "platform/files/file.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/NativePath.h"
#include "platform/forks.h"

namespace platform {

namespace {

constexpr mode_t kWriteRights = S_IWUSR | S_IWGRP | S_IWOTH;

struct Opening {
    int flags;
    int lock;  // LOCK_EX keeps other writers out, LOCK_SH admits those that don't ask for that
};
// Two Append openings share LOCK_SH and both get in; a Rewrite beside them asks for LOCK_EX and is
// refused. Read takes no lock, so it passes beside any writer.
Opening OpeningFor(FileMode mode) {
    switch (mode) {
        case FileMode::Read:
            return {O_RDONLY, 0};
        case FileMode::Update:
            return {O_RDWR, LOCK_SH};
        case FileMode::Replace:
        case FileMode::Private:
            return {O_RDWR | O_CREAT, LOCK_EX};
        case FileMode::CreateNew:
            return {O_RDWR | O_CREAT | O_EXCL, LOCK_EX};
        case FileMode::Append:
            return {O_RDWR | O_CREAT | O_APPEND, LOCK_SH};
        case FileMode::Rewrite:
            return {O_RDWR, LOCK_EX};
    }
    return {};
}

// Prepares a file that was just opened; 0 or an errno value.
int Prepare(int fd, FileMode mode, bool readOnlyAttribute, bool& isRegular) {
    struct stat status {};
    if (fstat(fd, &status) != 0) {
        return errno;
    }
    // The system lets a folder be opened for reading, so Read gets this far with one.
    if (S_ISDIR(status.st_mode)) {
        return EISDIR;
    }
    isRegular = S_ISREG(status.st_mode);
    if (!isRegular) {
        return 0;
    }
    const int lock = OpeningFor(mode).lock;
    // Volumes without locks give other errors: files there are as open to all as ever.
    if (lock != 0 && flock(fd, lock | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        return EWOULDBLOCK;
    }
    const bool creates = mode == FileMode::Replace || mode == FileMode::CreateNew;
    // Rights are checked at opening, so this descriptor can still write afterwards. 0644 becomes
    // 0444 for those who open the file later.
    if (creates && readOnlyAttribute && fchmod(fd, status.st_mode & ~kWriteRights & 07777) != 0) {
        return errno;
    }
    // The rights given to open() count only for a file that it creates; one that was there before
    // needs this call.
    if (mode == FileMode::Private && fchmod(fd, kPrivateRights) != 0) {
        return errno;
    }
    // Only now, behind the lock: O_TRUNC would have emptied the file of the writer before us.
    if (mode == FileMode::Replace && ftruncate(fd, 0) != 0) {
        return errno;
    }
    // O_APPEND places the writes by itself. The seek makes the position right before the first of
    // them too.
    return mode == FileMode::Append && lseek(fd, 0, SEEK_END) < 0 ? errno : 0;
}

std::int64_t FailedCount() {
    FailWith(errno);
    return -1;
}

}  // namespace

std::uint32_t OpenPath(std::string_view path, FileMode mode, bool readOnlyAttribute, int* fd,
                       bool* isRegular) {
    *fd = -1;
    bool unused = false;
    const NativePath native(path);
    const unsigned rights = mode == FileMode::Private ? kPrivateRights : kUsualRights;
    // Closes the file on each failure below, until Release hands it to the caller.
    Descriptor file(OpenDescriptor(native.CStr(), OpeningFor(mode).flags, rights));
    if (file.Get() < 0) {
        if (mode == FileMode::CreateNew && errno == EEXIST) {
            SetError(kFileExists);
            return kFileExists;
        }
        return native.Fail(errno);
    }
    if (const int error = Prepare(file.Get(), mode, readOnlyAttribute,
                                  isRegular != nullptr ? *isRegular : unused);
        error != 0) {
        return FailWith(error);
    }
    *fd = file.Release();
    return 0;
}

std::uint32_t CloseFile(int fd) {
    // A child process that the host is just starting may hold a copy of the descriptor, and with
    // it the lock, until it runs its program.
    if (!CopyRemoval::IsUnderWay()) {
        // The lock belongs to the open file that all copies of the descriptor share. Closing one
        // copy would leave it held, while LOCK_UN ends it for all of them at once.
        flock(fd, LOCK_UN);
    }
    // Linux has freed the descriptor even when close() reports EINTR. A second try could hit a
    // file that another thread has just opened under the same number.
    return close(fd) == 0 || errno == EINTR ? 0 : FailWith(errno);
}

std::uint32_t LockPath(std::string_view path, int* fd) {
    *fd = -1;
    const NativePath native(path);
    // Network volumes lock only what is open for writing; others also another user's file.
    int opened = OpenDescriptor(native.CStr(), O_RDWR | O_CREAT, kUsualRights);
    if (opened < 0 && errno == EACCES) {
        opened = OpenDescriptor(native.CStr(), O_RDONLY | O_CREAT, kUsualRights);
    }
    Descriptor file(opened);
    if (file.Get() < 0) {
        return native.Fail(errno);
    }
    while (flock(file.Get(), LOCK_EX) != 0) {
        if (errno != EINTR) {
            return FailWith(errno);
        }
    }
    *fd = file.Release();
    return 0;
}

std::int64_t ReadBytes(int fd, void* out, std::size_t size) {
    ssize_t count = 0;
    do {
        count = read(fd, out, size);
    } while (count < 0 && errno == EINTR);
    return count < 0 ? FailedCount() : count;
}

std::int64_t ReadFully(int fd, void* out, std::size_t size) {
    std::size_t done = 0;
    // A pipe may give 4 of 10 bytes at first, and the loop then asks for the other 6. A failure
    // gives -1 even when some bytes have already arrived.
    while (done < size) {
        const std::int64_t count = ReadBytes(fd, static_cast<char*>(out) + done, size - done);
        if (count < 0) {
            return -1;
        }
        if (count == 0) {
            break;
        }
        done += static_cast<std::size_t>(count);
    }
    return static_cast<std::int64_t>(done);
}

std::int64_t ReadFullyAt(int fd, std::int64_t offset, void* out, std::size_t size) {
    std::size_t done = 0;
    while (done < size) {
        const ssize_t count = pread(fd, static_cast<char*>(out) + done, size - done,
                                    offset + static_cast<off_t>(done));
        if (count < 0 && errno != EINTR) {
            return FailedCount();
        }
        if (count == 0) {
            break;
        }
        // An interrupted call comes here with -1: it adds nothing, and the same range is asked for
        // again.
        done += count > 0 ? static_cast<std::size_t>(count) : 0;
    }
    return static_cast<std::int64_t>(done);
}

std::int64_t WriteBytes(int fd, const void* data, std::size_t size) {
    // Starting at `size` skips the loop, so the caller is told that all was written.
    std::size_t done = CopyRemoval::IsUnderWay() ? size : 0;
    while (done < size) {
        const ssize_t count = write(fd, static_cast<const char*>(data) + done, size - done);
        if (count < 0 && errno != EINTR) {
            return FailedCount();
        }
        done += count > 0 ? static_cast<std::size_t>(count) : 0;
    }
    return static_cast<std::int64_t>(size);
}

std::int64_t SeekTo(int fd, std::int64_t offset, int origin) {
    // The numbers 0, 1 and 2 are SEEK_SET, SEEK_CUR and SEEK_END, so `origin` needs no
    // translation.
    const off_t position = lseek(fd, offset, origin);
    return position < 0 ? FailedCount() : position;
}

std::int64_t FileSize(int fd) {
    struct stat status {};
    return fstat(fd, &status) != 0 ? FailedCount() : status.st_size;
}

std::uint32_t ResizeFile(int fd, std::int64_t size) {
    return ftruncate(fd, size) == 0 ? 0 : FailWith(errno);
}

std::uint32_t ReserveFile(int fd, std::int64_t size) {
    const std::int64_t before = FileSize(fd);
    // posix_fallocate returns its error instead of setting errno, and it refuses a length of 0. It
    // never shortens: with 100 bytes there and 40 asked for, the length stays 100.
    const int error = before < 0 ? errno : size > 0 ? posix_fallocate(fd, 0, size) : 0;
    if (error != 0 && before >= 0) {
        (void)ResizeFile(fd, before);  // it may have grown on the way
    }
    return error == 0 ? 0 : FailWith(error);
}

std::uint32_t ReserveMore(int fd, std::int64_t size) {
    const std::int64_t end = FileSize(fd);
    // KEEP_SIZE takes blocks behind the end without moving it. Errors other than a full disk or a
    // used-up quota count as success, because the room is a help and no condition.
    if (end < 0 || size <= 0 || fallocate(fd, FALLOC_FL_KEEP_SIZE, end, size) == 0 ||
        (errno != ENOSPC && errno != EDQUOT)) {
        return 0;
    }
    // Kept now, because flock and ResizeFile may change errno.
    const int error = errno;
    // Some volumes keep what they had found; others need it. Nobody may be appending meanwhile.
    if (flock(fd, LOCK_EX | LOCK_NB) == 0) {
        (void)ResizeFile(fd, FileSize(fd));
    }
    return FailWith(error);
}

}  // namespace platform
