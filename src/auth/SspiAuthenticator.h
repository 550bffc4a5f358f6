// Logins through the system's packages "Negotiate", "Kerberos" and "NTLM": one credential, and one
// exchange at a time. It asks for no mutual authentication, so Kerberos needs a single token.
// Every operation answers 270 where the system's library is missing.
#pragma once

#include <string>
#include <string_view>

#include "auth/AuthText.h"
#include "platform/security/auth.h"
#include "runtime/ObjectBase.h"

class SspiAuthenticator : public ObjectBase {
public:
    static constexpr std::size_t kMaxTokenLength = 4096;

    // Forgets the account and the exchange.
    void Clear();
    // Counts from the next acquisition on.
    void SetServerSide(bool serverSide) { serverSide_ = serverSide; }

    // Ends the exchange and acquires anew. The account is "user", "DOMAIN\user" or "user@REALM";
    // the empty one is the logged-on user. Both texts are in this object's code page.
    [[nodiscard]] int SetCredentials(std::string_view package, std::string_view account,
                                     std::string_view password);
    [[nodiscard]] int AcquireCredentials();
    bool HasCredentials() const { return context_.HasCredentials(); }
    bool HasContext() const { return context_.HasContext(); }
    void FreeCredentials() { context_.FreeCredentials(); }
    void DeleteContext() { context_.DeleteContext(); }

    // InitialToken for an empty input, else NextToken; both with a trace, which names the scheme.
    [[nodiscard]] int GetToken(ByteString& output, std::string_view scheme, std::string_view target,
                               std::string_view input, std::string_view serverCertificate = {},
                               bool extendedProtection = false);
    // `output` stays as it is when there is nothing to send. With extended protection, a client's
    // token is bound to the certificate (DER) of the TLS server, if there is one.
    [[nodiscard]] int InitialToken(ByteString& output, std::string_view target);
    [[nodiscard]] int NextToken(ByteString& output, std::string_view target, std::string_view input,
                                std::string_view serverCertificate = {},
                                bool extendedProtection = false);
    // Of the exchange so far. It holds whole tokens: mask it for a log.
    const std::string& TraceText() const { return trace_; }

    // After the exchange. The mechanism numbers the messages itself. NTLM has keys for this only
    // where integrity was asked for, as SspiGssContext does.
    [[nodiscard]] int Encrypt(bool noEncryption, std::string_view data, ByteString& output);
    [[nodiscard]] int Decrypt(std::string_view data, ByteString& output, bool& noEncryption);

protected:
    static constexpr Failure kTokenRefused{881, "Error consuming security token ("};

    platform::SecurityContext& Context() { return context_; }
    // One step of the exchange, with a bound on the token that it gives.
    int RunStep(const platform::SecurityContext::Request& request, std::string_view input,
                const Failure& failure, std::size_t maxLength, ByteString& output);
    // The failure's text, continued with the status and message of the context.
    int ReportStatus(const Failure& failure);

private:
    int ReportStatus(const Failure& failure, std::uint32_t status, std::string_view message);

    platform::SecurityContext context_;
    std::string package_ = "NTLM";
    AccountName account_;
    SecretString password_;
    std::string trace_;
    bool serverSide_ = false;
};
