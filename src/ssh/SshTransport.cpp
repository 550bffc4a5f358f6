/*
 * Runs an SSH session over a socket, from the first key exchange to the close. Received bytes go
 * from OnDataIn into the session; Dispatch acts on disconnects and global requests, passes channel
 * messages on, and stores the reply that SendAndWait has asked for. The other way, SendPacket
 * fills the session's output and Flush moves it to the socket. Event handlers may close the
 * connection or open another in the middle of a method, so several methods hold their own pointer
 * to the session or compare ConnectionSerial before they go on.
 */
#include "ssh/SshTransport.h"

#include <algorithm>

#include "runtime/SettingTable.h"
#include "ssh/SshEvents.h"

using namespace ssh_message;

namespace {

constexpr std::string_view kKeepAlive = "keepalive@openssh.com";
constexpr char kLostInKeyExchange[] = "Other end disconnected during key negotiation.";
// Channel data wait outside, so only the answers to a server that asks and never reads get here.
// Keepalives and their answers are smaller, and are no sign that the operation goes on.
constexpr std::size_t kLeastProgress = 512;
constexpr std::size_t kMostUnsent = 16 * 1024 * 1024;

}  // namespace

// Only these five settings go back to their defaults; log level, keepalives and the other fields
// of settings_ keep their values.
void SshTransport::Reset() {
    const SshSettings fresh;
    settings_.lists = fresh.lists;
    settings_.versionPattern = fresh.versionPattern;
    settings_.rekeyThresholdBytes = fresh.rekeyThresholdBytes;
    settings_.maxWindowSize = fresh.maxWindowSize;
    settings_.maxPacketSize = fresh.maxPacketSize;
}

// --- The life of a session ---

int SshTransport::StartTransport() {
    const auto session = std::make_shared<SshSession>(settings_, static_cast<SshListener&>(*this));
    session_ = session;
    nextChannelNumber_ = 0;
    if (!IsConnected()) {  // a handler of Connected has closed it
        session->Close();
        return ReportLoss(*session, kLostWhileWaiting);
    }
    SetWholeBlocks(true);
    // From here on NoteTransfer marks progress, and OnDataIn and WriteOutput call it only for what
    // counts, so keepalives alone do not prolong a stalled operation.
    SetBytesRestartClock(false);
    // We join packets ourselves; a request that the system held back would stall the pipeline.
    if (!Options().noDelay) {
        GetSocket().SetNoDelay(true);
    }
    if (session->Start() != 0) {
        return ReportLoss(*session, kLostWhileWaiting);
    }
    // Two waits give two texts: unless the session has recorded a failure, a loss before the
    // server's version gets the default one, a later loss that of the key negotiation.
    RETURN_IF_ERROR(Await([&] { return session->HasServerVersion(); }));
    return Await([&] { return session->IsKeyExchangeDone(); }, kLostInKeyExchange);
}

int SshTransport::Rekey() {
    if (!HasSession()) {
        return ReportFailure(kSshNotConnected);
    }
    if (!CanWait()) {
        return ReportFailure(kSshBusy);
    }
    const std::shared_ptr session = session_;
    NoteTransfer();
    if (session->StartKeyExchange() != 0) {
        EndIfFailed(session);
    }
    // The end of the session is part of the condition, since a session whose StartKeyExchange
    // failed may still report the previous exchange as done, and Rekey would return 0.
    return Await([&] { return session->IsKeyExchangeDone() && !session->IsOver(); },
                 kLostInKeyExchange);
}

int SshTransport::RequestService(std::string_view name) {
    Status({"Requesting service \"", name, "\"."});
    std::string reply;
    RETURN_IF_ERROR(
        SendAndWait(SshWriter(kServiceRequest).Text(name).View(), reply, {kServiceAccept}));
    Status({"Service request \"", name, "\" accepted."});
    return 0;
}

int SshTransport::Disconnect(std::uint32_t reason, std::string_view text) {
    Status({"Disconnecting: [", std::to_string(reason), "] ", text});
    int code = SendPacket(SshWriter(kDisconnect).U32(reason).Text(text).Text("").View());
    // A handler cannot wait, so there the message leaves only as far as the Flush below gets it
    // out. The close follows whatever the result.
    if (code == 0 && CanWait()) {
        code = Await([session = session_] { return session->UnsentSize() == 0; });
    }
    Flush();
    RequestClose({});
    return code;
}

void SshTransport::CloseFor(const Failure& reason) {
    // The reason is stored in the session, where the waiting operation finds it through
    // ReportLoss. A session that is already over keeps what it has.
    if (reason.code != 0 && HasSession()) {
        session_->Fail(reason);
    }
    Abort(0);
}

