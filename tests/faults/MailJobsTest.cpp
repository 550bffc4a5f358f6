// Whatever fails: 0 means that the mail is in the queue or with the server, and no failure loses it
// or sends it twice.
#include "TempFolder.h"
#include "components/mail/MailHosts.h"
#include "faults/FailingCalls.h"

namespace {

// Matches don't overlap, as the search goes on behind each one: "aa" is found twice in "aaaa", at
// 0 and 2. The part must not be empty, or the position would never move on.
int CountOf(std::string_view part, std::string_view text) {
    int count = 0;
    for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) {
        ++count;
    }
    return count;
}

// By extension; hidden ones too.
std::map<std::string, int> Extensions(const TempFolder& folder) {
    std::map<std::string, int> counts;
    // Tests compare the whole map, so a leftover with any other extension is noticed as well.
    for (const auto& entry : std::filesystem::directory_iterator(folder.Path())) {
        ++counts[entry.path().extension()];
    }
    return counts;
}
using Counts = std::map<std::string, int>;

class MailJobsTest : public testing::TestWithParam<FailingCalls::Kind> {
protected:
    const Dialogue server_ = Dialogue::Smtp();
};

TEST_P(MailJobsTest, AMailIsQueued) {
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const TempFolder queue;
        SmtpHost smtp(server_.Port());
        const int code = calls.Run([&] { return smtp.Call(SMTP_(DO_QUEUE), queue.Path()); });
        SCOPED_TRACE(calls.Name());
        // After a failure the folder must be empty, without even a half-written file. The second
        // call then adds one mail, which makes 2 after a success and 1 after a failure.
        EXPECT_EQ(Extensions(queue), code == 0 ? (Counts{{".queued", 1}}) : Counts());
        EXPECT_EQ(smtp.Try(SMTP_(DO_QUEUE), queue.Path()), "0");
        EXPECT_EQ(Extensions(queue), (Counts{{".queued", code == 0 ? 2 : 1}}));
    }
}

TEST_P(MailJobsTest, ATextIsSetWholeOrNotAtAll) {
    SmtpHost smtp;
    for (FailingCalls calls(GetParam()); calls.Next();) {
        ASSERT_EQ(smtp.Set(SMTP_(MESSAGE_TEXT), "old"), 0);
        const std::string text(100000, 'x');
        const int code = calls.Run([&] { return smtp.Set(SMTP_(MESSAGE_TEXT), text); });
        // The texts are compared outside of the macro's arguments, which keeps 100000 characters
        // out of the message when they differ.
        EXPECT_TRUE(smtp.Text(SMTP_(MESSAGE_TEXT)) == (code == 0 ? text : "old")) << calls.Name();
    }
}

TEST_P(MailJobsTest, AQueueIsSent) {
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const TempFolder queue;
        // The server serves all rounds and its record keeps growing. The length so far marks where
        // this round begins.
        const std::string before = server_.Heard();
        SmtpHost smtp(server_.Port());
        for (const char* text : {"first mail", "second mail"}) {
            smtp.Set(SMTP_(MESSAGE_TEXT), text);
            ASSERT_EQ(smtp.Try(SMTP_(DO_QUEUE), queue.Path()), "0");
        }
        const int code =
            calls.Run([&] { return smtp.Call(SMTP_(DO_PROCESS_QUEUE), queue.Path()); });
        SCOPED_TRACE(calls.Name());
        // The second pass has no failure and must deal with whatever the first left, so the folder
        // is judged only after it.
        EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.Path()), "0");
        // One whose answer was lost may have arrived, and is set aside. A file that can't be
        // removed is told as an event.
        const Counts left = Extensions(queue);
        // With an error code one mail may be set aside as .failed. With 0 and a reported error one
        // .sending file may remain, and with 0 alone nothing may.
        const Counts expected = code != 0             ? Counts{{".failed", 1}}
                                : smtp.errors.empty() ? Counts()
                                                      : Counts{{".sending", 1}};
        EXPECT_TRUE(left.empty() || left == expected) << testing::PrintToString(left);
        const std::string heard = server_.Heard().substr(before.size());
        // The line with the single dot ends a mail in SMTP, so a mail that broke off before it is
        // not counted.
        const int first = CountOf("first mail\r\n.\r\n", heard),
                  second = CountOf("second mail\r\n.\r\n", heard);
        EXPECT_LE(std::max(first, second), 1);
        // Neither mail may arrive twice. Both must have arrived, unless one is set aside: then 1
        // is enough, since the server may or may not have got that one.
        EXPECT_GE(first + second, left.contains(".failed") ? 1 : 2);
    }
}

TEST_P(MailJobsTest, AMailWithAnAttachmentIsSent) {
    const TempFolder folder;
    const std::string attachment = folder.Put("order.edi", "the order");
    for (FailingCalls calls(GetParam()); calls.Next();) {
        const std::string before = server_.Heard();
        HtmlHost mailer(server_.Port());
        mailer.Set(HTML_(MESSAGE_HTML), "<p>text</p>");
        // Adding the attachment belongs to the job, so its allocations and system calls are made
        // to fail too. If it fails, nothing is sent and its code is the answer.
        const auto send = [&] {
            const int code = mailer.Call(HTML_(DO_ADD_ATTACHMENT), attachment);
            return code != 0 ? code : mailer.Call(HTML_(DO_SEND));
        };
        const int code = calls.Run(send);
        SCOPED_TRACE(calls.Name());
        if (code == 0) {
            const std::string heard = server_.Heard().substr(before.size());
            EXPECT_EQ(CountOf("\r\n.\r\n", heard), 1);
            EXPECT_TRUE(Contains(heard, "text\r\n")) << heard;
            EXPECT_TRUE(Contains(heard, "dGhlIG9yZGVy")) << heard;  // "the order"
        }
        // The same instance has to send once more. Sender and recipient are set after the reset,
        // so that they are there whatever it clears, and `send` adds the attachment again.
        mailer.Call(HTML_(DO_RESET_HEADERS));
        mailer.Set(HTML_(FROM), "from@example.test");
        mailer.Set(HTML_(TO), "to@example.test");
        EXPECT_EQ(send(), 0) << mailer.LastError();
    }
}

INSTANTIATE_TEST_SUITE_P(Each, MailJobsTest, testing::ValuesIn(FailingCalls::Kinds()),
                         FailingCalls::NameOf);

}  // namespace
