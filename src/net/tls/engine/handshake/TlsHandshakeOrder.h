// Which handshake message may come when. Nothing is optional unless a row offers a choice.
#pragma once

#include <string_view>

#include "net/tls/engine/TlsConnectionState.h"

enum class TlsHandshakeState {
    ClientAwaitServerHello,
    ClientAwaitServerFlight,  // which starts with the Certificate
    AwaitServerKeyExchange,
    AwaitRequestOrHelloDone,
    AwaitServerHelloDone,
    AwaitEncryptedExtensions,
    AwaitCertificateOrRequest,
    ServerAwaitClientHello,
    AwaitPeerCertificate,
    AwaitClientKeyExchange,
    AwaitCertificateVerify,
    AwaitChangeCipherSpec,
    AwaitFinished,
    Established,
};

struct HandshakeMessageKind {
    HandshakeType type;
    std::string_view name;
    bool isLoggedOnArrival;
};

// Null for the types that have no place in the order, and are passed over.
const HandshakeMessageKind* FindMessageKind(HandshakeType type, bool isTls13);

bool IsMessageExpected(TlsRole receiver, bool isTls13, TlsHandshakeState state, HandshakeType type);
