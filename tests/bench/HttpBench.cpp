// The HTTP client beside curl, both against one nginx on this machine: 1 GiB each way in each
// version, and many small posts. Each figure is the best of three turns, taken in alternation.
// The server stores what it gets: let TMPDIR name a folder in memory.

#include "bench/Measuring.h"
#include "http/HttpClient.h"
#include "peers/Nginx.h"

namespace {

// 1073741824 bytes, which still fits the int in which the shift is computed.
constexpr std::uintmax_t kFileSize = 1 << 30;
constexpr int kPosts = 2000;
constexpr int kTurns = 3;

const std::string kKeys = TEST_DATA "/tls/";

// One row of the comparison: how our client is set up and which curl option asks for the same HTTP
// version.
struct Way {
    const char* name;
    // An index into the ports of the nginx server, not a port number. Index 0 also makes Measure
    // choose http instead of https.
    std::size_t port;
    std::vector<const char*> settings;
    const char* curlVersion;
};

const Way kWays[] = {
    {"plain", 0, {}, "--http1.1"},
    {"TLS, system", 2, {}, "--http1.1"},
    {"TLS, own engine", 2, {"UseInternalSecurityAPI=True"}, "--http1.1"},
    {"HTTP/2", 1, {"HTTPVersion=2.0", "HTTP2LocalWindowSize=16777216"}, "--http2"},
};

void Require(bool succeeded, const std::string& why) {
    if (!succeeded) {
        std::fprintf(stderr, "failed: %s\n", why.c_str());
        std::exit(1);
    }
}

// Both sides speak TLS 1.2 with the same suite, which the server chooses.
void Compare(const Way& way, const char* what, const std::function<int(HttpClient&)>& own,
             std::vector<std::string> curl) {
    // -f turns an HTTP error into a failed exit code, and --fail-early stops at the first failure
    // among many URLs, which a later success would otherwise hide. The empty Expect header keeps
    // curl from waiting for a 100 reply before it sends a body.
    curl.insert(curl.begin(), {"curl", "-sSf", "--fail-early", way.curlVersion, "--tls-max", "1.2",
                               "--cacert", kKeys + "root.pem", "-H", "Expect:"});
    double ownBest = 1e9, curlBest = 1e9;
    for (int turn = 0; turn < kTurns; ++turn) {
        // Created and configured outside the clock. The connection is not kept from turn to turn,
        // as each turn has a new client.
        HttpClient client;
        for (const char* setting : way.settings) {
            const char* reply = nullptr;
            Require(client.ConfigText(setting, reply) == 0, setting);
        }
        int code = 0;
        ownBest = std::min(ownBest, Seconds([&] { code = own(client); }));
        Require(code == 0, client.LastErrorText());
        peers::Result result;
        curlBest = std::min(curlBest, Seconds([&] { result = peers::Run({curl}); }));
        Require(result.exitCode == 0, result.errors);
    }
    // The ratio is curl's time by ours: 2 s against curl's 1 s prints 0.50. The peak belongs to
    // the whole process so far, so it cannot fall from row to row.
    std::printf("%-16s %-6s %6.3f s, curl %6.3f s: %.2f of its speed; peak %ld KB\n", way.name,
                what, ownBest, curlBest, curlBest / ownBest, PeakKilobytes());
    std::fflush(stdout);
}

void Measure(const peers::Server& nginx, const Way& way) {
    const std::string site = (way.port == 0 ? "http://localhost:" : "https://localhost:") +
                             std::to_string(nginx.Port(way.port));
    const std::string large = nginx.Folder().At("www/large"), small = nginx.Folder().At("small");
    // Sends the 2000 posts through one client with keep-alive on. The number in the query makes
    // each URL distinct, like those that curl makes from its range.
    const auto post = [&](HttpClient& client) {
        client.Http().keepAlive = true;
        RETURN_IF_ERROR(client.SetPostData(nginx.Folder().Content("small")));
        for (int i = 0; i < kPosts; ++i) {
            RETURN_IF_ERROR(client.Post(site + "/post?" + std::to_string(i)));
        }
        return 0;
    };
    const auto get = [&](HttpClient& client) {
        // The body is discarded on both sides, so the GET figures do not depend on a disk here.
        RETURN_IF_ERROR(client.SetLocalFile("/dev/null"));
        return client.Get(site + "/large");
    };
    const auto put = [&](HttpClient& client) {
        RETURN_IF_ERROR(client.Request().attachedFile.SetAnsi(large.c_str()));
        RETURN_IF_ERROR(client.SetUrl(site + "/stored"));
        return client.DoAction(HttpAction::Put);
    };
    // curl expands the range [1-2000] itself, so one process sends all the posts and can reuse its
    // connection.
    Compare(way, "posts", post,
            {"--data-binary", "@" + small, site + "/post?[1-" + std::to_string(kPosts) + "]"});
    Compare(way, "GET", get, {"-o", "/dev/null", site + "/large"});
    Compare(way, "PUT", put, {"-T", large, site + "/stored"});
}

}  // namespace

int main() {
    // Names the test root for code that uses OpenSSL's default certificate paths, and is set
    // before the first client exists. curl gets the same file through --cacert.
    setenv("SSL_CERT_FILE", (kKeys + "root.pem").c_str(), 1);
    peers::Server nginx;
    const testing::AssertionResult started = nginx.Start(peers::NginxSetup(
        kKeys + "rsa.pem",
        "sendfile on; ssl_ciphers ECDHE-RSA-AES128-GCM-SHA256; client_body_buffer_size 1m;\n"
        // The mirror makes it read the body before it answers.
        "location /post { mirror /none; log_not_found off; error_page 404 = /none; }\n"
        "location /none { return 204; }"));
    Require(started, started.message());
    nginx.Folder().Put("small", std::string(2048, 's'));
    // A file extended from nothing, whose zeros need not be written first. It is both the page
    // that GET fetches and the body that PUT sends.
    std::filesystem::resize_file(nginx.Folder().Put("www/large", ""), kFileSize);
    // The base for the peaks printed later, which include it.
    std::printf("peak at the start %ld KB\n", PeakKilobytes());
    for (const Way& way : kWays) {
        Measure(nginx, way);
    }
    return 0;
}
