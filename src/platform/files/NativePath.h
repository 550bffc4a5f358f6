// What the file functions share: paths as the system wants them, and failures as numbers.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/system.h"

namespace platform {

inline constexpr unsigned kUsualRights = 0666;  // less the umask
inline constexpr unsigned kPrivateRights = 0600;

// A path with "/" between its names, where a host may have written backslashes. One with a NUL
// inside names nothing: the system would cut it short and reach another file.
class NativePath {
public:
    explicit NativePath(std::string_view path);

    const std::string& Text() const { return text_; }
    const char* CStr() const { return text_.c_str(); }

    // The folder that holds the last name, with a "/" at its end.
    std::string Folder() const;

    // Stores and returns the number for errno: a file missing from an existing folder is told from
    // a missing folder.
    std::uint32_t Fail(int error) const;

private:
    std::string text_;
};

// `start` with a random ending that no other file is likely to have.
NativePath RandomPath(const std::string& start);

// Stores the number of an errno value as the last error and returns it.
std::uint32_t FailWith(int error);

// Owns a descriptor while a function may still fail.
class Descriptor {
public:
    explicit Descriptor(int fd) : fd_(fd) {}
    ~Descriptor();
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    int Get() const { return fd_; }
    int Release() {
        const int fd = fd_;
        fd_ = -1;
        return fd;
    }

private:
    int fd_;
};

// open(), closed on exec and tried again when a signal interrupts it.
int OpenDescriptor(const char* path, int flags, unsigned permissions);

}  // namespace platform
