// A string for keys, passwords and what is derived from them: overwritten on every way out.
#pragma once

#include "runtime/ByteString.h"

// Reserve the full length before filling it, since growing leaves copies behind.
class SecretString : public ByteString {
public:
    using ByteString::ByteString;
    SecretString() = default;
    ~SecretString() { Wipe(); }
};
