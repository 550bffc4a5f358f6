// The connection layer (RFC 4254): opening, requests, data with its windows, and closing.
#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "ssh/SshTransport.h"

using namespace ssh_message;

namespace {

constexpr Failure kNotOpened{1020, "Could not open channel."};
constexpr Failure kNoSuchChannel{1021, "Invalid channel id."};
constexpr Failure kStrayMessage{1023, "Received channel message with an invalid channel id."};
constexpr int kRequestRefused = 1033;
constexpr char kLostWhileSending[] =
    "Cannot send channel data: remote end disconnected before adjusting window.";

// Channels that the server opens start with this window of 1 MiB. OnChannelOpen writes it both
// into the channel and into the answer, and the two must agree.
constexpr std::uint32_t kAcceptedWindow = 0x100000;
constexpr std::uint32_t kAcceptedMaxPacket = 16384;
// Room kept in each packet for what surrounds the data: a peer that takes packets of 32768 bytes
// gets at most 32720 bytes of data in one.
constexpr std::uint32_t kChunkOverhead = 48;
constexpr std::size_t kLargestChunk = 128 * 1024;  // whatever the server would take
// So much is encrypted before the socket gets it; the server works while we make the next part.
constexpr std::size_t kOutputBatch = 64 * 1024;

SshWriter MessageFor(std::uint8_t type, const SshChannel& channel) {
    SshWriter message(type);
    message.U32(channel.remoteNumber);
    return message;
}

void WriteSize(SshTransport::TerminalSize size, SshWriter& fields) {
    // Two pairs go out, first characters and then pixels, and the pair in the other unit is 0. A
    // size of 80 by 24 gives 80, 24, 0, 0 in characters and 0, 0, 80, 24 in pixels.
    for (const bool pixels : {false, true}) {
        const bool counts = pixels == size.inPixels;
        fields.U32(counts ? size.width : 0).U32(counts ? size.height : 0);
    }
}

}  // namespace

// --- The list ---

SshChannelPtr SshTransport::AddChannel(std::string_view type) {
    // The counter gives the number that the server uses to address the channel, and its decimal
    // text is the id that hosts use. FindChannel searches by the id, DispatchToChannel by the
    // number.
    const auto channel = std::make_shared<SshChannel>();
    channel->type = type;
    channel->localNumber = nextChannelNumber_++;
    channel->id = std::to_string(channel->localNumber);
    channel->localWindow = settings_.maxWindowSize;
    // With 0 a server may send empty packets for ever.
    channel->localMaxPacket = std::max(settings_.maxPacketSize, 1U);
    return channels_.emplace_back(channel);
}

SshChannelPtr SshTransport::CreateChannel(std::string_view type) {
    // Comes before AddChannel, which takes the number named here and moves the counter on.
    Status(
        {"Attempting to open \"", type, "\" channel [", std::to_string(nextChannelNumber_), "]."});
    return AddChannel(type);
}

// The caller holds a pointer of its own.
void SshTransport::FreeChannel(SshChannel& channel) {
    // Code that waits on the channel, such as OpenChannel, still holds its pointer after the list
    // has let go, and learns from this flag that the channel is gone.
    channel.freed = true;
    std::erase_if(channels_, [&](const SshChannelPtr& each) { return each.get() == &channel; });
}

int SshTransport::FindChannel(std::string_view id, SshChannelPtr& channel) {
    // An unknown id leaves null in the result as well as reporting the failure, so no older
    // pointer of the caller stays in it.
    const auto found = std::ranges::find(channels_, id, &SshChannel::id);
    channel = found == channels_.end() ? nullptr : *found;
    return channel == nullptr ? ReportFailure(kNoSuchChannel) : 0;
}

bool SshTransport::ChannelCanSend(std::string_view id) const {
    const auto found = std::ranges::find(channels_, id, &SshChannel::id);
    return found != channels_.end() && (*found)->IsOpen() && !(*found)->eofSent;
}

