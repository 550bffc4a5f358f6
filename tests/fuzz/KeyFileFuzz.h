// What the fuzz targets of key files share.
#pragma once

#include <cstdint>
#include <string_view>

#include "fuzz/Require.h"

inline constexpr std::string_view kFuzzPassword = "secret";  // that of the seeds
// Enough for most seeds. The real limit would let a single input take minutes here.
inline constexpr std::int64_t kFuzzIterations = 11'000;

inline std::string_view BytesOf(const std::uint8_t* data, std::size_t size) {
    return {reinterpret_cast<const char*>(data), size};
}
