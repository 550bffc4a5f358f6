/*
 * Converts keys and signatures of the NIST curves between their parts and flat layouts of fixed
 * width. Building and reading a blob mirror each other: a header of eight bytes, then numbers that
 * each fill the curve's key length. The signature functions work on a buffer of their own and
 * assign the result last, so input and output may share memory. The name functions are lookups by
 * index.
 */
#include "crypto/publickey/ec/EccBlob.h"

#include <span>

#include "crypto/publickey/DerIntegers.h"

namespace {

constexpr std::size_t kHeaderLength = 8, kKindIndex = 3;

// The padded copy is a SecretString because the private number D passes through here too.
int AppendPadded(std::string_view number, int width, ByteString& out) {
    SecretString padded;
    RETURN_IF_ERROR(LeftPadBytes(number, width, padded));
    return out.AppendString(padded);
}

std::u16string_view NameAt(std::span<const std::u16string_view> names, int index) {
    return index >= 0 && index < std::ssize(names) ? names[static_cast<std::size_t>(index)] : u"";
}

}  // namespace

int BuildEccBlob(const EcKeyParts& key, bool includePrivate, bool forSigning, ByteString& out) {
    if (!IsPrimeCurve(key.curveId)) {
        return kNoEccBlobCurve;
    }
    const int width = CurveKeyLength(key.curveId);
    // Odd digits mark public keys, even ones private keys.
    const int kind = '1' + 2 * static_cast<int>(key.curveId) + (includePrivate ? 1 : 0);
    // With P256 counted as 0, its digits are '1' for public and '2' for private keys; P521 has '5'
    // and '6'. Bytes left out here are zero, which completes the 32-bit length: 66 becomes 66, 0,
    // 0, 0.
    const char header[kHeaderLength] = {'E', 'C', forSigning ? 'S' : 'K', static_cast<char>(kind),
                                        static_cast<char>(width)};
    RETURN_IF_ERROR(out.Reserve(static_cast<int>(kHeaderLength) + 3 * width));
    RETURN_IF_ERROR(out.Assign(header, kHeaderLength));
    RETURN_IF_ERROR(AppendPadded(key.X.View(), width, out));
    RETURN_IF_ERROR(AppendPadded(key.Y.View(), width, out));
    return includePrivate ? AppendPadded(key.D.View(), width, out) : 0;
}

int ReadEccBlob(std::string_view blob, EcKeyParts& out) {
    if (blob.size() < kHeaderLength) {
        return kBadEccBlob;
    }
    // The parity must be known before the length can choose a curve: 96 bytes of numbers are three
    // of 32 for a private P-256 key, but two of 48 for a public P-384 key.
    const bool isPrivate = blob[kKindIndex] % 2 == 0;
    const std::size_t count = isPrivate ? 3 : 2;
    const std::string_view numbers = blob.substr(kHeaderLength);
    for (const CurveId curve : {CurveId::P256, CurveId::P384, CurveId::P521}) {
        const auto width = static_cast<std::size_t>(CurveKeyLength(curve));
        if (numbers.size() != count * width) {
            continue;
        }
        // This wipes the old parts before the new ones are read, so `blob` must not point into
        // `out`.
        out.Clear();
        out.curveId = curve;
        RETURN_IF_ERROR(out.X.Assign(numbers.substr(0, width)));
        RETURN_IF_ERROR(out.Y.Assign(numbers.substr(width, width)));
        return isPrivate ? out.D.Assign(numbers.substr(2 * width)) : 0;
    }
    return kBadEccBlob;
}

int SignatureDerToRaw(std::string_view der, CurveId curve, ByteString& out) {
    std::string_view r, s;
    if (!DerReadIntegerPair(der, r, s)) {
        return 0;
    }
    ByteString raw;
    RETURN_IF_ERROR(AppendPadded(r, CurveKeyLength(curve), raw));
    RETURN_IF_ERROR(AppendPadded(s, CurveKeyLength(curve), raw));
    return out.AssignString(raw);
}

int SignatureRawToDer(std::string_view raw, ByteString& out) {
    const std::size_t half = raw.size() / 2;
    ByteString der;
    RETURN_IF_ERROR(DerWriteIntegerPair(raw.substr(0, half), raw.substr(half, half), der));
    return out.AssignString(der);
}

std::u16string_view CngHashAlgorithmName(int id) {
    // The position is the id, so entries must keep their order. Several ids share a name, as 0 and
    // 7 do with SHA1, so a name can't be turned back into an id.
    static constexpr std::u16string_view kNames[] = {u"SHA1",   u"SHA256", u"SHA384", u"SHA512",
                                                     u"MD2",    u"MD4",    u"MD5",    u"SHA1",
                                                     u"SHA256", u"SHA384", u"SHA512", u"MD5"};
    return NameAt(kNames, id);
}

std::u16string_view CngKdfName(int id) {
    static constexpr std::u16string_view kNames[] = {u"HASH", u"HMAC", u"TLS_PRF"};
    return NameAt(kNames, id);
}

// Relies on the prime curves being the first three values of CurveId, in this order; other curves
// fall outside the table.
std::u16string_view CngCurveAlgorithmName(const EcKeyParts& key) {
    static constexpr std::u16string_view kNames[] = {u"ECDSA_P256", u"ECDSA_P384", u"ECDSA_P521"};
    return NameAt(kNames, static_cast<int>(key.curveId));
}
