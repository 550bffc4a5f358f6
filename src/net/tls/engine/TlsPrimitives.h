// Small things that records and handshakes share.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

#include "net/tls/TlsCipherSuite.h"
#include "runtime/ByteString.h"

inline const std::uint8_t* BytesOf(std::string_view text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}
inline std::string_view TextOf(std::span<const std::uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Random bytes; of more than four, the first four tell the time in seconds.
void MakeRandom(std::span<std::uint8_t> out);
std::string MakeRandom(std::size_t length);

// The digest of the pieces, joined.
[[nodiscard]] int HashData(TlsHash hash, std::initializer_list<std::string_view> pieces,
                           ByteString& out);

// What the MACs of SSL 3.0 and HMAC put with the key.
inline constexpr std::uint8_t kInnerPad = 0x36, kOuterPad = 0x5C;
constexpr int Ssl3PadLength(int digestLength) {
    return digestLength == 16 ? 48 : 40;
}