// --- Opening ---

int SshTransport::OpenChannel(const SshChannelPtr& channel, std::string_view extra) {
    // CreateChannel has already put the channel into the list, so it must be taken out again when
    // there is nothing to send the message through.
    if (!HasSession()) {
        FreeChannel(*channel);
        return session_ == nullptr ? ReportFailure(kSshNotConnected)
                                   : ReportLoss(*session_, kSshNotConnected.text);
    }
    SshWriter message(kChannelOpen);
    message.Text(channel->type).U32(channel->localNumber);
    message.U32(static_cast<std::uint32_t>(channel->localWindow)).U32(channel->localMaxPacket);
    // The fields that belong to one type of channel follow the four common ones, so they come in
    // ready-made as the second part of the packet.
    RETURN_IF_ERROR(SendPacket(message.View(), extra));
    // A refusal shows as a freed channel while the session still lives. Without the HasSession()
    // test, a channel freed because the session was lost would be reported as refused by the
    // server.
    RETURN_IF_ERROR(Await([&] { return channel->confirmed || (channel->freed && HasSession()); }));
    return channel->confirmed ? 0 : ReportFailure(kNotOpened);
}

int SshTransport::OpenSessionChannel(SshChannelPtr& channel) {
    channel = CreateChannel("session");
    // The copy keeps the channel alive through the wait, even if a handler changes the caller's
    // variable meanwhile.
    return OpenChannel(SshChannelPtr(channel));
}

int SshTransport::OpenDirectTcpipChannel(std::string_view host, std::uint32_t port,
                                         std::string_view originatorHost,
                                         std::uint32_t originatorPort, SshChannelPtr& channel) {
    // Made without a message type, since OpenChannel appends these fields to a message that
    // already has one.
    SshWriter extra;
    extra.Text(host).U32(port).Text(originatorHost).U32(originatorPort);
    channel = CreateChannel("direct-tcpip");
    return OpenChannel(SshChannelPtr(channel), extra.View());
}

int SshTransport::OnOpenAnswer(const SshChannelPtr& channel, bool isConfirmed, ByteReader& reader) {
    // A second answer must not replace the number and window of a channel in use, so it is passed
    // over.
    if (channel->confirmed) {
        return 0;
    }
    if (!isConfirmed) {
        // The flag set here ends the wait in OpenChannel, which then reports the refusal; the
        // reason that the server sent is not read.
        FreeChannel(*channel);
        return 0;
    }
    channel->remoteNumber = reader.U32();
    channel->remoteWindow = reader.U32();
    channel->remoteMaxPacket = reader.U32();
    if (reader.HasFailed()) {
        return session_->Fail(kSshShortMessage);
    }
    // Set once all three numbers have been read and before the handlers run. It ends the wait in
    // OpenChannel and makes DispatchToChannel let the other messages through.
    channel->confirmed = true;
    Status({"Successfully opened \"", channel->type, "\" channel [", channel->id, "]."});
    OnChannelOpened(*channel);
    OnChannelReady(*channel);
    return 0;
}

