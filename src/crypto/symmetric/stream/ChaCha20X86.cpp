// ChaCha20 with the vectors of x86-64 processors. A vector holds one row of the state for as many
// blocks as it has lanes of 128 bits, and several such sets are in flight. Vectors pass by
// reference, since functions without a target attribute cannot pass them otherwise; all is inlined
// into one that has it.
#if defined(__x86_64__)

#include <cstring>
#include <utility>

#include "crypto/symmetric/stream/ChaCha20.h"

namespace {

template <int kLanes>
struct ChaChaVector;
template <>
struct ChaChaVector<2> {
    using Words = std::uint32_t __attribute__((vector_size(32)));
    using Bytes = std::uint8_t __attribute__((vector_size(32)));
};
template <>
struct ChaChaVector<4> {
    using Words = std::uint32_t __attribute__((vector_size(64)));
    using Bytes = std::uint8_t __attribute__((vector_size(64)));
};

// Moves the elements of every group of four down by that many places.
template <int kPlaces, class Vector, int... kIndex>
[[gnu::always_inline]] inline void TurnFours(Vector& x, std::integer_sequence<int, kIndex...>) {
    x = __builtin_shufflevector(x, x, ((kIndex & ~3) + ((kIndex + kPlaces) & 3))...);
}

template <int kLanes, int kBits>
[[gnu::always_inline]] inline void RotateLeft(typename ChaChaVector<kLanes>::Words& x) {
    // AVX-512 has rotations; AVX2 moves bytes faster than it shifts twice.
    if constexpr (kLanes == 2 && kBits % 8 == 0) {
        auto bytes = reinterpret_cast<typename ChaChaVector<kLanes>::Bytes>(x);
        TurnFours<4 - kBits / 8>(bytes, std::make_integer_sequence<int, 16 * kLanes>());
        x = reinterpret_cast<typename ChaChaVector<kLanes>::Words>(bytes);
    } else {
        x = x << kBits | x >> (32 - kBits);
    }
}

template <int kLanes, int kSets>
struct ChaChaRows {
    using Words = typename ChaChaVector<kLanes>::Words;

    template <int kBits>
    [[gnu::always_inline]] void Step(Words (&sum)[kSets], Words (&added)[kSets],
                                     Words (&mixed)[kSets]) {
        for (int i = 0; i < kSets; i++) {
            sum[i] += added[i];
            mixed[i] ^= sum[i];
            RotateLeft<kLanes, kBits>(mixed[i]);
        }
    }

    [[gnu::always_inline]] void Round() {
        Step<16>(a, b, d);
        Step<12>(c, d, b);
        Step<8>(a, b, d);
        Step<7>(c, d, b);
    }

    // Brings the diagonals into the columns, or back.
    template <int kFirst>
    [[gnu::always_inline]] void Turn() {
        for (int i = 0; i < kSets; i++) {
            TurnFours<kFirst>(b[i], std::make_integer_sequence<int, 4 * kLanes>());
            TurnFours<2>(c[i], std::make_integer_sequence<int, 4 * kLanes>());
            TurnFours<4 - kFirst>(d[i], std::make_integer_sequence<int, 4 * kLanes>());
        }
    }

    Words a[kSets], b[kSets], c[kSets], d[kSets];
};

template <int kLanes>
[[gnu::always_inline]] inline void Repeat(const std::uint32_t* row,
                                          typename ChaChaVector<kLanes>::Words& x) {
    for (int i = 0; i < 4 * kLanes; i++) {
        x[i] = row[i & 3];
    }
}

// XORs the blocks of one set into the data.
template <int kLanes>
[[gnu::always_inline]] inline void Output(const typename ChaChaVector<kLanes>::Words (&rows)[4],
                                          const std::uint8_t* in, std::uint8_t* out) {
    using Row = std::uint32_t __attribute__((vector_size(16)));
    for (int lane = 0; lane < kLanes; lane++) {
        for (int row = 0; row < 4; row++) {
            Row data, keystream;
            std::memcpy(&data, in + 64 * lane + 16 * row, sizeof data);
            std::memcpy(&keystream, reinterpret_cast<const char*>(&rows[row]) + 16 * lane,
                        sizeof keystream);
            data ^= keystream;
            std::memcpy(out + 64 * lane + 16 * row, &data, sizeof data);
        }
    }
}

// Moves on behind what it has done; less than a group is left.
template <int kLanes, int kSets>
[[gnu::always_inline]] inline void CryptGroups(std::uint32_t* state, const std::uint8_t*& in,
                                               std::uint8_t*& out, std::size_t& count) {
    using Words = typename ChaChaVector<kLanes>::Words;
    constexpr int kGroup = kLanes * kSets;
    Words a = {}, b = {}, c = {}, d = {};
    Words numbers[kSets] = {};  // of the blocks within a group
    Repeat<kLanes>(state, a);
    Repeat<kLanes>(state + 4, b);
    Repeat<kLanes>(state + 8, c);
    for (int i = 0; i < kGroup; i++) {
        numbers[i / kLanes][4 * (i % kLanes)] = static_cast<std::uint32_t>(i);
    }
    for (; count >= kGroup; count -= kGroup, in += 64 * kGroup, out += 64 * kGroup) {
        Repeat<kLanes>(state + 12, d);
        ChaChaRows<kLanes, kSets> rows;
        for (int i = 0; i < kSets; i++) {
            rows.a[i] = a;
            rows.b[i] = b;
            rows.c[i] = c;
            rows.d[i] = d + numbers[i];
        }
        for (int i = 0; i < 10; i++) {
            rows.Round();
            rows.template Turn<1>();
            rows.Round();
            rows.template Turn<3>();
        }
        for (int i = 0; i < kSets; i++) {
            const Words sums[4] = {rows.a[i] + a, rows.b[i] + b, rows.c[i] + c,
                                   rows.d[i] + d + numbers[i]};
            Output<kLanes>(sums, in + 64 * kLanes * i, out + 64 * kLanes * i);
        }
        state[12] += kGroup;
    }
}

}  // namespace

__attribute__((target("avx2"))) void ChaCha20BlocksAvx2(std::uint32_t* state,
                                                        const std::uint8_t* in, std::uint8_t* out,
                                                        std::size_t count) {
    CryptGroups<2, 4>(state, in, out, count);
    CryptGroups<2, 1>(state, in, out, count);
    ChaCha20Blocks(state, in, out, count);
}

__attribute__((target("avx512f,avx512bw,avx512dq,avx512vl"))) void ChaCha20BlocksAvx512(
    std::uint32_t* state, const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
    CryptGroups<4, 4>(state, in, out, count);
    CryptGroups<4, 1>(state, in, out, count);
    ChaCha20Blocks(state, in, out, count);
}

#endif
