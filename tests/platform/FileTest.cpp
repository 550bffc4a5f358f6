/*
 * Checks the platform's file calls against real files in a temporary folder: opening, locking,
 * reading, attributes, moving, listing and path building. Most calls return 0 or an error number;
 * those that return a count or position give -1 on failure and leave the number in LastError.
 * Backslashes are accepted as separators beside slashes. Put, At, Path and ReadFile set up and
 * inspect the folder without going through the calls under test.
 */
#include "platform/files/file.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "TempFolder.h"
#include "Texts.h"
#include "platform/system.h"

namespace {

using platform::FileMode;

// OpenCode and AfterWriting both close what they open before they return. Otherwise a descriptor
// left open for writing would make the next open of the same path fail with a sharing violation.
class FileTest : public testing::Test, protected TempFolder {
protected:
    static std::uint32_t OpenCode(const std::string& path, FileMode mode) {
        int fd = -1;
        const std::uint32_t code = platform::OpenPath(path, mode, false, &fd);
        // A descriptor comes back exactly when the code is 0, and on failure LastError must repeat
        // the returned code.
        EXPECT_EQ(fd >= 0, code == 0);
        if (code == 0) {
            platform::CloseFile(fd);
        } else {
            EXPECT_EQ(platform::LastError(), code);
        }
        return code;
    }

