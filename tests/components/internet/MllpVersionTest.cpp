// Version 2, at which both components start, towards peers that speak version 1.
#include <functional>

#include "components/internet/MllpHosts.h"

namespace {

// The id becomes the control id, the field by which a peer refers to this message in its answer.
std::string Order(int id) {
    return "MSH|^~\\&|LAB|HERE|WARD|THERE|20240101120000||ORU^R01|" + std::to_string(id) +
           "|P|2.4\rPID|||555||DOE^JANE";
}

// The answer has a control id of its own, "A" before that of the order, and names the order in its
// MSA segment. For "AA" and "7" that is A7 in the header and MSA|AA|7.
std::string Answer(const std::string& code, const std::string& id) {
    return "MSH|^~\\&|WARD|THERE|LAB|HERE|20240101120001||ACK|A" + id + "|P|2.4\rMSA|" + code +
           "|" + id;
}

// The control id as such servers find it: empty in anything that is no message.
std::string IdOf(const std::string& message) {
    std::size_t start = 0;
    for (int field = 0; field < 9; ++field) {
        // Without a further bar, find gives npos, and adding 1 wraps it to 0. In Order(7) the
        // ninth bar stands just before the 7.
        start = message.find('|', start) + 1;
        if (start == 0) {
            return "";
        }
    }
    // If no bar follows, the length is larger than what is left, and substr takes the rest of the
    // text.
    return message.substr(start, message.find('|', start) - start);
}

// A peer that knows no acknowledgements and answers every frame, ours of four bytes too.
class OldServer : public MllpServerHost {
public:
    using Reply = std::function<Lines(const std::string& message)>;

