/*
 * Runs the SFTP protocol over one SSH channel. Connect opens the channel, starts the service and
 * agrees on a version, after which requests can be exchanged. SendRequest registers a request and
 * queues its bytes on the channel, OnChannelData feeds what arrives to requests_, and WaitResponse
 * waits until the two have met. Transact joins these steps for a single request and has
 * CheckAnswer sort the answer into success, an accepted status or a failure.
 */
#include "ssh/sftp/SftpClient.h"

#include "runtime/text/TextHelpers.h"
#include "ssh/sftp/SftpTexts.h"

using namespace sftp_message;

namespace {

constexpr char kInvalidResponse[] = "Received invalid response from server (";
// An upload in text mode repeats the server's line end for every line.
constexpr std::size_t kLongestLineEnd = 16;

}  // namespace

void SftpClient::Reset() {
    SshClient::Reset();
    // While the connection stands its version still applies, so it is kept.
    if (!IsConnected()) {
        version_ = 0;
    }
}

// --- The start of a session ---

int SftpClient::Connect() {
    // What is left of the last session goes before the new one starts. The version of 0 also
    // matters during the negotiation, where ReportStatus goes by it.
    version_ = 0;
    hasVersion_ = false;
    announcedEol_.clear();
    channel_.reset();
    requests_.Restart();
    RETURN_IF_ERROR(SshClient::Connect());
    RETURN_IF_ERROR(AbortAfterFailure(StartSubsystem()));
    return AbortAfterFailure(NegotiateVersion());
}

int SftpClient::StartSubsystem() {
    RETURN_IF_ERROR(OpenSessionChannel(channel_));
    const int code = StartChannelService(channel_, "subsystem", "sftp");
    // The fallback makes sense only if the server refused the subsystem. After an interruption or
    // the loss of the session there is nothing left to try it on.
    if (code == 0 || code == kInterrupted.code || !HasSession()) {
        return code;
    }
    Status({"Request for sftp subsystem failed; attempting fallback."});
    return StartChannelService(channel_, "shell", "");
}

int SftpClient::NegotiateVersion() {
    const auto offered = static_cast<std::uint32_t>(sftp_.protocolVersion);
    SftpAnswer answer;
    RETURN_IF_ERROR(
        Transact(SshWriter(kInit).U32(offered), {"FXP initialization", kVersion}, answer));
    // The lower version wins: 6 offered and 3 answered gives 3, and so does 3 offered and 6
    // answered.
    version_ = std::min(offered, answer.fields.U32());
    hasVersion_ = true;
    // Name and value pairs may follow the version. They are searched only above version 3 and only
    // up to the first newline entry; one that is too long is passed over and leaves announcedEol_
    // empty.
    while (version_ > 3 && !answer.fields.Rest().empty()) {
        const std::string_view name = answer.fields.Text();
        const std::string_view data = answer.fields.Text();
        if (name == "newline" && !answer.fields.HasFailed()) {
            if (data.size() <= kLongestLineEnd) {
                announcedEol_ = data;
            }
            break;
        }
    }
    Status({"Negotiated SFTP protocol draft version: ", std::to_string(version_)});
    return 0;
}

// --- The channel ---

int SftpClient::OnChannelData(SshChannel& channel, std::string_view bytes) {
    // Bytes of another channel are ignored. A length out of range ends the session, because the
    // start of the next packet can no longer be found.
    if (&channel != channel_.get() || requests_.Receive(bytes)) {
        return 0;
    }
    return FailSession(kSftpBadAnswer, {kInvalidResponse, "packet length out of range)."});
}

void SftpClient::OnChannelClosed(SshChannel& /*channel*/) {
    Abort(0);
}

// --- Requests and answers ---

SftpRequest SftpClient::SendRequest(std::string_view typeAndFields, std::string_view data) {
    const bool hasId = TypeOf(typeAndFields) != kInit;
    SftpRequest request = requests_.Add(hasId);
    newestId_ = request.Id();
    const std::string_view fields = typeAndFields.substr(1);
    char head[9];
    const std::size_t headSize = hasId ? 9 : 5;
    // The length does not count its own four bytes. With an id, 8 bytes of fields and no data it
    // is 9 - 4 + 8 = 13.
    StoreBig(head, static_cast<std::uint32_t>(headSize - 4 + fields.size() + data.size()));
    head[4] = typeAndFields.front();
    // Stored for an init packet too, where it lies beyond headSize and is not sent; head has room
    // for it in both cases.
    StoreBig(head + 5, request.Id());
    // The request is returned unanswered, and it is WaitResponse that reports the lost connection.
    if (channel_ == nullptr || !channel_->IsOpen()) {
        return request;
    }
    if (channel_->pending.Tail().AppendAll({{head, headSize}, fields, data}) != 0) {
        CloseFor(kOutOfMemory);  // half a request may be in the stream
    } else if (Ssh().logLevel > 1) {
        LogSftpPacket(JoinPieces({{head + 4, headSize - 4}, fields, data}), true);
    }
    return request;
}

