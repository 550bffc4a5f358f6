// What every key object has: a family and a size in bits.
#pragma once

#include "crypto/publickey/KeyParts.h"

class AsymmetricKey {
public:
    static constexpr int kBadKeySize = 1206;

    int KeyBits() const { return keyBits_; }
    // The size of the keys to come. 1206 for a size that the family doesn't allow, and then the old
    // one stays.
    [[nodiscard]] int SetKeyBits(int bits) {
        if (!IsKeySizeAllowed(family_, bits)) {
            return kBadKeySize;
        }
        keyBits_ = bits;
        return 0;
    }

protected:
    explicit AsymmetricKey(KeyFamily family) : family_(family) {}
    ~AsymmetricKey() = default;

    const KeyFamily family_;
    int keyBits_ = 1024;
};
