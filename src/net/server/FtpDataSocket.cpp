#include "net/server/FtpDataSocket.h"

#include <utility>

namespace {

constexpr Failure kAcceptFailed{311, "Failed to accept new socket."};
constexpr Failure kWatchFailed{312, "Error calling WSAAsyncSelect on new socket."};

}  // namespace

FtpDataSocket::~FtpDataSocket() {
    StopListening();
}

void FtpDataSocket::Init() {
    StopListening();
    TcpClient::Init();
}

int FtpDataSocket::Listen(const platform::Address& local,
                          const std::optional<platform::Address>& expectedPeer) {
    StopListening();
    expectedPeer_ = expectedPeer;
    const std::uint32_t error = OpenListener(local);
    if (error != 0) {
        StopListening();
    }
    return ReportSocketError(error);
}

std::uint32_t FtpDataSocket::OpenListener(const platform::Address& local) {
    constexpr int kBacklog = 8;  // strangers must not crowd the server out
    RETURN_IF_ERROR(listener_.Open(local.family));
    RETURN_IF_ERROR(listener_.Bind(local, false));
    RETURN_IF_ERROR(listener_.Listen(kBacklog));
    listenerNumber_ = GetMailbox().Add(Inbox());
    return listener_.Watch(GetMailbox(), listenerNumber_);
}

void FtpDataSocket::StopListening() {
    listener_.Close(platform::CloseMode::Release);
    if (listenerNumber_ != 0) {
        GetMailbox().Remove(std::exchange(listenerNumber_, 0));
    }
}

int FtpDataSocket::GetListeningPort() const {
    platform::Address address;
    listener_.LocalAddress(&address);
    return address.port;
}

void FtpDataSocket::HandleMessage(const platform::Message& message) {
    message.event == platform::Event::Accept ? AcceptConnection()
                                             : TcpClient::HandleMessage(message);
}

void FtpDataSocket::AcceptConnection() {
    platform::Socket accepted;
    platform::Address peer;
    const std::uint32_t error = listener_.Accept(&accepted, &peer);
    if (error == platform::kWouldBlock || error == platform::kConnectionAborted ||
        (error == 0 && expectedPeer_ && !peer.IsSameHost(*expectedPeer_))) {
        return;
    }
    StopListening();
    if (error != 0) {
        CloseSocket(platform::CloseMode::Orderly);
        FireError(ReportFailure(kAcceptFailed), kAcceptFailed.text);
        return;
    }
    const bool acceptData = GetAcceptData();
    if (ApplyTcpOptions(Options(), accepted) != 0 || AdoptSocket(accepted, peer) != 0) {
        FireError(ReportFailure(kWatchFailed), kWatchFailed.text);
        return;
    }
    SetAcceptData(acceptData);
    if (StartRecording() != 0) {
        WriteDebugLog("The file of RecordToFile could not be opened.");
    }
    if (IsSslActive()) {
        BeginTls(TlsRole::Client);
    } else {
        OnConnected(0);
    }
}
