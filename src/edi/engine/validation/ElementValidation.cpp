// Checks the values of one segment against a definition.
#include <algorithm>
#include <string>

#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/validation/Validation.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/Errors.h"
#include "runtime/text/TextHelpers.h"

namespace {

// Stands in for a hook's return code when there is no hook. It must differ from 0, because
// RETURN_IF_ERROR has to pass it up and FitsDefinition takes 0 as a fit.
constexpr int kFindingMade = -1;

// The sign and the decimal mark of a number do not count.
inline std::size_t LengthOf(const SchemaElement& definition, std::string_view value) {
    // Other types count all bytes: "-1.5" has length 4 for them, but 2 for N or R.
    if (definition.dataType != SchemaDataType::N && definition.dataType != SchemaDataType::R) {
        return value.size();
    }
    const bool hasMark =
        std::ranges::any_of(value, [](char byte) { return byte == '.' || byte == ','; });
    // At most one mark is taken off, however many there are, so "1,234.5" has length 6. A minus
    // counts as a sign only in front. The result cannot fall below 0: "-" and "-." both give 0.
    return value.size() - (value.starts_with('-') ? 1 : 0) - (hasMark ? 1 : 0);
}

// A minimum below 1 and a maximum below 1 set no bound. The signs are tested before the casts,
// since a negative limit would turn into a huge unsigned number.
bool IsLengthInRange(std::size_t length, const SchemaElement& definition) {
    const int minimum = definition.minLength;
    const int maximum = definition.maxLength;
    return (minimum <= 0 || length >= static_cast<std::size_t>(minimum)) &&
           (maximum < 1 || length <= static_cast<std::size_t>(maximum));
}

// A definition without codes, or with an empty list, accepts every value.
bool IsValueInCodeList(const SchemaElement& definition, std::string_view value) {
    return definition.codes == nullptr || definition.codes->Count() == 0 ||
           definition.codes->Contains(value);
}

// An empty value of a required element gets no exemption: it has to pass the length and the code
// list like any other, so it fails once the minimum is 1 or more.
inline bool IsAllowedValue(const SchemaElement& definition, std::string_view value) {
    return (value.empty() && definition.IsOptional()) ||
           (IsLengthInRange(LengthOf(definition, value), definition) &&
            IsValueInCodeList(definition, value));
}

// This part and those behind it.
bool AreEmpty(EdiComponentValue part) {
    // A part that has sub-components is judged by them alone, and its own value is not asked for.
    // A null part counts as empty.
    for (; part; part = part.Next()) {
        const EdiComponentValue below = part.FirstSubComponent();
        if (below ? !AreEmpty(below) : !part.Value().empty()) {
            return false;
        }
    }
    return true;
}

// Only the first: what follows it may be missing for the same reason. Null when there is none.
const SchemaElement* FindRequired(const std::vector<SchemaElement>& definitions, int from) {
    // `from` may equal or exceed the number of definitions; the loop then does not run and the
    // result is null.
    for (auto i = static_cast<std::size_t>(from); i < definitions.size(); ++i) {
        if (!definitions[i].IsOptional()) {
            return &definitions[i];
        }
    }
    return nullptr;
}

// A composite value, or one of its components. Without parts its text stands for the first one.
struct Composite {
    EdiComponentValue firstPart;
    std::string_view text;

    // Once there are parts, `text` plays no role.
    bool IsEmpty() const { return firstPart ? AreEmpty(firstPart) : text.empty(); }
};

// Fills either the parts or the text, never both, so that CheckCompositeValue does not check the
// same value twice.
Composite PartsOf(const EdiElement& repetition) {
    const EdiComponentValue first = repetition.FirstComponent();
    return {first, first ? std::string_view() : repetition.Value()};
}

// In a component that is defined as simple, the separator of sub-components is text.
Composite PartsOf(const EdiComponentValue& component, const SchemaElement& definition) {
    const EdiComponentValue first =
        definition.IsComposite() ? component.FirstSubComponent() : EdiComponentValue();
    return {first, first ? std::string_view() : component.Value()};
}

// The two checks of a segment look at the same values. They differ in the positions that they
// report for parts of composites.
enum class Check { Structure, Elements };

// Without a hook it ends at the first finding, with kFindingMade, and makes no text.
class SegmentChecker {
public:
    // The segment and the hook are borrowed and must outlive the checker.
    SegmentChecker(const EdiSegment& segment, ValidationReportHook* hook, Check check,
                   bool isRecord)
        : segment_(segment), hook_(hook), check_(check), isRecord_(isRecord) {}

