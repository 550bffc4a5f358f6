#include "net/tcp/Farewell.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/system.h"

namespace {

// How long a peer may take to close once its system has everything.
constexpr std::uint64_t kPatienceMillis = 1000;
// One that goes on talking, or never reads, is left after that.
constexpr std::uint64_t kLongestMillis = 60000;
constexpr std::uint64_t kLookMillis = 250;

}  // namespace

std::shared_ptr<Farewell> Farewell::Begin(platform::Mailbox& mailbox, platform::Socket& socket) {
    const auto farewell = std::make_shared<Farewell>(mailbox);
    farewell->socket_.Adopt(socket);
    farewell->socket_.SetLinger(false, 0);  // else its close could block
    farewell->socket_.EndOutput();
    farewell->startedAt_ = farewell->heardAt_ = platform::Ticks();
    try {
        farewell->number_ = mailbox.Add(*farewell, farewell);
        if (farewell->socket_.Watch(mailbox, farewell->number_) != 0) {
            farewell->End();
        } else {
            farewell->LookAgainLater();
        }
    } catch (const std::bad_alloc&) {
        farewell->End();  // the socket's owner has closed it in any case
    }
    return farewell;
}

std::size_t Farewell::UnconfirmedBytes() {
    if (socket_.IsOpen()) {
        unconfirmed_ = socket_.UnconfirmedBytes();
        failure_ = socket_.CheckFailure();
    }
    if (unconfirmed_ == 0 && confirmedAt_ == 0) {
        confirmedAt_ = platform::Ticks();
    }
    return unconfirmed_;
}

bool Farewell::IsDone() {
    const bool isConfirmed = UnconfirmedBytes() == 0;
    return !socket_.IsOpen() || failure_ != 0 ||
           (isConfirmed && (peerHasClosed_ || platform::Ticks() - confirmedAt_ >= kPatienceMillis));
}

void Farewell::End() {
    if (socket_.IsOpen()) {
        UnconfirmedBytes();
        socket_.Close(platform::CloseMode::Orderly);
        mailbox_.Remove(number_);
    }
}

void Farewell::HandleMessage(const platform::Message& message) {
    const auto self = shared_from_this();  // its end removes it from the mailbox
    DropInput();
    // Who still answers is still reading.
    const std::uint64_t now = platform::Ticks();
    const bool isHeard = !peerHasClosed_ && now - heardAt_ < kPatienceMillis;
    if ((IsDone() && !isHeard) || now - startedAt_ >= kLongestMillis) {
        End();
    } else if (message.event == platform::Event::Timer) {
        LookAgainLater();
    }
}

// One read for each message, like every socket.
void Farewell::DropInput() {
    char dropped[16384];
    std::size_t count = 0;
    const std::uint32_t error = socket_.Receive(dropped, &count);
    if (count > 0) {
        heardAt_ = platform::Ticks();
    } else {
        peerHasClosed_ |= error != platform::kWouldBlock;
    }
}

void Farewell::LookAgainLater() {
    mailbox_.PostAt(platform::Ticks() + kLookMillis, number_, {platform::Event::Timer});
}
