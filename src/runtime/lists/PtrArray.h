// An ordered list of owned objects. A slot may be empty until GetOrCreate fills it.
//
// Elements are cloned by their virtual Clone(), by CopyFrom(const T&) into a new element, or by
// their copy constructor, whichever the type has.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <vector>

#include "runtime/Errors.h"

// Null when memory runs out or the copy fails.
template <class T>
std::unique_ptr<T> CloneElement(const T& source) {
    if constexpr (requires {
                      { source.Clone() } -> std::convertible_to<std::unique_ptr<T>>;
                  }) {
        return source.Clone();
    } else if constexpr (requires(T & target) {
                             { target.CopyFrom(source) } -> std::same_as<int>;
                         }) {
        std::unique_ptr<T> copy(new (std::nothrow) T());
        if (copy != nullptr && copy->CopyFrom(source) != 0) {
            copy.reset();
        }
        return copy;
    } else {
        return std::unique_ptr<T>(new (std::nothrow) T(source));
    }
}

template <class T>
class PtrArray {
public:
    static constexpr std::int64_t kMaxCount = 0x0FFFFFFF;

    PtrArray() = default;
    PtrArray(PtrArray&&) noexcept = default;
    PtrArray& operator=(PtrArray&&) noexcept = default;

    int Count() const { return static_cast<int>(slots_.size()); }
    bool IsEmpty() const { return slots_.empty(); }
    void Clear() { slots_.clear(); }

    // The element, or null for an empty slot or an index outside the list.
    T* At(std::int64_t index) const {
        return index >= 0 && index < Count() ? slots_[static_cast<std::size_t>(index)].get()
                                             : nullptr;
    }
    T* Last() const { return At(Count() - 1); }

    // New slots are empty, dropped elements deleted. 200 leaves the list as it was.
    [[nodiscard]] int SetCount(std::int64_t count) {
        count = std::max<std::int64_t>(count, 0);
        if (count > kMaxCount) {
            return kOutOfMemory.code;
        }
        try {
            slots_.resize(static_cast<std::size_t>(count));
        } catch (const std::bad_alloc&) {
            return kOutOfMemory.code;
        }
        return 0;
    }

    // The element, created when its slot is empty; null outside the list or without memory.
    T* GetOrCreate(std::int64_t index) {
        if (index < 0 || index >= Count()) {
            return nullptr;
        }
        std::unique_ptr<T>& slot = slots_[static_cast<std::size_t>(index)];
        if (slot == nullptr) {
            slot.reset(new (std::nothrow) T());
        }
        return slot.get();
    }

    // Takes the element over. An index behind the end appends; -1 for a negative one.
    [[nodiscard]] int Insert(std::int64_t index, std::unique_ptr<T> element) {
        if (index < 0) {
            return -1;
        }
        if (element == nullptr || Count() >= kMaxCount) {
            return kOutOfMemory.code;
        }
        try {
            slots_.insert(slots_.begin() + std::min<std::int64_t>(index, Count()),
                          std::move(element));
        } catch (const std::bad_alloc&) {
            return kOutOfMemory.code;
        }
        return 0;
    }
    [[nodiscard]] int Add(std::unique_ptr<T> element) {
        return Insert(Count(), std::move(element));
    }
    // Appends a new default element and returns it; null without memory.
    T* AddNew() { return Add(std::unique_ptr<T>(new (std::nothrow) T())) == 0 ? Last() : nullptr; }
    [[nodiscard]] int InsertCopy(std::int64_t index, const T& source) {
        return index < 0 ? -1 : Insert(index, CloneElement(source));
    }

    // Grows the list when needed and replaces the element by a copy; null empties the slot.
    [[nodiscard]] int SetAt(const T* source, std::int64_t index) {
        if (index < 0) {
            return -1;
        }
        // The source may be the element that is replaced: clone first, delete after.
        std::unique_ptr<T> copy = source == nullptr ? nullptr : CloneElement(*source);
        if (source != nullptr && copy == nullptr) {
            return kOutOfMemory.code;
        }
        if (index >= Count()) {
            RETURN_IF_ERROR(SetCount(index + 1));
        }
        slots_[static_cast<std::size_t>(index)] = std::move(copy);
        return 0;
    }

    void RemoveAt(std::int64_t index) {
        if (index >= 0 && index < Count()) {
            slots_.erase(slots_.begin() + index);
        }
    }

    // Copies every element of the other list; a failure leaves this one as it was.
    [[nodiscard]] int CopyFrom(const PtrArray& other) {
        PtrArray copies;
        RETURN_IF_ERROR(copies.SetCount(other.Count()));
        for (int i = 0; i < other.Count(); ++i) {
            RETURN_IF_ERROR(copies.SetAt(other.At(i), i));
        }
        *this = std::move(copies);
        return 0;
    }

    // Iteration over the slots, as std::unique_ptr<T>.
    auto begin() const { return slots_.begin(); }
    auto end() const { return slots_.end(); }

private:
    std::vector<std::unique_ptr<T>> slots_;
};
