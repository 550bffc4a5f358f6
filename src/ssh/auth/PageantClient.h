// The keys and signatures of the user's SSH agent.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/security/ssh_agent.h"
#include "runtime/Errors.h"

class PageantClient {
public:
    static constexpr int kFailed = 1041;

    bool IsRunning() { return agent_.Connect(); }
    // Both give null or the failure. The deadline is in ticks.
    const Failure* ListKeys(std::uint64_t deadline, std::vector<std::string>& blobs);
    const Failure* Sign(std::string_view blob, std::string_view data, std::uint32_t flags,
                        std::uint64_t deadline, std::string& signature);

    // What the two make of the agent's answers.
    static const Failure* ReadKeys(std::string_view answer, std::vector<std::string>& blobs);
    static const Failure* ReadSignature(std::string_view answer, std::string& signature);

private:
    platform::SshAgent agent_;
};
