// Lets a cipher that makes its keystream in blocks of 64 bytes serve messages in pieces of any
// length: the rest of a block waits here for the next piece.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

class KeystreamBlock {
public:
    static constexpr std::size_t kLength = 64;

    // `blocks(in, out, count)` encrypts whole blocks and moves the cipher on.
    template <class Blocks>
    void Crypt(const std::uint8_t* in, std::uint8_t* out, std::size_t length, Blocks&& blocks) {
        const std::size_t kept = UseRest(in, out, length);
        const std::size_t count = (length - kept) / kLength;
        if (count > 0) {
            blocks(in + kept, out + kept, count);
        }
        const std::size_t done = kept + count * kLength;
        if (done < length) {
            std::fill_n(bytes_, kLength, std::uint8_t{0});
            blocks(bytes_, bytes_, std::size_t{1});
            position_ = 0;
            UseRest(in + done, out + done, length - done);
        }
    }

private:
    std::size_t UseRest(const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        const std::size_t count = std::min(length, kLength - position_);
        for (std::size_t i = 0; i < count; i++) {
            out[i] = in[i] ^ bytes_[position_ + i];
        }
        position_ += count;
        return count;
    }

    std::uint8_t bytes_[kLength];
    std::size_t position_ = kLength;
};
