/*
 * Queues mails as files in a temporary folder and then has the folder processed, against a mail
 * sink or a scripted server. Queueing writes the envelope commands and the message into a .queued
 * file; processing sends these files from the oldest modification time on. The extension tells
 * what became of each file, so most tests compare the folder's sorted extensions after a run. The
 * last test spreads the work over forked processes that share nothing but the folders and the
 * sink.
 */
#include <csignal>
#include <regex>
#include <set>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

#include "components/mail/MailHosts.h"
#include "peers/MailSink.h"

namespace {

using namespace std::chrono_literals;

// A user who does not own the queue files, for the round in which another account processes the
// folder.
constexpr uid_t kNobody = 65534;

// Sorted.
Lines Extensions(const TempFolder& folder) {
    Lines extensions;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Path())) {
        extensions.push_back(entry.path().extension());
    }
    // A directory is listed in no fixed order, and the tests compare whole lists.
    std::ranges::sort(extensions);
    return extensions;
}

TEST(SmtpQueueTest, SendsTheOldestFirstAndStopsAtAFailure) {
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    const TempFolder queue;
    SmtpHost smtp(sink.Port());
    EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.At("none")),
              "302 Can't open queue folder (" + queue.At("none/") + ": No such file or directory)");
    EXPECT_EQ(
        smtp.Try(SMTP_(DO_QUEUE), queue.At("none")),
        "302 Can't open queue file [0x3]. (" + queue.At("none/") + ": No such file or directory)");
    // An empty folder is a success, and the empty trace shows that no server was spoken to.
    EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.Path()), "0");
    EXPECT_EQ(smtp.trace, "");

    // The leading line break makes these the whole header: the queue file below has no From, To or
    // Date line.
    smtp.Set(SMTP_(OTHER_HEADERS), "\r\nSubject: s");
    smtp.Set(SMTP_(MESSAGE_TEXT), ".dot");
    std::string path;
    for (const char* recipient : {"third@x", "bad@x", "first@x"}) {
        smtp.Set(SMTP_(TO), recipient);
        ASSERT_EQ(smtp.Try(SMTP_(DO_QUEUE), queue.Path()), "0");
        path = TextOf(smtp.second);
        // The number of files so far is the age in hours. "third@x" becomes 1 hour old, "bad@x" 2
        // and "first@x" 3, so the sending order is the reverse of the order of queueing.
        const auto age = std::chrono::hours(Extensions(queue).size());
        std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) - age);
    }
    const std::string name = path.substr(queue.Path().size());
    EXPECT_TRUE(std::regex_match(name, std::regex(R"(/\d+l_\d+l[a-z]{2}\.queued)"))) << name;
    // The file holds the message as it goes over the wire, with the full stop at the start of a
    // line already doubled. The sink gets ".dot" back.
    EXPECT_EQ(queue.Content(name),
              "MAIL FROM:<from@example.test>\r\nRCPT TO:<first@x>\r\nDATA\r\nSubject: "
              "s\r\n\r\n..dot\r\n.\r\n");

    smtp.Config("KeepQueue=True");
    smtp.on[SMTP_(ON_PI_TRAIL)] = [&](void**) {
        // Queueing from inside an event, while the queue is being processed, must be refused with
        // 166.
        EXPECT_EQ(smtp.Call(SMTP_(DO_QUEUE), queue.Path()), 166);
    };
    EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.Path() + "/"),
              "161 SMTP protocol error. 550 No such user.");
    // The run delivered "first@x", failed at "bad@x" and stopped there, so "third@x" still waits.
    EXPECT_EQ(Extensions(queue), (Lines{".failed", ".queued", ".sent"}));
    EXPECT_EQ(sink.Received().at(0).content, "Subject: s\r\n\r\n.dot\r\n");
    smtp.Config("KeepQueue=False");
    EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.Path()), "0");
    // Without KeepQueue the file of "third@x" is removed after delivery. The failed and the sent
    // file of the earlier run are not picked up again.
    EXPECT_EQ(Extensions(queue), (Lines{".failed", ".sent"}));
    EXPECT_FALSE(smtp.IsConnected());
}

// A mail at which the server hangs up stays queued, since the fault may be temporary. It must move
// to the end, or each run would break off at it and the others would never leave.
TEST(SmtpQueueTest, AMailThatBreaksTheConnectionGoesBehindTheOthers) {
    const uid_t writer = geteuid();
    for (const auto& [answer, sender] :
         {std::pair{"421 too much\r\n", writer}, {"<close>", writer}, {"<close>", kNobody}}) {
        const Dialogue server = Dialogue::Smtp({{"large@x", answer}});
        const TempFolder queue;
        // The third round runs as another user, who needs write permission on the folder to rename
        // or remove files in it.
        std::filesystem::permissions(queue.Path(), std::filesystem::perms::all);
        SmtpHost smtp(server.Port());
        for (const char* recipient : {"large@x", "small@x", "late@x"}) {
            smtp.Set(SMTP_(TO), recipient);
            ASSERT_EQ(smtp.Try(SMTP_(DO_QUEUE), queue.Path()), "0");
        }
        // A clock that was set back must not bring it to the front again.
        const auto later = std::filesystem::file_time_type::clock::now() + std::chrono::hours(1);
        std::filesystem::last_write_time(TextOf(smtp.second), later);
        std::this_thread::sleep_for(20ms);  // finer than that, a volume may know no times
        (void)seteuid(sender);              // only root can, but it may own every file
        EXPECT_NE(smtp.Call(SMTP_(DO_PROCESS_QUEUE), queue.Path()), 0);
        // The first run breaks off at "large@x", the oldest, and loses no file.
        EXPECT_EQ(Extensions(queue), Lines(3, ".queued"));
        // The second run delivers the other two before it meets "large@x" again, so it fails too
        // but leaves one file.
        EXPECT_NE(smtp.Call(SMTP_(DO_PROCESS_QUEUE), queue.Path()), 0);
        (void)seteuid(writer);
        EXPECT_EQ(Extensions(queue), Lines{".queued"});
        EXPECT_TRUE(Contains(server.Heard(), "small@x") && Contains(server.Heard(), "late@x"));
    }
}

