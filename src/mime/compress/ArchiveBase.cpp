/*
 * Holds what archive classes share: the settings, the one source or target of the archive, the
 * choice of files, and the reporting of progress and failures. The setters go through
 * ForgetArchive, which refuses while busy_ is set and clears file, data and stream together, so at
 * most one of them is in use. Output failures are first offered to the host's error event, which
 * can have them ignored.
 */
#include "mime/compress/ArchiveBase.h"

#include <algorithm>

#include "runtime/SettingTable.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

namespace {

std::string_view DirectoryOf(std::string_view path) {
    return path.substr(0, path.size() - FileNameOf(path).size());
}

// A pattern holds for the whole path or for its last name.
bool MatchesAny(std::string_view patterns, std::string_view path, bool isDirectory) {
    // An empty list matches nothing. In "*.txt|build/" the second pattern fits a directory named
    // build but not a file of that name.
    while (!patterns.empty()) {
        std::string_view pattern = TakeUntil(patterns, '|');
        const bool isForDirectory = pattern.ends_with('/') || pattern.ends_with('\\');
        // The slash only marks a pattern for directories, and is taken off before the comparison.
        pattern.remove_suffix(isForDirectory ? 1 : 0);
        if ((isDirectory || !isForDirectory) && (WildcardMatch(path, pattern, true) ||
                                                 WildcardMatch(FileNameOf(path), pattern, true))) {
            return true;
        }
    }
    return false;
}

}  // namespace

template <bool ArchiveSettings::*kField>
int ArchiveBase::ConfigWhileIdle(const ConfigSetting& request, ByteString& reply) {
    // The value can be read at any time, but not changed while an operation runs, since it decides
    // where the output of that operation goes.
    RETURN_IF_ERROR(request.isQuery ? 0 : CheckIdle());
    return ConfigValue(this->*kField, request, reply);
}

const SettingTable& ArchiveBase::GetSettingTable() const {
    using Self = ArchiveBase;
    static constexpr SettingRow kRows[] = {
        FieldSetting<&Self::overwriteReadOnlyFiles>("OverwriteReadOnlyFiles", "False",
                                                    "Replaces output files that are read-only"),
        FunctionSetting<&Self::ConfigWhileIdle<&Self::writeToProgressEvent>>(
            "WriteToProgressEvent", "False", "Hands the output to the progress event"),
        FieldSetting<&Self::excludedAttributes>("ExcludedAttributes", "",
                                                "With the letter R, read-only files are skipped"),
        FieldSetting<&Self::deleteOnAbort>("DeleteOnAbort", "True",
                                           "Deletes the output of an aborted extraction"),
        FieldSetting<&Self::preserveModifiedTime>("PreserveModifiedTime", "True",
                                                  "Extracted files get the time in the archive"),
        FieldSetting<&Self::writeToFile>("WriteToFile", "True", "Extracts into files"),
        FunctionSetting<&Self::ConfigWhileIdle<&Self::writeToProperties>>(
            "WriteToProperties", "False", "Keeps the output in memory"),
        FieldSetting<&Self::fileHashAlgorithm>("fileHashAlgorithm", "", "Only stored"),
        FieldSetting<&Self::checkForFileLocks>("CheckForFileLocks", "False", "Only stored"),
        FieldSetting<&Self::closeStreamAfterCompress>("CloseStreamAfterCompress", "True",
                                                      "Closes the host stream after compressing"),
        FieldSetting<&Self::closeStreamAfterExtract>("CloseStreamAfterExtract", "True",
                                                     "Closes the host stream after extracting"),
    };
    static const SettingTable kTable{"Archives", kRows, &ObjectBase::GetSettingTable()};
    return kTable;
}

int ArchiveBase::CheckIdle() {
    return busy_ ? ReportFailure(kArchiveBusy) : 0;
}

int ArchiveBase::ForgetArchive() {
    // Checked before anything is cleared, so a refused call leaves the archive as it was.
    RETURN_IF_ERROR(CheckIdle());
    archiveFile_.Clear();
    archiveData_.Clear();
    archiveStream_ = nullptr;
    ResetChannel();
    return 0;
}

int ArchiveBase::Reset() {
    // Stands first so that a busy object keeps its settings and state.
    RETURN_IF_ERROR(ForgetArchive());
    ResetState();
    // Assigns only the settings part of the object, which puts its fields back to their defaults.
    static_cast<ArchiveSettings&>(*this) = {};
    ResetFields();
    return 0;
}

int ArchiveBase::SetArchiveFile(std::string_view path) {
    RETURN_IF_ERROR(ForgetArchive());
    return archiveFile_.Assign(path);
}

int ArchiveBase::SetArchiveData(std::string_view bytes) {
    ByteString copy;  // they may be those of ArchiveData
    RETURN_IF_ERROR(copy.Assign(bytes));
    // Runs only after the copy has succeeded; if the copy fails, the former archive stays set.
    RETURN_IF_ERROR(ForgetArchive());
    archiveData_ = std::move(copy);
    return 0;
}

// The pointer is kept, not the stream's content. Null leaves no archive set.
int ArchiveBase::SetArchiveStream(HostStream* stream) {
    RETURN_IF_ERROR(ForgetArchive());
    archiveStream_ = stream;
    return 0;
}

