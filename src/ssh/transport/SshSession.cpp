/*
 * Drives one SSH connection from the bytes handed in to the bytes queued for output. The server's
 * version line comes first and starts the first key exchange. ReceiveData then cuts the bytes into
 * packets, and OnPacket gives key exchange messages to keyExchange_, handles a few others itself
 * and passes the rest to the listener. SendPacket writes payloads at once or parks them in held_
 * while keys change. Listener calls may re-enter the session, so several conditions are tested
 * again after them.
 */
#include "ssh/transport/SshSession.h"

#include <algorithm>

#include "runtime/text/TextHelpers.h"
#include "ssh/transport/SshPacketLog.h"

using namespace ssh_message;

int SshSession::Fail(int code, TextPieces text) {
    // A later failure, or one after Close, returns its own code but leaves failure_ as it is.
    return failure_.code != 0 || isClosed_ ? code : failure_.Set(code, JoinPieces(text));
}

// --- Versions ---

int SshSession::Start() {
    clientVersion_ = settings_.clientVersion;
    RETURN_IF_ERROR(writer_.WriteLine(clientVersion_) == 0 ? 0 : Fail(writer_.LastFailure()));
    Status({"Sending local version: \"", clientVersion_, "\"."});
    return 0;
}

bool SshSession::CheckRemoteVersion(std::string_view line) const {
    // One matching pattern of the list is enough.
    return std::ranges::any_of(SplitList(settings_.versionPattern), [&](std::string_view pattern) {
        return WildcardMatch(line, pattern, true);
    });
}

// bytes is a reference, so that ReceiveData goes on with what is left behind the version line.
// Without a complete line this returns 0, and the next call tries again.
int SshSession::ExchangeVersions(std::string_view& bytes) {
    std::optional<std::string> line;
    if (reader_.ReadVersion(bytes, line) != 0) {
        return Fail(reader_.LastFailure());
    }
    if (!line) {
        return 0;
    }
    if (!CheckRemoteVersion(*line)) {
        const std::string text = "Unrecognized remote SSH version string format: " + *line;
        if (settings_.failsOnBadVersion) {
            return Fail(kSshBadVersion, {text});
        }
        listener_.OnWarning(kSshBadVersion, text);
    }
    Status({"Read remote version string: \"", *line, "\"."});
    // Both version strings enter the exchange hash of RFC 4253, so they have to be set before the
    // exchange starts.
    keyExchange_.SetVersions(clientVersion_, *line);
    hasServerVersion_ = true;
    Status({"Beginning key exchange"});
    return keyExchange_.SendKexInit();
}

// --- Receiving ---

int SshSession::ReceiveData(std::string_view bytes) {
    if (!hasServerVersion_ && !IsOver()) {
        RETURN_IF_ERROR(ExchangeVersions(bytes));
    }
    // Set on each call, so a limit changed in settings_ counts from the next call on.
    reader_.SetMaxPacketSize(settings_.maxPacketSize);
    while (!bytes.empty() && !IsOver()) {
        std::string_view payload;
        if (reader_.ReadPacket(bytes, payload) != 0) {
            return Fail(reader_.LastFailure());
        }
        // Success with an empty payload means that there is nothing to dispatch, and the loop ends
        // when bytes is used up.
        if (!payload.empty()) {
            RETURN_IF_ERROR(OnPacket(payload));
            RETURN_IF_ERROR(CheckThreshold());
        }
    }
    // Also reports a failure that was recorded during a listener call and not returned by it. A
    // session that was merely closed gives 0.
    return failure_.code;
}

// Anybody on the path can forge these.
bool SshSession::MayComeInTheClear(std::uint8_t type) const {
    // The range covers ignore, unimplemented and debug, numbers 2 to 4 in RFC 4253. A debug
    // message thus passes in an ordinary first exchange and fails in a strict one.
    const bool isRemark = type >= kIgnore && type <= kDebug;
    return type == kDisconnect || SshKeyExchange::Handles(type) ||
           (isRemark && !keyExchange_.IsStrict());
}

int SshSession::OnPacket(std::string_view payload) {
    ++packetsReceived_;
    const SshMacAlgorithm* mac = reader_.Context().Mac();
    if (mac != nullptr && mac->debugLine != nullptr) {
        listener_.OnDebugLine(mac->debugLine);
    }
    if (reader_.IsInflating()) {
        listener_.OnDebugLine("DO_ZLIB");
    }
    LogPacket(payload, {}, false);
    const std::uint8_t type = TypeOf(payload);
    // Tested before any handling below, so that a kAuthSuccess in the first exchange cannot mark
    // the session as authenticated.
    if (keyExchange_.IsFirst() && !MayComeInTheClear(type)) {
        return Fail(kSshUnexpectedMessage, {"Received unexpected message ", std::to_string(type),
                                            " during kex exchange."});
    }
    if (SshKeyExchange::Handles(type)) {
        return keyExchange_.Dispatch(payload);
    }
    if (type == kExtInfo) {
        ReadExtensions(payload);
    } else if (type == kAuthSuccess) {
        // Comes before the listener hears of the logon, so that packets it sends in reply are
        // already compressed where compression waits for the logon.
        NoteAuthenticated();
    }
    const bool isOwn = type == kIgnore || type == kDebug || type == kExtInfo;
    return isOwn || IsOver() ? 0 : listener_.Dispatch(payload);
}

