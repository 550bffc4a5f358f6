/*
 * Answers questions about paths and changes what they name. Names in a code page reach the
 * platform through Utf8Path, and names that the platform gives come back through PathFromUtf8.
 * Helpers that need an open file use a local File, whose destructor closes it on every return.
 * Some functions answer codes of File and others system error codes; the numbers overlap in type
 * only, so a caller must know which kind it holds. The message helpers read platform::LastError()
 * and have to run before another platform call changes it.
 */
#include "runtime/io/FileHelpers.h"

#include <algorithm>
#include <new>
#include <string>

#include "platform/error_words.h"
#include "platform/files/ReplacedFile.h"
#include "platform/files/file.h"
#include "platform/system.h"
#include "platform/text/text.h"
#include "runtime/io/File.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

bool IsSeparator(char c) {
    return c == '/' || c == '\\';
}

// A name as the platform takes it. One that cannot be converted is empty, which no file has; so it
// throws when memory runs out.
class Utf8Path {
public:
    Utf8Path(std::string_view name, std::uint32_t codePage) {
        const int code = PathToUtf8(name, codePage, converted_);
        if (code == kOutOfMemory.code) {
            throw std::bad_alloc();
        }
        if (code != 0) {
            // Cleared so that no partly converted name, which might be that of another file,
            // reaches the platform.
            converted_.Clear();
        }
    }
    // The view points into converted_. A temporary Utf8Path therefore serves only within its own
    // full expression; whoever keeps the view must give the object a name, as ListDirectory does.
    operator std::string_view() const { return converted_.View(); }

private:
    ByteString converted_;
};

// The way back, for names that the system gave.
int PathFromUtf8(std::string_view utf8, std::uint32_t codePage, ByteString& name) {
    // UTF-8 is passed on as it is. Other code pages take two steps, from UTF-8 to UTF-16 and from
    // there to the code page.
    if (platform::ResolveCodePage(codePage) == platform::kUtf8CodePage) {
        return name.Assign(utf8);
    }
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(utf8, platform::kUtf8CodePage));
    const std::u16string_view units = wide.WideView();
    return name.AssignFromWideN(units.data(), static_cast<std::int64_t>(units.size()), codePage);
}

int AsCode(std::uint32_t systemError) {
    return static_cast<int>(systemError);
}

int ReadOpenFile(File& file, ByteString& content) {
    // The size is taken once. If the file shrinks before the read, the result is kFileTooShort and
    // content keeps the length set below; bytes added meanwhile are not read.
    const std::int64_t size = file.GetSize();
    if (size < 0) {
        return kFileReadFailed;
    }
    RETURN_IF_ERROR(content.SetLength(size));
    return file.ReadExact(content.Data(), size);
}

// The pattern of a folder search, where only "*" and "?" mean something, for WildcardMatch.
std::string SearchPattern(std::string_view pattern) {
    std::string escaped;
    if (pattern == "*.*") {
        return "*";  // names without a dot, too
    }
    for (const char c : pattern) {
        // The matcher would take "[" for the start of a set, so "a[1]*" becomes "a\[1]*".
        if (c == '[') {
            escaped += '\\';
        }
        escaped += c;
    }
    return escaped;
}

std::string LastCause() {
    const std::uint32_t number = platform::LastError();
    if (number == platform::kGeneralFailure) {
        return "Input/output error";  // of a disk, as a rule
    }
    const std::string words = platform::DescribeError(number);
    // An error without words is told by its number. Number 0 is exempt, so no message ends in
    // "system error 0".
    return number == 0 || !words.empty() ? words : DescribeSystemError(number);
}

}  // namespace

// The number is that of another system, so our own one's words stand beside it.
std::string DescribeSystemError(std::uint32_t number) {
    const std::string words = platform::DescribeError(number);
    return "system error " + std::to_string(number) + (words.empty() ? "" : " (" + words + ")");
}

int PathToUtf8(std::string_view name, std::uint32_t codePage, ByteString& utf8) {
    if (platform::ResolveCodePage(codePage) == platform::kUtf8CodePage) {
        return utf8.Assign(name);
    }
    ByteString wide;
    RETURN_IF_ERROR(wide.AssignAsWideN(name, codePage));
    const std::u16string_view units = wide.WideView();
    return utf8.AssignFromWideN(units.data(), static_cast<std::int64_t>(units.size()),
                                platform::kUtf8CodePage);
}

