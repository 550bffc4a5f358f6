// Plain data that holds secrets: overwritten when it goes out of scope.
#pragma once

#include <cstring>
#include <type_traits>

template <class Value>
struct Wiped : Value {
    static_assert(std::is_trivially_copyable_v<Value>);

    ~Wiped() { explicit_bzero(static_cast<void*>(this), sizeof *this); }
};