    int CheckElements(const SchemaSegment& definition) const;
    int ReportUndefinedElements(const SchemaSegment& definition) const;
    int CheckMissingElement(const SchemaSegment& definition) const;
    int CheckTrailingSeparator() const;

private:
    int CheckElement(const EdiElement& element, const SchemaElement& definition) const;
    int CheckCompositeValue(const SchemaElement& definition, const Composite& value, int position,
                            bool insideComponent) const;
    int CheckPart(const SchemaElement& definition, const Composite& part, int index,
                  int position) const;
    int CheckSimpleValue(const SchemaElement& definition, std::string_view value,
                         int position) const {
        // The quick test settles good values without a report. ReportValue then repeats the tests
        // one by one to tell which failed, and may still excuse the value with 0.
        return IsAllowedValue(definition, value) ? 0 : ReportValue(definition, value, position);
    }
    int ReportValue(const SchemaElement& definition, std::string_view value, int position) const;

    template <class MakeText>
    int Report(WarningCode code, std::string_view elementCode, int position,
               MakeText makeText) const {
        // Leaving before makeText() spares FitsDefinition the building of strings that nobody
        // would read.
        if (hook_ == nullptr) {
            return kFindingMade;
        }
        const std::string text = makeText();
        // The hook's answer decides how the checks go on: 0 lets them look for further findings,
        // anything else travels up through RETURN_IF_ERROR and ends them.
        return hook_->Report({.code = code,
                              .text = text,
                              .segmentNumber = segment_.Number(),
                              .segmentTag = segment_.Tag(),
                              .elementCode = elementCode,
                              .elementPosition = position});
    }