void SshSession::ReadExtensions(std::string_view payload) {
    // Skips the type byte; ReceiveData passes no empty payload. The count is the server's word, so
    // the loop also ends when the reader runs out of data.
    ByteReader reader(payload.substr(1));
    for (std::uint32_t count = reader.U32(); count > 0 && !reader.HasFailed(); --count) {
        const std::string_view name = reader.Text();
        const std::string_view value = reader.Text();
        if (name == "server-sig-algs") {
            serverSignatureAlgorithms_ = value;
        }
    }
}

// --- Sending ---

int SshSession::SendPacket(std::string_view head, std::string_view tail) {
    // A packet also queues behind held ones after the exchange is done; otherwise one sent from a
    // listener call during ReleaseHeldPackets would overtake them.
    if (!IsKeyExchangeDone() || !held_.empty()) {
        held_.emplace_back().Raw(head).Raw(tail);
        heldSize_ += head.size() + tail.size();
        return 0;
    }
    RETURN_IF_ERROR(SendNow(head, tail));
    return CheckThreshold();
}

// The log comes last: its handler may send as well, and must find this packet in its place.
int SshSession::SendNow(std::string_view head, std::string_view tail) {
    if (IsOver()) {
        return 0;
    }
    RETURN_IF_ERROR(writer_.WritePacket(head, tail) == 0 ? 0 : Fail(writer_.LastFailure()));
    LogPacket(head, tail, true);
    return 0;
}

int SshSession::ReleaseHeldPackets() {
    // Logging a sent packet can make the listener start another exchange. The remaining packets
    // then stay held.
    while (!held_.empty() && IsKeyExchangeDone()) {
        // Taken out of the queue and off heldSize_ before sending, since the listener may append
        // to held_ meanwhile and UnsentSize must not count the packet twice.
        const SshWriter payload = std::move(held_.front());
        held_.pop_front();
        heldSize_ -= payload.View().size();
        RETURN_IF_ERROR(SendNow(payload.View()));
    }
    return 0;
}

// --- Keys ---

int SshSession::StartKeyExchange() {
    if (IsKeyExchangeDone()) {
        Status({"Beginning key exchange"});
    }
    // Asked again, because the listener may have started an exchange from within Status.
    return IsKeyExchangeDone() ? keyExchange_.SendKexInit() : 0;
}

// Servers refuse a new exchange before the logon.
int SshSession::CheckThreshold() {
    // Bytes add up over both directions, packets count for the busier one: 600 read and 400
    // written give 600.
    const std::uint64_t bytes = reader_.BytesRead() + writer_.BytesWritten();
    const std::uint64_t packets = std::max(reader_.PacketsRead(), writer_.PacketsWritten());
    if (!settings_.AreKeysUsedUp(bytes, packets) || !IsKeyExchangeDone() || !isAuthenticated_) {
        return 0;
    }
    Status({"Key renegotiation threshold passed. Beginning key renegotiation."});
    return IsKeyExchangeDone() ? keyExchange_.SendKexInit() : 0;
}

// AfterLogon is false in the first exchange, where NoteAuthenticated starts the compression later,
// and true at once when keys change after the logon.
bool SshSession::CompressesNow(CompressionStart start) const {
    return start == CompressionStart::WithKeys ||
           (start == CompressionStart::AfterLogon && isAuthenticated_);
}

int SshSession::SetupEncryption(const SshDirectionKeys& keys) {
    if (writer_.SetKeys(keys, keyExchange_.IsStrict()) != 0) {
        return Fail(writer_.LastFailure());
    }
    deflateStart_ = keys.compression->start;
    if (CompressesNow(deflateStart_)) {
        writer_.StartDeflating();
    }
    return 0;
}

int SshSession::SetupDecryption(const SshDirectionKeys& keys) {
    if (reader_.SetKeys(keys, keyExchange_.IsStrict()) != 0) {
        return Fail(reader_.LastFailure());
    }
    inflateStart_ = keys.compression->start;
    if (CompressesNow(inflateStart_)) {
        reader_.StartInflating();
    }
    return 0;
}

void SshSession::NoteAuthenticated() {
    // Repeated calls must not start the compression streams a second time.
    if (std::exchange(isAuthenticated_, true)) {
        return;
    }
    if (deflateStart_ == CompressionStart::AfterLogon) {
        writer_.StartDeflating();
    }
    if (inflateStart_ == CompressionStart::AfterLogon) {
        reader_.StartInflating();
    }
}

// --- The listener ---

bool SshSession::AcceptsHostKey(const SshHostKey& key) {
    return !IsOver() && listener_.AcceptsHostKey(key);
}

void SshSession::Status(TextPieces message) {
    if (!IsOver()) {
        listener_.OnStatus(JoinPieces(message));
    }
}

void SshSession::Log(int level, const std::string& text) {
    if (!IsOver()) {
        listener_.OnLogLine(level, text);
    }
}

void SshSession::LogPacket(std::string_view head, std::string_view tail, bool outgoing) {
    if (settings_.logLevel < 2) {
        return;
    }
    // The type is read from head, so a caller may not leave head empty and put everything into
    // tail.
    const bool dumps =
        settings_.logLevel > 2 && (TypeOf(head) != kChannelData || settings_.dumpsChannelData);
    SshWriter payload;
    payload.Raw(head).Raw(dumps ? tail : "");
    const std::string text = DescribeSshPacket(payload.View(), outgoing, dumps);
    listener_.OnDebugLine(text);
    Log(static_cast<int>(settings_.logLevel), text);
}
