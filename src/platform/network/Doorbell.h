// Lets one thread leave a message in the mailbox of another, which only its holder may touch.
#pragma once

#include "platform/files/NativePath.h"
#include "platform/network/event_loop.h"

namespace platform {

class Doorbell final : private Source {
public:
    Doorbell();
    Doorbell(const Doorbell&) = delete;
    Doorbell& operator=(const Doorbell&) = delete;

    // From any thread. Rings that nobody has heard yet give one message together.
    void Ring() const;

    // On the mailbox's thread: from now on the receiver gets an Own message with that value, also
    // for an earlier ring. False when the system has no descriptor for it.
    [[nodiscard]] bool Connect(Mailbox& mailbox, Receiver& receiver, std::intptr_t value);
    // There too, before the bell or the mailbox goes.
    void Disconnect();

private:
    void OnReady(const Readiness& readiness) override;

    const Descriptor descriptor_;
    Mailbox* mailbox_ = nullptr;
    std::uint64_t number_ = 0;
    std::intptr_t value_ = 0;
};

}  // namespace platform
