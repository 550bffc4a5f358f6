// What a handler may do to a running action, in every event of it.
#include "TempFolder.h"
#include "components/mail/MailHosts.h"

namespace {

// One action to disturb. makeHost gives a fresh host for each run, reconnect makes it ready for
// the method both before the first attempt and after a disturbed one, and checkResult looks at the
// outcome of the undisturbed repeat.
struct Scenario {
    std::function<std::shared_ptr<MailHost>()> makeHost;
    int method;
    std::function<void(MailHost&)> reconnect;
    std::function<void(MailHost&)> checkResult;
};

enum class Deed { Interrupt, Close, Destroy };

// False when the action has fewer events.
bool DisturbAt(int position, Deed deed, const Scenario& scenario, int& interrupted) {
    SCOPED_TRACE(testing::Message() << "event " << position << ", deed " << int(deed));
    const auto host = scenario.makeHost();
    scenario.reconnect(*host);
    int seen = 0;
    // This replaces the handler that MailHost installs, so nothing goes to trace or errors here.
    // It is set after reconnect, so position 0 is the first event of the action itself.
    host->handler = [&](int, void**) {
        // seen goes on counting past position, so the deed is done once, even if it fires events
        // itself or the method is called again later.
        if (seen++ == position) {
            deed == Deed::Interrupt ? void(host->Call(host->ids.interrupt))
            : deed == Deed::Close   ? void(host->SetNumber(host->ids.connected, 0))
                                    : host->Destroy();
        }
        return 0;
    };
    const int code = host->Call(scenario.method);
    // 301 is the code of an action that was cut short; 0 means that it finished all the same.
    EXPECT_TRUE(code == 301 || code == 0) << code;
    interrupted += code == 301 ? 1 : 0;
    // A destroyed component can't be asked or used again, and a run that never reached position
    // was not disturbed. In the other cases the host must be idle and able to do the whole action
    // anew.
    if (deed != Deed::Destroy && seen > position) {
        EXPECT_EQ(host->Number(host->ids.idle), 1);
        scenario.reconnect(*host);
        EXPECT_EQ(host->Try(scenario.method), "0");
        scenario.checkResult(*host);
    }
    return seen > position;
}

// Only the server's last word may come too late for an interruption.
void DisturbEverywhere(const Scenario& scenario) {
    for (const Deed deed : {Deed::Interrupt, Deed::Close, Deed::Destroy}) {
        int events = 0, interrupted = 0;
        // Tries positions 0, 1, 2 and so on until one is not reached. With 7 events, positions 0
        // to 6 return true and 7 returns false, which leaves events at 7.
        while (DisturbAt(events, deed, scenario, interrupted)) {
            ++events;
        }
        // Without a lower bound, an action that fired hardly any events would pass almost
        // untested.
        EXPECT_GE(events, 6);
        // At most one disturbed run may still end with 0: of 7 events, at least 6 must give 301.
        EXPECT_GE(interrupted, events - 1);
    }
}

// An interruption may or may not leave the connection open, so it connects only when needed.
void ConnectIfClosed(MailHost& host) {
    EXPECT_EQ(host.IsConnected() ? 0 : host.Connect(), 0);
}

template <class Host>
auto Maker(const Dialogue& server, std::function<void(Host&)> prepare) {
    // The server is held by reference and must outlive the returned function; prepare is copied
    // into it.
    return [&server, prepare] {
        auto host = std::make_shared<Host>(server.Port());
        prepare(*host);
        return host;
    };
}

TEST(MailHandlersTest, Smtp) {
    const Dialogue server = Dialogue::Smtp();
    DisturbEverywhere(
        {Maker<SmtpHost>(server, [](auto& smtp) { smtp.Set(SMTP_(OTHER_HEADERS), "\r\nA: 1"); }),
         SMTP_(DO_SEND), ConnectIfClosed, [&](MailHost&) {
             // Heard holds the text of all clients so far, so only its end shows the last,
             // undisturbed send. The line break that starts OTHER_HEADERS must not show up between
             // DATA and the header.
             EXPECT_TRUE(server.Heard().ends_with("test>\r\nDATA\r\nA: 1\r\n\r\ntext\r\n.\r\n"));
         }});
}

TEST(MailHandlersTest, HtmlMailer) {
    const Dialogue server = Dialogue::Smtp();
    DisturbEverywhere(
        {Maker<HtmlHost>(server, [](auto& mailer) { mailer.Config("AttachmentText[0]=41"); }),
         HTML_(DO_SEND), ConnectIfClosed,
         [&](MailHost&) { EXPECT_TRUE(server.Heard().ends_with("--\r\n\r\n.\r\n")); }});
}

TEST(MailHandlersTest, Pop) {
    // The body has lines that look like POP3 status replies. They must arrive as text, also after
    // a disturbed retrieval.
    const Dialogue server = Dialogue::Pop({{"RETR", "+OK\r\nA: 1\r\n\r\n+OK\r\n-ERR\r\n.\r\n"}});
    DisturbEverywhere(
        {Maker<PopHost>(server, [](auto&) {}), POP_(DO_RETRIEVE), ConnectIfClosed,
         [](MailHost& pop) { EXPECT_EQ(pop.Text(POP_(MESSAGE_TEXT)), "+OK\r\n-ERR\r\n"); }});
}

TEST(MailHandlersTest, Imap) {
    // These lines look like tagged replies that report a failure. Only the literal's length, 23
    // bytes here, tells that they belong to the text.
    const std::string text = "a\r\nx0003 NO\r\nx0004 NO\r\n";
    const Dialogue server =
        Dialogue::Imap({{"FETCH", "* 1 FETCH (RFC822.TEXT " + Literal(text) + ")\r\n$ OK\r\n"}});
    DisturbEverywhere(
        {Maker<ImapHost>(server, [](auto& imap) { imap.Set(IMAP_(MESSAGE_SET), "1"); }),
         IMAP_(DO_FETCH_MESSAGE_TEXT),
         [](MailHost& imap) { EXPECT_EQ(imap.Try(IMAP_(DO_SELECT_MAILBOX)), "0"); },
         [&](MailHost& imap) { EXPECT_EQ(imap.Text(IMAP_(MESSAGE_TEXT)), text); }});
}

using Choices = std::vector<std::pair<int, std::string>>;

void Choose(MailHost& host, const Choices& choices) {
    for (const auto& [property, value] : choices) {
        // The message number is set as a number, the other choices as text. The id alone does not
        // tell which component it belongs to, so the host's server id is compared as well. Return
        // values are dropped, as this also runs inside a handler.
        property == POP_(MESSAGE_NUMBER) && host.ids.server == POP_(MAIL_SERVER)
            ? void(host.SetNumber(property, std::stoi(value)))
            : void(host.Set(property, value));
    }
}

// In whatever event a handler sets all of the second job and is refused, the first arrives as if
// alone, and then the second.
void PrepareTheNextJobEverywhere(const Dialogue& server,
                                 const std::function<std::shared_ptr<MailHost>()>& makeHost,
                                 int method, const Choices& first, const Choices& second) {
    std::string heard;
    // Returns just what this one call made the client send. Dialogue notes a line before it
    // answers, so the lines that were answered during the call are already in Heard when it
    // returns.
    const auto run = [&](MailHost& host) {
        const std::size_t start = server.Heard().size();
        EXPECT_EQ(host.Try(method), "0");
        return server.Heard().substr(start);
    };
    // One host does both jobs in turn, because the disturbed host below also sends the second
    // after the first.
    auto alone = makeHost();
    Choose(*alone, first);
    const std::string firstAlone = run(*alone);
    Choose(*alone, second);
    const std::string secondAlone = run(*alone);
    // If both jobs sent the same, the comparisons below could not tell them apart.
    EXPECT_NE(firstAlone, secondAlone);
    alone.reset();  // the server has one client at a time

    int position = 0;
    // seen starts at 1 only to enter the loop. If the refused call fires an event of its own, seen
    // exceeds the action's count: with 5 events and 1 extra, position 5 is tried too although it
    // is not reached.
    for (int seen = 1; seen > position; ++position) {
        SCOPED_TRACE(position);
        const auto host = makeHost();
        Choose(*host, first);
        seen = 0;
        host->handler = [&](int, void**) {
            if (seen++ == position) {
                Choose(*host, second);
                EXPECT_NE(host->Call(method), 0);
            }
            return 0;
        };
        EXPECT_EQ(run(*host), firstAlone);
        // Needed when position was not reached: seen then may equal it, and the first event of the
        // next run would set off the second job after all.
        host->handler = [](int, void**) { return 0; };
        // If position was not reached, the second choices were never made and the host repeats the
        // first job.
        EXPECT_EQ(run(*host), seen > position ? secondAlone : firstAlone);
    }
    EXPECT_GE(position, 2);
}

TEST(MailHandlersTest, AJobIsNeverMixedWithTheNext) {
    const Dialogue smtp = Dialogue::Smtp();
    // Each value contains the job's name, so a single one taken from the other job changes what
    // the server hears.
    const auto mail = [](const std::string& name) {
        return Choices{{SMTP_(TO), name + "@x"},
                       {SMTP_(CC), "c" + name + "@x"},
                       {SMTP_(SUBJECT), "for " + name},
                       {SMTP_(MESSAGE_DATE), name},
                       {SMTP_(MESSAGE_ID), "<1@" + name + ">"},
                       {SMTP_(OTHER_HEADERS), "X-For: " + name},
                       {SMTP_(RETURN_PATH), name + "@y"},
                       {SMTP_(MESSAGE_TEXT), "text of " + name}};
    };
    PrepareTheNextJobEverywhere(
        smtp, [&] { return std::make_shared<SmtpHost>(smtp.Port()); }, SMTP_(DO_SEND), mail("a"),
        mail("b"));

    const auto html = [](const std::string& name) {
        return Choices{{HTML_(TO), name + "@x"},
                       {HTML_(SUBJECT), "for " + name},
                       {HTML_(MESSAGE_DATE), name},
                       {HTML_(MESSAGE_ID), "<1@" + name + ">"},
                       {HTML_(MESSAGE_TEXT), "text of " + name}};
    };
    PrepareTheNextJobEverywhere(
        smtp, [&] { return std::make_shared<HtmlHost>(smtp.Port()); }, HTML_(DO_SEND), html("a"),
        html("b"));

    const Dialogue pop = Dialogue::Pop({{"RETR 1", "+OK\r\nA: 1\r\n\r\none\r\n.\r\n"},
                                        {"RETR 2", "+OK\r\nA: 1\r\n\r\ntwo\r\n.\r\n"}});
    const TempFolder folder;
    const auto retrieval = [&](const std::string& number) {
        return Choices{{POP_(MESSAGE_NUMBER), number}, {POP_(LOCAL_FILE), folder.At(number)}};
    };
    // Connects before the caller replaces the handler, so positions count only the events of the
    // retrieval.
    const auto makePop = [&] {
        auto host = std::make_shared<PopHost>(pop.Port());
        EXPECT_EQ(host->Connect(), 0);
        return host;
    };
    PrepareTheNextJobEverywhere(pop, makePop, POP_(DO_RETRIEVE), retrieval("1"), retrieval("2"));
    // What the server hears does not show where a message was stored, so the files are compared
    // too: each number must have its own text.
    EXPECT_EQ(folder.Content("1") + folder.Content("2"), "one\r\ntwo\r\n");

    const Dialogue imap = Dialogue::Imap();
    const auto copy = [](const std::string& number) {
        return Choices{{IMAP_(MESSAGE_SET), number}, {IMAP_(MAILBOX), "box" + number}};
    };
    const auto makeImap = [&] {
        auto host = std::make_shared<ImapHost>(imap.Port());
        EXPECT_EQ(host->Select(), "0");
        return host;
    };
    PrepareTheNextJobEverywhere(imap, makeImap, IMAP_(DO_COPY_TO_MAILBOX), copy("1"), copy("2"));
}

}  // namespace
