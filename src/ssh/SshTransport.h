// Joins an SshSession to the socket, and holds the channels on it.
//
// Nothing waits while bytes are being received, since that loop is not entered twice: what arrives
// only changes state and adds output, and operations wait for that outside, in Await. Every failure
// in what arrives closes the connection, and is the result of the operation that waits.
#pragma once

#include <memory>
#include <vector>

#include "runtime/text/TextHelpers.h"
#include "ssh/SshSocket.h"
#include "ssh/channels/SshChannel.h"
#include "ssh/transport/SshSession.h"

class SshTransport : public SshSocket, protected SshListener {
public:
    using ExpectedTypes = std::initializer_list<std::uint8_t>;
    struct TerminalSize {
        std::uint32_t width = 0;
        std::uint32_t height = 0;
        bool inPixels = false;
    };

    // Restores the lists and sizes. An open connection stays as it is.
    virtual void Reset();
    SshSettings& Ssh() { return settings_; }

    // --- The session. ---

    bool HasSession() const { return session_ != nullptr && !session_->IsOver(); }
    // Of the last connection; there must have been one.
    const SshSession& Session() const { return *session_; }
    // False in the handlers of events that arise while packets are read or written.
    bool CanWait() const { return !IsReceiving() && sends_ == 0; }
    [[nodiscard]] int Rekey();
    [[nodiscard]] int RequestService(std::string_view name);
    // Lets channels open although the server has not said that the user is accepted.
    void AssumeAuthenticated() { session_->NoteAuthenticated(); }
    // Tells the server why, and closes.
    [[nodiscard]] int Disconnect(std::uint32_t reason, std::string_view text);
    // Also sends keepalives, and closes idle channels.
    int DoEvents() override;
    void Status(TextPieces message) { OnStatus(JoinPieces(message)); }

    // Adds the packet to the output, which leaves at the next Flush or Await.
    [[nodiscard]] int SendPacket(std::string_view head, std::string_view tail = {});
    // Gives the socket what it takes now, the pending output of the channels included.
    void Flush();
    // Sends, and reads until the condition holds. When the connection is lost before, the result is
    // its failure, or else 1001 with that text.
    template <class Condition>
    [[nodiscard]] int Await(Condition&& condition, const char* lostText = kLostWhileWaiting,
                            std::uint64_t wakeAt = kNever) {
        const std::shared_ptr session = session_;
        RETURN_IF_ERROR(BeginWait());
        RETURN_IF_ERROR(WaitUntil([&] { return condition() || session->IsOver(); }, wakeAt));
        return condition() ? 0 : ReportLoss(*session, lostText);
    }
    // Waits for a message of one of the types; without types, for any that nobody else handles.
    [[nodiscard]] int SendAndWait(std::string_view payload, std::string& reply,
                                  ExpectedTypes expected);

    // --- Channels. ---

    SshChannelPtr CreateChannel(std::string_view type);
    [[nodiscard]] int OpenChannel(const SshChannelPtr& channel, std::string_view extra = {});
    [[nodiscard]] int OpenSessionChannel(SshChannelPtr& channel);
    [[nodiscard]] int OpenDirectTcpipChannel(std::string_view host, std::uint32_t port,
                                             std::string_view originatorHost,
                                             std::uint32_t originatorPort, SshChannelPtr& channel);
    [[nodiscard]] int FindChannel(std::string_view id, SshChannelPtr& channel);
    bool ChannelCanSend(std::string_view id) const;
    // Behind its pending output.
    [[nodiscard]] int CloseChannel(SshChannelPtr channel);

    // "subsystem", "exec" or "shell".
    [[nodiscard]] int StartChannelService(SshChannelPtr channel, std::string_view request,
                                          std::string_view argument);
    [[nodiscard]] int RequestTerminal(SshChannelPtr channel, std::string_view type,
                                      TerminalSize size, std::string_view encodedModes);
    [[nodiscard]] int SendWindowChange(SshChannelPtr channel, TerminalSize size);

    // Takes all the bytes and never waits.
    [[nodiscard]] int WriteChannelBuffered(std::string_view id, std::string_view bytes);
    // Waits until the window has let all the bytes through.
    [[nodiscard]] int SendChannelData(SshChannelPtr channel, std::string_view bytes);
    // 10035 when only `sent` bytes were taken: OnChannelReady tells when to go on.
    [[nodiscard]] int SendChannelDataNonBlocking(SshChannelPtr channel, std::string_view bytes,
                                                 std::size_t& sent);
    // The first with a Timeout, else the second.
    [[nodiscard]] int SendToChannel(std::string_view id, std::string_view bytes, std::size_t& sent);

    const SettingTable& GetSettingTable() const override;

protected:
    static constexpr const char* kLostWhileWaiting =
        "Encountered error while waiting for packet: remote end disconnected.";

