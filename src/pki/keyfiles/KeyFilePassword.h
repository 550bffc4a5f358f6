// The password of one store while it is being opened. Files choose their own iteration counts, so
// it also holds what all their derivations together may still cost. The text is borrowed.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "pki/keyfiles/KeyFileErrors.h"

class KeyFilePassword {
public:
    static constexpr std::int64_t kMaxIterations = 10'000'000;

    explicit KeyFilePassword(std::string_view text, std::int64_t iterationLimit = kMaxIterations)
        : text_(text), iterationsLeft_(iterationLimit) {}

    std::string_view Text() const { return text_; }

    // Comes before every derivation; 271 when too little is left for it.
    [[nodiscard]] int Spend(std::int64_t iterations) {
        if (iterations > iterationsLeft_) {
            return kKeyFileRefused;
        }
        iterationsLeft_ -= iterations < 1 ? 1 : iterations;
        return 0;
    }

    // Most formats show a wrong password only as a key that doesn't parse after its decryption.
    void NoteDecryption() { decrypted_ = true; }
    // Whether something was decrypted since the last call.
    bool TakeDecrypted() { return std::exchange(decrypted_, false); }

private:
    std::string_view text_;
    std::int64_t iterationsLeft_;
    bool decrypted_ = false;
};
