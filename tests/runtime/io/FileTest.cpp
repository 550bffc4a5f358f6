/*
 * Exercises files, whole-file replacement, path and folder helpers, chunked reading and downloads
 * against real files in a temporary folder. Most tests act through the tested code and then check
 * the result by a second way, such as the folder's content, stat or the last system error. Steps
 * that change the process for good, such as lowering a limit, giving up root or mounting, run in a
 * child process that reports by its exit code.
 */
#include "runtime/io/File.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "platform/system.h"
#include "runtime/io/ChunkFileReader.h"
#include "runtime/io/DownloadFile.h"
#include "runtime/io/FileHelpers.h"

namespace {

TEST(FileTest, APrivateFileIsSoBeforeItsFirstByte) {
    namespace fs = std::filesystem;
    const TempFolder folder;
    // The old file starts open to everybody, so the loop also proves that rights are narrowed on a
    // file that already exists.
    fs::permissions(folder.Put("old", "old content"), fs::perms::all);
    for (const char* name : {"new", "old"}) {
        File file;
        ASSERT_EQ(file.CreatePrivate(folder.At(name)), 0);
        // The rights are read before the first Write, because narrowing them later would leave a
        // moment in which others could open the file and keep it open.
        EXPECT_EQ(fs::status(folder.At(name)).permissions(), fs::perms{0600}) << name;
        EXPECT_EQ(file.Write("key"), 0);
        EXPECT_EQ(folder.Content(name), "key");
    }
}

// --- A whole file in place of another ---

struct Status : stat {
    // The base is zeroed first, so a failed call leaves zeros to compare instead of leftover
    // memory.
    explicit Status(const std::string& path) : stat{} { EXPECT_EQ(::stat(path.c_str(), this), 0); }
};

TEST(WholeFileTest, TheOldContentStaysUntilThereIsRoomForTheNewOne) {
    const TempFolder folder;
    const std::string path = folder.Put("key", "old key"), link = folder.At("other name");
    const auto writeTooMuch = [&] {
        // "a longer key" has 12 bytes, so a limit of 10 stops the write before its end. The
        // limit's signal would kill the process by default; ignored, it lets the write return an
        // error.
        const rlimit tenBytes{10, 10};
        std::signal(SIGXFSZ, SIG_IGN);
        return setrlimit(RLIMIT_FSIZE, &tenBytes) == 0 &&
               WriteWholeFile(path, "a longer key") == kFileWriteFailed;
    };
    // The lowered hard limit cannot be raised again without privilege, so it must stay in the
    // child.
    EXPECT_EXIT(_exit(writeTooMuch() ? 0 : 1), testing::ExitedWithCode(0), "");
    EXPECT_EQ(folder.Content("key"), "old key");
    std::filesystem::create_hard_link(path, link);  // now it is written in place
    EXPECT_EXIT(_exit(writeTooMuch() ? 0 : 1), testing::ExitedWithCode(0), "");
    // Writing in place has no second file to fall back on, so this shows that the failure came
    // before any old byte was changed.
    EXPECT_EQ(folder.Content("key"), "old key");
    EXPECT_EQ(WriteWholeFile(path, "new"), 0);
    // Both names show the new text. A rename over the path would have left the second name with
    // the old file.
    EXPECT_EQ(folder.Content("other name"), "new");
    // This device opens normally and answers writes as a full disk does.
    EXPECT_EQ(WriteWholeFile("/dev/full", "new"), kFileWriteFailed);
    EXPECT_EQ(WriteWholeFile(folder.At("none/key"), "new"), kFileCannotCreate);
}

TEST(WholeFileTest, TheNewFileTakesRightsOwnerAndLinksOfTheOldOne) {
    const TempFolder folder;
    const std::string path = folder.Put("file", "old");
    const bool isRoot = geteuid() == 0;
    // Root gives the file a foreign owner and group, so that keeping them takes an extra step. For
    // others, -1 leaves both as they are.
    ASSERT_EQ(chown(path.c_str(), isRoot ? 1 : -1, isRoot ? 2 : -1), 0);
    ASSERT_EQ(chmod(path.c_str(), 0640), 0);
    std::filesystem::create_symlink("file", folder.At("link"));
    // The chain mixes a relative link with an absolute one. The relative one must be resolved
    // against its own folder, not the current one.
    std::filesystem::create_symlink(folder.At("link"), folder.At("link to the link"));
    const Status old(path);
    EXPECT_EQ(WriteWholeFile(folder.At("link to the link"), "new"), 0);
    EXPECT_EQ(folder.Content("file"), "new");
    EXPECT_TRUE(std::filesystem::is_symlink(folder.At("link")));
    const Status fresh(path);
    // A different inode number proves that a new file took the place of the old one, so the equal
    // rights and owner below were carried over.
    EXPECT_NE(fresh.st_ino, old.st_ino);
    EXPECT_EQ(fresh.st_mode, old.st_mode);
    EXPECT_EQ(fresh.st_uid, old.st_uid);
    EXPECT_EQ(fresh.st_gid, old.st_gid);
    // Private access wins over the old rights: 0640 becomes 0600.
    EXPECT_EQ(WriteWholeFile(path, "key", platform::FileAccess::Private), 0);
    EXPECT_EQ(Status(path).st_mode & 0777, 0600u);

    std::filesystem::create_symlink("later", folder.At("dangling"));
    // A link counts as a taken name even when its target is missing. Without this option, the call
    // below follows the link and creates the target.
    EXPECT_EQ(WriteWholeFile(folder.At("dangling"), "new", platform::FileAccess::Usual,
                             platform::TakenName::Fail),
              kFileWriteFailed);
    EXPECT_EQ(platform::LastError(), platform::kAlreadyExists);
    EXPECT_EQ(WriteWholeFile(folder.At("dangling"), "new"), 0);
    EXPECT_EQ(folder.Content("later"), "new");
    // The five are file, link, link to the link, dangling and later, so no temporary file has
    // stayed behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 5);
}

TEST(WholeFileTest, AFolderThatTakesNoNewFileLeavesTheWayInPlace) {
    const TempFolder folder;
    // The old text is longer than the new one, so writing in place must also cut off the tail.
    const std::string path = folder.Put("file", "a longer old text");
    ASSERT_EQ(chmod(folder.Path().c_str(), 0555), 0);
    ASSERT_EQ(chmod(path.c_str(), 0666), 0);
    const auto writeAsAnyone = [&] {
        // Root ignores the folder's rights and would not be refused, so it becomes another user
        // first. That cannot be undone, hence the child process.
        return (geteuid() != 0 || setuid(65534) == 0) && WriteWholeFile(path, "new") == 0;
    };
    EXPECT_EXIT(_exit(writeAsAnyone() ? 0 : 1), testing::ExitedWithCode(0), "");
    ASSERT_EQ(chmod(folder.Path().c_str(), 0755), 0);
    EXPECT_EQ(folder.Content("file"), "new");
}

// As containers have them.
TEST(WholeFileTest, AFileThatIsAMountIsWrittenInPlace) {
    const TempFolder folder;
    const std::string path = folder.Put("file", "old"), source = folder.Put("source", "old");
    const auto writeOverMount = [&] {
        // The child gets its own view of the mounts, made private so that the bind mount does not
        // spread to the parent. It ends with the child.
        if (unshare(CLONE_NEWNS) != 0 ||
            mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            mount(source.c_str(), path.c_str(), nullptr, MS_BIND, nullptr) != 0) {
            return 2;
        }
        return WriteWholeFile(path, "new") == 0 ? 0 : 1;
    };
    // A plain fork is used because there are three outcomes: 0 for success, 1 for a failed write
    // and 2 for a user who may not mount, which skips the test.
    const pid_t child = fork();
    if (child == 0) {
        _exit(writeOverMount());
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    if (WEXITSTATUS(status) == 2) {
        GTEST_SKIP() << "This user may not mount.";
    }
    EXPECT_EQ(status, 0);
    // Over the mount, the path led to the source file, so the new text is there. The parent never
    // saw the mount and still finds the covered file unchanged.
    EXPECT_EQ(folder.Content("source"), "new");
    EXPECT_EQ(folder.Content("file"), "old");
}

TEST(FileTest, AnswersTheCodeOfEachFailure) {
    const TempFolder folder;
    const std::string path = folder.Put("a", "12345");
    File file;
    char buffer[100];
    std::int64_t count = 0;
    EXPECT_EQ(file.Write("x"), kFileNotOpen);
    EXPECT_EQ(file.Read(buffer, 1, count), kFileNotOpen);
    EXPECT_EQ(file.OpenRead(folder.At("none")), kFileCannotOpen);
    // With an offset, the same missing file answers the code of the seek instead of that of the
    // open.
    EXPECT_EQ(file.OpenRead(folder.At("none"), 10), kFileSeekFailed);
    EXPECT_EQ(file.OpenWrite(folder.At("none/a")), kFileCannotCreate);
    EXPECT_EQ(file.CreateNew(path), kFileCannotCreate);

    EXPECT_EQ(file.OpenRead(path), 0);
    // Only 5 of the 100 bytes exist. The failure also closes the file, which is why it can be
    // opened again without Close.
    EXPECT_EQ(file.ReadExact(buffer, 100), kFileTooShort);
    EXPECT_FALSE(file.IsOpen());
    EXPECT_EQ(file.OpenRead(path), 0);
    // The file is open for reading only, so the write itself is refused, and this failure closes
    // it too.
    EXPECT_EQ(file.Write("x"), kFileWriteFailed);
    EXPECT_FALSE(file.IsOpen());
    EXPECT_EQ(file.OpenWrite("/dev/full"), 0);
    EXPECT_EQ(file.Write("x"), kFileWriteFailed);
}

TEST(FileTest, OpensAtAnOffsetAndByEveryFormOfName) {
    const TempFolder folder;
    DualString name;
    // The name holds one letter beyond ASCII as two UTF-8 bytes, so a wrong conversion in one of
    // the forms would miss the file.
    ASSERT_EQ(name.SetAnsi(folder.Put("\xC3\xA4", "12345").c_str()), 0);
    ByteString wide;
    ASSERT_EQ(wide.AssignAsWide(name.GetUtf8(), 65001), 0);
    const char16_t* wideName = wide.WideView().data();

    File file;
    char two[2];
    // Offset 3 in "12345" leaves "45".
    EXPECT_EQ(file.OpenReadW(wideName, 3), 0);
    EXPECT_EQ(file.ReadExact(two, 2), 0);
    EXPECT_EQ(std::string_view(two, 2), "45");
    // Writing at an offset keeps what is before it: "XY" replaces "45", the size stays 5, and the
    // appended "Z" makes "123XYZ".
    EXPECT_EQ(file.OpenWritePath(name, 3), 0);
    EXPECT_EQ(file.Write("XY"), 0);
    EXPECT_EQ(file.GetSize(), 5);
    DualString wideForm;
    ASSERT_EQ(wideForm.SetWide(wideName), 0);
    EXPECT_EQ(file.OpenAppendPath(wideForm), 0);
    EXPECT_EQ(file.Write("Z"), 0);
    file.Close();
    EXPECT_EQ(folder.Content("\xC3\xA4"), "123XYZ");
    EXPECT_EQ(File::DeletePath(wideForm), 0);
    // The second call answers 1, since the file is already gone.
    EXPECT_EQ(File::DeletePath(wideForm), 1);
}

TEST(FileTest, AppendingWritersLoseNoLine) {
    const TempFolder folder;
    const std::string path = folder.At("log");
    const auto write = [&path] {
        for (int i = 0; i < 200; ++i) {
            // The file is opened anew for each line, so the writers share no descriptor and each
            // write must find the current end by itself.
            File file;
            // A failed assertion leaves only this lambda, so one writer stops while the others go
            // on.
            ASSERT_EQ(file.OpenAppend(path), 0);
            ASSERT_EQ(file.Write("one line\n"), 0);
        }
    };
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i) {
        writers.emplace_back(write);
    }
    for (std::thread& writer : writers) {
        writer.join();
    }
    // Four writers add 200 lines of 9 bytes each, 7200 in all. Two writes at the same offset would
    // make the file shorter.
    EXPECT_EQ(std::filesystem::file_size(path), 4u * 200 * 9);
}

TEST(FileHelpersTest, JoinsPaths) {
    // A separator is added only where the directory lacks one, and an empty part yields the other
    // part unchanged. A name from the root keeps the directory's drive, and a full path with a
    // drive replaces the directory.
    static constexpr struct {
        const char* directory;
        const char* name;
        const char* joined;
    } kCases[] = {
        {"/data/in", "x.edi", "/data/in/x.edi"},
        {"/data/in/", "x.edi", "/data/in/x.edi"},
        {"C:\\data\\in\\", "x.edi", "C:\\data\\in\\x.edi"},
        {"C:\\data\\in", "\\x.edi", "C:/x.edi"},  // a name from the root
        {"C:\\data", "D:\\y.edi", "D:\\y.edi"},
        {"/data", "D:y.edi", "/data/D:y.edi"},  // a peer's file name must not leave the folder
        {"", "x.edi", "x.edi"},
        {"/data", "", "/data"},
    };
    for (const auto& c : kCases) {
        ByteString path;
        EXPECT_EQ(JoinPath(c.directory, c.name, path), 0);
        EXPECT_EQ(path.View(), c.joined);
    }
}

// Folder order is not defined, so the names are sorted. Each is followed by a space, and an empty
// result means that nothing matched.
std::string Names(const std::string& pattern) {
    PackedStringList names;
    EXPECT_EQ(ListDirectory(pattern, names), 0);
    std::vector<std::string> sorted;
    for (int i = 0; i < names.Count(); ++i) {
        sorted.emplace_back(names.GetAt(i));
    }
    std::sort(sorted.begin(), sorted.end());
    std::string joined;
    for (const std::string& name : sorted) {
        joined += name + " ";
    }
    return joined;
}

TEST(FileHelpersTest, ListsAFolderByPattern) {
    const TempFolder folder;
    for (const char* name : {"a.edi", "b.edi", "noext", "x[1].txt", "x1.txt"}) {
        folder.Put(name, "");
    }
    EXPECT_EQ(Names(folder.At("")), "a.edi b.edi noext x1.txt x[1].txt ");
    // The pattern with a dot also matches "noext", which has none.
    EXPECT_EQ(Names(folder.At("*.*")), "a.edi b.edi noext x1.txt x[1].txt ");
    EXPECT_EQ(Names(folder.At("?.edi")), "a.edi b.edi ");
    // Brackets stand for themselves. Read as a character class, the pattern would match "x1.txt"
    // instead.
    EXPECT_EQ(Names(folder.At("x[1].txt")), "x[1].txt ");
    // A missing folder is an empty list and not an error, as Names expects 0 here too.
    EXPECT_EQ(Names(folder.At("none/*")), "");
}

TEST(FileHelpersTest, CreatesTreesAndAnswersQuestions) {
    const TempFolder folder;
    const std::string deep = folder.At("a\\b/c");
    EXPECT_EQ(CreateDirectoryTree(deep), 0);
    // A tree that already exists counts as success.
    EXPECT_EQ(CreateDirectoryTree(deep), 0);
    EXPECT_TRUE(IsDirectory(folder.At("a/b/c")));
    EXPECT_EQ(GetFileAttributeBits(deep), kAttributeDirectory);
    folder.Put("file", "12");
    EXPECT_EQ(CreateDirectoryTree(folder.At("file/sub")),
              static_cast<int>(platform::kPathNotFound));

    ByteString full;
    // The folder x does not exist, so "x/.." must be resolved in the text and not on disk. The
    // answer for this folder ends in a slash.
    EXPECT_EQ(GetFullPath(folder.At("a/./x/../b"), full), 0);
    EXPECT_EQ(full.View(), folder.At("a/b/"));
    EXPECT_EQ(RemoveDirectoryByName(folder.At("a")), static_cast<int>(platform::kFolderNotEmpty));
    EXPECT_FALSE(FileExistsByName(folder.At("a")));
    PathKind kind;
    EXPECT_EQ(QueryPath(folder.At("a"), kind), 0);
    EXPECT_EQ(kind, PathKind::Folder);
    EXPECT_EQ(QueryPath(folder.At("file"), kind), 0);
    EXPECT_EQ(kind, PathKind::File);
    // Missing covers a free name, a missing parent, a file used as a folder and a name beyond the
    // 255 bytes that Linux file systems usually allow. None of them is an error.
    for (const std::string& missing : {folder.At("b"), folder.At("b/c"), folder.At("file/c"),
                                       folder.At(std::string(300, 'x'))}) {
        EXPECT_EQ(QueryPath(missing, kind), 0) << missing;
        EXPECT_EQ(kind, PathKind::Missing) << missing;
    }
    // The link points to itself, so following it fails without showing whether there is a target.
    // PathExists still answers true, because the link itself is there.
    std::filesystem::create_symlink("circle", folder.At("circle"));
    EXPECT_NE(QueryPath(folder.At("circle"), kind), 0);  // nobody can tell
    EXPECT_TRUE(PathExists(folder.At("circle")));

    // A name in another code page: 0xE4 is a letter of 1252.
    EXPECT_EQ(TruncateFileByName(folder.At("\xE4"), 1252), 0);
    // The single byte became the two UTF-8 bytes on disk, and truncating created the file that did
    // not exist.
    EXPECT_TRUE(PathExists(folder.At("\xC3\xA4")));
    EXPECT_EQ(DeleteFileByName(folder.At("\xE4"), 1252), 0);
    EXPECT_EQ(DeleteFileByName(folder.At("\xE4"), 1252), static_cast<int>(platform::kFileNotFound));
}

TEST(FileHelpersTest, SetsTimes) {
    const TempFolder folder;
    const std::string path = folder.Put("a", "");
    std::int64_t modified = 0;
    std::int64_t accessed = 0;
    std::int64_t created = 0;
    // Zero leaves a time alone. With three zeros there is nothing to do, so even a missing file
    // gives success, while one time that is set needs the file.
    EXPECT_EQ(SetFileTimesByName(folder.At("none"), 0, 0, 0), 0);
    EXPECT_EQ(SetFileTimesByName(folder.At("none"), 1, 0, 0), kFileCannotOpen);
    EXPECT_EQ(SetFileTimesByName(path, 1'500'000'000'123, 1'400'000'000'000, 0), 0);
    // Only the access time changes here, so the modification time checked below must still be that
    // of the call before.
    EXPECT_EQ(SetFileTimesByName(path, 0, 1'450'000'000'000, 0), 0);
    EXPECT_EQ(GetFileTimesByName(path, modified, accessed, created), 0);
    EXPECT_EQ(modified, 1'500'000'000'123);
    EXPECT_EQ(accessed, 1'450'000'000'000);
    EXPECT_EQ(SetFileTimesFromLocal(path, 1'600'000'000'000), 0);
    EXPECT_EQ(GetFileModifiedLocal(path), 1'600'000'000'000);
}

TEST(FileHelpersTest, CreatesTemporaryFiles) {
    const TempFolder folder;
    ByteString name;
    EXPECT_EQ(CreateTempFileName(name, "mim1", folder.Path()), 0);
    EXPECT_TRUE(name.StartsWith(folder.At("mim1")));
    // The file already exists when the name is returned, so the name is taken and not merely
    // proposed.
    EXPECT_TRUE(FileExistsByName(name.View()));
    EXPECT_EQ(CreateTempFileName(name, "mim1", folder.At("none")), kFileNoTempName);
}

TEST(ChunkFileReaderTest, ReadsChunksAndLines) {
    const TempFolder folder;
    const std::string longLine(5000, 'x');
    folder.Put("a", "one\r\n\n" + longLine + "\r\nlast");
    ChunkFileReader reader;
    ASSERT_EQ(reader.Open(folder.At("a")), 0);
    const char* data = nullptr;
    // The length goes in as the number of bytes wanted and comes back as the number received.
    int length = 2;
    EXPECT_EQ(reader.ReadChunk(data, length), 0);
    EXPECT_EQ(std::string_view(data, static_cast<std::size_t>(length)), "on");
    ByteString line;
    bool atEnd = false;
    // The chunk took "on", so the first line is only "e". Both kinds of line end are removed, and
    // the last line counts although it has none; the end is reported by the call after it.
    for (const std::string& expected :
         {std::string("e"), std::string(), longLine, std::string("last")}) {
        EXPECT_EQ(reader.ReadLine(line, atEnd), 0);
        EXPECT_FALSE(atEnd);
        EXPECT_EQ(line.View(), expected);
    }
    EXPECT_EQ(reader.ReadLine(line, atEnd), 0);
    EXPECT_TRUE(atEnd);
    EXPECT_EQ(reader.ReadChunk(data, length), 0);
    EXPECT_EQ(data, nullptr);
}

TEST(DownloadFileTest, AFolderThatTakesNoNewFileIsTheCause) {
    const TempFolder folder;
    ASSERT_EQ(chmod(folder.Path().c_str(), 0555), 0);
    const auto openAsAnyone = [&] {
        DownloadFile file;
        // The error is read straight after the failed open, before another system call can replace
        // it.
        return (geteuid() != 0 || setuid(65534) == 0) &&
               file.Open(folder.At("new"), DownloadFile::Mode::Replace) != 0 &&
               platform::LastError() == platform::kAccessDenied;
    };
    EXPECT_EXIT(_exit(openAsAnyone() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(DownloadFileTest, EmptiesOnlyForNewContent) {
    using Mode = DownloadFile::Mode;
    // Replace keeps the old text until bytes arrive or Finish is called: closing without either
    // leaves it, Finish alone empties it, and "new" replaces it even without Finish.
    static constexpr struct {
        Mode mode;
        const char* bytes;
        bool succeeds;
        const char* content;
    } kCases[] = {
        {Mode::Replace, "", false, "old text"}, {Mode::Replace, "", true, ""},
        {Mode::Replace, "new", false, "new"},   {Mode::Append, "!", true, "old text!"},
        {Mode::Resume, "TE", true, "old TExt"},
    };
    const TempFolder folder;
    DownloadFile file;
    for (const auto& c : kCases) {
        // The offset 4 matters only to Resume, where "TE" lands after "old " and the rest, "xt",
        // stays. Append writes at the end in spite of it.
        ASSERT_EQ(file.Open(folder.Put("f", "old text"), c.mode, 4), 0);
        EXPECT_EQ(file.Write(c.bytes), 0);
        EXPECT_EQ(c.succeeds ? file.Finish() : 0, 0);
        file.Close();
        EXPECT_EQ(folder.Content("f"), c.content);
        EXPECT_FALSE(file.WasCreated());
    }
    EXPECT_EQ(file.Open(folder.At("f"), Mode::CreateNew), 4);
    EXPECT_EQ(file.Open(folder.At("missing"), Mode::Resume, 1), 4);
    ASSERT_EQ(file.Open(folder.At("new"), Mode::Append), 0);
    EXPECT_TRUE(file.WasCreated());
    file.Remove();
    EXPECT_FALSE(std::filesystem::exists(folder.At("new")));

    ASSERT_EQ(mkfifo(folder.At("pipe").c_str(), 0600), 0);
    // The pipe has no reader, so an ordinary open for writing alone would wait here. Remove must
    // leave the pipe, which was there before the open.
    ASSERT_EQ(file.Open(folder.At("pipe"), Mode::Replace), 0);
    EXPECT_EQ(file.Write("x"), 0);
    file.Remove();
    EXPECT_TRUE(std::filesystem::exists(folder.At("pipe")));
}

}  // namespace