    // On the open socket: the versions and the first key exchange.
    [[nodiscard]] int StartTransport();
    // Keeps what is in the list and known; 1005 when that is nothing.
    template <class Row>
    [[nodiscard]] int SetAlgorithmList(std::string_view kind, std::string& list,
                                       std::string_view requested,
                                       const Row* (*find)(std::string_view));
    // The result of an operation that finds the connection gone.
    int ReportLoss(const SshSession& session, const char* lostText);
    // Ends the session from inside Dispatch.
    int FailSession(int code, TextPieces text) { return session_->Fail(code, text); }
    void CloseFor(const Failure& reason) override;
    void CloseSocket(platform::CloseMode mode) override;
    int Dispatch(std::string_view payload) override;
    void OnLogLine(int level, const std::string& text) override;

    // --- Notifications. They run while bytes are received, and must not wait. ---

    virtual bool AcceptsChannel(std::string_view /*id*/, std::string_view /*type*/,
                                std::string_view /*parameters*/) {
        return false;
    }
    virtual void OnChannelOpened(SshChannel& /*channel*/) {}
    virtual void OnChannelClosed(SshChannel& /*channel*/) {}
    virtual void OnChannelReady(SshChannel& /*channel*/) {}
    // A failure comes from FailSession.
    virtual int OnChannelData(SshChannel& /*channel*/, std::string_view /*bytes*/) { return 0; }
    virtual void OnChannelExtendedData(SshChannel& /*channel*/, std::uint32_t /*type*/,
                                       std::string_view /*bytes*/) {}
    virtual void OnChannelEof(SshChannel& /*channel*/) {}
    // Whether the request succeeds. The payload is the whole message.
    virtual bool OnChannelRequest(SshChannel& /*channel*/, std::string_view /*type*/,
                                  std::string_view /*payload*/) {
        return true;
    }
    virtual void OnChannelRequestAnswered(SshChannel& /*channel*/, std::string_view /*type*/,
                                          std::string_view /*payload*/) {}

private:
    struct AwaitedReply {
        std::vector<std::uint8_t> types;
        std::string payload{};
    };

    void OnDataIn(std::string_view bytes, bool endOfLine) override;
    void OnSend() override;
    void OnStatus(const std::string& message) override;
    void OnDebugLine(std::string_view text) override { WriteDebugLog(text); }
    void OnWarning(int code, const std::string& text) override { FireError(code, text.c_str()); }
    int BeginWait();
    void EndIfFailed(const std::shared_ptr<SshSession>& session);
    bool WriteOutput(SshSession& session);
    int OnDisconnectMessage(ByteReader& reader);
    int OnGlobalRequest(ByteReader& reader);
    int SendKeepAlive();

    // channels/SshTransportChannels.cpp
    SshChannelPtr AddChannel(std::string_view type);
    void FreeChannel(SshChannel& channel);
    int OnChannelOpen(ByteReader& reader);
    int DispatchToChannel(std::string_view payload);
    int OnOpenAnswer(const SshChannelPtr& channel, bool isConfirmed, ByteReader& reader);
    int ReceiveChannelData(SshChannel& channel, std::string_view bytes);
    int DeliverLastBlock(SshChannel& channel);
    int AnswerChannelRequest(SshChannel& channel, std::string_view payload, ByteReader& reader);
    int OnChannelClose(SshChannel& channel);
    int UseLocalWindow(SshChannel& channel, std::size_t count);
    int RunChannelRequest(SshChannel& channel, std::string_view type, std::string_view fields,
                          bool& succeeded);
    int SendClose(SshChannel& channel);
    bool TakesChannelData(const SshChannel& channel) const;
    int SendChunk(SshChannel& channel, std::string_view bytes, std::size_t& count);
    bool DrainChannels();
    void TellReadyChannels();
    void CloseIdleChannels();

    template <std::uint32_t kLevelWhenOff>
    int ConfigPacketLog(const ConfigSetting& request, ByteString& reply);
    int ConfigRenegotiate(const ConfigSetting& request, ByteString& reply);
    int ConfigHostAddress(const ConfigSetting& request, ByteString& reply);

    SshSettings settings_;
    std::shared_ptr<SshSession> session_;
    std::vector<SshChannelPtr> channels_;
    std::uint32_t nextChannelNumber_ = 0;
    AwaitedReply* awaited_ = nullptr;
    int sends_ = 0;
    std::uint64_t quietSinceTicks_ = 0;
    std::int32_t missedKeepAlives_ = 0;
};

template <class Row>
int SshTransport::SetAlgorithmList(std::string_view kind, std::string& list,
                                   std::string_view requested,
                                   const Row* (*find)(std::string_view)) {
    std::string known;
    for (const std::string_view name : SplitList(requested)) {
        if (find(name) != nullptr) {
            known.append(known.empty() ? "" : ",") += name;
        }
    }
    if (!known.empty()) {
        list = known;
    } else if (!requested.empty()) {
        return ReportFailure(
            kSshNoAlgorithm,
            {"No known ", kind, " algorithms found in algorithm list \"", requested, "\"."});
    }
    return 0;
}
