#include "net/tls/engine/handshake/TlsHandshakeOrder.h"

#include <algorithm>
#include <iterator>

namespace {

using enum TlsHandshakeState;
using enum TlsRole;
using Type = HandshakeType;

constexpr HandshakeMessageKind kKinds[] = {
    {Type::HelloRequest, "HelloRequest", false},
    {Type::ClientHello, "ClientHello", true},
    {Type::ServerHello, "ServerHello", true},
    {Type::HelloRetryRequest, "HelloRetryRequest", false},
    {Type::EncryptedExtensions, "EncryptedExtensions", false},
    {Type::Certificate, "Certificate", true},
    {Type::ServerKeyExchange, "ServerKeyExchange", true},
    {Type::CertificateRequest, "CertificateRequest", true},
    {Type::ServerHelloDone, "ServerHelloDone", true},
    {Type::CertificateVerify, "CertificateVerify", true},
    {Type::ClientKeyExchange, "ClientKeyExchange", false},
    {Type::Finished, "Finished", false},
    {Type::KeyUpdate, "KeyUpdate", false},
};

// Until a hello has settled the version, it counts as an older one.
enum class Versions { Older, Tls13, All };

struct OrderRow {
    TlsRole receiver;
    Versions versions;
    TlsHandshakeState state;
    HandshakeType type;
};

constexpr OrderRow kOrder[] = {
    {Client, Versions::All, ClientAwaitServerHello, Type::ServerHello},
    {Client, Versions::All, ClientAwaitServerHello, Type::HelloRetryRequest},

    {Client, Versions::Older, ClientAwaitServerFlight, Type::Certificate},
    {Client, Versions::Older, AwaitServerKeyExchange, Type::ServerKeyExchange},
    {Client, Versions::Older, AwaitRequestOrHelloDone, Type::CertificateRequest},
    {Client, Versions::Older, AwaitRequestOrHelloDone, Type::ServerHelloDone},
    {Client, Versions::Older, AwaitServerHelloDone, Type::ServerHelloDone},
    {Client, Versions::Older, AwaitFinished, Type::Finished},
    {Client, Versions::Older, Established, Type::HelloRequest},

    {Client, Versions::Tls13, AwaitEncryptedExtensions, Type::EncryptedExtensions},
    {Client, Versions::Tls13, AwaitCertificateOrRequest, Type::CertificateRequest},
    {Client, Versions::Tls13, AwaitCertificateOrRequest, Type::Certificate},
    {Client, Versions::Tls13, AwaitPeerCertificate, Type::Certificate},
    {Client, Versions::Tls13, AwaitCertificateVerify, Type::CertificateVerify},
    {Client, Versions::Tls13, AwaitFinished, Type::Finished},
    {Client, Versions::Tls13, Established, Type::KeyUpdate},

    {Server, Versions::All, ServerAwaitClientHello, Type::ClientHello},
    {Server, Versions::All, AwaitPeerCertificate, Type::Certificate},
    {Server, Versions::Older, AwaitClientKeyExchange, Type::ClientKeyExchange},
    {Server, Versions::All, AwaitCertificateVerify, Type::CertificateVerify},
    {Server, Versions::All, AwaitFinished, Type::Finished},
    {Server, Versions::Older, Established, Type::ClientHello},
    {Server, Versions::Tls13, Established, Type::KeyUpdate},
};

}  // namespace

const HandshakeMessageKind* FindMessageKind(HandshakeType type, bool isTls13) {
    for (const HandshakeMessageKind& kind : kKinds) {
        if (kind.type == type && (isTls13 || type != Type::KeyUpdate)) {
            return &kind;
        }
    }
    return nullptr;
}

bool IsMessageExpected(TlsRole receiver, bool isTls13, TlsHandshakeState state,
                       HandshakeType type) {
    const Versions versions = isTls13 ? Versions::Tls13 : Versions::Older;
    return std::any_of(std::begin(kOrder), std::end(kOrder), [&](const OrderRow& row) {
        return row.receiver == receiver && row.state == state && row.type == type &&
               (row.versions == versions || row.versions == Versions::All);
    });
}
