/*
 * Carries what arrives on the data connection to a file, a stream, the host's events or a handler
 * of lines. Received bytes pass through the inflater when MODE Z is in use, and then reach the
 * Take of the derived class. A failure on the way makes GoesOn false, which ends the loops.
 * CheckEnd and CheckSize look for data that were cut, and CloseLocal completes or discards the
 * local side according to its argument.
 */
#include "ftp/FtpDownload.h"

#include "ftp/FtpEvents.h"
#include "ftp/FtpReplyReader.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/io/StreamAdapter.h"

namespace {

constexpr Failure kNothingToResume{145, "Local file does not exist and StartByte > 0"};
constexpr Failure kStartsBehindEnd{kFileTooShort, "The remote file ends before StartByte."};
constexpr char kBrokenModeZ[] = "The compressed data of MODE Z are damaged or incomplete.";

}  // namespace

void FtpIncomingTransfer::Receive(std::string_view bytes) {
    // Set before any decoding, so that CheckEnd can tell a broken stream from a transfer without a
    // single byte, which is no error even in MODE Z.
    hasReceived_ = true;
    if (!codec_.inUse) {
        return Take(bytes);
    }
    codec_.SetCompressedInput(bytes);
    while (GoesOn()) {
        std::string_view inflated;
        FailLocally(codec_.DecompressStep(inflated), kBrokenModeZ);
        // One input can inflate to many pieces; an empty one means that this input yields no more
        // for now.
        if (inflated.empty() || !GoesOn()) {
            return;
        }
        Take(inflated);
    }
}

// As an error of the connection: a refusal of the server tells better why the data are cut.
void FtpIncomingTransfer::CheckEnd() {
    if (codec_.inUse && hasReceived_ && !codec_.IsFinished()) {
        FailConnection(kZlibStreamError, kBrokenModeZ);
    }
}

// --- Files, streams and events ---

void FtpDownload::Open(std::string_view fileName) {
    using Mode = DownloadFile::Mode;
    if (fileName.empty()) {
        if (choices_.downloadStream != nullptr) {
            target_ = Target::Stream;
            MoveToOffset(*choices_.downloadStream);
        }
        return;
    }
    target_ = Target::File;
    Mode mode = choices_.overwrite ? Mode::Replace : Mode::CreateNew;
    PathKind kind = PathKind::Missing;
    int code = choices_.appendToLocalFile ? QueryPath(fileName, kind) : 0;
    // Appending wins over `overwrite`. If the file is missing and the offset is above 0, the mode
    // is Resume instead, so that the failure is told as kNothingToResume.
    if (choices_.appendToLocalFile && (Offset() == 0 || kind != PathKind::Missing)) {
        mode = Mode::Append;
    } else if (Offset() > 0) {
        mode = Mode::Resume;
    }
    // A failed QueryPath keeps its code, and the file is not opened.
    code = code != 0 ? code : file_.Open(fileName, mode, Offset());
    if (code != 0 && mode == Mode::Resume) {
        FailAndTell(kNothingToResume.code, kNothingToResume.text);
    } else if (code != 0) {
        FailAndTell(code, DescribeFileFailure("Error opening local file.", fileName).c_str());
    }
}

int FtpDownload::Store(std::string_view bytes) {
    if (target_ == Target::Stream) {
        return StreamAdapter{choices_.downloadStream}.WriteAll(bytes.data(), std::ssize(bytes));
    }
    return target_ == Target::File ? file_.Write(bytes) : 0;
}

void FtpDownload::Take(std::string_view bytes) {
    if (const int code = Store(bytes); code != 0) {
        return FailAndTell(
            code, DescribeFileFailure("Error writing to local file.", file_.Name()).c_str());
    }
    // Adds only what still fits, because the count starts at the offset and a large one could
    // overflow the sum.
    count_ += std::min(std::ssize(bytes), INT64_MAX - count_);
    ReportProgress(count_, expectedSize_ ? PercentOf(count_, *expectedSize_) : 0,
                   target_ == Target::Events ? bytes : std::string_view());
}

// A connection that was cut can look like one that has ended in order. After REST, servers announce
// either the whole size or the rest.
void FtpDownload::CheckSize(std::string_view announcement) {
    // The announced size is used only for a whole, uncompressed transfer: in MODE Z count_ holds
    // inflated bytes, which cannot be compared with it.
    const std::optional<std::int64_t> announced =
        RestartOffset() <= 0 && !codec_.inUse ? AnnouncedSize(announcement) : std::nullopt;
    // The caller's expected size wins over the announced one. With neither, the size is 0 and the
    // test for a short count cannot fail.
    const std::int64_t size = expectedSize_.value_or(announced.value_or(0));
    // With an expected size of 500 and a restart at 600, the count would already exceed the size,
    // and the test below would find nothing wrong.
    if (isBinary_ && RestartOffset() > expectedSize_.value_or(INT64_MAX)) {
        return FailConnection(kStartsBehindEnd.code, kStartsBehindEnd.text);
    }
    if (isBinary_ && count_ < size) {
        FailConnection(platform::kConnectionAborted, "The data connection ended after " +
                                                         std::to_string(count_) + " of " +
                                                         std::to_string(size) + " bytes.");
    }
}

void FtpDownload::CloseLocal(bool isWhole) {
    if (target_ == Target::Stream) {
        CloseStream(choices_.downloadStream);
    }
    const int code = isWhole && target_ == Target::File ? file_.Finish() : 0;
    const std::string message =
        code == 0 ? "" : DescribeFileFailure("Error closing local file.", file_.Name());
    file_.Close();
    // An incomplete file is removed only if WasCreated holds, and only after Close, since some
    // systems refuse to delete an open file.
    if ((!isWhole || code != 0) && file_.WasCreated()) {
        file_.Remove();
    }
    if (code != 0) {
        FailAndTell(code, message.c_str());
    }
}

// --- Lines ---

bool FtpListingTransfer::Fits(std::string_view line) {
    constexpr int kAlwaysAllowed = 65536;
    // A lower limit set by the host has no effect here: 2000 still allows 65536 bytes, while
    // 100000 raises the limit.
    if (std::ssize(line) > std::max(kAlwaysAllowed, data_.GetMaxLineLength())) {
        FailLocally(ftp::kUnexpectedReply.code, ftp::kUnexpectedReply.text);
    }
    return LocalFailure().code == 0;
}

void FtpListingTransfer::Take(std::string_view bytes) {
    lines_.Add(bytes);
    for (std::string_view line; GoesOn() && lines_.Next(line) && Fits(line);) {
        onLine_(line);
    }
    // The unfinished line is measured too, or a server that never ends its line could fill the
    // memory. A '\r' at its end may be half of a line end and is not counted.
    if (const std::string_view rest = lines_.Rest(); GoesOn()) {
        Fits(rest.substr(0, rest.size() - (rest.ends_with('\r') ? 1 : 0)));
    }
}

// Only now is it known that the last line was not cut.
void FtpListingTransfer::CloseLocal(bool isWhole) {
    // Ends a last line that came without a line break. After a cut transfer it is dropped, so that
    // half a name is not taken for an entry.
    lines_.Add("\n");
    if (std::string_view line; isWhole && lines_.Next(line)) {
        onLine_(line);
    }
}
