// Header blocks (RFC 7541), in both directions. The blocks of one direction must all pass, in their
// order, since each changes the table.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "http/http2/HpackTable.h"

class HpackEncoder {
public:
    // What the peer allows. The next block tells it of a change.
    void LimitTable(std::uint32_t bytes);
    // Appends the block. `unindexed` has names between commas, which stay out of the table.
    void Encode(const HpackFields& fields, std::string_view unindexed, std::string& out);

private:
    HpackTable table_;
    std::optional<std::size_t> smallestCapacity_;  // since the last block
};

class HpackDecoder {
public:
    enum class Result : std::uint8_t { Done, Malformed, TooLarge };

    // Appends the fields, and takes their sizes off the room.
    Result Decode(std::string_view block, std::size_t& room, HpackFields& fields);

private:
    bool ReadField(std::string_view& block, HpackField& field);

    HpackTable table_;
};
