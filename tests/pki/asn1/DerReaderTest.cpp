/*
 * Checks how encoded elements are read at three levels: single headers with DerReader, the n-th
 * element of a run with the DerRead functions, and whole trees with Asn1Node. Inputs are written
 * as hex, or built by the nesting helpers where depth matters. Results are numeric codes: 0 is
 * success, and the tables show when 446 and when 447 is expected.
 */
#include <gtest/gtest.h>

#include "pki/Hex.h"
#include "pki/asn1/Asn1Node.h"
#include "pki/asn1/DerReader.h"
#include "pki/asn1/ElementLists.h"

namespace {

// Each level is a header of six bytes, 30 84 and a four-byte length, so a level with N others
// inside has N * 6 bytes of content. Two levels give 30 84 00000006 30 84 00000000.
std::string NestedDefinite(int levels) {
    std::string bytes;
    for (int inner = levels - 1; inner >= 0; inner--) {
        bytes += Unhex("3084");
        for (int shift = 24; shift >= 0; shift -= 8) {
            bytes += static_cast<char>(inner * 6 >> shift);
        }
    }
    return bytes;
}

// All the openings come first, then as many end marks: two levels give 3080 3080 0000 0000.
std::string NestedIndefinite(int levels) {
    return Repeat(Unhex("3080"), levels) + Repeat(Unhex("0000"), levels);
}

}  // namespace

TEST(DerReaderTest, ReadsHeaders) {
    // 447 means that the bytes end too early, also when an indefinite length lacks its end mark.
    // 446 means a form that is refused: an indefinite length on a primitive element, five length
    // bytes, a huge length, or a tag number in the long form. Lengths longer than needed, as in
    // 04820001aa, are accepted.
    const struct {
        const char* bytes;
        int code;
        const char *content, *rest;
    } kCases[] = {
        {"0401aa bb", 0, "aa", "bb"},
        {"04820001aa", 0, "aa", ""},
        {"3080 3080 04020000 0000 0000 bb", 0, "3080 04020000 0000", "bb"},
        {"", 447, "", ""},
        {"0402aa", 447, "", ""},
        {"048200", 447, "", ""},
        {"3080 0500", 447, "", ""},
        {"0480 0000", 446, "", ""},
        {"04850000000000", 446, "", ""},
        {"0484ffffffff", 446, "", ""},
        {"1f0100", 446, "", ""},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.bytes);
        const std::string bytes = Unhex(c.bytes);
        DerReader reader(bytes);
        DerElement element;
        ASSERT_EQ(reader.Read(element), c.code);
        if (c.code == 0) {
            EXPECT_EQ(element.content, Unhex(c.content));
            EXPECT_EQ(reader.Rest(), Unhex(c.rest));
            // The whole input is a single element exactly when nothing is left after the first.
            EXPECT_EQ(IsSingleBerElement(bytes), reader.AtEnd());
        }
    }
}

TEST(DerReaderTest, ElementListsTellMalformedFromMissing) {
    // n counts from 0. A cut element gives 447 if it is the wanted one (0203aa at 1), but 446 if
    // it has to be passed on the way to a later one (0403aa before 2). Five bytes of content are
    // fine while the value fits: 0000000001 is 1, 0100000000 is too large.
    const struct {
        const char* run;
        int n, code, value;
    } kCases[] = {
        {"02050000000001", 0, 0, 1}, {"02050100000000", 0, 446, 0},  {"0500 0a01ff", 1, 0, -1},
        {"0200", 0, 0, 0},           {"0500 0500", 2, 447, 0},       {"0500 0403aa", 2, 446, 0},
        {"0500 0203aa", 1, 447, 0},  {"30800000 020101", 1, 446, 0},
    };
    for (const auto& c : kCases) {
        std::int32_t value = 0;
        EXPECT_EQ(DerReadInteger(Unhex(c.run), c.n, value), c.code) << c.run;
        EXPECT_EQ(value, c.value) << c.run;
    }
}

