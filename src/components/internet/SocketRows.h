// The properties and methods that network components have in common, each under the component's
// own id. The engine derives from TcpSocket for the firewall and address rows, and from
// ProtocolClient for Connected and SSLEnabled.
#pragma once

#include "component/ComponentType.h"
#include "net/ProtocolClient.h"

namespace socket_rows {

// --- The connection ---

constexpr PropertyRow Connected(int id) {
    return Property<&TcpSocket::IsConnected, &TcpSocket::SetConnected>(
        id, "Connected", "Whether the connection stands; writing connects or disconnects");
}
constexpr PropertyRow KeepAlive(int id) {
    return Property<&TcpSocket::GetKeepAlive, &TcpSocket::SetKeepAlive>(
        id, "KeepAlive", "Sends TCP keep-alive probes");
}
constexpr PropertyRow LocalHost(int id) {
    return Property<&SocketBase::GetLocalAddress, &SocketBase::SetLocalHost>(
        id, "LocalHost",
        "Local address to bind to; reads the one in use, or else the machine's name");
}
constexpr PropertyRow LocalPort(int id) {
    return Property<&TcpSocket::GetLocalPort, &TcpSocket::SetLocalPort>(
        id, "LocalPort", "Local port to bind to, 0 for any; while connected, reads the one in use");
}
constexpr PropertyRow RemoteHost(int id) {
    return Property<&TcpSocket::GetRemoteAddressText, &TcpSocket::SetRemoteHost>(
        id, "RemoteHost",
        "Name or address of the server; without a proxy it is looked up at once, and reads as the "
        "address");
}
constexpr PropertyRow RemotePort(int id) {
    return Property<&TcpSocket::GetRemotePort, &TcpSocket::SetRemotePort>(id, "RemotePort",
                                                                          "Port of the server");
}
constexpr PropertyRow Timeout(int id) {
    return Property<&SocketBase::GetTimeout, &SocketBase::SetTimeoutProperty>(
        id, "Timeout",
        "Seconds of silence that end a blocking operation; with 0, operations do not wait where "
        "they need not");
}

// --- The proxy ---

constexpr PropertyRow FirewallAutoDetect(int id) {
    return Property<&TcpSocket::GetFirewallAutoDetect, &TcpSocket::SetFirewallAutoDetect>(
        id, "FirewallAutoDetect", "Takes the proxy from the environment");
}
constexpr PropertyRow FirewallType(int id) {
    return Property<&TcpSocket::GetFirewallType, &TcpSocket::SetFirewallType>(
        id, "FirewallType",
        "0 none, 1 HTTP tunnel, 2 SOCKS 4, 3 SOCKS 5, 10 SOCKS 4A; 4, 5 and 6 are tunnels with "
        "NTLM, Negotiate and Digest");
}
constexpr PropertyRow FirewallHost(int id) {
    return Property<&TcpSocket::GetFirewallHost, &TcpSocket::SetFirewallHost>(
        id, "FirewallHost", "Name or IPv4 address of the proxy; reads as the address");
}
constexpr PropertyRow FirewallPassword(int id) {
    return Property<&TcpSocket::GetFirewallPassword, &TcpSocket::SetFirewallPassword>(
        id, "FirewallPassword", "Password for the proxy, cut to 255 bytes");
}
constexpr PropertyRow FirewallPort(int id) {
    return Property<&TcpSocket::GetFirewallPort, &TcpSocket::SetFirewallPort>(
        id, "FirewallPort", "Port of the proxy; FirewallType sets the usual one if there is none");
}
constexpr PropertyRow FirewallUser(int id) {
    return Property<&TcpSocket::GetFirewallUser, &TcpSocket::SetFirewallUser>(
        id, "FirewallUser", "User for the proxy, cut to 255 bytes");
}

// --- TLS ---

constexpr PropertyRow SslEnabled(int id) {
    return Property<&ProtocolClient::GetSSLEnabled, &ProtocolClient::SetSSLEnabled>(
        id, "SSLEnabled", "The connection uses TLS");
}
constexpr PropertyRow SslStartMode(int id) {
    return Property<&ProtocolClient::GetSSLStartMode, &ProtocolClient::SetSSLStartMode>(
        id, "SSLStartMode", "0 automatic, 1 implicit, 2 explicit, 3 none");
}

// --- Certificates; any engine that derives from SocketBase has these ---

constexpr PropertyRow SslAcceptServerCertEncoded(int id) {
    return Property<&SocketBase::GetCertificateBase64, &SocketBase::SetPlatformCertificate>(
        id, "SSLAcceptServerCertEncoded",
        "A certificate, PEM or DER, that is taken as the server's without a check; reads as "
        "base64");
}
constexpr PropertyRow SslCertEncoded(int id) {
    return Property<&SocketBase::GetSSLCertEncoded, &SocketBase::SetSSLCertEncoded>(
        id, "SSLCertEncoded",
        "Our TLS certificate; writing loads and selects it, and it reads as PEM");
}
constexpr PropertyRow SslCertStore(int id) {
    return Property<&SocketBase::GetSSLCertStore, &SocketBase::SetSSLCertStore>(
        id, "SSLCertStore",
        "Name, file or content of the store with our TLS certificate; the first one with its key "
        "counts unless a subject is written behind it");
}
constexpr PropertyRow SslCertStorePassword(int id) {
    return Property<&SocketBase::GetSSLCertStorePassword, &SocketBase::SetSSLCertStorePassword>(
        id, "SSLCertStorePassword", "Password of that store");
}
constexpr PropertyRow SslCertStoreType(int id) {
    return Property<&SocketBase::GetSSLCertStoreType, &SocketBase::SetStoreTypeChecked>(
        id, "SSLCertStoreType",
        "Type of that store, as in CertMgr; 20, a key on a token, is refused");
}
constexpr PropertyRow SslCertSubject(int id) {
    return Property<&SocketBase::GetSSLCertSubject, &SocketBase::SetSSLCertSubject>(
        id, "SSLCertSubject",
        "Writing opens that store and selects the certificate, so set it last");
}
constexpr PropertyRow SslServerCertEncoded(int id) {
    return Property<&SocketBase::GetAuxBlob>(id, "SSLServerCertEncoded",
                                             "The certificate that the server presented last");
}

// --- Methods ---

constexpr MethodRow Config(int id) {
    return Method<&ObjectBase::ConfigText>(id, "Config", {"request", "reply"},
                                           "Reads (Name) or changes (Name=Value) a setting");
}
constexpr MethodRow DoEvents(int id) {
    return Method<&SocketBase::DoEvents>(
        id, "DoEvents", {}, "Handles one thing that the network has brought, or sleeps a moment");
}
constexpr MethodRow Interrupt(int id) {
    return Method<&SocketBase::Interrupt>(
        id, "Interrupt", {}, "From a handler: ends the running wait with \"Interrupted.\"");
}

}  // namespace socket_rows
