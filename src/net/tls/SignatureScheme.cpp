/*
 * Finds how a handshake is signed, by id, by kind and hash, or by name. The three lookups share
 * one search over one fixed table, so a result points into static storage and stays valid for the
 * life of the program.
 */
#include "net/tls/SignatureScheme.h"

#include <algorithm>
#include <iterator>

#include "runtime/text/TextHelpers.h"

namespace {

using enum SignatureKind;

// Ids below 0x0800 read as a hash byte and a signature byte: 0x0401 is 4 for SHA-256 and 1 for
// RSA.
constexpr SignatureScheme kSchemes[] = {
    {0, RsaPkcs1, TlsHash::Md5Sha1},
    {0x0101, RsaPkcs1, TlsHash::Md5},
    {0x0201, RsaPkcs1, TlsHash::Sha1},
    {0x0301, RsaPkcs1, TlsHash::Sha224},
    {0x0401, RsaPkcs1, TlsHash::Sha256, "rsa_pkcs1_sha256"},
    {0x0501, RsaPkcs1, TlsHash::Sha384, "rsa_pkcs1_sha384"},
    {0x0601, RsaPkcs1, TlsHash::Sha512, "rsa_pkcs1_sha512"},
    {0x0102, Dsa, TlsHash::Md5},
    {0x0202, Dsa, TlsHash::Sha1},
    {0x0302, Dsa, TlsHash::Sha224},
    {0x0402, Dsa, TlsHash::Sha256},
    {0x0502, Dsa, TlsHash::Sha384},
    {0x0602, Dsa, TlsHash::Sha512},
    {0x0103, Ecdsa, TlsHash::Md5},
    {0x0203, Ecdsa, TlsHash::Sha1},
    {0x0303, Ecdsa, TlsHash::Sha224},
    {0x0403, Ecdsa, TlsHash::Sha256, "ecdsa_secp256r1_sha256", CurveId::P256},
    {0x0503, Ecdsa, TlsHash::Sha384, "ecdsa_secp384r1_sha384", CurveId::P384},
    {0x0603, Ecdsa, TlsHash::Sha512, "ecdsa_secp521r1_sha512", CurveId::P521},
    {0x0804, RsaPss, TlsHash::Sha256, "rsa_pss_sha256"},
    {0x0805, RsaPss, TlsHash::Sha384, "rsa_pss_sha384"},
    {0x0806, RsaPss, TlsHash::Sha512, "rsa_pss_sha512"},
    {0x0807, EdDsa, TlsHash::Sha512, "ed25519", CurveId::Ed25519},
    {0x0808, EdDsa, TlsHash::Sha512, "ed448", CurveId::Ed448},
};

template <class Test>
const SignatureScheme* FindIf(Test test) {
    const SignatureScheme* scheme = std::find_if(std::begin(kSchemes), std::end(kSchemes), test);
    return scheme == std::end(kSchemes) ? nullptr : scheme;
}

}  // namespace

const SignatureScheme* FindSignatureScheme(std::uint16_t id) {
    // Id 0 marks the row of MD5 with SHA-1, which only the lookup by kind and hash may find.
    return FindIf([=](const SignatureScheme& scheme) { return id != 0 && scheme.id == id; });
}

const SignatureScheme* FindSignatureScheme(SignatureKind kind, TlsHash hash) {
    // The first row wins: EdDSA with SHA-512 gives 0x0807, so Ed448 can be reached only by its id
    // or name.
    return FindIf(
        [=](const SignatureScheme& scheme) { return scheme.kind == kind && scheme.hash == hash; });
}

const SignatureScheme* SignatureSchemeFromName(std::string_view name) {
    return FindIf([=](const SignatureScheme& scheme) {
        // Without this test an empty name would match the first row that has none.
        return !name.empty() && EqualsNoCase(scheme.name, name);
    });
}
