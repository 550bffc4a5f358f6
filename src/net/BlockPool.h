// The blocks that connections read into, one after the other. The few spare ones belong to the
// process, so that an idle instance holds none.
#pragma once

#include <cstddef>
#include <memory>

struct ReceiveBlock {
    explicit ReceiveBlock(std::size_t count) : bytes(new char[count]), size(count) {}
    ReceiveBlock(std::unique_ptr<char[]> room, std::size_t count)
        : bytes(std::move(room)), size(count) {}

    std::unique_ptr<char[]> bytes;
    std::size_t size;
};

class BlockPool {
public:
    using Block = std::shared_ptr<ReceiveBlock>;

    static constexpr std::size_t kReadSize = 256 * 1024;
    // A read, behind the longest line that can be waiting for its end.
    static constexpr std::size_t kBlockSize = kReadSize + 64 * 1024;

    Block Take(std::size_t size);
    // Keeps it for the next one, unless somebody else still holds it.
    void Give(Block block);
};
