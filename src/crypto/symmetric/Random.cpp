/*
 * Fills strings with random bytes from the platform, and apart from that steps a predictable
 * 32-bit sequence, held in one atomic that all threads share.
 */
#include "crypto/symmetric/Random.h"

#include <atomic>

#include "platform/system.h"

namespace {

std::atomic<std::uint32_t> sequence{0};

}  // namespace

int RandomBytes(int length, ByteString& out) {
    RETURN_IF_ERROR(out.SetLength(length));
    platform::FillRandom(out.Data(), static_cast<std::size_t>(out.Length()));
    return 0;
}

void SeedRand(std::uint32_t seed) {
    sequence.store(seed, std::memory_order_relaxed);
}

std::uint32_t Rand() {
    std::uint32_t last = sequence.load(std::memory_order_relaxed), next;
    do {
        // Wraps modulo 2^32. If another thread was faster, the failed exchange reloads `last` and
        // the step is computed anew, so no step is taken twice.
        next = last * 214013 + 2531011;
    } while (!sequence.compare_exchange_weak(last, next, std::memory_order_relaxed));
    return next;
}
