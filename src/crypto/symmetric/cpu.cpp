/*
 * Asks the processor once which instruction groups it has and prepares one table of function
 * pointers per CpuLimit. ReadFeatures combines CPUID with the register sets that the system saves;
 * SelectKernels starts from the portable table and replaces entries group by group. Cpu() and
 * Kernels() both read through Current(), and LimitCpu changes only which of the prepared entries
 * that returns.
 */
#include "crypto/symmetric/cpu.h"

#include <atomic>
#include <initializer_list>

#include "crypto/symmetric/aes/Aes.h"
#include "crypto/symmetric/aes/Gcm.h"
#include "crypto/symmetric/hash/ShaBlocks.h"
#include "crypto/symmetric/stream/ChaCha20.h"
#include "crypto/symmetric/stream/Poly1305.h"

#if defined(__x86_64__)
#include <cpuid.h>
#endif

namespace {

constexpr CpuKernels kPortableKernels = {
    .sha1Blocks = Sha1Blocks,
    .sha256Blocks = Sha256Blocks,
    .sha512Blocks = Sha512Blocks,
    .poly1305Blocks = Poly1305Blocks,
    .gcmHash = GcmHash,
    .aesEncryptBlocks = AesEncryptBlocks,
    .aesDecryptBlocks = AesDecryptBlocks,
    .aesEncryptChain = AesEncryptChain,
    .aesCryptCounters = AesCryptCounters,
    .gcmEncrypt = GcmEncrypt,
    .gcmDecrypt = GcmDecrypt,
    .chaCha20Blocks = ChaCha20Blocks,
    .aesSubstituteWord = AesSubstituteWord,
};

#if defined(__x86_64__)

constexpr bool HasAll(std::uint32_t word, std::initializer_list<int> bits) {
    for (const int bit : bits) {
        if ((word >> bit & 1) == 0) {
            return false;
        }
    }
    return true;
}

// The register sets that the system saves when it switches threads.
std::uint32_t SavedRegisters() {
    std::uint32_t low, high;
    // XGETBV with index 0 reads XCR0. It faults unless the system has enabled XSAVE, so the
    // OSXSAVE bit must be checked before this is called.
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return low;
}

CpuFeatures ReadFeatures() {
    std::uint32_t a, b, c, d;
    if (__get_cpuid(1, &a, &b, &c, &d) == 0) {
        return {};
    }
    const bool sse = HasAll(c, {9, 19});  // SSSE3, SSE4.1
    const bool aes = sse && HasAll(c, {1, 25});
    // Bits 27 and 28 are OSXSAVE and AVX. This must precede the query of leaf 7, which overwrites
    // c. A zero here rules out avx2 and, through it, avx512, vaes and ifma.
    const std::uint32_t saved = HasAll(c, {27, 28}) ? SavedRegisters() : 0;
    if (__get_cpuid_count(7, 0, &a, &b, &c, &d) == 0) {
        return {.aes = aes};
    }
    CpuFeatures cpu;
    cpu.aes = aes;
    cpu.sha = sse && HasAll(b, {29});
    cpu.adx = HasAll(b, {8, 19});
    // Bits 1 and 2 of XCR0 are the SSE and AVX state; AVX-512 also needs 5 to 7, the mask
    // registers and the rest of the ZMM state.
    cpu.avx2 = HasAll(saved, {1, 2}) && HasAll(b, {3, 5, 8});
    cpu.avx512 = cpu.avx2 && HasAll(saved, {5, 6, 7}) && HasAll(b, {16, 17, 30, 31});
    cpu.vaes = cpu.avx512 && aes && HasAll(c, {9, 10});
    cpu.ifma = cpu.avx512 && HasAll(b, {21});
    return cpu;
}

// Later groups overwrite earlier ones, so the order runs from the lesser to the better form: with
// ifma, poly1305Blocks is set by avx2 first and then replaced. Entries that a group does not name
// keep their earlier choice; with vaes, gcmHash and aesEncryptChain stay the Ni forms.
CpuKernels SelectKernels(const CpuFeatures& cpu) {
    CpuKernels kernels = kPortableKernels;
    if (cpu.sha) {
        kernels.sha1Blocks = Sha1BlocksShaNi;
        kernels.sha256Blocks = Sha256BlocksShaNi;
    }
    if (cpu.aes) {
        kernels.gcmHash = GcmHashNi;
        kernels.aesEncryptBlocks = AesEncryptBlocksNi;
        kernels.aesDecryptBlocks = AesDecryptBlocksNi;
        kernels.aesEncryptChain = AesEncryptChainNi;
        kernels.aesCryptCounters = AesCryptCountersNi;
        kernels.gcmEncrypt = GcmEncryptNi;
        kernels.gcmDecrypt = GcmDecryptNi;
        kernels.aesSubstituteWord = AesSubstituteWordNi;
    }
    if (cpu.avx2) {
        kernels.sha512Blocks = Sha512BlocksAvx2;
        kernels.poly1305Blocks = Poly1305BlocksAvx2;
        kernels.chaCha20Blocks = ChaCha20BlocksAvx2;
    }
    if (cpu.avx512) {
        kernels.sha512Blocks = Sha512BlocksAvx512;
        kernels.chaCha20Blocks = ChaCha20BlocksAvx512;
    }
    if (cpu.ifma) {
        kernels.poly1305Blocks = Poly1305BlocksIfma;
    }
    if (cpu.vaes) {
        kernels.aesEncryptBlocks = AesEncryptBlocksVaes;
        kernels.aesDecryptBlocks = AesDecryptBlocksVaes;
        kernels.aesCryptCounters = AesCryptCountersVaes;
        kernels.gcmEncrypt = GcmEncryptVaes;
        kernels.gcmDecrypt = GcmDecryptVaes;
    }
    return kernels;
}

#else

CpuFeatures ReadFeatures() {
    return {};
}
CpuKernels SelectKernels(const CpuFeatures&) {
    return kPortableKernels;
}

#endif

struct Processor {
    explicit Processor(const CpuFeatures& available)
        : features(available), kernels(SelectKernels(available)) {}

    CpuFeatures features;
    CpuKernels kernels;
};

// vaes and ifma must go too, because SelectKernels tests them without looking at avx512 again.
CpuFeatures WithoutAvx512(CpuFeatures cpu) {
    cpu.avx512 = cpu.vaes = cpu.ifma = false;
    return cpu;
}

std::atomic<CpuLimit> currentLimit{CpuLimit::None};

// The limit is the index, so NoAvx512 (1) gives the second entry; it must be below Count. The
// tables are built on the first call and never change, which is why a relaxed load of the index is
// enough.
const Processor& Current() {
    static const CpuFeatures features = ReadFeatures();
    static const Processor processors[] = {
        // in the order of CpuLimit
        Processor(features), Processor(WithoutAvx512(features)), Processor(CpuFeatures{})};
    static_assert(std::size(processors) == static_cast<std::size_t>(CpuLimit::Count));
    return processors[static_cast<int>(currentLimit.load(std::memory_order_relaxed))];
}

}  // namespace

const CpuFeatures& Cpu() {
    return Current().features;
}

const CpuKernels& Kernels() {
    return Current().kernels;
}

void LimitCpu(CpuLimit limit) {
    currentLimit.store(limit, std::memory_order_relaxed);
}