void SshTransport::CloseSocket(platform::CloseMode mode) {
    if (session_ != nullptr) {
        session_->Close();
    }
    // FreeChannel has to take the channel out of channels_ for this loop to end; the temporary
    // pointer keeps the object alive during that call.
    while (!channels_.empty()) {
        FreeChannel(*SshChannelPtr(channels_.back()));
    }
    SshSocket::CloseSocket(mode);
}

void SshTransport::EndIfFailed(const std::shared_ptr<SshSession>& session) {
    const SshFailure& failure = session->FirstFailure();
    if (failure.code == 0 || session != session_ || !IsSocketOpen()) {
        return;
    }
    // The handler of Error may close this connection and open another; the serial then differs,
    // and Abort must not hit the new one.
    const std::uint64_t serial = ConnectionSerial();
    FireError(failure.code, failure.text.c_str());
    if (serial == ConnectionSerial()) {
        Abort(ReportFailure(failure.code, failure.text));
    }
}

int SshTransport::ReportLoss(const SshSession& session, const char* lostText) {
    const SshFailure& failure = session.FirstFailure();
    return failure.code != 0 ? ReportFailure(failure.code, failure.text)
                             : ReportFailure(kSshDisconnected, lostText);
}

// --- Sending and waiting ---

int SshTransport::SendPacket(std::string_view head, std::string_view tail) {
    const std::shared_ptr session = session_;
    if (session == nullptr) {
        return ReportFailure(kSshNotConnected);
    }
    int code = kSshDisconnected;
    if (!session->IsOver()) {
        // Handlers called from this send see CanWait as false, so they cannot begin a wait inside
        // it; the old count returns at the end of the block.
        const ScopedValue counted(sends_, sends_ + 1);
        code = session->SendPacket(head, tail);
    }
    if (code == 0) {
        return 0;
    }
    // While bytes are received, OnDataIn calls EndIfFailed once ReceiveData has returned; closing
    // here would pull the connection away from under that call.
    if (!IsReceiving()) {
        EndIfFailed(session);
    }
    return ReportLoss(*session, kLostWhileWaiting);
}

// False while some is left. A failure of the socket is told by its close, behind what the server
// has still sent.
bool SshTransport::WriteOutput(SshSession& session) {
    // The socket may take only part, and the rest stays for the next Flush: with 600 of 1000 bytes
    // taken, this notes progress and returns false.
    const std::string_view output = session.Output();
    if (!output.empty() && !session.IsOver() && IsReadyToSend()) {
        std::size_t sent = 0;
        (void)SendOnce({&output, 1}, sent);
        session.Consume(sent);
        if (sent >= kLeastProgress) {
            NoteTransfer();
        }
    }
    return session.Output().empty();
}

void SshTransport::Flush() {
    const std::shared_ptr session = session_;
    // Each round lets the channels add packets and then writes; another follows only if both calls
    // return true. The &= runs WriteOutput even when DrainChannels returns false, so what is
    // already queued still goes out.
    for (bool more = HasSession(); more;) {
        more = DrainChannels();
        more &= WriteOutput(*session);
    }
    TellReadyChannels();
}

void SshTransport::OnSend() {
    Flush();
}

int SshTransport::BeginWait() {
    // A session that is over passes this check, so Await can report why it ended. Flush comes
    // before the wait because SendPacket only queues.
    if (session_ == nullptr) {
        return ReportFailure(kSshNotConnected);
    }
    if (!CanWait()) {
        return ReportFailure(kSshBusy);
    }
    Flush();
    return 0;
}

int SshTransport::SendAndWait(std::string_view payload, std::string& reply,
                              ExpectedTypes expected) {
    AwaitedReply awaited{expected};
    // Dispatch writes through awaited_, which points into this stack frame, so the guard clears it
    // on each way out. It is set before the packet is sent, so that no reply can come too early;
    // an empty payload means none has come.
    struct Scope {
        AwaitedReply*& slot;
        ~Scope() { slot = nullptr; }
    } const scope{awaited_ = &awaited};
    RETURN_IF_ERROR(SendPacket(payload));
    RETURN_IF_ERROR(Await([&] { return !awaited.payload.empty(); }));
    reply = std::move(awaited.payload);
    return 0;
}

// --- Receiving ---

