// What the schema cursor reports about the number of segments and loops.
#include <string>

#include "edi/engine/validation/Validation.h"
#include "edi/schema/SchemaModel.h"

namespace {

// Needs a hook; both callers test for it first. `limit` is the maximum for kTooMany and the
// minimum for kTooFew.
int ReportOccurrences(const SchemaNode& child, ValidationReportHook* hook, WarningCode code,
                      int segmentNumber, std::string_view comparison, int limit) {
    const bool isLoop = child.Kind() == SchemaNodeKind::Loop;
    const bool tooMany = code == kTooMany;
    // The misspelt texts stay: hosts may compare them.
    const std::string text = std::string(isLoop ? "Loop " : "Segment ") + child.name + " has " +
                             std::string(comparison) + " occurences that allowed by schema (" +
                             std::to_string(limit) + ")";
    return hook->Report({.code = code,
                         .text = text,
                         .segmentNumber = segmentNumber,
                         .segmentTag = child.GetTag(),
                         .segmentCode = tooMany ? (isLoop ? "4" : "5") : (isLoop ? "I7" : "I8")});
}

}  // namespace

// `count` already includes the occurrence that has just arrived. Only the first one beyond the
// limit is reported: with a maxOccurs of 3, the fourth is, the fifth and later ones are not. A
// maxOccurs below 1 sets no limit.
int CheckOccurrences(const SchemaNode& child, ValidationReportHook* hook, int count,
                     int segmentNumber) {
    const bool firstTooMany = child.maxOccurs >= 1 && count - 1 == child.maxOccurs;
    return hook == nullptr || !firstTooMany
               ? 0
               : ReportOccurrences(child, hook, kTooMany, segmentNumber, "more", child.maxOccurs);
}

// `count` must be final, so the cursor calls this when it leaves the child. With no occurrence at
// all it calls ReportMissingRequired instead.
int CheckLeastOccurrences(const SchemaNode& child, ValidationReportHook* hook, int count,
                          int segmentNumber) {
    return hook == nullptr || count >= child.minOccurs
               ? 0
               : ReportOccurrences(child, hook, kTooFew, segmentNumber, "fewer", child.minOccurs);
}

// `tag` names the segment whose arrival showed the gap. It is empty when the cursor walks to the
// end of the schema, and the text then leaves out the part in parentheses.
int ReportMissingRequired(const SchemaNode& child, ValidationReportHook* hook, int segmentNumber,
                          std::string_view tag) {
    if (hook == nullptr || child.minOccurs < 1) {
        return 0;
    }
    const bool isSegment = child.Kind() == SchemaNodeKind::Segment;
    std::string text = child.Kind() == SchemaNodeKind::Loop ? "The loop " : "The segment ";
    text.append(child.name).append(" with tag ").append(child.GetTag());
    text.append(" is required, but was not found.");
    if (!tag.empty()) {
        text.append("(Error processing segment: ").append(tag).append(")");
    }
    return hook->Report({.code = isSegment ? kMisplacedSegment : kMissingLoop,
                         .text = text,
                         .segmentNumber = segmentNumber,
                         .segmentTag = child.GetTag(),
                         .segmentCode = isSegment ? "3" : "I7"});
}

// Wraps the tag in a temporary definition to share the text and codes above. Whether anything is
// reported therefore depends on the minOccurs that a new SchemaSegment starts with.
int ReportMissingEnvelope(std::string_view envelopeTag, ValidationReportHook* hook,
                          int segmentNumber, std::string_view tag) {
    SchemaSegment envelope;
    envelope.name = envelopeTag;
    return ReportMissingRequired(envelope, hook, segmentNumber, tag);
}

// The cursor calls this when no later child takes the segment either. It keeps its place then, so
// the finding does not affect how the next segments are matched.
int ReportUnplaced(ValidationReportHook* hook, int segmentNumber, std::string_view tag) {
    if (hook == nullptr) {
        return 0;
    }
    const std::string text =
        std::string("The schema has no place for the segment ").append(tag).append(" here.");
    return hook->Report({.code = kMisplacedSegment,
                         .text = text,
                         .segmentNumber = segmentNumber,
                         .segmentTag = tag,
                         .segmentCode = "2"});
}