    const EdiSegment& segment_;
    ValidationReportHook* hook_;
    Check check_;
    bool isRecord_;
};

// Covers only the positions that segment and definition share. With 6 elements and 4 definitions
// it checks the first 4; the surplus is left to ReportUndefinedElements, and a shortfall to
// CheckMissingElement.
int SegmentChecker::CheckElements(const SchemaSegment& definition) const {
    const int count = std::min(segment_.ElementCount(), definition.ElementCount());
    const std::vector<SchemaElement>& elements = definition.Elements();
    for (int i = 0; i < count; ++i) {
        const SchemaElement& element = elements[i];
        std::string_view value;
        // When this fails, CheckElement walks the repetitions and parts; otherwise the value is
        // checked directly as a single text.
        if (!segment_.GetPlainValue(i, value)) {
            RETURN_IF_ERROR(CheckElement(segment_.GetElement(i), element));
        } else if (value.empty() && element.IsOptional()) {
            continue;
        } else if (element.IsComposite()) {
            // Without a first part the text stands for the first component. Indexes start at 0,
            // reported positions at 1.
            RETURN_IF_ERROR(CheckCompositeValue(element, {{}, value}, i + 1, false));
        } else {
            RETURN_IF_ERROR(CheckSimpleValue(element, value, i + 1));
        }
    }
    return 0;
}

int SegmentChecker::CheckElement(const EdiElement& element, const SchemaElement& definition) const {
    const int position = element.Index() + 1;
    EdiElement repetition = element.FirstRepetition();
    EdiElement next = repetition.NextRepetition();
    // The count is asked for only when there is a second repetition and a limit; a maxOccurs below
    // 1 means no limit. With a limit of 3 and 5 repetitions there is one finding here, and if the
    // hook returns 0 all 5 are still checked below.
    if (next && definition.maxOccurs >= 1) {
        const int count = element.RepetitionCount();
        if (count > definition.maxOccurs) {
            RETURN_IF_ERROR(Report(kTooMany, "12", position, [&] {
                return "Field " + std::string(element.GetName()) + " has " + std::to_string(count) +
                       " repetitions, but schema only allows " +
                       std::to_string(definition.maxOccurs) + ".";
            }));
        }
    }
    while (repetition) {
        RETURN_IF_ERROR(definition.IsComposite()
                            ? CheckCompositeValue(definition, PartsOf(repetition), position, false)
                            : CheckSimpleValue(definition, repetition.Value(), position));
        repetition = next;
        // `next` is null at the last repetition and must then not be asked for another one.
        next = next ? next.NextRepetition() : next;
    }
    return 0;
}

int SegmentChecker::CheckCompositeValue(const SchemaElement& definition, const Composite& value,
                                        int position, bool insideComponent) const {
    // Must come before the search for missing components: an optional composite that is left empty
    // does not owe its required ones.
    if (definition.IsOptional() && value.IsEmpty()) {
        return 0;
    }
    int count = 0;
    if (!value.firstPart && !value.text.empty()) {
        if (const SchemaElement* first = definition.GetComponent(0); first != nullptr) {
            // The whole value is handed down, so that a first component that is itself composite
            // applies the text to its own first part.
            RETURN_IF_ERROR(CheckPart(*first, value, 0, position));
        }
        // The text has filled component 0, so the search for a missing one starts at 1.
        count = 1;
    }
    // `count` is the index of the part and, after the loop, the number of parts present.
    for (EdiComponentValue part = value.firstPart; part; part = part.Next(), ++count) {
        const SchemaElement* partDefinition = definition.GetComponent(count);
        if (partDefinition != nullptr) {
            RETURN_IF_ERROR(
                CheckPart(*partDefinition, PartsOf(part, *partDefinition), count, position));
        } else if (check_ == Check::Structure) {
            // Only the structure check reports surplus parts; the elements check passes over them.
            // The text counts from 0: with 2 defined components, a third part is "Component at 2".
            RETURN_IF_ERROR(Report(kUndefinedComponent, "13", position, [&] {
                return "Component at " + std::to_string(count) +
                       " is not required, but is present.";
            }));
        }
    }
    // Looks only behind the last part present. Required parts that are present but empty have
    // already gone through CheckPart. A required composite without any value arrives with 0 and
    // gets its first required component reported.
    const SchemaElement* missing = FindRequired(definition.components, count);
    if (missing == nullptr) {
        return 0;
    }
    const bool isSubComponent = insideComponent && check_ == Check::Elements;
    return Report(kMissingComponent, "1", position, [&] {
        return (isSubComponent ? "Sub component " : "Component ") + missing->id +
               " is required, but it's missing.";
    });
}

// `position` is that of what the part belongs to.
int SegmentChecker::CheckPart(const SchemaElement& definition, const Composite& part, int index,
                              int position) const {
    if (definition.IsComposite()) {
        // From here on the position is that of this component within its parent, in both kinds of
        // check.
        return CheckCompositeValue(definition, part, index + 1, true);
    }
    // For the second component of element 3, the structure check reports 3 and the elements check
    // 2.
    const int reported = check_ == Check::Structure ? position : index + 1;
    return CheckSimpleValue(definition, part.text, reported);
}

int SegmentChecker::ReportValue(const SchemaElement& definition, std::string_view value,
                                int position) const {
    // An optional field of a record may be filled with blanks only; neither its length nor its
    // codes are then checked.
    if (isRecord_ && definition.IsOptional() && Trimmed(value).empty()) {
        return 0;
    }
    const std::size_t length = LengthOf(definition, value);
    // In a record without separators they take their columns like any other byte.
    const bool fillsColumns =
        segment_.Delimiters().elementSeparator == 0 && IsLengthInRange(value.size(), definition);
    if (!IsLengthInRange(length, definition) && !fillsColumns) {
        // The length is known to be out of range, so one that reaches the minimum must exceed the
        // maximum. For [2,5], length 7 gives "5" and length 1 gives "4". The signed cast keeps a
        // negative minimum comparable.
        const bool tooLong = static_cast<std::int64_t>(length) >= definition.minLength;
        RETURN_IF_ERROR(Report(kWrongLength, tooLong ? "5" : "4", position, [&] {
            return "Value for field " + definition.id + " has length (" + std::to_string(length) +
                   ") outside of range [" + std::to_string(definition.minLength) + "," +
                   std::to_string(definition.maxLength) + "].";
        }));
    }
    // Runs after a length finding too, so one value can yield both findings if the hook returns 0.
    if (IsValueInCodeList(definition, value)) {
        return 0;
    }
    return Report(kUnknownValue, "7", position, [&] {
        return "Value for field " + definition.id + " has value (" + std::string(value) +
               ") not included in enumeration.";
    });
}

int SegmentChecker::ReportUndefinedElements(const SchemaSegment& definition) const {
    for (int i = definition.ElementCount(); i < segment_.ElementCount(); ++i) {
        RETURN_IF_ERROR(Report(kUndefinedElement, "13", i + 1, [&] {
            return "Element " + std::string(segment_.GetElement(i).GetName()) +
                   " is not defined in the schema, but is present.";
        }));
    }
    return 0;
}

// Starts behind the last element present; required ones that are present but empty are the concern
// of CheckElements. The reported position is the one right behind the segment's end: with 3
// elements and only the fifth definition required, it is 4.
int SegmentChecker::CheckMissingElement(const SchemaSegment& definition) const {
    const SchemaElement* missing = FindRequired(definition.Elements(), segment_.ElementCount());
    if (missing == nullptr) {
        return 0;
    }
    return Report(kMissingElement, "1", segment_.ElementCount() + 1, [&] {
        return "Data Element " + missing->id + " is required, but it's missing.";
    });
}

int SegmentChecker::CheckTrailingSeparator() const {
    const int count = segment_.ElementCount();
    const EdiElement last = segment_.GetElement(count - 1);
    // A last element that is empty but required is not reported as a trailing separator.
    if (!last || last.HasValue() || !last.IsOptional()) {
        return 0;
    }
    return Report(kUndefinedElement, "6", count,
                  [] { return std::string("Segment has trailing delimiter."); });
}

// Of the last two steps at most one can find something, as the segment has either more elements
// than the definition or fewer. A null hook is allowed here and turns the run into a mere test.
int CheckStructure(const EdiSegment& segment, const SchemaSegment& definition,
                   ValidationReportHook* hook, bool isRecord) {
    const SegmentChecker checker(segment, hook, Check::Structure, isRecord);
    RETURN_IF_ERROR(checker.CheckElements(definition));
    RETURN_IF_ERROR(checker.ReportUndefinedElements(definition));
    return checker.CheckMissingElement(definition);
}

}  // namespace

