/*
 * Checks files that are written out of sight and get their name only when complete. A pending file
 * is created in a folder, written, and then published as new, as a replacement or under the first
 * free name; closed or killed before that, it leaves nothing behind. Several tests run twice, once
 * with the kernel's nameless files and once in a thread where a system call filter refuses them,
 * so that hidden dot names are used instead.
 */
#include "runtime/io/PendingFile.h"

#include <cerrno>
#include <csignal>
#include <cstddef>
#include <filesystem>
#include <set>
#include <thread>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "TempFolder.h"
#include "platform/system.h"

namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

Names NamesIn(const TempFolder& folder) {
    Names names;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder.Path())) {
        names.insert(entry.path().filename());
    }
    return names;
}

std::string ContentOf(const PendingFile& file, std::int64_t offset = 0) {
    // The buffer is one byte longer than the file, so it is never empty and a read past the
    // expected end would show. The count decides how much is returned.
    std::string content(static_cast<std::size_t>(file.GetSize()) + 1, '\0');
    std::int64_t count = 0;
    EXPECT_EQ(file.ReadAt(offset, content.data(), std::ssize(content), count), 0);
    return content.substr(0, static_cast<std::size_t>(count));
}

// Makes the kernel answer this thread as it does on a volume without nameless files.
void RefuseNamelessFiles() {
    // The filter lets other calls than openat pass by jumping to the last rule. For openat it
    // tests the flags without O_DIRECTORY, which is part of O_TMPFILE; otherwise opening an
    // ordinary folder would be refused as well.
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_openat, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, O_TMPFILE & ~O_DIRECTORY, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EOPNOTSUPP),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter{std::size(rules), rules};
    // Without this, the kernel accepts a filter only from a privileged process.
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

// Runs the check with nameless files and with dot names.
void OnBothKindsOfVolume(const std::function<void(bool nameless)>& check) {
    check(true);
    // A filter cannot be taken off again, but it binds only the thread that installs it. A thread
    // of its own keeps it away from later tests.
    std::thread([&] {
        SCOPED_TRACE("with dot names");
        RefuseNamelessFiles();
        check(false);
    }).join();
}

TEST(PendingFileTest, IsUnseenUntilPublishedAndVanishesOtherwise) {
    OnBothKindsOfVolume([](bool nameless) {
        const TempFolder folder;
        PendingFile file;
        EXPECT_EQ(file.Write("x"), kFileNotOpen);
        EXPECT_EQ(file.Create(folder.At("none")), kFileCannotCreate);
        EXPECT_EQ(platform::LastError(), platform::kPathNotFound);

        ASSERT_EQ(file.Create(folder.Path()), 0);
        EXPECT_EQ(file.Write("one "), 0);
        // Reading between two writes must not move the write position, or "two" would not follow
        // "one " in the published file.
        EXPECT_EQ(ContentOf(file, 1), "ne ");
        EXPECT_EQ(file.Write("two"), 0);
        const Names names = NamesIn(folder);
        // A nameless file does not show in its folder even after bytes were written; the other
        // kind shows as one dot name.
        ASSERT_EQ(names.size(), nameless ? 0u : 1u);
        EXPECT_TRUE(nameless || names.begin()->starts_with('.'));

        EXPECT_EQ(file.PublishNew(folder.At("a")), 0);
        // Publishing ends writing and further publishing, but the content can still be read
        // through the same object.
        EXPECT_EQ(file.Write("late"), kFileWriteFailed);
        EXPECT_EQ(file.PublishNew(folder.At("b")), kFileCannotCreate);
        EXPECT_EQ(ContentOf(file), "one two");
        EXPECT_EQ(folder.Content("a"), "one two");

        ASSERT_EQ(file.Create(folder.Path()), 0);
        EXPECT_EQ(file.Write("never published"), 0);
        // Close without publishing drops the file, so only the one published before remains.
        file.Close();
        EXPECT_EQ(NamesIn(folder), Names{"a"});
    });
}

