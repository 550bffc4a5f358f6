// Segments as short texts that tests can compare and show: N1[ST][A^B|C], repetitions divided by
// "~", components by "^", sub-components by "&".
#pragma once

#include <string>

#include "edi/engine/segments/EdiSegment.h"

inline std::string ShowComponent(const EdiComponentValue& component) {
    if (component.SubComponentCount() == 0) {
        return std::string(component.Value());
    }
    std::string out;
    for (EdiComponentValue sub = component.FirstSubComponent(); sub; sub = sub.Next()) {
        // out is empty only before the first one, which gets the bracket: z and w give (z&w).
        out += (out.empty() ? "(" : "&") + std::string(sub.Value());
    }
    return out + ")";
}

inline std::string ShowSegment(const EdiSegment& segment) {
    std::string out(segment.Tag());
    for (int i = 0; i < segment.ElementCount(); ++i) {
        out += "[";
        for (EdiElement each = segment.GetElement(i).FirstRepetition(); each;) {
            // A simple element has no components to walk through, so its value is taken as it is.
            if (each.ComponentCount() == 0) {
                out += each.Value();
            }
            for (EdiComponentValue part = each.FirstComponent(); part;) {
                out += ShowComponent(part);
                part = part.Next();
                // part has moved on already. An element with a single component gets "^.", which
                // keeps A^. apart from the simple value A.
                out += part ? "^" : each.ComponentCount() == 1 ? "^." : "";
            }
            each = each.NextRepetition();
            out += each ? "~" : "";
        }
        out += "]";
    }
    return out;
}
