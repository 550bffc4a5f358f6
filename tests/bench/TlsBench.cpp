// Both ends of a TLS connection in memory, on one core, beside bare libssl with the same suite and
// one key share of the same group. No chain is checked: our client has the certificate pinned.
// Run it with OPENSSL_CONF=/dev/null; arguments choose rows by a part of their name.
#include <malloc.h>
#include <openssl/ssl.h>

#include <cstdio>
#include <memory>

#include "bench/CryptoBench.h"
#include "bench/Measuring.h"
#include "bench/TlsSocketBench.h"
#include "net/tls/EngineEnd.h"
#include "net/tls/TlsNames.h"
#include "net/tls/platform/TlsSspi.h"

using namespace std::string_literals;

namespace {

constexpr std::size_t kSendLength = 65536;  // as the socket hands it to a channel

// One row of the benchmark: our name of the suite and that of libssl lead both sides to the same
// choice. Without algorithms, Rows leaves the row out on the platform path.
struct Setting {
    const char* name;
    TlsVersion version;
    const char *key, *suite, *openSslSuite;
    const char* algorithms = nullptr;  // the same suite on the platform path, if names can say it
};

// An owner that keeps nothing but the queue. Delivered bytes are copied, as SSL_read does.
class BareEnd final : public TlsCallbackAdapter {
public:
    // An error reported by the channel stops the benchmark, since its times would mean nothing.
    void ReportError(int, const char*) override { Require(false); }
    void Log(const char*) override {}
    void VerifyPeerCertificate(const PeerCertificate&, bool&) override {}
    // Records only gather in the queue here. Nothing reaches the other end until SendTo carries it
    // over.
    int SendRecordData(std::string_view bytes) override { return output.Append(bytes); }
    int Fail(int code, const char*) override { return code; }
    void OnHandshakeComplete() override {}
    void DeliverData(std::string_view bytes) override {
        static char sink[kMaxRecordContent];
        // copy returns how much it copied, at most the size of sink. A larger delivery would be
        // counted short and fail the check in Transfer.
        delivered += bytes.copy(sink, sizeof sink);
    }
    void SelectCertificate(CertificateChoice&) override {}
    OutputQueue& Output() override { return output; }
    bool IsClosed() const override { return false; }

    // The bytes are copied once, as by a memory BIO.
    void SendTo(BareEnd& other) {
        // Static, so its memory is used again and the transfers do not measure allocation. The
        // bytes are taken out before Consume, which ends the life of the view.
        static std::string wire;
        wire = output.View();
        output.Consume(wire.size());
        Require(other.channel->Receive(wire) == 0);
    }

    OutputQueue output;
    // Declared after output and so destroyed before it, while the queue is still there.
    std::unique_ptr<TlsChannel> channel;
    std::size_t delivered = 0;
};

using ChannelMaker = std::function<std::unique_ptr<TlsChannel>(BareEnd&, TlsRole)>;

// Two ends joined in memory; the constructor runs the whole handshake. The channels are made with
// references to the ends, so a pair has to stay where it was built: callers keep it as a local or
// behind a pointer.
struct OurPair {
    explicit OurPair(const ChannelMaker& make) {
        client.channel = make(client, TlsRole::Client);
        server.channel = make(server, TlsRole::Server);
        Require(server.channel->Start() == 0 && client.channel->Start() == 0);
        // A round carries the client's bytes over and the server's answer back. The loop ends when
        // that answer leaves the client with nothing to say.
        while (!client.output.IsEmpty()) {
            client.SendTo(server);
            server.SendTo(client);
        }
        // Empty queues alone could also mean that both ends are stuck, hence this check.
        Require(client.channel->IsEstablished() && server.channel->IsEstablished());
    }
    // One direction only. The server has decrypted and counted the bytes by the time SendTo
    // returns, so the check can follow at once.
    void Transfer(std::string_view bytes) {
        server.delivered = 0;
        Require(client.channel->Send(bytes) == 0);
        client.SendTo(server);
        Require(server.delivered == bytes.size());
    }

