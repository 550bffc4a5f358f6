// What a handler may do to a running action, in every event of it.
#include "components/mail/MailHosts.h"

namespace {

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
    host->handler = [&](int, void**) {
        if (seen++ == position) {
            deed == Deed::Interrupt ? void(host->Call(host->ids.interrupt))
            : deed == Deed::Close   ? void(host->SetNumber(host->ids.connected, 0))
                                    : host->Destroy();
        }
        return 0;
    };
    const int code = host->Call(scenario.method);
    EXPECT_TRUE(code == 301 || code == 0) << code;
    interrupted += code == 301 ? 1 : 0;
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
        while (DisturbAt(events, deed, scenario, interrupted)) {
            ++events;
        }
        EXPECT_GE(events, 6);
        EXPECT_GE(interrupted, events - 1);
    }
}

void ConnectIfClosed(MailHost& host) {
    EXPECT_EQ(host.IsConnected() ? 0 : host.Connect(), 0);
}

template <class Host>
auto Maker(const Dialogue& server, std::function<void(Host&)> prepare) {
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
    const Dialogue server = Dialogue::Pop({{"RETR", "+OK\r\nA: 1\r\n\r\n+OK\r\n-ERR\r\n.\r\n"}});
    DisturbEverywhere(
        {Maker<PopHost>(server, [](auto&) {}), POP_(DO_RETRIEVE), ConnectIfClosed,
         [](MailHost& pop) { EXPECT_EQ(pop.Text(POP_(MESSAGE_TEXT)), "+OK\r\n-ERR\r\n"); }});
}

TEST(MailHandlersTest, Imap) {
    const std::string text = "a\r\nx0003 NO\r\nx0004 NO\r\n";
    const Dialogue server =
        Dialogue::Imap({{"FETCH", "* 1 FETCH (RFC822.TEXT " + Literal(text) + ")\r\n$ OK\r\n"}});
    DisturbEverywhere(
        {Maker<ImapHost>(server, [](auto& imap) { imap.Set(IMAP_(MESSAGE_SET), "1"); }),
         IMAP_(DO_FETCH_MESSAGE_TEXT),
         [](MailHost& imap) { EXPECT_EQ(imap.Try(IMAP_(DO_SELECT_MAILBOX)), "0"); },
         [&](MailHost& imap) { EXPECT_EQ(imap.Text(IMAP_(MESSAGE_TEXT)), text); }});
}

}  // namespace
