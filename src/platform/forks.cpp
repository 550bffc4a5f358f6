#include "platform/forks.h"

#include <pthread.h>

#include <utility>

namespace platform {

namespace {

thread_local bool removesCopy = false;

}  // namespace

void ForkCount::Begin() {
    pthread_atfork(nullptr, nullptr, [] { ++number_; });
}

bool AroundForks(void (*before)(), void (*after)()) {
    return pthread_atfork(before, after, after) == 0;
}

CopyRemoval::CopyRemoval(bool isCopy) : before_(std::exchange(removesCopy, isCopy)) {}

CopyRemoval::~CopyRemoval() {
    removesCopy = before_;
}

bool CopyRemoval::IsUnderWay() {
    return removesCopy;
}

}  // namespace platform
