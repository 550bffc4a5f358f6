// What follows a complete segment: envelope, counts, control numbers, events and checks.
#include <algorithm>
#include <string>
#include <utility>

#include "edi/engine/parser/EdiParser.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

// The control number getters give this result when the element is not there. A group header turns
// it into a warning, and CheckTrailer passes over it unless repeatsFindings is set.
constexpr int kNoElement = 1011;
constexpr int kHeaderTooShort = 1102;

// MissingInMessage uses it to get one text out of a run of the cursor. The non-zero answer asks
// for a stop at the first finding.
struct FirstFinding final : ValidationReportHook {
    int Report(const ValidationWarning& warning) override {
        text = warning.text;
        return 1;
    }
    std::string text;
};

}  // namespace

// A wrong header with which the parse can go on, and how it is reported.
struct EdiParser::HeaderFinding {
    int result;  // of the check
    WarningCode warningCode;
    std::string_view interchangeCode;
    std::string_view elementCode;
};

struct EdiParser::TrailerFindings {
    WarningCode countCode;
    WarningCode controlNumberCode;
    std::string_view interchangeCode;  // of a wrong control number
};

// Takes a segment from its number to its validation. OpenTransactionOf calls it again, nested, for
// the header that it builds. A step that fails ends it, so a segment that its handler refuses is
// not validated.
int EdiParser::ProcessSegment(EdiSegment& segment) {
    using Step = int (EdiParser::*)(EdiSegment&);
    // The value of the Envelope is the index, so the order here has to follow that of the enum.
    // The assertion below notices a wrong number of entries, but not a wrong order.
    static constexpr Step kSteps[] = {
        // by Envelope
        &EdiParser::ProcessInterchangeHeader, &EdiParser::ProcessGroupHeader,
        &EdiParser::ProcessTransactionHeader, &EdiParser::ProcessTransactionTrailer,
        &EdiParser::ProcessGroupTrailer,      &EdiParser::ProcessInterchangeTrailer,
        &EdiParser::ProcessDataSegment,
    };
    static_assert(std::size(kSteps) == static_cast<std::size_t>(Envelope::None) + 1);
    // Segments that are built on the way are not those that the cursor has checked.
    const int structureFindings = std::exchange(structureFindings_, -1);
    segment.SetNumber(static_cast<int>(++envelope_.segmentNumber));
    const Envelope which = standard_->Classify(segment.Tag());
    // Bound before the checks, because CheckTrailer asks the definition whether the count is
    // optional, and ValidateSegment skips a segment that has none.
    if (which != Envelope::None && segment.Definition() == nullptr) {
        segment.BindDefinition(standard_->GetEnvelopeDefinition(segment.Tag()));
    }
    if (which != Envelope::None) {
        // An envelope segment ends a row of stray segments, so the next one outside a transaction
        // is reported again.
        envelope_.outsideIsExplained = false;
        RETURN_IF_ERROR(package_.AwaitsTrailer() ? PassPackage(segment) : 0);
    }
    // Records are cut into their fields there.
    if (which != Envelope::None || reading_ != Reading::Scanner) {
        RETURN_IF_ERROR(CheckHeaderSegment(segment));
    }
    RETURN_IF_ERROR((this->*kSteps[static_cast<std::size_t>(which)])(segment));
    // What the parser builds for headers and trailers that the data leaves out has no values. The
    // XML and JSON forms show it as an empty segment.
    const bool isBuilt =
        &segment != &segment_ || (which != Envelope::None && segment.ElementCount() == 0 &&
                                  standard_->GetInnerStandard() != nullptr);
    return isBuilt ? 0 : ValidateSegment(segment, structureFindings);
}

// Rules such as what a trailer counts come from the inner standard where there is one. Control
// numbers are read through standard_ itself, which knows the form of the data.
const EdiStandard& EdiParser::EnvelopeStandard() const {
    const EdiStandard* inner = standard_->GetInnerStandard();
    return inner == nullptr ? *standard_ : *inner;
}

// --- Headers ---

