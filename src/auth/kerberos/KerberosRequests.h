// The messages that a Kerberos client writes (RFC 4120), from small records to DER.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "auth/kerberos/EncryptionTypes.h"

// A name is cut into two components at its first "/", or else at its first "@".
struct KerberosPrincipal {
    std::string_view name;
    std::string_view realm;
};

struct KdcRequest {
    KerberosPrincipal client;
    std::uint32_t options = 0;  // the highest bit is option 0
    std::int32_t nonce = 0;
    std::span<const int> encTypes;
};

// A ticket in DER, with its session key.
struct KerberosCredential {
    ByteString ticket;
    KerberosKey key;
};

// Without the options that need a ticket: forwarded, proxy, enc-tkt-in-skey, renew, validate.
constexpr std::uint32_t OptionsForAsRequest(std::uint32_t options) {
    return options & 0xD7FFFFF4;
}

// With a key, the request carries the present time under it, as pre-authentication.
[[nodiscard]] int KrbBuildAsRequest(const KdcRequest& request, const KerberosKey* clientKey,
                                    ByteString& out);
[[nodiscard]] int KrbBuildTgsRequest(const KdcRequest& request, std::string_view service,
                                     const KerberosCredential& granting, ByteString& out);
// The first token of GSS-API (RFC 4121), which asks for mutual authentication.
[[nodiscard]] int KrbBuildGssToken(const KerberosPrincipal& client,
                                   const KerberosCredential& service, ByteString& out);

// For nonces and sequence numbers: positive, and four bytes long in DER.
std::int32_t KrbRandomNumber();
