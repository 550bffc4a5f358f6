// The blocks that the connections of one instance read into, one after the other.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

struct ReceiveBlock {
    explicit ReceiveBlock(std::size_t count) : bytes(new char[count]), size(count) {}

    std::unique_ptr<char[]> bytes;
    std::size_t size;
};

class BlockPool {
public:
    using Block = std::shared_ptr<ReceiveBlock>;

    static constexpr std::size_t kReadSize = 256 * 1024;
    // A read, behind the longest line that can be waiting for its end.
    static constexpr std::size_t kBlockSize = kReadSize + 64 * 1024;

    Block Take(std::size_t size) {
        if (spare_.empty() || size > kBlockSize) {
            return std::make_shared<ReceiveBlock>(std::max(size, kBlockSize));
        }
        Block block = std::move(spare_.back());
        spare_.pop_back();
        return block;
    }

    // Keeps it for the next one, unless somebody else still holds it.
    void Give(Block block) {
        if (block.use_count() == 1 && block->size == kBlockSize && spare_.size() < kMostSpare) {
            spare_.push_back(std::move(block));
        }
    }

private:
    static constexpr std::size_t kMostSpare = 2;  // records, and what they decrypt to

    std::vector<Block> spare_;
};
