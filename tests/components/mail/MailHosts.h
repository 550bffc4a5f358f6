// The four mail components as a host sees them, and a server that plays a dialogue.
#pragma once

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "Texts.h"
#include "components/ComponentHost.h"
#include "peers/Process.h"
#include "peers/ScriptedPeer.h"

#define SMTP_(name) QUORVELEDI_SMTP_##name
#define HTML_(name) QUORVELEDI_HTMLMAILER_##name
#define POP_(name) QUORVELEDI_POP_##name
#define IMAP_(name) QUORVELEDI_IMAP_##name

using Lines = std::vector<std::string>;

// The slot must point to text that ends with a zero byte; it must not be null, and anything after
// the first zero byte is lost.
inline std::string TextOf(const void* slot) {
    return static_cast<const char*>(slot);
}
// The ids of what all four have.
struct MailIds {
    // MAIL_IDS fills these by position. As all are int, a different order there would compile and
    // silently swap ids, so change both together.
    int server, port, user, password, mechanism, startMode, timeout, connected, idle, lastReply,
        command;
    int config, connect, disconnect, interrupt;
    int onTrail, onError;
};
// ID is the name of one of the macros above, passed without parentheses so that it expands only
// here: MAIL_IDS(SMTP_) turns ID(USER) into QUORVELEDI_SMTP_USER.
#define MAIL_IDS(ID)                                                                               \
    MailIds {                                                                                      \
        ID(MAIL_SERVER), ID(MAIL_PORT), ID(USER), ID(PASSWORD), ID(AUTH_MECHANISM),                \
            ID(SSL_START_MODE), ID(TIMEOUT), ID(CONNECTED), ID(IDLE), ID(LAST_REPLY), ID(COMMAND), \
            ID(DO_CONFIG), ID(DO_CONNECT), ID(DO_DISCONNECT), ID(DO_INTERRUPT), ID(ON_PI_TRAIL),   \
            ID(ON_ERROR)                                                                           \
    }

// Adds to ComponentHost what the mail components share, addressed through ids so that one body of
// code serves all four. The handler captures this, so a copy would still record into the host it
// was copied from.
class MailHost : public ComponentHost {
public:
    MailHost(const ComponentExports& exports, const MailIds& known, int port)
        : ComponentHost(exports), ids(known) {
        Set(ids.server, "localhost");
        SetNumber(ids.port, port);
        // Installed after the server and port are set, so events of those two calls are not
        // recorded. A test that assigns its own handler loses trace, errors and on together; to
        // react to a single event, add an entry to on instead.
        handler = [this](int event, void** parameters) {
            if (event == ids.onTrail) {
                trace += std::to_string(QUORVELEDI_TO_INT(parameters[0])) + " " +
                         TextOf(parameters[1]) + "\n";
            } else if (event == ids.onError) {
                errors.push_back(std::to_string(QUORVELEDI_TO_INT(parameters[0])) + " " +
                                 TextOf(parameters[1]));
            }
            if (const auto found = on.find(event); found != on.end()) {
                // Calls a copy, so that the callback may replace or erase its own entry in on
                // while it runs.
                std::function{found->second}(parameters);
            }
            return 0;
        };
    }

    // Puts success and failure into one string that a test can compare: the answer, or for example
    // "error 301".
    std::string Config(const std::string& request) {
        const int code = Call(ids.config, request);
        return code == 0 ? TextOf(second) : "error " + std::to_string(code);
    }
    void SetAccount(const std::string& user, const std::string& password = "secret") {
        Set(ids.user, user);
        Set(ids.password, password);
    }
    int Connect() { return Call(ids.connect); }
    bool IsConnected() { return Number(ids.connected) != 0; }
    // The code and the text of a call; "0" for a success.
    std::string Outcome(int code) {
        return code == 0 ? "0" : std::to_string(code) + " " + LastError();
    }
    std::string Try(int method, const std::string& argument = "") {
        return Outcome(Call(method, argument));
    }
    // Reads an indexed property from 0 up to the number that the count property holds; a count of
    // 0 gives an empty list.
    Lines List(int count, int property) {
        Lines texts;
        for (int index = 0; index < Number(count); ++index) {
            texts.push_back(Text(property, index));
        }
        return texts;
    }