std::string WithFileCause(std::string_view name) {
    const std::string cause = LastCause();
    return std::string(name) + (cause.empty() ? "" : ": " + cause);
}

std::string DescribeFileFailure(std::string_view text, std::string_view name) {
    // The text "Cannot open" and the name "/in/a" give "Cannot open (/in/a: No such file or
    // directory)". Without a cause only the name stands in the brackets.
    return name.empty() ? std::string(text)
                        : std::string(text).append(" (").append(WithFileCause(name)).append(")");
}

std::string FileCauseInBrackets() {
    const std::string cause = LastCause();
    // The blank in front is part of the result, so callers can append it without asking whether it
    // is empty.
    return cause.empty() ? "" : " (" + cause + ")";
}

int WriteWholeFile(std::string_view name, std::string_view bytes, platform::FileAccess access,
                   platform::TakenName taken) {
    platform::ReplacedFile file;
    if (file.Open(name, access, taken) != 0) {
        return kFileCannotCreate;
    }
    return file.Write(bytes) == 0 ? 0 : kFileWriteFailed;
}

int ReadWholeFile(std::string_view name, ByteString& content) {
    File file;
    RETURN_IF_ERROR(file.OpenRead(name));
    return ReadOpenFile(file, content);
}

int ReadWholeFileW(const char16_t* name, ByteString& content) {
    File file;
    RETURN_IF_ERROR(file.OpenReadW(name));
    return ReadOpenFile(file, content);
}

bool FileExistsByName(std::string_view name) {
    File file;
    // Asks by opening, so a file that exists but may not be read counts as absent here, though not
    // in PathExists.
    return file.OpenRead(name) == 0;
}

bool FileExistsW(const char16_t* name) {
    File file;
    return file.OpenReadW(name) == 0;
}

int QueryPath(std::string_view name, PathKind& kind, std::uint32_t codePage) {
    platform::FileInfo info;
    const std::uint32_t code = platform::QueryFile(Utf8Path(name, codePage), &info);
    // A failed query also sets Missing. Look at the returned code first: only with 0 does the kind
    // mean anything.
    kind = code != 0 ? PathKind::Missing : info.directory ? PathKind::Folder : PathKind::File;
    return platform::IsMissing(code) ? 0 : AsCode(code);
}

bool PathExists(std::string_view name, std::uint32_t codePage) {
    PathKind kind;
    return QueryPath(name, kind, codePage) != 0 || kind != PathKind::Missing;
}

bool IsDirectory(std::string_view name, std::uint32_t codePage) {
    PathKind kind;
    return QueryPath(name, kind, codePage) == 0 && kind == PathKind::Folder;
}

bool MayBeSameFile(std::string_view name, std::string_view other, std::uint32_t codePage) {
    bool isSame = false;
    const Utf8Path path(name, codePage);
    return platform::IsSameFile(path, Utf8Path(other, codePage), &isSame) != 0 || isSame;
}

int GetFileAttributeBits(std::string_view name, std::uint32_t codePage) {
    platform::FileInfo info;
    if (platform::QueryFile(Utf8Path(name, codePage), &info) != 0) {
        // A failed query looks the same as an ordinary writable file, so 0 does not tell whether
        // the file exists.
        return 0;
    }
    // A device is reported like a folder. A read-only folder gives 16 | 1 = 17.
    return (info.directory || info.device ? kAttributeDirectory : 0) |
           (info.readOnly ? kAttributeReadOnly : 0);
}

int GetFileSizeByName(std::string_view name, std::int64_t& size, std::uint32_t codePage) {
    File file;
    RETURN_IF_ERROR(file.OpenRead(Utf8Path(name, codePage)));
    // The size stays untouched when the open fails, but becomes -1 when the file opens and its
    // size cannot be found.
    size = file.GetSize();
    return size >= 0 ? 0 : kFileCannotOpen;
}

