/*
 * Posts a signed and encrypted message to a partner's server, then has the sender write one to a
 * file, which a receiver opens with the partner's key and checks against the data.
 */
#include <memory>

#include "as2/receiver/ReceiverHost.h"
#include "as2/sender/SenderHost.h"
#include "components/whole/Job.h"

Job As2Job() {
    const auto server = std::make_shared<partner::Server>();
    EXPECT_TRUE(server->Start());
    // The captured pointer keeps the server running for as long as the job exists, beyond the
    // return of As2Job().
    return {"AS2", [server] {
                SenderHost sender(server->Url());
                sender.Protect("sign,encrypt");
                EXPECT_EQ(sender.Post(), "0");  // with a signed receipt

                const std::string file = TempFolder().Path();
                EXPECT_EQ(sender.Config("PostToFile=" + file), "");
                ReceiverHost receiver;
                receiver.Select(RECEIVER(CERT_STORE), "partner.pem");
                receiver.Select(RECEIVER(SIGNER_CERT_STORE), "us.crt");
                EXPECT_EQ(receiver.Process(ReadFile(file)), 0) << receiver.LastError();
                EXPECT_EQ(receiver.Bytes(RECEIVER(EDI_DATA)), "ISA*00~");
                std::filesystem::remove(file);
            }};
}
