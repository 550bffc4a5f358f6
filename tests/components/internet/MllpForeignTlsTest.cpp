// A host that exports an OpenSSL of its own, as Node does: the system's libssl must not call it.
#include <dlfcn.h>

#include "Texts.h"
#include "components/internet/MllpHosts.h"

#define EXPORTED extern "C" __attribute__((visibility("default"))) void*
EXPORTED SSL_new(void*) {
    return nullptr;
}
EXPORTED SSL_CTX_new_ex(void*, const char*, const void*) {
    return nullptr;
}

namespace {

// Its calls go to the host's OpenSSL for ever, and a libssl that doesn't would crash. In a process
// of its own, since libraries stay.
TEST(MllpForeignTlsTest, NothingCrashesWhenTheHostHasLoadedLibcryptoBefore) {
    const auto connect = [] {
        dlopen("libcrypto.so.3", RTLD_NOW);
        MllpClientHost client;
        client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
        return client.Connect(1);
    };
    EXPECT_EXIT(std::exit(connect() == 273 ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(MllpForeignTlsTest, ClientAndListenerUseTheSystemsLibssl) {
    const std::string certificate = ReadFile(TEST_DATA "/tls/p256.pem");
    MllpServerHost server;
    server.SetNumber(QUORVELEDI_MLLPSERVER_SSL_ENABLED, 1);
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED, certificate), 0);
    MllpClientHost client;
    client.SetNumber(QUORVELEDI_MLLPCLIENT_SSL_ENABLED, 1);
    client.SetBytes(QUORVELEDI_MLLPCLIENT_SSL_ACCEPT_SERVER_CERT_ENCODED, certificate);
    ASSERT_EQ(client.Connect(server.Listen(), "localhost"), 0) << client.LastError();
    EXPECT_EQ(client.Send("secured"), 0) << client.LastError();
    EXPECT_EQ(server.messages, Lines{"secured"});
}

}  // namespace
