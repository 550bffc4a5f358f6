/*
 * Holds received bytes in one block between `begin_` and `end_`, and cuts lines from the front.
 * Writers get a span with GetWriteSpan and then call CommitWrite. Pieces are views into the block,
 * so they hold only until the bytes move or the block is released; Pin keeps the block alive.
 */
#include "net/ByteQueue.h"

#include <algorithm>
#include <cstring>
#include <utility>

std::string_view ByteQueue::Queued() const {
    return IsEmpty() ? std::string_view() : std::string_view(block_->bytes.get() + begin_, Size());
}

std::size_t ByteQueue::Capacity() const {
    // Raised to 2 before the cast, which would turn a negative capacity into a huge one.
    return std::max(static_cast<std::size_t>(std::max(rule.capacity, 2)), rule.terminator.size());
}

void ByteQueue::MoveTo(BlockPool::Block block, BlockPool& pool) {
    if (!IsEmpty()) {
        // GetWriteSpan also passes the current block to close the gap at its front, so source and
        // target may overlap.
        std::memmove(block->bytes.get(), Queued().data(), Size());
    }
    end_ = Size();
    begin_ = 0;
    pool.Give(std::exchange(block_, std::move(block)));
}

std::span<char> ByteQueue::GetWriteSpan(std::size_t count, BlockPool& pool) {
    if (block_ == nullptr || block_->size - Size() < count) {
        // Asks for at least twice the queued size, so that a long line is not copied at every
        // read: 300000 queued bytes and a read of 100000 ask for 600000.
        MoveTo(pool.Take(Size() + std::max(count, Size())), pool);
    } else if (IsEmpty() || block_->size - end_ < count) {
        MoveTo(block_, pool);
    }
    return {block_->bytes.get() + end_, count};
}

void ByteQueue::Append(std::string_view bytes, BlockPool& pool) {
    std::ranges::copy(bytes, GetWriteSpan(bytes.size(), pool).begin());
    CommitWrite(bytes.size());
}

void ByteQueue::DropPartner() {
    // The exchange comes last, so the partner is remembered while the queue is empty and forgotten
    // at the next byte, whether it matches or not.
    if (partner_ != 0 && !IsEmpty() && Queued().front() == std::exchange(partner_, 0)) {
        ++begin_;
    }
}

bool ByteQueue::ReadLine(Piece& piece) {
    DropPartner();
    if (IsEmpty()) {
        return false;
    }
    const std::string_view window = Queued().substr(0, Capacity());
    if (rule.terminator.empty()) {
        piece = {rule.wholeBlocks ? Queued() : window, true};
        begin_ += piece.bytes.size();
        return true;
    }
    return rule.anyLineEnd ? ReadUpToAnyLineEnd(window, piece) : ReadUpToTerminator(window, piece);
}

bool ByteQueue::ReadUpToAnyLineEnd(std::string_view window, Piece& piece) {
    const auto end = std::ranges::find_if(window, [](char c) { return c == '\r' || c == '\n'; });
    piece = {{window.begin(), end}, end != window.end()};
    if (piece.endOfLine) {
        begin_ += piece.bytes.size() + 1;
        // After "a\r" the partner is '\n', which is dropped now or when it arrives later. In
        // "\n\n" the second is not the partner of the first and ends an empty line.
        partner_ = *end == '\r' ? '\n' : '\r';
        DropPartner();
    } else if (window.size() == Capacity()) {
        begin_ += window.size();
    } else {
        return false;
    }
    return true;
}

bool ByteQueue::ReadUpToTerminator(std::string_view window, Piece& piece) {
    const std::string_view terminator = rule.terminator;
    if (const std::size_t end = window.find(terminator); end != window.npos) {
        piece = {window.substr(0, end), true};
        begin_ += end + terminator.size();
        return true;
    }
    if (window.size() < Capacity()) {
        return false;
    }
    // What may be the start of a terminator stays queued.
    std::size_t kept = terminator.size() - 1;
    // With "\r\n" and a capacity of 4, a window of "abc\r" yields "abc" and keeps the "\r". The
    // loop ends at 0 at the latest, since every window ends with the empty text.
    while (!window.ends_with(terminator.substr(0, kept))) {
        --kept;
    }
    piece = {window.substr(0, window.size() - kept), false};
    begin_ += piece.bytes.size();
    return true;
}

std::string_view ByteQueue::TakeRest() {
    DropPartner();
    const std::string_view rest = Queued();
    begin_ = end_;
    return rest;
}

void ByteQueue::Shrink(BlockPool& pool) {
    constexpr std::size_t kLittle = 16 * 1024;
    if (IsEmpty()) {
        MoveTo(nullptr, pool);
    } else if (Size() <= kLittle && block_->size > kLittle) {
        // The few bytes left move to a block of their exact size, so that an idle connection does
        // not hold a large one.
        MoveTo(std::make_shared<ReceiveBlock>(Size()), pool);
    }
}

void ByteQueue::Clear() {
    block_.reset();
    begin_ = end_ = 0;
    partner_ = 0;
}