int ValidateSegmentStructure(const EdiSegment& segment, const SchemaSegment* definition,
                             ValidationReportHook* hook, bool isRecord) {
    // A null hook must be caught here: CheckStructure would return kFindingMade, which the caller
    // would take for an error.
    return definition == nullptr || hook == nullptr
               ? 0
               : CheckStructure(segment, *definition, hook, isRecord);
}

// Reports nothing. The schema cursor uses it to choose among alternatives that start with the same
// tag.
bool FitsDefinition(const EdiSegment& segment, const SchemaSegment& definition) {
    return CheckStructure(segment, definition, nullptr, false) == 0;
}

// Unlike the structure check, it does not report elements beyond the definition.
int ValidateSegmentElements(const EdiSegment& segment, const SchemaSegment* definition,
                            ValidationReportHook* hook, bool allowTrailingSeparator,
                            bool isRecord) {
    if (definition == nullptr || hook == nullptr) {
        return 0;
    }
    const SegmentChecker checker(segment, hook, Check::Elements, isRecord);
    RETURN_IF_ERROR(checker.CheckElements(*definition));
    if (!allowTrailingSeparator) {
        RETURN_IF_ERROR(checker.CheckTrailingSeparator());
    }
    return checker.CheckMissingElement(*definition);
}

int CheckTrailingSeparator(const EdiSegment& segment, ValidationReportHook* hook) {
    // The bound definition is only a condition here: a segment that was never bound is not
    // checked.
    return segment.Definition() == nullptr || hook == nullptr
               ? 0
               : SegmentChecker(segment, hook, Check::Elements, false).CheckTrailingSeparator();
}
