// Cuts HL7 messages and commit acknowledgements out of one connection's byte stream, and stores the
// messages. Blocks arrive in any size: a frame may span several, and one may hold several frames.
// The settings and the sink are borrowed and must outlive the receiver.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "mllp/MllpOutputFile.h"
#include "mllp/MllpSettings.h"

inline constexpr int kMllpFramingError = 671;

// Any of these may abandon the receiver's frame, which also ends the work on the block.
class MllpSink {
public:
    virtual void OnStartTransfer() = 0;
    virtual void OnTransfer(std::int64_t messageBytes, std::string_view content) = 0;
    virtual void OnEndTransfer() = 0;
    virtual void OnAckIn(bool positive) = 0;
    // False when the peer speaks version 1, although the settings have 2.
    virtual bool WantsAcknowledgements() const { return true; }
    // The host's say on the acknowledgement, and then its sending.
    virtual void OnAckOut(int& positive) = 0;
    // True when the sink calls Acknowledge itself, once it knows that the peer wants that.
    virtual bool PostponesAcknowledgement(bool /*positive*/) { return false; }
    virtual void SendAcknowledgement(bool positive) = 0;
    virtual void OnError(int code, const char* text) = 0;
    virtual void OnLog(int level, const char* text) = 0;
    // False ends the work as well.
    virtual bool IsListening() const = 0;
    virtual std::uint32_t CodePage() const { return 0; }  // of the output file's name

protected:
    ~MllpSink() = default;
};

class MllpReceiver {
public:
    MllpReceiver(const MllpSettings::Values& settings, MllpSink& sink)
        : settings_(settings), sink_(sink) {}
    MllpReceiver(const MllpReceiver&) = delete;
    MllpReceiver& operator=(const MllpReceiver&) = delete;
    ~MllpReceiver() { Abandon(); }

    // The content since the last start block, unless the file is named when a message starts: then
    // the message is appended to that.
    ByteString outputData;
    ByteString outputFile;

    // Failures are told to the sink. Not to be called from the sink, unless the frame is abandoned.
    void ProcessData(std::string_view block);

    // Of a message that has been received whole.
    void Acknowledge(bool positive);

    bool IsInFrame() const { return state_ != State::WaitStartBlock; }
    bool IsWritingFile() const { return file_.IsOpen(); }
    // Forgets the unfinished frame. What has come of it is appended to its file all the same.
    void Abandon();

private:
    enum class State : std::uint8_t { WaitStartBlock, StartBlockSeen, InMessage, WaitEol };

    // Each takes what it has handled off the front of the block.
    void FindStartBlock(std::string_view& block);
    void DecideFrameKind(std::string_view& block);
    void TakeContent(std::string_view& block);
    void FinishMessage(std::string_view& block);

    void StartMessage();
    void OpenOutputFile(const std::string& name);
    void Store(std::string_view content);
    void CheckStored(int code);
    void FailStoring(int code, const char* text);
    void DecideAnswer(bool wellReceived);
    void ReportFramingError(const char* text);
    void Log(int level, const char* text);
    void LogCount(const char* format, std::size_t count);
    bool GoesOn() const { return run_ == abandoned_ && sink_.IsListening(); }

    const MllpSettings::Values& settings_;
    MllpSink& sink_;
    State state_ = State::WaitStartBlock;
    std::string pending_;  // the bytes behind a start block, while they may be an acknowledgement
    std::int64_t messageBytes_ = 0;
    bool stored_ = true;  // all of this message so far
    MllpOutputFile file_;
    std::string fileName_;
    std::string fileLogLine_;  // for each block
    // Counts the calls of Abandon; the block that is being handled belongs to `run_`.
    std::uint64_t abandoned_ = 0;
    std::uint64_t run_ = 0;
};
