#include "ssh/transport/SshPacketWriter.h"

#include <algorithm>

#include "platform/system.h"
#include "runtime/ByteOrder.h"

namespace {

constexpr std::size_t kHeaderSize = 5;  // the lengths of packet and padding
constexpr int kZlibLevel = 6;

}  // namespace

int SshPacketWriter::WriteLine(std::string_view line) {
    return output_.Tail().AppendAll({line, "\r\n"}) == 0 ? 0 : failure_.Set(kOutOfMemory);
}

int SshPacketWriter::WritePacket(std::string_view head, std::string_view tail) {
    if (packet_.SetLength(kHeaderSize) != 0 || packet_.AppendAll({head, tail}) != 0) {
        return failure_.Set(kOutOfMemory);
    }
    RETURN_IF_ERROR(deflates_ ? Deflate() : 0);
    if (Pad() != 0 || context_.Encrypt(sequence_++, packet_.View(), output_.Tail()) != 0) {
        return failure_.Set(1014, "Could not encrypt outgoing packet: 0x0");
    }
    bytesWritten_ += packet_.View().size();
    ++packetsWritten_;
    if (TypeOf(head) != ssh_message::kChannelData) {
        explicit_bzero(packet_.Data(), packet_.View().size());  // it may have held a password
    }
    return 0;
}

int SshPacketWriter::Deflate() {
    std::string_view deflated;
    const int code = zlib_.Compress(packet_.View().substr(kHeaderSize), deflated);
    if (code == kCannotStartZlib) {
        return failure_.Set(kSshUnexpectedMessage, "Could not initialize deflate context");
    }
    if (code != 0 || packet_.SetLength(kHeaderSize) != 0 || packet_.Append(deflated) != 0) {
        return failure_.Set(1016, "Failed to compress packet");
    }
    return 0;
}

int SshPacketWriter::Pad() {
    const std::size_t size = packet_.View().size();
    const std::size_t block = context_.BlockSize();
    const std::size_t apart = context_.KeepsLengthApart() ? 4 : 0;
    const std::size_t least = std::max<std::size_t>(size + 4, 16) - (context_.IsAead() ? 0 : apart);
    const std::size_t total = (least + block - 1) / block * block + apart;
    const std::size_t padding = total - size;
    if (randomLeft_ < padding) {
        platform::FillRandom(random_, sizeof random_);
        randomLeft_ = sizeof random_;
    }
    randomLeft_ -= padding;
    StoreBig(packet_.Data(), static_cast<std::uint32_t>(total - 4));
    packet_.Bytes()[4] = static_cast<std::uint8_t>(padding);
    return packet_.Append({random_ + randomLeft_, padding});
}

int SshPacketWriter::SetKeys(const SshDirectionKeys& keys, bool restartSequence) {
    deflates_ = false;
    bytesWritten_ = packetsWritten_ = 0;
    if (restartSequence) {
        sequence_ = 0;
    }
    const int code = context_.Setup(keys, SshCipherContext::Direction::Encrypt);
    return code == 0 ? 0 : failure_.Set(code, "Could not set encryption key or IV: 0x0");
}

void SshPacketWriter::StartDeflating() {
    zlib_.Reset();
    zlib_.SetLevel(kZlibLevel);
    deflates_ = true;
}
