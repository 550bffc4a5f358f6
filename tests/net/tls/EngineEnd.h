// One end of a TLS connection, on our own engine or on libssl, in memory, with all that it told its
// owner.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "net/tls/engine/TlsEngine.h"

inline constexpr std::uint32_t kAllVersions = 0x3FF0;

// A key and its certificates from tests/data/tls, such as "rsa" or "p256".
std::string TlsDataPath(std::string_view name);
TlsIdentityPtr LoadIdentity(std::string_view name);

// Leaves the content of records readable, so that a test can change protected messages.
std::unique_ptr<TlsCipherState> MakeNullCipher(const TlsCipherSuite&, TlsVersion version,
                                               const RecordKeys&, RecordDirection);

class EngineEnd final : public TlsCallbackAdapter {
public:
    // Trusts the root of the test certificates. A client's peer is "localhost".
    EngineEnd(TlsRole role, std::uint32_t protocolMask, std::string_view identityName = {});

    int Start();
    int Receive(std::string bytes) { return engine->Receive(bytes); }
    std::string TakeOutput();
    bool HasLogged(std::string_view part) const { return log.find(part) != std::string::npos; }

    // Before Start.
    TlsSettings settings;
    TlsEngineSetup setup;
    bool usesPlatform = false;  // then it trusts the system's anchors
    std::function<void(const PeerCertificate&, bool& accept)> onCertificate;
    std::function<void(CertificateChoice&)> onChoice;
    std::function<void(std::string_view line)> onLog;

    std::unique_ptr<TlsChannel> engine;
    std::string log;     // a line feed after each line
    std::string errors;  // "code text" and a line feed for each
    std::string data;
    int failureCode = 0;
    std::string failureText;
    int handshakes = 0;
    bool isClosed = false;
    bool isOutOfMemory = false;  // for SendRecordData

    void ReportError(int code, const char* text) override;
    void Log(const char* text) override;
    void VerifyPeerCertificate(const PeerCertificate& certificate, bool& accept) override;
    int SendRecordData(std::string_view bytes) override {
        return isOutOfMemory ? kOutOfMemory.code : output_.Append(bytes);
    }
    int Fail(int code, const char* text) override;
    void OnHandshakeComplete() override { handshakes++; }
    void DeliverData(std::string_view bytes) override { data.append(bytes); }
    void SelectCertificate(CertificateChoice& choice) override;
    OutputQueue& Output() override { return output_; }
    bool IsClosed() const override { return isClosed; }

private:
    OutputQueue output_;
};

// Whole records, or one hello of SSL 2.0.
using Records = std::vector<std::string>;
Records SplitRecords(std::string_view bytes);
std::string MakeRecord(ContentType type, std::string_view content);

// A client and a server that are joined by a wire.
struct EnginePair {
    explicit EnginePair(std::uint32_t protocolMask, std::string_view serverIdentity = "rsa",
                        std::string_view clientIdentity = {});

    void UseNullCipher();
    // Starts both and runs. True when both are established and neither has failed.
    bool Connect();
    // Carries flights to and fro until both ends are silent.
    void Run();
    // Whether some bytes pass each way.
    bool Talk();
    EngineEnd& End(TlsRole role) { return role == TlsRole::Client ? client : server; }

    EngineEnd client, server;
    // Sees every flight before its receiver, and may change it.
    std::function<void(TlsRole receiver, Records& flight)> tamper;
};
