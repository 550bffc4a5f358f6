// The steps that MovePath and PendingFile share.
#pragma once

#include <cstdint>

#include <sys/stat.h>

namespace platform {

// 0 or an errno value; EEXIST when the name is taken.
int RenameToFreeName(const char* from, const char* to);

// Copies rights, times and the content behind the position, and waits until they are on the disk.
std::uint32_t CopyContent(int from, const struct stat& status, int to);

}  // namespace platform
