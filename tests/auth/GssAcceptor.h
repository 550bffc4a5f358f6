// The server's side of a login, straight on the system's GSS-API library (USES gss_acceptor).
#pragma once

#include <string>
#include <string_view>

#include <gssapi/gssapi.h>

#include "peers/Kdc.h"

class GssAcceptor {
public:
    GssAcceptor() = default;
    // Names itself in its NTLM challenge, as "smtp@localhost": clients of other services refuse it.
    explicit GssAcceptor(std::string_view service);
    GssAcceptor(const GssAcceptor&) = delete;
    ~GssAcceptor();

    // Takes a token and returns the answer, which may be empty.
    std::string Accept(std::string_view token, std::string_view channelBindings = {});
    // Empty until a login is complete.
    const std::string& Client() const { return client_; }
    bool HasFlag(OM_uint32 flag) const { return (flags_ & flag) != 0; }
    // Why the last token was refused; empty when it was not.
    const std::string& Refusal() const { return refusal_; }

    std::string Wrap(std::string_view data, bool encrypt);
    std::string Unwrap(std::string_view token, bool& wasEncrypted);
    bool Verify(std::string_view data, std::string_view signature);

private:
    gss_cred_id_t credentials_ = GSS_C_NO_CREDENTIAL;
    gss_ctx_id_t context_ = GSS_C_NO_CONTEXT;
    OM_uint32 flags_ = 0;
    std::string client_, refusal_;
};

// The users of the NTLM mechanism in this process, as lines "DOMAIN:user:password".
class NtlmUsers {
public:
    explicit NtlmUsers(std::string_view lines)
        : file_("NTLM_USER_FILE", folder_.Put("users", lines)) {}

private:
    TempFolder folder_;
    peers::ScopedVariable file_;
};

// Made with the library's own codec, which has its tests elsewhere.
std::string Base64(std::string_view bytes);
std::string FromBase64(std::string_view text);
