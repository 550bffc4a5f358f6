// Chooses the kernels that the processor runs best, once per process.
//
// A kernel is the inner loop of a hash or cipher. Each has a portable form, and faster ones that
// are compiled for certain instructions with __attribute__((target)); the rest of the library is
// built for any processor. To add one: a pointer in CpuKernels, its portable form in
// kPortableKernels, and a line in SelectKernels (cpu.cpp) for every faster form.
#pragma once

#include <cstddef>
#include <cstdint>

struct AesSchedule;
struct GcmKey;
struct GcmState;
struct Poly1305State;

// Groups of instructions, each with whatever its kernels use besides; false where the system does
// not save the registers.
struct CpuFeatures {
    bool sha = false;     // SHA-1 and SHA-256, SSSE3, SSE4.1
    bool aes = false;     // AES, PCLMULQDQ, SSSE3, SSE4.1
    bool avx2 = false;    // AVX2, BMI1, BMI2
    bool adx = false;     // ADX, BMI2
    bool avx512 = false;  // AVX-512 F, BW, DQ, VL, and all of avx2
    bool vaes = false;    // VAES and VPCLMULQDQ, with avx512 and aes
    bool ifma = false;    // AVX-512 IFMA, with avx512
};

struct CpuKernels {
    // Each takes `count` whole blocks into the state.
    void (*sha1Blocks)(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
    void (*sha256Blocks)(std::uint32_t* state, const std::uint8_t* data, std::size_t count);
    void (*sha512Blocks)(std::uint64_t* state, const std::uint8_t* data, std::size_t count);
    void (*poly1305Blocks)(Poly1305State& state, const std::uint8_t* data, std::size_t count);
    void (*gcmHash)(const GcmKey& key, std::uint8_t* hash, const std::uint8_t* data,
                    std::size_t count);

    // Each passes `count` whole blocks from in to out, which may be the same.
    void (*aesEncryptBlocks)(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                             std::size_t count);
    void (*aesDecryptBlocks)(const AesSchedule& schedule, const std::uint8_t* in, std::uint8_t* out,
                             std::size_t count);
    void (*aesEncryptChain)(const AesSchedule& schedule, const std::uint8_t* previous,
                            const std::uint8_t* in, std::uint8_t* out, std::size_t count);
    void (*aesCryptCounters)(const AesSchedule& schedule, std::uint8_t* counter,
                             const std::uint8_t* in, std::uint8_t* out, std::size_t count);
    void (*gcmEncrypt)(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                       std::uint8_t* out, std::size_t count);
    void (*gcmDecrypt)(const GcmKey& key, GcmState& state, const std::uint8_t* in,
                       std::uint8_t* out, std::size_t count);
    void (*chaCha20Blocks)(std::uint32_t* state, const std::uint8_t* in, std::uint8_t* out,
                           std::size_t count);

    std::uint32_t (*aesSubstituteWord)(std::uint32_t word);
};

const CpuFeatures& Cpu();
const CpuKernels& Kernels();

// Makes Cpu() and Kernels() answer as on a lesser processor, so that tests reach every kernel. Call
// it only while no other thread is at work and no hash or cipher is under way.
enum class CpuLimit { None, NoAvx512, Portable, Count };
void LimitCpu(CpuLimit limit);
