// Questions about files and folders by name, and changes to them.
//
// The names are texts of `codePage`; 0 and 65001 take them as they are. "System error code" means
// a published system number (platform/system.h).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files/NamelessFile.h"
#include "runtime/ByteString.h"
#include "runtime/lists/PackedStringList.h"

// The attributes that files have here; hosts know 2, 4 and 32 for others.
inline constexpr int kAttributeReadOnly = 1;
inline constexpr int kAttributeDirectory = 16;

// "system error 112 (No space left on device)", for the end of a message.
std::string DescribeSystemError(std::uint32_t number);
// A file with the cause of its failure, which platform::LastError() still has: "/in/a.x12: No such
// file or directory". And the same in brackets behind the text of the failure; no name, no detail.
std::string WithFileCause(std::string_view name);
std::string DescribeFileFailure(std::string_view text, std::string_view name);
// For a text that ends with the name: " (No such file or directory)", or nothing.
std::string FileCauseInBrackets();

// The name as UTF-8; 434 when the code page is unknown.
[[nodiscard]] int PathToUtf8(std::string_view name, std::uint32_t codePage, ByteString& utf8);

// --- Whole files. They return the first code of File. ---

// Creates the file, or gives it a new content, which is then on the disk. An old content stays
// until that has happened (platform/files/ReplacedFile.h).
[[nodiscard]] int WriteWholeFile(std::string_view name, std::string_view bytes,
                                 platform::FileAccess access = platform::FileAccess::Usual,
                                 platform::TakenName taken = platform::TakenName::Replace);
[[nodiscard]] int ReadWholeFile(std::string_view name, ByteString& content);
[[nodiscard]] int ReadWholeFileW(const char16_t* name, ByteString& content);

// --- Questions. ---

// "Missing" is an answer. A system that is short of something, or denies the question, gives none:
// that is a system error code.
enum class PathKind { Missing, File, Folder };
[[nodiscard]] int QueryPath(std::string_view name, PathKind& kind, std::uint32_t codePage = 0);

bool FileExistsByName(std::string_view name);  // whether the file can be read
bool FileExistsW(const char16_t* name);

// For callers to whom the answer that nobody can tell is the safe one: true unless the path is
// missing; false unless it is a folder; true unless these are two files, or one is missing.
bool PathExists(std::string_view name, std::uint32_t codePage = 0);
bool IsDirectory(std::string_view name, std::uint32_t codePage = 0);
bool MayBeSameFile(std::string_view name, std::string_view other, std::uint32_t codePage = 0);

int GetFileAttributeBits(std::string_view name, std::uint32_t codePage = 0);  // 0 when missing
// 3 when the file cannot be opened.
[[nodiscard]] int GetFileSizeByName(std::string_view name, std::int64_t& size,
                                    std::uint32_t codePage = 0);
// The absolute path, with a "/" at the end of a folder; the name itself when that fails.
[[nodiscard]] int GetFullPath(std::string_view name, ByteString& fullPath,
                              std::uint32_t codePage = 0);
// The names in a folder when the path ends with a separator, else those that match the pattern
// behind the last one ("*" and "?"; "*.*" means all). "." and ".." are left out. A missing folder
// has none; a system error code when it can't be read.
[[nodiscard]] int ListDirectory(std::string_view pathOrPattern, PackedStringList& names,
                                std::uint32_t codePage = 0);

// --- Times, in milliseconds since 1970. ---
// UTC; 0, or 3 when the file cannot be opened.
[[nodiscard]] int GetFileTimesByName(std::string_view name, std::int64_t& modified,
                                     std::int64_t& accessed, std::int64_t& created,
                                     std::uint32_t codePage = 0);
std::int64_t GetFileModifiedLocal(std::string_view name, std::uint32_t codePage = 0);  // or 0
// UTC; sets those above 0. 0, or 3 when the file cannot be changed.
[[nodiscard]] int SetFileTimesByName(std::string_view name, std::int64_t modified,
                                     std::int64_t accessed, std::int64_t created,
                                     std::uint32_t codePage = 0);
// Sets all times to one moment of local time; 0 or 3.
[[nodiscard]] int SetFileTimesFromLocal(std::string_view name, std::int64_t localMillis,
                                        std::uint32_t codePage = 0);

// --- Changes. They return 0 or a system error code, where nothing else is said. ---
[[nodiscard]] int DeleteFileByName(std::string_view name, std::uint32_t codePage = 0);
// The name is char16_t text when `wide` is set. 0, or 1 on failure.
[[nodiscard]] int DeleteFileAW(const void* name, bool wide);
[[nodiscard]] int RemoveDirectoryByName(std::string_view name, std::uint32_t codePage = 0);
// Never replaces a file that has the new name.
[[nodiscard]] int RenameFile(std::string_view oldName, std::string_view newName);
void ClearReadOnlyByName(std::string_view name, std::uint32_t codePage = 0);
// Creates or empties the file; 0 or 4.
[[nodiscard]] int TruncateFileByName(std::string_view name, std::uint32_t codePage = 0);
// Creates the folder and every missing one above it. One that exists already is a success.
[[nodiscard]] int CreateDirectoryTree(std::string_view path, std::uint32_t codePage = 0);
[[nodiscard]] int CreateOneDirectory(std::string_view path, std::uint32_t codePage = 0);
// A new empty file whose name starts with the prefix; an empty directory means the system's folder
// for temporary files. 11 when there is none, 12 when no file can be created.
[[nodiscard]] int CreateTempFileName(ByteString& name, std::string_view prefix,
                                     std::string_view directory, std::uint32_t codePage = 0);

// Joins with a "/" where none is there. This does not confine: a name that starts with a separator
// or a drive leaves the directory. Strip the folders from names of peers first.
[[nodiscard]] int JoinPath(std::string_view directory, std::string_view name, ByteString& path);
// What follows the last "/" or "\".
std::string_view FileNameOf(std::string_view path);
