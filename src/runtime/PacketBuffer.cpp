/*
 * Builds and reads packets in a byte block that is created on first use and may be shared, while
 * each buffer keeps its own cursor. The appending writers end in WriteRaw, which moves the cursor;
 * the WriteAt family leaves it alone. Readers check the range first and only then touch bytes or
 * advance. That order also protects BytesAt, which dereferences the block without testing that
 * there is one.
 */
#include "runtime/PacketBuffer.h"

#include <algorithm>
#include <cstring>

#include "runtime/ByteOrder.h"

ByteString& PacketBuffer::Body() {
    if (body_ == nullptr) {
        body_ = std::make_shared<ByteString>();
        // A buffer that was moved from has lost its block but still holds its old cursor.
        cursor_ = 0;
    }
    return *body_;
}

int PacketBuffer::Assign(const void* buffer, int offset, int count) {
    cursor_ = 0;
    return Body().Assign(buffer == nullptr ? nullptr : static_cast<const char*>(buffer) + offset,
                         count);
}

int PacketBuffer::Assign(std::string_view bytes) {
    cursor_ = 0;
    return Body().Assign(bytes);
}

int PacketBuffer::CopyFrom(const PacketBuffer& other) {
    RETURN_IF_ERROR(Body().Assign(other.Data(), other.Length()));
    cursor_ = other.cursor_;
    return 0;
}

void PacketBuffer::Share(PacketBuffer& other) {
    // The other buffer needs a block first; two buffers without one would each create their own
    // later. The cursor is copied once and then goes its own way.
    other.Body();
    body_ = other.body_;
    cursor_ = other.cursor_;
}

void PacketBuffer::Release() {
    // Drops only this buffer's hold; Clear and Wipe instead empty the block for all who share it.
    body_.reset();
    cursor_ = 0;
}

// These two run in destructors, where no memory may be missing for an empty block.
void PacketBuffer::Clear() {
    if (body_ != nullptr) {
        body_->Clear();
    }
    cursor_ = 0;
}

void PacketBuffer::Wipe() {
    if (body_ != nullptr) {
        body_->Wipe();
    }
    cursor_ = 0;
}

const char* PacketBuffer::DataFrom(int position, int& count) const {
    if (position < 0 || position >= Length()) {
        count = 0;
        return kEmptyText;
    }
    count = Length() - position;
    return Data() + position;
}

// --- Writers ---

int PacketBuffer::WriteRaw(const void* data, int count) {
    RETURN_IF_ERROR(Body().Append(data, count));
    // The cursor advances by the bytes written and does not jump to the end: after Assign of 10
    // bytes, writing 4 gives length 14 and cursor 4.
    cursor_ += data == nullptr ? 0 : std::max(count, 0);
    return 0;
}

int PacketBuffer::WriteUInt(std::uint64_t value, int size) {
    std::uint8_t bytes[8];
    PutUIntBE(value, bytes, 0, size);
    return WriteRaw(bytes, size);
}

int PacketBuffer::WriteString(const void* data, int count) {
    const int length = data == nullptr ? 0 : std::max(count, 0);
    RETURN_IF_ERROR(WriteU32(static_cast<std::uint32_t>(length)));
    return WriteRaw(data, length);
}

int PacketBuffer::WriteByteString(const ByteString& text) {
    return WriteString(text.Data(), text.Length());
}

int PacketBuffer::WriteCString(const char* text) {
    return WriteString(text, static_cast<int>(ViewOf(text).size()));
}

int PacketBuffer::WriteMpint(const void* data, int count) {
    if (data == nullptr || count < 1 || *static_cast<const std::uint8_t*>(data) < 0x80) {
        return WriteString(data, count);
    }
    // A first byte of 0x80 or more gets a zero in front, which the count includes: 80 01 becomes
    // 00 00 00 03 00 80 01, while 7F becomes 00 00 00 01 7F.
    RETURN_IF_ERROR(WriteU32(static_cast<std::uint32_t>(count) + 1));
    RETURN_IF_ERROR(WriteByte(0));
    return WriteRaw(data, count);
}

int PacketBuffer::WriteBytes(const void* buffer, int offset, int count) {
    return WriteRaw(buffer == nullptr ? nullptr : static_cast<const char*>(buffer) + offset, count);
}

int PacketBuffer::WriteRawString(const ByteString& text) {
    return WriteRaw(text.Data(), text.Length());
}

int PacketBuffer::AppendFrom(const PacketBuffer& other, int offset) {
    int count = 0;
    // An offset outside the other's bytes gives count 0, so nothing is appended.
    const char* bytes = other.DataFrom(offset, count);
    return WriteRaw(bytes, count);
}

// --- Any position ---

int PacketBuffer::WriteAt(const void* source, int position, int count) {
    if (position < 0 || count < 0) {
        return kShortPacket;
    }
    ByteString& body = Body();
    const int oldLength = body.Length();
    const std::int64_t end = std::int64_t{position} + count;
    const auto* bytes = static_cast<const char*>(source);
    // With 4 bytes present, writing 2 at position 6 makes the end 8: the block grows by 4, bytes 4
    // and 5 become zero, and 6 and 7 take the source.
    if (end > oldLength) {
        RETURN_IF_ERROR(body.Extend(end - oldLength, bytes));
    }
    if (position > oldLength) {
        std::memset(body.Data() + oldLength, 0, static_cast<std::size_t>(position - oldLength));
    }
    if (count > 0) {
        // Unlike memcpy, memmove allows a source that overlaps the target.
        std::memmove(body.Data() + position, bytes, static_cast<std::size_t>(count));
    }
    return 0;
}