int GetFullPath(std::string_view name, ByteString& fullPath, std::uint32_t codePage) {
    std::string full;
    if (platform::FullPath(Utf8Path(name, codePage), &full) != 0) {
        // The fallback is the caller's own text, still in its code page, and counts as a success.
        return fullPath.Assign(name);
    }
    // The full path is UTF-8 by now, so IsDirectory gets no code page.
    if (full.back() != '/' && IsDirectory(full)) {
        full += '/';
    }
    return PathFromUtf8(full, codePage, fullPath);
}

int ListDirectory(std::string_view pathOrPattern, PackedStringList& names, std::uint32_t codePage) {
    names.Clear();
    const Utf8Path converted(pathOrPattern, codePage);
    // This view, and the two cut from it below, point into the converted name, which has to live
    // until the listing is done.
    const std::string_view path = converted;
    const std::string_view last = FileNameOf(path);
    const std::string_view folder = path.substr(0, path.size() - last.size());
    const std::string pattern = last.empty() ? "*" : SearchPattern(last);
    int result = 0;
    const auto add = [&](std::string_view entry) {
        ByteString name;
        // Entry and pattern are compared as UTF-8; only names that match are converted to the code
        // page.
        if (WildcardMatch(entry, pattern, false)) {
            result = PathFromUtf8(entry, codePage, name);
            result = result != 0 ? result : names.Add(name.View());
        }
        return result == 0;
    };
    // A bare pattern such as "*.txt" has no folder part and searches the current one.
    const std::uint32_t code = platform::ListNames(folder.empty() ? "." : folder, add);
    // A failure to convert or store a name goes before the code of the listing. The names added
    // until then stay in the list.
    return result != 0 || platform::IsMissing(code) ? result : AsCode(code);
}

int GetFileTimesByName(std::string_view name, std::int64_t& modified, std::int64_t& accessed,
                       std::int64_t& created, std::uint32_t codePage) {
    platform::FileInfo info;
    if (platform::QueryFile(Utf8Path(name, codePage), &info) != 0) {
        // The three times are left as they were when the query fails.
        return kFileCannotOpen;
    }
    modified = info.modified;
    accessed = info.accessed;
    created = info.created;
    return 0;
}

std::int64_t GetFileModifiedLocal(std::string_view name, std::uint32_t codePage) {
    platform::FileInfo info;
    if (platform::QueryFile(Utf8Path(name, codePage), &info) != 0) {
        // Returned without conversion, since a shift to local time would turn the 0 into some
        // other number.
        return 0;
    }
    return UnixMillisToLocal(info.modified);
}

int SetFileTimesByName(std::string_view name, std::int64_t modified, std::int64_t accessed,
                       std::int64_t created, std::uint32_t codePage) {
    // With no time to set, the answer is success even if there is no such file.
    if (modified <= 0 && accessed <= 0 && created <= 0) {
        return 0;
    }
    const Utf8Path path(name, codePage);
    return platform::SetFileTimes(path, modified, accessed, created) == 0 ? 0 : kFileCannotOpen;
}

int SetFileTimesFromLocal(std::string_view name, std::int64_t localMillis, std::uint32_t codePage) {
    const std::int64_t utc = LocalMillisToUnix(localMillis);
    // A moment that is 0 or less in UTC changes nothing, because SetFileTimesByName skips such
    // values.
    return SetFileTimesByName(name, utc, utc, utc, codePage);
}

int DeleteFileByName(std::string_view name, std::uint32_t codePage) {
    return AsCode(platform::RemoveFile(Utf8Path(name, codePage)));
}

int DeleteFileAW(const void* name, bool wide) {
    DualString path;
    // The flag alone decides how the pointer is read, so it must fit the text behind it.
    RETURN_IF_ERROR(wide ? path.SetWide(static_cast<const char16_t*>(name))
                         : path.SetAnsi(static_cast<const char*>(name)));
    return File::DeletePath(path);
}

int RemoveDirectoryByName(std::string_view name, std::uint32_t codePage) {
    return AsCode(platform::RemoveFolder(Utf8Path(name, codePage)));
}

int RenameFile(std::string_view oldName, std::string_view newName) {
    // There is no code page here: both names go to the platform as they are. Names in another code
    // page need PathToUtf8 first.
    return AsCode(platform::MovePath(oldName, newName));
}

