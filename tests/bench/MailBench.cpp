// The mail components beside curl, against the same servers in one run, through the shared library
// and with an empty event handler. Each run is a process of its own, which tells its memory too.
//
// usage: mail_bench [MEGABYTES [MEGABYTES_OF_THE_MEMORY_RUNS]]
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include "bench/Measuring.h"
#include "components/mail/MailHosts.h"
#include "peers/Dovecot.h"

namespace {

using Protocol = peers::Dovecot::Protocol;
using Work = std::function<bool()>;
constexpr int kRounds = 3;
constexpr int kSmallMails = 200;

// The seconds start higher than any real run, so the first result replaces them.
struct Cost {
    double seconds = 1e9;
    long megabytes = 0;
};

// Runs the work in a forked child and turns its result into the exit status, which is checked
// here. The time spans the child's whole life, from the fork to its end, and wait4 reports the
// usage of this child rather than of the benchmark.
Cost Measure(const Work& work) {
    int status = 0;
    rusage usage{};
    const double seconds = Seconds([&] {
        const pid_t child = fork();
        if (child == 0) {
            // _exit leaves without flushing stdio, so output that the parent had still buffered at
            // the fork is not printed a second time.
            _exit(work() ? 0 : 1);
        }
        wait4(child, &status, 0, &usage);
    });
    EXPECT_EQ(status, 0);
    return {seconds, usage.ru_maxrss / 1024};
}

// Only prepares the command. The closure holds its own copy of the arguments, so it can run later
// and repeatedly.
Work Curl(Lines arguments) {
    arguments.insert(arguments.begin(), {"curl", "-sS"});
    return [=] { return peers::Run({arguments}).exitCode == 0; };
}

void Compare(const char* name, double goal, const Work& ours, const Work& curl) {
    Cost best[2];
    // Even runs are ours and odd ones curl's, three of each in turns, so a slow spell of the
    // machine hits both. The whole Cost is replaced, so the memory shown belongs to the fastest
    // run.
    for (int run = 0; run < 2 * kRounds; ++run) {
        const Cost cost = Measure(run % 2 == 0 ? ours : curl);
        best[run % 2] = cost.seconds < best[run % 2].seconds ? cost : best[run % 2];
    }
    std::printf("%-22s %.3f s, %ld MB; curl %.3f s: %.2f of its speed (goal %.1f)\n", name,
                best[0].seconds, best[0].megabytes, best[1].seconds,
                best[1].seconds / best[0].seconds, goal);
    // SendFile's child writes straight to the descriptor. Flushing here keeps its line behind the
    // ones already printed.
    std::fflush(stdout);
}

void Mute(MailHost& host) {
    host.handler = [](int, void**) { return 0; };
}

std::string WriteMail(const TempFolder& folder, const std::string& name, long megabytes) {
    std::ofstream file(folder.At(name), std::ios::binary);
    file << "Subject: large\r\n\r\n";
    const std::string line = std::string(76, 'x') + "\r\n";
    // Each line has 78 bytes with its line end, and the header is not counted. One megabyte takes
    // 12821 lines, or 1000038 bytes.
    for (long size = 0; size < megabytes * 1000000; size += std::ssize(line)) {
        file << line;
    }
    return folder.At(name);
}

// Runs inside the child of Measure and reports failure by its result. All the mails go through one
// connection with the same message.
bool SendFile(int port, const std::string& path, int count) {
    SmtpHost smtp(port);
    Mute(smtp);
    const std::size_t size = std::filesystem::file_size(path);
    const int file = open(path.c_str(), O_RDONLY);  // goes with the process, as the mapping does
    // MAP_POPULATE reads the file in before the clock below starts, so that figure shows the
    // library taking the bytes, not the disk.
    const void* bytes = mmap(nullptr, size, PROT_READ, MAP_SHARED | MAP_POPULATE, file, 0);
    const double copying = Seconds([&] {
        smtp.SetBytes(SMTP_(MESSAGE_BYTES), {static_cast<const char*>(bytes), size});
    });
    if (count == 1) {
        // Part of the time below. It depends on how fast the machine finds fresh memory.
        dprintf(STDOUT_FILENO, "  taking the message:  %.3f s\n", copying);
    }
    bool succeeded = smtp.Connect() == 0;
    // A failed send ends the loop, and the disconnect is then skipped as well.
    while (succeeded && count-- > 0) {
        succeeded = smtp.Send() == "0";
    }
    return succeeded && smtp.Call(SMTP_(DO_DISCONNECT)) == 0;
}

void MeasureSending(const TempFolder& folder, const std::string& large, const std::string& huge) {
    peers::Server sink;
    // A failed ASSERT leaves only this function. The other measurements still run, and main
    // reports the failure in its exit status.
    ASSERT_TRUE(
        sink.Start({.arguments = {"sh", "-c",
                                  "LD_LIBRARY_PATH=@PACKAGES@/usr/lib/postfix:$LD_LIBRARY_PATH "
                                  "exec smtp-sink 127.0.0.1:@PORT@ 16"},
                    .ordinaryUser = true}));
    const std::string small = folder.Put("small", std::string(900, 'x') + "\r\n");
    const auto curl = [&](const std::string& path, int count) {
        Lines arguments{"--mail-from", "a@x", "--mail-rcpt", "b@x"};
        // Adds one upload and URL per mail, so a single curl process sends all 200 and can keep
        // its connection.
        while (count-- > 0) {
            arguments.insert(arguments.end(),
                             {"-T", path, "smtp://127.0.0.1:" + std::to_string(sink.Port())});
        }
        return Curl(arguments);
    };
    Compare(
        "SMTP, one large", 0.9, [&] { return SendFile(sink.Port(), large, 1); }, curl(large, 1));
    Compare(
        "SMTP, 200 small", 1.0, [&] { return SendFile(sink.Port(), small, kSmallMails); },
        curl(small, kSmallMails));
    // Has no counterpart in curl. It is about memory: the attachment is passed as a path, and the
    // peak is set against the goal of 16 MB.
    const Cost cost = Measure([&] {
        HtmlHost mailer(sink.Port());
        Mute(mailer);
        return mailer.Call(HTML_(DO_ADD_ATTACHMENT), huge) == 0 && mailer.Send() == "0";
    });
    std::printf("%-22s %.3f s, %ld MB (goal 16)\n", "huge attachment", cost.seconds,
                cost.megabytes);
}

void MeasureReading(const TempFolder& folder, const std::string& large, const std::string& huge) {
    peers::Dovecot dovecot;
    ASSERT_TRUE(dovecot.Start());
    // curl stores one mail in each of two inboxes: alice's for the timed comparison, bob's for the
    // memory run. As each inbox gets a single mail, message 1 and UID 1 address it below.
    for (const auto& [user, path] : {std::pair{"alice", large}, {"bob", huge}}) {
        const std::string url =
            "imap://127.0.0.1:" + std::to_string(dovecot.Port(Protocol::Imap)) + "/Inbox";
        ASSERT_TRUE(Curl({"-u", user + std::string(":secret"), "-T", path, url})());
    }
    const std::string target = folder.At("target");
    const auto curl = [&](const char* scheme, Protocol protocol, const char* path) {
        return Curl({"-u", "alice:secret", "-o", target,
                     scheme + std::to_string(dovecot.Port(protocol)) + path});
    };
    const auto fetch = [&](const char* user) {
        ImapHost imap(dovecot.Port(Protocol::Imap), user);
        Mute(imap);
        imap.Set(IMAP_(LOCAL_FILE), target);
        // Runs share one target file, which may exist from an earlier one.
        imap.SetNumber(IMAP_(OVERWRITE), 1);
        return imap.Select() == "0" && imap.FetchText() == "0";
    };
    const auto retrieve = [&] {
        PopHost pop(dovecot.Port(Protocol::Pop));
        Mute(pop);
        pop.Set(POP_(LOCAL_FILE), target);
        return pop.Connect() == 0 && pop.Retrieve() == "0";
    };
    Compare("POP, one large", 0.9, retrieve, curl("pop3://127.0.0.1:", Protocol::Pop, "/1"));
    Compare(
        "IMAP, one large", 0.8, [&] { return fetch("alice"); },
        curl("imap://127.0.0.1:", Protocol::Imap, "/Inbox;UID=1"));
    const Cost cost = Measure([&] { return fetch("bob"); });
    std::printf("%-22s %.3f s, %ld MB (goal 16)\n", "huge IMAP fetch", cost.seconds,
                cost.megabytes);
}

// Serves a prepared reply with count mailboxes and times the command together with reading every
// name back. This runs in the benchmark's own process, not in a child.
void MeasureList(int count) {
    std::string lines;
    for (int number = 0; number < count; ++number) {
        lines += "* LIST () \"/\" box" + std::to_string(number) + "\r\n";
    }
    const Dialogue server = Dialogue::Imap({{"LIST", lines + "$ OK\r\n"}});
    ImapHost imap(server.Port());
    Mute(imap);
    const double seconds = Seconds([&] {
        EXPECT_EQ(imap.Try(IMAP_(DO_LIST_MAILBOXES)), "0");
        EXPECT_EQ(std::ssize(imap.List(IMAP_(MAILBOX_LIST_COUNT), IMAP_(MAILBOX_LIST_NAME))),
                  count);
    });
    std::printf("list of %-14d %.3f s\n", count, seconds);
}

}  // namespace

int main(int count, char* arguments[]) {
    const TempFolder folder;
    const std::string large = WriteMail(folder, "large", count > 1 ? std::atol(arguments[1]) : 200);
    const std::string huge = WriteMail(folder, "huge", count > 2 ? std::atol(arguments[2]) : 1000);
    MeasureSending(folder, large, huge);
    MeasureReading(folder, large, huge);
    MeasureList(100000);
    // Four times the entries of the run before: about four times its time means that the cost per
    // entry stays the same.
    MeasureList(400000);
    // The checks run outside a test case, so their failures are gathered here for the exit status.
    return testing::Test::HasFailure() ? 1 : 0;
}
