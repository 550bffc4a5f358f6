// The header table of one direction of an HTTP/2 connection (RFC 7541): the 61 fixed entries, and
// from index 62 on the latest fields, as many as fit.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "http/HttpText.h"

struct HpackField {
    std::string name;
    std::string value;

    // As the standard counts it.
    std::size_t Size() const { return name.size() + value.size() + 32; }
    bool operator==(const HpackField&) const = default;
};

using HpackFields = std::vector<HpackField>;

class HpackTable {
public:
    static constexpr std::size_t kMostBytes = 4096;

    struct Match {
        std::size_t index = 0;  // 0: no entry has the name
        bool hasValue = false;
    };

    std::size_t Count() const;
    // From 1 to Count(). Valid until the table changes.
    HeaderLine At(std::size_t index) const;
    // The first entry with name and value, else the first with the name.
    Match Find(const HpackField& field) const;
    void Insert(const HpackField& field);

    std::size_t Capacity() const { return capacity_; }
    void SetCapacity(std::size_t bytes);

private:
    std::deque<HpackField> entries_;  // the newest first
    std::size_t size_ = 0;
    std::size_t capacity_ = kMostBytes;
};
