// Bytes that belong to the socket already and that the system has not taken yet: TLS records and
// requests to a proxy.
#pragma once

#include <cstddef>
#include <string_view>

#include "runtime/ByteString.h"

class OutputQueue {
public:
    // From here on a send under TLS takes nothing more.
    static constexpr std::size_t kFull = 256 * 1024;

    bool IsEmpty() const { return bytes_.IsEmpty(); }
    std::size_t Size() const { return View().size(); }
    std::string_view View() const { return bytes_.View().substr(sent_); }

    [[nodiscard]] int Append(std::string_view bytes) { return bytes_.Append(bytes); }
    // For ciphers, which append to a string. What it holds already must stay.
    ByteString& Tail() { return bytes_; }
    // Adds unset bytes, for a record to be sealed in place; null when memory runs out.
    char* Extend(std::size_t count) {
        const std::int64_t old = bytes_.Length();
        const int code = bytes_.SetLength(old + static_cast<std::int64_t>(count));
        return code == 0 ? bytes_.Data() + old : nullptr;
    }

    void Consume(std::size_t count) {
        sent_ += count;
        if (sent_ >= Size()) {
            bytes_.DeleteLeft(static_cast<std::int64_t>(sent_));
            sent_ = 0;
        }
    }
    // An idle connection holds no memory.
    void ReleaseIfEmpty() {
        if (IsEmpty()) {
            bytes_.Clear();
        }
    }

private:
    ByteString bytes_;
    std::size_t sent_ = 0;
};
