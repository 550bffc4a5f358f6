// The parts of keys as they travel between key files, certificates, protocols and the objects that
// sign and encrypt: unsigned big-endian numbers, or strings of octets. An empty string means that
// the part is missing.
//
// Every part is wiped when it is replaced or released. Copies can fail for lack of memory, and then
// they are incomplete.
#pragma once

#include "crypto/publickey/curves/CurveId.h"
#include "runtime/SecretString.h"

// The families of key objects, in the numbering of the size table.
enum class KeyFamily { Rsa = 0, Dsa = 1, DiffieHellman = 2, EllipticCurve = 3, Count };

// Whether keys of the family may have so many bits.
bool IsKeySizeAllowed(KeyFamily family, int bits);

// `bytes` as exactly `width` bytes: zero bytes come and go at the front. 200 without memory; bytes
// other than zero are never dropped, and then the text keeps its significant bytes.
[[nodiscard]] int LeftPadBytes(std::string_view bytes, int width, ByteString& out);

// The text without the zero bytes at its front.
std::string_view SignificantBytes(std::string_view number);

struct RsaKeyParts {
    SecretString E, N, P, Q, DP, DQ, InverseQ, D;

    void Clear();
    [[nodiscard]] int CopyFrom(const RsaKeyParts& other);
    void ClearPrivateParts();
    bool HasPrivateKey() const;
    // To the nearest multiple of 8, so that a zero byte in front doesn't count.
    int ModulusByteLength() const { return (N.Length() + 4) / 8 * 8; }
    // Gives modulus and private parts the widths that formats with fixed fields ask for.
    [[nodiscard]] int PadToModulusLength();
    // Computes those of DP, DQ and InverseQ that are missing, if D, P and Q are there.
    [[nodiscard]] int CompleteCrtParts();
};

struct DsaKeyParts {
    SecretString P, Q, G, Y, J, X;

    void Clear();
    [[nodiscard]] int CopyFrom(const DsaKeyParts& other);
    bool HasPublicKey() const;
    bool HasPrivateKey() const;
    // Gives every part but J the width of its parameter set.
    [[nodiscard]] int PadToSize();
    // Computes Y if it is missing and X is there.
    [[nodiscard]] int DerivePublicKey();
};

struct EcKeyParts {
    static constexpr int kBadCurveOrKey = 1401;
    static constexpr int kNoGeneration = 1410;  // for this curve id
    static constexpr int kNoPrivateScalar = 0x81000;

    SecretString D, X, Y;  // of the prime curves
    CurveId curveId = CurveId::P256;
    SecretString PublicOctets, PrivateOctets;  // of the Edwards and Montgomery curves

    void Clear();
    [[nodiscard]] int CopyFrom(const EcKeyParts& other, bool withPrivate);
    [[nodiscard]] int CopyAll(const EcKeyParts& other) { return CopyFrom(other, true); }
    void ClearPrivateParts();
    bool HasPublicKey() const;
    bool HasPrivateKey() const;
    // -1 for an identifier that stands for no curve here; the id is unknown then.
    [[nodiscard]] int SetCurveByOid(std::string_view oid);

    // Whether there is a key, of the right length; `full` checks its numbers as well, and that the
    // public part belongs to the private one.
    bool Check(bool full) const;
    // Replaces all parts by a new key.
    [[nodiscard]] int GenerateKey(CurveId curve);
    // Computes the public part if only the private one is there.
    [[nodiscard]] int DerivePublicKey();

    // The point of a prime curve as octets (SEC 1), which may be compressed.
    [[nodiscard]] int EncodePublicPoint(bool compressed, ByteString& out) const;
    [[nodiscard]] int DecodePublicPoint(std::string_view octets);

private:
    bool CheckNumbers() const;
    bool CheckOctets(bool full) const;
    int DerivePublicPoint();
    int DerivePublicOctets(ByteString& out) const;
};