void SshTransport::OnDataIn(std::string_view bytes, bool /*endOfLine*/) {
    const std::shared_ptr session = session_;
    if (!HasSession()) {
        return;
    }
    quietSinceTicks_ = platform::Ticks();
    missedKeepAlives_ = 0;
    // Until logon and key exchange are done, small packets are progress too. Later a batch of 511
    // bytes is not, unless Dispatch finds a channel message in it that counts.
    if (!session->IsAuthenticated() || !session->IsKeyExchangeDone() ||
        bytes.size() >= kLeastProgress) {
        NoteTransfer();
    }
    // A code that the session has not recorded itself is recorded here, as EndIfFailed and
    // ReportLoss look only at FirstFailure.
    if (const int code = session->ReceiveData(bytes); code != 0 && !session->IsOver()) {
        session->Fail(code, {});
    } else if (session->UnsentSize() > kMostUnsent) {
        session->Fail(kOutOfMemory);
    }
    EndIfFailed(session);
    Flush();
}

int SshTransport::Dispatch(std::string_view payload) {
    ByteReader reader(payload);
    const std::uint8_t type = reader.U8();
    if (type == kDisconnect) {
        return OnDisconnectMessage(reader);
    }
    if (type == kGlobalRequest) {
        return OnGlobalRequest(reader);
    }
    if (type >= kChannelOpen && type <= kChannelFailure && session_->IsAuthenticated()) {
        if (type != kChannelOpen && type != kChannelRequest) {  // some keepalives are such requests
            NoteTransfer();
        }
        return type == kChannelOpen ? OnChannelOpen(reader) : DispatchToChannel(payload);
    }
    // Only the first matching reply is kept until SendAndWait takes it; messages that nobody
    // awaits are dropped without an error.
    if (awaited_ != nullptr && awaited_->payload.empty() &&
        (awaited_->types.empty() || std::ranges::count(awaited_->types, type) > 0)) {
        awaited_->payload = payload;
    }
    return 0;
}

int SshTransport::OnDisconnectMessage(ByteReader& reader) {
    const std::uint64_t serial = ConnectionSerial();
    const std::uint32_t reason = reader.U32();
    Status({"Disconnected: [", std::to_string(reason), "] ", reader.Text()});
    if (serial == ConnectionSerial()) {
        Abort(0);
    }
    return 0;
}

int SshTransport::OnGlobalRequest(ByteReader& reader) {
    // The name must be read to reach the flag behind it, by which the server asks for an answer.
    reader.Text();  // we grant none, whatever its name
    return reader.Flag() ? SendPacket(SshWriter(kRequestFailure).View()) : 0;
}

// --- While idle ---

int SshTransport::DoEvents() {
    Flush();
    SshSocket::DoEvents();
    // Tested after the base class has run, as its handlers may have ended the session. A call from
    // inside a handler skips this part.
    if (HasSession() && session_->IsKeyExchangeDone() && session_->IsAuthenticated() && CanWait()) {
        if (const int code = SendKeepAlive(); code != 0) {
            FireError(code, DescribeResult(code).c_str());
        }
        CloseIdleChannels();
        Flush();
    }
    return 0;
}

int SshTransport::SendKeepAlive() {
    const std::uint64_t now = platform::Ticks();
    // With 30 seconds and the last sign of life at tick 5000, nothing is sent up to tick 35000.
    // Widening to 64 bits keeps the product from overflowing.
    const std::uint64_t interval = std::uint64_t{settings_.keepAliveSeconds} * 1000;
    if (interval == 0 || now <= quietSinceTicks_ + interval) {
        return 0;
    }
    quietSinceTicks_ = now;
    const auto most = static_cast<std::int32_t>(settings_.keepAliveCountMax);
    // The count is tested before it grows: with 5, five keepalives go out unanswered, and the
    // sixth silent interval closes the connection. A limit of 0 never counts.
    if (most > 0 && missedKeepAlives_++ >= most) {
        RequestClose({});
        return 0;
    }
    return SendPacket(SshWriter(kGlobalRequest).Text(kKeepAlive).Flag(true).View());
}

// --- Events ---

void SshTransport::OnStatus(const std::string& message) {
    Raise(kSshStatusEvent, message.c_str());
    OnLogLine(1, message);
}

void SshTransport::OnLogLine(int level, const std::string& text) {
    if (static_cast<std::uint32_t>(level) <= settings_.logLevel) {
        Raise(kLogEvent, level, text.c_str(), "Info");
    }
}

// --- Settings ---

template <std::uint32_t kLevelWhenOff>
int SshTransport::ConfigPacketLog(const ConfigSetting& request, ByteString& reply) {
    // kLevelWhenOff is the highest level that still reads as off. With 1, level 2 reads as on, and
    // False lowers it to 1, while 0 stays 0.
    bool on = settings_.logLevel > kLevelWhenOff;
    RETURN_IF_ERROR(ConfigValue(on, request, reply));
    if (!request.isQuery) {
        settings_.logLevel = on ? 3 : std::min(settings_.logLevel, kLevelWhenOff);
    }
    return 0;
}