    const MailIds ids;
    // Callbacks by event id, run after the event has been recorded in trace or errors.
    std::map<int, std::function<void(void** parameters)>> on;
    std::string trace;
    Lines errors;
};

struct SmtpHost : MailHost {
    explicit SmtpHost(int port = 25) : MailHost(EXPORTS_OF(SMTP), MAIL_IDS(SMTP_), port) {
        // With sender, recipient and text set, a test can call Send at once and change only what
        // it is about.
        Config("Hello=me");
        Set(SMTP_(FROM), "from@example.test");
        Set(SMTP_(TO), "to@example.test");
        Set(SMTP_(MESSAGE_TEXT), "text");
    }
    std::string Send() { return Try(SMTP_(DO_SEND)); }
};

struct HtmlHost : MailHost {
    explicit HtmlHost(int port = 25) : MailHost(EXPORTS_OF(HTMLMailer), MAIL_IDS(HTML_), port) {
        Set(HTML_(FROM), "from@example.test");
        Set(HTML_(TO), "to@example.test");
    }
    std::string Send() { return Try(HTML_(DO_SEND)); }
};

struct PopHost : MailHost {
    explicit PopHost(int port = 110, const std::string& user = "alice")
        : MailHost(EXPORTS_OF(POP), MAIL_IDS(POP_), port) {
        SetAccount(user);
    }
    std::string Retrieve() { return Try(POP_(DO_RETRIEVE)); }
    std::string Message() { return Bytes(POP_(MESSAGE)); }
};

struct ImapHost : MailHost {
    explicit ImapHost(int port = 143, const std::string& user = "alice")
        : MailHost(EXPORTS_OF(IMAP), MAIL_IDS(IMAP_), port) {
        SetAccount(user);
    }
    // The set is stored before the mailbox is selected and stays in place for later fetches, so
    // FetchText needs no argument.
    std::string Select(const std::string& set = "1") {
        Set(IMAP_(MESSAGE_SET), set);
        return Try(IMAP_(DO_SELECT_MAILBOX));
    }
    std::string FetchText() { return Try(IMAP_(DO_FETCH_MESSAGE_TEXT)); }
    std::string Message() { return Bytes(IMAP_(MESSAGE_BYTES)); }
    Lines Subjects() { return List(IMAP_(MESSAGE_INFO_COUNT), IMAP_(MESSAGE_INFO_SUBJECT)); }
    // Both limits are passed as the 8 raw bytes of a 64-bit integer in the machine's own byte
    // order, not as decimal text.
    void SetRange(std::int64_t first, std::int64_t last) {
        SetBytes(IMAP_(START_BYTE), {reinterpret_cast<const char*>(&first), sizeof first});
        SetBytes(IMAP_(END_BYTE), {reinterpret_cast<const char*>(&last), sizeof last});
    }
};

// Greets each client, and answers every line by the first rule whose text is in it. In an answer
// "$ " stands for the line's first word, and a final "<close>" closes. A reply of 354 is followed
// by a message, of which only the end is a line.
class Dialogue {
public:
    using Rules = std::vector<std::pair<std::string, std::string>>;

    // The caller's rules go before the defaults, and the first match wins, so a test can override
    // any default answer.
    Dialogue(std::string greeting, Rules rules, const Rules& defaults = {})
        : greeting_(std::move(greeting)), rules_(Join(std::move(rules), defaults)) {}
    static Dialogue Smtp(Rules rules = {}) {
        // The empty text is found in every line, so its rule must come last; before "DATA" it
        // would answer 250 and the message would be read as separate commands.
        return {"220 hello\r\n", rules, {{"DATA", "354 go\r\n"}, {"", "250 ok\r\n"}}};
    }
    static Dialogue Pop(Rules rules = {}) { return {"+OK hello\r\n", rules, {{"", "+OK\r\n"}}}; }
    static Dialogue Imap(Rules rules = {}) { return {"* OK hello\r\n", rules, {{"", "$ OK\r\n"}}}; }

