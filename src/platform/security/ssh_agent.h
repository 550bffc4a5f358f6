// The user's SSH agent: the Unix socket that SSH_AUTH_SOCK names.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/files/NativePath.h"

namespace platform {

class SshAgent {
public:
    // False when no agent runs.
    bool Connect();
    // Sends one message and reads the answer, both without their lengths. False, and then the
    // connection is closed, when no answer of at most 256 KiB comes before the deadline (Ticks).
    bool Ask(std::string_view request, std::uint64_t deadline, std::string* answer);

private:
    bool WaitFor(short events, std::uint64_t deadline) const;
    bool Send(std::string_view bytes, std::uint64_t deadline) const;
    bool Receive(std::size_t count, std::uint64_t deadline, std::string* bytes) const;

    std::optional<Descriptor> socket_;
};

}  // namespace platform
