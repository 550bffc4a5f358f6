// A server that really exchanges keys, so that a fuzzer's messages get behind the encryption.
#pragma once

#include <functional>

#include "peers/ScriptedPeer.h"
#include "ssh/sftp/SFTP.h"

class SshFuzzServer {
public:
    explicit SshFuzzServer(peers::ScriptedPeer::Connection& connection) : connection_(connection) {}

    bool ExchangeKeys();
    const std::string& SessionId() const { return sessionId_; }
    // Empty when the client has closed.
    std::string Receive();
    void Send(std::string_view payload);
    // The client finds the end of the stream behind what was sent.
    void EndOutput();

private:
    peers::ScriptedPeer::Connection& connection_;
    SshPacketReader reader_;
    SshPacketWriter writer_;
    std::string input_;
    std::string sessionId_;
};

// Runs the two against each other. The client is set up to log on, and logs all it can.
void RunAgainst(const std::function<void(SshFuzzServer&)>& server,
                const std::function<void(SFTP&)>& client);

// The next piece of a fuzzer's input: a byte for its length, or two from 128 on, and the bytes.
inline std::string_view NextPiece(ByteReader& input) {
    std::size_t length = input.U8();
    length = length < 128 ? length : (length - 128) * 256 + input.U8();
    return input.Bytes(std::min(length, input.Rest().size()));
}
