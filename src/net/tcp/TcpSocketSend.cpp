// The way out: TLS, output queue, socket.
#include <algorithm>
#include <array>

#include "net/TlsLink.h"
#include "net/tcp/TcpSocket.h"

namespace {

using Pieces = std::span<const std::string_view>;
using PieceArray = std::array<std::string_view, platform::Socket::kMaxPieces>;

std::size_t TotalSize(Pieces pieces) {
    std::size_t total = 0;
    for (const std::string_view piece : pieces) {
        total += piece.size();
    }
    return total;
}

// Up to `count` bytes of the pieces from `start` on, without empty pieces.
Pieces Slice(Pieces pieces, std::size_t start, std::size_t count, PieceArray& room) {
    // Each piece uses up part of `start` and then part of `count`. Pieces of 5, 0 and 8 bytes with
    // start 7 and count 4: the first lowers start to 2, the empty one changes nothing, and the
    // third gives its bytes 2 to 5. The result is one view of 4 bytes.
    std::size_t used = 0;
    for (const std::string_view whole : pieces) {
        // The offset is clamped because substr throws when it lies past the end.
        const std::string_view piece = whole.substr(std::min(start, whole.size()), count);
        start -= std::min(start, whole.size());
        count -= piece.size();
        if (!piece.empty()) {
            room.at(used++) = piece;
        }
    }
    // The result points into `room`, which has to outlive it.
    return {room.data(), used};
}

// A single piece comes back as it is, without a copy; otherwise the bytes are appended to `room`,
// which must be empty at the start and live as long as the result.
std::string_view Join(Pieces pieces, std::string& room) {
    if (pieces.size() == 1) {
        return pieces.front();
    }
    for (const std::string_view piece : pieces) {
        room += piece;
    }
    return room;
}

}  // namespace

// One attempt, without waiting. `sent` counts payload bytes, not TLS records, and can be above 0
// even when the result is kWouldBlock, so a caller has to advance by it before it looks at the
// code.
int TcpSocket::SendOnce(Pieces pieces, std::size_t& sent, MaskedCopy masked) {
    sent = link_.lastSendCount = 0;
    if (!IsConnected() || !IsAlive()) {
        return ReportSocketError(platform::kNotConnected);
    }
    // Handlers that run during the send may close the socket or connect it anew. The counters and
    // the record below must then not be charged to the new connection.
    const std::uint64_t serial = serial_;
    const std::int64_t rate = Options().maxTransferRate;
    const std::uint64_t now = rate > 0 ? platform::Ticks() : 0;
    PieceArray room;
    const Pieces allowed = rate > 0 ? Slice(pieces, 0, rate_.Allowance(rate, now), room) : pieces;
    int code = tls_ != nullptr ? SendThroughTls(allowed, sent) : SendPlain(allowed, sent);
    if (serial != serial_) {
        return code;
    }
    link_.lastSendCount = sent;
    if (sent > 0) {
        NoteBytes();
        RecordSent(pieces, sent, masked);
    }
    if (rate > 0) {
        rate_.Count(sent, now);
        // With 10000 bytes offered and 4000 allowed, sending all 4000 gives code 0 but leaves a
        // rest. The socket still has room and need not announce anything, so a Write event is
        // timed for when the rate permits more, and the caller sees kWouldBlock as with a full
        // socket.
        if (code == 0 && sent < TotalSize(pieces)) {
            PostAt(rate_.ReadyAt(rate), platform::Event::Write);
            code = kWouldBlock;
        }
    }
    if (code == kWouldBlock) {
        link_.readyToSend = false;
    }
    return code;
}

// What is queued goes first, or the new bytes would overtake it. If the queue can't be emptied,
// its code is returned and none of the pieces is offered.
int TcpSocket::SendPlain(Pieces pieces, std::size_t& sent) {
    RETURN_IF_ERROR(FlushOutput());
    const std::uint32_t error = GetSocket().Send(pieces, &sent);
    return error == platform::kWouldBlock ? kWouldBlock : ReportSocketError(error);
}