int EdiParser::CheckHeaderSegment(EdiSegment& segment) {
    // A result with a row here is reported as a warning, and the answer of the hook decides
    // whether the parse goes on. 1103, for instance, becomes kUnknownValue with the codes 014 and
    // 8. After 1102 the parse ends whatever the answer is.
    static constexpr HeaderFinding kFindings[] = {
        {1101, kMissingElement, "024", "1"},
        {kHeaderTooShort, kMissingElement, "022", "1"},
        {1103, kUnknownValue, "014", "8"},
        {1104, kUnknownValue, "015", "9"},
    };
    const int result = standard_->CheckHeader(segment);
    if (result == 0) {
        return 0;
    }
    for (const HeaderFinding& finding : kFindings) {
        if (finding.result != result) {
            continue;
        }
        if (result != kHeaderTooShort) {
            return ReportHeaderWarning(segment, finding);
        }
        // Nothing can follow such a header, but the host still gets to see it.
        const std::string text = owner_.LastErrorText();
        (void)ReportHeaderWarning(segment, finding);
        (void)listener_.StartInterchange(segment);
        // The answers of both calls are dropped. The text was copied before them, because they run
        // other code that can leave an error text of its own.
        return owner_.ReportFailure(result, text);
    }
    return result;
}

// The text is the one that the check left.
int EdiParser::ReportHeaderWarning(const EdiSegment& header, const HeaderFinding& finding) {
    const std::string text = owner_.LastErrorText();
    return hook_.Report({.code = finding.warningCode,
                         .text = text,
                         .segmentNumber = header.Number(),
                         .segmentTag = header.Tag(),
                         .interchangeCode = finding.interchangeCode,
                         .elementCode = finding.elementCode,
                         .elementPosition = header.ElementCount() + 1});
}

int EdiParser::ProcessInterchangeHeader(EdiSegment& segment) {
    if (envelope_.interchangeOpen && !standard_->HasInterchangeTrailer()) {
        RETURN_IF_ERROR(CloseInterchange());
    }
    // One that the lookahead could not see, for the blanks in its tag.
    if (envelope_.interchangeOpen && reading_ != Reading::Document &&
        standard_->HasTransactionTrailer()) {
        return owner_.ReportFailure(kOpenInterchange);
    }
    // The old transaction is closed while its counts are still there, as the resets below would
    // lose them.
    RETURN_IF_ERROR(CloseTransactionWithoutTrailer());
    envelope_.interchangeOpen = true;
    RETURN_IF_ERROR(listener_.StartInterchange(segment));
    envelope_.groups = 0;
    envelope_.segments = 0;
    envelope_.transactions = 0;
    envelope_.interchangeControlNumber.Clear();
    return standard_->GetInterchangeControlNumber(segment, envelope_.interchangeControlNumber);
}

int EdiParser::ProcessGroupHeader(EdiSegment& segment) {
    static constexpr HeaderFinding kNoControlNumber{kNoElement, kMissingElement, "024", "1"};
    RETURN_IF_ERROR(CloseTransactionWithoutTrailer());
    RETURN_IF_ERROR(listener_.StartFunctionalGroup(segment));
    // The group trailer is compared with the transactions of its own group, the interchange
    // trailer with the groups. Two groups with 3 and 2 transactions are checked against 3, then 2,
    // and at the end 2.
    envelope_.transactions = 0;
    ++envelope_.groups;
    envelope_.groupControlNumber.Clear();
    const int code = standard_->GetGroupControlNumber(segment, envelope_.groupControlNumber);
    return code == kNoElement ? ReportHeaderWarning(segment, kNoControlNumber) : code;
}

