// What Send has answered with 0 arrives although Disconnect follows at once, whatever the peer
// does.
#include <atomic>
#include <chrono>
#include <thread>

#include "Texts.h"
#include "components/internet/MllpHosts.h"

namespace {

enum class Transport { Plain, PlatformTls, OwnTls };
// The last one stops reading once it is connected.
enum class Peer { Answers, ReadsSlowly, NeverReads };

struct Case {
    Transport transport;
    bool fromServer;
    Peer peer;
    int timeoutSeconds;
};

class MllpFarewellTest : public testing::TestWithParam<Case> {
protected:
    // In a pool of threads each instance keeps to itself.
    void Prepare(MllpHost& host, int sslEnabled) {
        host.Config("UseWindowsMessages=False");
        if (GetParam().peer == Peer::NeverReads) {
            host.Config("InBufferSize=4096");
            host.Config("OutBufferSize=200000");
        }
        host.Config("LogLevel=0");
        const Transport transport = GetParam().transport;
        host.Config(transport == Transport::OwnTls ? "UseInternalSecurityAPI=True"
                                                   : "UseInternalSecurityAPI=False");
        host.SetNumber(sslEnabled, transport == Transport::Plain ? 0 : 1);
    }
    void Receive(MllpHost& peer) {
        while (!isOver_) {
            if (!isSending_ || GetParam().peer != Peer::NeverReads) {
                peer.DoEvents();
            } else {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        }
    }
    void Answer(const std::function<void()>& send) {
        ++received_;
        if (GetParam().peer == Peer::ReadsSlowly) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        send();
    }
    // On the sender's thread.
    void SendAndClose(MllpHost& sender, const std::function<int(const std::string&)>& send,
                      const std::function<int()>& disconnect) {
        isSending_ = true;
        const bool isRead = GetParam().peer != Peer::NeverReads;
        const int count = isRead ? 150 : 15;
        const std::string message(10000, 'm');
        for (int i = 0; i < count; ++i) {
            ASSERT_EQ(send(message), 0) << sender.LastError();
        }
        const int code = disconnect();
        if (isRead) {
            EXPECT_EQ(code, 0) << sender.LastError();
            EXPECT_TRUE(sender.Until([&] { return received_ == count; })) << received_;
        } else {
            EXPECT_EQ(code, 10060);
            EXPECT_NE(sender.LastError().find("not confirmed"), std::string::npos)
                << sender.LastError();
        }
        isOver_ = true;
    }

    std::atomic<int> received_{0};
    std::atomic<bool> isSending_{false};
    std::atomic<bool> isOver_{false};
};

TEST_P(MllpFarewellTest, WhatWasSentArrivesOrDisconnectSaysOtherwise) {
    MllpServerHost server(1);
    Prepare(server, QUORVELEDI_MLLPSERVER_SSL_ENABLED);
    ASSERT_EQ(server.SetBytes(QUORVELEDI_MLLPSERVER_SSL_CERT_ENCODED,
                              ReadFile(TEST_DATA "/tls/p256.pem")),
              0);
    const Case& row = GetParam();
    server.SetNumber(QUORVELEDI_MLLPSERVER_DEFAULT_TIMEOUT, row.timeoutSeconds);
    const int port = server.Listen();
    const auto runClient = [&](const std::function<void(MllpClientHost&)>& work) {
        MllpClientHost client(1);
        Prepare(client, QUORVELEDI_MLLPCLIENT_SSL_ENABLED);
        client.on[QUORVELEDI_MLLPCLIENT_ON_SSL_SERVER_AUTHENTICATION] = [](void** parameters) {
            parameters[4] = QUORVELEDI_INT(1);
        };
        ASSERT_EQ(client.Connect(port), 0) << client.LastError();
        client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, row.timeoutSeconds);
        work(client);
    };
    if (row.fromServer) {
        std::thread peer([&] {
            runClient([&](MllpClientHost& client) {
                client.on[QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER] = [&](void**) {
                    Answer([&] { (void)client.Send("answer"); });
                };
                Receive(client);
            });
        });
        EXPECT_TRUE(server.Until([&] { return server.lastId != 0; }));
        SendAndClose(
            server, [&](const std::string& message) { return server.Send(1, message); },
            [&] { return server.Disconnect(1); });
        isOver_ = true;
        peer.join();
        return;
    }
    server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void**) {
        Answer([&] { (void)server.Send(1, "answer"); });
    };
    std::thread sender([&] {
        runClient([&](MllpClientHost& client) {
            SendAndClose(
                client, [&](const std::string& message) { return client.Send(message); },
                [&] { return client.Disconnect(); });
        });
        isOver_ = true;
    });
    Receive(server);
    sender.join();
}

std::vector<Case> Cases() {
    std::vector<Case> cases;
    for (const Transport transport :
         {Transport::Plain, Transport::PlatformTls, Transport::OwnTls}) {
        for (const bool fromServer : {false, true}) {
            cases.push_back({transport, fromServer, Peer::Answers, 100});
            cases.push_back({transport, fromServer, Peer::ReadsSlowly, 100});
            cases.push_back({transport, fromServer, Peer::NeverReads, 1});
        }
    }
    return cases;
}
INSTANTIATE_TEST_SUITE_P(, MllpFarewellTest, testing::ValuesIn(Cases()));

}  // namespace
