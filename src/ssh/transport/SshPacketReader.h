// Cuts the server's byte stream into its version line and the payloads of its packets. Any cutting
// of the input gives the same result.
//
// It takes one packet at a time, so that keys and compression can change before the next one,
// which may lie in the same block. After a failure it is of no further use.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "mime/compress/ZlibCodec.h"
#include "ssh/SshProtocol.h"
#include "ssh/transport/SshCipherContext.h"

class SshPacketReader {
public:
    // Both take from the front of `input`, and leave their result empty when they need more. It is
    // valid until the next call, and as long as the input is.
    [[nodiscard]] int ReadVersion(std::string_view& input, std::optional<std::string>& line);
    [[nodiscard]] int ReadPacket(std::string_view& input, std::string_view& payload);

    // Ends compression; `restartSequence` is what strict key exchange asks for.
    [[nodiscard]] int SetKeys(const SshDirectionKeys& keys, bool restartSequence);
    void StartInflating();
    // Packets of up to 256 KiB always pass.
    void SetMaxPacketSize(std::uint32_t size);

    const SshFailure& LastFailure() const { return failure_; }
    const SshCipherContext& Context() const { return context_; }
    bool IsInflating() const { return inflates_; }
    // Since the last SetKeys.
    std::uint64_t BytesRead() const { return bytesRead_; }
    std::uint64_t PacketsRead() const { return packetsRead_; }

private:
    static constexpr std::size_t kAlwaysAllowed = 256 * 1024;

    bool Take(std::string_view& input, std::size_t count, std::string_view& bytes);
    int ReadHead(std::string_view head);
    int Refuse(const Failure& failure, std::size_t bytesTaken);
    int Discard(std::string_view& input);
    int Inflate(std::string_view& payload);

    SshCipherContext context_;
    ZlibCodec zlib_;
    SshFailure failure_;
    std::string partial_;
    ByteString packet_;
    std::optional<std::size_t> bodySize_;        // known once the head is read
    std::optional<std::size_t> bytesToDiscard_;  // before the failure may be told
    std::size_t limit_ = kAlwaysAllowed;
    std::size_t greetingSize_ = 0;
    std::uint64_t bytesRead_ = 0;
    std::uint64_t packetsRead_ = 0;
    std::uint32_t sequence_ = 0;
    bool inflates_ = false;
    bool awaitsZlibHeader_ = false;
};
