// The way in: socket, proxy, TLS, line reader, OnDataIn.
#include <algorithm>
#include <utility>

#include "net/tcp/TcpSocket.h"

using platform::Event;

namespace {

constexpr Failure kLineLengthInUse{
    112, "You cannot change MaxLineLength at this time. A connection is in progress."};
constexpr int kLongestPlainLine = 65536;

// These are told by the close that follows.
bool IsQuietReceiveError(std::uint32_t error) {
    return error == platform::kWouldBlock || error == platform::kNotASocket ||
           error == platform::kConnectionAborted || error == platform::kConnectionReset;
}

}  // namespace

void TcpSocket::SetAcceptData(bool on) {
    const bool resumes = on && !link_.acceptData;
    link_.acceptData = on;
    if (resumes && link_.connected &&
        (!input_.IsEmpty() || link_.inputEnded || GetSocket().MayHaveInput())) {
        Post(Event::Read);
    }
}

void TcpSocket::SetEol(std::string_view terminator) {
    input_.rule.terminator = terminator;
    if (!input_.IsEmpty()) {
        Post(Event::Read);
    }
}

void TcpSocket::SetLineMode(bool on) {
    SetEol(on ? "\r\n" : "");
    input_.rule.anyLineEnd = on;
}

int TcpSocket::SetMaxLineLength(int length) {
    if (IsSocketOpen()) {
        return ReportFailure(kLineLengthInUse);
    }
    input_.rule.capacity = sslActive_ ? length : std::min(length, kLongestPlainLine);
    return 0;
}

bool TcpSocket::HasUnreadInput() const {
    return !input_.IsEmpty() || (link_.connected && GetSocket().UnreadBytes() > 0);
}

bool TcpSocket::MayDeliver() const {
    return link_.acceptData && link_.notice == Notice::None && IsConnected() && IsAlive();
}

bool TcpSocket::MayRead() const {
    if (!link_.connected || link_.inputEnded || link_.notice != Notice::None || !IsAlive()) {
        return false;
    }
    if (MayDeliver() || IsNegotiating()) {
        return true;
    }
    // These wait for the peer, also while delivery is held.
    if (link_.stoppingTls || (tls_ != nullptr && GetTlsChannel()->IsRenegotiating())) {
        return input_.Size() < BlockPool::kReadSize;
    }
    // With no byte held back, the peer's close need not wait.
    return GetSocket().HasEnded() && !HasUnreadInput();
}

// One read for each message: a socket that has more queues itself behind the others.
void TcpSocket::ProcessReceived(bool beforeClose) {
    if (link_.receiving || !link_.connected) {
        return;
    }
    const std::uint64_t serial = serial_;
    const std::uint64_t until =
        beforeClose ? kNever : WaitClock::After(std::max(Options().maxReceiveDataMillis, 0), true);
    bool finished = false;
    {
        struct Loop {
            TcpSocket& socket;
            std::uint64_t serial;
            ~Loop() { socket.link_.receiving &= serial != socket.serial_; }
        } const loop{*this, serial};
        link_.receiving = true;
        finished = DeliverQueued(serial, until, link_.inputEnded);
        if (finished && MayRead() && (beforeClose || GetSocket().MayHaveInput())) {
            ReadBlock();
            finished = DeliverQueued(serial, until, link_.inputEnded || beforeClose);
        }
    }
    if (serial != serial_ || !IsAlive()) {
        return;
    }
    input_.Shrink(Blocks());
    if (link_.notice != Notice::None) {
        TellNotice();
    } else if (!finished || beforeClose) {
        return;
    } else if (link_.inputEnded) {
        if (input_.IsEmpty()) {
            CloseAfterPeer();
        } else if (MayDeliver()) {
            Post(Event::Read);  // the end came while a handler ran
        }
    } else if (GetSocket().MayHaveInput() && MayRead()) {
        Post(Event::Read);  // the message for it may have come while a handler ran
    }
}

// One read, since the peer may never stop; or everything, from one that has gone.
void TcpSocket::DeliverBeforeClose(bool everything) {
    const std::uint64_t serial = serial_;
    for (std::size_t before = SIZE_MAX; serial == serial_ && MayDeliver();) {
        ProcessReceived(true);
        const std::size_t unread = everything ? GetSocket().UnreadBytes() : 0;
        if (unread == 0 || unread >= std::exchange(before, unread)) {
            return;
        }
    }
}

