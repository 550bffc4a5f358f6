// The cursor over a keytab or a credential cache. Its copy of the bytes is wiped with it, and the
// views that it hands out end then. Every read answers 1080 when its bytes are not there.
#pragma once

#include "runtime/PacketBuffer.h"

class KeyFileReader : public PacketBuffer {
public:
    ~KeyFileReader() { Wipe(); }

    [[nodiscard]] int ReadView(std::int64_t count, std::string_view& bytes) {
        RETURN_IF_ERROR(Require(count));
        bytes = {Data() + Cursor(), static_cast<std::size_t>(count)};
        Skip(static_cast<int>(count));
        return 0;
    }
    [[nodiscard]] int Pass(std::int64_t count) {
        std::string_view ignored;
        return ReadView(count, ignored);
    }
    [[nodiscard]] int ReadByte(int& value) {
        value = ReadU8();
        return value < 0 ? kShortPacket : 0;
    }
    // Bytes with their count in front.
    [[nodiscard]] int ReadCounted16(std::string_view& bytes) {
        std::uint16_t count;
        RETURN_IF_ERROR(ReadU16(count));
        return ReadView(count, bytes);
    }
    [[nodiscard]] int ReadCounted32(std::string_view& bytes) {
        std::uint32_t count;
        RETURN_IF_ERROR(ReadU32(count));
        return ReadView(count, bytes);
    }
};