int SshTransport::OnChannelOpen(ByteReader& reader) {
    const std::string_view type = reader.Text();
    const std::uint32_t sender = reader.U32();
    const std::uint32_t window = reader.U32();
    const std::uint32_t maxPacket = reader.U32();
    if (reader.HasFailed()) {
        return session_->Fail(kSshShortMessage);
    }
    // The handler may end the session or put another in its place. This pointer keeps the old one
    // alive, so that it can still be asked whether it is over.
    const std::shared_ptr session = session_;
    // The host hears the id that the channel will have if it is accepted; neither the channel nor
    // its number is taken yet.
    const bool accepts = AcceptsChannel(std::to_string(nextChannelNumber_), type, reader.Rest());
    if (session->IsOver()) {
        return 0;
    }
    if (!accepts) {
        constexpr std::uint32_t kConnectFailed = 2;
        SshWriter refusal(kChannelOpenFailure);
        refusal.U32(sender).U32(kConnectFailed).Text("Connection denied by software.").Text("");
        return SendPacket(refusal.View());
    }
    const SshChannelPtr channel = AddChannel(type);
    channel->remoteNumber = sender;
    channel->remoteWindow = window;
    channel->remoteMaxPacket = maxPacket;
    // Replaces what AddChannel took from the settings, since the answer below promises these
    // values.
    channel->localWindow = kAcceptedWindow;
    channel->localMaxPacket = kAcceptedMaxPacket;
    channel->idleSeconds = settings_.channelIdleSeconds;
    channel->lastUseTicks = platform::Ticks();
    // The server's opening message already brought its number and limits, so there is no answer to
    // wait for.
    channel->confirmed = true;
    SshWriter answer = MessageFor(kChannelOpenConfirmation, *channel);
    answer.U32(channel->localNumber).U32(kAcceptedWindow).U32(kAcceptedMaxPacket);
    RETURN_IF_ERROR(SendPacket(answer.View()));
    // The handlers may send data, so they run after the confirmation, from which the server learns
    // our number for the channel.
    OnChannelOpened(*channel);
    OnChannelReady(*channel);
    return 0;
}

// --- Our requests ---

int SshTransport::RunChannelRequest(SshChannel& channel, std::string_view type,
                                    std::string_view fields, bool& succeeded) {
    // Answers carry no number of their own and are matched by counting: the third request waits
    // until requestsAnswered reaches 3.
    const std::uint64_t number = ++channel.requestsSent;  // first: a handler may take the answer in
    if (channel.IsOpen()) {
        RETURN_IF_ERROR(
            SendPacket(MessageFor(kChannelRequest, channel).Text(type).Flag(true).View(), fields));
    }
    // Also ends when the channel closes before the answer. The result is then 0 with `succeeded`
    // false, so callers have to look at both.
    RETURN_IF_ERROR(Await(
        [&] { return channel.requestsAnswered >= number || (!channel.IsOpen() && HasSession()); }));
    succeeded = channel.requestsAnswered >= number && channel.lastRequestSucceeded;
    return 0;
}

int SshTransport::StartChannelService(SshChannelPtr channel, std::string_view request,
                                      std::string_view argument) {
    // For messages alone: "subsystem" with "sftp" reads as "sftp subsystem", while "exec" shows
    // just the word and not its command.
    const std::string name = request == "subsystem" && !argument.empty()
                                 ? JoinPieces({argument, " subsystem"})
                                 : std::string(request);
    Status({"Attempting to start service \"", name, "\" on channel [", channel->id, "]."});
    SshWriter fields;
    // A request without an argument, such as "shell", must not carry an empty string in its place.
    if (!argument.empty()) {
        fields.Text(argument);
    }
    bool succeeded = false;
    RETURN_IF_ERROR(RunChannelRequest(*channel, request, fields.View(), succeeded));
    if (!succeeded) {
        return ReportFailure(kRequestRefused,
                             {"Channel request failed: could not start \"", name, "\"."});
    }
    Status({"Successfully started service \"", name, "\" on channel [", channel->id, "]."});
    return 0;
}

int SshTransport::RequestTerminal(SshChannelPtr channel, std::string_view type, TerminalSize size,
                                  std::string_view encodedModes) {
    const std::string what = JoinPieces({type, " terminal for channel [", channel->id, "]."});
    SshWriter fields;
    WriteSize(size, fields.Text(type));
    fields.Text(encodedModes);
    Status({"Attempting to open ", what});
    bool succeeded = false;
    RETURN_IF_ERROR(RunChannelRequest(*channel, "pty-req", fields.View(), succeeded));
    if (!succeeded) {
        return ReportFailure(kRequestRefused, {"Could not open ", what});
    }
    Status({"Succesfully opened ", what});  // the spelling stays: hosts may compare the text
    return 0;
}

