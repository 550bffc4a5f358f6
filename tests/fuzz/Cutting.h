// For readers whose result must not depend on how their input is cut.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <string>

// The first byte chooses the size of the blocks. `read(next)` describes what it has found; it calls
// next(block) for each block, which lives no longer than up to the next call.
template <class Read>
int CheckAnyCutting(const std::uint8_t* data, std::size_t size, Read read) {
    const auto readInBlocks = [&](std::size_t blockSize) {
        std::string_view rest(reinterpret_cast<const char*>(data) + 1, size - 1);
        std::string copy;
        return read([&](std::string_view& block) {
            block = copy = std::string(rest.substr(0, blockSize));
            rest.remove_prefix(block.size());
            return !block.empty();
        });
    };
    if (size > 1 && readInBlocks(size) != readInBlocks(data[0] % 16 + 1U)) {
        std::abort();
    }
    return 0;
}
