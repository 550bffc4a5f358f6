// The negotiation with a proxy, without a socket: bytes in, bytes out. The socket sends what a step
// asks for, raises the events, and closes after a failure.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "runtime/SecretString.h"

class TcpSocket;

inline constexpr int kProxyFailed = 118;
inline constexpr char kFirewallGone[] = "Firewall host disconnected.";

// What the socket is to do after one call.
struct ProxyStep {
    enum class Outcome : std::uint8_t { GoesOn, TunnelUp, Failed };

    Outcome outcome = Outcome::GoesOn;
    // To send, unless empty; and the copy that logs and transcripts get, with "x" for secrets.
    SecretString request;
    std::string maskedRequest;
    // For OnLog, before the request, unless empty.
    std::string trace;
    // TunnelUp: so many of the bytes given were the proxy's; the rest is the target's.
    std::size_t consumed = 0;
    // Failed: the socket's error text, and that of the Error event where it is another.
    std::string errorText;
    std::string eventText;

    // Add to the request and to its copy; without memory the step fails.
    void Send(std::string_view bytes);
    void SendSecret(std::string_view bytes);
    // The first failure counts.
    void Fail(std::string_view text, std::string_view textOfEvent = {});
};

class ProxyHandshake {
public:
    virtual ~ProxyHandshake() = default;

    // The connection to the proxy stands.
    virtual void Start(ProxyStep& step) = 0;
    // Bytes of the proxy, in any cutting. Not called again after TunnelUp or Failed.
    virtual void Receive(std::string_view bytes, ProxyStep& step) = 0;
};

// Both read the socket's ConnectionProxy(), RemoteHostAsSet() and GetRemotePort(), before it
// connects. Whether the target is to be reached without the proxy.
bool IsProxyBypassed(TcpSocket& socket);
// The handshake of the proxy's type. A failure, which is reported to the socket, ends the connect.
[[nodiscard]] int CreateProxyHandshake(TcpSocket& socket,
                                       std::unique_ptr<ProxyHandshake>& handshake);
