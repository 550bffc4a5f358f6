// The working variables of a block hash. Every round of the standards moves each variable one place
// on; here they stay, and each round names them one place further instead.
#pragma once

#include <algorithm>
#include <cstdint>

template <class Word, int kCount>
class RoundVariables {
public:
    [[gnu::always_inline]] explicit RoundVariables(const Word* state) {
        std::copy_n(state, kCount, words_);
    }

    // Variable `index` (0 is a) as round `kRound` sees it.
    template <int kRound>
    [[gnu::always_inline]] Word& At(int index) {
        return words_[((index - kRound) % kCount + kCount) % kCount];
    }

    // After a whole number of turns.
    [[gnu::always_inline]] void AddTo(Word* state) const {
        for (int i = 0; i < kCount; i++) {
            state[i] += words_[i];
        }
    }

private:
    Word words_[kCount];
};
