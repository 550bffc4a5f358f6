/*
 * Runs TLS connections in memory. Each end owns an engine, whose output collects in a queue and
 * whose callbacks are written down in public fields or passed to a test's hooks. The pair empties
 * one end's queue, splits it into records, lets a test change them and feeds them to the other
 * end, until both queues are empty. Settings, identity and cipher factory have to be in place
 * before Start, which creates the engine from them.
 */
#include "net/tls/EngineEnd.h"

#include <map>
#include <stdexcept>

#include "Texts.h"
#include "net/tls/platform/TlsSspi.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"

namespace {

// The key has to be the first block of the file, as the blocks after it all become the chain, in
// their order. A failure of any step ends in the exception.
TlsIdentityPtr ReadIdentity(std::string_view name) {
    const std::string text = ReadFile(TlsDataPath(name));
    std::deque<PemBlock> blocks;
    ByteString error;
    KeyMaterial key;
    std::vector<std::string> chain;
    TlsIdentityPtr identity;
    if (ParsePemBlocks(text, blocks, error) == 0 && ReadPemKeyText(key, text) == 0) {
        for (std::size_t i = 1; i < blocks.size(); i++) {
            chain.emplace_back(blocks[i].body.View());
        }
        if (TlsIdentity::Make(chain, false, key, identity) == 0) {
            return identity;
        }
    }
    throw std::runtime_error("cannot read " + TlsDataPath(name));
}

class NullCipher final : public TlsCipherState {
public:
    explicit NullCipher(bool carriesType) : carriesType_(carriesType) {}

    // The flag counts as 0 or 1: for TLS 1.3 five bytes of content make a fragment of six, with
    // the type at the end.
    std::size_t FragmentLength(std::size_t length) const override { return length + carriesType_; }
    int Seal(ContentType type, std::string_view content, std::uint8_t* fragment) override {
        std::uint8_t* const end = std::copy(content.begin(), content.end(), fragment);
        std::fill_n(end, carriesType_, static_cast<std::uint8_t>(type));
        return 0;
    }
    OpenedRecord Open(ContentType, TlsVersion, std::span<std::uint8_t> fragment) override {
        // All bits set means authentic. The length spans the whole fragment, so the type byte that
        // Seal appended is still part of it.
        return {.isAuthentic = ~std::uint64_t{0}, .length = fragment.size()};
    }

private:
    const bool carriesType_;
};

}  // namespace

std::string TlsDataPath(std::string_view name) {
    return std::string(TEST_DATA "/tls/").append(name).append(".pem");
}

TlsIdentityPtr LoadIdentity(std::string_view name) {
    static std::map<std::string, TlsIdentityPtr> loaded;
    // An empty name leaves a null entry and so means no identity. If reading throws, the entry
    // also stays null, and the next call tries again.
    TlsIdentityPtr& identity = loaded[std::string(name)];
    if (identity == nullptr && !name.empty()) {
        identity = ReadIdentity(name);
    }
    return identity;
}

std::unique_ptr<TlsCipherState> MakeNullCipher(const TlsCipherSuite&, TlsVersion version,
                                               const RecordKeys&, RecordDirection) {
    return std::make_unique<NullCipher>(version == kTls13);
}

EngineEnd::EngineEnd(TlsRole role, std::uint32_t protocolMask, std::string_view identityName)
    : setup{.role = role,
            .settings = settings,
            .serverName = role == TlsRole::Client ? "localhost" : "",
            .identity = LoadIdentity(identityName)} {
    static const std::string kRoot = ReadFile(TlsDataPath("root"));
    settings.enabledProtocols = protocolMask;
    settings.caCerts = kRoot;
}

// If the platform's credentials cannot be had, this returns before an engine exists, with the
// reason in failureText. Receive needs an engine and must not follow such a failure.
int EngineEnd::Start() {
    if (usesPlatform) {
        SspiCredentialsPtr credentials;
        std::string reason;
        RETURN_IF_ERROR(AcquireCredentials({setup.role, settings, setup.identity}, credentials,
                                           failureText, reason));
        engine =
            std::make_unique<TlsSspi>(*this, TlsSspiSetup{credentials, settings, setup.serverName});
    } else {
        engine = std::make_unique<TlsEngine>(*this, setup);
    }
    return engine->Start();
}