    int Port() const { return peer_.Port(); }
    // What the clients have sent up to the last answer; "|" marks each new connection.
    std::string Heard() const {
        // Returns a copy made under the lock, because Serve may add to the text while a test reads
        // it.
        const std::lock_guard lock(mutex_);
        return heard_;
    }

private:
    static Rules Join(Rules rules, const Rules& more) {
        rules.insert(rules.end(), more.begin(), more.end());
        return rules;
    }
    void Note(const std::string& text) {
        const std::lock_guard lock(mutex_);
        heard_ += text;
    }
    void Serve(const peers::ScriptedPeer::Connection& client) {
        Note("|");
        client.Send(greeting_);
        // ReadThrough is expected to return text up to and including end. Text without that ending
        // means that no complete line came, and the client is done.
        for (std::string end = "\r\n", line; (line = client.ReadThrough(end)).ends_with(end);) {
            // Noted before the answer goes out, so a client that has its answer can rely on
            // finding its line in Heard.
            Note(line);
            // A message is matched under a fixed name, so words in it, such as DATA, can't trigger
            // a rule. A test can still give its own answer to it with a rule for "<end of data>".
            line = end == "\r\n" ? line : "<end of data>";
            // The result is used unchecked, so some rule must match every line; the empty text
            // that closes the lists of Smtp, Pop and Imap sees to that.
            std::string answer = std::ranges::find_if(rules_, [&](const auto& rule) {
                                     return Contains(line, rule.first);
                                 })->second;
            // Replaces only the dollar sign and keeps the space: for the line "x0003 NOOP", "$ OK"
            // becomes "x0003 OK".
            for (std::size_t at = 0; (at = answer.find("$ ", at)) != answer.npos; ++at) {
                answer.replace(at, 1, line.substr(0, line.find(' ')));
            }
            client.Send(answer.substr(0, answer.find("<close>")));
            if (answer.ends_with("<close>")) {
                return;
            }
            // After a 354 the next read takes the whole message through its lone dot; any other
            // answer returns to single lines.
            end = answer.starts_with("354") ? "\r\n.\r\n" : "\r\n";
        }
    }

    const std::string greeting_;
    const Rules rules_;
    mutable std::mutex mutex_;
    std::string heard_;
    // Declared last because Serve uses all the members above: they exist before the first client
    // can come, and are destroyed only after the peer. As the callback holds this, a Dialogue has
    // to stay where it was built.
    peers::ScriptedPeer peer_{{.onConnection = [this](auto& client) { Serve(client); }}};
};

// An IMAP literal, which gives its size in bytes, not characters, before the data: "ab\r\n"
// becomes "{4}\r\nab\r\n".
inline std::string Literal(const std::string& bytes) {
    return "{" + std::to_string(bytes.size()) + "}\r\n" + bytes;
}

// What Python prints for an expression, with `m` the mail as its email package reads it.
inline std::string ReadWithPython(const std::string& mail, const std::string& expression) {
    // The expression is pasted into the script, so it must be valid Python on one line. If the
    // parser finds a defect in any part, the assert fails and its traceback is returned in place
    // of a value, so the caller's comparison fails visibly. Bytes are written as they are, other
    // values as UTF-8 text, with no line break added.
    const peers::Result result = peers::Run(
        {{"python3", "-X", "utf8", "-c",
          "import email, email.policy, sys\n"
          "m = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)\n"
          "assert not any(p.defects for p in m.walk())\n"
          "r = " +
              expression +
              "\n"
              "sys.stdout.buffer.write(r if isinstance(r, bytes) else str(r).encode())"}},
        mail);
    return result.output + result.errors;
}
