/*
 * Follows a package through the segments shown to it: a UNO sets the length and the wait for the
 * object, the object starts the wait for the trailer, and the next segment that does not protect
 * the object ends it.
 */
#include "edi/engine/standards/EdifactPackage.h"

#include <charconv>

namespace {

constexpr int kReference = 0;
constexpr int kStatusOfObject = 3;  // its length, and the number of segments before it

// The digits must fill the whole value: "12" gives 12, but "12A", an overflow or a missing part
// gives 0, which Begin takes as none.
std::size_t NumberIn(const EdiElement& element, int component) {
    const EdiComponentValue part = element ? element.GetComponent(component) : EdiComponentValue();
    const std::string_view digits = part                        ? part.Value()
                                    : element && component == 0 ? element.Value()
                                                                : std::string_view();
    std::size_t number = 0;
    const char* const end = digits.data() + digits.size();
    const std::from_chars_result read = std::from_chars(digits.data(), end, number);
    return read.ec == std::errc() && read.ptr == end ? number : 0;
}

}  // namespace

void EdifactPackage::Pass(const EdiSegment& segment) {
    const std::string_view tag = segment.Tag();
    if (tag == kHeader) {
        Begin(segment);
    } else if (tag == kObject) {
        awaitsObject_ = false;
        mayBeProtected_ = false;
        awaitsTrailer_ = true;
    } else if (!awaitsObject_ && !ProtectsObject(tag)) {
        awaitsTrailer_ = false;
    }
}

void EdifactPackage::Begin(const EdiSegment& header) {
    const EdiElement status = header.GetElement(kStatusOfObject);
    reference_ = header.ElementCount() > kReference ? header.ValueAt(kReference) : "";
    length_ = NumberIn(status, 0);
    awaitsObject_ = length_ > 0;
    mayBeProtected_ = awaitsObject_ && NumberIn(status, 1) > 0;
    // With a length of 0 no object follows, so the trailer is awaited at once.
    awaitsTrailer_ = !awaitsObject_;
}
