// A cursor over a block of bytes, in which the binary protocols build and read their packets.
//
// Integers are big-endian; a string is a 32-bit byte count and the bytes. Every writer appends at
// the end and moves the cursor by what it wrote, so a packet that was built is read from position
// 0 of a copy. Readers take from the cursor and check each length against the bytes that are there
// before they touch or allocate anything.
//
// Share makes two buffers look at one block: each sees what the other writes. The block goes with
// its last buffer. A buffer and all who share its block belong to one thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/ByteString.h"

class PacketBuffer {
public:
    static constexpr int kShortPacket = 1080;  // fewer bytes than the read needs

    PacketBuffer() = default;
    PacketBuffer(const PacketBuffer&) = delete;
    PacketBuffer& operator=(const PacketBuffer&) = delete;
    PacketBuffer(PacketBuffer&&) = default;
    PacketBuffer& operator=(PacketBuffer&&) = default;

    // Replaces the bytes, for all who share them, and puts the cursor to 0.
    [[nodiscard]] int Assign(const void* buffer, int offset, int count);
    [[nodiscard]] int Assign(std::string_view bytes);
    // A copy of the other's bytes, with its cursor.
    [[nodiscard]] int CopyFrom(const PacketBuffer& other);
    void Share(PacketBuffer& other);
    void Release();
    // Empties the block and keeps it; Wipe also overwrites what was there.
    void Clear();
    void Wipe();
    // Makes room at once: a block that grows leaves copies of its secrets behind.
    [[nodiscard]] int Reserve(std::int64_t length) { return Body().Reserve(length); }

    int Length() const { return body_ == nullptr ? 0 : body_->Length(); }
    int Cursor() const { return cursor_; }
    // The bytes behind the cursor. Another buffer may have shortened the block.
    int Remaining() const { return cursor_ < Length() ? Length() - cursor_ : 0; }
    const char* Data() const { return body_ == nullptr ? kEmptyText : body_->Data(); }
    // The bytes from the position to the end; the empty text and 0 when there are none.
    const char* DataFrom(int position, int& count) const;

    // --- Writers, at the end. They return 0 or 200. ---
    [[nodiscard]] int WriteByte(std::uint8_t value) { return WriteUInt(value, 1); }
    [[nodiscard]] int WriteU16(std::uint16_t value) { return WriteUInt(value, 2); }
    [[nodiscard]] int WriteU24(std::uint32_t value) { return WriteUInt(value, 3); }
    [[nodiscard]] int WriteU32(std::uint32_t value) { return WriteUInt(value, 4); }
    [[nodiscard]] int WriteU64(std::uint64_t value) { return WriteUInt(value, 8); }
    // Strings: the count, then the bytes.
    [[nodiscard]] int WriteString(const void* data, int count);
    [[nodiscard]] int WriteByteString(const ByteString& text);
    [[nodiscard]] int WriteCString(const char* text);
    // An unsigned number: a 0 byte goes before a magnitude that would look negative. Leading zeros
    // of the magnitude are kept.
    [[nodiscard]] int WriteMpint(const void* data, int count);
    // Bytes without a count.
    [[nodiscard]] int WriteRaw(const void* data, int count);
    [[nodiscard]] int WriteBytes(const void* buffer, int offset, int count);
    [[nodiscard]] int WriteRawString(const ByteString& text);
    [[nodiscard]] int AppendFrom(const PacketBuffer& other, int offset);
    [[nodiscard]] int AppendBuffer(const PacketBuffer& other) { return AppendFrom(other, 0); }

    // --- Any position; the cursor stays. ---
    // Overwrites, and extends the bytes where it has to; a gap is filled with zeros.
    [[nodiscard]] int WriteAt(const void* source, int position, int count);
    [[nodiscard]] int PutU16At(int position, std::uint16_t value);
    [[nodiscard]] int PutU24At(int position, std::uint32_t value);
    [[nodiscard]] int PutU32At(int position, std::uint32_t value);
    // kShortPacket unless all these bytes are there.
    [[nodiscard]] int CheckRange(std::int64_t position, std::int64_t count) const;
    [[nodiscard]] int Require(std::int64_t count) const { return CheckRange(cursor_, count); }
    // The value, or -1 when its bytes are not all there.
    int PeekU8At(int position) const { return static_cast<int>(PeekUInt(position, 1)); }
    int PeekU16At(int position) const { return static_cast<int>(PeekUInt(position, 2)); }
    int PeekU24At(int position) const { return static_cast<int>(PeekUInt(position, 3)); }
    std::int64_t PeekU32At(int position) const { return PeekUInt(position, 4); }
    [[nodiscard]] int CopyOut(int position, int count, void* destination,
                              int destinationOffset) const;

    // --- Readers at the cursor, which moves on success only. ---
    [[nodiscard]] int ReadU16(std::uint16_t& value) { return ReadUInt(value, 2); }
    [[nodiscard]] int ReadU24(std::uint32_t& value) { return ReadUInt(value, 3); }
    [[nodiscard]] int ReadU32(std::uint32_t& value) { return ReadUInt(value, 4); }
    [[nodiscard]] int ReadU64(std::uint64_t& value) { return ReadUInt(value, 8); }
    // The value, or -1 when too few bytes remain. Numbers with the top bit set are negative, so
    // that a caller who tests a length for that refuses both.
    int ReadU8() { return static_cast<int>(ReadValue(1)); }
    int ReadU16Value() { return static_cast<int>(ReadValue(2)); }
    int ReadU24Value() { return static_cast<int>(ReadValue(3)); }
    std::int32_t ReadU32Value() { return static_cast<std::int32_t>(ReadValue(4)); }
    std::int64_t ReadU64Value() { return ReadValue(8); }
    // kShortPacket without a count; -1 for a count that does not fit, and then the cursor is behind
    // the count.
    [[nodiscard]] int ReadString(ByteString& out);
    // The count of the string, which `bytes` points at until the block changes; -1 and the empty
    // text when it is not all there.
    int ReadStringPtr(const char*& bytes);
    // A 32-bit count of bits, then the bytes that hold them.
    [[nodiscard]] int ReadBitCounted(ByteString& out);
    // As many of the bytes as remain; 1 when none does.
    [[nodiscard]] int ReadBytes(int count, ByteString& out);
    // The same into a buffer with room for all of them. Returns 0.
    int Read(void* destination, int offset, int count);
    // Moves on, at most to the end, and returns the new position; null when nothing remained.
    const char* Skip(int count);

private:
    ByteString& Body();
    const std::uint8_t* BytesAt(std::int64_t position) const { return body_->Bytes() + position; }
    int WriteUInt(std::uint64_t value, int size);
    std::int64_t PeekUInt(int position, int size) const;
    std::int64_t ReadValue(int size);
    template <class Value>
    int ReadUInt(Value& value, int size);
    int TakeBytes(std::int64_t count, ByteString& out);

    std::shared_ptr<ByteString> body_;
    int cursor_ = 0;
};