int EdiParser::ProcessTransactionHeader(EdiSegment& segment) {
    RETURN_IF_ERROR(CloseTransactionWithoutTrailer());
    envelope_.transactionOpen = true;
    envelope_.endIsTold = false;
    RETURN_IF_ERROR(StartTransactionSchema(segment));
    // StartTransactionSchema clears the cursor and starts it on the new schema, so the header can
    // be passed only after that.
    cursor_.PassHeader(segment);
    RETURN_IF_ERROR(standard_->PlaceElements(segment, segment.Definition()));
    RETURN_IF_ERROR(listener_.StartTransaction(segment));
    const EdiStandard& standard = EnvelopeStandard();
    ++envelope_.transactions;
    // The header counts as a segment where the standard has one, and so does the trailer later. A
    // header, 3 data segments and a trailer give 1 + 3 + 1 = 5.
    envelope_.segments = standard.HasTransactionHeader() ? 1 : 0;
    envelope_.transactionControlNumber.Clear();
    RETURN_IF_ERROR(
        standard_->GetTransactionControlNumber(segment, envelope_.transactionControlNumber));
    // Decides what the interchange trailer is compared with when no group header came. With
    // countsMessages, groups stays 0 and 3 transactions are expected as 3. Without it, they are
    // expected as 1 group.
    if (envelope_.groups == 0 && !standard.Table().countsMessages) {
        envelope_.groups = 1;
    }
    return 0;
}

// --- Trailers ---

// What the data leaves out is built when the next envelope segment arrives.
int EdiParser::CloseTransactionWithoutTrailer() {
    return envelope_.transactionOpen && !standard_->HasTransactionTrailer() ? CloseTransaction()
                                                                            : 0;
}

int EdiParser::ProcessTransactionTrailer(EdiSegment& segment) {
    // The loops are closed while transactionOpen is still true, because CursorContext derives from
    // it the trailer tag and whether unplaced segments are reported.
    RETURN_IF_ERROR(cursor_.CloseLoops(CursorContext()));
    envelope_.transactionOpen = false;
    RETURN_IF_ERROR(listener_.EndTransaction(segment));
    envelope_.segments += EnvelopeStandard().HasTransactionTrailer() ? 1 : 0;
    return CheckTrailer(segment, {kWrongSegmentCount, kOtherTransactionNumber, "000"},
                        envelope_.segments, envelope_.transactionControlNumber);
}

int EdiParser::ProcessGroupTrailer(EdiSegment& segment) {
    RETURN_IF_ERROR(CloseTransactionWithoutTrailer());
    RETURN_IF_ERROR(listener_.EndFunctionalGroup(segment));
    RETURN_IF_ERROR(CheckTrailer(segment, {kWrongTransactionCount, kOtherGroupNumber, "000"},
                                 envelope_.transactions, envelope_.groupControlNumber));
    // A second trailer ends no group. Without groups, the interchange goes on counting.
    envelope_.transactions = envelope_.groups == 0 ? envelope_.transactions : 0;
    envelope_.groupControlNumber.Clear();
    return 0;
}

int EdiParser::ProcessInterchangeTrailer(EdiSegment& segment) {
    RETURN_IF_ERROR(CloseTransactionWithoutTrailer());
    envelope_.interchangeOpen = false;
    RETURN_IF_ERROR(listener_.EndInterchange(segment));
    // Groups are counted where there are any, and else transactions: 2 groups with 5 transactions
    // give 2, but 5 transactions with groups at 0 give 5.
    const unsigned count = envelope_.groups != 0 ? envelope_.groups : envelope_.transactions;
    RETURN_IF_ERROR(CheckTrailer(segment, {kWrongGroupCount, kOtherInterchangeNumber, "001"}, count,
                                 envelope_.interchangeControlNumber));
    envelope_.interchangeControlNumber.Clear();
    envelope_.groupControlNumber.Clear();
    envelope_.transactionControlNumber.Clear();
    reading_ = Reading::Header;
    return 0;
}

