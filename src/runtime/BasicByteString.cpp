/*
 * Implements the parts of the byte buffer that allocate, release, move and search. Growth ends in
 * Grow, which changes the fields only once the new block is there, so a failed allocation leaves
 * the content intact. Appending goes through Extend, which keeps a source inside the string usable
 * when the block moves. The wipe setting decides both how blocks are freed and whether realloc may
 * be used.
 */
#include "runtime/BasicByteString.h"

#include "platform/large_pages.h"

namespace {

void AdviseIfHuge(void* block, std::size_t size) {
    if (size >= platform::kHugeBlock) {
        platform::PreferLargePages(block);
    }
}

}  // namespace

// The size must be that of the whole block, capacity plus terminator, or bytes behind the current
// content would escape the wipe. explicit_bzero is used because a compiler may drop a plain memset
// before free.
void ReleaseBuffer(void* buffer, std::size_t size) {
    if (buffer != nullptr && wipeReleasedMemory.load(std::memory_order_relaxed)) {
        explicit_bzero(buffer, size);
    }
    std::free(buffer);
}

// Callers come here only when the length exceeds the capacity. Without a source the old content is
// kept; with one it is replaced.
template <int kInlineLimit>
int BasicByteString<kInlineLimit>::Grow(std::int64_t length, const void* source) {
    if (length > kMaxLength) {
        return kOutOfMemory.code;
    }
    // Half as much again keeps repeated appends from reallocating each time: length 100 gives
    // capacity 150 and a block of 151 bytes.
    std::int64_t capacity = length + length / 2;
    if (capacity > kMaxLength) {
        capacity = kMaxLength;
    }
    const auto size = static_cast<std::size_t>(capacity) + 1;
    char* grown = nullptr;
    // realloc may leave the old bytes behind in freed memory, so it is no choice while wiping.
    if (source == nullptr && OnHeap() && !wipeReleasedMemory.load(std::memory_order_relaxed)) {
        // The result goes into `grown` first, because after a failure the old block is still valid
        // and still owned by data_.
        grown = static_cast<char*>(std::realloc(data_, size));
        if (grown == nullptr) {
            return kOutOfMemory.code;
        }
        AdviseIfHuge(grown, size);
    } else {
        grown = static_cast<char*>(std::malloc(size));
        if (grown == nullptr) {
            return kOutOfMemory.code;
        }
        AdviseIfHuge(grown, size);
        if (source != nullptr) {
            std::memcpy(grown, source, static_cast<std::size_t>(length));
        } else {
            std::memcpy(grown, data_, static_cast<std::size_t>(length_));
        }
        // The old block goes only after the copy, since the source may lie in it.
        if (OnHeap()) {
            ReleaseBuffer(data_, static_cast<std::size_t>(capacity_) + 1);
        }
    }
    data_ = grown;
    capacity_ = static_cast<int>(capacity);
    length_ = static_cast<int>(length);
    data_[length] = 0;
    return 0;
}

template <int kInlineLimit>
int BasicByteString<kInlineLimit>::Extend(std::int64_t count, const char*& source) {
    // Tested before the addition below, which a huge count could overflow.
    if (count > kMaxLength) {
        return kOutOfMemory.code;
    }
    // Kept as an offset, because SetLength may free the block that the source points into.
    const bool inside = Holds(source);
    const std::ptrdiff_t offset = inside ? source - data_ : 0;
    RETURN_IF_ERROR(SetLength(length_ + count));
    if (inside) {
        source = data_ + offset;
    }
    return 0;
}

// The old length is read before Extend changes it. Extend has also set the new terminator, so only
// the bytes remain to be copied.
template <int kInlineLimit>
int BasicByteString<kInlineLimit>::AppendGrowing(const void* bytes, std::int64_t count) {
    const int oldLength = length_;
    const auto* source = static_cast<const char*>(bytes);
    RETURN_IF_ERROR(Extend(count, source));
    std::memmove(data_ + oldLength, source, static_cast<std::size_t>(count));
    return 0;
}

template <int kInlineLimit>
int BasicByteString<kInlineLimit>::Resize(std::int64_t length) {
    const int oldLength = length_;
    RETURN_IF_ERROR(SetLength(length));
    // Compares with length_ and not the argument, which may be negative and then counts as 0.
    if (length_ > oldLength) {
        std::memset(data_ + oldLength, 0, static_cast<std::size_t>(length_ - oldLength));
    }
    return 0;
}

