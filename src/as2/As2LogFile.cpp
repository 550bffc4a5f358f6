/*
 * Writes the log of one message to files and passes the text on to the host. Create expands the
 * templates, makes the folder and claims a base path; Write then appends to that path plus an
 * extension, opening a file when it is first needed. While basePath_ is empty nothing reaches the
 * disk, but the host is still told. CloseFiles keeps the base path and Forget clears it. Failed
 * writes go to the host through ReportWriteFailure, not back to the caller.
 */
#include "as2/As2LogFile.h"

#include <utility>

#include "platform/system.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr int kMostLogsOfOneName = 2000;
constexpr std::string_view kLineEnd = "\r\n";

// Formats into a buffer of its own, so a pattern that fails leaves `out` untouched and
// ExpandTemplate can keep the original text.
bool AppendLocalTime(std::string_view pattern, ByteString& out) {
    ByteString time;
    return FormatLocalTimeParts(pattern, time) == 0 && out.AppendString(time) == 0;
}

}  // namespace

std::string FormatLogEntryHeader() {
    ByteString time;
    // The result is not checked: without a time, the line still carries the ticks.
    AppendLocalTime("ddd, d MMM yyyy HH:mm:ss zzz", time);
    return "---TIMESTAMP " + std::string(time.View()) + " [" + std::to_string(platform::Ticks()) +
           "]---\r\n";
}

int CreateLogDirectory(std::string_view path, ObjectBase& owner) {
    const auto number = static_cast<std::uint32_t>(CreateDirectoryTree(path));
    return number == 0 ? 0
                       : owner.ReportFailure(kAs2LogFailed, {"Cannot create log directory \"", path,
                                                             "\": ", DescribeSystemError(number)});
}

void As2LogFile::Forget() {
    // Has to come first, since a failure while closing is reported with the base path and checked
    // against the failures already told.
    CloseFiles();
    basePath_.Clear();
    reportedFailures_.clear();
}

void As2LogFile::CloseFiles() {
    // Takes the map out before closing, so files_ is already empty when a failure reaches the
    // host, and a write from its handler cannot disturb this loop.
    for (auto& [extension, file] : std::exchange(files_, {})) {
        if (file.IsOpen() && file.Finish() != 0) {
            ReportFileFailure();
        }
    }
}

int As2LogFile::Create() {
    // Any failure below leaves the base path empty, so later writes reach the host only.
    Forget();
    if (directoryTemplate.IsEmpty()) {
        return 0;
    }
    ByteString expanded, candidate;
    RETURN_IF_ERROR(ExpandTemplate(directoryTemplate.View(), expanded));
    RETURN_IF_ERROR(GetFullPath(expanded.View(), directory_));
    RETURN_IF_ERROR(CreateLogDirectory(directory_.View(), *this));
    // A folder that did not exist has got no separator yet.
    RETURN_IF_ERROR(directory_.Append(directory_.EndsWith("/") ? "" : "/"));
    RETURN_IF_ERROR(ExpandTemplate(
        fileNameTemplate.IsEmpty() ? kDefaultName : fileNameTemplate.View(), expanded));
    RETURN_IF_ERROR(candidate.AppendAll({directory_.View(), expanded.View()}));
    return ClaimName(candidate.View());
}

int As2LogFile::ClaimName(std::string_view candidate) {
    for (int number = 1; number <= kMostLogsOfOneName; ++number) {
        const std::string base =
            std::string(candidate) + (number == 1 ? "" : "-" + std::to_string(number));
        // CreateNew tests and takes the name in one step. For "/logs/a" it tries "/logs/a.log",
        // then "/logs/a-2.log", up to "/logs/a-2000.log". Only the ".log" file decides; the others
        // follow its base path.
        if (files_[".log"].CreateNew(base + ".log") == 0) {
            return basePath_.Assign(base);
        }
    }
    // Concerns the last attempt, and is read before another system call can replace the error.
    const std::string cause = platform::LastError() == platform::kFileExists
                                  ? " (LogFilename has given this name to " +
                                        std::to_string(kMostLogsOfOneName) + " logs already)"
                                  : FileCauseInBrackets();
    return ReportFailure(kAs2LogFailed,
                         {"Cannot create log file in directory \"", directory_.View(),
                          "\": access denied or too many duplicate logs detected.", cause});
}

