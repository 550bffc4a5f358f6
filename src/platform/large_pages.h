// Large pages for blocks of the heap.
#pragma once

#include <cstddef>

namespace platform {

// From here on, malloc gives every block a mapping of its own.
inline constexpr std::size_t kHugeBlock = std::size_t{32} << 20;

// For such a block that is about to be filled: the first touch of a small page costs more than
// filling it.
void PreferLargePages(void* block);

}  // namespace platform
