// Builds a TLS message. A field is written by a function, and gets its length afterwards:
//
//     writer.Field(2, [&] { writer.U16(group).Field(2, key); });
//
// A field that outgrows its length marks the writer, and such a message is never sent.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "net/tls/TlsProtocol.h"
#include "runtime/ByteOrder.h"

// Appends big-endian numbers and length-prefixed fields to one growing string. The calls return
// the writer so that they can be chained, and View is good only until the next append or the
// writer's end.
class TlsWriter {
public:
    std::string_view View() const { return bytes_; }
    bool IsEmpty() const { return bytes_.empty(); }
    bool HasOverflowed() const { return hasOverflowed_; }

    TlsWriter& Bytes(std::string_view bytes) {
        bytes_.append(bytes);
        return *this;
    }
    // Appends exactly `width` bytes, with leading zeros: 0x1234 in three bytes is 00 12 34.
    TlsWriter& Number(std::uint64_t value, std::size_t width) {
        bytes_.append(width, '\0');
        Put(value, bytes_.size() - width, width);
        return *this;
    }
    TlsWriter& U8(std::uint8_t value) { return Number(value, 1); }
    TlsWriter& U16(std::uint16_t value) { return Number(value, 2); }
    TlsWriter& Append(const TlsWriter& other) {
        // A part that outgrew its length marks the whole.
        hasOverflowed_ |= other.hasOverflowed_;
        return Bytes(other.View());
    }

    TlsWriter& Field(std::size_t lengthWidth, std::string_view bytes) {
        return Number(bytes.size(), lengthWidth).Bytes(bytes);
    }
    TlsWriter& Field(std::size_t lengthWidth, std::invocable auto writeContent) {
        // An offset and not a pointer, since the content may make the string move. With the field
        // at 5, a width of 2 and three bytes of content, the size becomes 10 and the length 10 - 5
        // - 2 = 3.
        const std::size_t place = bytes_.size();
        Number(0, lengthWidth);
        writeContent();
        Put(bytes_.size() - place - lengthWidth, place, lengthWidth);
        return *this;
    }
    TlsWriter& U16List(std::size_t lengthWidth, std::span<const std::uint16_t> values) {
        // The length counts bytes, not values: three values give 6.
        Number(2 * values.size(), lengthWidth);
        for (const std::uint16_t value : values) {
            U16(value);
        }
        return *this;
    }
    TlsWriter& Extension(ExtensionType type, std::invocable auto writeData) {
        return U16(static_cast<std::uint16_t>(type)).Field(2, writeData);
    }

private:
    void Put(std::uint64_t value, std::size_t place, std::size_t width) {
        // In two bytes 65535 fits, while 65536 >> 16 leaves 1 and sets the mark. Once set, the
        // mark stays. The width must be below 8, as a shift by 64 bits is undefined.
        hasOverflowed_ |= value >> 8 * width != 0;
        PutUIntBE(value, reinterpret_cast<std::uint8_t*>(bytes_.data()) + place, 0,
                  static_cast<int>(width));
    }

    std::string bytes_;
    bool hasOverflowed_ = false;
};
