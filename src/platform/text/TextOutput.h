// Where a conversion puts its result: a buffer, or nothing when only the length is asked for.
// It counts on behind the end of the buffer, so that the loops need no exit of their own.
#pragma once

#include <algorithm>
#include <cstddef>

#include "platform/system.h"

namespace platform {

template <typename Unit>
class TextOutput {
public:
    TextOutput(Unit* out, std::size_t capacity) : out_(out), capacity_(out ? capacity : 0) {}

    void Put(Unit unit) {
        if (count_ < capacity_) {
            out_[count_] = unit;
        }
        ++count_;
    }

    // Each source unit becomes one unit of the same value.
    template <typename Source>
    void PutRun(const Source* from, std::size_t length) {
        const std::size_t room = count_ < capacity_ ? capacity_ - count_ : 0;
        std::copy_n(from, std::min(length, room), out_ + (room > 0 ? count_ : 0));
        count_ += length;
    }

    // The result of the whole conversion: the length, or 0 when the buffer was too small.
    std::size_t Finish() const {
        if (out_ != nullptr && count_ > capacity_) {
            SetError(kBufferTooSmall);
            return 0;
        }
        return count_;
    }

private:
    Unit* out_;
    std::size_t capacity_;
    std::size_t count_ = 0;
};

using Utf16Output = TextOutput<char16_t>;
using ByteOutput = TextOutput<char>;

}  // namespace platform
