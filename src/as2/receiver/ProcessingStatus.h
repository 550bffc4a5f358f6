// The bits in which a receiver notes what went wrong with a request. Hosts know their numbers.
#pragma once

#include <cstdint>

namespace processing_status {

inline constexpr std::uint32_t kNotDecrypted = 0x0001;
inline constexpr std::uint32_t kNotDecompressed = 0x0002;
inline constexpr std::uint32_t kIntegrityFailed = 0x0004;
inline constexpr std::uint32_t kNotAuthenticated = 0x0008;
inline constexpr std::uint32_t kUnsupportedProtocol = 0x0010;
inline constexpr std::uint32_t kUnsupportedMic = 0x0020;
inline constexpr std::uint32_t kInsufficientSecurity = 0x0040;
inline constexpr std::uint32_t kUnexpectedError = 0x0080;
inline constexpr std::uint32_t kDuplicateFileName = 0x0100;
inline constexpr std::uint32_t kIllegalFileName = 0x0200;
inline constexpr std::uint32_t kNoFileName = 0x0400;
inline constexpr std::uint32_t kNotWritten = 0x0800;
inline constexpr std::uint32_t kNothingProcessed = 0x8000;

}  // namespace processing_status
