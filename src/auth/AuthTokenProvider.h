// The tokens of an NTLM, Negotiate or Kerberos login, in base64, from the system's packages or from
// our own NTLM client. A login is SetCredentials, then GetToken without a challenge and with each
// one that comes. Failures are reported to the owner, whose code page is that of the account.
#pragma once

#include <string>
#include <string_view>

#include "auth/NtlmAuthenticator.h"
#include "auth/SspiAuthenticator.h"

class AuthTokenProvider : public RootObject {
public:
    bool useSystemSspi = true;  // not to be changed during a login
    bool extendedProtection = true;

    // Forgets the account and the login.
    void Clear();
    // For a second provider of one socket: its owner and the two settings.
    void CopySettings(const AuthTokenProvider& other);

    // The package is "NTLM", "Negotiate" or "Kerberos"; the account may be "DOMAIN\user".
    [[nodiscard]] int SetCredentials(std::string_view package, std::string_view account,
                                     std::string_view password);
    // `output` becomes the next token; empty when there is nothing to send. The server is a host or
    // a service name. Over TLS pass the server's certificate (DER), for the extended protection.
    [[nodiscard]] int GetToken(ByteString& output, std::string_view protocol,
                               std::string_view server, std::string_view challenge = {},
                               std::string_view serverCertificate = {});

    // After a login through the system's packages; else 306. Data are bytes.
    [[nodiscard]] int Wrap(bool noEncryption, std::string_view data, ByteString& output);
    [[nodiscard]] int Unwrap(std::string_view data, ByteString& output, bool& noEncryption);
    // The same with a base64 output; the input of the second is base64 too.
    [[nodiscard]] int WrapBase64(ByteString& output, std::string_view data, bool noEncryption);
    [[nodiscard]] int UnwrapBase64(ByteString& output, std::string_view text, bool& noEncryption);
    // The last step of SASL GSSAPI (RFC 4752): it declines every security layer.
    [[nodiscard]] int SecurityLayerReply(ByteString& output, std::string_view challenge,
                                         std::string_view authorizationId);

    const char* ErrorText() const;
    // It holds whole tokens: mask it for a log.
    const std::string& TraceText() const;

private:
    int Report(int code) const;

    SspiAuthenticator system_;
    NtlmAuthenticator own_;
};

// Whether a base64 token names the Kerberos mechanism, which needs no second leg.
bool IsKerberosNegotiateToken(std::string_view token);
