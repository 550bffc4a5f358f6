// A text that the host set either as 8-bit text or as UTF-16, converted when the other form is
// asked for. The conversion is kept until the next set, so each owner asks for one form only.
#pragma once

#include <cstdint>

#include "runtime/ByteString.h"

class DualString {
public:
    void Clear();
    [[nodiscard]] int SetAnsi(const char* text);
    [[nodiscard]] int SetWide(const char16_t* text);

    const char* GetAnsi(std::uint32_t codePage) const;
    const char* GetUtf8() const;
    // The UTF-16 text: the value itself, or the 8-bit value converted.
    const char16_t* GetWide(std::uint32_t codePage) const;

    bool IsWide() const { return wideValue_; }
    // Characters of an 8-bit value, units of a UTF-16 one.
    int Length() const;

private:
    // UTF-16 as bytes, with its terminator inside the length.
    mutable ByteString wide_;
    mutable ByteString narrow_;
    bool wideValue_ = false;
};