int ArchiveBase::SetFileHashAlgorithm(std::string_view name) {
    RETURN_IF_ERROR(CheckIdle());
    return fileHashAlgorithm.Assign(name);
}

bool ArchiveBase::IsSelected(std::string_view path) const {
    const int attributes = GetFileAttributeBits(path, GetCodePage());
    const bool skipsReadOnly = excludedAttributes.View().find_first_of("Rr") != path.npos;
    // The archive itself is never selected, so that a pattern such as "*" does not take it in.
    // Read-only files drop out only if excludedAttributes has an R in either case.
    if ((skipsReadOnly && (attributes & kAttributeReadOnly) != 0) ||
        MayBeSameFile(path, archiveFile_.View(), GetCodePage())) {
        return false;
    }
    const bool isDirectory = (attributes & kAttributeDirectory) != 0;
    // A path needs a match among the included patterns, so an empty list selects nothing; an
    // exclusion wins over an inclusion.
    return MatchesAny(includedFiles.View(), path, isDirectory) &&
           !MatchesAny(excludedFiles.View(), path, isDirectory);
}

ByteString ArchiveBase::StoredPath(std::string_view path) {
    // Drops all up to the last colon, such as a drive: "C:\docs\a.txt" is stored as "/docs/a.txt",
    // with its leading slash.
    const std::size_t colon = path.rfind(':');
    ByteString stored(colon == path.npos ? path : path.substr(colon + 1));
    std::replace(stored.Data(), stored.Data() + stored.Length(), '\\', '/');
    return stored;
}

void ArchiveBase::FireProgress(std::string_view output) {
    // Multiplies first, because 50 / 200 would be 0 in integers, while 50 * 100 / 200 gives 25.
    // The lower bound of 1 avoids a division by zero when the total is 0.
    const auto percentage =
        static_cast<int>(bytesDone_ * 100 / std::max<std::int64_t>(bytesTotal_, 1));
    // The handler always gets the counts, but the bytes only if writeToProgressEvent is on.
    RaiseEvent(kArchiveProgressEvent, writeToProgressEvent ? output : std::string_view(),
               bytesDone_, bytesTotal_, percentage);
}

int ArchiveBase::PrepareExtract(bool createDirectories) {
    RETURN_IF_ERROR(CheckIdle());
    ResetChannel();
    // An abort of the previous run must not stop this one.
    aborted_ = false;
    // A named archive file is enough; the caller says whether its directory is to be made.
    if (!archiveFile_.IsEmpty()) {
        return createDirectories ? CreateDirectories(archiveFile_.View()) : 0;
    }
    // Without a file or stream, the output needs the progress event or memory to go to; failing
    // here comes before any work.
    if (archiveStream_ == nullptr && !writeToProgressEvent && !writeToProperties) {
        return ReportFailure(
            kArchiveNothingToDo,
            "No output would be produced. Specify an archive or enable streaming.");
    }
    return 0;
}

int ArchiveBase::CreateDirectories(std::string_view path) {
    const std::string_view directory = DirectoryOf(path);
    // A bare file name has no directory part, and nothing is created for it.
    if (!directory.empty() && CreateDirectoryTree(directory, GetCodePage()) != 0) {
        return ReportFailure(kArchiveNoDirectory,
                             {"Could not create directory \"", directory, "\"."});
    }
    return 0;
}

// The result 0 does not mean that the file is open: when the host ignores a failure, 0 comes with
// isOpen false, and the caller has to skip that file. The channel must already be set to the path,
// which serves here only for the attributes and the messages.
int ArchiveBase::OpenOutputFile(const ByteString& path, FileChannel& file, bool& isOpen) {
    isOpen = false;
    if ((GetFileAttributeBits(path.View(), GetCodePage()) & kAttributeReadOnly) != 0) {
        if (!overwriteReadOnlyFiles) {
            return RaiseOutputFailure({"File ", path.View(), " exists and is readonly."}, path);
        }
        // Has to come before OpenWrite, which a read-only file would refuse.
        ClearReadOnlyByName(path.View(), GetCodePage());
    }
    isOpen = file.OpenWrite(false) == 0;
    return isOpen ? 0 : RaiseOutputFailure({"Unable to write file: ", path.View()}, path);
}

int ArchiveBase::RaiseOutputFailure(std::initializer_list<std::string_view> text,
                                    const ByteString& path) {
    ByteString joined;
    RETURN_IF_ERROR(joined.AppendAll(text));
    // Starts as false, so the failure stands unless a handler sets it.
    bool ignore = false;
    RaiseEvent(kArchiveErrorEvent, joined, kArchiveWriteFailed, path, &ignore);
    return ignore ? 0 : ReportFailure(kArchiveWriteFailed, joined.View());
}

int ArchiveBase::ReportFileFailure(int code, std::string_view text, std::string_view name) {
    // The text "Cannot read" with the name a.txt becomes: Cannot read "a.txt". Without a name only
    // the full stop is added.
    ReportFailure(code, {text, name.empty() ? "" : " \"", name, name.empty() ? "." : "\"."});
    SetErrorTextWithLastError(LastErrorText());
    return code;
}
