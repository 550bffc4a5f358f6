// A machine without OpenSSL: this program's loader is given other names.
#include "net/tls/SecureSockets.h"

extern "C" void* __real_dlopen(const char* name, int flags);
extern "C" void* __wrap_dlopen(const char* name, int flags) {
    const bool isHidden =
        ViewOf(name).starts_with("libssl") || ViewOf(name).starts_with("libcrypto");
    return __real_dlopen(isHidden ? "libmissing.so.3" : name, flags);
}

namespace {

TEST(WithoutLibSslTest, ThePlatformPathIsRefusedAndNotReplaced) {
    SecureClient client(Engine::Platform);
    EXPECT_EQ(client.Reach(RawSocket::Listener().Port()), 270);
    EXPECT_STREQ(client.LastErrorText(), "The security library could not be loaded");
    SecureListener listener(Engine::Platform);
    EXPECT_EQ(listener.SetListening(true), 270);
    EXPECT_FALSE(listener.IsListening());
}

TEST(WithoutLibSslTest, TheOwnEngineReachesOnlyAPinnedServer) {
    SecureListener listener(Engine::Own);
    SecureClient client(Engine::Own);
    EXPECT_EQ(client.Reach(listener.Start()), 280);
    ASSERT_EQ(client.SetPlatformCertificate(ReadTlsData("rsa")), 0);
    ASSERT_EQ(client.Reach(listener.GetLocalPort()), 0) << client.LastErrorText();
    EXPECT_EQ(client.Ask("order"), "order");
}

}  // namespace
