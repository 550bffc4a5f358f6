// The connections of a listener by their ids, which start at 1. A new one gets the lowest free id.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "net/server/DaemonConnection.h"

class ConnectionTable {
public:
    int Count() const { return HighestId() - static_cast<int>(freeIds_.size()); }
    // No connection has an id above it.
    int HighestId() const { return static_cast<int>(slots_.size()); }

    // Null for an id that names none.
    DaemonConnection* Find(int id) const {
        return id >= 1 && id <= HighestId() ? slots_[Index(id)].get() : nullptr;
    }

    int Insert(std::unique_ptr<DaemonConnection> connection) {
        if (freeIds_.empty()) {
            freeIds_.reserve(slots_.size() + 1);  // for Remove, which may not fail
            slots_.push_back(std::move(connection));
            return HighestId();
        }
        std::ranges::pop_heap(freeIds_, std::greater<>());
        const int id = freeIds_.back();
        freeIds_.pop_back();
        slots_[Index(id)] = std::move(connection);
        return id;
    }

    void Remove(int id) {
        slots_[Index(id)].reset();
        freeIds_.push_back(id);
        std::ranges::push_heap(freeIds_, std::greater<>());
    }

private:
    static std::size_t Index(int id) { return static_cast<std::size_t>(id) - 1; }

    std::vector<std::unique_ptr<DaemonConnection>> slots_;
    std::vector<int> freeIds_;  // a heap, the lowest first
};
