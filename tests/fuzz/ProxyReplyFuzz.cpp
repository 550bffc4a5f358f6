// Any bytes as the replies of each kind of proxy: pieces give what the whole gives.
#include <cstdlib>

#include "net/proxy/ProxyScript.h"
#include "net/proxy/SocksHandshake.h"

namespace {

// Each call makes a new handshake, so the second run starts without any state of the first.
std::unique_ptr<ProxyHandshake> Make(std::uint8_t choice) {
    switch (choice % 5) {
        case 0:
            return std::make_unique<Socks4Handshake>(SocksTarget{"host"}, "u");
        case 1:
            return std::make_unique<Socks5Handshake>(SocksTarget{"host"}, "u", "pw");
        case 2:
            return MakeEchoTunnel(FirewallType::Tunnel);
        case 3:
            return MakeEchoTunnel(FirewallType::NtlmTunnel);
        default:
            return MakeEchoTunnel(FirewallType::DigestTunnel);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view replies(reinterpret_cast<const char*>(data) + 2, size - 2);
    // The piece size is two more than the length of the replies, so they arrive whole.
    const ProxyTalk whole = PlayProxy(*Make(data[0]), replies, size);
    // Pieces have 1 to 16 bytes: a second byte of 35 gives 35 % 16 + 1 = 4.
    const ProxyTalk cut = PlayProxy(*Make(data[0]), replies, data[1] % 16 + 1);
    // What was sent counts as well as the end, since a cut reply could change a request and still
    // end alike.
    if (whole.end != cut.end || whole.sent != cut.sent) {
        std::abort();
    }
    return 0;
}
