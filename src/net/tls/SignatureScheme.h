// The ways in which handshakes are signed: the schemes of TLS 1.3, and the pairs of a hash byte and
// a signature byte of TLS 1.2, which share one range of ids.
#pragma once

#include <cstdint>
#include <string_view>

#include "crypto/publickey/curves/CurveId.h"
#include "net/tls/TlsCipherSuite.h"

enum class SignatureKind { RsaPkcs1, RsaPss, Dsa, Ecdsa, EdDsa };

struct SignatureScheme {
    std::uint16_t id;  // 0 for the one form that has none, MD5 and SHA-1 with RSA
    SignatureKind kind;
    TlsHash hash;                      // EdDSA takes the message itself
    std::string_view name = {};        // in "TLS13SignatureAlgorithms"; empty for the other pairs
    CurveId curve = CurveId::Unknown;  // ECDSA is bound to it only in TLS 1.3
};

// All give null for what they don't know. Names may be in any letter case.
const SignatureScheme* FindSignatureScheme(std::uint16_t id);
const SignatureScheme* FindSignatureScheme(SignatureKind kind, TlsHash hash);
const SignatureScheme* SignatureSchemeFromName(std::string_view name);