std::string EngineEnd::TakeOutput() {
    // Copies first, since the view refers to the queue's own bytes, which Consume gives up.
    std::string bytes(output_.View());
    output_.Consume(bytes.size());
    return bytes;
}

void EngineEnd::ReportError(int code, const char* text) {
    errors += std::to_string(code) + " " + text + "\n";
}

void EngineEnd::Log(const char* text) {
    log.append(text).append("\n");
    if (onLog) {
        onLog(text);
    }
}

void EngineEnd::VerifyPeerCertificate(const PeerCertificate& certificate, bool& accept) {
    if (onCertificate) {
        onCertificate(certificate, accept);
    }
}

// Returns the code so that a caller can pass it straight on. A second failure replaces failureCode
// and failureText, while errors keeps both.
int EngineEnd::Fail(int code, const char* text) {
    ReportError(code, text);
    failureText = text;
    return failureCode = code;
}

void EngineEnd::SelectCertificate(CertificateChoice& choice) {
    if (onChoice) {
        onChoice(choice);
    }
}

Records SplitRecords(std::string_view bytes) {
    Records records;
    while (bytes.size() >= kRecordHeaderLength) {
        // The types of TLS records lie below 0x80, so a set top bit marks the two-byte header of
        // SSL 2.0 with 15 bits of length. 80 2E gives 2 + 46 = 48 bytes, and 16 03 03 00 05 gives
        // 5 + 5 = 10.
        const bool isSsl2 = (bytes[0] & 0x80) != 0;
        const std::size_t size = isSsl2 ? 2 + (LoadBig<std::uint16_t>(&bytes[0]) & 0x7FFF)
                                        : kRecordHeaderLength + LoadBig<std::uint16_t>(&bytes[3]);
        records.emplace_back(bytes.substr(0, size));
        // Uses the length really taken: substr clips a record that is cut short, and removing its
        // claimed size would run past the end. A rest shorter than a record header is dropped.
        bytes.remove_prefix(records.back().size());
    }
    return records;
}

std::string MakeRecord(ContentType type, std::string_view content) {
    return std::string(
        TlsWriter().U8(static_cast<std::uint8_t>(type)).U16(kTls12).Field(2, content).View());
}

EnginePair::EnginePair(std::uint32_t protocolMask, std::string_view serverIdentity,
                       std::string_view clientIdentity)
    : client(TlsRole::Client, protocolMask, clientIdentity),
      server(TlsRole::Server, protocolMask, serverIdentity) {
    client.settings.tls13KeyShares = "ecdhe_x25519";  // the other shares only cost time
    server.settings.authenticateClients = !clientIdentity.empty();
}

void EnginePair::UseNullCipher() {
    // Both ends must change together, and before they start, or one would read the other's records
    // with a different cipher.
    client.setup.options.makeCipherState = server.setup.options.makeCipherState = MakeNullCipher;
}

bool EnginePair::Connect() {
    server.Start();
    client.Start();
    Run();
    return client.handshakes == 1 && server.handshakes == 1 && client.failureCode == 0 &&
           server.failureCode == 0;
}

void EnginePair::Run() {
    while (!client.Output().IsEmpty() || !server.Output().IsEmpty()) {
        for (const TlsRole receiver : {TlsRole::Server, TlsRole::Client}) {
            // Takes the whole flight before delivering any of it, so replies to its records wait
            // for a later turn. The server receives first because the client speaks first.
            Records flight = SplitRecords(End(OtherSide(receiver)).TakeOutput());
            if (tamper && !flight.empty()) {
                tamper(receiver, flight);
            }
            for (const std::string& record : flight) {
                End(receiver).Receive(record);
            }
        }
    }
}

bool EnginePair::Talk() {
    // Run appends to these, so text left from an earlier talk would spoil the comparison.
    client.data = server.data = "";
    const bool isSent = client.engine->Send("question") == 0 && server.engine->Send("answer") == 0;
    Run();
    return isSent && server.data == "question" && client.data == "answer";
}
