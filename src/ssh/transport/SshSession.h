// The transport layer of one connection (RFC 4253), on bytes alone: versions, packets, and key
// exchanges whenever one is due. It never waits.
//
// A listener may do anything in a call, also Close the session: whoever calls in holds on to it
// meanwhile, and a closed session tells and sends nothing more.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "runtime/text/TextHelpers.h"
#include "ssh/SshProtocol.h"
#include "ssh/SshSettings.h"
#include "ssh/transport/SshKeyExchange.h"
#include "ssh/transport/SshPacketReader.h"
#include "ssh/transport/SshPacketWriter.h"

class SshListener {
public:
    virtual void OnStatus(const std::string& message) = 0;
    virtual void OnLogLine(int level, const std::string& text) = 0;
    virtual void OnDebugLine(std::string_view text) = 0;
    // A failure that the session goes on after.
    virtual void OnWarning(int code, const std::string& text) = 0;
    // Once for each connection, before the key's signature is checked.
    virtual bool AcceptsHostKey(const SshHostKey& key) = 0;
    // Each message but those of the transport itself. The payload lasts for the call.
    virtual int Dispatch(std::string_view payload) = 0;

protected:
    ~SshListener() = default;
};

class SshSession {
public:
    // Both must outlive it.
    SshSession(const SshSettings& settings, SshListener& listener)
        : settings_(settings), listener_(listener), keyExchange_(*this, settings) {}

    // Sends our version; the server's starts the first key exchange.
    [[nodiscard]] int Start();
    [[nodiscard]] int ReceiveData(std::string_view bytes);
    // The payload is the two pieces together. While keys change it is held back.
    [[nodiscard]] int SendPacket(std::string_view head, std::string_view tail = {});
    // Nothing happens while an exchange runs.
    [[nodiscard]] int StartKeyExchange();

    std::string_view Output() const { return writer_.Output(); }
    void Consume(std::size_t count) { writer_.Consume(count); }
    // Output and held packets.
    std::size_t UnsentSize() const { return Output().size() + heldSize_; }

    void Close() { isClosed_ = true; }
    // Every failure ends the session. The first is kept, and its code returned.
    int Fail(int code, TextPieces text);
    int Fail(const Failure& failure) { return Fail(failure.code, {failure.text}); }
    bool IsOver() const { return isClosed_ || failure_.code != 0; }
    // The code is 0 for a session that was only closed.
    const SshFailure& FirstFailure() const { return failure_; }

    bool HasServerVersion() const { return hasServerVersion_; }
    bool IsKeyExchangeDone() const { return keyExchange_.IsDone(); }
    bool IsAuthenticated() const { return isAuthenticated_; }
    // Starts the compression that waits for it.
    void NoteAuthenticated();
    std::string_view SessionId() const { return keyExchange_.SessionId(); }
    // What the server has named in "server-sig-algs" (RFC 8308).
    const std::string& ServerSignatureAlgorithms() const { return serverSignatureAlgorithms_; }
    std::uint64_t PacketsReceived() const { return packetsReceived_; }

    void Status(TextPieces message);

private:
    friend class SshKeyExchange;
    using CompressionStart = SshCompressionAlgorithm::Start;

    int ExchangeVersions(std::string_view& bytes);
    bool CheckRemoteVersion(std::string_view line) const;
    int OnPacket(std::string_view payload);
    bool MayComeInTheClear(std::uint8_t type) const;
    void ReadExtensions(std::string_view payload);
    int CheckThreshold();
    int SendNow(std::string_view head, std::string_view tail = {});
    int ReleaseHeldPackets();
    int SetupEncryption(const SshDirectionKeys& keys);
    int SetupDecryption(const SshDirectionKeys& keys);
    bool CompressesNow(CompressionStart start) const;
    bool AcceptsHostKey(const SshHostKey& key);
    int Fail(const SshFailure& failure) { return Fail(failure.code, {failure.text}); }
    void Log(int level, const std::string& text);
    void LogPacket(std::string_view head, std::string_view tail, bool outgoing);

    const SshSettings& settings_;
    SshListener& listener_;
    SshPacketReader reader_;
    SshPacketWriter writer_;
    SshKeyExchange keyExchange_;
    SshFailure failure_;
    std::deque<SshWriter> held_;
    std::size_t heldSize_ = 0;
    std::string clientVersion_;
    std::string serverSignatureAlgorithms_;
    std::uint64_t packetsReceived_ = 0;
    CompressionStart deflateStart_ = CompressionStart::Never;
    CompressionStart inflateStart_ = CompressionStart::Never;
    bool hasServerVersion_ = false;
    bool isAuthenticated_ = false;
    bool isClosed_ = false;
};
