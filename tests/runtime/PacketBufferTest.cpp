/*
 * Checks the packet buffer that builds and reads binary messages, with numbers in big-endian
 * order. Writers append and leave the cursor at the end, while readers take bytes at the cursor
 * and move it forward. The refused reads return -1, 1 or 1080 depending on the method. Much of the
 * data carries lengths that are negative, huge or just too long, because a length from the wire
 * must be checked before it is used. Buffers can also share one block, each with its own cursor.
 */
#include "runtime/PacketBuffer.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/ByteOrder.h"

namespace {

using namespace std::string_view_literals;

// Assign also puts the cursor back to the start, so a packet can be filled again after reading.
void Fill(PacketBuffer& packet, std::string_view bytes) {
    ASSERT_EQ(packet.Assign(bytes), 0);
}

// Takes the length from the packet, so zero bytes are compared too. The view holds only until the
// packet changes.
std::string_view Content(const PacketBuffer& packet) {
    return {packet.Data(), static_cast<std::size_t>(packet.Length())};
}

TEST(PacketBufferTest, WritersGiveTheWireForms) {
    PacketBuffer packet;
    ASSERT_EQ(packet.WriteByte(1), 0);
    ASSERT_EQ(packet.WriteU16(0x0203), 0);
    ASSERT_EQ(packet.WriteU24(0x040506), 0);
    ASSERT_EQ(packet.WriteU32(0x0708090A), 0);
    ASSERT_EQ(packet.WriteU64(0x0B0C0D0E0F101112), 0);
    ASSERT_EQ(packet.WriteCString("ab"), 0);
    ASSERT_EQ(packet.WriteBytes("xyz", 1, 1), 0);
    // The numbers take 18 bytes, "ab" follows its four-byte length, and "y" is the one byte at
    // offset 1 of "xyz".
    EXPECT_EQ(Content(packet), "\1\2\3\4\5\6\7\x8\x9\xA\xB\xC\xD\xE\xF\x10\x11\x12\0\0\0\2aby"sv);
    EXPECT_EQ(packet.Cursor(), packet.Length());

    // RFC 4251 section 5 gives these numbers; the magnitude comes without its sign byte.
    static constexpr struct {
        // A set top bit would mean a negative number, so 0x80 gets a zero byte in front and the
        // length becomes 2. Zero is an empty magnitude with length 0.
        std::string_view magnitude, wire;
    } kNumbers[] = {
        {"", "\0\0\0\0"sv},
        {"\x80", "\0\0\0\2\0\x80"sv},
        {"\x09\xa3\x78\xf9\xb2\xe3\x32\xa7", "\0\0\0\x8\x09\xa3\x78\xf9\xb2\xe3\x32\xa7"sv},
    };
    for (const auto& number : kNumbers) {
        PacketBuffer mpint;
        const int length = static_cast<int>(number.magnitude.size());
        ASSERT_EQ(mpint.WriteMpint(number.magnitude.data(), length), 0);
        EXPECT_EQ(Content(mpint), number.wire);
        EXPECT_EQ(mpint.Cursor(), mpint.Length());
    }
}

TEST(PacketBufferTest, ReadersFailOnShortDataAndKeepTheCursor) {
    PacketBuffer packet;
    Fill(packet, "\xFF\x80\0\0"sv);
    EXPECT_EQ(packet.ReadU8(), 0xFF);
    std::uint32_t value = 7;
    std::uint64_t large = 7;
    // Three bytes are left behind the cursor, too few for four or eight, yet enough for the
    // ReadU24 below.
    EXPECT_EQ(packet.ReadU32(value), 1080);
    EXPECT_EQ(packet.ReadU64(large), 1080);
    EXPECT_EQ(packet.ReadU32Value(), -1);
    EXPECT_EQ(packet.ReadU64Value(), -1);
    // Positions of the peeks count from the start of the packet, and the cursor plays no part.
    EXPECT_EQ(packet.PeekU32At(1), -1);
    EXPECT_EQ(packet.PeekU8At(-1), -1);
    EXPECT_EQ(packet.PeekU16At(2), 0);
    EXPECT_EQ(packet.Cursor(), 1);
    EXPECT_EQ(packet.ReadU24(value), 0);
    EXPECT_EQ(value, 0x800000U);
    EXPECT_EQ(packet.ReadU8(), -1);

    Fill(packet, "\x80\0\0\0"sv);
    EXPECT_EQ(packet.PeekU32At(0), 0x80000000);
    EXPECT_EQ(packet.ReadU32Value(), INT32_MIN);  // a length that callers refuse as negative
}

TEST(PacketBufferTest, RefusesLengthsBeyondTheData) {
    // Three bytes follow the length.
    for (const std::string_view length :
         {"\xFF\xFF\xFF\xFF"sv, "\x7F\xFF\xFF\xFF"sv, "\0\0\0\4"sv}) {
        PacketBuffer packet;
        Fill(packet, std::string(length) + "abc");
        // Reads the length as signed, so the cases are -1, the largest int, and 4 where only 3
        // bytes follow.
        const auto count = static_cast<std::int32_t>(
            GetUIntBE(reinterpret_cast<const std::uint8_t*>(packet.Data()), packet.Length(), 0, 4));
        SCOPED_TRACE(count);

        const char* bytes = nullptr;
        EXPECT_EQ(packet.ReadStringPtr(bytes), -1);
        EXPECT_STREQ(bytes, "");
        // The two readers differ on failure: this one goes back to before the length, while
        // ReadString stays behind it.
        EXPECT_EQ(packet.Cursor(), 0);
        ByteString text("old");
        EXPECT_EQ(packet.ReadString(text), -1);
        EXPECT_EQ(packet.Cursor(), 4);
        EXPECT_EQ(text.View(), "old");

        EXPECT_EQ(packet.Require(count), 1080);
        // 5 plus the largest int overflows 32 bits, so the check cannot simply compare the sum
        // with the length.
        EXPECT_EQ(packet.CheckRange(5, count), 1080);
        char block[8] = "-------";
        EXPECT_EQ(packet.CopyOut(4, count, block, 0), 1080);
        // Writes from offset 1 of the block and stops after the 3 bytes left; a negative count
        // copies nothing.
        EXPECT_EQ(packet.Read(block, 1, count), 0);  // takes what is there
        EXPECT_STREQ(block, count < 0 ? "-------" : "-abc---");
    }
}

TEST(PacketBufferTest, CountsBitsWithoutOverflow) {
    static constexpr struct {
        // The literals are split because a hex escape would otherwise swallow the letters "abc".
        // 17 bits round up to 3 bytes, which are there, and 25 bits need 4, which are not.
        std::string_view wire;
        int code;
        std::string_view content;
    } kCases[] = {
        {"\0\0\0\x11"
         "abc"sv,
         0, "abc"},
        {"\0\0\0\x19"
         "abc"sv,
         1080, ""},
        {"\xFF\xFF\xFF\xFF"
         "abc"sv,
         1080, ""},  // bits + 7 is 6 in 32 bits
        {"\0\0\0"sv, 1080, ""},
    };
    for (const auto& c : kCases) {
        PacketBuffer packet;
        Fill(packet, c.wire);
        ByteString bits;
        EXPECT_EQ(packet.ReadBitCounted(bits), c.code);
        EXPECT_EQ(bits.View(), c.content);
        // A failure puts the cursor back before the count.
        EXPECT_EQ(packet.Cursor(), c.code == 0 ? packet.Length() : 0);
    }
}

TEST(PacketBufferTest, SkipAndReadStopAtTheEnd) {
    PacketBuffer packet;
    // A packet without data has no position to point to, so the result is null rather than an
    // empty text.
    EXPECT_EQ(packet.Skip(1), nullptr);
    Fill(packet, "abcdef");
    EXPECT_STREQ(packet.Skip(2), "cdef");
    // A negative count does not move the cursor back.
    EXPECT_STREQ(packet.Skip(-2), "cdef");
    ByteString text;
    EXPECT_EQ(packet.ReadBytes(3, text), 0);
    EXPECT_EQ(text.View(), "cde");
    EXPECT_EQ(packet.ReadBytes(0, text), 0);
    // The cursor is at 5, so adding this count would overflow; it has to stop at the end, 6.
    EXPECT_STREQ(packet.Skip(INT32_MAX), "");
    EXPECT_EQ(packet.Cursor(), 6);
    EXPECT_EQ(packet.ReadBytes(3, text), 1);
    EXPECT_EQ(packet.ReadU8(), -1);
}

TEST(PacketBufferTest, WriteAtExtendsWithZeros) {
    PacketBuffer packet;
    Fill(packet, "0123456789");
    // Overwrites the last digit and adds one byte, so the length goes from 10 to 11.
    EXPECT_EQ(packet.PutU16At(9, 0x4142), 0);
    EXPECT_EQ(Content(packet), "012345678AB");
    EXPECT_EQ(packet.PutU24At(0, 0x616263), 0);
    // Memory that held other bytes before must not go onto the wire.
    ASSERT_EQ(packet.Assign("-"), 0);
    // Leaves a gap at positions 1 and 2, where "bc" stood before, and both must become zero.
    EXPECT_EQ(packet.PutU32At(3, 0x41424344), 0);
    EXPECT_EQ(Content(packet), "-\0\0ABCD"sv);
    EXPECT_EQ(packet.WriteAt("x", -1, 1), 1080);
    // The packet grows from 7 to 64 bytes, so the four bytes must be taken over before the old
    // memory goes.
    EXPECT_EQ(packet.WriteAt(packet.Data() + 3, 60, 4), 0);  // growing moves the source
    EXPECT_EQ(packet.PeekU32At(60), 0x41424344);
}

TEST(PacketBufferTest, SharedBlocksOutliveTheirFirstBuffer) {
    PacketBuffer first;
    Fill(first, "abc");
    PacketBuffer second;
    // Both buffers now use one block: content and length are common, the cursors are not.
    second.Share(first);
    ASSERT_EQ(first.WriteAt("X", 1, 1), 0);
    EXPECT_EQ(Content(second), "aXc");
    EXPECT_STREQ(second.Skip(3), "");
    // Empties the shared block while the other cursor still stands at 3, behind the new end.
    first.Clear();
    EXPECT_EQ(second.Skip(1), nullptr);  // behind the end of what is left
    EXPECT_EQ(second.ReadU8(), -1);
    ASSERT_EQ(first.WriteByte('d'), 0);
    // Lets go of the block for this buffer only.
    first.Release();
    EXPECT_EQ(first.Length(), 0);
    EXPECT_EQ(Content(second), "d");
    ASSERT_EQ(second.AppendBuffer(second), 0);
    EXPECT_EQ(Content(second), "dd");
}

TEST(PacketBufferTest, ByteOrderHelpersStayInTheirBounds) {
    std::uint8_t bytes[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    // At most four bytes fit the result, so a count of 6 reads 4. In the next line only 3 of the 8
    // bytes wanted are left.
    EXPECT_EQ(GetUIntBE(bytes, 8, 0, 6), 0x01020304U);
    EXPECT_EQ(GetUInt64BE(bytes, 8, 5, 8), 0x060708U);
    EXPECT_EQ(GetUInt64BE(bytes, 8, 8, 1), 0U);
    EXPECT_EQ(GetUInt64LE(bytes, 3), 0x030201U);
    // Writes the two low bytes, BB CC, at offset 1. Reversing the first four then gives 04 CC BB
    // 01, followed by the untouched 05.
    PutUIntBE(0xAABBCC, bytes, 1, 2);
    ReverseBytes(bytes, 4);
    EXPECT_EQ(GetUInt64BEn(bytes, 5), 0x04CCBB0105U);
}

}  // namespace
