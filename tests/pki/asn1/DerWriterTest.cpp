/*
 * Checks the bytes that DerWriter and DerWriteInt32 produce, by comparing them with hex written
 * out by hand. A DerWriter collects elements one after another and reports misuse as 445, at the
 * latest in Finish; DerWriteInt32 fills a buffer of the caller and answers with a pointer.
 */
#include <gtest/gtest.h>

#include "pki/Hex.h"
#include "pki/asn1/DerWriteInt32.h"
#include "pki/asn1/DerWriter.h"

TEST(DerWriterTest, WritesNumbersAtTheirWidths) {
    DerWriter writer;
    // Values on both sides of each change in width: 127 fits one byte, 128 needs a zero byte
    // before it to stay positive, and -129 is the first negative number with two.
    for (const std::int32_t value : {0, 127, 128, -1, -128, -129, 0x12345678, INT32_MIN}) {
        writer.DerAppendInteger(value);
    }
    EXPECT_EQ(writer.View(),
              Unhex("020100 02017f 02020080 0201ff 020180 0202ff7f 020412345678 020480000000"));

    DerWriter wide;
    // Surplus zero bytes go, but one stays or is added where the top bit is set: 000080 becomes
    // 0080.
    for (const char* magnitude : {"80", "010001", "00007f", "000080", "0000"}) {
        wide.DerAppendUnsignedInteger(Unhex(magnitude));
    }
    // Unlike the numbers above, this 1 keeps all four bytes.
    wide.DerAppendUInt32(1);
    wide.DerAppendUInt64(1ull << 63);
    wide.DerAppendBoolean(true);
    wide.DerAppendBitString("A");
    EXPECT_EQ(wide.View(), Unhex("02020080 0203010001 02017f 02020080 020100 020400000001"
                                 "0209008000000000000000 0101ff 03020041"));
}

TEST(DerWriterTest, FillsInLengths) {
    // The lengths lie where the minimal form grows. DerWrapHeader differs from it at 128, where it
    // takes two length bytes instead of one.
    const struct {
        int length;
        const char *minimal, *wrapped;
    } kCases[] = {{0, "3000", "3000"},
                  {127, "307f", "307f"},
                  {128, "308180", "30820080"},
                  {256, "30820100", "30820100"},
                  {65536, "3083010000", "3083010000"}};
    for (const auto& c : kCases) {
        const std::string content = Repeat("abcdefg", 10000).substr(0, c.length);
        DerWriter closed, contents, header;
        closed.DerOpenConstructed(DerTag::kSet);
        closed.DerOpenConstructed();
        for (DerWriter* writer : {&closed, &contents, &header}) {
            writer->Append(content);
        }
        closed.DerCloseConstructed();
        // Closes the outer set with an indefinite length, hence 3180 before and 0000 after the
        // content.
        closed.DerCloseConstructed(true);
        contents.DerWrapContents(DerTag::kSequence);
        header.DerWrapHeader(DerTag::kSequence);
        ByteString out;
        EXPECT_EQ(closed.Finish(out), 0);
        EXPECT_EQ(out.View(), Unhex("3180") + Unhex(c.minimal) + content + Unhex("0000"));
        EXPECT_EQ(contents.View(), Unhex(c.minimal) + content);
        EXPECT_EQ(header.View(), Unhex(c.wrapped) + content);
    }
}

TEST(DerWriterTest, KeepsItsFirstFailure) {
    ByteString out;
    DerWriter nothingOpen, stillOpen, noNumber;
    EXPECT_EQ(nothingOpen.DerCloseConstructed(), 445);
    stillOpen.DerOpenConstructed();
    noNumber.DerOpenConstructed();
    // An empty magnitude is no number. The close after it is balanced, yet reports this earlier
    // failure.
    noNumber.DerAppendUnsignedInteger("");
    EXPECT_EQ(noNumber.DerCloseConstructed(), 445);
    for (DerWriter* writer : {&nothingOpen, &stillOpen, &noNumber}) {
        EXPECT_EQ(writer->Finish(out), 445);
    }
}

TEST(DerWriterTest, WritesAnIntegerIntoABufferThatHasRoom) {
    std::uint8_t buffer[7] = {};
    int room = sizeof buffer;
    const std::int32_t value = -129;
    // The size must be that of the value, 4. The refusal leaves room at 7, so the next call can
    // take 4 and leave 3, too few for the last.
    EXPECT_EQ(DerWriteInt32(buffer, room, DerTag::kInteger, &value, 8), nullptr);
    EXPECT_EQ(DerWriteInt32(buffer, room, DerTag::kInteger, &value, 4), buffer + 4);
    EXPECT_EQ(room, 3);
    EXPECT_EQ(DerWriteInt32(buffer + 4, room, DerTag::kInteger, &value, 4), nullptr);
    EXPECT_EQ(std::string(buffer, buffer + 7), Unhex("0202ff7f 000000"));
}
