// What the host has set for the transport. A change counts from the next use on.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "ssh/transport/SshAlgorithms.h"

struct SshAlgorithmLists {
    std::string keyExchange = kDefaultSshKeyExchanges;
    std::string hostKey = kDefaultSshHostKeys;
    std::string encryption = kDefaultSshCiphers;
    std::string mac = kDefaultSshMacs;
    std::string compression = "none";
};

struct SshSettings {
    static constexpr char kDefaultVersion[] = "SSH-2.0-Quorvel SSH Client 2020";
    static constexpr char kDefaultVersionPattern[] = "*SSH-1.99-*,*SSH-2.0-*";
    static constexpr std::uint32_t kSmallestGroupBits = 1024;
    static constexpr std::uint32_t kLargestGroupBits = 8192;

    // Whether keys that have served so much, since the last change, must be replaced. With some
    // ciphers a nonce repeats after 2^32 packets, whatever the host wants.
    bool AreKeysUsedUp(std::uint64_t bytes, std::uint64_t packets) const {
        constexpr std::uint64_t kMostPackets = std::uint64_t{1} << 31;
        return packets >= kMostPackets ||
               (rekeyThresholdBytes > 0 &&
                bytes >= static_cast<std::uint64_t>(rekeyThresholdBytes));
    }

    // Those that Reset restores.
    SshAlgorithmLists lists;
    std::string clientVersion = kDefaultVersion;
    std::string versionPattern = kDefaultVersionPattern;
    std::int64_t rekeyThresholdBytes = 0x40000000;
    std::uint32_t maxWindowSize = 0x100000;
    std::uint32_t maxPacketSize = 32768;

    // As the running operation has found them. Of the key, which is the server's and may be null,
    // the kind is asked for first.
    std::optional<SshAlgorithmLists> orderedLists;
    std::shared_ptr<const KeyMaterial> trustedHostKey;

    std::uint32_t preferredGroupBits = kSmallestGroupBits;
    std::uint32_t logLevel = 1;
    std::uint32_t keepAliveSeconds = 0;
    std::uint32_t keepAliveCountMax = 5;
    std::uint32_t channelIdleSeconds = 0;
    bool dumpsChannelData = true;
    bool logsFileData = false;
    bool sendsKeysAfterRemote = false;
    bool failsOnBadVersion = true;
    bool expectsRawSignature = false;
    bool bugCompatibleHmac = false;
    bool openSshCompatible = true;
    bool sendsEofBeforeClose = true;
    bool ignoresInvalidPackets = false;
};
