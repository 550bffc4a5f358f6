// Many texts in one buffer: cheap to build in order and to copy as a whole.
//
// Each entry is packed as a 3-byte big-endian length, the bytes and a NUL, so that it can be
// handed out as a C text. Reading by index walks from the start; loops use the iterator. Reads
// change nothing, since schemas share their lists between threads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>
#include <utility>

#include "runtime/ByteString.h"

class PackedStringList {
public:
    static constexpr std::int64_t kMaxEntryLength = 0xFFFFFF;

    // Walks the entries in order, as string_views whose data is NUL-terminated.
    class Iterator {
    public:
        using iterator_category = std::input_iterator_tag;
        using value_type = std::string_view;
        using difference_type = std::ptrdiff_t;
        using pointer = void;
        using reference = std::string_view;

        explicit Iterator(const char* entry) : entry_(entry) {}
        std::string_view operator*() const { return {entry_ + 3, LengthOf(entry_)}; }
        Iterator& operator++() {
            entry_ += LengthOf(entry_) + 4;
            return *this;
        }
        bool operator==(const Iterator& other) const = default;

    private:
        const char* entry_;
    };

    PackedStringList() = default;
    PackedStringList(PackedStringList&& other) noexcept
        : count_(std::exchange(other.count_, 0)),
          lastEntry_(other.lastEntry_),
          data_(std::move(other.data_)) {}
    PackedStringList& operator=(PackedStringList&& other) noexcept {
        if (this != &other) {
            count_ = std::exchange(other.count_, 0);
            lastEntry_ = other.lastEntry_;
            data_ = std::move(other.data_);
        }
        return *this;
    }

    Iterator begin() const { return Iterator(data_.Data()); }
    Iterator end() const { return Iterator(data_.Data() + data_.Length()); }

    int Count() const { return count_; }
    bool IsEmpty() const { return count_ == 0; }
    void Clear();

    // 200 for an entry above kMaxEntryLength or without memory; the list is then unchanged.
    [[nodiscard]] int Add(std::string_view text);
    [[nodiscard]] int AddStr(const char* text) { return Add(ViewOf(text)); }
    [[nodiscard]] int AddInt64(std::int64_t value);
    // Adds the text to the last entry, or as the first one.
    [[nodiscard]] int AppendToLast(std::string_view text);

    // The empty text and 0 outside the list.
    std::string_view ViewAt(std::int64_t index) const;
    const char* GetAt(std::int64_t index) const { return ViewAt(index).data(); }
    int GetLengthAt(std::int64_t index) const { return static_cast<int>(ViewAt(index).size()); }
    std::int32_t GetIntAt(std::int64_t index) const;
    // The first entry at or after `start` that equals the text; -1 when there is none.
    int IndexOf(std::string_view text, std::int64_t start = 0) const;

    // 432 outside the list.
    [[nodiscard]] int SetAt(std::int64_t index, std::string_view text);
    [[nodiscard]] int SetAtStr(std::int64_t index, const char* text) {
        return SetAt(index, ViewOf(text));
    }
    [[nodiscard]] int SetAtInt64(std::int64_t index, std::int64_t value);
    [[nodiscard]] int RemoveAt(std::int64_t index);
    [[nodiscard]] int RemoveLast();  // 433 when empty
    // Adds empty entries or cuts the list; nothing for a negative count.
    [[nodiscard]] int SetCount(std::int64_t count);

    [[nodiscard]] int Assign(const PackedStringList& other);
    const char* Data() const { return data_.Data(); }

    // The entries from `start` on, at most `limit`, with the separator between two of them.
    [[nodiscard]] int Join(std::string_view separator, std::int64_t start, std::int64_t limit,
                           ByteString& out) const;
    [[nodiscard]] int Join(std::string_view separator, ByteString& out) const {
        return Join(separator, 0, count_, out);
    }

    // Four parallel lists are the columns of one table. Adds the source rows whose last three
    // columns equal those of no row that the targets had before.
    [[nodiscard]] static int MergeRows(PackedStringList* const (&targets)[4],
                                       const PackedStringList* const (&sources)[4]);

private:
    static std::size_t LengthOf(const char* entry) {
        const auto* bytes = reinterpret_cast<const unsigned char*>(entry);
        return static_cast<std::size_t>(bytes[0]) << 16 | static_cast<std::size_t>(bytes[1]) << 8 |
               bytes[2];
    }
    bool Has(std::int64_t index) const { return index >= 0 && index < count_; }
    // Where the entry starts; the count gives the end of the data.
    int OffsetOf(std::int64_t index) const;

    int count_ = 0;
    // Where the last entry starts, -1 while unknown: peers choose how many folded lines a header
    // has, and each one is appended to it.
    int lastEntry_ = -1;
    ByteString data_;
};

// Removes one row of three parallel lists, and stops at the first failure.
[[nodiscard]] inline int RemoveAtThreeLists(std::int64_t index, PackedStringList& first,
                                            PackedStringList& second, PackedStringList& third) {
    RETURN_IF_ERROR(first.RemoveAt(index));
    RETURN_IF_ERROR(second.RemoveAt(index));
    return third.RemoveAt(index);
}
