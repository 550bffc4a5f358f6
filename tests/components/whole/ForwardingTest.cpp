// A gateway: a server's handler passes each message on through one client that all its partners
// share. While the client waits, the handlers of other messages set its properties and call it, and
// are refused. Every message that was accepted is at its place then, once, whole and under its own
// name, and nothing else is.
#include <atomic>
#include <thread>

#include "as2/sender/SenderHost.h"
#include "components/internet/MllpHosts.h"
#include "components/mail/MailHosts.h"
#include "components/sftp/SftpHost.h"
#include "ftp/FtpHost.h"
#include "peers/Dovecot.h"
#include "peers/MailSink.h"

namespace {

// Together 10 * 20 = 200 messages, m0 to m199.
constexpr int kSenders = 10, kMessagesOfEach = 20;

// Every one of the 50 lines has the name in it, so a text that was mixed with another or cut short
// no longer contains the expected one.
std::string TextFor(const std::string& name) {
    return Repeat("This is for " + name + " alone.\r\n", 50);
}

// The two functions hold shared pointers to the client and the server, which therefore live as
// long as the target does.
struct Target {
    // The result of the client.
    std::function<std::string(const std::string& name, const std::string& text)> forward;
    // What has arrived, by its name, with line feeds alone.
    std::function<std::multimap<std::string, std::string>()> arrived;
};

// The hosts number their properties differently, so the caller passes the numbers for the
// recipient, the subject and the text.
template <class Host>
Target MailTarget(int to, int subject, int text) {
    const auto sink = std::make_shared<peers::MailSink>();
    EXPECT_TRUE(sink->Start());
    const auto client = std::make_shared<Host>(sink->Port());
    return {[=](const std::string& name, const std::string& content) {
                client->Set(to, name + "@example.test");
                client->Set(subject, name);
                client->Set(text, content);
                return client->Send();
            },
            [=] {
                std::multimap<std::string, std::string> mails;
                for (const auto& [envelope, content] : sink->Received()) {
                    const std::string to = envelope.substr(envelope.find(' ') + 1);
                    const std::string name = to.substr(0, to.find('@'));
                    // Recipient and subject are set by separate calls. If another message's
                    // handler got in between, the two would name different messages.
                    EXPECT_TRUE(Contains(content, "Subject: " + name + "\r\n")) << content;
                    mails.emplace(name, WithoutCr(content));
                }
                return mails;
            }};
}

std::multimap<std::string, std::string> FilesOf(const std::string& folder) {
    std::multimap<std::string, std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        // Only the names with an "m" in front are messages; whatever else lies in the folder is
        // not counted.
        if (entry.path().filename().string().starts_with("m")) {
            files.emplace(entry.path().filename(), WithoutCr(ReadFile(entry.path())));
        }
    }
    return files;
}

Target FtpTarget() {
    const auto server = std::make_shared<peers::Server>();
    EXPECT_TRUE(server->Start(Vsftpd()));
    const auto client = std::make_shared<FtpHost>(server->Port());
    return {[=](const std::string& name, const std::string& content) {
                // Each message has a local file of its own, so one that is refused does not
                // overwrite the file that is being uploaded.
                client->Set(FTP_ID(LOCAL_FILE), client->folder.Put(name, content));
                return client->Do(FTP_ID(DO_UPLOAD), name);
            },
            [=] { return FilesOf(server->Folder().At("root")); }};
}

Target SftpTarget() {
    const auto server = std::make_shared<peers::Server>();
    EXPECT_TRUE(StartOpenSsh(*server));
    const auto client = std::make_shared<SftpHost>(*server);
    return {[=](const std::string& name, const std::string& content) {
                return std::to_string(client->Upload(name, content));
            },
            [=] { return FilesOf(server->Folder().Path()); }};
}

Target ImapTarget() {
    const auto server = std::make_shared<peers::Dovecot>();
    EXPECT_TRUE(server->Start());
    const auto client =
        std::make_shared<ImapHost>(server->Port(peers::Dovecot::Protocol::Imap), "alice");
    client->Set(IMAP_(MAILBOX), "INBOX");
    EXPECT_EQ(client->Select(), "0");
    return {[=](const std::string& name, const std::string& content) {
                client->Set(IMAP_(MAILBOX), "INBOX");
                client->Set(IMAP_(MESSAGE_HEADERS_STRING), "Subject: " + name + "\r\n");
                client->Set(IMAP_(MESSAGE_TEXT), content);
                return client->Try(IMAP_(DO_APPEND_TO_MAILBOX));
            },
            [=] {
                // Python prints a \x01 behind each mail, since a mail has line feeds of its own
                // and these could not separate one from the next.
                constexpr char kScript[] =
                    "imap.select()\n"
                    "for number in imap.search(None, 'ALL')[1][0].split():\n"
                    "    print(imap.fetch(number, '(RFC822)')[1][0][1].decode(), end='\\x01')\n";
                std::multimap<std::string, std::string> mails;
                const std::string all = WithoutCr(server->RunImaplib("alice", kScript).output);
                // Takes what lies before each mark and drops the rest: for "A\x01B\x01" the marks
                // are at 1 and 3, which gives "A" and "B", and the search from 4 finds nothing.
                for (std::size_t at = 0, end; (end = all.find('\x01', at)) != all.npos;
                     at = end + 1) {
                    const std::string mail = all.substr(at, end - at);
                    // 9 is the length of "Subject: ". The name ends at a line feed, as the
                    // carriage returns are already gone.
                    const std::size_t name = mail.find("Subject: ") + 9;
                    mails.emplace(mail.substr(name, mail.find('\n', name) - name), mail);
                }
                return mails;
            }};
}

