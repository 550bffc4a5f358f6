/*
 * Takes one message through SMTP and another through IMAP and POP, on servers that are started
 * once and used by each round.
 */
#include <memory>

#include "components/mail/MailHosts.h"
#include "components/whole/Job.h"
#include "peers/Dovecot.h"
#include "peers/MailSink.h"

Job MailJob() {
    struct Servers {
        peers::MailSink sink;
        peers::Dovecot mailboxes;
    };
    // Shared, because the closure is copied into std::function, and each copy must keep the
    // servers running.
    const auto servers = std::make_shared<Servers>();
    EXPECT_TRUE(servers->sink.Start());
    EXPECT_TRUE(servers->mailboxes.Start());
    const auto numbers = std::make_shared<std::atomic<int>>();
    return {"mail", [=] {
                SmtpHost smtp(servers->sink.Port());
                EXPECT_EQ(smtp.Send(), "0");

                using Protocol = peers::Dovecot::Protocol;
                // The atomic count gives user1, user2 and so on, also to rounds on parallel
                // threads. A mailbox of its own is why message 1 below is the one this round
                // stored.
                const std::string user = "user" + std::to_string(++*numbers);
                ImapHost imap(servers->mailboxes.Port(Protocol::Imap), user);
                EXPECT_EQ(imap.Select(), "0");
                imap.Set(IMAP_(MAILBOX), "INBOX");
                imap.Set(IMAP_(MESSAGE_TEXT), "stored");
                EXPECT_EQ(imap.Try(IMAP_(DO_APPEND_TO_MAILBOX)), "0");

                PopHost pop(servers->mailboxes.Port(Protocol::Pop), user);
                EXPECT_EQ(pop.Connect(), 0) << pop.LastError();
                pop.SetNumber(POP_(MESSAGE_NUMBER), 1);
                EXPECT_EQ(pop.Retrieve(), "0");
                EXPECT_PRED2(Contains, pop.Message(), "stored");
            }};
}
