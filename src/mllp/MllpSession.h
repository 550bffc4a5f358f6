// MLLP on one connection, for the client and for each connection of a server: it joins the
// receiver, the sender and the socket, matches answers to messages, and raises the events.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mllp/MllpAnswers.h"
#include "mllp/MllpEvents.h"
#include "mllp/MllpReceiver.h"
#include "mllp/MllpSender.h"
#include "net/server/DaemonConnection.h"

class MllpSession final : private MllpSink {
public:
    // For a client, which raises the events itself.
    MllpSession(const MllpSettings::Values& settings, TcpSocket& client);
    // For a connection, whose events the server raises with its id.
    MllpSession(const MllpSettings::Values& settings, DaemonConnection& connection,
                ObjectBase& server);

    void ClearInput() {
        inputData_.Clear();
        inputFile_.Clear();
    }
    // What the next Send takes: what was set last. An empty value only removes itself.
    const ByteString& InputData() const { return inputData_; }
    const ByteString& InputFile() const { return inputFile_; }
    [[nodiscard]] int SetInputData(std::string_view bytes);
    [[nodiscard]] int SetInputFile(const char* name) { return inputFile_.AssignStr(name); }
    MllpReceiver& Receiver() { return receiver_; }

    // Sends one message and, in version 2, waits for its answer, unless the connection's receive
    // loop is running further out. Failures are reported to the socket. A peer that turns out to
    // speak version 1 answers with messages, and this waits for those.
    [[nodiscard]] int Send();
    bool HasUnsentOutput() const { return !sender_.IsIdle(); }
    bool IsSendingFile() const { return sender_.HasUnsentFile(); }

    // --- What the socket tells. ---
    void OnDataIn(std::string_view bytes);
    void OnWritable();
    void OnClosed();
    // True between EndTransfer and the acknowledgement: the session then closes behind that.
    // Without it, the peer would repeat a message that the host has taken.
    bool PostponeClose() { return closesAfterAnswer_ = owesAnswer_; }

    // When the unfinished frame times out; kNever without one.
    std::uint64_t ReceiveDeadline() const { return receiveDeadline_; }
    void CheckReceiveTimeout();

    void Log(int level, const char* text);

private:
    // A running Send that waits for the answer to the message of that number.
    struct Waiter {
        std::uint64_t message;
        std::string controlId;
        std::optional<bool> positive;     // the acknowledgement
        std::optional<bool> answer = {};  // of version 1
    };
    class WaiterScope;

    int PrepareFrame(std::shared_ptr<MllpFrame>& frame);
    int TakeWhatCameBefore(MllpFrame& frame);
    bool OwesAnswer() const { return answered_ < givenUp_ && !answers_.IsVersion1(); }
    int ReportFileFailure(const MllpFrame::FileFault& fault);
    std::string DescribeSource(const MllpFrame& frame) const;
    int WaitUntilSent(const std::shared_ptr<MllpFrame>& frame, std::uint64_t serial);
    int WaitForAnswer(const Waiter& waiter, std::uint64_t serial);
    bool CanBeAnswered(const Waiter& waiter) const;
    int ReportNoAnswer();
    void GiveUp(const Waiter& waiter);
    void Forget(const Waiter& waiter);
    void NoteAnswer();
    int HandleFault(const MllpSender::Fault& fault);
    void CloseAfterFault(const MllpSender::Fault& fault);
    void RestartReceiveClock();

    void OnStartTransfer() override;
    void OnTransfer(std::int64_t messageBytes, std::string_view content) override;
    void OnEndTransfer() override;
    void OnAckIn(bool positive) override;
    void OnAckOut(int& positive) override { Raise(mllp_events::kAckOut, &positive); }
    bool WantsAcknowledgements() const override { return !answers_.IsVersion1(); }
    bool PostponesAcknowledgement(bool positive) override;
    void SendAcknowledgement(bool positive) override;
    void OnError(int code, const char* text) override;
    void OnLog(int level, const char* text) override { Log(level, text); }
    std::uint32_t CodePage() const override { return component_.GetCodePage(); }
    bool IsListening() const override {
        return socket_.IsAlive() && (owesAnswer_ || !closesAfterAnswer_);
    }

    template <class... Arguments>
    void RaiseEither(const EventType& client, const EventType& server, Arguments... arguments) {
        if (connection_ == nullptr) {
            component_.RaiseEvent(client, arguments...);
        } else {
            component_.RaiseEvent(server, connection_->Id(), arguments...);
        }
    }
    template <class... Arguments>
    void Raise(const MllpEvent& event, Arguments... arguments) {
        RaiseEither(event.client, event.server, arguments...);
    }

    const MllpSettings::Values& settings_;
    TcpSocket& socket_;
    DaemonConnection* connection_ = nullptr;  // the socket, on a server
    ObjectBase& component_;
    ByteString inputData_;
    ByteString inputFile_;
    MllpReceiver receiver_{settings_, *this};
    MllpSender sender_{socket_};
    std::uint64_t receiveDeadline_ = kNever;
    bool holdsReading_ = false;
    bool owesAnswer_ = false;
    bool closesAfterAnswer_ = false;
    bool isCut_ = false;       // in mid-frame, and about to be closed
    bool lostOutput_ = false;  // the last close has dropped records
    // Acknowledgements come in the order of the messages: those from `answered_` up to `asked_` are
    // owed, and nobody waits any more for one below `givenUp_`.
    std::uint64_t asked_ = 0;
    std::uint64_t answered_ = 0;
    std::uint64_t givenUp_ = 0;
    MllpAnswers answers_;
    bool isAnswer_ = false;         // the message that has just ended
    std::vector<bool> postponed_;   // our acknowledgements of answers
    std::vector<Waiter*> waiters_;  // of this connection, the outermost first
};
