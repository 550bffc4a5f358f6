/*
 * Checks that the pieces a ByteQueue gives depend on its rule and not on how the bytes arrived.
 * Cut appends the input step by step, reads until no piece is ready, and ends with what is still
 * queued, all in one text.
 */
#include "net/ByteQueue.h"

#include <string>

#include <gtest/gtest.h>

namespace {

// "|" follows a line, "~" a part of one; what stays queued comes last.
std::string Cut(const ByteQueue::Rule& rule, std::string_view input, std::size_t step) {
    BlockPool pool;
    ByteQueue queue;
    queue.rule = rule;
    std::string pieces;
    for (std::size_t at = 0; at < input.size(); at += step) {
        queue.Append(input.substr(at, step), pool);
        for (ByteQueue::Piece piece{}; queue.ReadLine(piece);) {
            pieces += std::string(piece.bytes) + (piece.endOfLine ? "|" : "~");
        }
        queue.Shrink(pool);
    }
    return pieces + std::string(queue.TakeRest());
}

TEST(ByteQueueTest, CutsTheSameLinesHoweverTheBytesArrive) {
    // With a limit of 4, "abc\r" fills the buffer, but its "\r" may begin the terminator. So "abc"
    // is given as a part, and the "\r\n" then ends the line with an empty piece.
    const struct {
        ByteQueue::Rule rule;
        const char* input;
        const char* pieces;
    } kCases[] = {
        {{2048, "\r\n"}, "a\r\n\r\nb\nc\r\nd\r", "a||b\nc|d\r"},
        {{2048, "\r\n", true}, "a\rb\nc\r\nd\n\re", "a|b|c|d|e"},
        {{2048, "\r\n", true}, "a\n\nb\r\n\r\n", "a||b||"},
        {{4, "\r\n"}, "abcdefghi\r\n", "abcd~efgh~i|"},
        {{4, "\r\n"}, "abc\r\nd\r\n", "abc~|d|"},  // the buffer ends inside the terminator
        {{4, "\n", true}, "abcdef\r\n", "abcd~ef|"},
        {{0, "\r\n"}, "abc\r\n", "ab~c~|"},
        {{2, "END"}, "xENEND", "x~EN~|"},
    };
    for (const auto& c : kCases) {
        for (const std::size_t step : {1, 2, 3, 100}) {
            EXPECT_EQ(Cut(c.rule, c.input, step), c.pieces) << c.input << " in steps of " << step;
        }
    }
}

TEST(ByteQueueTest, WithoutTerminatorGivesWhatIsThere) {
    // Without a terminator each piece counts as a line, cut at 4 bytes. The last flag of the
    // second rule lifts that cut.
    EXPECT_EQ(Cut({4, ""}, "abcdef", 100), "abcd|ef|");
    EXPECT_EQ(Cut({4, "", false, true}, "abcdef", 100), "abcdef|");
}

}  // namespace
