/*
 * Turns a message of any length into a digest by feeding whole blocks to Rules::Blocks and holding
 * the incomplete rest in buffer_. Init comes first, then any number of Updates, then Final, which
 * pads and stores the digest; FinalWithSecretLength does the last two steps with masks instead of
 * branches on the length. buffer_ serves both as the waiting input and as the place of the digest,
 * so another Init is needed before more data is added.
 */
#include "crypto/symmetric/hash/BlockHash.h"

#include <algorithm>
#include <cstring>

#include "crypto/symmetric/ConstantTime.h"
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
    // The fill of the buffer is not stored but follows from length_, so it must be read before
    // length_ grows. With 64-byte blocks, 60 bytes waiting and 100 new ones, 4 complete the
    // buffer, 64 are compressed in place and 32 are kept.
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
    // There is room for this byte, since Update never leaves a full block waiting.
    buffer_[used++] = 0x80;
    // The marker leaves too little space for the length, so the length gets a block of its own.
    // With 64-byte blocks, 55 waiting bytes still fit into one block, while 56 need two.
    if (used > kLengthPlace) {
        std::memset(buffer_ + used, 0, kBlockLength - used);
        Rules::Blocks(state_.data(), buffer_, 1);
        used = 0;
    }
    std::memset(buffer_ + used, 0, kBlockLength - used);
    if constexpr (Rules::kBigEndian) {
        StoreBig(buffer_ + kBlockLength - 8, length_ << 3);
        if constexpr (sizeof(Word) == 8) {  // counts 128 bits
            // The shift by 3 above loses the top three bits of length_; they belong in the lowest
            // byte of the upper 64-bit half.
            buffer_[kBlockLength - 9] = static_cast<std::uint8_t>(length_ >> 61);
        }
    } else {
        StoreLittle(buffer_ + kBlockLength - 8, length_ << 3);
    }
    Rules::Blocks(state_.data(), buffer_, 1);
}

template <class Rules>
const std::uint8_t* BlockHash<Rules>::StoreDigest() {
    // The buffer has served; what it held of the message goes too.
    std::memset(buffer_, 0, sizeof buffer_);
    // The whole state is written, even where the digest is shorter: SHA-224 stores 32 bytes, of
    // which the first kDigestLength, 28, are the digest.
    for (std::size_t i = 0; i < state_.size(); i++) {
        if constexpr (Rules::kBigEndian) {
            StoreBig(buffer_ + i * sizeof(Word), state_[i]);
        } else {
            StoreLittle(buffer_ + i * sizeof(Word), state_[i]);
        }
    }
    finished_ = true;
    return buffer_;
}

template <class Rules>
const std::uint8_t* BlockHash<Rules>::Final() {
    // The buffer now holds the digest, and padding again would hash that.
    if (finished_) {
        return buffer_;
    }
    Pad();
    return StoreDigest();
}

// Every block that the longest message would need is padded by masks and compressed; the state
// after the one that is truly the last is kept.
template <class Rules>
const std::uint8_t* BlockHash<Rules>::FinalWithSecretLength(const std::uint8_t* data,
                                                            std::uint64_t length,
                                                            std::size_t most) {
    constexpr std::size_t kLengthBytes = 2 * sizeof(Word);
    const std::size_t waiting = length_ % kBlockLength;
    // Index of the block that ends with the length, by the same limit as in Pad. It relies on
    // length being at most `most`; otherwise the loop might never reach this block. With 64-byte
    // blocks, nothing waiting, length 40 and most 100, blocks 0 and 1 are compressed and the state
    // after block 0 is kept.
    const std::uint64_t lastBlock = (waiting + length + kLengthBytes) / kBlockLength;
    const std::uint64_t bits = (length_ + length) << 3;
    decltype(state_) kept{};
    std::size_t taken = 0;
    for (std::size_t block = 0; block <= (waiting + most + kLengthBytes) / kBlockLength; block++) {
        for (std::size_t i = block == 0 ? waiting : 0; i < kBlockLength; i++, taken++) {
            const std::uint64_t place = HideFromOptimizer(taken);
            // This branch depends only on `most`, which is no secret. Bytes from `length` on are
            // read as well, then masked away; the one at `length` becomes the 0x80 marker.
            const std::uint8_t byte = taken < most ? data[taken] : 0;
            buffer_[i] = static_cast<std::uint8_t>((byte & MaskIfLess(place, length)) |
                                                   (0x80 & MaskIfEqual(place, length)));
        }
        const std::uint64_t isLast = MaskIfEqual(HideFromOptimizer(block), lastBlock);
        std::uint8_t* const end = buffer_ + kBlockLength - 8;
        // In the last block these eight bytes are zero by now, so OR puts the length there; in the
        // others the mask is zero and message bytes stay as they are.
        StoreLittle(end, LoadLittle<std::uint64_t>(end) |
                             (isLast & (Rules::kBigEndian ? SwapBytes(bits) : bits)));
        Rules::Blocks(state_.data(), buffer_, 1);
        for (std::size_t i = 0; i < kept.size(); i++) {
            // The mask is all ones for a single block, so kept ends up as exactly that state.
            kept[i] |= static_cast<Word>(isLast) & state_[i];
        }
    }
    state_ = kept;
    return StoreDigest();
}

// The member bodies are visible only here, so a new set of rules needs a line here and its extern
// counterpart in the header.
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