int EdiParser::CheckTrailer(const EdiSegment& trailer, const TrailerFindings& codes,
                            unsigned actualCount, const ByteString& expectedControlNumber) {
    // When nobody wants findings, the control number is not even read, so an error in reading it
    // does not end the parse either.
    if (!hook_.WantsFindings()) {
        return 0;
    }
    ValidationWarning warning{
        .segmentNumber = trailer.Number(), .segmentTag = trailer.Tag(), .elementCode = "7"};
    const EdiElement count = trailer.GetElement(0);
    const int actual = static_cast<int>(actualCount);
    // A count may be absent altogether, or empty where its definition makes it optional. An empty
    // one that is mandatory or has no definition is still compared.
    const bool isLeftOut =
        !count || (count.Definition() != nullptr && count.IsOptional() && !count.HasValue());
    if (!isLeftOut && StrToInt(count.Value().data()) != actual) {
        const std::string text = std::string(count.GetName()) +
                                 " has an invalid total count number. Actual count was " +
                                 std::to_string(actual);
        warning.code = codes.countCode;
        warning.text = text;
        RETURN_IF_ERROR(hook_.Report(warning));
    }
    if (!EnvelopeStandard().TrailerCarriesControlNumber()) {
        return 0;
    }
    ByteString found;
    const int code = standard_->GetTrailerControlNumber(trailer, found);
    if (code != 0 && code != kNoElement) {
        return code;
    }
    // A trailer without a control number passes, except with repeatsFindings. The text below then
    // names the trailer's tag if there is no element to name.
    if (found.Equals(expectedControlNumber) || (code == kNoElement && !repeatsFindings)) {
        return 0;
    }
    const EdiElement element = trailer.GetElement(1);
    const std::string text = std::string(element ? element.GetName() : trailer.Tag()) +
                             " has an invalid control number. Expected value was: " +
                             std::string(expectedControlNumber.View());
    warning.code = codes.controlNumberCode;
    warning.text = text;
    warning.interchangeCode = codes.interchangeCode;
    return hook_.Report(warning);
}

// --- Data segments ---

int EdiParser::ProcessDataSegment(EdiSegment& segment) {
    if (!envelope_.transactionOpen && !standard_->HasTransactionHeader()) {
        // Has to come before the counting: the built header puts the number of segments to its
        // start value, and this segment is then the first one added to it.
        RETURN_IF_ERROR(OpenTransactionOf(segment));
    }
    ++envelope_.segments;
    envelope_.endIsTold = false;
    RETURN_IF_ERROR(listener_.Segment(segment));
    if (package_.Concerns(segment.Tag()) && EnvelopeStandard().HasPackages()) {
        RETURN_IF_ERROR(PassPackage(segment));
    }
    RETURN_IF_ERROR(envelope_.transactionOpen ? 0 : ReportOutsideTransaction(segment));
    if (cursor_.IsActive() && hook_.WantsFindings()) {
        // CursorContext switches the structure check of the cursor off for standards with fixed
        // tags, so it is done here for them.
        if (standard_->GetFixedTagLength() > 0) {
            RETURN_IF_ERROR(ValidateSegmentStructure(segment, segment.Definition(), &hook_, true));
        }
        const SchemaNode* child = cursor_.CurrentChild();
        if (child != nullptr && child == segment.Definition()) {
            RETURN_IF_ERROR(
                CheckOccurrences(*child, &hook_, cursor_.CurrentCount(), segment.Number()));
        }
    }
    if (standard_->HasTransactionTrailer() || !EndsTransaction(segment)) {
        return 0;
    }
    RETURN_IF_ERROR(CloseTransaction());
    envelope_.outsideIsExplained = true;  // senders add segments of their own at the end
    return 0;
}

// Of an EDIFACT package. Its trailer repeats length and reference, as others repeat a count and a
// control number. Where it is not there, the length was wrong.
int EdiParser::PassPackage(const EdiSegment& segment) {
    const std::string_view tag = segment.Tag();
    const bool isTrailer = tag == EdifactPackage::kTrailer;
    if (isTrailer && package_.AwaitsTrailer()) {
        RETURN_IF_ERROR(CheckTrailer(segment, {kWrongSegmentCount, kOtherTransactionNumber, "000"},
                                     static_cast<unsigned>(package_.ObjectLength()),
                                     ByteString(package_.Reference())));
    } else if (isTrailer || (package_.AwaitsTrailer() && !EdifactPackage::ProtectsObject(tag))) {
        // Either a trailer came without its header, or another segment came while the trailer was
        // due. Tags that ProtectsObject accepts may stand in between without a finding.
        RETURN_IF_ERROR(
            ReportMissingEnvelope(isTrailer ? EdifactPackage::kHeader : EdifactPackage::kTrailer,
                                  hook_.WantsFindings() ? &hook_ : nullptr, segment.Number(), tag));
    }
    // Between the messages, trailers count a package as one of them.
    envelope_.transactions += !envelope_.transactionOpen && tag == EdifactPackage::kHeader ? 1 : 0;
    // Comes after the checks, which need the state from before this segment.
    package_.Pass(segment);
    if (package_.AwaitsObject() && reading_ == Reading::Scanner) {
        reading_ = Reading::Object;
    }
    return 0;
}