void SftpClient::FlushIfWorthwhile() {
    constexpr std::size_t kWorthAWrite = 64 * 1024;
    // Small requests gather until 64 KiB are pending, which saves writes. The channel must exist,
    // as it is not checked here.
    if (channel_->pending.Size() >= kWorthAWrite) {
        Flush();
    }
}

int SftpClient::WaitResponse(const SftpRequest& request) {
    return AwaitAnswers([&] { return request.IsAnswered(); },
                        "Encountered error while waiting for packet: server disconnected.");
}

int SftpClient::ReportStrayAnswer() {
    return ReportFailure(
        kSftpBadAnswer, {kInvalidResponse, "expected response id ", std::to_string(newestId_),
                         "; received ", std::to_string(requests_.TakeStrayId().value_or(0)), ")."});
}

int SftpClient::CheckAnswer(SftpRequest request, const SftpExpectation& expected,
                            SftpAnswer& answer) {
    // The request moves into answer before the reader is set on its bytes, so fields stays valid
    // as long as answer keeps the request.
    answer.request = std::move(request);
    LogSftpPacket(answer.request.Answer(), false);
    answer.fields = ByteReader(answer.request.Answer());
    const std::uint8_t type = answer.fields.U8();
    answer.fields.Bytes(type == kVersion ? 0 : 4);
    answer.isStatus = type == kStatus;
    if (answer.isStatus) {
        const SftpStatus status = answer.status = static_cast<SftpStatus>(answer.fields.U32());
        RETURN_IF_ERROR(CheckFields(answer));
        // A status other than Ok ends here: the accepted one gives 0 and leaves it to the caller
        // to look at isStatus, others become a failure. Ok goes on to the type check and passes
        // only where a status was expected.
        if (status != SftpStatus::Ok) {
            return status == expected.accepted
                       ? 0
                       : ReportStatus(expected.operation, static_cast<std::uint32_t>(status),
                                      answer.fields);
        }
    }
    if (type == expected.type) {
        return 0;
    }
    return ReportFailure(
        kSftpBadAnswer, {kInvalidResponse, "expected response type ", std::to_string(expected.type),
                         "; received ", std::to_string(type), ")."});
}

int SftpClient::ReportStatus(const char* operation, std::uint32_t status, ByteReader& fields) {
    // The text of the server is read from version 3 on; below that, and before a version is
    // agreed, the description comes from the number. With the message "Failure" and status 4 the
    // text ends in "failed [4]: Failure.", with an empty one in "failed [4]."
    const std::string_view message = version_ >= 3 ? fields.Text() : DescribeSftpStatus(status);
    return ReportFailure(kSftpRefused,
                         {operation, " failed [", std::to_string(status), "]",
                          message.empty() ? "" : ": ", message, message.ends_with('.') ? "" : "."});
}

int SftpClient::CheckFields(const SftpAnswer& answer) {
    return answer.fields.HasFailed()
               ? ReportFailure(kSftpBadAnswer, {kInvalidResponse, "fields are missing)."})
               : 0;
}

int SftpClient::Transact(const SshWriter& request, const SftpExpectation& expected,
                         SftpAnswer& answer) {
    // Asked before anything is sent, so a refused call leaves no request behind whose answer
    // nobody awaits.
    if (!CanWait()) {
        return ReportFailure(kSshBusy);
    }
    NoteTransfer();
    SftpRequest sent = SendRequest(request.View());
    RETURN_IF_ERROR(WaitResponse(sent));
    return CheckAnswer(std::move(sent), expected, answer);
}

int SftpClient::Transact(const SshWriter& request, const SftpExpectation& expected) {
    SftpAnswer answer;
    return Transact(request, expected, answer);
}

void SftpClient::LogSftpPacket(std::string_view packet, bool outgoing) {
    const std::uint32_t level = Ssh().logLevel;
    if (level > 1) {
        const bool hasFileData = TypeOf(packet) == kWrite || TypeOf(packet) == kData;
        // Level 2 describes a packet and higher levels also dump it. Packets with file data are
        // dumped only if logsFileData is set as well. The packet must begin at its type byte,
        // without the length, which is why SendRequest passes head + 4.
        const bool dumps = level > 2 && (!hasFileData || Ssh().logsFileData);
        OnLogLine(static_cast<int>(level), DescribeSftpPacket(packet, outgoing, dumps));
    }
}