// Small pieces are joined, so that they travel in one record.
int TcpSocket::SendThroughTls(Pieces pieces, std::size_t& sent) {
    // Bounds what is encrypted between two looks at the queue: 150000 bytes go as 65536, 65536 and
    // 18928.
    constexpr std::size_t kMostAtOnce = 64 * 1024;
    // A handler may end TLS during the call and reset tls_; this copy keeps the link and its
    // channel alive until the return.
    const std::shared_ptr tls = tls_;
    for (const std::size_t total = TotalSize(pieces); sent < total;) {
        if (output_.Size() >= OutputQueue::kFull) {
            const int code = FlushOutput();
            // A blocked flush is no obstacle as long as it brought the queue below kFull.
            if (code != 0 && (code != kWouldBlock || output_.Size() >= OutputQueue::kFull)) {
                return code;
            }
        }
        PieceArray room;
        std::string joined;
        const std::string_view bytes = Join(Slice(pieces, sent, kMostAtOnce, room), joined);
        const int code = tls->channel->Send(bytes);
        if (tls->IsClosed() || code == platform::kNotConnected) {
            return ReportSocketError(platform::kNotConnected);
        }
        if (code != 0) {
            if (code != kWouldBlock) {
                // Before the flush below, since EndByTls saves the last error text and a failing
                // flush could replace it.
                EndByTls(code);
                Post(platform::Event::Read);
            }
            FlushOutput();
            return code;
        }
        // Bytes count as sent once the channel has taken them, even if their records still wait in
        // output_.
        sent += bytes.size();
    }
    const int code = FlushOutput();
    output_.ReleaseIfEmpty();
    // All pieces are encrypted and queued by now. A kWouldBlock for the leftover records would
    // tell the caller that payload is still to be sent.
    return code == kWouldBlock ? 0 : code;
}

// Records only the part that was taken, or the masked text in its place, whatever the size of that
// part.
void TcpSocket::RecordSent(Pieces pieces, std::size_t sent, MaskedCopy masked) {
    if (!IsRecording() || (tls_ != nullptr && !tls_->channel->IsTranscribed())) {
        return;
    }
    PieceArray room;
    std::string joined;
    RecordData(Direction::Sent, masked ? *masked : Join(Slice(pieces, 0, sent, room), joined));
}

int TcpSocket::FlushOutput() {
    if (output_.IsEmpty()) {
        return 0;
    }
    const std::string_view bytes = output_.View();
    std::size_t sent = 0;
    const std::uint32_t error = GetSocket().Send({&bytes, 1}, &sent);
    // Before the error is looked at, so that bytes the socket has taken are never sent twice.
    output_.Consume(sent);
    if (sent > 0) {
        NoteBytes();
    }
    return error == platform::kWouldBlock ? kWouldBlock : ReportSocketError(error);
}

// Sends around the TLS channel, and takes all the bytes or fails: what the socket doesn't accept
// now is queued for a later flush. `masked` is what the record shows instead of the bytes.
int TcpSocket::SendRaw(std::string_view bytes, std::string_view masked) {
    if (!link_.connected) {
        return ReportSocketError(platform::kNotConnected);
    }
    RecordData(Direction::Sent, masked);
    // Past the queue where that is possible: nothing wipes a password there.
    std::size_t sent = 0;
    if (const int code = SendPlain({&bytes, 1}, sent); code != kWouldBlock) {
        return code;
    }
    // If 25 of 40 bytes were taken, the last 15 are queued. If older output was still in the way,
    // `sent` is 0 and all 40 are.
    return output_.Append(bytes.substr(sent)) == 0 ? 0 : ReportFailure(kOutOfMemory);
}

// After a failure the owner is told as well: its next send then has the error.
void TcpSocket::OnWritable() {
    const std::uint64_t serial = serial_;
    if (tls_ != nullptr) {
        // The channel goes first, as its flush may add records to the queue that is emptied next.
        // It may also run handlers, so its code only counts while the connection is the same.
        if (const int code = std::shared_ptr(tls_)->channel->Flush();
            code != 0 && serial == serial_) {
            return Abort(code);
        }
    }
    if (serial != serial_ || FlushOutput() == kWouldBlock) {
        return;
    }
    output_.ReleaseIfEmpty();
    link_.readyToSend = true;
    // A pending notice holds this event back.
    if (IsConnected() && link_.notice == Notice::None) {
        OnAfterSend();
    }
}

