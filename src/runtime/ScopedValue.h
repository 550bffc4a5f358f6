// Gives a variable another value until the end of the scope, whatever ends that: a lack of memory
// must leave no flag up and no counter too high.
#pragma once

#include <utility>

template <class T>
class ScopedValue {
public:
    ScopedValue(T& variable, T value)
        : variable_(variable), before_(std::exchange(variable, std::move(value))) {}
    ScopedValue(const ScopedValue&) = delete;
    ScopedValue& operator=(const ScopedValue&) = delete;
    ~ScopedValue() {
        if (!isKept_) {
            variable_ = std::move(before_);
        }
    }

    // The variable stays as it is now.
    void Keep() { isKept_ = true; }

private:
    T& variable_;
    T before_;
    bool isKept_ = false;
};
