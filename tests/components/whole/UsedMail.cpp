// The jobs of the mail components.
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <list>
#include <mutex>
#include <thread>
#include <vector>

#include "Texts.h"
#include "components/whole/UsedInstance.h"
#include "peers/ScriptedPeer.h"

namespace {

// What a scripted server says. Rows of answers are tried in order, so "RETR 1" has to stand before
// "RETR". The last row needs the empty text, which every command holds, because Serve uses the row
// it finds without asking whether there is one.
struct Protocol {
    std::string greeting;
    std::vector<std::string> decisive;  // where a job is refused, cut or left waiting
    std::string refusal;
    // The answer to the first command that holds the text; "$ " stands for the tag of the command.
    std::vector<std::pair<std::string, std::string>> answers;
};

// A server that keeps what its clients say, and serves them at once: an instance may hold its
// connection while another one works.
class MailOtherSide final : public OtherSide {
public:
    explicit MailOtherSide(Protocol protocol) : protocol_(std::move(protocol)) {}
    // The shutdown wakes threads that still wait for a command. They are joined only when clients_
    // is destroyed, after this lock has been released; joining them under it could wait forever,
    // since Keep needs the same mutex.
    ~MailOtherSide() override {
        const std::lock_guard lock(mutex_);
        for (const Client& client : clients_) {
            shutdown(client.connection.descriptor, SHUT_RDWR);
        }
    }

    int Port() const override { return peer_.Port(); }
    void Begin(Ending ending) override {
        // Stands before the lock, because a thread that is still serving needs the mutex in Keep
        // and could not finish while it is held here.
        peers::AwaitEndOfClosedClients(Port());
        const std::lock_guard lock(mutex_);
        // Holds for connections that are already open too, as Keep reads it again for every
        // command.
        ending_ = ending;
        received_.clear();
    }
    std::string Received() override {
        const std::lock_guard lock(mutex_);
        return received_;
    }

private:
    using Connection = peers::ScriptedPeer::Connection;
    // Owns a descriptor and the thread that reads from it. The thread is joined before the
    // descriptor is closed, or its number could be given to another connection while the thread
    // still uses it.
    struct Client {
        explicit Client(const Connection& accepted) : connection(accepted) {}
        ~Client() {
            thread.join();
            close(connection.descriptor);
        }
        Connection connection;
        std::thread thread{};
    };

    // Returns without waiting for the client, which gets a thread of its own. The duplicated
    // descriptor belongs to the Client and stays open whatever happens to the one that was passed
    // in.
    void Accept(const Connection& connection) {
        const std::lock_guard lock(mutex_);
        // Elements of a list keep their address when others are added, so the thread can go on
        // using this reference.
        Client& client = clients_.emplace_back(Connection{dup(connection.descriptor)});
        client.thread = std::thread([this, &client] {
            Serve(client.connection);
            // The descriptor stays open until the Client is destroyed. Without the shutdown the
            // other end would not notice that the server has finished, and a cut would look like
            // silence.
            shutdown(client.connection.descriptor, SHUT_RDWR);
        });
    }

    // Sends the greeting, then reads and answers one command after another, until the client has
    // gone or the ending asks for a cut.
    void Serve(const Connection& client) {
        client.Send(protocol_.greeting);
        std::string end = "\r\n";
        // Text without the expected end means that the connection is over, and ends the loop.
        for (std::string text; (text = client.ReadThrough(end)).ends_with(end);) {
            const std::string tag = text.substr(0, text.find(' '));
            // Kept before the ending is acted on, so the command that is refused, cut or left
            // waiting counts as received as well.
            const Ending ending = Keep(text);
            // Only command lines can be decisive. While a message is read, `end` is the lone dot,
            // so a message that happens to hold "RCPT" is not refused.
            const bool isDecisive =
                end == "\r\n" && std::ranges::any_of(protocol_.decisive, [&](auto& command) {
                    return Contains(text, command);
                });
            if (isDecisive && ending == Ending::Cut) {
                return;
            }
            // Sends nothing but goes on reading, so the connection stays open and it is up to the
            // client to give up.
            if (isDecisive && ending == Ending::Silence) {
                continue;
            }
            // A decisive command gets the refusal if the job is to be refused. Otherwise the first
            // matching row answers: "RETR 2" passes over the row "RETR 1" and takes the one for
            // "RETR".
            std::string answer =
                isDecisive && ending == Ending::Refused
                    ? protocol_.refusal
                    : std::ranges::find_if(protocol_.answers, [&](const auto& row) {
                          return Contains(text, row.first);
                      })->second;
            // Only the "$" is replaced and the blank stays: with the tag x0002, "$ OK" becomes
            // "x0002 OK". Answers of SMTP and POP hold no "$ ", so the first word that was taken
            // as their tag goes unused.
            for (std::size_t at = 0; (at = answer.find("$ ", at)) != answer.npos; ++at) {
                answer.replace(at, 1, tag);
            }
            client.Send(answer);
            // After 354 the client sends the message, which is read as one piece up to the line
            // with a single dot. The answer to it switches back to reading lines.
            end = answer.starts_with("354") ? "\r\n.\r\n" : "\r\n";
        }
    }

