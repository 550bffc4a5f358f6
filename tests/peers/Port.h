// A port that is free for TCP and UDP, in IPv4 and IPv6, and stays so while the object lives: other
// tests pass it over, and the system gives none of this range to outgoing connections.
#pragma once

#include "platform/files/NativePath.h"

namespace peers {

enum class Transport { Tcp, Udp, TcpAndUdp };

class Port {
public:
    Port();

    int Number() const { return number_; }
    // Whether somebody listens. It asks the system, so the server sees no connection.
    bool IsServed(Transport transport) const;

private:
    platform::Descriptor claim_;
    int number_ = 0;
};

// Waits until the server on this port has done with the clients that have closed: on a busy machine
// it may still have to read what they sent before they gave up.
void AwaitEndOfClosedClients(int port);

}  // namespace peers
