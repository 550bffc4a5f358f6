// The security context of SSH's "gssapi-with-mic" (RFC 4462): mutual authentication and integrity.
// Begin with SetCredentials, for "Kerberos" or "NTLM"; an empty account is the logged-on user.
#pragma once

#include "auth/SspiAuthenticator.h"
#include "runtime/PacketBuffer.h"

class SspiGssContext : public SspiAuthenticator {
public:
    static constexpr std::size_t kMaxStepTokenLength = 16384;

    // Hands the user's ticket to the server.
    void SetDelegation(bool delegation) { delegation_ = delegation; }

    // `output` becomes the token to send, which may be empty; `more` says that the other side must
    // answer. The first input of a client is empty.
    [[nodiscard]] int Step(ByteString& output, std::string_view target, std::string_view input,
                           bool& more);
    // Appends the signature as an SSH string.
    [[nodiscard]] int SignMic(const PacketBuffer& data, PacketBuffer& output);
    // The client in the form of its mechanism, "user@REALM" or "DOMAIN\user": here one query
    // serves both.
    [[nodiscard]] int QueryName(ByteString& name);
    [[nodiscard]] int QueryNativeClientName(ByteString& name) { return QueryName(name); }

private:
    bool delegation_ = false;
};

// The realm that the machine is configured for; 1119, reported to the caller, when there is none.
[[nodiscard]] int QueryDefaultRealm(ObjectBase& caller, ByteString& realm);