// No count of a trailer covers such segments. One finding is enough for all in a row.
int EdiParser::ReportOutsideTransaction(const EdiSegment& segment) {
    const EdiStandard& standard = EnvelopeStandard();
    const bool isEmpty = Trimmed(segment.Tag()).empty() && segment.TrimmedElementCount() == 0;
    // The exchange has to stay last, so that a segment that needs no transaction does not use up
    // the one finding. Of three stray segments in a row, the first sets the flag and is reported,
    // and the other two find it set.
    if (!hook_.WantsFindings() || isEmpty || standard.BelongsToNoTransaction(segment.Tag()) ||
        standard.NeedsNoPlace(segment) || std::exchange(envelope_.outsideIsExplained, true)) {
        return 0;
    }
    return ReportMissingEnvelope(standard.Tag(Envelope::TransactionHeader), &hook_,
                                 segment.Number(), segment.Tag());
}

// The data has no transaction headers: the first record tells what the message is.
int EdiParser::OpenTransactionOf(EdiSegment& firstSegment) {
    const std::string type(firstSegment.Tag());
    builtTransaction_.Reset();
    RETURN_IF_ERROR(builtTransaction_.AddElement(records_.LastRecord()));
    RETURN_IF_ERROR(standard_->BuildTransactionHeader(nullptr, type, builtTransaction_));
    RETURN_IF_ERROR(builtTransaction_.SetTag(standard_->Tag(Envelope::TransactionHeader)));
    // The built header goes the way of a real one, so schema, counts and events are set up alike.
    // As it is not segment_, it is not validated.
    RETURN_IF_ERROR(ProcessSegment(builtTransaction_));
    if (!cursor_.IsActive()) {
        return 0;
    }
    // The schema came with the header that was just built, so the first segment can take its place
    // in it only now.
    RETURN_IF_ERROR(MatchSegment(firstSegment));
    return standard_->CheckHeader(firstSegment);
}

// Without trailers, the segment that the schema lists last ends a message. HL7 may repeat it.
bool EdiParser::EndsTransaction(const EdiSegment& segment) const {
    if (!envelope_.transactionOpen || schema_ == nullptr || schema_->ChildCount() <= 2) {
        return false;
    }
    const SchemaNode& last = *schema_->Child(schema_->ChildCount() - 1);
    // A loop at the end of the schema gives no sign of the end. For HL7, the last segment must
    // also be limited to one occurrence, since with more the first would close the message and
    // leave its repeats outside.
    if (last.Kind() != SchemaNodeKind::Segment || last.GetTag() != segment.Tag() ||
        (EnvelopeStandard().Id() == StandardId::Hl7 &&
         (last.maxOccurs != 1 || !lastSegmentEndsHl7))) {
        return false;
    }
    // The same tag may also stand earlier in the schema.
    return segment.Definition() == nullptr || segment.Definition() == &last;
}

int EdiParser::ValidateSegment(const EdiSegment& segment, int structureFindings) {
    if (segment.Definition() == nullptr || !hook_.WantsFindings()) {
        return 0;
    }
    const EdiStandard& standard = EnvelopeStandard();
    if (standard.IsTagAlone(segment)) {
        return 0;
    }
    const bool mayTrail = allowTrailingSeparator || standard.Table().lastElementMayBeEmpty;
    // With -1 nobody has checked the elements yet, so all of it is done here. With 0 the cursor
    // found nothing, and just the trailing separator is left to test. With 2 its findings are out
    // already, and the elements are checked again only if repeatsFindings is set.
    if (structureFindings < 0 || (structureFindings > 0 && repeatsFindings)) {
        RETURN_IF_ERROR(ValidateSegmentElements(segment, standard.DefinitionToCheck(segment),
                                                &hook_, mayTrail,
                                                standard.GetFixedTagLength() > 0));
    } else if (!mayTrail) {
        RETURN_IF_ERROR(CheckTrailingSeparator(segment, &hook_));
    }
    return crossFieldValidation ? ValidateSegmentRules(segment, &hook_) : 0;
}

