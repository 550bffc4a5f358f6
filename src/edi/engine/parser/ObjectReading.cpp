// The objects in EDIFACT packages: bytes that only their length ends.
#include <algorithm>

#include "edi/engine/parser/EdiParser.h"

int EdiParser::ReadObject(std::string_view block, std::size_t& used) {
    const std::size_t left = package_.ObjectLength() - raw_.size();
    used = std::min(left, block.size());
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), used == left));
    if (used < left) {
        return 0;
    }
    reading_ = Reading::Scanner;
    atSegmentStart_ = true;
    segment_.Reset();
    segment_.SetDelimiters(scanner_.Delimiters());
    RETURN_IF_ERROR(segment_.SetTag(EdifactPackage::kObject));
    RETURN_IF_ERROR(segment_.AddElement(raw_));
    return FinishObject();
}

// No count and no schema has it: it is no segment to them.
int EdiParser::FinishObject() {
    segment_.SetNumber(static_cast<int>(envelope_.segmentNumber));
    package_.Pass(segment_);
    RETURN_IF_ERROR(listener_.Segment(segment_));
    raw_.clear();
    EndUnit();
    return 0;
}