int SshTransport::SendWindowChange(SshChannelPtr channel, TerminalSize size) {
    const std::string what = JoinPieces({"terminal size for channel [", channel->id, "]."});
    Status({"Attempting to update ", what});
    if (!channel->IsOpen()) {
        return ReportFailure(kNoSuchChannel);
    }
    SshWriter message = MessageFor(kChannelRequest, *channel);
    // Asks for no reply, so it goes past RunChannelRequest and leaves requestsSent alone. Counting
    // it would make later requests wait for an answer that does not come.
    WriteSize(size, message.Text("window-change").Flag(false));
    RETURN_IF_ERROR(SendPacket(message.View()));
    Flush();
    Status({"Succesfully updated ", what});
    return 0;
}

// --- Sending data ---

bool SshTransport::TakesChannelData(const SshChannel& channel) const {
    // Both loops that call SendChunk ask this before each chunk. Data waits while the window is
    // used up, during a key exchange, and while 64 KiB or more are still unsent; DrainChannels and
    // TellReadyChannels go on from there.
    return channel.IsOpen() && channel.remoteWindow > 0 && HasSession() && sends_ == 0 &&
           session_->IsKeyExchangeDone() && session_->UnsentSize() < kOutputBatch;
}

// As much of the bytes as one message takes.
int SshTransport::SendChunk(SshChannel& channel, std::string_view bytes, std::size_t& count) {
    // A peer's limit of 48 or less leaves no room for data and would wrap around in the
    // subtraction below. Our own setting then takes its place, raised to at least 49 so that a
    // chunk holds one byte or more.
    const std::uint32_t maxPacket = channel.remoteMaxPacket > kChunkOverhead
                                        ? channel.remoteMaxPacket
                                        : std::max(settings_.maxPacketSize, kChunkOverhead + 1);
    // The smallest limit wins: of 100000 bytes, with packets of 32768 and a window of 20000, this
    // takes 20000 and leaves the window at 0. Callers must make sure that neither the bytes nor
    // the window are empty, or the count is 0.
    count = std::min<std::size_t>(
        {bytes.size(), maxPacket - kChunkOverhead, kLargestChunk, channel.remoteWindow});
    channel.remoteWindow -= count;
    channel.lastUseTicks = channel.idleSeconds > 0 ? platform::Ticks() : 0;
    // Type, channel number and length make up 1 + 4 + 4 bytes. The data goes along as a second
    // part, so it need not be copied into a message here.
    char head[9] = {kChannelData};
    StoreBig(head + 1, channel.remoteNumber);
    StoreBig(head + 5, static_cast<std::uint32_t>(count));
    return SendPacket({head, sizeof head}, bytes.substr(0, count));
}

// Whether it has made packets. A failure has ended the session, which tells of it. The loops over
// the channels count, since handlers change the list.
bool SshTransport::DrainChannels() {
    bool hasSent = false;
    for (std::size_t i = 0; i < channels_.size(); ++i) {
        // The copy keeps the channel alive if it is freed and leaves the list while its packets
        // are sent.
        const SshChannelPtr channel = channels_[i];
        std::size_t count = 0;
        while (!channel->pending.IsEmpty() && TakesChannelData(*channel) &&
               SendChunk(*channel, channel->pending.View(), count) == 0) {
            // Bytes leave the buffer after their packet has been made, so a failed send does not
            // remove them.
            channel->pending.Consume(count);
            hasSent = true;
        }
        // Carries out what CloseChannel has put off: the close goes out once the channel is open
        // and its last pending byte has been sent.
        if (channel->closePending && channel->IsOpen() && channel->pending.IsEmpty()) {
            hasSent |= SendClose(*channel) == 0;
        }
    }
    return hasSent;
}

