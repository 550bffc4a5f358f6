// The queue folder. A file holds the bytes of one transaction, and its extension tells its state:
// "queued", then "sending", then "sent" or "failed". Several processes may share a folder, for a
// file appears whole, and belongs to whoever has renamed it to "sending".
#include <algorithm>

#include "auth/AuthText.h"
#include "mail/smtp/SMTP.h"
#include "platform/clock.h"
#include "platform/system.h"
#include "runtime/io/ChunkFileReader.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"

namespace {

constexpr Failure kNoQueueFolder{302, "Can't open queue folder"};
constexpr std::string_view kQueued = "queued";
constexpr int kLetters = 26;

int ReportQueueError(ObjectBase& object, int code, std::uint32_t systemError) {
    return object.ReportFailure(code, FormatText("Can't open queue file [0x%x].", systemError));
}

std::string WithSeparator(std::string_view folder) {
    const bool hasOne = folder.ends_with('/') || folder.ends_with('\\');
    return std::string(folder.empty() ? "." : folder) + (hasOne ? "" : "/");
}

// The oldest first.
std::uint32_t ListQueuedFiles(const std::string& folder, std::vector<std::string>& names) {
    std::vector<std::pair<std::int64_t, std::string>> files;
    const std::uint32_t error = platform::ListNames(folder, [&](std::string_view name) {
        platform::FileInfo info;
        if (name.ends_with(".queued") &&
            platform::QueryFile(folder + std::string(name), &info) == 0 && !info.directory) {
            files.emplace_back(info.modified, name);
        }
        return true;
    });
    std::ranges::sort(files);
    for (auto& [modified, name] : files) {
        names.push_back(std::move(name));
    }
    return error;
}

}  // namespace

// --- Writing ---

int SMTP::QueueMessage(const char* folder, const char*& path) {
    return RunAction([&] { return WriteQueueFile(folder, path); });
}

int SMTP::WriteQueueFile(std::string_view folder, const char*& path) {
    const std::string folderAsGiven = WithSeparator(folder);
    ByteString utf8;
    RETURN_IF_ERROR(PathToUtf8(folderAsGiven, GetCodePage(), utf8));
    PendingFile file;
    if (file.Create(utf8.View()) != 0) {
        return ReportQueueError(*this, kNoQueueFolder.code, platform::LastError());
    }
    RETURN_IF_ERROR(SendMessage("MAIL", &file));

    if (const std::int64_t now = platform::NowMillis(); now != queueMillis_) {
        queueMillis_ = now;
        queueNamesUsed_ = 0;
    }
    const auto nextPath = [&](int) {
        const std::string name = NextQueueName();
        return name.empty() ? name : std::string(utf8.View()) + name;
    };
    ByteString published;
    if (file.PublishUnderFreeName(nextPath, published) != 0) {
        return ReportQueueError(*this, kNoQueueFolder.code, platform::LastError());
    }
    queuePath_ = folderAsGiven + std::string(FileNameOf(published.View()));
    path = queuePath_.c_str();
    return 0;
}

// No name is given twice: its first file may live on under another extension.
std::string SMTP::NextQueueName() {
    if (queueNamesUsed_ == kLetters * kLetters) {
        return {};
    }
    const int number = queueNamesUsed_++;
    return FormatText("%ul_%lldl%c%c.queued", queueId_, static_cast<long long>(queueMillis_),
                      'a' + number / kLetters, 'a' + number % kLetters);
}

// --- Sending ---

int SMTP::ProcessQueue(const char* folder) {
    return RunAction([&] {
        ByteString utf8;
        RETURN_IF_ERROR(PathToUtf8(WithSeparator(folder), GetCodePage(), utf8));
        const std::string path(utf8.View());
        std::vector<std::string> names;
        if (const std::uint32_t error = ListQueuedFiles(path, names); error != 0) {
            return IsDirectory(path) ? ReportQueueError(*this, kNoQueueFolder.code, error)
                                     : ReportFailure(kNoQueueFolder);
        }
        if (names.empty()) {
            return 0;
        }
        const int code = SendQueuedFiles(path, names);
        KeepErrorText([this] { (void)Quit(); });  // it changes the fate of no message
        return code;
    });
}

int SMTP::SendQueuedFiles(const std::string& folder, const std::vector<std::string>& names) {
    RETURN_IF_ERROR(OpenSession());
    for (const std::string& name : names) {
        Trace(mail_events::kInformation, "Processing queued message file: " + name);
        if (const int code = SendQueuedFile(folder + name); code != 0) {
            KeepErrorText([this] {
                CloseIfUnfinished();
                Trace(mail_events::kInformation, "Error while sending queued file.");
            });
            return code;
        }
    }
    return 0;
}

int SMTP::SendQueuedFile(const std::string& path) {
    RETURN_IF_ERROR(options_.sendRset ? Exchange(CommandLine("RSET")) : 0);
    RETURN_IF_ERROR(CheckAbort());
    const std::string base = path.substr(0, path.size() - kQueued.size());
    if (const int error = RenameFile(path, base + "sending"); error != 0) {
        const bool isAnotherRunners = !PathExists(path);
        return isAnotherRunners ? 0 : ReportQueueError(*this, error, error);
    }
    if (const int code = Replay(base + "sending"); code != 0) {
        (void)RenameFile(base + "sending", base + "failed");  // neither name is picked up again
        return code;
    }
    // The misspelling stays: hosts may compare the text.
    Trace(mail_events::kInformation, "Queued message succesfully sent.");
    RetireQueueFile(base);
    return 0;
}

int SMTP::Replay(const std::string& path) {
    ChunkFileReader reader;
    if (const int code = reader.Open(path); code != 0) {
        return ReportQueueError(*this, code, platform::LastError());
    }
    RETURN_IF_ERROR(ReplayCommands(reader));
    BeginExchange();
    MessageWriter writer([this](std::string_view bytes) { return SendMessageData(bytes); });
    for (;;) {
        const char* bytes = nullptr;
        int length = 0;
        if (const int code = reader.ReadChunk(bytes, length); code != 0) {
            return ReportQueueError(*this, code, platform::LastError());
        }
        if (bytes == nullptr) {
            break;
        }
        RETURN_IF_ERROR(writer.Write({bytes, static_cast<std::size_t>(length)}));
    }
    RETURN_IF_ERROR(writer.Flush());
    return CheckReply(ReplyKind::Done);
}

int SMTP::ReplayCommands(ChunkFileReader& reader) {
    for (ByteString line;;) {
        bool atEnd = false;
        const int code = reader.ReadLine(line, atEnd);
        // Without DATA the rest would run as commands, and an answer to them pass for acceptance.
        if (code != 0 || atEnd || line.IsEmpty()) {
            return ReportFailure(code != 0 ? code : kFileReadFailed, "Can't read queue file.");
        }
        if (line.Equals("DATA")) {
            return Exchange(CommandLine("DATA"), ReplyKind::WantsMore);
        }
        RETURN_IF_ERROR(Exchange(CommandLine(line.View())));
    }
}

// The message is delivered, so a failure here is not that of the call.
void SMTP::RetireQueueFile(const std::string& base) {
    const std::string path = base + "sending";
    const bool keeps = options_.keepQueue;
    if (const int error = keeps ? RenameFile(path, base + "sent") : DeleteFileByName(path)) {
        FireError(error, ("The message was sent, but its queue file stays: " + path).c_str());
    } else {
        Trace(mail_events::kInformation,
              keeps ? "Queue file extension changed to .sent" : "Queue file deleted.");
    }
}
