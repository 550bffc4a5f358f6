// Relations between the presence of elements: the syntax notes of X12, the dependency notes of
// EDIFACT.
#include <string>

#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/validation/Validation.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/Errors.h"

namespace {

// What the subjects of a rule are looked up in: a segment, or one repetition of a composite.
struct Container {
    const EdiSegment& segment;
    EdiElement repetition;  // false for the segment itself
    // Counts from 1 for a composite and stays 0 for the rules of the segment itself; it becomes
    // the elementPosition of the finding.
    int position = 0;

    // Within a composite the subject is looked up by name. In a segment the position goes first
    // where the rule has one for this subject: with positions {2, 4}, subject 1 asks
    // HasValueAt(3), since positions count from 1 and that call from 0. A subject beyond the
    // positions is looked up by name.
    bool Has(const SchemaRule& rule, std::size_t subject) const {
        if (repetition) {
            return repetition.HasComponent(rule.subjects[subject]);
        }
        return subject < rule.positions.size() ? segment.HasValueAt(rule.positions[subject] - 1)
                                               : segment.HasElement(rule.subjects[subject]);
    }
};

// The first subject is kept apart because the conditional rules treat it as the condition for the
// rest, while the other rules need only the totals.
struct Presence {
    bool first = false;
    std::size_t others = 0;  // present ones among the other subjects
    std::size_t allOthers = 0;

    std::size_t Count() const { return others + (first ? 1 : 0); }
    std::size_t All() const { return allOthers + 1; }
};

// Others and PresentOthers leave out the first subject, which their texts name already in front of
// the list.
enum class Listed { All, Missing, Present, Others, PresentOthers };

struct RuleRow {
    WarningCode warningCode;
    std::string_view elementCode;
    bool (*isBroken)(const Presence&);
    std::string_view intro;
    std::string_view afterFirst;  // when not empty, the first subject stands before it
    Listed listed;
};

// Row n - 1 serves rule type n. The texts, "one of the of the" included, are compared by hosts.
constexpr RuleRow kRules[] = {
    {kBrokenExclusion, "I12", [](const Presence& p) { return p.Count() > 1; },
     "Exclusion rule validation failed. Only one of the of the following elements can be present "
     "in this container: ",
     "", Listed::All},
    {kBrokenPair, "1", [](const Presence& p) { return p.Count() > 0 && p.Count() < p.All(); },
     "Paired rule validation failed. The following elements are missing from this container: ", "",
     Listed::Missing},
    {kNoneOfRequired, "I9", [](const Presence& p) { return p.Count() == 0; },
     "Required rule validation failed. At least one of the following elements must be present in "
     "this container: ",
     "", Listed::All},
    {kSeveralOfOne, "I12", [](const Presence& p) { return p.Count() > 1; },
     "One or None validation failed. Only one of the elements can be present or none should be "
     "present, but the following elements are present: ",
     "", Listed::Present},
    {kBrokenCondition, "I12", [](const Presence& p) { return p.first && p.others < p.allOthers; },
     "Conditional rule validation failed. ",
     " is present, but the following elements are missing from this container: ", Listed::Missing},
    {kBrokenListCondition, "I12", [](const Presence& p) { return p.first && p.others == 0; },
     "List Conditional rule validation failed. ",
     " is present, but none of the following elements could be found in this container: ",
     Listed::Others},
    {kFirstWithOthers, "I12", [](const Presence& p) { return p.first && p.others > 0; },
     "First, then None validation failed. Since element ",
     " is present, none of these elements can be present: ", Listed::PresentOthers},
};
// A rule type added without its row stops the build here, for the type serves as an index into the
// table.
static_assert(std::size(kRules) == SchemaRule::Last);

Presence CountPresent(const SchemaRule& rule, const Container& container) {
    // An empty list of subjects would make the subtraction wrap around, so CheckSyntaxRule turns
    // such rules away before it calls this.
    Presence presence{.first = container.Has(rule, 0), .allOthers = rule.subjects.size() - 1};
    for (std::size_t i = 1; i < rule.subjects.size(); ++i) {
        presence.others += container.Has(rule, i) ? 1 : 0;
    }
    return presence;
}

std::string JoinSubjects(const SchemaRule& rule, const Container& container, Listed listed) {
    const bool skipFirst = listed == Listed::Others || listed == Listed::PresentOthers;
    std::string joined;
    for (std::size_t i = skipFirst ? 1 : 0; i < rule.subjects.size(); ++i) {
        const bool everyone = listed == Listed::All || listed == Listed::Others;
        // For Missing a subject is taken when Has is false, for Present and PresentOthers when it
        // is true. A paired rule over A, B and C with A and C there has a Count of 2 against an
        // All of 3, is broken, and lists B alone.
        if (everyone || container.Has(rule, i) == (listed != Listed::Missing)) {
            joined.append(joined.empty() ? "" : ", ").append(rule.subjects[i]);
        }
    }
    return joined;
}

int CheckSyntaxRule(const SchemaRule& rule, const Container& container,
                    ValidationReportHook& hook) {
    if (rule.type < 1 || rule.type > static_cast<int>(std::size(kRules)) || rule.subjects.empty()) {
        return 0;
    }
    const RuleRow& row = kRules[rule.type - 1];
    if (!row.isBroken(CountPresent(rule, container))) {
        return 0;
    }
    std::string text(row.intro);
    if (!row.afterFirst.empty()) {
        text.append(rule.subjects[0]).append(row.afterFirst);
    }
    text += JoinSubjects(rule, container, row.listed);
    // The text is a local string, so the view in the finding ends with this call, and a hook that
    // keeps it must copy it.
    return hook.Report({.code = row.warningCode,
                        .text = text,
                        .segmentNumber = container.segment.Number(),
                        .segmentTag = container.segment.Tag(),
                        .elementCode = row.elementCode,
                        .elementPosition = container.position});
}

int CheckRules(const std::vector<SchemaRule>& rules, const Container& container,
               ValidationReportHook& hook) {
    for (const SchemaRule& rule : rules) {
        RETURN_IF_ERROR(CheckSyntaxRule(rule, container, hook));
    }
    return 0;
}

}  // namespace

int ValidateSegmentRules(const EdiSegment& segment, ValidationReportHook* hook) {
    const SchemaSegment* definition = segment.Definition();
    if (definition == nullptr || hook == nullptr) {
        return 0;
    }
    RETURN_IF_ERROR(CheckRules(definition->rules, {segment, {}}, *hook));
    // Stops at the shorter of the two lists: an element past the definition has no rules, and a
    // composite that the segment does not reach is not checked.
    for (int i = 0; i < std::min(segment.ElementCount(), definition->ElementCount()); ++i) {
        const SchemaElement& element = definition->Elements()[i];
        if (!element.IsComposite() || element.rules.empty()) {
            continue;
        }
        EdiElement repetition = segment.GetElement(i).FirstRepetition();
        // Each repetition is looked at by itself, so a component in the first one cannot complete
        // a pair in the second. Where there is no repetition, even a rule that asks for at least
        // one component reports nothing.
        for (; repetition; repetition = repetition.NextRepetition()) {
            RETURN_IF_ERROR(CheckRules(element.rules, {segment, repetition, i + 1}, *hook));
        }
    }
    return 0;
}
