/*
 * Gets the key list and signatures from the user's SSH agent. Each request is built with SshWriter
 * and sent through agent_.Ask, and the answer goes to ReadKeys or ReadSignature. Failures are
 * pointers to the constants below, so callers do not free them. ListKeys connects first; Sign does
 * not call Connect itself.
 */
#include "ssh/auth/PageantClient.h"

#include "ssh/SshWire.h"

namespace {

enum AgentMessage : std::uint8_t { kListKeys = 11, kKeys = 12, kSign = 13, kSignature = 14 };

constexpr Failure kNotRunning{PageantClient::kFailed, "Pageant is not running"};
constexpr Failure kNoKeys{PageantClient::kFailed, "No keys are available from Pageant."};
constexpr Failure kNoResponse{PageantClient::kFailed,
                              "No response from Pageant. Verify this application and Pageant are "
                              "running under the same user account."};

}  // namespace

const Failure* PageantClient::ListKeys(std::uint64_t deadline, std::vector<std::string>& blobs) {
    if (!IsRunning()) {
        return &kNotRunning;
    }
    std::string answer;
    return agent_.Ask(SshWriter(kListKeys).View(), deadline, &answer) ? ReadKeys(answer, blobs)
                                                                      : &kNoResponse;
}

const Failure* PageantClient::Sign(std::string_view blob, std::string_view data,
                                   std::uint32_t flags, std::uint64_t deadline,
                                   std::string& signature) {
    std::string answer;
    return agent_.Ask(SshWriter(kSign).Text(blob).Text(data).U32(flags).View(), deadline, &answer)
               ? ReadSignature(answer, signature)
               : &kNoResponse;
}

const Failure* PageantClient::ReadKeys(std::string_view answer, std::vector<std::string>& blobs) {
    ByteReader reader(answer);
    if (reader.U8() != kKeys) {
        return &kNoResponse;
    }
    // The count comes from the agent, so an answer that is too short ends the loop at the first
    // failed read.
    for (std::uint32_t count = reader.U32(); count > 0 && !reader.HasFailed(); --count) {
        blobs.emplace_back(reader.Text());
        reader.Text();  // the comment
    }
    // A truncated answer is a failure even if some keys were read, and those stay in blobs.
    return reader.HasFailed() ? &kNoResponse : blobs.empty() ? &kNoKeys : nullptr;
}

const Failure* PageantClient::ReadSignature(std::string_view answer, std::string& signature) {
    ByteReader reader(answer);
    const bool isSignature = reader.U8() == kSignature;
    // Overwritten even when the answer is refused, so it counts only when the result is null.
    signature = reader.Text();
    return isSignature && !signature.empty() ? nullptr : &kNoResponse;
}
