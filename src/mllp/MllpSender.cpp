/*
 * Sends frames from a queue, each as a start mark, a body and two closing marks. Send puts a frame
 * at the back and tries at once if it is alone; otherwise a later Flush reaches it. SendQueued
 * refills the body of a file block by block, offers the parts together and consumes what the
 * socket took, so a frame goes on where it stopped. acknowledgements_ counts the acknowledgement
 * frames in queue_, so the two must change together.
 */
#include "mllp/MllpSender.h"

#include <algorithm>

#include "platform/system.h"
#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kFileBlockSize = 64 * 1024;
constexpr std::size_t kMostInOneTurn = 256 * 1024;

}  // namespace

// The marks are copied into the frame, and head_ and tail_ point at that copy, so a later change
// of the settings leaves a queued frame as it is.
MllpFrame::MllpFrame(const MllpSettings::Values& settings, std::string_view content)
    : marks_{settings.startBlock.value, settings.endBlock.value, settings.eol.value},
      body_(content) {}

int MllpFrame::OpenFile(std::string_view name, std::uint32_t codePage) {
    isFile_ = true;
    fileName_ = name;
    ByteString path;
    RETURN_IF_ERROR(Check(PathToUtf8(name, codePage, path)));
    RETURN_IF_ERROR(Check(file_.OpenRead(path.View())));
    // Each read is subtracted. If 100 bytes were expected and the end comes after 60, the 40 left
    // over mean that the file has shrunk. Without a regular file there is no size to hold it to.
    missing_ = file_.IsRegular() ? file_.GetSize() : 0;
    // The first block is read now, so that Start can show the content before anything is sent.
    return ReadBlock();
}

int MllpFrame::Check(int code) {
    if (code != 0) {
        failure_ = {code, WithFileCause(fileName_)};
    }
    return code;
}

int MllpFrame::ReadBlock() {
    platform::SetError(0);  // a file that has become shorter has no cause
    return Check(FillBlock());
}

// All of it, so that the end of the file is known with its last bytes: a short file leaves in one
// send.
int MllpFrame::FillBlock() {
    RETURN_IF_ERROR(kept_.SetLength(kFileBlockSize));
    std::int64_t filled = 0;
    // A file of exactly 65,536 bytes fills the block before its end is seen and stays open. The
    // next call reads nothing, closes it, and only the closing marks remain.
    while (filled < kFileBlockSize && file_.IsOpen()) {
        std::int64_t count = 0;
        RETURN_IF_ERROR(file_.Read(kept_.Data() + filled, kFileBlockSize - filled, count));
        filled += count;
        missing_ -= count;
        if (count == 0) {
            file_.Close();
            RETURN_IF_ERROR(missing_ > 0 ? kFileTooShort : 0);
        }
    }
    body_ = kept_.View().substr(0, static_cast<std::size_t>(filled));
    return 0;
}

int MllpFrame::KeepContent() {
    // The content of a file lies in kept_ already, and a second call must not assign kept_ from a
    // view into itself.
    if (!isFile_ && kept_.IsEmpty()) {
        RETURN_IF_ERROR(kept_.Assign(body_));
        body_ = kept_.View();
    }
    return 0;
}

void MllpFrame::Consume(std::size_t count) {
    // With a head of 1 and a body of 10, a count of 4 takes the head and 3 of the body; 7 and the
    // tail remain.
    for (std::string_view* part : {&head_, &body_, &tail_}) {
        const std::size_t taken = std::min(count, part->size());
        part->remove_prefix(taken);
        count -= taken;
    }
}

MllpSender::Fault MllpSender::SendAcknowledgement(const MllpSettings::Values& settings,
                                                  bool positive) {
    const char answer = positive ? settings.ack.value : settings.nak.value;
    // The frame borrows a local variable. That is enough, as Send copies whatever is unsent before
    // it returns.
    const auto frame = std::make_shared<MllpFrame>(settings, std::string_view(&answer, 1));
    frame->isAcknowledgement_ = true;
    return Send(frame);
}

MllpSender::Fault MllpSender::Send(const std::shared_ptr<MllpFrame>& frame) {
    // The packet log raises events inside the send, whose handlers may change the caller's bytes.
    const bool raisesEvents = socket_.GetTlsChannel() != nullptr && socket_.Tls().logPackets != 0;
    if (raisesEvents && frame->KeepContent() != 0) {
        return Fail(socket_.ReportFailure(kOutOfMemory));
    }
    queue_.push_back(frame);
    acknowledgements_ += frame->isAcknowledgement_ ? 1 : 0;
    // Behind others, its turn comes with a notification.
    const Fault fault = queue_.size() == 1 ? Flush() : Fault();
    // The caller's bytes are borrowed only for this call, so what has not gone is copied now.
    if (fault.code == 0 && !frame->IsSent() && frame->KeepContent() != 0) {
        return Fail(socket_.ReportFailure(kOutOfMemory));
    }
    return fault;
}

MllpSender::Fault MllpSender::Flush() {
    // A handler inside SendOnce can get here before the outer call has consumed what was sent.
    // Sending from the same frame now would repeat those bytes.
    if (flushing_) {
        socket_.PostWritable();
        return {};
    }
    struct Flag {
        bool& flag;
        ~Flag() { flag = false; }
    } const flushing{flushing_ = true};
    return SendQueued();
}

MllpSender::Fault MllpSender::SendQueued() {
    const std::uint64_t serial = socket_.ConnectionSerial();
    for (std::size_t total = 0; !queue_.empty();) {
        // A long queue or file gives way after 256 KiB and goes on with the next notification.
        if (total >= kMostInOneTurn) {
            socket_.PostWritable();  // behind the other connections
            break;
        }
        // The shared pointer keeps the frame alive should a handler clear the queue during the
        // send.
        const std::shared_ptr frame = queue_.front();
        if (frame->body_.empty() && frame->file_.IsOpen()) {
            if (const int code = frame->ReadBlock(); code != 0) {
                return Fail(code, frame->Failure());
            }
        }
        // The closing marks are held back while the file is open, since more content may follow.
        const std::string_view pieces[] = {frame->head_, frame->body_,
                                           frame->file_.IsOpen() ? "" : frame->tail_};
        std::size_t sent = 0;
        const int code = socket_.SendOnce(pieces, sent);
        // A handler has closed or connected anew, so the queue may hold other frames: nothing may
        // be consumed or popped.
        if (serial != socket_.ConnectionSerial()) {
            break;
        }
        // Done before the code is looked at, so bytes that went out ahead of a failure or a full
        // socket are not sent again.
        frame->Consume(sent);
        total += sent;
        if (code != 0) {
            return code == kWouldBlock ? Fault() : Fail(code);
        }
        if (frame->IsSent()) {
            acknowledgements_ -= frame->isAcknowledgement_ ? 1 : 0;
            queue_.pop_front();
        }
    }
    return {};
}

MllpSender::Fault MllpSender::Fail(int code, const MllpFrame::FileFault& ofFile) {
    // The two flags are read from the queue, so the fault must be built before Clear.
    const Fault fault{code, ofFile, HasUnsentMessage(), HasUnsentFile()};
    Clear();
    return fault;
}

void MllpSender::Clear() {
    queue_.clear();
    acknowledgements_ = 0;
}

bool MllpSender::HasUnsentFile() const {
    return HasUnsentMessage() &&
           std::ranges::any_of(queue_, [](const auto& frame) { return frame->IsFile(); });
}
