// The end of a connection that its owner has let go of: our side is closed, and what still comes is
// dropped until the peer has closed its own. A socket that goes earlier answers the peer's next
// byte with a reset, which takes from the peer all that it has not read yet.
//
// It belongs to the mailbox, whose pumping carries it on, and ends with it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/network/socket.h"

class Farewell final : private platform::Receiver, public std::enable_shared_from_this<Farewell> {
public:
    // Takes the socket.
    static std::shared_ptr<Farewell> Begin(platform::Mailbox& mailbox, platform::Socket& socket);

    explicit Farewell(platform::Mailbox& mailbox) : mailbox_(mailbox) {}
    ~Farewell() { socket_.Close(platform::CloseMode::Orderly); }

    // Whether there is nothing more to wait for: the peer has closed, or its system has had all the
    // bytes for a second, or nothing more will reach it.
    bool IsDone();
    // What the peer's system has not confirmed.
    std::size_t UnconfirmedBytes();
    // The error that ended the connection, if it was one.
    std::uint32_t Failure() const { return failure_; }
    // Closes the socket at once.
    void End();

private:
    void HandleMessage(const platform::Message& message) override;
    void DropInput();
    void LookAgainLater();

    platform::Mailbox& mailbox_;
    std::uint64_t number_ = 0;
    platform::Socket socket_;
    std::size_t unconfirmed_ = 0;
    std::uint32_t failure_ = 0;
    bool peerHasClosed_ = false;
    std::uint64_t startedAt_ = 0;
    std::uint64_t confirmedAt_ = 0;  // 0: not yet
    std::uint64_t heardAt_ = 0;
};
