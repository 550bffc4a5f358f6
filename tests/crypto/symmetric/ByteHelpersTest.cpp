/*
 * Resizes big-endian numbers in place: zeros are added or dropped at the front, and a significant
 * byte that would be lost gives 432 and leaves the number unchanged, as 000102 shows at length 1.
 */
#include "crypto/symmetric/ByteHelpers.h"

#include "crypto/VectorFile.h"

namespace {

TEST(ByteHelpersTest, NumbersChangeTheirWidthButNotTheirValue) {
    static constexpr struct {
        std::string_view number;
        int length, code;
        const char* fitted;
    } kCases[] = {
        {{"\1\2", 2}, 4, 0, "00000102"},
        {{"\0\0\1\2", 4}, 3, 0, "000102"},
        {{"\0\1\2", 3}, 2, 0, "0102"},
        {{"\0\1\2", 3}, 1, 432, "000102"},
        {{"", 0}, 4, 0, ""},
    };
    for (const auto& c : kCases) {
        ByteString number(c.number);
        EXPECT_EQ(FitToLength(c.length, number), c.code);
        EXPECT_EQ(ToHex(number), c.fitted);
    }
}

}  // namespace
