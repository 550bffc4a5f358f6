// A host that exports an OpenSSL of its own, as Node does: the system's libssl must not call it.
// This is built twice, with two broken functions and with all of OpenSSL.
#include <dlfcn.h>

#include "Texts.h"
#include "components/internet/MllpHosts.h"

#ifndef HAS_WHOLE_OPENSSL
#define EXPORTED extern "C" __attribute__((visibility("default"))) void*
EXPORTED SSL_new(void*) {
    return nullptr;
}
EXPORTED SSL_CTX_new_ex(void*, const char*, const void*) {
    return nullptr;
}
#endif

namespace {

void Exchange() {
    const std::string certificate = ReadFile(TEST_DATA "/tls/p256.pem");
    MllpServerHost server;
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, certificate), 0);
    MllpClientHost client;
    client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
    client.Config("SSLCACerts=" + certificate);
    ASSERT_EQ(client.Connect(server.Listen(), "localhost"), 0) << client.LastError();
    EXPECT_EQ(client.Send("secured"), 0) << client.LastError();
    EXPECT_EQ(server.messages, Lines{"secured"});
}

// In a process of its own, since libraries stay.
TEST(MllpForeignTlsTest, WorksBehindALibcryptoThatTheHostHasLoaded) {
    const auto run = [] {
        dlopen("libcrypto.so.3", RTLD_NOW);
        Exchange();
        std::exit(testing::Test::HasFailure() ? 1 : 0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

TEST(MllpForeignTlsTest, ClientAndListenerUseTheSystemsLibssl) {
    Exchange();
}

}  // namespace
