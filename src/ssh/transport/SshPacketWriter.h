// Makes packets of payloads, and collects them for one write to the socket.
#pragma once

#include <cstdint>
#include <string_view>

#include "mime/compress/ZlibCodec.h"
#include "net/OutputQueue.h"
#include "ssh/SshProtocol.h"
#include "ssh/transport/SshCipherContext.h"

class SshPacketWriter {
public:
    [[nodiscard]] int WriteLine(std::string_view line);
    // The payload is the two pieces together.
    [[nodiscard]] int WritePacket(std::string_view head, std::string_view tail = {});

    // Ends compression; `restartSequence` is what strict key exchange asks for.
    [[nodiscard]] int SetKeys(const SshDirectionKeys& keys, bool restartSequence);
    void StartDeflating();

    std::string_view Output() const { return output_.View(); }
    void Consume(std::size_t count) { output_.Consume(count); }

    const SshFailure& LastFailure() const { return failure_; }
    // Since the last SetKeys.
    std::uint64_t BytesWritten() const { return bytesWritten_; }
    std::uint64_t PacketsWritten() const { return packetsWritten_; }

private:
    int Deflate();
    int Pad();

    SshCipherContext context_;
    ZlibCodec zlib_;
    SshFailure failure_;
    SecretString packet_;
    OutputQueue output_;
    char random_[1024];
    std::size_t randomLeft_ = 0;
    std::uint64_t bytesWritten_ = 0;
    std::uint64_t packetsWritten_ = 0;
    std::uint32_t sequence_ = 0;
    bool deflates_ = false;
};
