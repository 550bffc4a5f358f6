#include "platform/network/Doorbell.h"

#include <utility>

#include <sys/eventfd.h>

namespace platform {

Doorbell::Doorbell() : descriptor_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

// The counter is never read: every write is a new edge, and 64 bits do not fill up.
void Doorbell::Ring() const {
    eventfd_write(descriptor_.Get(), 1);
}

bool Doorbell::Connect(Mailbox& mailbox, Receiver& receiver, std::intptr_t value) {
    number_ = mailbox.Add(receiver);
    mailbox_ = &mailbox;
    value_ = value;
    return mailbox.Watch(descriptor_.Get(), number_, *this) == 0;
}

void Doorbell::Disconnect() {
    if (mailbox_ != nullptr) {
        std::exchange(mailbox_, nullptr)->Remove(number_);
    }
}

void Doorbell::OnReady(const Readiness& readiness) {
    if (readiness.readable) {
        mailbox_->Post(number_, {Event::Own, 0, value_});
    }
}

}  // namespace platform
