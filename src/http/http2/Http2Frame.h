// A frame of HTTP/2 (RFC 7540), as a view of the bytes that hold it.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "runtime/ByteOrder.h"

enum class Http2FrameType : std::uint8_t {
    Data,
    Headers,
    Priority,
    RstStream,
    Settings,
    PushPromise,
    Ping,
    GoAway,
    WindowUpdate,
    Continuation,
};

// The largest stream id and window; the bit above is reserved.
inline constexpr std::uint32_t kHttp2Most = 0x7FFFFFFF;

struct Http2Frame {
    static constexpr std::size_t kHeadSize = 9;

    static constexpr std::uint8_t kEndStream = 0x1;
    static constexpr std::uint8_t kAck = 0x1;
    static constexpr std::uint8_t kEndHeaders = 0x4;
    static constexpr std::uint8_t kPadded = 0x8;
    static constexpr std::uint8_t kPriority = 0x20;

    Http2FrameType type;
    std::uint8_t flags;
    std::uint32_t streamId;
    std::string_view payload;

    bool Has(std::uint8_t flag) const { return (flags & flag) != 0; }

    // How many bytes the frame has that begins with these; its head's while they are fewer.
    static std::size_t SizeOf(std::string_view bytes) {
        return kHeadSize +
               (bytes.size() < kHeadSize ? 0 : LoadBig<std::uint32_t>(bytes.data()) >> 8);
    }
    // Of exactly one frame.
    static Http2Frame Decode(std::string_view bytes) {
        return {static_cast<Http2FrameType>(bytes[3]), static_cast<std::uint8_t>(bytes[4]),
                LoadBig<std::uint32_t>(&bytes[5]) & kHttp2Most, bytes.substr(kHeadSize)};
    }
    std::array<char, kHeadSize> EncodeHead() const {
        std::array<char, kHeadSize> head{};
        StoreBig(&head[0],
                 static_cast<std::uint32_t>(payload.size() << 8 | static_cast<std::size_t>(type)));
        head[4] = static_cast<char>(flags);
        StoreBig(&head[5], streamId);
        return head;
    }
};