int PacketBuffer::PutU16At(int position, std::uint16_t value) {
    std::uint8_t bytes[2];
    PutUIntBE(value, bytes, 0, 2);
    return WriteAt(bytes, position, 2);
}

int PacketBuffer::PutU24At(int position, std::uint32_t value) {
    std::uint8_t bytes[3];
    PutUIntBE(value, bytes, 0, 3);
    return WriteAt(bytes, position, 3);
}

int PacketBuffer::PutU32At(int position, std::uint32_t value) {
    std::uint8_t bytes[4];
    PutUIntBE(value, bytes, 0, 4);
    return WriteAt(bytes, position, 4);
}

// Of 10 bytes, position 4 allows a count of 6 but not 7. Position 10 allows only 0, and position
// 11 not even that.
int PacketBuffer::CheckRange(std::int64_t position, std::int64_t count) const {
    // A peer chooses the count, so position + count may overflow; the difference cannot.
    return position < 0 || count < 0 || count > Length() - position ? kShortPacket : 0;
}

std::int64_t PacketBuffer::PeekUInt(int position, int size) const {
    if (CheckRange(position, size) != 0) {
        return -1;
    }
    // Up to 4 bytes the value cannot be negative here, so -1 clearly means missing bytes; 8 bytes
    // would lose that.
    return static_cast<std::int64_t>(GetUInt64BEn(BytesAt(position), size));
}

int PacketBuffer::CopyOut(int position, int count, void* destination, int destinationOffset) const {
    RETURN_IF_ERROR(CheckRange(position, count));
    // An empty range passes the check even when there is no block for BytesAt to use.
    if (count > 0) {
        std::memcpy(static_cast<char*>(destination) + destinationOffset, BytesAt(position),
                    static_cast<std::size_t>(count));
    }
    return 0;
}

// --- Readers ---

template <class Value>
int PacketBuffer::ReadUInt(Value& value, int size) {
    // On failure both the value and the cursor stay as they were.
    RETURN_IF_ERROR(Require(size));
    value = static_cast<Value>(GetUInt64BEn(BytesAt(cursor_), size));
    cursor_ += size;
    return 0;
}
// The header's inline readers call this template from other source files, where its body is not
// visible. A further value type needs its own line here.
template int PacketBuffer::ReadUInt(std::uint16_t& value, int size);
template int PacketBuffer::ReadUInt(std::uint32_t& value, int size);
template int PacketBuffer::ReadUInt(std::uint64_t& value, int size);

std::int64_t PacketBuffer::ReadValue(int size) {
    std::uint64_t value = 0;
    return ReadUInt(value, size) == 0 ? static_cast<std::int64_t>(value) : -1;
}

// Checks nothing itself: callers must have proved that count bytes lie behind the cursor, which
// also makes the cast to int fit.
int PacketBuffer::TakeBytes(std::int64_t count, ByteString& out) {
    RETURN_IF_ERROR(out.Assign(BytesAt(cursor_), count));
    cursor_ += static_cast<int>(count);
    return 0;
}

int PacketBuffer::ReadString(ByteString& out) {
    std::uint32_t count = 0;
    RETURN_IF_ERROR(ReadU32(count));
    // The count is checked before TakeBytes, so a huge one allocates nothing.
    return Require(count) == 0 ? TakeBytes(count, out) : -1;
}

int PacketBuffer::ReadStringPtr(const char*& bytes) {
    // Peeking keeps the cursor before the count if the string is incomplete, unlike ReadString.
    const std::int64_t count = PeekU32At(cursor_);
    if (count < 0 || CheckRange(std::int64_t{cursor_} + 4, count) != 0) {
        bytes = kEmptyText;
        return -1;
    }
    bytes = Data() + cursor_ + 4;
    cursor_ += 4 + static_cast<int>(count);
    return static_cast<int>(count);
}

int PacketBuffer::ReadBitCounted(ByteString& out) {
    const std::int64_t bits = PeekU32At(cursor_);
    if (bits < 0) {
        return kShortPacket;
    }
    // Rounds up to whole bytes: 8 bits take 1, 9 take 2. In 64 bits the addition cannot overflow.
    const std::int64_t count = (bits + 7) / 8;
    RETURN_IF_ERROR(CheckRange(std::int64_t{cursor_} + 4, count));
    cursor_ += 4;
    return TakeBytes(count, out);
}

int PacketBuffer::ReadBytes(int count, ByteString& out) {
    out.Clear();
    if (count < 1) {
        return 0;
    }
    // Asking for 10 with 4 left yields those 4 and returns 0, so callers must look at the length
    // of out.
    return Remaining() == 0 ? 1 : TakeBytes(std::min(count, Remaining()), out);
}

int PacketBuffer::Read(void* destination, int offset, int count) {
    // A short or empty read also returns 0; only the cursor shows how much was copied. A negative
    // count copies nothing.
    const int available = std::min(count, Remaining());
    if (available > 0) {
        std::memcpy(static_cast<char*>(destination) + offset, BytesAt(cursor_),
                    static_cast<std::size_t>(available));
        cursor_ += available;
    }
    return 0;
}

const char* PacketBuffer::Skip(int count) {
    if (Remaining() == 0) {
        return nullptr;
    }
    // With 3 bytes left, Skip(5) moves 3 and returns the end position; only the next call returns
    // null. A negative count moves nothing.
    cursor_ += std::clamp(count, 0, Remaining());
    return Data() + cursor_;
}
