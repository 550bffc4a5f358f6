// The queue folder. A file holds the bytes of one transaction, and its extension tells its state:
// "queued", then "sending", then "sent" or "failed". Several processes may share a folder, for a
// file appears whole, and belongs to whoever has renamed it to "sending".
#include <algorithm>

#include "auth/AuthText.h"
#include "mail/smtp/SMTP.h"
#include "platform/clock.h"
#include "platform/files/move.h"
#include "platform/system.h"
#include "runtime/io/ChunkFileReader.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/PendingFile.h"

namespace {

constexpr Failure kNoQueueFolder{302, "Can't open queue folder"};
constexpr std::string_view kQueued = "queued";
constexpr Failure kDamaged{kFileReadFailed, "Can't read queue file."};
constexpr int kLetters = 26;

int ReportQueueError(ObjectBase& object, int code, std::uint32_t systemError,
                     std::string_view path) {
    platform::SetError(systemError);
    return object.ReportFailure(
        code, DescribeFileFailure(FormatText("Can't open queue file [0x%x].", systemError), path));
}

std::string WithSeparator(std::string_view folder) {
    const bool hasOne = folder.ends_with('/') || folder.ends_with('\\');
    return std::string(folder.empty() ? "." : folder) + (hasOne ? "" : "/");
}

// The oldest first.
std::uint32_t ListQueuedFiles(const std::string& folder, QueuedFiles& files) {
    std::uint32_t unknown = 0;
    const std::uint32_t error = platform::ListNames(folder, [&](std::string_view name) {
        platform::FileInfo info;
        if (name.ends_with(".queued")) {
            const std::uint32_t code = platform::QueryFile(folder + std::string(name), &info);
            unknown = platform::IsMissing(code) ? 0 : code;  // another runner may have taken it
            if (code == 0 && !info.directory) {
                // A run that fails gives the file a later time, or at least its name anew.
                files.emplace_back(info.foreign ? info.changed : info.modified, name);
            }
        }
        return unknown == 0;
    });
    std::ranges::sort(files);
    return error != 0 ? error : unknown;
}

}  // namespace

// A queue file that this runner has taken, until it is sent.
struct SMTP::QueueClaim {
    QueueClaim(const std::string& path, std::int64_t newest) : base(path), newestQueued(newest) {}
    ~QueueClaim() {
        if (isTaken && !isSpent) {
            // Behind the others: no later run may end at it again before they have had their turn.
            platform::SetModifiedQuietly(sending,
                                         std::max(platform::NowMillis(), newestQueued + 1));
        }
        if (isTaken) {
            platform::MoveQuietly(sending, isSpent ? failed : queued);
        }
    }

    const std::string base;  // the path up to the extension
    const std::int64_t newestQueued;
    const platform::NativePath sending{base + "sending"};
    const platform::NativePath queued{base + "queued"};
    const platform::NativePath failed{base + "failed"};
    bool isTaken = false;
    bool isSpent = false;  // refused, damaged, or perhaps delivered: nobody should send it again
};

// --- Writing ---

int SMTP::QueueMessage(const char* folder, const char*& path) {
    return RunAction([&] { return WriteQueueFile(folder, path); },
                     [this] { return ComposeMessage(); });
}

int SMTP::WriteQueueFile(std::string_view folder, const char*& path) {
    const std::string folderAsGiven = WithSeparator(folder);
    ByteString utf8;
    RETURN_IF_ERROR(PathToUtf8(folderAsGiven, GetCodePage(), utf8));
    PendingFile file;
    if (file.Create(utf8.View()) != 0) {
        return ReportQueueError(*this, kNoQueueFolder.code, platform::LastError(), folderAsGiven);
    }
    queuePath_ = folderAsGiven;  // for the text of a failure
    RETURN_IF_ERROR(SendMessage(&file));

    if (const std::int64_t now = platform::NowMillis(); now != queueMillis_) {
        queueMillis_ = now;
        queueNamesUsed_ = 0;
    }
    const auto nextPath = [&](int) {
        const std::string name = NextQueueName();
        queuePath_ = folderAsGiven + name;  // nothing may fail once the file has its name
        return name.empty() ? name : std::string(utf8.View()) + name;
    };
    ByteString published;
    if (file.PublishUnderFreeName(nextPath, published) != 0) {
        return ReportQueueError(*this, kNoQueueFolder.code, platform::LastError(), folderAsGiven);
    }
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
        QueuedFiles files;
        if (const std::uint32_t error = ListQueuedFiles(path, files); error != 0) {
            if (IsDirectory(path)) {
                return ReportQueueError(*this, kNoQueueFolder.code, error, path);
            }
            platform::SetError(error);
            return ReportFailure(kNoQueueFolder.code,
                                 DescribeFileFailure(kNoQueueFolder.text, path));
        }
        if (files.empty()) {
            return 0;
        }
        const int code = SendQueuedFiles(path, files);
        KeepErrorText([this] { (void)Quit(); });  // it changes the fate of no message
        return code;
    });
}

