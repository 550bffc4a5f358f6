// What libas2 made in one run of tests/data/as2/libas2/peer.js.
#include "as2/receiver/ReceiverHost.h"
#include "as2/sender/SenderHost.h"

namespace {

std::string Fixture(const std::string& name) {
    return ReadFile(TEST_DATA "/as2/libas2/" + name);
}

TEST(SecondPartnerTest, ItsMessagesGetTheMicThatItExpects) {
    for (const std::string name : {"signed", "encrypted"}) {
        ReceiverHost receiver;
        receiver.Config("RequireSign=1");
        ASSERT_EQ(receiver.Process(Fixture(name + ".request")), 0) << receiver.LastError();
        EXPECT_EQ(receiver.Stored(), (Files{{"order.edi", "ST*850*0001~\r\nSE*2*0001~\r\n"}}));
        EXPECT_EQ(receiver.ReceiptField("Received-Content-MIC"),
                  Fixture(name + ".mic") + ", sha-256");
    }
}

// It sends its report with one more line end than it has signed. OpenSSL judges both forms alike.
TEST(SecondPartnerTest, ItsReceiptsPassAsTheyWereSigned) {
    for (const std::string name : {"signed", "encrypted"}) {
        partner::Message receipt = partner::Message::Split(Fixture(name + ".receipt"));
        const auto verify = [&] {
            SenderHost sender("http://127.0.0.1/");
            sender.Set(SENDER(MESSAGE_ID), name + "@us");
            sender.Set(SENDER(ORIGINAL_CONTENT_MIC),
                       "YNeXb/8l4sAdM0y+rP6fQ2wjB66e5PqQP/wDw8DHsdQ=, sha-256");
            return sender.Verify(receipt);
        };
        EXPECT_EQ(verify(), 532);
        receipt.body.erase(receipt.body.find("--\r\n\r\n--") + 2, 2);
        EXPECT_EQ(verify(), 0);
    }
}

}  // namespace
