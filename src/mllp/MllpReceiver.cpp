/*
 * Drives a state machine over the byte stream: junk up to a start block, the bytes that tell an
 * acknowledgement from a message, content up to the end block, and the EOL. Each step takes its
 * bytes off the front of the block, while state_ and pending_ carry an unfinished frame into the
 * next ProcessData. The sink's handlers may abandon the frame inside an event, so GoesOn is asked
 * before the work continues. A failure to store does not stop the parsing, but makes the proposed
 * acknowledgement negative.
 */
#include "mllp/MllpReceiver.h"

#include <utility>

#include "runtime/io/FileHelpers.h"

namespace {

constexpr int kOutputFailed = 673;
constexpr Failure kWriteFailed{kOutputFailed, "An error occured while writing to the output file."};

}  // namespace

void MllpReceiver::Abandon() {
    // The count now differs from run_, so GoesOn turns false for each ProcessData still on the
    // stack.
    ++abandoned_;
    state_ = State::WaitStartBlock;
    pending_.clear();
    if (file_.IsOpen()) {
        (void)file_.Append();
        file_.Close();
    }
}

void MllpReceiver::ProcessData(std::string_view block) {
    // A handler may close, connect anew and receive there: the outer block must stay abandoned.
    const std::uint64_t outerRun = std::exchange(run_, abandoned_);
    LogCount("Receiving %d bytes of data.", block.size());
    while (!block.empty() && GoesOn()) {
        switch (state_) {
            case State::WaitStartBlock:
                FindStartBlock(block);
                break;
            case State::StartBlockSeen:
                DecideFrameKind(block);
                break;
            case State::InMessage:
                TakeContent(block);
                break;
            case State::WaitEol:
                FinishMessage(block);
                break;
        }
    }
    // If the outer call runs as 4 and a handler abandons, the count is 5 and a nested call runs as
    // 5. Restoring 4 keeps the outer loop stopped.
    run_ = outerRun;
}

void MllpReceiver::FindStartBlock(std::string_view& block) {
    // Without a start block find gives npos, and the whole block is junk.
    const std::string_view junk = block.substr(0, block.find(settings_.startBlock.value));
    block.remove_prefix(junk.size());
    if (!junk.empty()) {
        ByteString text(
            "Data received prior to receiving a start block character; ignoring... (HexEncoded "
            "Data: ");
        (void)text.AppendHexLower(junk.data(), std::ssize(junk));
        (void)text.Append(").");
        ReportFramingError(text.Data());
    }
    if (block.empty()) {
        return;
    }
    Log(2, "Received a start block character.");
    if (GoesOn()) {
        block.remove_prefix(1);
        messageBytes_ = 0;
        // This happens before the kind of frame is known, so an acknowledgement empties outputData
        // as well.
        outputData.Recycle();
        state_ = State::StartBlockSeen;
    }
}

// Only the third byte behind the start block tells an acknowledgement from a message that starts
// like one, and TCP may deliver one byte at a time. An empty frame has no third.
void MllpReceiver::DecideFrameKind(std::string_view& block) {
    constexpr std::size_t kAckLength = 3;
    // With one byte pending, at most two are looked at. They are not yet taken off the block.
    const std::size_t taken = std::min(block.size(), kAckLength - pending_.size());
    const std::string head = pending_ + std::string(block.substr(0, taken));
    // An end block in first place with one byte behind it is decided at once. Waiting for a third
    // byte would hold the frame back until the peer sends more.
    const bool isEmptyFrame = head.size() == 2 && head[0] == settings_.endBlock.value;
    if (head.size() < kAckLength && !isEmptyFrame) {
        pending_ = head;
        block = {};
        return;
    }
    const std::string earlier = std::exchange(pending_, {});
    const bool positive = head[0] == settings_.ack.value;
    if (!isEmptyFrame && (positive || head[0] == settings_.nak.value) &&
        head[1] == settings_.endBlock.value && head[2] == settings_.eol.value) {
        // Only an acknowledgement takes its bytes here. Those of a message stay in the block, and
        // the loop reads them as content.
        block.remove_prefix(taken);
        state_ = State::WaitStartBlock;
        return sink_.OnAckIn(positive);
    }
    StartMessage();
    // Bytes from earlier blocks are gone from the stream and must be replayed first. There are at
    // most two, and an end block can only be the last of them, so TakeContent leaves none over.
    if (std::string_view content = earlier; !content.empty() && GoesOn()) {
        TakeContent(content);
    }
}

void MllpReceiver::StartMessage() {
    sink_.OnStartTransfer();
    if (!GoesOn()) {
        return;
    }
    state_ = State::InMessage;
    // Looked at after the event, so a name that its handler sets counts for this message already.
    stored_ = outputFile.IsEmpty();
    if (!stored_) {
        OpenOutputFile(std::string(outputFile.View()));
    }
}

