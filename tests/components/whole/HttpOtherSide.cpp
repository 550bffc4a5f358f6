/*
 * Answers a component's HTTP requests and keeps their bytes for the test to compare. The scripted
 * peer hands each connection to Serve, which reads one request after another, appends each to a
 * shared string through Keep and then acts as the current ending demands. Begin sets the ending
 * and empties the string before a job, and Received returns the string after it. Both first go
 * through WaitForPeer, so that requests of earlier connections are already stored. A mutex guards
 * the ending and the string, which the serving code and the test share.
 */
#include "components/whole/HttpOtherSide.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <mutex>

#include "Texts.h"
#include "peers/ScriptedPeer.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Searching from the preceding line break keeps "To" from matching inside "AS2-To". The 4 skips
// that "\r\n" and the ": " behind the name. The case of the name must match, and an absent header
// gives an empty string.
std::string HeaderOf(const std::string& head, const std::string& name) {
    const std::size_t at = head.find("\r\n" + name + ": ");
    const std::size_t start = at + name.size() + 4;
    return at == head.npos ? "" : head.substr(start, head.find('\r', start) - start);
}

std::string AnswerTo(const std::string& head) {
    if (head.starts_with("CONNECT ")) {
        // After this answer the loop in Serve goes on with the same connection, so the tunnelled
        // request is read and answered like a direct one.
        return "HTTP/1.1 200 OK\r\n\r\n";
    }
    if (HeaderOf(head, "Disposition-Notification-To").empty()) {
        const std::string partner = HeaderOf(head, "AS2-To");
        // The cookie bears the partner's name, so AS2-To: B gives visit=B, and a cookie sent back
        // in a later request shows whose answer it came from.
        return "HTTP/1.1 200 OK\r\n" +
               (partner.empty() ? "" : "Set-Cookie: visit=" + partner + "\r\n") +
               "Content-Length: 0\r\n\r\n";
    }
    const std::string receipt =
        "--x\r\nContent-Type: text/plain\r\n\r\nreceived\r\n"
        "--x\r\nContent-Type: message/disposition-notification\r\n\r\n"
        "Original-Message-ID: " +
        HeaderOf(head, "Message-Id") +
        "\r\nDisposition: automatic-action/MDN-sent-automatically; processed\r\n\r\n--x--\r\n";
    // The two names change places, because the receipt travels from the partner back to the
    // sender.
    return "HTTP/1.1 200 OK\r\nAS2-From: " + HeaderOf(head, "AS2-To") +
           "\r\nAS2-To: " + HeaderOf(head, "AS2-From") +
           "\r\nContent-Type: multipart/report; report-type=disposition-notification; "
           "boundary=x\r\nContent-Length: " +
           std::to_string(receipt.size()) + "\r\n\r\n" + receipt;
}

// Connects to the peer from 127.0.0.2, which is served once all earlier connections are.
void WaitForPeer(int port) {
    const platform::Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK + 1)}, {}};
    EXPECT_EQ(bind(socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    address = {AF_INET, htons(static_cast<std::uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(connect(socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    char byte = 0;
    // Blocks until the peer closes. Serve leaves at once for this address without sending, which
    // shows here as 0 bytes.
    EXPECT_EQ(recv(socket.Get(), &byte, 1, 0), 0);
}

bool IsOnlyWaiting(int descriptor) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getpeername(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
    return address.sin_addr.s_addr == htonl(INADDR_LOOPBACK + 1);
}

class HttpOtherSide final : public OtherSide {
public:
    int Port() const override { return peer_.Port(); }
    void Begin(Ending ending) override {
        WaitForPeer(Port());
        const std::lock_guard lock(mutex_);
        ending_ = ending;
        received_.clear();
    }
    std::string Received() override {
        WaitForPeer(Port());
        const std::lock_guard lock(mutex_);
        return received_;
    }

private:
    // The client keeps the connection for as long as the peer does.
    void Serve(const peers::ScriptedPeer::Connection& connection) {
        while (!IsOnlyWaiting(connection.descriptor)) {
            const std::string head = connection.ReadThrough("\r\n\r\n");
            const int length = std::atoi(HeaderOf(head, "Content-Length").c_str());
            // The request is kept before the ending is acted on, so a refused or cut one is
            // recorded too. Without a Content-Length, atoi turns the empty text into 0 and no body
            // is awaited.
            const Ending ending =
                Keep(head + (length == 0 ? "" : connection.Read(static_cast<std::size_t>(length))));
            if (head.empty() || ending == Ending::Cut) {
                return;
            }
            if (ending == Ending::Silence) {
                (void)connection.Read(1);  // until the client gives up
                return;
            }
            connection.Send(ending == Ending::Refused
                                ? "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n"
                                : AnswerTo(head));
        }
    }

    Ending Keep(const std::string& request) {
        const std::lock_guard lock(mutex_);
        received_ += request;
        return ending_;
    }

    std::mutex mutex_;
    Ending ending_ = Ending::Success;
    std::string received_;
    // Declared last, so that the mutex, ending and string exist before a connection can use them,
    // and are destroyed after the peer.
    peers::ScriptedPeer peer_{{.onConnection = [this](auto& connection) { Serve(connection); }}};
};

}  // namespace

std::unique_ptr<OtherSide> StartHttpOtherSide() {
    return std::make_unique<HttpOtherSide>();
}
