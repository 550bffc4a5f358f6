// The numbers of the SSH file transfer protocol, versions 3 to 6.
#pragma once

#include <cstdint>

namespace sftp_message {
enum Type : std::uint8_t {
    kInit = 1,
    kVersion = 2,
    kOpen = 3,
    kClose = 4,
    kRead = 5,
    kWrite = 6,
    kLstat = 7,
    kSetStat = 9,
    kFsetStat = 10,
    kOpenDir = 11,
    kReadDir = 12,
    kRemove = 13,
    kMkDir = 14,
    kRmDir = 15,
    kRealPath = 16,
    kStat = 17,
    kRename = 18,
    kReadLink = 19,
    kStatus = 101,
    kHandle = 102,
    kData = 103,
    kName = 104,
    kAttrs = 105,
    kExtended = 200,
    kExtendedReply = 201,
};
}  // namespace sftp_message

enum class SftpStatus : std::uint32_t {
    Ok = 0,
    EndOfFile = 1,
    NoSuchFile = 2,
    Failure = 4,
    FileExists = 11,
};

inline constexpr int kSftpBadAttributes = 1100;
inline constexpr int kSftpRefused = 1103;
inline constexpr int kSftpBadAnswer = 1105;
inline constexpr int kSftpNoSuchPath = 1106;
inline constexpr int kSftpNoFileName = 1107;