int SMTP::SendQueuedFiles(const std::string& folder, const QueuedFiles& files) {
    RETURN_IF_ERROR(OpenSession());
    for (const auto& [modified, name] : files) {
        Trace(mail_events::kInformation, "Processing queued message file: " + name);
        if (const int code = SendQueuedFile(folder + name, files.back().first); code != 0) {
            KeepErrorText([this] {
                CloseIfUnfinished();
                Trace(mail_events::kInformation, "Error while sending queued file.");
            });
            return code;
        }
    }
    return 0;
}

int SMTP::SendQueuedFile(const std::string& path, std::int64_t newest) {
    RETURN_IF_ERROR(options_.sendRset ? Exchange(CommandLine("RSET")) : 0);
    RETURN_IF_ERROR(CheckOperation());
    QueueClaim claim(path.substr(0, path.size() - kQueued.size()), newest);
    if (const int error = RenameFile(path, claim.base + "sending"); error != 0) {
        const bool isAnotherRunners = !PathExists(path);
        return isAnotherRunners ? 0 : ReportQueueError(*this, error, error, path);
    }
    claim.isTaken = true;
    if (const int code = Replay(claim); code != 0) {
        claim.isSpent |= WasRefused(code);
        return code;
    }
    // The misspelling stays: hosts may compare the text.
    Trace(mail_events::kInformation, "Queued message succesfully sent.");
    RetireQueueFile(claim.base);
    claim.isTaken = false;
    return 0;
}

int SMTP::Replay(QueueClaim& claim) {
    ChunkFileReader reader;
    if (const int code = reader.Open(claim.base + "sending"); code != 0) {
        return ReportQueueError(*this, code, platform::LastError(), claim.queued.Text());
    }
    RETURN_IF_ERROR(ReplayCommands(reader, claim));
    BeginExchange();
    MessageWriter writer([this](std::string_view bytes) { return SendMessageData(bytes); });
    // The end of the file ends the message for the server, so it is the last to go.
    std::string last;
    for (;;) {
        const char* bytes = nullptr;
        int length = 0;
        if (const int code = reader.ReadChunk(bytes, length); code != 0) {
            return ReportQueueError(*this, code, platform::LastError(), claim.queued.Text());
        }
        if (bytes == nullptr) {
            break;
        }
        RETURN_IF_ERROR(writer.Write(last));
        last.assign(bytes, static_cast<std::size_t>(length));
    }
    RETURN_IF_ERROR(writer.Flush());
    RETURN_IF_ERROR(writer.Write(last));  // too little to be sent yet
    claim.isSpent = true;
    RETURN_IF_ERROR(writer.Flush());
    return CheckReply(ReplyKind::Done);
}

int SMTP::ReplayCommands(ChunkFileReader& reader, QueueClaim& claim) {
    const auto fail = [&](int code) {
        return ReportFailure(code, DescribeFileFailure(kDamaged.text, claim.queued.Text()));
    };
    for (ByteString line;;) {
        bool atEnd = false;
        platform::SetError(0);  // a damaged file has no cause
        if (const int code = reader.ReadLine(line, atEnd); code != 0) {
            return fail(code);
        }
        // Without DATA the rest would run as commands, and an answer to them pass for acceptance.
        if (atEnd || line.IsEmpty()) {
            claim.isSpent = true;
            return fail(kDamaged.code);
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
