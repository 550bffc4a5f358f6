/*
 * Runs the same input through two readers and compares what they make of it as ShowSegment text.
 * EdiTokenizer takes single bytes and builds the segment as it goes; EdiSegmentScanner finds the
 * end of a segment in pieces of any size, and the segment is then taken from the collected text.
 * Fixed cases state the expected result for both, and random input uses the tokenizer as the
 * reference for the scanner. Both need their delimiters set before the first byte.
 */
#include "edi/engine/parser/EdiTokenizer.h"

#include <gtest/gtest.h>

#include <random>

#include "edi/SegmentText.h"
#include "edi/engine/parser/EdiSegmentScanner.h"
#include "edi/engine/standards/EdiStandard.h"

namespace {

// Each segment is turned into text as soon as its end is reported, before the next byte goes in.
// Flush tells whether input without a final terminator left one more segment.
std::string ReadPlainly(std::string_view input, const EdiDelimiters& delimiters) {
    EdiTokenizer tokenizer;
    tokenizer.SetDelimiters(delimiters);
    std::string out;
    for (const char byte : input) {
        EdiTokenizer::Step step;
        EXPECT_EQ(tokenizer.Put(byte, step), 0);
        if (step == EdiTokenizer::Step::SegmentRead) {
            out += ShowSegment(tokenizer.Segment()) + "\n";
        }
    }
    bool hasSegment = false;
    EXPECT_EQ(tokenizer.Flush(hasSegment), 0);
    return hasSegment ? out + ShowSegment(tokenizer.Segment()) + "\n" : out;
}

// Feeds pieces of up to `pieceLength` random bytes, as the parser does.
std::string Scan(std::string_view input, const EdiDelimiters& delimiters, unsigned pieceLength,
                 std::mt19937& random) {
    EdiSegmentScanner scanner;
    scanner.SetDelimiters(delimiters);
    EdiSegment segment;
    std::string text;
    std::string out;
    while (!input.empty()) {
        // A piece has at least one byte, and substr shortens it at the end of the input. Bytes the
        // scanner did not use remain in the input and are offered again in a newly cut piece.
        const std::string_view piece = input.substr(0, 1 + random() % pieceLength);
        std::size_t used = 0;
        EdiSegmentScanner::Step step;
        // The second argument is the number of bytes already collected for this segment. The text
        // must therefore grow by exactly the used bytes and be emptied once the segment is taken.
        EXPECT_EQ(scanner.Scan(piece, text.size(), used, step), 0);
        text += piece.substr(0, used);
        input.remove_prefix(used);
        if (step == EdiSegmentScanner::Step::SegmentRead ||
            step == EdiSegmentScanner::Step::BareTagRead) {
            EXPECT_EQ(scanner.TakeSegment(text, segment), 0);
            out += ShowSegment(segment) + "\n";
            text.clear();
        }
    }
    if (scanner.Flush(text.size()) == EdiSegmentScanner::Step::SegmentRead) {
        EXPECT_EQ(scanner.TakeSegment(text, segment), 0);
        out += ShowSegment(segment) + "\n";
    }
    return out;
}

const EdiDelimiters& Of(StandardId id) {
    return TableOf(id).delimiters;
}

// Works on a copy, so the shared table keeps X12 without a release character.
EdiDelimiters X12WithRelease() {
    EdiDelimiters delimiters = Of(StandardId::X12);
    delimiters.releaseCharacter = '\\';
    return delimiters;
}

}  // namespace

