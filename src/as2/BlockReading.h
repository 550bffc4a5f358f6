#pragma once

#include <memory>
#include <string_view>

#include "runtime/io/InputStream.h"

// Gives all that the stream still has to `take`, an int (std::string_view). The first failure of
// either ends it.
template <class Take>
[[nodiscard]] int ForEachBlock(InputStream& stream, Take take) {
    constexpr std::int64_t kBlockSize = 65536;
    const auto block = std::make_unique_for_overwrite<char[]>(kBlockSize);
    for (;;) {
        std::int64_t count = kBlockSize;
        RETURN_IF_ERROR(stream.Read(block.get(), count));
        if (count <= 0) {
            return 0;
        }
        RETURN_IF_ERROR(take(std::string_view(block.get(), static_cast<std::size_t>(count))));
    }
}
