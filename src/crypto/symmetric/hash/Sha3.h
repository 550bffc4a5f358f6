// The Keccak sponge: the four SHA3 hashes of the library and SHAKE (FIPS 202). Plain data, as the
// other contexts.
#pragma once

#include <cstdint>

// Pads as Keccak was first submitted, so its digests differ from those of FIPS 202: peers and
// stored values rely on them.
class Sha3 {
public:
    // The digest length chooses among the four: 28, 32, 48 or 64 bytes.
    explicit Sha3(int digestLength = 64) : Sha3(200 - 2 * digestLength, 0x01) {}

    void Init();
    void Update(const void* data, std::int64_t length);
    // Writes as many bytes as are asked for; the message ends here.
    void Final(std::uint8_t* out, int length);

protected:
    Sha3(int rate, std::uint8_t padding) : rate_(rate), padding_(padding) { Init(); }

private:
    std::uint64_t lanes_[25];
    int rate_;      // bytes of the state that take input or give output
    int position_;  // among them
    std::uint8_t padding_;
};

// Any length of output: Final may be asked for more than the usual 32 or 64 bytes.
class Shake : public Sha3 {
public:
    // 128 or 256 bits.
    explicit Shake(int strength = 256) : Sha3(200 - strength / 4, 0x1f) {}
};
