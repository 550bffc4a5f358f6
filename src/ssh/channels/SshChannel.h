// One channel of a connection (RFC 4254). Whoever uses it across an event or a wait holds the
// pointer, and asks afterwards whether it is freed.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "net/OutputQueue.h"

struct SshChannel {
    std::string type;
    std::string id;  // the local number as a text
    std::uint32_t localNumber = 0;
    std::uint32_t remoteNumber = 0;
    std::int64_t localWindow = 0;
    std::uint64_t remoteWindow = 0;
    std::uint32_t localMaxPacket = 0;
    std::uint32_t remoteMaxPacket = 0;

    OutputQueue pending;  // waits for the window, the keys or the socket
    // Above 0, data are delivered in blocks of exactly this size.
    std::size_t receiveBlockSize = 0;
    std::string received;

    std::uint32_t idleSeconds = 0;
    std::uint64_t lastUseTicks = 0;

    // The answers to our requests so far, and what the last one was.
    std::uint64_t requestsSent = 0;
    std::uint64_t requestsAnswered = 0;
    bool lastRequestSucceeded = false;

    bool confirmed = false;
    bool eofSent = false;
    bool closeSent = false;
    bool closePending = false;  // until it is confirmed and its output is sent
    bool blocked = false;       // a send that must not wait has been refused
    bool freed = false;

    bool IsOpen() const { return confirmed && !closeSent && !freed; }
};

using SshChannelPtr = std::shared_ptr<SshChannel>;