    // Without the tags of IMAP, which count on in a connection.
    Ending Keep(const std::string& text) {
        const std::lock_guard lock(mutex_);
        // Among these protocols only the greeting of IMAP begins with "*". Six characters go, the
        // tag and its blank: "x0002 SEARCH ALL" is kept as "SEARCH ALL", whatever number the
        // connection has reached.
        const bool hasTag = protocol_.greeting.starts_with('*') && text.starts_with("x0");
        received_ += text.substr(hasTag ? 6 : 0);
        return ending_;
    }

    const Protocol protocol_;
    std::mutex mutex_;
    Ending ending_ = Ending::Success;
    std::string received_;
    // Clients that have finished stay here too, and are joined and closed when the server is
    // destroyed.
    std::list<Client> clients_;
    // Declared last, so that the mutex and the list exist before the first connection can come in,
    // and so that it is destroyed first and no connection comes in while the list is taken down.
    peers::ScriptedPeer peer_{{.onConnection = [this](auto& connection) { Accept(connection); }}};
};

// The jobs that send meet their ending at RCPT, the one that asks about an address at VRFY. Every
// other command succeeds with 250, except DATA, whose 354 makes Serve wait for a message.
std::unique_ptr<OtherSide> StartSmtp() {
    return std::make_unique<MailOtherSide>(Protocol{"220 hello\r\n",
                                                    {"RCPT", "VRFY"},
                                                    "550 no\r\n",
                                                    {{"DATA", "354 go\r\n"}, {"", "250 ok\r\n"}}});
}

// Puts back what an earlier job may have set, beginning with the connection. Date and id of the
// message are fixed, as the bytes that the server receives are compared between two instances.
const std::vector<std::string> kSender = {"Connected=0",
                                          "MailServer=127.0.0.1",
                                          "MailPort={port}",
                                          "Timeout=60",
                                          "Config(TimeoutInMilliseconds=False)",
                                          "Config(Hello=us)",
                                          "From=us@x",
                                          "To=",
                                          "Cc=",
                                          "Bcc=",
                                          "Subject=",
                                          "MessageDate=today",
                                          "MessageId=<1@x>",
                                          "OtherHeaders=",
                                          "User=",
                                          "Password="};

// The message stays, and the account.
const std::vector<std::string> kSurvivors = {"From",        "To",           "Cc",        "Bcc",
                                             "Subject",     "OtherHeaders", "User",      "Password",
                                             "MessageText", "MessageBytes", "ReturnPath"};
// Takes the first list by value, so shared constants like kSender stay as they are. The order
// counts: steps of a job come behind the basics and can overrule them.
std::vector<std::string> With(std::vector<std::string> steps,
                              const std::vector<std::string>& more) {
    steps.insert(steps.end(), more.begin(), more.end());
    return steps;
}

// The headers of the last message can be read until there is another.
std::vector<std::string> LastHeaders() {
    // The names without an index are listed beside those with the indices 1 to 8, because each
    // name is a fact of its own in the comparison.
    std::vector<std::string> names{"MessageHeaderCount", "MessageHeaderField",
                                   "MessageHeaderValue"};
    for (int index = 1; index < 9; ++index) {
        names.push_back("MessageHeaderField[" + std::to_string(index) + "]");
        names.push_back("MessageHeaderValue[" + std::to_string(index) + "]");
    }
    return names;
}

}  // namespace

// The basics empty the ReturnPath, which only the second job sets. The third has e@x in To and
// asks about d@x, so what the server receives tells the two apart.
UsedComponent UsedSmtp() {
    return {.name = "SMTP",
            .basics = With(kSender, {"Config(ReturnPath=)"}),
            .jobs = {{"a text for A",
                      {"To=a@x", "Subject=for A", "OtherHeaders=X-A: 1", "User=a",
                       "Password=secret", "MessageText=the text of A", "Send()"}},
                     {"bytes for B and C",
                      {"To=b@x", "Cc=c@x", "Config(ReturnPath=b@y)", "MessageBytes=the bytes of B",
                       "Send()"}},
                     {"ask about D", {"To=e@x", "MessageText=", "Verify(d@x)"}}},
            .start = StartSmtp,
            .interruptedAt = "PITrail",
            .survivors = kSurvivors,
            .ownEachTime = {"setting LocalPort", "setting SocketHandle"},
            .lastAnswers = LastHeaders()};
}

