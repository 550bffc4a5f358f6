// A peer that a test plays itself, for what no real server would do: on one loopback port for UDP
// and TCP, on a thread of its own, one client after the other.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <thread>

#include "peers/Port.h"

namespace peers {

class ScriptedPeer {
public:
    // Reads give less than they ask for when the other side has closed.
    struct Connection {
        int descriptor;

        std::string Read(std::size_t count) const;
        std::string ReadThrough(std::string_view end) const;
        void Send(std::string_view bytes) const;
    };
    struct Datagram {
        int descriptor;
        int sourcePort;
        std::string bytes;

        void Answer(std::string_view answer) const;
        void AnswerFromAnotherPort(std::string_view answer) const;
        // From 127.0.0.2, with the right port.
        void AnswerFromAnotherAddress(std::string_view answer) const;
        // Passes it on to a server on this machine, and returns the answer.
        std::string Forward(int port) const;
    };
    struct Script {
        std::function<void(Connection&)> onConnection{};  // which is closed afterwards
        std::function<void(const Datagram&)> onDatagram{};
    };

    explicit ScriptedPeer(Script script);
    // Waits for a script that is running.
    ~ScriptedPeer();

    int Port() const { return port_.Number(); }

private:
    void Serve() const;

    const Script script_;
    const peers::Port port_;
    const platform::Descriptor tcp_, udp_, stop_;
    std::thread thread_;
};

}  // namespace peers
