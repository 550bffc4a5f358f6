// A string for keys, passwords and what is derived from them: overwritten on every way out.
#pragma once

#include <utility>

#include "runtime/ByteString.h"

// Reserve the full length before filling it, since growing leaves copies behind.
class SecretString : public ByteString {
public:
    using ByteString::ByteString;
    SecretString() = default;
    ~SecretString() { Wipe(); }

    // Takes other bytes, which may lie in the string itself, and leaves none of the old ones in
    // memory.
    [[nodiscard]] int Replace(std::string_view bytes) {
        SecretString fresh;
        RETURN_IF_ERROR(fresh.Assign(bytes));
        Wipe();
        ByteString::operator=(std::move(fresh));
        return 0;
    }
};
