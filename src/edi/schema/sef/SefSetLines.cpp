// Lines of the SETS section:
//     850=^[ST,M][BEG,M][CUR,O]{N1:200[N1,O][N2,O,2][N3,O,2]}+10[PER,O,>1]
#include "edi/schema/sef/SefReader.h"

namespace {

// What ">1" becomes in maxOccurs, here for a segment and below for a loop. Elements have -1 for
// the same mark.
constexpr int kUnlimitedSegments = 200000;
constexpr int kUnlimitedLoops = 999999;

// The number of the next token, or of ">1", which sets no limit. A missing one is 1.
int ReadMaximum(SefLineCursor& line, int unlimited) {
    if (line.TakeToken(">")) {
        (void)line.ReadToken();
        return unlimited;
    }
    // The peek leaves a "]" or "," in place when the number is missing, so the caller's loop still
    // sees it.
    return IsWordToken(line.PeekToken()) ? line.ReadInt() : 1;
}

}  // namespace

int SefReader::ParseSetEntry(SefLineCursor& line) {
    SefSetDef set;
    set.id = line.ReadToken();
    RETURN_IF_ERROR(line.ReadExpected("="));
    // New for each set, so that the positions and ordinals of one do not run on into the next.
    SetCounters counters;
    RETURN_IF_ERROR(ParseSetLine(line, counters, set.nodes));
    file_.sets.push_back(std::move(set));
    return 0;
}

// The counters are shared with the loops inside, so positions follow the order of the segments in
// the line and do not start over in a loop. With an increment of 10, the segment after position 60
// gets 70, inside braces or behind them.
int SefReader::ParseSetLine(SefLineCursor& line, SetCounters& counters,
                            std::vector<SefSetNode>& nodes) {
    for (std::string_view token = line.ReadToken(); !token.empty() && token != "}";
         token = line.ReadToken()) {
        RETURN_IF_ERROR(load_.CountObjects(1));
        if (token == "^") {
            continue;
        }
        if (token == "+") {
            counters.increment = static_cast<unsigned>(line.ReadInt());
        } else if (token == "-") {
            // Unsigned arithmetic wraps, so adding this step goes back: after "-10" the segment
            // behind position 60 gets 50.
            counters.increment = 0U - static_cast<unsigned>(line.ReadInt());
        } else if (token == "{") {
            SefSetNode loop;
            RETURN_IF_ERROR(ParseGroup(line, counters, loop));
            nodes.push_back(std::move(loop));
        } else {
            SefSetNode segment;
            bool complete = false;
            RETURN_IF_ERROR(ParseSegmentRef(line, counters, segment, complete));
            if (complete) {
                counters.position += counters.increment;
                segment.position = static_cast<int>(counters.position);
                nodes.push_back(std::move(segment));
            }
        }
    }
    return 0;
}

// What follows "{": N1:200[N1,O][N2,O,2]}, where identifier and repeat may be missing.
int SefReader::ParseGroup(SefLineCursor& line, SetCounters& counters, SefSetNode& loop) {
    // ParseSetLine and ParseGroup call each other for braces in braces; the level is held until
    // the inner line is read.
    const SchemaNesting level(load_);
    RETURN_IF_ERROR(level.Check());
    loop.isLoop = true;
    if (IsWordToken(line.PeekToken())) {
        (void)line.ReadToken();
    }
    if (line.TakeToken(":")) {
        loop.maxOccurs = ReadMaximum(line, kUnlimitedLoops);
    }
    // This reads the "}" too, so the caller goes on behind the loop.
    return ParseSetLine(line, counters, loop.children);
}

// What follows "[": !TD5*2@4,O,5]
int SefReader::ParseSegmentRef(SefLineCursor& line, SetCounters& counters, SefSetNode& segment,
                               bool& complete) {
    RETURN_IF_ERROR(line.ReadMarkedId(segment.usage.mark, segment.segment));
    int commas = 0;
    bool hasOrdinal = false;
    // The first comma raises commas to 1, which fails the test for a maximum and lets the last
    // branch read the designator; the second reads the maximum. !TD5*2@4,O,5] thus gives mask 2,
    // ordinal 4, designator 'O' and maxOccurs 5.
    for (std::string_view token = line.ReadToken(); token != "]"; token = line.ReadToken()) {
        if (token.empty()) {
            return 0;
        }
        if (token == "*") {
            RETURN_IF_ERROR(line.Require(line.PeekToken(), "Mask"));
            segment.mask = line.ReadInt();
        } else if (token == "@") {
            RETURN_IF_ERROR(line.Require(line.PeekToken(), "Ordinal"));
            counters.ordinal = static_cast<unsigned>(line.ReadInt());
            hasOrdinal = true;
        } else if (token == "," && ++commas > 1) {
            segment.maxOccurs = ReadMaximum(line, kUnlimitedSegments);
        } else if (token == "," && IsWordToken(line.PeekToken())) {
            segment.usage.designator = line.ReadToken()[0];
        }
    }
    counters.ordinal += hasOrdinal ? 0 : 1;
    segment.ordinal = static_cast<int>(counters.ordinal);
    complete = true;
    return 0;
}
