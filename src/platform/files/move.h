// The steps that MovePath and NamelessFile share, and what undoes a step on the way out of a
// failure.
#pragma once

#include <cstdint>

#include <sys/stat.h>

#include "platform/files/NativePath.h"

namespace platform {

// For destructors: these need no memory, and have nobody to tell of a failure.
void RemoveQuietly(const NativePath& path) noexcept;
void MoveQuietly(const NativePath& from, const NativePath& to) noexcept;  // to a free name
void SetModifiedQuietly(const NativePath& path, std::int64_t millis) noexcept;

// 0 or an errno value; EEXIST when the name is taken.
int RenameToFreeName(const char* from, const char* to);

// Copies rights, times and the content behind the position, and waits until they are on the disk.
std::uint32_t CopyContent(int from, const struct stat& status, int to);

}  // namespace platform
