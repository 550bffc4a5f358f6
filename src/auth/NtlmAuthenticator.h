// Our own NTLM client, which speaks version 1 and exchanges no session key. Its texts are in the
// object's code page.
#pragma once

#include <string>
#include <string_view>

#include "auth/AuthText.h"
#include "runtime/ObjectBase.h"

class NtlmBuffer;

class NtlmAuthenticator : public ObjectBase {
public:
    // Forgets the account and the handshake.
    void Clear();
    // The account is "user" or "DOMAIN\user".
    [[nodiscard]] int SetCredentials(std::string_view account, std::string_view password);

    // The Negotiate message for an empty input, else the answer to that Challenge message.
    // Protocol and server are for the trace.
    [[nodiscard]] int GetToken(ByteString& output, std::string_view protocol,
                               std::string_view server, std::string_view input);

    // Of the handshake so far. It holds whole tokens: mask it for a log.
    const std::string& TraceText() const { return trace_; }

private:
    int BuildNegotiate(NtlmBuffer& message);
    int BuildAuthenticate(NtlmBuffer& message, std::string_view challenge);
    int CheckChallenge(std::string_view challenge);
    int WriteWideText(NtlmBuffer& message, std::string_view text, int field);
    int WriteField(NtlmBuffer& message, std::string_view data, int field);

    std::uint32_t flags_ = 0;
    AccountName account_;
    SecretString password_;
    std::string trace_;
};
