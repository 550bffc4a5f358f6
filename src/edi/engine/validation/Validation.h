// Findings of validation, and the checks of one segment that make them.
#pragma once

#include <string_view>

#include "edi/engine/validation/WarningCode.h"

class EdiSegment;
class SchemaNode;
class SchemaSegment;

// One finding, with the three codes that an acknowledgment of X12 reports it by. The texts are
// NUL-ended, and valid while it is reported.
struct ValidationWarning {
    WarningCode code = kUndefinedComponent;
    std::string_view text = "";
    int segmentNumber = 0;
    std::string_view segmentTag = "";
    std::string_view interchangeCode = "000";  // TA1 note code
    std::string_view segmentCode = "8";        // 997 or 999 segment syntax error
    std::string_view elementCode = "";         // 997 or 999 data element syntax error
    int elementPosition = 0;
};

// Where findings go. Every engine is one: it raises the Warning event, fails or drops the finding.
class ValidationReportHook {
public:
    // 0 to go on; every check passes another code up at once.
    [[nodiscard]] virtual int Report(const ValidationWarning& warning) = 0;
    // False while every finding would be dropped: the checks of a segment can then be left out.
    virtual bool WantsFindings() const { return true; }

protected:
    ~ValidationReportHook() = default;
};

// Counts findings and passes them on, if there is a hook behind it.
class CountingReportHook final : public ValidationReportHook {
public:
    explicit CountingReportHook(ValidationReportHook* next = nullptr) : next_(next) {}
    int Count() const { return count_; }
    [[nodiscard]] int Report(const ValidationWarning& warning) override {
        ++count_;
        return next_ == nullptr ? 0 : next_->Report(warning);
    }

private:
    ValidationReportHook* next_;
    int count_ = 0;
};

// --- Checks of one segment. Each does nothing without a hook or a definition. ---
// In records of fixed length, blanks fill the place of a value that is left out.

// Against a definition that the segment need not be bound to.
[[nodiscard]] int ValidateSegmentStructure(const EdiSegment& segment,
                                           const SchemaSegment* definition,
                                           ValidationReportHook* hook, bool isRecord = false);
// Whether ValidateSegmentStructure would find nothing.
bool FitsDefinition(const EdiSegment& segment, const SchemaSegment& definition);
// Of a segment that is bound to this definition, or to one with the same elements.
[[nodiscard]] int ValidateSegmentElements(const EdiSegment& segment,
                                          const SchemaSegment* definition,
                                          ValidationReportHook* hook, bool allowTrailingSeparator,
                                          bool isRecord = false);
// The one finding that ValidateSegmentElements can still make after ValidateSegmentStructure found
// nothing for the same definition.
[[nodiscard]] int CheckTrailingSeparator(const EdiSegment& segment, ValidationReportHook* hook);
// The syntax rules of the segment's definition and of its composites.
[[nodiscard]] int ValidateSegmentRules(const EdiSegment& segment, ValidationReportHook* hook);

// --- Checks of the schema cursor ---

// For a child that did not occur. `tag` is that of the segment that arrived instead; empty for
// none.
[[nodiscard]] int ReportMissingRequired(const SchemaNode& child, ValidationReportHook* hook,
                                        int segmentNumber, std::string_view tag);
// For a transaction header or trailer that is not where the transaction's segments begin or end.
[[nodiscard]] int ReportMissingEnvelope(std::string_view envelopeTag, ValidationReportHook* hook,
                                        int segmentNumber, std::string_view tag);
// For a segment that the rest of the schema has no place for.
[[nodiscard]] int ReportUnplaced(ValidationReportHook* hook, int segmentNumber,
                                 std::string_view tag);
// After each occurrence: reports the first one too many.
[[nodiscard]] int CheckOccurrences(const SchemaNode& child, ValidationReportHook* hook, int count,
                                   int segmentNumber);
// After the last occurrence.
[[nodiscard]] int CheckLeastOccurrences(const SchemaNode& child, ValidationReportHook* hook,
                                        int count, int segmentNumber);
