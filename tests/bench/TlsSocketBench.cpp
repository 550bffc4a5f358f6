/*
 * Measures the heap that TLS takes in real connections, once with the own engine and once with the
 * platform's. A sender and a server share the process, so each figure is a difference between two
 * readings of the same heap. One connection first pushes 4 GiB at a slow reader to find the peak;
 * then 200 idle ones are dropped, the accepted side before the clients, to find the cost of each
 * side.
 */
#include "bench/TlsSocketBench.h"

#include <malloc.h>

#include <deque>

#include "bench/Measuring.h"
#include "net/ProtocolClient.h"
#include "net/server/TcpDaemon.h"
#include "net/tls/EngineEnd.h"
#include "pki/stores/CertStore.h"

namespace {

// Large blocks that malloc maps on their own are missing from uordblks, so hblkhd is added.
std::size_t HeapInUse() {
    const struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
}

// It reads only while the sender waits, so the sender's queue is always full.
class Reader : public TcpDaemon {
public:
    explicit Reader(bool isOwnEngine) {
        Tls().engineSelector = isOwnEngine;
        SetSSLEnabled(true);
        Require(Certificates().Load(TlsDataPath("rsa"), "", "*", StoreType::PemFile) == 0 &&
                SetLocalHost("127.0.0.1") == 0 && SetListening(true) == 0);
    }

    std::uint64_t received = 0;
    std::size_t peak = 0;

private:
    void OnConnectionData(DaemonConnection& connection, std::string_view bytes, bool) override {
        connection.SetWholeBlocks(true);
        received += bytes.size();
        peak = std::max(peak, HeapInUse());
    }
};

void Deliver(ProtocolClient& sender, Reader& reader, std::string_view bytes, int times) {
    // Taken before sending, since the reader counts across connections.
    const std::uint64_t total = reader.received + bytes.size() * times;
    sender.SetTimeout(100, true);
    Require(sender.ConnectTo("127.0.0.1", reader.GetLocalPort()) == 0);
    for (int i = 0; i < times; ++i) {
        Require(sender.Send(bytes) == 0);
    }
    Require(sender.WaitUntil([&] { return reader.received == total; }) == 0);
}

void PrintMemory(bool isOwnEngine) {
    constexpr std::size_t kIdlePairs = 200;
    const char* const engine = isOwnEngine ? "own" : "platform";
    const std::string mebibyte(1 << 20, 'x');
    Reader reader(isOwnEngine);
    ProtocolClient sender;
    sender.Tls().engineSelector = isOwnEngine;
    sender.Tls().acceptedCertificate = LoadIdentity("rsa")->chain[0];
    sender.SetSSLEnabled(true);
    Deliver(sender, reader, "x", 1);  // for what is made only once
    Require(sender.Disconnect() == 0);

    std::size_t before = HeapInUse();
    Deliver(sender, reader, mebibyte, 4096);
    std::printf("%-8s 4 GiB to a slow reader %10zu bytes at most, both ends\n", engine,
                reader.peak - before);

    // A deque leaves its clients in place as it grows.
    std::deque<ProtocolClient> clients;
    for (std::size_t i = 0; i < kIdlePairs; ++i) {
        ProtocolClient& client = clients.emplace_back();
        client.CopyTlsSettings(sender);
        client.SetSSLEnabled(true);
        Deliver(client, reader, mebibyte, 1);
    }
    before = HeapInUse();
    // Drops the accepted connections while the clients still exist, so the difference belongs to
    // the server's side alone.
    reader.Init();
    std::printf("%-8s an idle accepted connection %5zu bytes\n", engine,
                (before - HeapInUse()) / kIdlePairs);
    before = HeapInUse();
    clients.clear();
    std::printf("%-8s an idle client %18zu bytes\n", engine, (before - HeapInUse()) / kIdlePairs);
}

}  // namespace

void PrintSocketMemory() {
    PrintMemory(true);
    PrintMemory(false);
}