// --- The schema ---

int EdiParser::StartTransactionSchema(const EdiSegment& header) {
    ByteString type;
    RETURN_IF_ERROR(standard_->GetTransactionType(header, type));
    // Cleared before the schema is let go, because the cursor works on the nodes of that schema.
    cursor_.Clear();
    schema_.reset();
    RETURN_IF_ERROR(listener_.ResolveSchema(*standard_, type.View(), schema_));
    if (schema_ != nullptr) {
        cursor_.Start(*schema_);
    }
    return 0;
}

std::string EdiParser::MissingInMessage() const {
    if (!envelope_.transactionOpen || standard_->HasTransactionTrailer() ||
        !hook_.WantsFindings()) {
        return {};
    }
    // Finish runs on a copy, so asking does not move the real cursor. Without a finding the text
    // stays empty, which is also the answer where transactions have trailers.
    FirstFinding finding;
    (void)SchemaCursor(cursor_).Finish({.hook = &finding});
    return finding.text;
}

MatchContext EdiParser::CursorContext() {
    const bool awaitsTrailer =
        envelope_.transactionOpen && EnvelopeStandard().HasTransactionTrailer();
    // The segment number is that of the next segment, for one that is matched before
    // ProcessSegment numbers it: with 4 numbered so far, a finding of the cursor carries 5.
    return {.listener = &listener_,
            .hook = hook_.WantsFindings() ? &hook_ : nullptr,
            .segmentNumber = static_cast<int>(envelope_.segmentNumber + 1),
            .checkStructure = standard_->GetFixedTagLength() < 1,
            .isRecord = reading_ == Reading::Document && EnvelopeStandard().GetFixedTagLength() > 0,
            .trailerTag =
                awaitsTrailer ? standard_->Tag(Envelope::TransactionTrailer) : std::string_view(),
            .reportsUnplaced = envelope_.transactionOpen,
            .form = reading_ == Reading::Document ? standard_ : nullptr};
}

int EdiParser::MatchSegment(EdiSegment& segment) {
    const EdiStandard& standard = EnvelopeStandard();
    if (standard.IsTagAlone(segment)) {
        return MatchTagAlone(segment);
    }
    MatchContext context = CursorContext();
    context.reportsUnplaced = context.reportsUnplaced && !standard.NeedsNoPlace(segment);
    return cursor_.Match(segment, context, structureFindings_);
}

// Senders leave segments empty that they have nothing to say in. Such a tag takes its place where
// that gives no finding, and else none.
int EdiParser::MatchTagAlone(EdiSegment& segment) {
    MatchContext context = CursorContext();
    CountingReportHook findings;
    // The place is tried on a copy, with a hook that only counts and no listener, so neither the
    // host nor cursor_ notices an attempt that fails.
    SchemaCursor preview(cursor_);
    RETURN_IF_ERROR(preview.Match(
        segment,
        {.hook = &findings, .checkStructure = false, .reportsUnplaced = true, .form = context.form},
        structureFindings_));
    // Unplaced segments are reported in this trial, so no finding means that there is a current
    // child to look at. One occurrence too many then counts as a finding too.
    if (findings.Count() == 0) {
        RETURN_IF_ERROR(
            CheckOccurrences(*preview.CurrentChild(), &findings, preview.CurrentCount(), 0));
    }
    // Takes back what the trial may have bound. If the segment gets no place, it stays without
    // definition and ValidateSegment leaves it alone.
    segment.BindDefinition(nullptr);
    context.hook = nullptr;
    return findings.Count() > 0 ? 0 : cursor_.Match(segment, context, structureFindings_);
}