    BareEnd client, server;
};

// Both ends get the same settings, with one version, one suite and one group for each version.
// That leaves nothing to negotiate and keeps the work equal to that of the peer.
TlsSettings OurSettings(const Setting& setting) {
    TlsSettings settings;
    settings.enabledProtocols = MaskOfVersion(setting.version);
    settings.enabledCipherSuites = setting.suite;
    settings.tls13KeyShares = "ecdhe_x25519";
    settings.tls12Groups = "ecdhe_secp256r1";
    settings.acceptedCertificate = LoadIdentity(setting.key)->chain[0];
    return settings;
}

// Settings and identity are loaded once and captured, so a handshake row does not measure the
// reading of files. The client is given a name to expect, the server an identity.
ChannelMaker OwnEngine(const Setting& setting) {
    return [settings = OurSettings(setting), identity = LoadIdentity(setting.key)](BareEnd& end,
                                                                                   TlsRole role) {
        return std::make_unique<TlsEngine>(end, role == TlsRole::Client
                                                    ? TlsEngineSetup{role, settings, "localhost"}
                                                    : TlsEngineSetup{role, settings, {}, identity});
    };
}

// Needs setting.algorithms, which replaces the suite name here. The credentials are acquired once
// and shared by all pairs of this maker, as the peer's pairs share one SSL_CTX.
ChannelMaker PlatformPath(const Setting& setting) {
    TlsSettings settings = OurSettings(setting);
    settings.enabledCipherSuites = setting.algorithms;
    SspiCredentialsPtr client, server;
    std::string text, reason;
    Require(AcquireCredentials({TlsRole::Client, settings, nullptr}, client, text, reason) == 0 &&
            AcquireCredentials({TlsRole::Server, settings, LoadIdentity(setting.key)}, server, text,
                               reason) == 0);
    return [=](BareEnd& end, TlsRole role) {
        return std::make_unique<TlsSspi>(
            end, TlsSspiSetup{role == TlsRole::Client ? client : server, settings, "localhost"});
    };
}

using Context = std::shared_ptr<SSL_CTX>;

// The platform path leaves the groups, encrypt-then-MAC and the tickets of TLS 1.2 as libssl has
// them, and so does the peer of its rows.
Context TheirContext(const Setting& setting, bool isBesidePlatform) {
    const Context context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
    SSL_CTX* const c = context.get();
    const bool isTls13 = setting.version == kTls13;
    const std::string path = TlsDataPath(setting.key);
    SSL_CTX_set_options(c, isBesidePlatform ? 0 : SSL_OP_NO_TICKET | SSL_OP_NO_ENCRYPT_THEN_MAC);
    // No session is kept, so each handshake is a full one.
    SSL_CTX_set_session_cache_mode(c, SSL_SESS_CACHE_OFF);
    // Keeps libssl from searching for further certificates to send along with the configured one.
    SSL_CTX_set_mode(c, SSL_MODE_NO_AUTO_CHAIN);
    // Accepts the certificate at once. Without it libssl would go through building and checking a
    // chain, work that our side does not do.
    SSL_CTX_set_cert_verify_callback(
        c, [](X509_STORE_CTX*, void*) { return 1; }, nullptr);
    // Equal lowest and highest versions leave one to choose. TLS 1.3 suites have a setter of their
    // own in libssl, and the call for older versions does not select them.
    Require(SSL_CTX_set_min_proto_version(c, setting.version) == 1 &&
            SSL_CTX_set_max_proto_version(c, setting.version) == 1 &&
            SSL_CTX_set_num_tickets(c, 0) == 1 &&
            (isTls13 ? SSL_CTX_set_ciphersuites : SSL_CTX_set_cipher_list)(
                c, setting.openSslSuite) == 1 &&
            (isBesidePlatform || SSL_CTX_set1_groups_list(c, isTls13 ? "X25519" : "P-256") == 1) &&
            SSL_CTX_use_certificate_file(c, path.c_str(), SSL_FILETYPE_PEM) == 1 &&
            SSL_CTX_use_PrivateKey_file(c, path.c_str(), SSL_FILETYPE_PEM) == 1);
    return context;
}

class TheirPair {
public:
    explicit TheirPair(const Context& context)
        : client_(SSL_new(context.get()), SSL_free), server_(SSL_new(context.get()), SSL_free) {
        BIO *up = BIO_new(BIO_s_mem()), *down = BIO_new(BIO_s_mem());
        // Each BIO is read by one end and written by the other. SSL_set_bio takes over one
        // reference for each use, so both need a second one, or the two SSL_free calls would
        // release them twice.
        BIO_up_ref(up);
        BIO_up_ref(down);
        SSL_set_bio(client_.get(), down, up);
        SSL_set_bio(server_.get(), up, down);
        bool isDone = false;
        // With TLS 1.3 both calls succeed in round two. With TLS 1.2 the server finishes in round
        // two and the client only in round three, where SSL_accept simply succeeds again.
        for (int round = 0; round < 3 && !isDone; round++) {
            isDone = SSL_connect(client_.get()) == 1;
            isDone &= SSL_accept(server_.get()) == 1;
        }
        Require(isDone);
    }
    void Transfer(std::string_view bytes) {
        static char sink[kMaxRecordContent];
        Require(SSL_write(client_.get(), bytes.data(), static_cast<int>(bytes.size())) > 0);
        // SSL_read gives at most one record of 16384 bytes at a time, so 65536 bytes take at least
        // four calls.
        for (std::size_t done = 0; done < bytes.size();) {
            const int count = SSL_read(server_.get(), sink, sizeof sink);
            Require(count > 0);
            done += static_cast<std::size_t>(count);
        }
    }

private:
    std::unique_ptr<SSL, decltype(&SSL_free)> client_, server_;
};

// The names of TLS 1.3 suites are the same for both sides, so the tables use each constant twice.
constexpr char kAes128[] = "TLS_AES_128_GCM_SHA256", kAes256[] = "TLS_AES_256_GCM_SHA384";
constexpr char kChaCha[] = "TLS_CHACHA20_POLY1305_SHA256";
constexpr Setting kHandshakes[] = {
    {"hello 1.2 RSA", kTls12, "rsa", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256",
     "ECDHE-RSA-AES128-GCM-SHA256", "CALG_AES_128"},
    {"hello 1.2 P-256", kTls12, "p256", "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256",
     "ECDHE-ECDSA-AES128-GCM-SHA256", "CALG_AES_128"},
    {"hello 1.3 RSA", kTls13, "rsa", kAes128, kAes128, "CALG_AES_128"},
    {"hello 1.3 P-256", kTls13, "p256", kAes128, kAes128, "CALG_AES_128"},
};
// main picks rows 1 and 6 by their index for the memory figures, so a change of order changes what
// is printed there.
constexpr Setting kTransfers[] = {
    {"1.2 AES-128-GCM", kTls12, "rsa", "TLS_RSA_WITH_AES_128_GCM_SHA256", "AES128-GCM-SHA256",
     "CALG_RSA_KEYX;CALG_AES_128"},
    {"1.3 AES-128-GCM", kTls13, "rsa", kAes128, kAes128, "CALG_AES_128"},
    {"1.3 AES-256-GCM", kTls13, "rsa", kAes256, kAes256, "CALG_AES_256"},
    {"1.3 ChaCha20", kTls13, "rsa", kChaCha, kChaCha},
    {"1.2 AES-CBC SHA-1", kTls12, "rsa", "TLS_RSA_WITH_AES_128_CBC_SHA", "AES128-SHA",
     "CALG_RSA_KEYX;CALG_AES_128;CALG_SHA1"},
    {"1.2 AES-CBC SHA-256", kTls12, "rsa", "TLS_RSA_WITH_AES_128_CBC_SHA256", "AES128-SHA256"},
    {"1.2 AES-CBC SHA-384", kTls12, "rsa", "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384",
     "ECDHE-RSA-AES256-SHA384"},
};

void AddRow(const Setting& setting, bool isPlatform, bool isTransfer,
            std::vector<CryptoBenchRow>& rows) {
    // Static, so the closures of the rows can use it without a copy and it outlives them.
    static const std::string kBytes(kSendLength, 'x');
    const std::string name = (isPlatform ? "platform "s : "own "s) + setting.name;
    const ChannelMaker make = isPlatform ? PlatformPath(setting) : OwnEngine(setting);
    const Context context = TheirContext(setting, isPlatform);
    // Made for handshake rows too, so that the suite agreed on is checked before anything is
    // measured.
    const auto ours = std::make_shared<OurPair>(make);
    Require(RegisteredSuiteName(ours->client.channel->Session()->suite) == ViewOf(setting.suite));
    if (!isTransfer) {
        // Each run builds and drops a whole pair; the 0 stands where a transfer has its number of
        // bytes.
        rows.push_back({name, 0, [=] { OurPair pair(make); }, [=] { TheirPair pair(context); }});
        return;
    }
    // Both connections stay open across all runs. They are held by shared_ptr because
    // std::function needs closures that can be copied.
    const auto theirs = std::make_shared<TheirPair>(context);
    rows.push_back(
        {name, kSendLength, [=] { ours->Transfer(kBytes); }, [=] { theirs->Transfer(kBytes); }});
}

std::vector<CryptoBenchRow> Rows(bool isPlatform) {
    std::vector<CryptoBenchRow> rows;
    for (const Setting& setting : kHandshakes) {
        AddRow(setting, isPlatform, false, rows);
    }
    for (const Setting& setting : kTransfers) {
        if (!isPlatform || setting.algorithms != nullptr) {
            AddRow(setting, isPlatform, true, rows);
        }
    }
    return rows;
}

// Of one end, after a transfer, when the socket has given its empty queue back.
void PrintIdleMemory(const Setting& setting) {
    constexpr std::size_t kPairs = 50;
    std::vector<std::unique_ptr<OurPair>> pairs;
    const std::size_t before = mallinfo2().uordblks;
    while (pairs.size() < kPairs) {
        OurPair& pair = *pairs.emplace_back(std::make_unique<OurPair>(OwnEngine(setting)));
        pair.Transfer(std::string(kSendLength, 'x'));
        pair.client.output.ReleaseIfEmpty();
        pair.server.output.ReleaseIfEmpty();
    }
    std::printf("own %-20s %10zu bytes when idle\n", setting.name,
                (mallinfo2().uordblks - before) / kPairs / 2);
}

}  // namespace

int main(int argc, char** argv) {
    RunBenchRows({Rows(false), Rows(true)}, argc, argv);
    if (argc < 2) {
        PrintIdleMemory(kTransfers[1]);
        PrintIdleMemory(kTransfers[6]);
    }
    // "sockets" is no part of a row's name, so with it as the only argument no row runs and just
    // this is printed.
    if (argc < 2 || ViewOf(argv[1]) == "sockets") {
        PrintSocketMemory();
    }
    return 0;
}