    // What the file holds after "XY" was written to it.
    static std::string AfterWriting(const std::string& path, FileMode mode) {
        int fd = -1;
        EXPECT_EQ(platform::OpenPath(path, mode, false, &fd), 0u);
        EXPECT_EQ(platform::WriteBytes(fd, "XY", 2), 2);
        platform::CloseFile(fd);
        return ReadFile(path);
    }
};

TEST_F(FileTest, OpensByMode) {
    const std::string path = Put("a", "12345");
    // Each line builds on the content left by the one before. Update writes over the start and
    // keeps the tail, so 12345 becomes XY345; Append adds to that, and Replace empties the file
    // first. CreateNew must leave an existing file untouched.
    EXPECT_EQ(AfterWriting(path, FileMode::Update), "XY345");
    EXPECT_EQ(AfterWriting(path, FileMode::Append), "XY345XY");
    EXPECT_EQ(AfterWriting(path, FileMode::Replace), "XY");
    EXPECT_EQ(OpenCode(path, FileMode::CreateNew), platform::kFileExists);
    EXPECT_EQ(ReadFile(path), "XY");
    EXPECT_EQ(AfterWriting(At("b"), FileMode::Replace), "XY");
    EXPECT_EQ(AfterWriting(At("c"), FileMode::Append), "XY");
    EXPECT_EQ(AfterWriting(At("d"), FileMode::CreateNew), "XY");
}

TEST_F(FileTest, SaysWhyAFileDoesNotOpen) {
    Put("file", "");
    // A missing last part gives kFileNotFound, but a missing folder on the way, or a plain file
    // used as a folder, gives kPathNotFound.
    EXPECT_EQ(OpenCode(At("none"), FileMode::Read), platform::kFileNotFound);
    EXPECT_EQ(OpenCode(At("none"), FileMode::Update), platform::kFileNotFound);
    EXPECT_EQ(OpenCode(At("none/none"), FileMode::Read), platform::kPathNotFound);
    EXPECT_EQ(OpenCode(At("none/none"), FileMode::Replace), platform::kPathNotFound);
    EXPECT_EQ(OpenCode(At("file/none"), FileMode::Read), platform::kPathNotFound);
    EXPECT_EQ(OpenCode(Path(), FileMode::Read), platform::kAccessDenied);
    EXPECT_EQ(OpenCode(Path(), FileMode::Replace), platform::kAccessDenied);
    // The system would open "file" and never see the rest.
    EXPECT_EQ(OpenCode(At("file") + std::string("\0.edi", 5), FileMode::Read),
              platform::kFileNotFound);
}

TEST_F(FileTest, KeepsASecondWriterOut) {
    const std::string path = At("out");
    int writer = -1;
    ASSERT_EQ(platform::OpenPath(path, FileMode::Replace, false, &writer), 0u);
    ASSERT_EQ(platform::WriteBytes(writer, "first", 5), 5);
    // Every writing mode is refused while the first writer is open, even within one process.
    // Replace must find this out before it empties the file, or the text read below would be gone.
    // Reading stays allowed.
    for (const FileMode mode : {FileMode::Replace, FileMode::Update, FileMode::Append}) {
        EXPECT_EQ(OpenCode(path, mode), platform::kSharingViolation);
    }
    EXPECT_EQ(OpenCode(path, FileMode::Read), 0u);
    EXPECT_EQ(ReadFile(path), "first");
    // A copy of the descriptor, as in a child process about to run its program.
    const int copy = dup(writer);
    platform::CloseFile(writer);
    // The copy still keeps the file open, yet a new writer gets in. The claim must therefore end
    // with CloseFile, not with the last copy of the descriptor.
    EXPECT_EQ(OpenCode(path, FileMode::Replace), 0u);
    close(copy);
}

TEST_F(FileTest, ReadsWritesAndSeeks) {
    int fd = -1;
    ASSERT_EQ(platform::OpenPath(Path() + "\\back", FileMode::Replace, false, &fd), 0u);
    EXPECT_TRUE(std::filesystem::exists(At("back")));
    EXPECT_EQ(platform::WriteBytes(fd, "0123456789", 10), 10);
    // The last argument chooses the origin: 2 counts from the end, so 10 - 4 = 6, and 0 from the
    // start. Four bytes are left, and ReadFully returns 4 although it was asked for 8. The zeroed
    // array ends the text for the comparison.
    EXPECT_EQ(platform::SeekTo(fd, -4, 2), 6);
    char bytes[8] = {};
    EXPECT_EQ(platform::ReadFully(fd, bytes, sizeof(bytes)), 4);
    EXPECT_STREQ(bytes, "6789");
    EXPECT_EQ(platform::ReadBytes(fd, bytes, sizeof(bytes)), 0);
    // A position before the start is an error, not a move to 0.
    EXPECT_EQ(platform::SeekTo(fd, -1, 0), -1);
    EXPECT_EQ(platform::LastError(), platform::kInvalidParameter);
    EXPECT_EQ(platform::ResizeFile(fd, 3), 0u);
    EXPECT_EQ(platform::FileSize(fd), 3);
    platform::CloseFile(fd);
    EXPECT_EQ(platform::ReadBytes(fd, bytes, sizeof(bytes)), -1);
}

TEST_F(FileTest, TellsAndSetsAttributesAndTimes) {
    int fd = -1;
    // The read-only mark concerns later opens: the descriptor that created the file can still
    // write to it.
    ASSERT_EQ(platform::OpenPath(At("a"), FileMode::CreateNew, true, &fd), 0u);
    EXPECT_EQ(platform::WriteBytes(fd, "123", 3), 3);
    platform::CloseFile(fd);
    platform::FileInfo info;
    ASSERT_EQ(platform::QueryFile(At("a"), &info), 0u);
    EXPECT_TRUE(info.readOnly);
    EXPECT_FALSE(info.directory);
    EXPECT_EQ(info.size, 3);
    // Times are milliseconds since 1970. The bound lies in September 2020, so a count of seconds
    // would fall short of it.
    EXPECT_GT(info.created, 1'600'000'000'000);

    EXPECT_EQ(platform::SetReadOnly(At("a"), false), 0u);
    EXPECT_EQ(platform::SetFileTimes(At("a"), 1'000'000'000'123, 0, 5), 0u);
    // Saved before the next query overwrites info. The 0 passed above must leave the access time
    // alone rather than set it to 1970.
    const std::int64_t accessed = info.accessed;
    ASSERT_EQ(platform::QueryFile(At("a"), &info), 0u);
    EXPECT_FALSE(info.readOnly);
    EXPECT_EQ(info.modified, 1'000'000'000'123);
    EXPECT_EQ(info.accessed, accessed);

    ASSERT_EQ(platform::QueryFile(Path() + "\\", &info), 0u);
    EXPECT_TRUE(info.directory);
    ASSERT_EQ(platform::QueryFile("/dev/null", &info), 0u);
    EXPECT_TRUE(info.device);
    EXPECT_EQ(platform::QueryFile(At("none"), &info), platform::kFileNotFound);
    EXPECT_EQ(platform::SetFileTimes(At("none"), 1, 1, 1), platform::kFileNotFound);
}

TEST_F(FileTest, MovesWithoutReplacing) {
    const std::string from = Put("from", "new");
    const std::string to = Put("to", "old");
    EXPECT_EQ(platform::MovePath(from, to), platform::kAlreadyExists);
    // A refused move changes neither file.
    EXPECT_EQ(ReadFile(from) + ReadFile(to), "newold");
    EXPECT_EQ(platform::MovePath(from, At("free")), 0u);
    EXPECT_EQ(ReadFile(At("free")), "new");
    EXPECT_EQ(platform::MovePath(from, At("free2")), platform::kFileNotFound);
    EXPECT_EQ(platform::MovePath(to, At("none/to")), platform::kPathNotFound);
}

TEST_F(FileTest, MovesToAnotherVolume) {
    struct stat here {
    }, there{};
    // A rename cannot cross from one volume to another, so this move has to copy. That path is
    // taken only if the two folders lie on different devices.
    if (stat(Path().c_str(), &here) != 0 || stat("/dev/shm", &there) != 0 ||
        here.st_dev == there.st_dev || access("/dev/shm", W_OK) != 0) {
        GTEST_SKIP() << "needs a second volume at /dev/shm";
    }
    std::string other;
    // This reserves a free name by creating an empty file. The file first serves as the target
    // that must not be replaced, and has to be removed before the real move can succeed.
    ASSERT_EQ(platform::MakeTempFile("/dev/shm", "platform-test-", &other), 0u);
    const std::string content(600'000, 'x');
    const std::string from = Put("from", content);
    ASSERT_EQ(platform::SetFileTimes(from, 1'000'000'000'000, 0, 0), 0u);

    EXPECT_EQ(platform::MovePath(from, other), platform::kAlreadyExists);
    EXPECT_EQ(ReadFile(from).size(), content.size());
    EXPECT_EQ(ReadFile(other), "");

    ASSERT_EQ(platform::RemoveFile(other), 0u);
    EXPECT_EQ(platform::MovePath(from, other), 0u);
    EXPECT_FALSE(std::filesystem::exists(from));
    EXPECT_EQ(ReadFile(other), content);
    // A copy would normally carry the time of copying, so the old modification time has to be set
    // on it.
    platform::FileInfo info;
    EXPECT_EQ(platform::QueryFile(other, &info), 0u);
    EXPECT_EQ(info.modified, 1'000'000'000'000);
    // Folders are not copied across volumes; the move is refused instead.
    EXPECT_EQ(platform::MovePath(Path(), other + ".folder"), platform::kNotSameVolume);
    // The file lies outside the temporary folder, so it has to be removed here.
    EXPECT_EQ(platform::RemoveFile(other), 0u);
}

TEST_F(FileTest, ListsMakesAndRemovesFolders) {
    Put("b", "");
    Put("a", "");
    EXPECT_EQ(platform::MakeFolder(At("sub")), 0u);
    EXPECT_EQ(platform::MakeFolder(At("sub")), platform::kAlreadyExists);
    std::vector<std::string> names;
    const auto add = [&](std::string_view name) {
        names.emplace_back(name);
        return true;
    };
    EXPECT_EQ(platform::ListNames(Path(), add), 0u);
    // The system lists names in no fixed order. The entries . and .. must not be among them.
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, (std::vector<std::string>{"a", "b", "sub"}));
    int calls = 0;
    // Returning false stops the listing without making it an error: of three entries, the second
    // call ends it.
    EXPECT_EQ(platform::ListNames(Path(), [&](std::string_view) { return ++calls < 2; }), 0u);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(platform::ListNames(At("none"), add), platform::kFileNotFound);
    EXPECT_EQ(platform::RemoveFolder(Path()), platform::kFolderNotEmpty);
    EXPECT_EQ(platform::RemoveFolder(At("sub")), 0u);
    // A folder is refused here; only RemoveFolder takes it.
    EXPECT_EQ(platform::RemoveFile(Path()), platform::kAccessDenied);
}

TEST_F(FileTest, MakesPathsAbsolute) {
    std::filesystem::create_directories(At("deep/er"));
    std::filesystem::create_directory_symlink(At("deep/er"), At("link"));
    const std::string current = std::filesystem::current_path();
    // The temporary folder may itself be reached through a link. A path resolved through a link
    // comes back in its real form, so the expected value needs that form too.
    const std::string real = std::filesystem::canonical(Path());
    // Empty and . parts vanish, .. at the root stays there, and a trailing slash goes. Where
    // nothing exists, .. just removes the part before it. After a link it means the parent of the
    // link's target: link leads to deep/er, so link/.. is deep.
    const struct {
        std::string path, full;
    } kCases[] = {
        {"/", "/"},
        {"/../a//b/./c/..\\d/", "/a/b/d"},
        {"x/y.edi", current + "/x/y.edi"},
        {".", current},
        {At("none/../a"), At("a")},
        {At("link/../a"), real + "/deep/a"},  // where opening the path leads, too
    };
    for (const auto& c : kCases) {
        std::string full;
        EXPECT_EQ(platform::FullPath(c.path, &full), 0u);
        EXPECT_EQ(full, c.full) << c.path;
    }
}

TEST_F(FileTest, MakesTemporaryFilesForTheOwnerOnly) {
    std::string first, second;
    ASSERT_EQ(platform::MakeTempFile(Path() + "\\", "mim1", &first), 0u);
    ASSERT_EQ(platform::MakeTempFile(Path(), "mim1", &second), 0u);
    EXPECT_NE(first, second);
    // The name starts with folder and prefix, and the trailing backslash must not leave a doubled
    // separator.
    EXPECT_EQ(first.rfind(At("mim1"), 0), 0u) << first;
    struct stat status {};
    ASSERT_EQ(stat(first.c_str(), &status), 0);
    // The mask drops the file type, leaving read and write for the owner.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(status.st_size, 0);
    EXPECT_EQ(platform::MakeTempFile(At("none"), "x", &first), platform::kPathNotFound);
}

}  // namespace
