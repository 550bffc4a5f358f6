// The other end of a test's connection, played by the test itself with plain system calls on the
// loopback interface. Nothing here blocks for longer than the system takes to pass bytes on.
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include <gtest/gtest.h>

// Takes steps until the condition holds. Only a broken test runs out of time.
[[nodiscard]] inline bool StepUntil(const std::function<void()>& step,
                                    const std::function<bool()>& condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(100);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        step();
    }
    return true;
}

class RawSocket {
public:
    explicit RawSocket(int descriptor = -1) : descriptor_(descriptor) {}
    RawSocket(RawSocket&& other) noexcept { *this = std::move(other); }
    RawSocket& operator=(RawSocket&& other) noexcept {
        std::swap(descriptor_, other.descriptor_);
        std::swap(received_, other.received_);
        std::swap(end_, other.end_);
        return *this;
    }
    ~RawSocket() { Close(); }

    static RawSocket Open(const char* address = "127.0.0.1") {
        RawSocket raw(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        // Else the system may take all that a test sends to a peer which doesn't read: its buffers
        // grow, on some machines to 32 MiB. Accepted sockets have the size of their listener.
        raw.SetOption(SOL_SOCKET, SO_RCVBUF, 256 * 1024);
        const sockaddr_in local = AddressOf(address, 0);
        EXPECT_EQ(bind(raw.descriptor_, reinterpret_cast<const sockaddr*>(&local), sizeof local),
                  0);
        raw.SetOption(IPPROTO_TCP, TCP_NODELAY, 1);
        return raw;
    }
    static RawSocket Listener() {
        RawSocket raw = Open();
        EXPECT_EQ(listen(raw.descriptor_, 16), 0);
        return raw;
    }
    static RawSocket To(int port, const char* from = "127.0.0.1") {
        RawSocket raw = Open(from);
        raw.Connect(port);
        return raw;
    }

    void Connect(int port) {
        const sockaddr_in to = AddressOf("127.0.0.1", port);
        EXPECT_EQ(connect(descriptor_, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    }
    // Only once a client has started to connect.
    RawSocket Accept() { return RawSocket(accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC)); }
    int Descriptor() const { return descriptor_; }
    int Port() const {
        sockaddr_in local{};
        socklen_t length = sizeof local;
        getsockname(descriptor_, reinterpret_cast<sockaddr*>(&local), &length);
        return ntohs(local.sin_port);
    }
    void SetOption(int level, int name, int value) {
        EXPECT_EQ(setsockopt(descriptor_, level, name, &value, sizeof value), 0);
    }

    // How many bytes the system took.
    std::size_t Offer(std::string_view bytes) {
        const ssize_t sent =
            send(descriptor_, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        return sent < 0 ? 0 : static_cast<std::size_t>(sent);
    }
    void Write(std::string_view bytes) { EXPECT_EQ(Offer(bytes), bytes.size()); }
    // Reads what is there, and answers all that has come so far.
    std::string& Received() {
        char buffer[65536];
        ssize_t count = 1;
        while (end_ < 0 && (count = recv(descriptor_, buffer, sizeof buffer, MSG_DONTWAIT)) > 0) {
            received_.append(buffer, static_cast<std::size_t>(count));
        }
        if (count == 0 || (count < 0 && errno != EAGAIN)) {
            end_ = count == 0 ? 0 : errno;
        }
        return received_;
    }
    bool HasEnded() { return Received(), end_ >= 0; }
    bool WasReset() { return HasEnded() && end_ == ECONNRESET; }
    // Reads until the other side, which needs no more steps for that, has closed.
    std::string& ReadToEnd() {
        pollfd wanted{descriptor_, POLLIN, 0};
        EXPECT_TRUE(StepUntil([&] { poll(&wanted, 1, 100); }, [&] { return HasEnded(); }));
        return received_;
    }

    void Close() {
        if (descriptor_ >= 0) {
            close(std::exchange(descriptor_, -1));
        }
    }
    void Reset() {
        const linger abortive{1, 0};
        setsockopt(descriptor_, SOL_SOCKET, SO_LINGER, &abortive, sizeof abortive);
        Close();
    }

private:
    static sockaddr_in AddressOf(const char* address, int port) {
        sockaddr_in native{};
        native.sin_family = AF_INET;
        native.sin_port = htons(static_cast<std::uint16_t>(port));
        inet_pton(AF_INET, address, &native.sin_addr);
        return native;
    }

    int descriptor_ = -1;
    std::string received_;
    int end_ = -1;  // 0 after an orderly close, else the error
};

// More than the buffers of a loopback connection hold, without a byte that frames a message.
inline std::string LargeText(std::size_t size = 16 << 20) {
    std::string text;
    for (int line = 0; text.size() < size; ++line) {
        text +=
            "OBX|" + std::to_string(line) + std::string(1000, static_cast<char>('a' + line % 26));
    }
    text.resize(size);
    return text;
}
