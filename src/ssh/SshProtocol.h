// The message numbers of SSH, and the failures that several of its layers report.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/Errors.h"

namespace ssh_message {
enum Type : std::uint8_t {
    kDisconnect = 1,
    kIgnore = 2,
    kUnimplemented = 3,
    kDebug = 4,
    kServiceRequest = 5,
    kServiceAccept = 6,
    kExtInfo = 7,
    kKexInit = 20,
    kNewKeys = 21,
    kKexDhInit = 30,
    kKexDhReply = 31,  // also the group of a group exchange
    kKexGexInit = 32,
    kKexGexReply = 33,
    kKexGexRequest = 34,
    kAuthRequest = 50,
    kAuthFailure = 51,
    kAuthSuccess = 52,
    kAuthBanner = 53,
    kAuthContinue = 60,  // each method has a meaning of its own for these two
    kAuthResponse = 61,
    kGssError = 64,
    kGssMic = 66,
    kGlobalRequest = 80,
    kRequestFailure = 82,
    kChannelOpen = 90,
    kChannelOpenConfirmation = 91,
    kChannelOpenFailure = 92,
    kChannelWindowAdjust = 93,
    kChannelData = 94,
    kChannelExtendedData = 95,
    kChannelEof = 96,
    kChannelClose = 97,
    kChannelRequest = 98,
    kChannelSuccess = 99,
    kChannelFailure = 100,
};
}  // namespace ssh_message

// A payload always has its type: the packet reader lets no empty one pass.
inline std::uint8_t TypeOf(std::string_view payload) {
    return static_cast<std::uint8_t>(payload.front());
}

inline constexpr int kSshDisconnected = 1001;
inline constexpr int kSshBadVersion = 1002;
inline constexpr int kSshNoAlgorithm = 1005;
inline constexpr int kSshBadKey = 1006;
inline constexpr int kSshNotAuthenticated = 1032;
inline constexpr int kSshUnexpectedMessage = 1119;
inline constexpr Failure kSshBusy{143, "Busy performing current action."};
inline constexpr Failure kSshNotConnected{kSshDisconnected,
                                          "Action impossible while not connected."};
inline constexpr Failure kSshShortMessage{1080,
                                          "Received a message that lacks some of its fields."};

// A failure that outlasts events, whose handlers may replace the last error of the instance.
struct SshFailure {
    int code = 0;
    std::string text{};

    // Both return the code.
    int Set(int newCode, std::string_view newText) {
        text = newText;
        return code = newCode;
    }
    int Set(const Failure& failure) { return Set(failure.code, failure.text); }
};