TEST(EdiTokenizerTest, CutsSegmentsAsTheStandardsWant) {
    const EdiDelimiters x12 = Of(StandardId::X12);
    const EdiDelimiters hl7 = Of(StandardId::Hl7);
    const struct {
        EdiDelimiters delimiters;
        // The lengths of literals with a NUL inside are given explicitly, since a string_view made
        // from a plain literal would end at the NUL.
        std::string_view input, segments;
    } kCases[] = {
        {x12, "N1*ST*ACME**~\r\nREF*1^2~", "N1[ST][ACME][][]\nREF[1~2]\n"},
        {x12, "SE~ ~", "SE[]\n []\n"},                          // a bare tag has one empty element
        {x12, "SV1*HC>99213>>25*X", "SV1[HC^99213^^25][X]\n"},  // no terminator at the end
        {X12WithRelease(), "N1*A\\*B*\\~~", "N1[A*B][~]\n"},
        {x12, std::string_view("N1*A\0*B~", 8), "N1[A*B]\n"},  // a NUL releases where nothing does
        {Of(StandardId::Edifact), "FTX+a??b?+c+d?::e?'f'UNT+1", "FTX[a?b+c][d:^e'f]\nUNT[1]\n"},
        // The tag separator has no meaning behind the tag.
        {Of(StandardId::Tradacoms), "CLO=5:A=B+x=y'\nMTR=3'", "CLO[5^A=B][x=y]\nMTR[3]\n"},
        {hl7, "PID|1|A&B^C|D&E|F^G&H\rPV1\r\rNTE|\r",
         "PID[1][(A&B)^C][D&E][F^(G&H)]\nPV1[]\nNTE[]\n"},
        {hl7, "OBX|Smith \\T\\ Jones|\\F\\\\S\\\\R\\\\E\\|a\\X0D\\b|\\.br\\|\\H\\x\\N\\\r",
         "OBX[Smith & Jones][|^~\\][a\rb][\\.br\\][\\H\\x\\N\\]\n"},
        // Unknown sequences stay, and their end hides nothing; so does an escape that begins none.
        {hl7, R"(OBX|C:\temp\a.pdf|C:\DATA\|a\P\^b|1\2|z\F|a\X0A\b)",
         R"(OBX[C:\temp\a.pdf][C:\DATA\][a\P\^b][1\2][z\F][a)"
         "\nb]\n"},
        // Directly before a delimiter or another one, it releases that.
        {hl7, R"(OBX|\|x|\&y|a\\b|\\|\a\\|c)",
         R"(OBX[|x][&y][a\b][\][\a\|c])"
         "\n"},
        {hl7, "OBX|X:\\\rNTE|1\r", "OBX[X:\\]\nNTE[1]\n"},  // but the segment still ends
        {hl7, "OBX|\\T\\&b^\\S\\&d\r", "OBX[(&&b)^(^&d)]\n"},
    };
    // A fixed seed and plain remainders, with no standard distribution, make the cuts the same on
    // every run and platform.
    std::mt19937 random(1);
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        EXPECT_EQ(ReadPlainly(c.input, c.delimiters), c.segments);
        // With up to 1000 bytes a piece, these short inputs mostly arrive whole; the random test
        // below covers small pieces.
        EXPECT_EQ(Scan(c.input, c.delimiters, 1000, random), c.segments);
    }
}

TEST(EdiTokenizerTest, JoinsCompositesAgainAsTheyWereRead) {
    EdiTokenizer tokenizer;
    tokenizer.SetDelimiters(Of(StandardId::Hl7));
    EdiTokenizer::Step step = EdiTokenizer::Step::More;
    for (const char byte : std::string_view("OBX|A&B^C\\S\\D\r")) {
        ASSERT_EQ(tokenizer.Put(byte, step), 0);
    }
    const EdiElement element = tokenizer.Segment().GetElement(0);
    // The value of the whole element escapes the ^ again, as otherwise "C^D" would read as two
    // components. The component's own value, below, has it decoded.
    EXPECT_EQ(element.Value(), "A&B^C\\S\\D");
    EXPECT_EQ(element.GetComponent(0).Value(), "A&B");
    EXPECT_EQ(element.GetComponent(1).Value(), "C^D");
}

// Random bytes that are mostly delimiters, with random sets in which some are missing or doubled.
TEST(EdiTokenizerTest, ScannerReadsWhatThePlainTokenizerReads) {
    std::mt19937 random(20);
    const std::string_view alphabet("AB1 \r\n\0~*>^&?\\='FSTREXH.0D", 27);
    const auto pick = [&](std::string_view from) { return from[random() % from.size()]; };
    for (int round = 0; round < 20000; ++round) {
        // Three of the thirteen choices are NUL, which leaves a delimiter unset. The picks are
        // independent, so one character can serve several roles.
        const std::string_view kDelimiters("~*>^&?\\='\r\0\0\0", 13);
        EdiDelimiters delimiters{pick(kDelimiters), pick(kDelimiters), pick(kDelimiters),
                                 pick(kDelimiters), pick(kDelimiters), pick(kDelimiters),
                                 pick(kDelimiters)};
        // Every third round takes the set of a real standard instead, with ids 0 to 5, so that
        // ordinary combinations are covered too.
        if (round % 3 == 0) {
            delimiters = Of(static_cast<StandardId>(random() % 6));
        }
        std::string input;
        // Gives 0 to 59 bytes, so empty input and segments cut off in the middle occur as well.
        for (unsigned i = random() % 60; i > 0; --i) {
            input += pick(alphabet);
        }
        const std::string expected = ReadPlainly(input, delimiters);
        // The largest piece length is drawn anew each round, down to a single byte, so cuts can
        // fall inside escapes and line breaks. The first difference ends the test, and the message
        // shows the input with its unprintable bytes readable.
        ASSERT_EQ(Scan(input, delimiters, 1 + random() % 30, random), expected)
            << "round " << round << ": " << testing::PrintToString(input);
    }
}
