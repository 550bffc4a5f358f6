#include "auth/ChannelBindings.h"

#include "auth/AuthText.h"
#include "crypto/symmetric/hash/HashObject.h"
#include "pki/asn1/AlgorithmIdentifier.h"

namespace {

// The hash of the certificate's signature; SHA-256 in place of MD5, SHA-1 and what names no hash.
int ChooseHash(std::string_view certificate, ByteString& name) {
    DerReader fields;
    RETURN_IF_ERROR(DerReader(certificate).Enter(DerTag::kSequence, fields));
    RETURN_IF_ERROR(fields.Skip());
    AlgorithmIdentifier algorithm;
    RETURN_IF_ERROR(algorithm.Read(fields));
    if (algorithm.oid.Equals(Oid::kRsassaPss)) {
        RsassaPssParams parameters;
        RETURN_IF_ERROR(ParseRsassaPssParams(algorithm.parameters.View(), parameters));
        RETURN_IF_ERROR(algorithm.CopyFrom(parameters.hashAlgorithm));
    }
    const std::string_view hash = SignatureOidToHashName(algorithm.oid.View());
    constexpr int kSha1Length = 20;
    return name.Assign(HashDigestLength(FindHashAlgorithmId(hash)) > kSha1Length ? hash : "SHA256");
}

}  // namespace

int MakeEndPointBindings(std::string_view certificate, ByteString& bindings) {
    ByteString hashName, digest;
    RETURN_IF_ERROR(ChooseHash(certificate, hashName));
    RETURN_IF_ERROR(
        HashBufferByName(certificate.data(), std::ssize(certificate), hashName.View(), digest));
    return JoinParts({"tls-server-end-point:", digest.View()}, bindings);
}
