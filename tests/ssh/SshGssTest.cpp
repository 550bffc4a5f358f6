// The method "gssapi-with-mic" with NTLM, which no SSH server at hand offers.
#include "auth/GssAcceptor.h"
#include "fuzz/SshFuzzServer.h"

using namespace ssh_message;

namespace {

TEST(SshGssTest, ByNtlmWithAPasswordInTheCodePage) {
    constexpr std::string_view kNtlm("\x06\x0A\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A");
    const NtlmUsers users("EX:bob:pässword\n");
    GssAcceptor acceptor;
    std::string refused;
    bool isSigned = false;
    const auto serve = [&](SshFuzzServer& server) {
        server.ExchangeKeys();
        server.Receive();
        server.Send(SshWriter(kServiceAccept).View());
        server.Receive();
        server.Send(SshWriter(kAuthFailure).Text("gssapi-with-mic").Flag(false).View());
        const std::string request = server.Receive();
        std::string answer = std::string(SshWriter(kAuthContinue).Text(kNtlm).View());
        while (acceptor.Client().empty() && acceptor.Refusal().empty()) {
            server.Send(answer);
            const std::string token = server.Receive();
            answer =
                SshWriter(kAuthResponse)
                    .Text(acceptor.Accept(ByteReader(std::string_view(token).substr(1)).Text()))
                    .View();
        }
        // What the signature covers ends with the name of the method.
        SshWriter covered;
        covered.Text(server.SessionId())
            .Raw(std::string_view(request).substr(
                0, request.find("gssapi-with-mic") + sizeof "gssapi-with-mic" - 1));
        const std::string signature = server.Receive();
        isSigned = acceptor.Verify(covered.View(),
                                   ByteReader(std::string_view(signature).substr(1)).Text());
    };
    RunAgainst(serve, [](SFTP& sftp) {
        sftp.SetCodePage(1252);
        sftp.SetAuthMode(SshCredentials::Mode::GssApi);
        sftp.SetUser("EX\\bob");
        ASSERT_EQ(sftp.SetPassword("p\xE4ssword"), 0);
        EXPECT_EQ(sftp.Logon(), 1001) << sftp.LastErrorText();
    });
    EXPECT_EQ(acceptor.Client() + acceptor.Refusal(), "EX\\bob");
    EXPECT_TRUE(isSigned);
}

}  // namespace