bool TcpSocket::MayHaveBeenClosed() const {
    return !link_.receiving && link_.connected &&
           (GetSocket().HasPeerClosed() || (tls_ != nullptr && HasUnreadInput()));
}

int TcpSocket::DeliverArrived() {
    const std::uint64_t serial = serial_;
    if (link_.receiving || !MayDeliver()) {
        return 0;
    }
    DeliverBeforeClose(true);
    if (serial == serial_ && MayDeliver() && !HasUnreadInput() &&
        (link_.inputEnded || GetSocket().HasPeerClosed())) {
        if (!std::exchange(link_.inputEnded, true)) {
            link_.closeCode = static_cast<int>(GetSocket().CheckFailure());
        }
        CloseAfterPeer();
    }
    return serial == serial_ ? 0 : ReportLostConnection();
}

// False when it has stopped early, and a Read message will bring it back if there is more to do.
bool TcpSocket::DeliverQueued(std::uint64_t serial, std::uint64_t until, bool restToo) {
    const BlockPool::Block pin = input_.Pin();
    for (;;) {
        if (serial != serial_ || PausesForInterrupt()) {
            return false;
        }
        if (input_.IsEmpty() || !MayDeliver()) {
            return true;
        }
        ByteQueue::Piece piece{};
        if (!input_.ReadLine(piece)) {
            if (!restToo || input_.IsEmpty()) {
                return true;
            }
            piece = {input_.TakeRest(), false};
        }
        OnDataIn(piece.bytes, piece.endOfLine);
        if (serial != serial_) {
            return false;
        }
        NoteBytes();
        if (until != kNever && platform::Ticks() > until) {
            Post(Event::Read);
            return false;
        }
    }
}

void TcpSocket::ReadBlock() {
    const std::uint64_t serial = serial_;
    if (proxy_ == nullptr && tls_ == nullptr) {
        const std::span<char> room = input_.GetWriteSpan(BlockPool::kReadSize, Blocks());
        const std::size_t count = ReadInto(room);
        if (serial == serial_) {
            input_.CommitWrite(count);
            RecordData(Direction::Received, {room.data(), count});
        }
        return;
    }
    BlockPool::Block block = Blocks().Take(BlockPool::kReadSize);
    char* bytes = block->bytes.get();
    if (const std::size_t count = ReadInto({bytes, BlockPool::kReadSize}); count > 0) {
        proxy_ != nullptr ? ReceiveFromProxy({bytes, count}) : ReceiveRecords({bytes, count});
    }
    Blocks().Give(std::move(block));
}

std::size_t TcpSocket::ReadInto(std::span<char> buffer) {
    std::size_t count = 0;
    const std::uint32_t error = GetSocket().Receive(buffer, &count);
    if (count > 0) {
        NoteBytes();
    } else if (error != 0 && !IsQuietReceiveError(error)) {
        ByteString text;
        (void)text.Format("socket error in recv: %d", static_cast<int>(error));
        OnError(static_cast<int>(error), text.Data());
    }
    return count;
}

void TcpSocket::TellNotice() {
    Post(Event::Read);  // for what came behind it
    if (std::exchange(link_.notice, Notice::None) == Notice::TunnelUp) {
        OnSocketConnected(0);
    } else {
        link_.readyToSend = true;
        OnSslHandshakeComplete();
    }
}

void TcpSocket::SplitRecords(std::string_view bytes) {
    const std::uint64_t serial = serial_;
    while (!bytes.empty() && serial == serial_ && recordLength_ > 0) {
        const auto length = static_cast<std::size_t>(recordLength_);
        const std::string_view part = bytes.substr(0, length - std::min(length, record_.size()));
        bytes.remove_prefix(part.size());
        record_ += part;
        if (record_.size() >= length) {
            const std::string record = record_.substr(0, length);
            record_.erase(0, length);
            OnRawData(record, false);
        }
    }
    if (!bytes.empty() && serial == serial_) {  // a handler has switched records off
        OnDataIn(bytes, true);
    }
}

int TcpSocket::DoEvents() {
    SocketBase::DoEvents();
    FinishHeldClose();
    return 0;
}

void TcpSocket::FinishHeldClose() {
    const bool ended = link_.inputEnded || GetSocket().HasEnded();
    if (ended && IsTransportUp() && !MayDeliver() && !IsNegotiating() && IsAlive() &&
        IsOutsideOtherCalls()) {
        CloseAfterPeer();
    }
}
