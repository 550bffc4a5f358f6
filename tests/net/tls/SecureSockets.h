// A client of the socket chain that writes down what TLS tells it, and tests that run on both
// engines. Both trust the root of tests/data/tls.
#pragma once

#include <algorithm>
#include <fstream>
#include <sstream>

#include "net/SocketFixture.h"
#include "net/tls/EngineEnd.h"

enum class Engine { Platform, Own };

inline constexpr int kUpToTls12 = 4032;
inline constexpr int kTls12And13 = 15360;
inline constexpr int kOnlyTls13 = 12288;

inline std::string ReadTlsData(std::string_view name) {
    std::ostringstream text;
    text << std::ifstream(TlsDataPath(name)).rdbuf();
    return text.str();
}

// The system's anchors are read once in a process, and local settings would change libssl's suites.
inline const bool kIsEnvironmentSet =
    setenv("SSL_CERT_FILE", TlsDataPath("root").c_str(), 1) == 0 &&
    setenv("OPENSSL_CONF", "/dev/null", 1) == 0;

inline void UseEngine(SocketBase& socket, Engine engine, int protocols = kUpToTls12) {
    Configure(socket, "SSLEnabledProtocols=" + std::to_string(protocols));
    Configure(socket, std::string("UseInternalSecurityAPI=") + (engine == Engine::Own ? "1" : "0"));
}

inline void SelectCertificate(SocketBase& socket, std::string_view name) {
    ASSERT_EQ(socket.SetSSLCertEncoded(ReadTlsData(name)), 0) << socket.LastErrorText();
}

inline int CountLines(const Lines& lines, std::string_view part) {
    return static_cast<int>(std::ranges::count_if(
        lines, [&](const std::string& line) { return line.find(part) != line.npos; }));
}

class SecureClient : public Recorded<ProtocolClient> {
public:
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

class OnBothEngines : public testing::TestWithParam<Engine> {
protected:
    bool IsPlatform() const { return GetParam() == Engine::Platform; }
};

#define RUN_ON_BOTH_ENGINES(Suite)                                                    \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(Engine::Platform, Engine::Own), \
                             [](const auto& row) { return row.index == 0 ? "Platform" : "Own"; })
