#include "crypto/symmetric/hash/BlockHash.h"

#include <algorithm>
#include <cstring>

#include "runtime/ByteOrder.h"

template <class Rules>
void BlockHash<Rules>::Init() {
    state_ = Rules::kInitial;
    length_ = 0;
    finished_ = false;
    std::memset(buffer_, 0, sizeof buffer_);
}

template <class Rules>
void BlockHash<Rules>::Update(const void* data, std::int64_t length) {
    if (length < 1) {
        return;
    }
    const auto* from = static_cast<const std::uint8_t*>(data);
    auto left = static_cast<std::size_t>(length);
    const std::size_t waiting = length_ % kBlockLength;
    length_ += left;
    if (waiting > 0) {
        const std::size_t taken = std::min(left, kBlockLength - waiting);
        std::memcpy(buffer_ + waiting, from, taken);
        if (waiting + taken < kBlockLength) {
            return;
        }
        Rules::Blocks(state_.data(), buffer_, 1);
        from += taken;
        left -= taken;
    }
    if (left >= kBlockLength) {
        Rules::Blocks(state_.data(), from, left / kBlockLength);
        from += left - left % kBlockLength;
        left %= kBlockLength;
    }
    std::memcpy(buffer_, from, left);
}

// One bit, zeros, and the length in bits in the last two words of a block.
template <class Rules>
void BlockHash<Rules>::Pad() {
    constexpr int kLengthPlace = kBlockLength - 2 * sizeof(Word);
    int used = static_cast<int>(length_ % kBlockLength);
    buffer_[used++] = 0x80;
    if (used > kLengthPlace) {
        std::memset(buffer_ + used, 0, kBlockLength - used);
        Rules::Blocks(state_.data(), buffer_, 1);
        used = 0;
    }
    std::memset(buffer_ + used, 0, kBlockLength - used);
    if constexpr (Rules::kBigEndian) {
        StoreBig(buffer_ + kBlockLength - 8, length_ << 3);
        if constexpr (sizeof(Word) == 8) {  // counts 128 bits
            buffer_[kBlockLength - 9] = static_cast<std::uint8_t>(length_ >> 61);
        }
    } else {
        StoreLittle(buffer_ + kBlockLength - 8, length_ << 3);
    }
    Rules::Blocks(state_.data(), buffer_, 1);
}

template <class Rules>
const std::uint8_t* BlockHash<Rules>::Final() {
    if (!finished_) {
        Pad();
        // The buffer has served; what it held of the message goes too.
        std::memset(buffer_, 0, sizeof buffer_);
        for (std::size_t i = 0; i < state_.size(); i++) {
            if constexpr (Rules::kBigEndian) {
                StoreBig(buffer_ + i * sizeof(Word), state_[i]);
            } else {
                StoreLittle(buffer_ + i * sizeof(Word), state_[i]);
            }
        }
        finished_ = true;
    }
    return buffer_;
}

template class BlockHash<Md4Rules>;
template class BlockHash<Md5Rules>;
template class BlockHash<Ripemd160Rules>;
template class BlockHash<Sha1Rules>;
template class BlockHash<Sha224Rules>;
template class BlockHash<Sha256Rules>;
template class BlockHash<Sha384Rules>;
template class BlockHash<Sha512Rules>;
template class BlockHash<Sha512_224Rules>;
template class BlockHash<Sha512_256Rules>;