Target As2Target() {
    const auto partner = std::make_shared<partner::Server>();
    EXPECT_TRUE(partner->Start());
    const auto client = std::make_shared<SenderHost>(partner->Url());
    client->Set(SENDER(MDN_TO), "");
    return {[=](const std::string& name, const std::string& content) {
                client->Set(SENDER(SUBJECT), name);
                client->SetBytes(SENDER(EDI_DATA), content);
                return client->Post();
            },
            [=] {
                std::multimap<std::string, std::string> messages;
                for (int post = 1, count = partner->PostCount(); post <= count; ++post) {
                    const std::string headers = partner->Request(post).headers;
                    const std::size_t name = headers.find("Subject: ") + 9;
                    // These headers still have their carriage returns, so the name ends there and
                    // not at the line feed.
                    messages.emplace(headers.substr(name, headers.find('\r', name) - name),
                                     WithoutCr(partner->Part(0, post)));
                }
                return messages;
            }};
}

// Passes all messages on, and sends those again that were refused.
void SendAll(const Target& target) {
    MllpServerHost server;
    std::map<int, bool> accepted;
    server.on[QUORVELEDI_MLLPSERVER_ON_END_TRANSFER] = [&](void** parameters) {
        const int id = QUORVELEDI_TO_INT(parameters[0]);
        // The name is what stands before the first blank, and the text starts right behind that
        // blank.
        const std::string message = server.Output(id), name = message.substr(0, message.find(' '));
        const std::string result = target.forward(name, message.substr(name.size() + 1));
        // Kept by connection, because handlers of other messages may run while forward() waits. It
        // must be set before the acknowledgement is asked for, as an id that is missing counts as
        // refused.
        accepted[id] = result == "0";
    };
    server.on[QUORVELEDI_MLLPSERVER_ON_ACK_OUT] = [&](void** parameters) {
        parameters[1] = QUORVELEDI_INT(accepted[QUORVELEDI_TO_INT(parameters[0])]);
    };
    const int port = server.Listen();
    std::atomic<int> running = kSenders;
    const auto send = [&](int sender) {
        MllpClientHost client;
        EXPECT_EQ(client.Connect(port), 0) << client.LastError();
        for (int number = 0; number < kMessagesOfEach; ++number) {
            // Unique among all threads: sender 3 with number 5 gives 3 * 20 + 5, "m65".
            const std::string name = "m" + std::to_string(sender * kMessagesOfEach + number);
            int code = 0;
            // Only 670 is tried again. Any other code ends the loop and has to be 0.
            while ((code = client.Send(name + " " + TextFor(name))) == 670) {
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
            EXPECT_EQ(code, 0) << client.LastError();
        }
        // Must be reached even if the connection or a message failed, or the loop below would not
        // end. That is why this function checks with EXPECT and not ASSERT.
        --running;
    };
    std::vector<std::thread> senders;
    for (int sender = 0; sender < kSenders; ++sender) {
        senders.emplace_back(send, sender);
    }
    // The senders wait for acknowledgements that come only while events are handled. Joining the
    // threads first would leave both sides waiting for each other.
    while (running > 0) {
        server.DoEvents();
    }
    for (std::thread& sender : senders) {
        sender.join();
    }
}

// Holds a function and not a finished target, so that a server is started only when its own test
// runs.
struct Row {
    const char* client;
    Target (*start)();
};

class ForwardingTest : public testing::TestWithParam<Row> {};

TEST_P(ForwardingTest, PutsEachMessageInItsPlaceOnce) {
    const Target target = GetParam().start();
    // The functions that make the targets can only record a failure, not stop the test. This stops
    // it before messages are sent to a server that did not start.
    ASSERT_FALSE(HasFailure());
    SendAll(target);
    const auto arrived = target.arrived();
    // 200 in all and each name exactly once, checked below, leave no room for a stranger or a
    // duplicate.
    EXPECT_EQ(arrived.size(), std::size_t{kSenders * kMessagesOfEach});
    for (int number = 0; number < kSenders * kMessagesOfEach; ++number) {
        const std::string name = "m" + std::to_string(number);
        ASSERT_EQ(arrived.count(name), 1u) << name;
        // Both sides are compared without carriage returns, since what arrived was stored that
        // way.
        EXPECT_PRED2(Contains, arrived.find(name)->second, WithoutCr(TextFor(name)));
    }
}

constexpr Row kRows[] = {
    {"SMTP", [] { return MailTarget<SmtpHost>(SMTP_(TO), SMTP_(SUBJECT), SMTP_(MESSAGE_TEXT)); }},
    {"HTMLMailer",
     [] { return MailTarget<HtmlHost>(HTML_(TO), HTML_(SUBJECT), HTML_(MESSAGE_HTML)); }},
    {"FTP", FtpTarget},
    {"SFTP", SftpTarget},
    {"IMAP", ImapTarget},
    {"AS2Sender", As2Target},
};
INSTANTIATE_TEST_SUITE_P(Clients, ForwardingTest, testing::ValuesIn(kRows),
                         [](const auto& test) { return std::string(test.param.client); });

}  // namespace
