#include "ssh/transport/SshPacketReader.h"

#include <algorithm>

#include "runtime/ByteOrder.h"

namespace {

constexpr std::size_t kLongestGreeting = 1024 * 1024;
constexpr Failure kNoVersionLine{
    kSshBadVersion, "Unrecognized remote SSH version string format: no version line in 1 MiB."};
constexpr Failure kBadLength{1118, "Invalid SSH packet length."};
constexpr Failure kNoRoom{kOutOfMemory.code, "SSH packet length too large."};
constexpr int kZlibFailed = 1016;

// Null for a good one.
const char* DescribeBadZlibHeader(std::uint8_t method, std::uint8_t flags) {
    if ((method & 0x0F) != 8) {
        return "Unsupported compression algorithm, or stream is not in zlib format.";
    }
    if (method > 0x7F) {
        return "Unsupported LZ77 window size.";
    }
    if ((flags & 0x20) != 0) {
        return "Dictionaries are not supported.";
    }
    return (method * 256 + flags) % 31 == 0 ? nullptr : "FCHECK value is incorrect.";
}

}  // namespace

int SshPacketReader::ReadVersion(std::string_view& input, std::optional<std::string>& line) {
    while (!input.empty() && !line) {
        const std::size_t count = std::min(input.find('\n'), input.size() - 1) + 1;
        greetingSize_ += count;
        if (greetingSize_ > kLongestGreeting) {
            return failure_.Set(kNoVersionLine);
        }
        partial_ += input.substr(0, count);
        input.remove_prefix(count);
        if (partial_.ends_with('\n')) {
            if (partial_.starts_with("SSH-")) {
                line = partial_.substr(0, partial_.find_last_not_of("\r\n") + 1);
            }
            partial_.clear();
        }
    }
    return 0;
}

// Bytes that lie whole in the input are not copied. The caller clears `partial_` after their use.
bool SshPacketReader::Take(std::string_view& input, std::size_t count, std::string_view& bytes) {
    bytes = input.substr(0, count - partial_.size());
    input.remove_prefix(bytes.size());
    if (bytes.size() < count) {
        partial_ += bytes;
        bytes = partial_;
    }
    return bytes.size() == count;
}

int SshPacketReader::ReadHead(std::string_view head) {
    if (context_.DecryptHead(sequence_, head, packet_) != 0) {
        return failure_.Set(kNoRoom);
    }
    const std::size_t length = LoadBig<std::uint32_t>(packet_.Data());
    if (length < 2 || length > limit_ || length + 4 < head.size()) {
        return Refuse(kBadLength, head.size());
    }
    bodySize_ = length + 4 - head.size() + context_.TrailerSize();
    partial_.clear();
    return 0;
}

// With an exposed length every refusal comes after the same number of bytes, and says the same.
int SshPacketReader::Refuse(const Failure& failure, std::size_t bytesTaken) {
    if (!context_.HasExposedLength()) {
        return failure_.Set(failure);
    }
    const std::size_t most = limit_ + 4 + context_.TrailerSize();
    bytesToDiscard_ = most - std::min(most, bytesTaken);
    return 0;
}

int SshPacketReader::Discard(std::string_view& input) {
    const std::size_t count = std::min(*bytesToDiscard_, input.size());
    input.remove_prefix(count);
    *bytesToDiscard_ -= count;
    return *bytesToDiscard_ == 0 ? failure_.Set(SshCipherContext::kMacMismatch) : 0;
}

int SshPacketReader::ReadPacket(std::string_view& input, std::string_view& payload) {
    payload = {};
    std::string_view bytes;
    if (!bytesToDiscard_ && !bodySize_) {
        if (!Take(input, context_.HeadSize(), bytes)) {
            return 0;
        }
        RETURN_IF_ERROR(ReadHead(bytes));
    }
    if (bytesToDiscard_) {
        return Discard(input);
    }
    if (!Take(input, *bodySize_, bytes)) {
        return 0;
    }
    if (const Failure* failure = context_.Decrypt(sequence_++, bytes, packet_)) {
        RETURN_IF_ERROR(Refuse(*failure, context_.HeadSize() + bytes.size()));
        return Discard(input);
    }
    partial_.clear();
    bodySize_.reset();
    const std::string_view packet = packet_.View();
    bytesRead_ += packet.size();
    ++packetsRead_;
    const std::size_t padding = packet_.Bytes()[4];
    if (padding + 5 >= packet.size()) {
        return failure_.Set(kBadLength);
    }
    payload = packet.substr(5, packet.size() - 5 - padding);
    return inflates_ ? Inflate(payload) : 0;
}

int SshPacketReader::Inflate(std::string_view& payload) {
    if (std::exchange(awaitsZlibHeader_, false) && payload.size() >= 2) {
        if (const char* text = DescribeBadZlibHeader(static_cast<std::uint8_t>(payload[0]),
                                                     static_cast<std::uint8_t>(payload[1]))) {
            return failure_.Set(kZlibFailed, text);
        }
    }
    const int code = zlib_.Decompress(payload, static_cast<std::int64_t>(limit_), payload);
    if (code == kCannotStartZlib) {
        return failure_.Set(kSshUnexpectedMessage, "Could not initialize inflater context");
    }
    if (code != 0) {
        return failure_.Set(kZlibFailed, "Could not decompress packet");
    }
    return payload.empty() ? failure_.Set(kBadLength) : 0;
}

int SshPacketReader::SetKeys(const SshDirectionKeys& keys, bool restartSequence) {
    inflates_ = false;
    bytesRead_ = packetsRead_ = 0;
    if (restartSequence) {
        sequence_ = 0;
    }
    const int code = context_.Setup(keys, SshCipherContext::Direction::Decrypt);
    return code == 0 ? 0 : failure_.Set(code, "Could not set decryption key and IV: 0x0");
}

// The payload at hand was not inflated, or is not needed any more.
void SshPacketReader::StartInflating() {
    zlib_.Reset();
    inflates_ = awaitsZlibHeader_ = true;
}

void SshPacketReader::SetMaxPacketSize(std::uint32_t size) {
    limit_ = std::max(kAlwaysAllowed, std::size_t{size} + 1024);
}