void SshTransport::TellReadyChannels() {
    for (std::size_t i = 0; i < channels_.size(); ++i) {
        if (channels_[i]->blocked && channels_[i]->pending.IsEmpty() &&
            TakesChannelData(*channels_[i])) {
            // Cleared before the call, because the handler may send until it is blocked again.
            // Clearing it afterwards would lose that new mark, and with it the next call.
            channels_[i]->blocked = false;
            OnChannelReady(*SshChannelPtr(channels_[i]));
        }
    }
}

int SshTransport::WriteChannelBuffered(std::string_view id, std::string_view bytes) {
    SshChannelPtr channel;
    RETURN_IF_ERROR(FindChannel(id, channel));
    // A channel that still waits for its confirmation passes this test; its bytes stay in
    // `pending` until DrainChannels may send them.
    if (channel->closeSent) {
        return ReportFailure(kSshDisconnected, kLostWhileSending);
    }
    RETURN_IF_ERROR(channel->pending.Append(bytes));
    Flush();
    return 0;
}

int SshTransport::SendChannelData(SshChannelPtr channel, std::string_view bytes) {
    RETURN_IF_ERROR(channel->pending.Append(bytes));
    // Waits for the whole buffer, so bytes left by earlier calls go out first and in order. If the
    // channel closes meanwhile, an empty buffer still counts as success.
    RETURN_IF_ERROR(
        Await([&] { return channel->pending.IsEmpty() || (!channel->IsOpen() && HasSession()); },
              kLostWhileSending));
    return channel->pending.IsEmpty() ? 0 : ReportFailure(kSshDisconnected, kLostWhileSending);
}

int SshTransport::SendChannelDataNonBlocking(SshChannelPtr channel, std::string_view bytes,
                                             std::size_t& sent) {
    sent = 0;
    // New bytes must not overtake pending ones. A channel once blocked also stays so until
    // TellReadyChannels clears the mark, even if the window has opened by now.
    const bool wasBlocked = channel->blocked || !channel->pending.IsEmpty();
    while (!wasBlocked && sent < bytes.size() && TakesChannelData(*channel)) {
        std::size_t count = 0;
        RETURN_IF_ERROR(SendChunk(*channel, bytes.substr(sent), count));
        sent += count;
        Flush();
    }
    // Also the way out for empty input, which succeeds even on a blocked channel.
    if (sent == bytes.size()) {
        return 0;
    }
    if (!channel->IsOpen()) {
        return ReportFailure(kSshDisconnected, kLostWhileSending);
    }
    // Part of the bytes may have gone, and the host has to repeat the rest. With 1000 bytes and a
    // window of 400, `sent` is 400, the window is 0, and the call reports that it would block.
    channel->blocked = true;
    const char* why = "The channel is blocked.";
    if (!wasBlocked && !session_->IsKeyExchangeDone()) {
        why = "The channel key-reexchange is started.";
    } else if (!wasBlocked && channel->remoteWindow == 0) {
        why = "The channel's remote window is 0.";
    }
    return ReportFailure(kWouldBlock, {why, " Please try to send later."});
}

int SshTransport::SendToChannel(std::string_view id, std::string_view bytes, std::size_t& sent) {
    sent = 0;
    SshChannelPtr channel;
    RETURN_IF_ERROR(FindChannel(id, channel));
    // A timeout of 0 chooses sending without waiting, where `sent` may be a part. Otherwise it is
    // all or nothing: on failure `sent` stays 0, even if some bytes have gone out.
    if (GetTimeout() == 0) {
        return SendChannelDataNonBlocking(channel, bytes, sent);
    }
    NoteTransfer();
    RETURN_IF_ERROR(SendChannelData(channel, bytes));
    sent = bytes.size();
    return 0;
}

// --- Receiving ---