// HTML comes from a file in the first job and from the property in the others, and the third adds
// an attachment. AddAttachment adds to what is there, so the basics set the count to 0, or a
// second run would send the file twice.
UsedComponent UsedHtmlMailer() {
    return {.name = "HTMLMailer",
            .basics = With(kSender, {"AttachmentCount=0", "MessageText="}),
            .jobs = {{"a report for A", {"To=a@x", "HTMLFile={folder}/report.html", "Send()"}},
                     {"HTML for B", {"To=b@x", "MessageHTML=<b>B</b>", "Send()"}},
                     {"a file for C",
                      {"To=c@x", "MessageHTML=C", "AddAttachment({folder}/c.edi)", "Send()"}}},
            .files = {{"report.html", "<b>A</b>"}, {"c.edi", "UNA"}},
            .start = StartSmtp,
            .interruptedAt = "PITrail",
            .survivors = With(kSurvivors, {"MessageHTML", "HTMLFile", "AddAttachment"}),
            .ownEachTime = {"setting LocalPort", "setting SocketHandle"}};
}

UsedComponent UsedPop() {
    const auto start = [] {
        // Only RETR is decisive, so the login succeeds whatever the ending. The two messages have
        // different headers, Subject and To against From, so that a header left over from one
        // shows in the other.
        return std::make_unique<MailOtherSide>(
            Protocol{"+OK hello\r\n",
                     {"RETR"},
                     "-ERR no\r\n",
                     {{"RETR 1", "+OK\r\nSubject: one\r\nTo: a@x\r\n\r\nfirst\r\n.\r\n"},
                      {"RETR", "+OK\r\nFrom: b@x\r\n\r\nsecond\r\n.\r\n"},
                      {"STAT", "+OK 2 200\r\n"},
                      {"LIST", "+OK 1 100\r\n"},
                      {"UIDL", "+OK 1 id\r\n"},
                      {"", "+OK\r\n"}}});
    };
    // The jobs connect and do not disconnect. Connected=0 therefore comes first in the basics, and
    // before a Reset as well. Emptying LocalFile keeps the second job from writing into the file
    // of the first.
    return {.name = "POP",
            .basics = {"Connected=0", "MailServer=127.0.0.1", "MailPort={port}", "Timeout=60",
                       "Config(TimeoutInMilliseconds=False)", "LocalFile=", "MaxLines=0"},
            .jobs = {{"the first into a file",
                      {"User=a", "Password=secret", "Connect()", "MessageNumber=1",
                       "LocalFile={folder}/first", "Retrieve()"}},
                     {"the second",
                      {"User=b", "Password=other", "Connect()", "MessageNumber=2", "Retrieve()"}}},
            .start = start,
            .interruptedAt = "PITrail",
            .beforeReset = {"Connected=0"},
            .survivors = {"User", "Password", "LocalFile", "Mailbox", "MessageSet", "SortCriteria"},
            .ownEachTime = {"setting LocalPort", "setting SocketHandle"}};
}

UsedComponent UsedImap() {
    const auto start = [] {
        // The number in braces is the length of the text behind the line break: {5} for "first".
        // The two have to change together. The row for "FETCH 2 (" describes message 2, the one
        // that the answer to SEARCH names.
        return std::make_unique<MailOtherSide>(Protocol{
            "* OK hello\r\n",
            {"FETCH"},
            "$ NO no\r\n",
            {{"SELECT", "* 2 EXISTS\r\n* OK [UIDVALIDITY 7]\r\n$ OK\r\n"},
             {"SEARCH", "* SEARCH 2\r\n$ OK\r\n"},
             {"FETCH 1 RFC", "* 1 FETCH (RFC822.TEXT {5}\r\nfirst)\r\n$ OK\r\n"},
             {"FETCH 2 (", "* 2 FETCH (ENVELOPE (NIL two) BODYSTRUCTURE (a b))\r\n$ OK\r\n"},
             {"", "$ OK\r\n"}}});
    };
    // Account and mailbox differ between the jobs, so a value that is kept from the first shows in
    // what the second sends. As with POP, the connection stays open after a job and is closed by
    // the next one's basics.
    return {.name = "IMAP",
            .basics = {"Connected=0", "MailServer=127.0.0.1", "MailPort={port}", "Timeout=60",
                       "Config(TimeoutInMilliseconds=False)", "LocalFile=", "SortCriteria="},
            .jobs = {{"a text",
                      {"User=a", "Password=secret", "Mailbox=A", "SelectMailbox()", "MessageSet=1",
                       "FetchMessageText()"}},
                     {"a search",
                      {"User=b", "Password=other", "Mailbox=B", "SelectMailbox()",
                       "SearchMailbox(ALL)"}}},
            .start = start,
            .interruptedAt = "PITrail",
            .beforeReset = {"Connected=0"},
            .survivors = {"User", "Password", "LocalFile", "Mailbox", "MessageSet", "SortCriteria"},
            .ownEachTime = {"setting LocalPort", "setting SocketHandle"},
            .lastAnswers = {"MessageContentType", "MessageId", "MessageSubject",
                            "setting FetchMessageInfoResp"}};
}
