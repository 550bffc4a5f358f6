#include "net/BlockPool.h"

#include <algorithm>
#include <atomic>

namespace {

// Without a lock, which a fork could leave held. A thread that reads under TLS needs two: for the
// records, and for what they decrypt to.
constinit std::atomic<char*> spares[16] = {};

[[gnu::destructor]] void FreeSpares() {
    for (std::atomic<char*>& spare : spares) {
        delete[] spare.exchange(nullptr);
    }
}

}  // namespace

BlockPool::Block BlockPool::Take(std::size_t size) {
    for (std::atomic<char*>& spare : spares) {
        if (size > kBlockSize || spare.load() == nullptr) {
            continue;
        }
        if (std::unique_ptr<char[]> room{spare.exchange(nullptr)}) {
            return std::make_shared<ReceiveBlock>(std::move(room), kBlockSize);
        }
    }
    return std::make_shared<ReceiveBlock>(std::max(size, kBlockSize));
}

void BlockPool::Give(Block block) {
    if (block.use_count() != 1 || block->size != kBlockSize) {
        return;
    }
    for (std::atomic<char*>& spare : spares) {
        if (char* empty = nullptr; spare.compare_exchange_strong(empty, block->bytes.get())) {
            (void)block->bytes.release();
            return;
        }
    }
}
