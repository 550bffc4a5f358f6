// Any cutting of a byte stream gives the same pieces, none too long, and no byte is lost.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "net/ByteQueue.h"

namespace {

using Pieces = std::vector<std::pair<std::string, bool>>;

// Passes the stream through a new queue in steps of the given size and returns the pieces in
// order, each with whether a line end closed it.
Pieces Cut(const ByteQueue::Rule& rule, std::string_view stream, std::size_t step) {
    // Static, so that it outlives every queue that works with it.
    static BlockPool pool;
    ByteQueue queue;
    queue.rule = rule;
    Pieces pieces;
    for (std::size_t at = 0; at < stream.size(); at += step) {
        queue.Append(stream.substr(at, step), pool);
        for (ByteQueue::Piece piece{}; queue.ReadLine(piece);) {
            pieces.emplace_back(piece.bytes, piece.endOfLine);
        }
        queue.Shrink(pool);
    }
    // What is left without a line end becomes the last piece, even if empty, so that no byte is
    // missing from the comparison.
    pieces.emplace_back(queue.TakeRest(), false);
    queue.Shrink(pool);
    return pieces;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // The last one overlaps itself: in "aaab" the match starts at the second character, so a
    // failed match must not discard all it has seen.
    constexpr const char* kTerminators[] = {"\r\n", "\n", "\r\n.\r\n", "aab"};
    if (size < 2) {
        return 0;
    }
    const std::string_view stream(reinterpret_cast<const char*>(data) + 2, size - 2);
    // A first byte of 66 gives a capacity of 66 / 16 = 4 and, below, steps of 66 % 16 + 1 = 3
    // bytes.
    const ByteQueue::Rule rule{data[0] / 16, kTerminators[data[1] % 4], (data[1] & 4) != 0};
    const Pieces pieces = Cut(rule, stream, size);
    std::string joined;
    for (const auto& [bytes, endOfLine] : pieces) {
        joined += bytes + (endOfLine ? rule.terminator : "");
        // 5 is the length of the longest terminator, which sets the limit when the capacity is
        // smaller.
        if (std::ssize(bytes) > std::max(rule.capacity, 5)) {
            std::abort();
        }
    }
    // If any line end is accepted, the one found may differ from rule.terminator, so the joined
    // text need not equal the stream.
    if (pieces != Cut(rule, stream, data[0] % 16 + 1U) || (!rule.anyLineEnd && joined != stream)) {
        std::abort();
    }
    return 0;
}
