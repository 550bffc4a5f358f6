#include "net/proxy/ProxyHandshake.h"

#include "net/TcpSocket.h"

bool IsProxyBypassed(TcpSocket& /*socket*/) {
    return false;
}

int CreateProxyHandshake(TcpSocket& socket, std::unique_ptr<ProxyHandshake>& /*handshake*/) {
    return socket.ReportFailure(kProxyFailed, "The FirewallType is not supported.");
}
