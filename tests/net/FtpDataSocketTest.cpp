/*
 * Lets an FTP data socket listen on the loopback interface and plays the other side with raw
 * sockets. One test checks whom it accepts and that it stops listening afterwards, the other that
 * a failed accept closes it.
 */
#include "net/server/FtpDataSocket.h"

#include "net/SocketFixture.h"

namespace {

TEST(FtpDataSocketTest, TakesOneConnectionAndOnlyFromTheExpectedHost) {
    platform::Address loopback;
    ASSERT_EQ(platform::Resolve("127.0.0.1", platform::Family::IPv4, &loopback), 0U);
    Recorded<FtpDataSocket> data;
    ASSERT_EQ(data.Listen(loopback, loopback), 0);

    RawSocket stranger = RawSocket::To(data.GetListeningPort(), "127.0.0.2");
    stranger.Write("forged");
    RawSocket server = RawSocket::To(data.GetListeningPort());
    server.Write("file");
    server.Close();
    ASSERT_TRUE(data.Until([&] { return data.events.size() == 2; }));
    EXPECT_EQ(data.events, (Lines{"Connected 0 OK", "Disconnected 0 OK"}));
    EXPECT_EQ(data.data, Lines{"file"});
    EXPECT_EQ(stranger.ReadToEnd(), "");
    EXPECT_FALSE(data.IsListening());
}

TEST(FtpDataSocketTest, AFailedAcceptLeavesNoSocket) {
    platform::Address loopback;
    ASSERT_EQ(platform::Resolve("127.0.0.1", platform::Family::IPv4, &loopback), 0U);
    Recorded<FtpDataSocket> data;
    const int listener = dup(STDERR_FILENO);  // the lowest free descriptor, which Listen then gets
    close(listener);
    ASSERT_EQ(data.Listen(loopback, loopback), 0);
    // Shutting down the listening socket makes accept fail while its descriptor stays open and in
    // the client's hands.
    ASSERT_EQ(shutdown(listener, SHUT_RDWR), 0);
    ASSERT_TRUE(data.Until([&] { return !data.IsListening(); }));
    EXPECT_STREQ(data.LastErrorText(), "Failed to accept new socket.");
    EXPECT_FALSE(data.IsSocketOpen());
}

}  // namespace