int SshTransport::DispatchToChannel(std::string_view payload) {
    ByteReader reader(payload);
    const std::uint8_t type = reader.U8();
    const auto found = std::ranges::find(channels_, reader.U32(), &SshChannel::localNumber);
    const bool isOpenAnswer = type == kChannelOpenConfirmation || type == kChannelOpenFailure;
    // Until a channel is confirmed, just the two answers to its opening may reach it. Everything
    // else counts as stray and ends in a failure, or is dropped if the settings say so.
    if (reader.HasFailed() || found == channels_.end() || !((*found)->confirmed || isOpenAnswer)) {
        return settings_.ignoresInvalidPackets ? 0 : session_->Fail(kStrayMessage);
    }
    const SshChannelPtr channel = *found;
    if (isOpenAnswer) {
        return OnOpenAnswer(channel, type == kChannelOpenConfirmation, reader);
    }
    switch (type) {
        case kChannelWindowAdjust:
            channel->remoteWindow += reader.U32();
            return 0;
        case kChannelData:
        case kChannelExtendedData: {
            const std::uint32_t dataType = type == kChannelData ? 0 : reader.U32();
            const std::string_view bytes = reader.Text();
            // Both kinds of data use up the same window. It is counted before the handler runs, so
            // a slow handler does not hold back the adjustment.
            RETURN_IF_ERROR(reader.HasFailed() ? session_->Fail(kSshShortMessage)
                                               : UseLocalWindow(*channel, bytes.size()));
            if (type == kChannelData) {
                return ReceiveChannelData(*channel, bytes);
            }
            OnChannelExtendedData(*channel, dataType, bytes);
            return 0;
        }
        case kChannelEof:
            // The bytes of an unfinished block must reach the host before it hears of the end.
            RETURN_IF_ERROR(DeliverLastBlock(*channel));
            Status({"Reached end of data channel [", channel->id, "]."});
            OnChannelEof(*channel);
            return 0;
        case kChannelClose:
            return OnChannelClose(*channel);
        case kChannelRequest:
            return AnswerChannelRequest(*channel, payload, reader);
        default:
            // Answers to our requests end up here. One that no request waits for is dropped, which
            // keeps requestsAnswered from running ahead of requestsSent and satisfying a later
            // request too early.
            if (channel->requestsAnswered < channel->requestsSent) {
                ++channel->requestsAnswered;
                channel->lastRequestSucceeded = type == kChannelSuccess;
            }
            return 0;
    }
}

// Opens the window again when half of it is used up: some servers, once they have nothing left of
// it, wait without reading.
int SshTransport::UseLocalWindow(SshChannel& channel, std::size_t count) {
    channel.localWindow -= static_cast<std::int64_t>(count);
    if (channel.localWindow > settings_.maxWindowSize / 2 || !channel.IsOpen()) {
        return 0;
    }
    // Fills the window up to the full setting: with a setting of 1000000 and 400000 left, the
    // server gets 600000 more. The cap is what the 32-bit field of the message can hold.
    const std::int64_t amount =
        std::min<std::int64_t>(settings_.maxWindowSize - channel.localWindow, UINT32_MAX);
    channel.localWindow += amount;
    return SendPacket(
        MessageFor(kChannelWindowAdjust, channel).U32(static_cast<std::uint32_t>(amount)).View());
}

int SshTransport::ReceiveChannelData(SshChannel& channel, std::string_view bytes) {
    channel.lastUseTicks = channel.idleSeconds > 0 ? platform::Ticks() : 0;
    // A handler may free the channel between two blocks; the rest of the bytes is then dropped.
    while (!bytes.empty() && !channel.freed) {
        const std::size_t size = channel.receiveBlockSize;
        if (size == 0 && channel.received.empty()) {
            return OnChannelData(channel, bytes);
        }
        // The room left in the block. With blocks of 4, 3 bytes held and 6 arriving, 1 completes
        // the first block, 4 make the second and 1 stays. If the host has lowered the size below
        // what is held, the room is 0 and the held bytes go out first.
        const std::size_t count = size - std::min(size, channel.received.size());
        channel.received += bytes.substr(0, count);
        bytes.remove_prefix(std::min(count, bytes.size()));
        if (channel.received.size() >= size) {
            // The buffer is emptied before the handler gets the block, so the handler finds it
            // ready for new bytes.
            RETURN_IF_ERROR(OnChannelData(channel, std::exchange(channel.received, {})));
        }
    }
    return 0;
}

