// Closing: in order, at once, and after the peer's close.
#include <utility>

#include "net/TlsLink.h"
#include "net/tcp/TcpSocket.h"

using platform::CloseMode;

std::shared_ptr<Farewell> TcpSocket::Close(int code) {
    if (code == 0 && PostponesClose()) {
        return nullptr;
    }
    const std::uint64_t serial = serial_;
    std::shared_ptr<Farewell> farewell;
    const auto finish = [&] {
        DeliverBeforeClose(code != 0 && GetSocket().HasEnded());
        if (serial == serial_ && code == 0) {
            SendCloseNotify();
        }
        if (serial != serial_) {
            return;
        }
        FlushOutput();
        if (DescribeSocketError(code) != nullptr) {
            ReportSocketError(code);  // whatever the handlers have left
        }
        if (code == 0 && IsConnected() && Options().linger && NeedsFarewell()) {
            farewell = Farewell::Begin(GetMailbox(), GetSocket());
        }
        EndConnection(code, CloseMode::Orderly);
    };
    try {
        finish();
    } catch (const std::bad_alloc&) {
        if (serial == serial_ && tls_ != nullptr) {
            Abort(kOutOfMemory.code);  // behind close_notify it would stand, and never send again
        }
        throw;
    }
    return farewell;
}

int TcpSocket::CloseInOrder() {
    const bool waits = GetTimeout() != 0 && IsOutsideOtherCalls();
    if (waits) {
        ClearInterruptRequest();
    }
    const std::shared_ptr<Farewell> farewell = Close(0);
    return waits && farewell != nullptr && IsAlive() ? AwaitFarewell(*farewell) : 0;
}

int TcpSocket::AwaitFarewell(Farewell& farewell) {
    NoteTransfer();
    std::size_t unconfirmed = 0;
    const int code = WaitUntil([&] {
        const std::size_t before = std::exchange(unconfirmed, farewell.UnconfirmedBytes());
        if (before != unconfirmed) {
            NoteTransfer();
        }
        return farewell.IsDone();
    });
    if (code != 0) {
        farewell.End();
    }
    unconfirmed = farewell.UnconfirmedBytes();
    if (unconfirmed == 0 || WasInterrupted()) {
        return unconfirmed == 0 ? ReportFailure(0, "") : code;
    }
    const int lost = ReportSocketError(farewell.Failure() != 0 ? farewell.Failure()
                                                               : platform::kConnectionTimedOut);
    const std::string text = LastErrorText();
    return ReportFailure(lost, {text, ". The peer has not confirmed the last ",
                                std::to_string(unconfirmed), " bytes."});
}

void TcpSocket::Abort(int code, bool reset) {
    EndConnection(code, reset ? CloseMode::Reset : CloseMode::Orderly);
}

int TcpSocket::AbortAfterFailure(int result, int closeCode) {
    if (result == 0) {
        return 0;
    }
    const std::string text = LastErrorText();
    Abort(closeCode);
    return ReportFailure(result, text);
}

void TcpSocket::CloseAfterPeer() {
    if (proxy_ != nullptr) {
        return FailProxy(kFirewallGone, kFirewallGone);
    }
    int code = link_.closeCode;
    if (link_.endedByTls) {
        ReportFailure(code, link_.closeText);
    } else {
        const std::uint64_t serial = serial_;
        if (tls_ != nullptr) {
            link_.receiving = true;  // the channel's events must not come back here
            // A failed connection takes no farewell, which would then pass for output that is lost.
            if (GetSocket().CheckFailure() == 0) {
                SendCloseNotify();
            }
            code = std::shared_ptr(tls_)->channel->OnRemoteClose(code);
        }
        if (serial != serial_) {
            return;
        }
        if (DescribeSocketError(code) != nullptr) {
            ReportSocketError(code);
        }
    }
    Abort(code);
}

void TcpSocket::EndConnection(int code, CloseMode mode) {
    const bool wasConnected = link_.connected;
    lastCloseCode_ = code;
    tlsPhaseAtClose_ = TlsPhase::None;
    if (tls_ != nullptr && tls_->channel->IsEstablished()) {
        tlsPhaseAtClose_ = TlsPhase::Established;
    } else if (sslActive_ || tls_ != nullptr) {
        tlsPhaseAtClose_ = TlsPhase::Handshaking;
    }
    CloseSocket(mode);
    if (!wasConnected) {
        return;
    }
    if (UsesProxy()) {
        OnConnectionStatus(kFirewallGone, code);
    }
    OnClose(code);
}

void TcpSocket::CloseSocket(CloseMode mode) {
    ReleaseSocket(mode);
    StopRecording();
    ++serial_;
    link_ = {};
    proxy_.reset();
    if (tls_ != nullptr) {
        std::exchange(tls_, nullptr)->Detach();
    }
    sslActive_ = sslWanted_;
    input_.Clear();
    record_.clear();
    output_ = {};
    rate_ = {};
}
