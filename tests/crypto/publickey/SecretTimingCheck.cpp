// Run under valgrind: private keys count as undefined memory, so it reports every branch and every
// index that depends on them. Only the portable kernels are checked; the others do the same steps.
#include <valgrind/memcheck.h>

#include <cstdlib>

#include "crypto/publickey/bignum/Montgomery.h"
#include "crypto/publickey/curves/PrimeCurve.h"
#include "crypto/publickey/edwards/Ed25519Group.h"
#include "crypto/publickey/edwards/Ed448.h"
#include "crypto/publickey/edwards/Ed448Group.h"
#include "crypto/publickey/rsa/RsaKey.h"
#include "crypto/publickey/rsa/RsaPadding.h"
#include "crypto/publickey/rsa/RsaPrimes.h"
#include "crypto/symmetric/ConstantTime.h"
#include "crypto/symmetric/cpu.h"
#include "crypto/symmetric/stream/Poly1305.h"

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

// Premaster secrets and content keys.
void CheckTransportedKeys() {
    SecretString block;
    if (block.Resize(128) != 0) {
        std::abort();
    }
    Hide(block.Data(), 128);
    std::uint8_t secret[RsaKey::kPremasterLength] = {};
    for (const std::size_t length : {5, 16, 24, 32, 48}) {
        (void)TakePkcs1Message(block, ~Limb{0}, {secret, length});
    }
}

// The right tag of a message is secret as long as others guess.
void CheckTag() {
    Poly1305 authenticator;
    std::uint8_t key[32] = {1, 2, 3}, tag[Poly1305::kTagLength];
    const std::uint8_t guess[sizeof tag] = {};
    Hide(key, sizeof key);
    authenticator.SetKey(key);
    authenticator.Update(guess, sizeof guess);
    authenticator.Finish(tag);
    bool isRight = EqualConstantTime(tag, guess, sizeof tag);
    VALGRIND_MAKE_MEM_DEFINED(&isRight, sizeof isRight);
    if (isRight) {
        std::abort();
    }
}

// What leaves these functions, signatures and points, is public, but valgrind can't know that.
void CheckPrimeCurve(CurveId id) {
    const PrimeCurve& curve = *PrimeCurve::Find(id);
    PrimeCurve::SecretNumber privateKey, once;
    PrimeCurve::Signature signature;
    PrimeCurve::Point point;
    curve.DrawScalar(privateKey);
    curve.DrawScalar(once);
    Hide(&privateKey, sizeof privateKey);
    Hide(&once, sizeof once);
    (void)curve.Sign(signature, {1, 2, 3}, privateKey, once);
    (void)curve.Multiply(point, curve.Base(), privateKey);
}

void CheckEdwardsCurves() {
    Ed25519Scalar scalar = {0x1234567890ABCDEF, 2, 3, 4};
    Ed448Scalar longScalar = {0x1234567890ABCDEF, 2, 3, 4, 5, 6, 7};
    std::uint8_t bytes[57];
    (void)Ed25519Point::MultiplyBase(scalar);  // makes the table
    (void)Ed448Point::MultiplyBase(longScalar);
    Hide(&scalar, sizeof scalar);
    Hide(&longScalar, sizeof longScalar);
    Ed25519Point::MultiplyBase(scalar).Encode(bytes);
    Ed448Point::MultiplyBase(longScalar).Encode(bytes);
}

// The same secret scalar through both ladders, and the whole way of a signature.
void CheckOctetCurves() {
    SecretString secret;
    if (secret.Resize(57) != 0) {
        std::abort();
    }
    const std::string peer(57, '\x21');
    ByteString out;
    Hide(secret.Data(), 57);
    const std::string_view key = secret.View();
    (void)X25519(key.substr(0, 32), peer.substr(0, 32), out);
    (void)X448(key.substr(0, 56), peer.substr(0, 56), out);
    (void)Ed25519Sign("message", peer.substr(0, 32), key.substr(0, 32), out);
    (void)Ed448Sign("message", "", peer, key, out);
}

}  // namespace

int main() {
    LimitCpu(CpuLimit::Portable);
    CheckRsa();
    CheckTransportedKeys();
    CheckTag();
    CheckPrimeCurve(CurveId::P256);
    CheckPrimeCurve(CurveId::P384);
    CheckPrimeCurve(CurveId::P521);
    CheckEdwardsCurves();
    CheckOctetCurves();
}
