// What the host has chosen for connections, as an operation has found it. The socket reads nothing
// else of these while it works, so that a handler chooses for the next operation.
#pragma once

#include <string>

#include "net/proxy/FirewallSettings.h"
#include "pki/stores/CertStore.h"
#include "runtime/TlsSettings.h"

struct ConnectionChoices {
    TlsSettings tls;
    CertStore certificates;
    FirewallSettings firewall;
    std::string proxyExceptions;
};
