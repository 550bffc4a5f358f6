// Both components with python3-hl7, which speaks version 1.
#include "components/internet/MllpHosts.h"
#include "peers/Server.h"

namespace {

// The two segments are joined by a carriage return, as HL7 wants it. The id goes into the tenth
// field of MSH, which an acknowledgement repeats in its MSA segment.
std::string Message(const std::string& controlId) {
    return "MSH|^~\\&|LAB|HERE|WARD|THERE|20240101120000||ORU^R01|" + controlId +
           "|P|2.4\rPID|||555||DOE^JANE";
}

TEST(MllpPeerTest, MllpSendGetsOneWholeReplyForEachMessage) {
    const TempFolder folder;
    MllpServerHost server(1);
    server.Echo();
    const std::string file = folder.Put("messages", Message("1") + "\n" + Message("2") + "\n");
    // Listen runs while the arguments are being built, so the port is open before the sender
    // starts.
    peers::Process sender({{"python3", peers::PackagesFolder() + "/usr/bin/mllp_send", "--loose",
                            "-f", file, "-p", std::to_string(server.Listen()), "127.0.0.1"}});
    // The server is served by this thread, so a plain Wait would block the very replies that the
    // sender needs. The loop runs until the process has ended, and Wait then only fetches the exit
    // code.
    ASSERT_TRUE(server.Until([&] { return !sender.IsRunning(); }));
    EXPECT_EQ(sender.Wait(), 0);
    EXPECT_EQ(server.messages, (Lines{Message("1"), Message("2")}));
    EXPECT_EQ(sender.Output(),
              Frame("re:" + Message("1")) + "\n" + Frame("re:" + Message("2")) + "\n");
}

// The script answers messages one after another on a connection and closes its side when the
// stream ends in the middle of a read. Address and port come from its two arguments.
constexpr char kAcknowledger[] = R"(
import asyncio, sys
from hl7.mllp import start_hl7_server

async def serve(reader, writer):
    try:
        while True:
            writer.writemessage((await reader.readmessage()).create_ack())
            await writer.drain()
    except asyncio.IncompleteReadError:
        writer.close()

async def main():
    await (await start_hl7_server(serve, sys.argv[1], int(sys.argv[2]))).serve_forever()

asyncio.run(main())
)";

TEST(MllpPeerTest, TheClientIsAnsweredOverIPv4AndIPv6) {
    for (const std::string address : {"127.0.0.1", "::1"}) {
        SCOPED_TRACE(address);
        peers::Server peer;
        ASSERT_TRUE(peer.Start({.arguments = {"python3", "serve.py", address, "@PORT@"},
                                .files = {{"serve.py", kAcknowledger}}}));
        MllpClientHost client(1);
        // The same setting has to work for both the IPv4 and the IPv6 address of the loop.
        client.Config("UseIPv6=2");
        ASSERT_EQ(client.Connect(peer.Port(), address.c_str()), 0) << client.LastError();
        EXPECT_EQ(client.Text(QUORVELEDI_MLLPCLIENT_REMOTE_HOST), address);
        ASSERT_EQ(client.Send(Message("41")), 0);
        ASSERT_EQ(client.Send(Message("42")), 0);
        // In version 1 Send does not wait for an answer, so both acknowledgements are collected
        // here. The checks below also prove their order: the first must name 41 and the second 42.
        ASSERT_TRUE(client.Until([&] { return client.messages.size() == 2; }));
        EXPECT_NE(client.messages[0].find("MSA|AA|41"), std::string::npos);
        EXPECT_NE(client.messages[1].find("MSA|AA|42"), std::string::npos);
    }
}

}  // namespace
