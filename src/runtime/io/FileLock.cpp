/*
 * Holds the lock as a descriptor; a second Acquire gives the first lock back before it waits.
 */
#include "runtime/io/FileLock.h"

#include <utility>

#include "runtime/io/File.h"

int FileLock::Acquire(std::string_view name) {
    Release();
    return platform::LockPath(name, &fd_) == 0 ? 0 : kFileCannotCreate;
}

void FileLock::Release() {
    if (fd_ >= 0) {
        platform::CloseFile(std::exchange(fd_, -1));
    }
}
