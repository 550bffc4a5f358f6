// The packages of EDIFACT: an UNO, an object of any bytes, and an UNP. Only the length in the UNO
// tells where the object ends, so nothing else may be looked for in it.
//
// The object travels as a segment of its own, with the bytes as its one element. Parsers and
// writers show this class every segment, and ask it what the next one is.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "edi/engine/segments/EdiSegment.h"

class EdifactPackage {
public:
    static constexpr std::string_view kHeader = "UNO";
    static constexpr std::string_view kTrailer = "UNP";
    // No tag of EDIFACT, whose tags have three characters.
    static constexpr std::string_view kObject = "OBJECT";

    // The segments that may stand between the object and its header or trailer.
    static bool ProtectsObject(std::string_view tag) { return tag.starts_with("US"); }
    // Those between the header and the object.
    static bool OpensProtection(std::string_view tag) {
        return tag == "USH" || tag == "USA" || tag == "USC" || tag == "USR";
    }

    // False for nearly all segments of a message, which need no more than this look at them.
    bool Concerns(std::string_view tag) const {
        return awaitsObject_ || awaitsTrailer_ || tag.starts_with("UN") || tag == kObject;
    }

    void Reset() { *this = {}; }
    void Pass(const EdiSegment& segment);

    // Whether the object is still to come, and how long it is.
    bool AwaitsObject() const { return awaitsObject_; }
    std::size_t ObjectLength() const { return length_; }
    // Whether segments that protect it may come first. The UNO has their number, but many senders
    // count others there, so it tells no more than whether there may be any.
    bool MayBeProtected() const { return mayBeProtected_; }
    void BeginObject() { mayBeProtected_ = false; }
    // Whether it has been passed, and its trailer not yet.
    bool AwaitsTrailer() const { return awaitsTrailer_; }
    const std::string& Reference() const { return reference_; }

private:
    void Begin(const EdiSegment& header);

    bool awaitsObject_ = false;
    bool awaitsTrailer_ = false;
    bool mayBeProtected_ = false;
    std::size_t length_ = 0;
    std::string reference_;
};
