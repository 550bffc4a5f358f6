// After a first byte that is even, the input is all that a server sends. After an odd one it is the
// messages behind a real key exchange: authentication, channels, further exchanges.
#include "fuzz/SshFuzzServer.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    SshReader input({reinterpret_cast<const char*>(data), size});
    const bool exchangesKeys = input.U8() % 2 == 1;
    const auto serve = [&](SshFuzzServer& server) {
        if (!exchangesKeys) {
            server.SendRaw(input.Rest());
            server.HasInput();
            return;
        }
        for (bool isOpen = server.ExchangeKeys(); isOpen && !input.Rest().empty();) {
            isOpen = !server.HasInput() || !server.Receive().empty();
            if (const std::string_view payload = NextPiece(input); !payload.empty()) {
                server.Send(payload);
            }
        }
        server.HasInput();
    };
    RunAgainst(serve, [](SFTP& sftp) { (void)sftp.Logon(); });
    return 0;
}
