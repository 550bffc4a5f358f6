// The received bytes of one connection, and the line reader that cuts them into pieces.
// With a terminator the pieces are the same however the bytes arrive.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "net/BlockPool.h"

class ByteQueue {
public:
    static constexpr int kDefaultCapacity = 2048;

    struct Rule {
        // The longest piece, its terminator included; at least 2 and the terminator's length.
        int capacity = kDefaultCapacity;
        // Without one, whatever is there is a line.
        std::string terminator;
        // With a terminator: CR, LF, CR LF and LF CR all end a line.
        bool anyLineEnd = false;
        // Without a terminator: pieces are not cut to the capacity.
        bool wholeBlocks = false;
    };
    struct Piece {
        std::string_view bytes;
        bool endOfLine;
    };

    Rule rule;

    bool IsEmpty() const { return begin_ == end_; }
    std::size_t Size() const { return end_ - begin_; }

    // Room for `count` bytes behind the queued ones. Earlier pieces may move.
    std::span<char> GetWriteSpan(std::size_t count, BlockPool& pool);
    void CommitWrite(std::size_t count) { end_ += count; }
    void Append(std::string_view bytes, BlockPool& pool);

    // The next line without its terminator, or the next part of a line that is too long.
    bool ReadLine(Piece& piece);
    // Whatever is queued, complete or not.
    std::string_view TakeRest();
    // Who hands a piece to somebody who may clear the queue holds this meanwhile.
    BlockPool::Block Pin() const { return block_; }

    // Gives the large block back when little or nothing is left in it.
    void Shrink(BlockPool& pool);
    // Drops the bytes and keeps the rule.
    void Clear();

private:
    std::string_view Queued() const;
    std::size_t Capacity() const;
    void DropPartner();
    bool ReadUpToAnyLineEnd(std::string_view window, Piece& piece);
    bool ReadUpToTerminator(std::string_view window, Piece& piece);
    void MoveTo(BlockPool::Block block, BlockPool& pool);

    BlockPool::Block block_;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
    char partner_ = 0;  // the other half of the last line end, which is dropped if it comes next
};
