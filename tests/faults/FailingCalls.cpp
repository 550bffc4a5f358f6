/*
 * Next raises the number of the call that is to fail, and Run puts it into the shared `planned`,
 * does the job and stops the counting again. A name stored by Run lets Next go on, and a round
 * without one ends the loop, so the two must alternate. The operator new below asks fails_now
 * before each allocation.
 */
#include "faults/FailingCalls.h"

#include <cstdlib>
#include <new>

#include "faults/calls.h"

std::vector<FailingCalls::Kind> FailingCalls::Kinds() {
#ifdef SANITIZED
    return {Kind::System};
#else
    return {Kind::System, Kind::Memory, Kind::Shortage};
#endif
}

bool FailingCalls::Next() {
    const bool goesOn = number_ == 0 || !name_.empty();
    ++number_;
    name_.clear();
    return goesOn;
}

int FailingCalls::Run(const std::function<int()>& job) {
    planned.failed = nullptr;
    const int kind = kind_ == Kind::System ? kSystemCalls : kAllocations;
    planned.left[kind] = number_;
    planned.more = kind_ == Kind::Shortage ? 20 : 0;
    planned.counts[kind] = 1;
    const int code = job();
    planned.counts[kind] = 0;
    if (planned.failed != nullptr) {
        name_ = planned.failed + (" " + std::to_string(number_));
    }
    return code;
}

#ifndef SANITIZED
void* operator new(std::size_t size) {
    // A size of 0 becomes 1, as malloc(0) may return null, which would end as bad_alloc here.
    void* const block = fails_now(kAllocations, __builtin_return_address(0), "new")
                            ? nullptr
                            : std::malloc(size == 0 ? 1 : size);
    return block != nullptr ? block : throw std::bad_alloc();
}
void operator delete(void* block) noexcept {
    std::free(block);
}
void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}
#endif
