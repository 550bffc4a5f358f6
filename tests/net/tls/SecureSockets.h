// A client and a listener of the socket chain that write down what TLS tells them, and tests that
// run on both engines. Both trust the root of tests/data/tls.
#pragma once

#include <algorithm>

#include "Texts.h"
#include "net/SocketFixture.h"
#include "net/server/DaemonEvents.h"
#include "net/server/TcpDaemon.h"
#include "net/tls/EngineEnd.h"

enum class Engine { Platform, Own };

// These are bit masks. kTls12And13 is kOnlyTls13 plus 3072, the two top bits of kUpToTls12.
inline constexpr int kUpToTls12 = 4032;
inline constexpr int kTls12And13 = 15360;
inline constexpr int kOnlyTls13 = 12288;

inline std::string ReadTlsData(std::string_view name) {
    return ReadFile(TlsDataPath(name));
}

// The system's anchors are read once in a process, and local settings would change libssl's suites.
inline const bool kIsEnvironmentSet =
    setenv("SSL_CERT_FILE", TlsDataPath("root").c_str(), 1) == 0 &&
    setenv("OPENSSL_CONF", "/dev/null", 1) == 0;

inline void UseEngine(SocketBase& socket, Engine engine, int protocols = kUpToTls12) {
    Configure(socket, "SSLEnabledProtocols=" + std::to_string(protocols));
    Configure(socket, std::string("UseInternalSecurityAPI=") + (engine == Engine::Own ? "1" : "0"));
}

// A failed assertion returns from this helper alone, so the calling test or constructor carries on
// with its failure recorded.
inline void SelectCertificate(SocketBase& socket, std::string_view name) {
    ASSERT_EQ(socket.SetSSLCertEncoded(ReadTlsData(name)), 0) << socket.LastErrorText();
}

// Counts lines, so a line that holds the part twice counts once.
inline int CountLines(const Lines& lines, std::string_view part) {
    return static_cast<int>(std::ranges::count_if(
        lines, [&](const std::string& line) { return line.find(part) != line.npos; }));
}

class SecureClient : public Recorded<ProtocolClient> {
public:
    // A copy of what one callback showed. accept is the engine's proposal, stored before
    // onCertificate may overturn it.
    struct Shown {
        std::string encoded, subject, issuer, status;
        bool accept;
    };

    explicit SecureClient(Engine engine, int protocols = kUpToTls12) {
        UseEngine(*this, engine, protocols);
        SetSSLEnabled(true);
        SetTimeout(100, true);
        SetEol("\n");
    }

    int Reach(int port) { return ConnectTo("localhost", port); }
    // The answer to a line, or the code.
    std::string Ask(std::string_view line) {
        // A reply and a failure share one string, so a test should not let the peer answer with a
        // bare number that could pass for a code.
        const int code = SendCommand(line, {}, "\n");
        return code == 0 ? std::string(Reply().View()) : std::to_string(code);
    }
    std::string Presented() {
        std::string_view text;
        GetAuxBlob(text);
        return std::string(text);
    }

    Lines log, errors;
    std::vector<Shown> certificates;
    std::function<void(bool& accept)> onCertificate;
    std::function<void()> onLog;

protected:
    int FireError(int code, const char* text) override {
        errors.push_back(std::to_string(code) + " " + text);
        return 0;
    }
    int FireSSLStatus(const char* message) override {
        log.emplace_back(message);
        // The line is already in log when the hook runs, so the hook can look at it there.
        if (onLog) {
            onLog();
        }
        return 0;
    }
    int FireSSLServerAuthentication(const PeerCertificate& shown, bool& accept) override {
        certificates.push_back(
            {std::string(shown.encoded), shown.subject, shown.issuer, shown.status, accept});
        if (onCertificate) {
            onCertificate(accept);
        }
        return 0;
    }
};

// Sends back whatever it gets, unless told otherwise.
class SecureListener : public TcpDaemon, EventSink {
public:
    explicit SecureListener(Engine engine, int protocols = kUpToTls12,
                            std::string_view key = "rsa") {
        // The sink comes first, so that events during the rest of the setup are recorded too.
        SetSink(this);
        UseEngine(*this, engine, protocols);
        SetSSLEnabled(true);
        SelectCertificate(*this, key);
        EXPECT_EQ(SetLocalHost("127.0.0.1"), 0);
    }

    // Answers the port.
    int Start() {
        EXPECT_EQ(SetListening(true), 0) << LastErrorText();
        return GetLocalPort();
    }
    // Runs the daemon's events between checks of the condition. The result must be looked at, as
    // the wait can also end without the condition being met.
    [[nodiscard]] bool Until(const std::function<bool()>& condition) {
        return StepUntil([this] { DoEvents(); }, condition);
    }

    Lines events, log, errors;
    Lines certificates;  // subject and status
    std::string data;
    bool echoes = true;
    // The code that Send must return for each echo. A test that expects the echo to fail sets it
    // beforehand.
    int echoResult = 0;
    // While empty, the engine's own decision about a client certificate stands.
    std::optional<bool> verdict;
    std::function<void(int id)> onLog;

private:
    // Tells events apart by the address of their type. The position of an argument depends on the
    // event: code and text are at 1 and 2 for connections and errors, but a status line has its
    // connection at 0 and its text at 1.
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        // A lambda, so that these two are read just in the branches where the arguments have this
        // layout.
        const auto codeAndText = [&] {
            return std::to_string(arguments[1].Number()) + " " + arguments[2].Text();
        };
        if (&type == &daemon_events::kConnected || &type == &daemon_events::kDisconnected) {
            events.push_back(type.name + (" " + codeAndText()));
        } else if (&type == &daemon_events::kError) {
            errors.push_back(codeAndText());
        } else if (&type == &daemon_events::kSslStatus) {
            log.emplace_back(arguments[1].Text());
            if (onLog) {
                onLog(static_cast<int>(arguments[0].Number()));
            }
        } else if (&type == &daemon_events::kSslClientAuthentication) {
            certificates.push_back(arguments[2].Text() + std::string(": ") + arguments[4].Text());
            // Writing the argument back is how the verdict reaches the daemon. Without a verdict
            // the proposed value is stored again, as 0 or 1.
            arguments[5].StoreNumber(verdict.value_or(arguments[5].Number() != 0));
        }
        return 0;
    }
    void OnConnectionData(DaemonConnection& connection, std::string_view bytes, bool) override {
        // Bytes of all connections run together here in the order of their arrival.
        data += bytes;
        if (echoes) {
            EXPECT_EQ(connection.Send(bytes), echoResult);
        }
    }
};

using Words = std::vector<std::string>;

// Takes the first list by value and extends that copy, so neither operand changes and sums can be
// chained.
inline Words operator+(Words first, const Words& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

class OnBothEngines : public testing::TestWithParam<Engine> {
protected:
    bool IsPlatform() const { return GetParam() == Engine::Platform; }
};

// The name of a run comes from its index, so Platform must stay first among the values. The first
// argument is left empty so that the tests' names get no prefix.
#define RUN_ON_BOTH_ENGINES(Suite)                                                    \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(Engine::Platform, Engine::Own), \
                             [](const auto& row) { return row.index == 0 ? "Platform" : "Own"; })