template <int kInlineLimit>
int BasicByteString<kInlineLimit>::Reserve(std::int64_t length) {
    if (length <= capacity_) {
        return 0;
    }
    const int oldLength = length_;
    RETURN_IF_ERROR(Grow(length, nullptr));
    // Grow sets the length to the reserved one and does not copy the old terminator, so both are
    // restored here.
    length_ = oldLength;
    data_[oldLength] = 0;
    return 0;
}

template <int kInlineLimit>
void BasicByteString<kInlineLimit>::Clear() noexcept {
    if (OnHeap()) {
        ReleaseBuffer(data_, static_cast<std::size_t>(capacity_) + 1);
        data_ = inline_;
        capacity_ = kInlineLimit;
    }
    if (wipeReleasedMemory.load(std::memory_order_relaxed)) {
        explicit_bzero(inline_, sizeof inline_);
    }
    length_ = 0;
    inline_[0] = 0;
}

template <int kInlineLimit>
void BasicByteString<kInlineLimit>::Wipe() noexcept {
    // Covers the whole capacity, as a text that was shortened leaves bytes behind its terminator.
    explicit_bzero(data_, static_cast<std::size_t>(capacity_) + 1);
    // A content that moved to the heap left its start here.
    explicit_bzero(inline_, sizeof inline_);
    Clear();
}

// This string must be on its inline buffer, as it is after construction or Clear; a heap block
// held here would leak.
template <int kInlineLimit>
void BasicByteString<kInlineLimit>::Take(BasicByteString& other) noexcept {
    if (other.OnHeap()) {
        data_ = other.data_;
        capacity_ = other.capacity_;
        // Detached before Clear, which would otherwise free the block that now belongs to this
        // string.
        other.data_ = other.inline_;
        other.capacity_ = kInlineLimit;
    } else {
        std::memcpy(inline_, other.inline_, static_cast<std::size_t>(other.length_) + 1);
    }
    length_ = other.length_;
    other.Clear();
}

template <int kInlineLimit>
int BasicByteString<kInlineLimit>::AppendRepeat(std::int64_t count, char byte) {
    if (count < 1) {
        return 0;
    }
    const int oldLength = length_;
    if (count > kMaxLength) {
        return kOutOfMemory.code;
    }
    RETURN_IF_ERROR(SetLength(oldLength + count));
    std::memset(data_ + oldLength, byte, static_cast<std::size_t>(count));
    return 0;
}

template <int kInlineLimit>
void BasicByteString<kInlineLimit>::DeleteLeft(std::int64_t count) {
    if (count < 1) {
        return;
    }
    // The count is compared in 64 bits and narrowed only when it is below the length. Length 10
    // and count 4 leave 6 bytes to move; a count of 10 or more empties the string.
    const int left = count >= length_ ? 0 : length_ - static_cast<int>(count);
    if (left > 0) {
        std::memmove(data_, data_ + count, static_cast<std::size_t>(left));
    }
    length_ = left;
    data_[left] = 0;
}

template <int kInlineLimit>
int BasicByteString<kInlineLimit>::FindChar(char byte, std::int64_t start) const {
    if (start < 0 || start >= length_) {
        return -1;
    }
    // The search begins at `start`, but the result counts from the beginning of the content.
    const void* found = std::memchr(data_ + start, byte, static_cast<std::size_t>(length_ - start));
    return found == nullptr ? -1 : static_cast<int>(static_cast<const char*>(found) - data_);
}

template <int kInlineLimit>
int BasicByteString<kInlineLimit>::Find(std::string_view text, std::int64_t start) const {
    if (start < 0) {
        return -1;
    }
    // Tested before the upper bound, so the empty text is found even with a start behind the
    // content; a negative start has already given -1.
    if (text.empty()) {
        return 0;
    }
    if (start >= length_) {
        return -1;
    }
    const void* found =
        memmem(data_ + start, static_cast<std::size_t>(length_ - start), text.data(), text.size());
    return found == nullptr ? -1 : static_cast<int>(static_cast<const char*>(found) - data_);
}

// The header declares these as extern, so another inline size needs a line both there and here to
// link.
template class BasicByteString<31>;
template class BasicByteString<1024>;
template class BasicByteString<4096>;
template class BasicByteString<16384>;