int SshTransport::ConfigRenegotiate(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? Rekey() : ReportUnknownSetting(reply);
}

int SshTransport::ConfigHostAddress(const ConfigSetting& request, ByteString& reply) {
    return request.isQuery ? reply.AssignStr(GetRemoteAddressText()) : ReportUnknownSetting(reply);
}

const SettingTable& SshTransport::GetSettingTable() const {
    constexpr auto kSsh = &SshTransport::settings_;
    static constexpr SettingRow kRows[] = {
        FieldSetting<kSsh, &SshSettings::channelIdleSeconds>(
            "DefaultChannelIdleTimeout", "0",
            "Seconds without data after which a channel that the server has opened is closed"),
        FlagSetting<kSsh, &SshSettings::expectsRawSignature>(
            "ExpectRawSignature", "0",
            "The server's signature comes without the name of its format"),
        FieldSetting<kSsh, &SshSettings::failsOnBadVersion>(
            "FailOnBadSSHVersion", "True",
            "A version outside SSHVersionPattern fails the logon; else Error tells of it"),
        FlagSetting<kSsh, &SshSettings::ignoresInvalidPackets>(
            "IgnoreInvalidPackets", "0", "Drops messages for channels that do not exist"),
        FieldSetting<kSsh, &SshSettings::rekeyThresholdBytes>(
            "KeyRenegotiationThreshold", "1073741824",
            "Bytes in both directions after which the keys change; 0 leaves that to the count of "
            "packets"),
        FieldSetting<kSsh, &SshSettings::logLevel>(
            "LogLevel", "1",
            "What Log tells: 1 the status, 2 also algorithms and packets, 3 also their bytes"),
        FieldSetting<kSsh, &SshSettings::logsFileData>(
            "LogSFTPFileData", "False", "The log of level 3 shows the content of files too"),
        FunctionSetting<&SshTransport::ConfigPacketLog<1>>("LogSFTPPackets", "False",
                                                           "The same as LogSSHPackets"),
        FunctionSetting<&SshTransport::ConfigPacketLog<1>>(
            "LogSSHPackets", "False", "True sets LogLevel 3; False lowers it to at most 1"),
        FunctionSetting<&SshTransport::ConfigPacketLog<2>>(
            "LogSSHPacketsBytes", "False", "True sets LogLevel 3; False lowers it to at most 2"),
        FieldSetting<kSsh, &SshSettings::maxPacketSize>(
            "MaxPacketSize", "32768", "The most data in one packet that the server may send"),
        FieldSetting<kSsh, &SshSettings::maxWindowSize>(
            "MaxWindowSize", "1048576",
            "Bytes that the server may send before it must wait for us"),
        FlagSetting<kSsh, &SshSettings::openSshCompatible>("OpenSSHCompatible", "1", "Only stored"),
        FlagSetting<kSsh, &SshSettings::sendsEofBeforeClose>(
            "SendEOFBeforeCloseChannel", "1", "The end of data is sent before a channel's close"),
        FlagSetting<kSsh, &SshSettings::sendsKeysAfterRemote>(
            "SendLocalKeysAfterRemoteKeys", "0", "Our keys change only after the server's have"),
        FunctionSetting<&SshTransport::ConfigHostAddress>("SSHHostIP", kReadOnly,
                                                          "The address of the server"),
        FieldSetting<kSsh, &SshSettings::keepAliveCountMax>(
            "SSHKeepAliveCountMax", "5",
            "Unanswered keepalives after which the connection closes; 0 for never"),
        FieldSetting<kSsh, &SshSettings::keepAliveSeconds>(
            "SSHKeepAliveInterval", "0",
            "Seconds of silence after which DoEvents sends a keepalive; 0 for none"),
        FunctionSetting<&SshTransport::ConfigRenegotiate>("SSHKeyRenegotiate", kAction,
                                                          "Changes the keys now"),
        FieldSetting<kSsh, &SshSettings::versionPattern>(
            "SSHVersionPattern", SshSettings::kDefaultVersionPattern,
            "Patterns, separated by commas, of which the server's version must match one"),
        FlagSetting<kSsh, &SshSettings::bugCompatibleHmac>(
            "UseBugCompatibleHMAC", "0", "The keys of hmac-sha1 and hmac-sha1-96 have 16 bytes"),
    };
    // The qualified call reaches the base class's table; a virtual one would come back here while
    // kTable is still being initialised.
    static const SettingTable kTable{"SSH transport", kRows, &SshSocket::GetSettingTable()};
    return kTable;
}
