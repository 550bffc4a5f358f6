// What outlives a TLS connection: enough to resume it, and to tell who the peer was.
// A session never changes once its handshake is complete, so connections share it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "net/tls/TlsProtocol.h"
#include "runtime/SecretString.h"

struct TlsSession {
    std::string serverName;
    TlsVersion version = 0;
    std::uint16_t suite = 0;
    std::string id;  // empty when our own engine cannot resume it
    SecretString secret;
    SecretString platformSession;        // in place of those two, when libssl can resume it
    std::vector<std::string> peerChain;  // in DER, as it was sent
};

using TlsSessionPtr = std::shared_ptr<const TlsSession>;
