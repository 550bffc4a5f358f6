/*
 * Sends an order with one example program and saves it with another. The first submits to Dovecot,
 * which relays to a sink that must already run, since Dovecot is started with its port. The test
 * then puts what the sink received into alice's inbox, adds a second message, and expects the
 * other program to save both attachments once.
 */
#include "peers/Dovecot.h"
#include "peers/MailSink.h"

namespace {

TEST(MailExamplesTest, OneSavesTheOrderThatTheOtherHasSent) {
    using Protocol = peers::Dovecot::Protocol;
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    peers::Dovecot dovecot;
    ASSERT_TRUE(dovecot.Start({.relayPort = sink.Port()}));
    const auto port = [&](Protocol protocol) {
        return std::to_string(dovecot.Port(protocol, true));
    };
    const std::vector<std::string> environment{"MAIL_USER=alice", "MAIL_PASSWORD=secret",
                                               "SSL_CERT_FILE=" TLS_DATA "/root.pem"};
    const TempFolder folder;
    // A line with a lone dot ends an SMTP message unless it is escaped, and ä is not ASCII; both
    // must come back unchanged.
    const std::string order = "ISA*00~\n.\nGS*PO*ä~";

    const peers::Result sent =
        peers::Run({{EXAMPLE_HOSTS "/mail_order", "localhost", port(Protocol::Smtp),
                     "a@example.test", "b@example.test", folder.Put("order.x12", order)},
                    environment});
    ASSERT_EQ(sent.output + sent.errors, "accepted\n");
    dovecot.RunImaplib("alice", "imap.append('Inbox', None, None, sys.stdin.buffer.read())",
                       sink.Received().at(0).content);

    dovecot.RunImaplib(
        "alice",
        "imap.append('Inbox', None, None, b'Content-Type: application/edi-x12\\n\\nISA*01~')");

    const peers::Command save{
        {EXAMPLE_HOSTS "/mail_attachments", "localhost", port(Protocol::Imap), folder.Path()},
        environment};
    const peers::Result saved = peers::Run(save);
    EXPECT_EQ(saved.errors, "");
    std::istringstream paths(saved.output);
    std::string attachment, single;
    paths >> attachment >> single;
    EXPECT_TRUE(attachment.ends_with("-1-2") && single.ends_with("-2-1")) << saved.output;
    // Cuts the folder off the printed path. The min keeps substr in range for a path shorter than
    // the folder's, such as the empty one left when too little was printed.
    const auto content = [&](const std::string& path) {
        return folder.Content(path.substr(std::min(folder.At("").size(), path.size())));
    };
    EXPECT_EQ(content(attachment), order);
    EXPECT_EQ(content(single), "ISA*01~");
    // The same command on the same mailbox and folder must now find nothing new to report.
    const peers::Result again = peers::Run(save);
    EXPECT_EQ(again.output + again.errors, "");
}

}  // namespace