TEST(SmtpQueueTest, ADeliveredFileNeverLooksUnsent) {
    const Dialogue server = Dialogue::Smtp();
    const TempFolder queue;
    SmtpHost smtp(server.Port());
    smtp.Config("KeepQueue=True");
    ASSERT_EQ(smtp.Try(SMTP_(DO_QUEUE), queue.Path()), "0");
    // This takes the name that the delivered file would get.
    queue.Put(std::filesystem::path(TextOf(smtp.second)).stem().string() + ".sent", "in the way");
    EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.Path()), "0");
    // The file cannot become .sent, so it stays .sending. Going back to .queued would deliver the
    // mail twice. The run still succeeds and reports one error.
    EXPECT_EQ(Extensions(queue), (Lines{".sending", ".sent"}));
    EXPECT_EQ(smtp.errors.size(), 1u);
}

// A file that is empty, ends after the sender or goes on with something else than the expected
// commands is set aside as .failed, and the run reports it.
TEST(SmtpQueueTest, AFileWithoutAMessageIsNotSent) {
    const Dialogue server = Dialogue::Smtp();
    for (const char* content : {"", "MAIL FROM:<a@x>\r\n", "MAIL FROM:<a@x>\r\n\r\nNOOP\r\n"}) {
        const TempFolder queue;
        queue.Put("damaged.queued", content);
        SmtpHost smtp(server.Port());
        EXPECT_EQ(smtp.Try(SMTP_(DO_PROCESS_QUEUE), queue.Path()),
                  "6 Can't read queue file. (" + queue.At("damaged.queued") + ")");
        EXPECT_EQ(Extensions(queue), Lines{".failed"});
    }
}

template <class Work>
pid_t Fork(Work work) {
    const pid_t child = fork();
    if (child == 0) {
        // _exit skips the exit handlers and buffered output that the child inherited from the test
        // program.
        _exit(work());
    }
    return child;
}

// Gives the raw wait status, not the exit code: 0 for a clean exit, 256 for exit code 1, and the
// signal's number for a child killed without a core dump. It stays -1 if the wait fails.
int ExitStatus(pid_t child) {
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

// Two processes empty the folder while a third fills it and is killed halfway through its last
// mail. Each whole mail must arrive exactly once, and the torn one not at all.
TEST(SmtpQueueTest, TwoRunnersAndAWriterThatIsKilled) {
    constexpr int kWhole = 40;
    peers::MailSink sink;
    ASSERT_TRUE(sink.Start());
    const TempFolder queue, marks;
    const auto run = [&] {
        SmtpHost smtp(sink.Port());
        for (bool isLast = false; !isLast;) {
            // The mark is looked up before the pass, not after it. Mails queued just before the
            // mark appeared are thus still sent by one last full pass.
            isLast = std::filesystem::exists(marks.At("end"));
            // Losing a file to the other runner must not count as a failure, because any error
            // here ends the runner with 1.
            if (smtp.Call(SMTP_(DO_PROCESS_QUEUE), queue.Path()) != 0) {
                return 1;
            }
        }
        return 0;
    };
    const pid_t runners[] = {Fork(run), Fork(run)};
    const pid_t writer = Fork([&] {
        SmtpHost smtp;
        smtp.Set(SMTP_(MESSAGE_TEXT), "end");
        for (int number = 0; number <= kWhole; ++number) {
            if (number == kWhole) {  // some blocks of it are in the file by then
                smtp.Set(SMTP_(MESSAGE_TEXT), std::string(300000, '\n'));
                smtp.on[SMTP_(ON_PI_TRAIL)] = [](void** values) {
                    // The "." line ends the message, so the writer dies with the text written but
                    // the mail not yet finished.
                    TextOf(values[1]) == "." ? raise(SIGKILL) : 0;
                };
            }
            smtp.Set(SMTP_(TO), std::to_string(number) + "@x");
            smtp.Call(SMTP_(DO_QUEUE), queue.Path());
        }
        return 0;
    });
    EXPECT_EQ(ExitStatus(writer), SIGKILL);
    // Set only after the writer is dead, so that the runners' last pass sees all it has left
    // behind.
    marks.Put("end", "");
    for (const pid_t runner : runners) {
        EXPECT_EQ(ExitStatus(runner), 0);
    }
    std::set<std::string> envelopes;
    for (const auto& mail : sink.Received()) {
        // Each mail has its own recipient, so a second delivery would repeat an envelope and the
        // insertion would fail.
        EXPECT_TRUE(envelopes.insert(mail.envelope).second);
        EXPECT_TRUE(mail.content.ends_with("\r\n\r\nend\r\n"));
    }
    // Numbers 0 to 39 are whole; number 40 is the one that was cut off.
    EXPECT_EQ(envelopes.size(), kWhole);
}

}  // namespace
