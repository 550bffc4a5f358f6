// PtrList creates its elements as soon as the count grows; DwordList keeps plain values (handles
// and pointers among them) and answers a default outside its range.
#pragma once

#include <cstdint>
#include <new>
#include <vector>

#include "runtime/lists/PtrArray.h"

template <class T>
class PtrList {
public:
    int Count() const { return elements_.Count(); }
    T* Get(std::int64_t index) const { return elements_.At(index); }

    // 200 leaves the list as it was.
    [[nodiscard]] int Resize(std::int64_t count) {
        const int oldCount = Count();
        RETURN_IF_ERROR(elements_.SetCount(count));
        for (int i = oldCount; i < Count(); ++i) {
            if (elements_.GetOrCreate(i) == nullptr) {
                (void)elements_.SetCount(oldCount);  // shrinking needs no memory
                return kOutOfMemory.code;
            }
        }
        return 0;
    }

private:
    PtrArray<T> elements_;
};

class DwordList {
public:
    explicit DwordList(std::uint64_t defaultValue = 0) : default_(defaultValue) {}

    int Count() const { return static_cast<int>(values_.size()); }
    std::uint64_t Get(std::int64_t index) const {
        return index >= 0 && index < Count() ? values_[static_cast<std::size_t>(index)] : default_;
    }
    void Set(std::int64_t index, std::uint64_t value) {
        if (index >= 0 && index < Count()) {
            values_[static_cast<std::size_t>(index)] = value;
        }
    }
    // New values are the default.
    [[nodiscard]] int SetCount(std::int64_t count) {
        if (count > PtrArray<int>::kMaxCount) {
            return kOutOfMemory.code;
        }
        try {
            values_.resize(count < 0 ? 0 : static_cast<std::size_t>(count), default_);
        } catch (const std::bad_alloc&) {
            return kOutOfMemory.code;
        }
        return 0;
    }
    [[nodiscard]] int Add(std::uint64_t value) {
        RETURN_IF_ERROR(SetCount(std::int64_t{Count()} + 1));
        values_.back() = value;
        return 0;
    }

private:
    std::vector<std::uint64_t> values_;
    std::uint64_t default_;
};
