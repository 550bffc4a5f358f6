// After a first byte that is even, the input is all that a server sends, and its cutting must make
// no difference. After an odd one it is the messages behind a real key exchange: authentication,
// channels, further exchanges.
#include <atomic>

#include "fuzz/Cutting.h"
#include "fuzz/SshFuzzServer.h"
#include "ssh/SshEvents.h"

namespace {

// Believes every host key, and keeps what it is told. Logged packets hold random bytes.
class Listener final : public SshListener {
public:
    std::string told;

    void OnStatus(const std::string& message) override { told += message + '\n'; }
    void OnLogLine(int /*level*/, const std::string& /*text*/) override {}
    void OnDebugLine(std::string_view /*text*/) override {}
    void OnWarning(int /*code*/, const std::string& text) override { told += text; }
    bool AcceptsHostKey(const SshHostKey& key) override { return !key.blob.empty(); }
    int Dispatch(std::string_view payload) override { return told += payload, 0; }
};

template <class Next>
std::string ReadStream(std::uint32_t logLevel, Next next) {
    SshSettings settings;
    settings.logLevel = logLevel;
    // Without the large groups, which take a second for each input.
    settings.lists.keyExchange =
        "curve25519-sha256,ecdh-sha2-nistp256,diffie-hellman-group1-sha1,"
        "diffie-hellman-group-exchange-sha256,diffie-hellman-group-exchange-sha1";
    Listener listener;
    SshSession session(settings, listener);
    int code = session.Start();
    for (std::string_view block; code == 0 && next(block);) {
        code = session.ReceiveData(block);
    }
    return listener.told + std::to_string(code) + session.FirstFailure().text;
}

// Has the server send its next message as soon as the client waits for one. Its own messages are
// delivered inside that wait, which is on the same thread, so no time passes.
class Prompter final : public EventSink, private SocketBase {
public:
    explicit Prompter(ByteReader& input) : input_(input) {}

    void Start(SshFuzzServer& server) {
        server_ = &server;
        server_.notify_one();
        hasEnded_.wait(false);
    }
    void End() {
        hasEnded_ = true;
        hasEnded_.notify_one();
    }

    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        if (&type == &kSshCustomAuthEvent) {
            return arguments[0].StoreText("32");
        }
        if (&type == &kSshKeyboardInteractiveEvent) {
            return arguments[3].StoreText("answer");
        }
        const std::string_view line = &type == &kLogEvent ? arguments[1].Text() : "";
        isLoggingOn_ |= line.starts_with("[SSH] Outgoing packet type (5)");
        if (isLoggingOn_ && line.starts_with("[SSH]") && !std::exchange(isPosted_, true)) {
            PostToSelf();
        }
        return 0;
    }

private:
    void HandleMessage(const platform::Message& /*message*/) override {
        isPosted_ = false;
        server_.wait(nullptr);
        std::string_view payload;
        while (payload.empty() && !input_.Rest().empty()) {
            payload = NextPiece(input_);
        }
        payload.empty() ? server_.load()->EndOutput() : server_.load()->Send(payload);
    }

    ByteReader& input_;
    std::atomic<SshFuzzServer*> server_ = nullptr;
    std::atomic<bool> hasEnded_ = false;
    bool isLoggingOn_ = false;
    bool isPosted_ = false;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ByteReader input({reinterpret_cast<const char*>(data), size});
    const std::uint8_t choice = input.U8();
    const std::uint32_t logLevel = choice % 8 < 4 ? 2 : 3;  // dumps take half of the time
    if (choice % 2 == 0) {
        return CheckAnyCutting(data, size, [&](auto next) { return ReadStream(logLevel, next); });
    }
    Prompter prompter(input);
    RunAgainst(
        [&](SshFuzzServer& server) {
            if (server.ExchangeKeys()) {
                prompter.Start(server);
            }
        },
        [&](SFTP& sftp) {
            sftp.SetSink(&prompter);
            sftp.Ssh().logLevel = logLevel;
            sftp.SetAuthMode(choice % 4 == 3 ? SshCredentials::Mode::Custom
                                             : SshCredentials::Mode::Password);
            (void)sftp.Logon();
            sftp.Logoff();
            prompter.End();
        });
    return 0;
}
