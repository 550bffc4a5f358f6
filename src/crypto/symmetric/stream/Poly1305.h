// The Poly1305 authenticator (RFC 8439). A key serves one message.
#pragma once

#include <cstddef>
#include <cstdint>

// The sum so far modulo 2^130 - 5, not fully reduced, and the clamped first half of the key.
struct Poly1305State {
    std::uint64_t sum[3];
    std::uint64_t r[2];
};

class Poly1305 {
public:
    static constexpr int kTagLength = 16;

    void SetKey(const std::uint8_t* key);  // 32 bytes
    void Update(const std::uint8_t* data, std::size_t length);
    // Takes in zeros up to the next multiple of 16.
    void Pad();
    void Finish(std::uint8_t* tag);

private:
    Poly1305State state_;
    std::uint64_t s_[2];
    std::uint8_t rest_[16];
    std::size_t restLength_;
};

// Multiplies the sum by r; the kernels make their powers of r with it.
void MultiplyPoly1305(Poly1305State& state);

// Whole blocks of 16 bytes, in all forms; cpu.h chooses one.
void Poly1305Blocks(Poly1305State& state, const std::uint8_t* data, std::size_t count);
#if defined(__x86_64__)
void Poly1305BlocksAvx2(Poly1305State& state, const std::uint8_t* data, std::size_t count);
void Poly1305BlocksIfma(Poly1305State& state, const std::uint8_t* data, std::size_t count);
#endif