int TcpSocket::WaitUntilWritable(std::uint64_t serial) {
    // A changed serial ends the wait too; a socket that was closed or connected anew would
    // otherwise keep the sender waiting for the old connection.
    RETURN_IF_ERROR(WaitUntil([&] { return link_.readyToSend || serial != serial_; }));
    return serial == serial_ ? 0 : ReportLostConnection();
}

int TcpSocket::ReportLostConnection() {
    // The code of the last close is used only if it has a socket error text; others, such as 0
    // after an orderly close, become kNotConnected.
    return ReportSocketError(DescribeSocketError(lastCloseCode_) != nullptr
                                 ? lastCloseCode_
                                 : static_cast<int>(platform::kNotConnected));
}

// Sends everything, waiting whenever the socket is full. Empty input returns 0 without the chunk
// hooks.
int TcpSocket::SendBytes(std::string_view bytes, bool notify, bool chunked, MaskedCopy masked) {
    ClearInterruptRequest();
    if (bytes.empty()) {
        return 0;
    }
    const std::uint64_t serial = serial_;
    RETURN_IF_ERROR(chunked ? BeforeSendChunk(bytes) : 0);
    NoteTransfer();
    // Goes on until the queue is empty as well, since with TLS the payload can be used up while
    // records still wait.
    for (std::string_view rest = bytes; !rest.empty() || !output_.IsEmpty();) {
        if (serial != serial_) {
            return ReportSocketError(platform::kNotConnected);
        }
        std::size_t sent = 0;
        const int code = rest.empty() ? FlushOutput() : SendOnce({&rest, 1}, sent, masked);
        rest.remove_prefix(sent);
        if (masked && sent > 0) {
            masked = std::string_view();  // recorded whole, with the first part
        }
        if (code == kWouldBlock) {
            link_.readyToSend = false;
            RETURN_IF_ERROR(WaitUntilWritable(serial));
            // Progress is told only after a wait: with 30 of 100 bytes left, the handler gets 70.
            // A code other than 0 from it stops the send.
            RETURN_IF_ERROR(notify ? OnTransfer(std::ssize(bytes) - std::ssize(rest)) : 0);
        } else if (code != 0) {
            return code;
        }
    }
    return chunked ? AfterSendChunk(bytes) : 0;
}

// With a timeout this waits until all is sent. With 0 it tries once, reports a full socket as an
// error, and leaves the count of accepted bytes in link_.lastSendCount.
int TcpSocket::Send(std::string_view bytes, MaskedCopy masked) {
    if (GetTimeout() != 0) {
        return SendBytes(bytes, true, false, masked);
    }
    std::size_t sent = 0;
    const int code = SendOnce({&bytes, 1}, sent, masked);
    return code == kWouldBlock ? ReportSocketError(code) : code;
}

bool TcpSocket::IsOutputBlocked() {
    FlushOutput();
    // A socket that has failed is not blocked: waiting wouldn't help it.
    return HasUnsentOutput() && GetSocket().Failure() == 0;
}

// A result of 0 doesn't prove that all was sent, because a changed connection or a failure while
// receiving ends the wait too. Callers compare the serial afterwards.
int TcpSocket::WaitUntilSent() {
    const std::uint64_t serial = serial_;
    FlushOutput();  // a handshake's last records may never have been offered
    return WaitUntil(
        [&] { return serial != serial_ || !HasUnsentOutput() || HasFailedWhileReceiving(); });
}

int TcpSocket::SendRemainingOutput() {
    if (!HasUnsentOutput()) {
        return 0;
    }
    const std::uint64_t serial = serial_;
    RETURN_IF_ERROR(WaitUntilSent());
    // On the same connection the socket's own failure decides, which is 0 if all went out.
    return serial == serial_ ? ReportSocketError(GetSocket().Failure()) : ReportLostConnection();
}
