#pragma once

#include <new>

#include "runtime/SecretString.h"

// A secret that is copied with its owner.
struct CopiedSecret : SecretString {
    CopiedSecret() = default;
    CopiedSecret(const CopiedSecret& other) : SecretString() { *this = other; }
    CopiedSecret& operator=(const CopiedSecret& other) {
        if (Replace(other.View()) != 0) {
            throw std::bad_alloc();
        }
        return *this;
    }
};