// It will never be full.
int SshTransport::DeliverLastBlock(SshChannel& channel) {
    return channel.received.empty() ? 0
                                    : OnChannelData(channel, std::exchange(channel.received, {}));
}

int SshTransport::AnswerChannelRequest(SshChannel& channel, std::string_view payload,
                                       ByteReader& reader) {
    const std::string_view type = reader.Text();
    const bool wantsReply = reader.Flag();
    if (reader.HasFailed()) {
        return session_->Fail(kSshShortMessage);
    }
    // Keep-alive requests are answered with success without asking the host or telling it
    // afterwards.
    const bool isKeepAlive = type == "keepalive@openssh.com";
    const bool succeeds = isKeepAlive || OnChannelRequest(channel, type, payload);
    // Asked after the handler has run, since it may have closed the channel.
    if (wantsReply && channel.IsOpen()) {
        RETURN_IF_ERROR(
            SendPacket(MessageFor(succeeds ? kChannelSuccess : kChannelFailure, channel).View()));
    }
    // Comes after the reply, so what the host sends from this handler reaches the server behind
    // it. It also runs when no reply was wanted.
    if (succeeds && !isKeepAlive) {
        OnChannelRequestAnswered(channel, type, payload);
    }
    return 0;
}

// --- Closing ---

int SshTransport::CloseChannel(SshChannelPtr channel) {
    // Closing now would cut off pending bytes, or name a channel that the server has not
    // confirmed. DrainChannels closes it later.
    if (!channel->IsOpen() || !channel->pending.IsEmpty()) {
        channel->closePending = true;
        return 0;
    }
    RETURN_IF_ERROR(SendClose(*channel));
    Flush();
    return 0;
}

int SshTransport::SendClose(SshChannel& channel) {
    // Set before anything is sent, so that code running during the send already sees the channel
    // as closing. The exchange below does the same for the EOF, which goes out once.
    channel.closeSent = true;
    if (settings_.sendsEofBeforeClose && !std::exchange(channel.eofSent, true)) {
        RETURN_IF_ERROR(SendPacket(MessageFor(kChannelEof, channel).View()));
    }
    // The channel may have been freed while the EOF was sent, and then there is nothing left to
    // close.
    return channel.freed ? 0 : SendPacket(MessageFor(kChannelClose, channel).View());
}

int SshTransport::OnChannelClose(SshChannel& channel) {
    // The server's close needs ours in return, unless it has gone already. Then come the
    // unfinished block and the event, and the channel leaves the list last, so handlers can still
    // find it by its id.
    RETURN_IF_ERROR(channel.IsOpen() ? SendClose(channel) : 0);
    Flush();
    RETURN_IF_ERROR(DeliverLastBlock(channel));
    Status({"SSH channel [", channel.id, "] closed."});
    if (!channel.freed) {
        OnChannelClosed(channel);
    }
    FreeChannel(channel);
    return 0;
}

void SshTransport::CloseIdleChannels() {
    for (std::size_t i = 0; i < channels_.size(); ++i) {
        const SshChannelPtr channel = channels_[i];
        // Widened before the multiplication, so that long times do not overflow; 300 seconds give
        // 300000. A time of 0 turns the check off.
        const std::uint64_t idleMillis = std::uint64_t{channel->idleSeconds} * 1000;
        if (idleMillis > 0 && channel->IsOpen() &&
            platform::Ticks() > channel->lastUseTicks + idleMillis) {
            if (const int code = SendClose(*channel); code != 0) {
                // There is no caller to return the code to, so the host gets it as an event.
                FireError(code, DescribeResult(code).c_str());
            }
        }
    }
}
