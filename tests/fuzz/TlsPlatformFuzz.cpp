// What the platform path reads for itself: the records of hellos and certificates on their own, and
// as they reach either role of a channel, in any cutting.
#include <cstdint>
#include <cstdlib>

#include "net/tls/EngineEnd.h"
#include "net/tls/TlsNames.h"
#include "net/tls/platform/PlainRecords.h"
#include "net/tls/platform/TlsSspi.h"

namespace {

// The argument runs from the start of one record to the end of the input, so the readers have to
// find the record's end themselves.
void ReadRecord(std::string_view record) {
    std::string version, suites;
    int length = 0;
    CertificateReport report;
    TlsHandshakeMessageType(record);
    (void)DescribeNegotiatedHello(record, version, suites, length);
    (void)DescribeOfferedSuites(record, suites);
    // Result 0 would accept the chain. The .invalid domain is reserved, so no certificate from the
    // input may pass for this name.
    if (ParseServerCertificate(record, report) &&
        VerifyCertificateChain({&report.der, 1}, {.serverName = "nobody.invalid"}).result == 0) {
        std::abort();
    }
}

SspiCredentialsPtr Acquire(TlsRole role) {
    SspiCredentialsPtr credentials;
    std::string text, reason;
    if (AcquireCredentials({role, {}, LoadIdentity("p256")}, credentials, text, reason) != 0) {
        std::abort();
    }
    return credentials;
}

// No recorded or invented peer can finish a handshake with fresh random numbers.
void Play(const SspiCredentialsPtr& credentials, std::string bytes, std::size_t step) {
    EngineEnd end(credentials->parameters.role, kAllVersions);
    end.settings.parseServerCert = true;
    end.onCertificate = [](const PeerCertificate&, bool& accept) { accept = true; };
    TlsSspi channel(end, {credentials, end.settings, "localhost"});
    int code = channel.Start();
    for (std::size_t at = 0; code == 0 && at < bytes.size(); at += step) {
        // The last piece may be shorter: 10 bytes in steps of 4 go in as 4, 4 and 2.
        code = channel.Receive(std::span(bytes).subspan(at, std::min(step, bytes.size() - at)));
    }
    // The close has to give an error even if Receive took every byte without one, since the
    // handshake is unfinished.
    if (channel.OnRemoteClose(0) == 0 || end.handshakes != 0 || !end.data.empty()) {
        std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Static, so acquired with the first input and shared by those after it.
    static const SspiCredentialsPtr kClient = Acquire(TlsRole::Client);
    static const SspiCredentialsPtr kServer = Acquire(TlsRole::Server);
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    for (ByteReader records(bytes); records.HasMore();) {
        ReadRecord(records.Rest());
        // Skips type and version, then the length and what it counts: a length of 5 moves on by 10
        // bytes.
        records.Bytes(3);
        records.Field(2);
    }
    // The size picks the step, from 1 to 97: 200 bytes go in pieces of 7.
    Play(kClient, std::string(bytes), size % 97 + 1);
    Play(kServer, std::string(bytes), size % 97 + 1);
    return 0;
}
