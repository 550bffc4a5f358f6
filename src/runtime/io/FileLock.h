// A lock between threads and processes, held from Acquire until Release or the object's end.
//
// Each holder needs an object of its own; a thread that takes the same lock twice waits for ever.
// The lock's file is created when it is missing and must stay: whoever came after its removal would
// lock another file.
#pragma once

#include <string_view>

class FileLock {
public:
    FileLock() = default;
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;
    ~FileLock() { Release(); }

    // Waits for as long as it takes. 4 when the file cannot be created or locked.
    [[nodiscard]] int Acquire(std::string_view name);
    void Release();

private:
    int fd_ = -1;
};