void MllpReceiver::OpenOutputFile(const std::string& name) {
    fileName_ = name;
    fileLogLine_ = "Writing received data to the output file \"" + name + "\".";
    ByteString path;
    if (PathToUtf8(name, sink_.CodePage(), path) != 0 || file_.Open(path.View()) != 0) {
        const std::string text =
            "Could not open output file for writing: " + name + FileCauseInBrackets();
        // The message is still cut and passed to OnTransfer; it is just not stored.
        FailStoring(kOutputFailed, text.c_str());
    } else {
        stored_ = true;
    }
}

void MllpReceiver::TakeContent(std::string_view& block) {
    // Without an end block the whole block is content, and the state stays InMessage for the next
    // one.
    const std::string_view content = block.substr(0, block.find(settings_.endBlock.value));
    block.remove_prefix(content.size());
    messageBytes_ += std::ssize(content);
    LogCount("Received %d bytes of data.", content.size());
    if (GoesOn()) {
        sink_.OnTransfer(messageBytes_, content);
    }
    if (stored_) {
        Store(content);
    }
    if (block.empty()) {
        return;
    }
    // The content is complete here, so it goes to the file in one piece, without waiting for the
    // EOL.
    if (file_.IsOpen()) {
        CheckStored(file_.AppendWhole());
    }
    Log(2, "Received an end block character.");
    if (GoesOn()) {
        block.remove_prefix(1);
        state_ = State::WaitEol;
    }
}

void MllpReceiver::Store(std::string_view content) {
    Log(1, file_.IsOpen() ? fileLogLine_.c_str() : "Writing received data to OutputData.");
    // The log event may have abandoned the frame and closed the file. The content would then land
    // in outputData.
    if (!GoesOn()) {
        return;
    }
    CheckStored(file_.IsOpen() ? file_.Add(content) : outputData.Append(content));
}

void MllpReceiver::CheckStored(int code) {
    // Lack of memory keeps its own code; other failures are reported as 673 with their cause in
    // the text.
    if (code == kOutOfMemory.code) {
        FailStoring(code, kOutOfMemory.text);
    } else if (code != 0) {
        FailStoring(kWriteFailed.code, DescribeFileFailure(kWriteFailed.text, fileName_).c_str());
    }
}

void MllpReceiver::FailStoring(int code, const char* text) {
    // Both come before the event: with the file closed, an Abandon from the handler appends
    // nothing of the failed message.
    stored_ = false;
    file_.Close();
    sink_.OnError(code, text);
}

void MllpReceiver::FinishMessage(std::string_view& block) {
    // The loop in ProcessData never passes an empty block, so front() is valid. A wrong byte is
    // not taken: it is read again as junk or as the next start block.
    const bool wellFormed = block.front() == settings_.eol.value;
    if (wellFormed) {
        block.remove_prefix(1);
        Log(2, "Received an EOL character.");
    } else {
        ReportFramingError(
            "An EOL character was not received immediately after the end block character.");
    }
    // Finishing the file can fail too, and must do so before the acknowledgement is decided.
    if (GoesOn() && file_.IsOpen()) {
        CheckStored(file_.Finish());
    }
    if (!GoesOn()) {
        return;
    }
    // Set before the event, so its handler finds the receiver outside a frame.
    state_ = State::WaitStartBlock;
    sink_.OnEndTransfer();
    if (settings_.version == 2 && GoesOn() && sink_.WantsAcknowledgements()) {
        DecideAnswer(wellFormed && stored_);
    }
    if (stored_) {
        Log(1, "Received data successfully.");
    }
}

void MllpReceiver::DecideAnswer(bool wellReceived) {
    int positive = wellReceived ? 1 : 0;
    // The handler may overrule the proposal: 1 changed to 0 sends a NAK, and any value but 0
    // counts as positive.
    sink_.OnAckOut(positive);
    if (GoesOn() && !sink_.PostponesAcknowledgement(positive != 0)) {
        Acknowledge(positive != 0);
    }
}

void MllpReceiver::Acknowledge(bool positive) {
    Log(1, positive
               ? "MLLP version 2 protocol in use; sending positive commit acknowledgement (ACK)."
               : "MLLP version 2 protocol in use; sending negative commit acknowledgement (NAK).");
    if (GoesOn()) {
        sink_.SendAcknowledgement(positive);
    }
}

void MllpReceiver::ReportFramingError(const char* text) {
    sink_.OnError(kMllpFramingError, text);
    Log(1, text);
}

void MllpReceiver::Log(int level, const char* text) {
    if (level <= settings_.logLevel && GoesOn()) {
        sink_.OnLog(level, text);
    }
}

void MllpReceiver::LogCount(const char* format, std::size_t count) {
    // The text is built only when the level lets it through, as this runs for each block.
    if (settings_.logLevel >= 2) {
        ByteString text;
        (void)text.Format(format, static_cast<int>(count));
        Log(2, text.Data());
    }
}