int As2LogFile::ExpandTemplate(std::string_view text, ByteString& out) {
    out.Clear();
    for (;;) {
        const std::size_t open = text.find('%');
        const std::size_t close = open == text.npos ? open : text.find('%', open + 1);
        // Fewer than two signs are left, so no name can follow and the rest is copied as it is.
        if (close == text.npos) {
            return out.Append(text);
        }
        RETURN_IF_ERROR(out.Append(text.substr(0, open)));
        if (AppendName(text.substr(open + 1, close - open - 1), out)) {
            text.remove_prefix(close + 1);
        } else {  // its closing sign may open the next name
            // In "50%-%Date%" the name "-" is unknown: "%-" is copied, and the text goes on at
            // "%Date%", which is then expanded.
            RETURN_IF_ERROR(out.Append(text.substr(open, close - open)));
            text.remove_prefix(close);
        }
    }
}

bool As2LogFile::AppendName(std::string_view name, ByteString& out) {
    constexpr std::string_view kPatternMark = "date:";
    if (EqualsNoCase(name, "Timestamp")) {
        return AppendLocalTime("yyyy-MM-dd-HH-mm-ss-fff", out);
    }
    if (EqualsNoCase(name, "Date")) {
        return AppendLocalTime("yyyy-MM-dd", out);
    }
    // substr stops at the end of a short name, which then simply does not match. "%date:yyyyMM%"
    // passes on "yyyyMM".
    if (EqualsNoCase(name.substr(0, kPatternMark.size()), kPatternMark)) {
        return AppendLocalTime(name.substr(kPatternMark.size()), out);
    }
    return host_.ResolveLogName(name, out);
}

void As2LogFile::Write(std::string_view extension, std::string_view bytes) {
    if (!bytes.empty()) {
        AppendToFile(extension, bytes);
        // Runs even if the file could not be written.
        NotifyHost(extension, bytes);
    }
}

int As2LogFile::LogData(const char* suffix, const void* bytes, int count) {
    return WriteData((std::string(".dat") + suffix).c_str(), bytes, count);
}

int As2LogFile::WriteData(const char* suffix, const void* bytes, int count) {
    Write(suffix, {static_cast<const char*>(bytes), static_cast<std::size_t>(count)});
    // Reports success regardless, so a log that fails does not stop the work being logged.
    return 0;
}

void As2LogFile::AppendToFile(std::string_view extension, std::string_view bytes) {
    if (!IsOpen()) {
        return;
    }
    const std::string key(extension);
    File& file = files_[key];
    // Opens for appending because the file may have been closed by CloseFiles in the meantime.
    // ".log" is normally still open from ClaimName.
    if ((!file.IsOpen() && file.OpenAppend(std::string(basePath_.View()) + key) != 0) ||
        file.Write(bytes) != 0) {
        ReportFileFailure();
    }
}

void As2LogFile::ReportFileFailure() {
    // Read first, before other calls can change the last system error.
    const std::string cause = DescribeSystemError(platform::LastError());
    ReportWriteFailure("Unable to write log file " + std::string(basePath_.View()) + ": " + cause);
}

void As2LogFile::ReportWriteFailure(std::string_view text) {
    ReportFailure(kAs2LogFailed, text);
    // The set remembers texts, so the same failure is told once until Forget, while a different
    // one still gets through.
    if (reportedFailures_.emplace(text).second) {
        host_.OnLogFailure(std::string(text).c_str());
    }
}

void As2LogFile::NotifyHost(std::string_view extension, std::string_view bytes) {
    // Only the host's copy is trimmed; the file has the line ends. "\r\nabc\r\n" arrives as "abc",
    // and a write of line ends alone is not announced.
    while (bytes.starts_with(kLineEnd)) {
        bytes.remove_prefix(kLineEnd.size());
    }
    while (bytes.ends_with(kLineEnd)) {
        bytes.remove_suffix(kLineEnd.size());
    }
    if (bytes.empty()) {
        return;
    }
    const std::string type = UpperCased(extension.substr(extension.starts_with('.') ? 1 : 0));
    host_.OnLogData(type.c_str(), bytes);
}