TEST(DerReaderTest, ElementListsGiveValues) {
    // Four elements: an integer with a leading zero byte that keeps it positive, a bit string with
    // 4 unused bits, a false boolean, and a bit string without even its count of unused bits.
    const std::string run = Unhex("020500ffffffff 030304aab0 010100 0300");
    ByteString out;
    std::uint32_t number = 0;
    std::int64_t wide = 0, bitCount = 0;
    // Starts as true, so that reading false is seen to change it.
    bool flag = true;
    EXPECT_EQ(DerReadUInt32(run, 0, number), 0);
    EXPECT_EQ(DerReadInt64(run, 0, wide), 0);
    EXPECT_EQ(number, 0xFFFFFFFF);
    EXPECT_EQ(wide, 0xFFFFFFFF);
    EXPECT_EQ(DerReadUnsignedInteger(run, 0, out), 0);
    EXPECT_EQ(out.View(), Unhex("ffffffff"));
    EXPECT_EQ(DerReadUnsignedInteger(run, 1, out), 446);
    EXPECT_EQ(DerReadBitString(run, 1, out, &bitCount), 0);
    EXPECT_EQ(out.View(), Unhex("aab0"));
    // Two bytes less 4 unused bits: 2 * 8 - 4 = 12.
    EXPECT_EQ(bitCount, 12);
    EXPECT_EQ(DerReadBitString(run, 3, out), 446);
    EXPECT_EQ(DerReadBoolean(run, 2, flag), 0);
    EXPECT_FALSE(flag);

    ByteString stripped(run);
    EXPECT_EQ(DerStripHeader(stripped), 0);
    EXPECT_EQ(stripped.View(), run.substr(2));

    std::string_view rest = run;
    char buffer[5];
    // One less than the integer's five bytes. The refused call must leave rest in place, as the
    // next one takes the same element.
    std::size_t length = 4;
    EXPECT_EQ(DerTakeString(rest, buffer, length), 446);
    EXPECT_EQ(DerTakeString(rest, buffer, ++length), 0);
    EXPECT_EQ(DerTakeBitString(rest, buffer, length), 0);
    EXPECT_EQ(std::string_view(buffer, length), Unhex("aab0"));
}

TEST(Asn1NodeTest, LooksIntoWrappersOnlyWhenAsked) {
    const std::string bytes = Unhex("3009 020107 0404 30020500");
    Asn1Node root(bytes);
    ASSERT_EQ(root.ParseTree(), 0);
    ASSERT_EQ(root.ChildCount(), 2);
    EXPECT_EQ(root.ChildAt(2), nullptr);
    Asn1Node& wrapper = *root.ChildAt(1);
    // ParseTree leaves the content of an octet string alone; only the explicit Parse below finds
    // the sequence in it.
    EXPECT_EQ(wrapper.ChildCount(), 0);
    ASSERT_EQ(wrapper.Parse(), 0);
    EXPECT_EQ(wrapper.ChildAt(0)->encoding, Unhex("30020500"));
}

TEST(Asn1NodeTest, EndsOnHostileShapes) {
    const std::string million = Repeat(Unhex("0500"), 1000000);
    // 64 levels are the limit, and 100000 would exhaust the stack of a reader that recursed
    // without one. With definite lengths the root already has its child when the limit is met. An
    // indefinite length is known only once its end mark is found behind all inner levels, so there
    // the root itself fails.
    const struct {
        std::string bytes;
        int code, children;
    } kCases[] = {
        {Unhex("3000"), 0, 0},
        {Unhex("3001 05"), 447, 0},
        {Unhex("3003 0500 05"), 446, 0},
        {Unhex("0480 0000"), 446, 0},
        {NestedDefinite(64), 0, 1},
        {NestedDefinite(65), 446, 1},
        {NestedDefinite(100000), 446, 1},
        {NestedIndefinite(64), 0, 1},
        {NestedIndefinite(65), 446, 0},
        {NestedIndefinite(100000), 446, 0},
        {Element(0x30, million), 0, 1000000},
    };
    for (const auto& c : kCases) {
        Asn1Node root(c.bytes);
        EXPECT_EQ(root.ParseTree(), c.code) << &c - kCases;
        EXPECT_EQ(root.ChildCount(), c.children) << &c - kCases;
    }
}