    // With other acknowledgement characters than those of the client, the host takes the client's
    // four bytes for a message and answers them, as a server without acknowledgements would. The
    // reply is copied into the handler, so any state in it belongs to this server.
    explicit OldServer(Reply reply) : MllpServerHost(1) {
        Config("ACKChar=1");
        Config("NAKChar=2");
        on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [this, reply](void** parameters) {
            const int id = QUORVELEDI_TO_INT(parameters[0]);
            for (const std::string& answer : reply(Output(id))) {
                EXPECT_EQ(Send(id, answer), 0) << LastError();
            }
        };
    }
};

Lines AnswerEverything(const std::string& message) {
    return {Answer("AA", IdOf(message))};
}

// Answers the earlier message again with the next one.
OldServer::Reply AnswerTwice() {
    // The id is kept in the closure between calls. For 100, 101 and 102 the replies are {100},
    // {100, 101} and {101, 102}. After a message without an id nothing is repeated.
    return [last = std::string()](const std::string& message) mutable {
        Lines answers = {Answer("AA", IdOf(message))};
        if (!last.empty()) {
            answers.insert(answers.begin(), Answer("AA", last));
        }
        last = IdOf(message);
        return answers;
    };
}

TEST(MllpVersionTest, OneConnectionCarriesAHundredMessagesToAServerOfVersion1) {
    for (const int version : {1, 2}) {
        for (const OldServer::Reply& reply : {OldServer::Reply(AnswerEverything), AnswerTwice()}) {
            SCOPED_TRACE(version);
            OldServer server(reply);
            MllpClientHost client(version);
            ASSERT_EQ(client.Connect(server.Listen()), 0);
            Lines sent;
            for (int id = 100; id < 200; ++id) {
                sent.push_back(Order(id));
                ASSERT_EQ(client.Send(sent.back()), 0) << client.LastError();
                const std::string answer = Answer("AA", std::to_string(id));
                // AnswerTwice sends an old answer first, so the wait is for the answer to this
                // very order and not for just any message.
                ASSERT_TRUE(client.Until(
                    [&] { return !client.messages.empty() && client.messages.back() == answer; }));
            }
            // The equality also shows that no acknowledgement reached the old server as a message
            // and that no order was sent twice.
            EXPECT_EQ(server.messages, sent);
            EXPECT_EQ(client.Number(QUORVELEDI_MLLPCLIENT_VERSION), version);
        }
    }
}

TEST(MllpVersionTest, AServerSendsToAClientOfVersion1) {
    MllpServerHost server(2);
    MllpClientHost client(1);
    client.Config("ACKChar=1");
    // The client answers with an HL7 acknowledgement, and the server at version 2 has to accept
    // that in place of the four bytes.
    client.on[QUORVELEDI_MLLPCLIENT_ON_END_TRANSFER] = [&](void**) {
        client.Send(Answer("AA", IdOf(client.messages.back())));
    };
    ASSERT_EQ(client.Connect(server.Listen()), 0);
    ASSERT_TRUE(server.Until([&] { return server.lastId != 0; }));
    server.SetNumber(QUORVELEDI_MLLPSERVER_TIMEOUT, 20, 1);
    EXPECT_EQ(server.Send(1, Order(1)), 0) << server.LastError();
    EXPECT_EQ(server.Send(1, Order(2)), 0) << server.LastError();
    EXPECT_EQ(client.messages, (Lines{Order(1), Order(2)}));
    // The answers that confirm a Send are still handed to the host as messages.
    EXPECT_EQ(server.messages, (Lines{Answer("AA", "1"), Answer("AA", "2")}));
}

TEST(MllpVersionTest, WhatThePeerSaysDecides) {
    // Each row gives the peer's reply, the client's timeout, the expected result and the most
    // messages the peer may have received. An HL7 refusal fails at once with 670, whereas silence
    // or foreign text runs into the timeout, whose error points to the Version property.
    const struct {
        const char* name;
        OldServer::Reply reply;
        int timeoutMillis;
        int code;
        const char* text;
        std::size_t mostReceived;
    } kCases[] = {
        {"a refusal", [](const std::string& message) { return Lines{Answer("AE", IdOf(message))}; },
         60000, 670, "Negative commit acknowledgement (NAK) received from server.", 1},
        {"silence", [](const std::string&) { return Lines(); }, 100, -1, "see Version", 1},
        // Nothing tells these from messages of the peer's own, so they are acknowledged for a
        // while.
        {"no HL7", [](const std::string&) { return Lines{"OK"}; }, 500, -1, "see Version", 110},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.name);
        OldServer server(row.reply);
        MllpClientHost client;
        ASSERT_EQ(client.Connect(server.Listen()), 0);
        client.Config("TimeoutInMilliseconds=True");
        client.SetNumber(QUORVELEDI_MLLPCLIENT_TIMEOUT, row.timeoutMillis);
        EXPECT_EQ(client.Send(Order(7)), row.code);
        EXPECT_NE(client.LastError().find(row.text), std::string::npos) << client.LastError();
        // A few more steps let frames that are still under way reach the server before it counts.
        for (int step = 0; step < 4; ++step) {
            client.DoEvents();
        }
        EXPECT_LE(server.messages.size(), row.mostReceived);
    }
}

// The four bytes come behind the reply that a handler sends, and the peer waits for its own.
TEST(MllpVersionTest, AnAcknowledgementBehindTheAnswerShowsVersion2) {
    MllpServerHost server;
    server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void** parameters) {
        const int id = QUORVELEDI_TO_INT(parameters[0]);
        // The answer says AE, which would make Send fail with 670 if it decided alone. The
        // client's Send still returns 0, because the acknowledgement behind it counts.
        EXPECT_EQ(server.Send(id, Answer("AE", IdOf(server.messages.back()))), 0);
    };
    int acknowledged = 0;
    server.on[QUORVELEDI_MLLPSERVER_ON_ACK_IN] = [&](void**) { ++acknowledged; };
    MllpClientHost client;
    ASSERT_EQ(client.Connect(server.Listen()), 0);
    for (int id = 1; id <= 3; ++id) {
        EXPECT_EQ(client.Send(Order(id)), 0) << client.LastError();
    }
    // Counts the client's acknowledgements of the three answers, the last of which may arrive
    // after its Send has returned.
    EXPECT_TRUE(server.Until([&] { return acknowledged == 3; }));
    EXPECT_EQ(client.messages.size(), 3U);
}

}  // namespace
