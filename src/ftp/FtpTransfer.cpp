/*
 * Carries a transfer from the opening of its data connection to its close, and raises the start,
 * progress and end events. The constructor attaches the object to the connection, whose
 * notifications then move it on. Local and connection failures are kept apart. Finish closes the
 * local side last.
 */
#include "ftp/FtpTransfer.h"

#include <cmath>
#include <utility>

#include "ftp/FtpEvents.h"

namespace {

constexpr Failure kCannotSeek{8, "The stream can not seek and StartByte > 0"};

// An empty text gives -1, so the offset counts as not set; "0" and negative numbers give 0, which
// is set and leads to a REST.
std::int64_t OffsetOf(const std::string& startByte) {
    return startByte.empty() ? -1 : std::max<std::int64_t>(StrToInt64(startByte.c_str()), 0);
}

}  // namespace

FtpTransfer::FtpTransfer(const Session& session, Direction direction, bool restarts)
    : control_(session.control),
      data_(session.data),
      choices_(session.choices),
      direction_(direction),
      restartOffset_(restarts ? OffsetOf(choices_.startByte) : -1) {
    codec_.inUse = choices_.useModeZ;
    codec_.SetLevel(choices_.modeZLevel);
    data_.Attach(this);
}

void FtpTransfer::OnOpened() {
    if (GoesOn()) {
        hasStarted_ = true;
        control_.NoteTransfer();
        control_.RaiseEvent(ftp::kStartTransferEvent, static_cast<int>(direction_));
    }
}

void FtpTransfer::OnBytes(std::string_view bytes) {
    if (IsUnderWay()) {
        Receive(bytes);
        control_.NoteTransfer();
    }
}

void FtpTransfer::OnClosed(int code, std::string_view text) {
    if (hasEnded_) {
        return;
    }
    FailConnection(code, text);
    // A close without an opening is a failure even with code 0. A code noted just above stays,
    // since the first one counts.
    if (!hasStarted_) {
        FailConnection(platform::kNotConnected, DescribeSocketError(platform::kNotConnected));
    }
    // This must come before hasEnded_ is set, as GoesOn is false from then on.
    if (connectionFailure_.code == 0 && GoesOn()) {
        CheckEnd();
    }
    hasEnded_ = true;
}

void FtpTransfer::Finish(bool isWhole) {
    // Set before the events, so a nested call from a handler does nothing.
    if (std::exchange(isFinished_, true)) {
        return;
    }
    hasEnded_ = true;
    CloseLocal(isWhole);
    if (hasStarted_) {
        control_.RaiseEvent(ftp::kEndTransferEvent, static_cast<int>(direction_));
    }
}

void FtpTransfer::FailAndTell(int code, const char* text) {
    FailLocally(code, text);
    control_.RaiseEvent(kErrorEvent, code, text);
}

void FtpTransfer::MoveToOffset(HostStream& stream) {
    if (Offset() > 0 && stream.Seek(Offset(), 0) < 0) {
        control_.RaiseEvent(kErrorEvent, kCannotSeek.code, kCannotSeek.text);
    }
}

void FtpTransfer::CloseStream(HostStream* stream) const {
    if (stream != nullptr && hasStarted_ && control_.ClosesStreamAfterTransfer() &&
        control_.IsAlive()) {
        stream->Close();
    }
}

void FtpTransfer::ReportProgress(std::int64_t count, int percent, std::string_view bytes) {
    control_.RaiseEvent(ftp::kTransferEvent, static_cast<int>(direction_), count, percent, bytes);
}

int FtpTransfer::PercentOf(std::int64_t count, std::int64_t size) {
    // A size below 1 counts as 1, which avoids a division by zero. The clamp keeps the result in
    // the range of int: 1 of 8 gives 12.5 and so 13, 3 of 0 gives 300.
    const double share =
        static_cast<double>(count) / static_cast<double>(std::max<std::int64_t>(size, 1));
    return static_cast<int>(std::lround(std::clamp(share * 100, 0.0, double{INT32_MAX})));
}