TEST(PendingFileTest, ReplacesOnlyWhenAskedOnThisVolumeAndFromAnother) {
    OnBothKindsOfVolume([](bool) {
        // The second start is normally a memory file system, from which neither a link nor a
        // rename can reach the folder, so the content has to be copied.
        for (const char* start : {"", "/dev/shm"}) {
            SCOPED_TRACE(start);
            const TempFolder folder;
            const std::string content(600'000, 'x');
            // The usual rights depend on the process's mask, so they are taken from an ordinary
            // file instead of being written as a number.
            const fs::perms usual = fs::status(folder.Put("taken", "old")).permissions();
            fs::create_directory(folder.At("folder"));
            PendingFile file;
            ASSERT_EQ(file.CreatePrivate(start), 0);
            EXPECT_EQ(file.Write(content), 0);
            // A refused publication leaves the pending file whole: the same object fails three
            // times here and then succeeds with its full content.
            EXPECT_EQ(file.PublishNew(folder.At("taken")), kFileCannotCreate);
            EXPECT_EQ(platform::LastError(), platform::kAlreadyExists);
            EXPECT_EQ(folder.Content("taken"), "old");
            EXPECT_EQ(file.PublishReplacing(folder.At("folder")), kFileCannotCreate);
            EXPECT_EQ(file.PublishReplacing(folder.At("none/a")), kFileCannotCreate);
            EXPECT_EQ(file.PublishReplacing(folder.At("taken")), 0);
            EXPECT_TRUE(folder.Content("taken") == content && ContentOf(file) == content);
            // The private rights of the new file win over those of the file that it replaces.
            EXPECT_EQ(fs::status(folder.At("taken")).permissions(), fs::perms{0600});

            ASSERT_EQ(file.Create(start), 0);
            EXPECT_EQ(file.PublishReplacing(folder.At("free")), 0);
            EXPECT_EQ(fs::status(folder.At("free")).permissions(), usual);
            // The exact list also proves that neither way leaves a temporary name behind.
            EXPECT_EQ(NamesIn(folder), (Names{"folder", "free", "taken"}));
        }
    });
}

TEST(PendingFileTest, AKilledWriterLeavesNothing) {
    const TempFolder folder;
    PendingFile file;
    // A killed process runs no cleanup code, so the file can vanish only because the kernel drops
    // a nameless file with its last descriptor.
    EXPECT_EXIT(file.Create(folder.Path()) == 0 && file.Write("half") == 0 && raise(SIGKILL),
                testing::KilledBySignal(SIGKILL), "");
    EXPECT_EQ(NamesIn(folder), Names{});
}

TEST(PendingFileTest, AFileThatLostBytesIsNeverPublished) {
    const TempFolder folder;
    const auto writeTooMuch = [&] {
        const rlimit fourBytes{4, 4};
        std::signal(SIGXFSZ, SIG_IGN);
        PendingFile file;
        // The text has 8 bytes and the limit is 4. After the failed write, publishing must be
        // refused, or a cut file would appear under a good name.
        return setrlimit(RLIMIT_FSIZE, &fourBytes) == 0 && file.Create(folder.Path()) == 0 &&
               file.Write("too much") == kFileWriteFailed &&
               file.PublishNew(folder.At("a")) == kFileCannotCreate;
    };
    EXPECT_EXIT(_exit(writeTooMuch() ? 0 : 1), testing::ExitedWithCode(0), "");
    EXPECT_EQ(NamesIn(folder), Names{});
}

// Writes, waits until the gate's other end is closed, and publishes.
bool PublishOrder(const TempFolder& folder, const std::string& content, int gate) {
    // The attempt number becomes part of the name, so each try after a taken name asks for another
    // one.
    const auto pathFor = [&](int attempt) { return folder.At("order" + std::to_string(attempt)); };
    PendingFile file;
    ByteString path;
    char none = 0;
    // The read returns 0 only when no process holds the writing end any more, so all writers reach
    // the naming step at about the same time.
    return file.Create(folder.Path()) == 0 && file.Write(content) == 0 &&
           read(gate, &none, 1) == 0 && file.PublishUnderFreeName(pathFor, path) == 0 &&
           folder.Content(fs::path(path.View()).filename().string()) == content;
}

TEST(PendingFileTest, FourProcessesThatWantOneNameGetFour) {
    const TempFolder folder;
    const Names contents = {"first", "second", "third", "fourth"};
    int gate[2];
    ASSERT_EQ(pipe(gate), 0);
    std::vector<pid_t> children;
    for (const std::string& content : contents) {
        if (children.emplace_back(fork()) == 0) {
            // Each child inherits the writing end. If it kept its copy, its own read would wait
            // forever.
            close(gate[1]);
            _exit(PublishOrder(folder, content, gate[0]) ? 0 : 1);
        }
    }
    close(gate[0]);
    // The parent lets go only after the last fork, which opens the gate for all four at once.
    close(gate[1]);
    for (const pid_t child : children) {
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
    }
    Names stored;
    for (const std::string& name : NamesIn(folder)) {
        stored.insert(folder.Content(name));
    }
    // The names have no gap, and the four contents are all found again, so no writer replaced the
    // file of another.
    EXPECT_EQ(NamesIn(folder), (Names{"order0", "order1", "order2", "order3"}));
    EXPECT_EQ(stored, contents);
}

}  // namespace