// The result is dropped, so a failure shows only in what the caller tries next.
void ClearReadOnlyByName(std::string_view name, std::uint32_t codePage) {
    (void)platform::SetReadOnly(Utf8Path(name, codePage), false);
}

int TruncateFileByName(std::string_view name, std::uint32_t codePage) {
    File file;
    // Without an offset OpenWrite takes the mode that empties the file, and the destructor closes
    // it right after.
    return file.OpenWrite(Utf8Path(name, codePage));
}

int CreateDirectoryTree(std::string_view path, std::uint32_t codePage) {
    if (path.empty() || PathExists(path, codePage)) {
        return 0;
    }
    std::string full;
    if (const std::uint32_t error = platform::FullPath(Utf8Path(path, codePage), &full)) {
        return AsCode(error);
    }
    // Parents come before children. The search starts at 1 to pass the leading "/": "/a/b/c"
    // creates "/a" and "/a/b" here, and the call after the loop creates the whole path.
    for (std::size_t end = full.find('/', 1); end != std::string::npos;
         end = full.find('/', end + 1)) {
        RETURN_IF_ERROR(CreateOneDirectory(std::string_view(full).substr(0, end)));
    }
    return CreateOneDirectory(full);
}

int CreateOneDirectory(std::string_view path, std::uint32_t codePage) {
    // CreateDirectoryTree relies on this check, as it calls for every parent, including those that
    // exist.
    if (IsDirectory(path, codePage)) {
        return 0;
    }
    const std::uint32_t error = platform::MakeFolder(Utf8Path(path, codePage));
    return error == platform::kAlreadyExists ? 0 : AsCode(error);
}

int CreateTempFileName(ByteString& name, std::string_view prefix, std::string_view directory,
                       std::uint32_t codePage) {
    // Copied into a string, because the converted name dies with this statement and TempFolder may
    // have to fill the folder.
    std::string folder(Utf8Path(directory, codePage));
    if (folder.empty() && platform::TempFolder(&folder) != 0) {
        return kFileNoTempFolder;
    }
    std::string path;
    // The file exists from here on. Nothing in this function deletes it, so that is up to the
    // caller.
    if (platform::MakeTempFile(folder, Utf8Path(prefix, codePage), &path) != 0) {
        return kFileNoTempName;
    }
    return PathFromUtf8(path, codePage, name);
}

int JoinPath(std::string_view directory, std::string_view name, ByteString& path) {
    // Without a separator behind it a colon is a letter like others, and the name stays inside.
    const bool hasDrive = name.size() > 2 && name[1] == ':' && IsSeparator(name[2]);
    // An empty part yields the other one, and a name with a drive, such as "C:/x", is taken
    // without the directory.
    if (directory.empty() || name.empty() || hasDrive) {
        return path.Assign(name.empty() ? directory : name);
    }
    // Built apart: both parts may belong to the old content of the path.
    ByteString joined;
    // A name from the root keeps only what precedes the first "/" of the directory. "C:/data/in"
    // and "/out" give "C:/out"; "/data/in" and "/out" give "/out". A directory without a separator
    // stays whole, so "data" and "/out" give "data/out".
    if (IsSeparator(name.front())) {
        name.remove_prefix(1);
        const std::size_t slash = directory.find('/');
        directory =
            directory.substr(0, slash != std::string_view::npos ? slash : directory.find('\\'));
    }
    RETURN_IF_ERROR(joined.Assign(directory));
    // A directory that was cut down to nothing above gets its "/" back here.
    if (directory.empty() || !IsSeparator(directory.back())) {
        RETURN_IF_ERROR(joined.AppendChar('/'));
    }
    RETURN_IF_ERROR(joined.Append(name));
    // On this way the path changes only after each step has succeeded; a failure before leaves its
    // old content.
    path = std::move(joined);
    return 0;
}

std::string_view FileNameOf(std::string_view path) {
    // "/in/a.x12" gives "a.x12", and "/in/" gives an empty name, by which ListDirectory knows that
    // a whole folder is meant. The result is a view into the path and must not outlive its text.
    const std::size_t separator = path.find_last_of("/\\");
    return separator == std::string_view::npos ? path : path.substr(separator + 1);
}
