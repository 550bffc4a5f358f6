#pragma once

#include <cstdint>
#include <string>

namespace platform {

// What this system says of a published number, in English; empty for one that it has no words for.
std::string DescribeError(std::uint32_t code);

}  // namespace platform
