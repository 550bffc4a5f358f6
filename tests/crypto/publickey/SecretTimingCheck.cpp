// Run under valgrind: private keys count as undefined memory, so it reports every branch and every
// index that depends on them. Only the portable kernels are checked; the others do the same steps.
#include <valgrind/memcheck.h>

#include <cstdlib>

#include "crypto/publickey/Montgomery.h"
#include "crypto/publickey/RsaKey.h"
#include "crypto/publickey/RsaPadding.h"
#include "crypto/publickey/RsaPrimes.h"
#include "crypto/symmetric/cpu.h"

namespace {

void Hide(const void* secret, std::size_t size) {
    VALGRIND_MAKE_MEM_UNDEFINED(secret, size);
}

void CheckRsa() {
    RsaKey key;
    RsaKeyParts parts;
    if (key.SetKeyBits(512) != 0 || key.Generate(true, parts) != 0) {
        std::abort();
    }
    const LimbVector message(8, 0x1234567890ABCDEF);
    LimbVector power(8);
    for (SecretString* part : {&parts.P, &parts.Q, &parts.DP, &parts.DQ, &parts.InverseQ}) {
        Hide(part->Data(), static_cast<std::size_t>(part->Length()));
    }
    PowerThroughPrimes(parts, message, power);

    // The way without the primes.
    LimbVector modulus(8), exponent(8, 0x1234567890ABCDEF);
    LimbsFromBytes(modulus.data(), 8, parts.N.Bytes(), 64);
    Hide(exponent.data(), 64);
    const Montgomery arithmetic(modulus.data(), 8, Montgomery::Modulus::Public);
    arithmetic.Exp(power.data(), message.data(), exponent.data(), 8);
}

void CheckPremasterSecret() {
    SecretString block;
    if (block.Resize(128) != 0) {
        std::abort();
    }
    Hide(block.Data(), 128);
    (void)IsPkcs1Message(block, RsaKey::kPremasterLength);
}

}  // namespace

int main() {
    LimitCpu(CpuLimit::Portable);
    CheckRsa();
    CheckPremasterSecret();
}
