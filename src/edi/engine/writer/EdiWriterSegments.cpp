// The pending segment of the writer: how it is built, checked and written.
#include <algorithm>
#include <string>

#include "edi/engine/writer/EdiWriter.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr Failure kNoSegment{
    1010, "A new segment must be started before writing elements or components to it."};
constexpr Failure kNoElement{1010,
                             "StartElement must be called before calling WriteComponentString."};
constexpr Failure kNoInterchange{
    1010, "Cannot create a new TA1 segment before creating a interchange first."};
constexpr Failure kNoTransaction{
    1010, "Cannot create a new segment before creating a transaction first."};
constexpr Failure kNoRepetition{
    1010, "The current EDI standard/version does not support repeatable elements."};
constexpr Failure kDocumentEnded{1010, "The document was ended while its segment was checked."};
constexpr Failure kIsaTooLong{1099, "Element ISA17 is not defined in the schema, but is present."};

// An ISA header in the X12 layout has sixteen elements at most: with 16 RenderSegment goes on,
// with 17 it reports kIsaTooLong.
constexpr int kIsaElements = 16;

// Searches depth first in the order of the children, so a segment inside an earlier loop wins over
// one that stands later at the outer level. Null means that no level below the parent has the tag.
const SchemaSegment* FindByTag(const SchemaNode& parent, std::string_view tag) {
    for (int i = 0; i < parent.ChildCount(); ++i) {
        const SchemaNode& child = *parent.Child(i);
        if (child.Kind() == SchemaNodeKind::Segment) {
            if (child.GetTag() == tag) {
                return static_cast<const SchemaSegment*>(&child);
            }
        } else if (const SchemaSegment* found = FindByTag(child, tag)) {
            return found;
        }
    }
    return nullptr;
}

// A path leads to one place. A tag alone also finds its first segment in a loop.
const SchemaSegment* FindDefinition(const SchemaTransactionSet& schema, std::string_view path) {
    const SchemaSegment* found = schema.FindSegmentByPath(path);
    // A path with a slash that leads nowhere stays unfound. Only a bare tag falls back to the
    // search through the loops.
    return found == nullptr && path.find('/') == std::string_view::npos ? FindByTag(schema, path)
                                                                        : found;
}

// Readers pass over blanks in a tag, and over marks before it.
std::string TagAsRead(std::string_view tag) {
    std::string read(tag);
    std::erase_if(read, [](char byte) {
        // The cast is needed where char is signed: bytes from 0x80 up would be negative there,
        // compare as less than a blank and be erased from the tag.
        return static_cast<unsigned char>(byte) <= ' ' ||
               kByteOrderMark.find(byte) != std::string_view::npos;
    });
    return read;
}

}  // namespace

// --- Segments ---

int EdiWriter::CheckLevel(const SegmentStart& start) {
    if (start.path == "TA1") {
        return level_ == Level::Interchange ? 0 : ReportFailure(kNoInterchange);
    }
    // Three cases pass: any segment within a transaction, a trailer at whatever level, and, once a
    // level is open, a segment that the envelope standard places outside transactions.
    return level_ == Level::Transaction || start.isTrailer ||
                   (level_ != Level::None && EnvelopeStandard().BelongsToNoTransaction(start.path))
               ? 0
               : ReportFailure(kNoTransaction);
}

// Refuses a tag that would read back as something else. Delimiters and line ends are refused in
// the loop; a tag of up to three bytes without blanks or control bytes then needs no more than the
// length check, and only unusual tags are compared in the form that readers would see.
int EdiWriter::CheckTag(std::string_view tag) {
    const EdiStandard& standard = Standard();
    const EdiDelimiters& delimiters = standard.Delimiters();
    const bool hasLines = standard.Table().segmentsAreLines;
    bool isUsual = tag.size() <= 3;
    for (const char byte : tag) {
        // Where segments are lines, the release character may stand in a tag, so it counts as a
        // delimiter only in the other standards.
        const bool isReleased = byte == delimiters.releaseCharacter && !hasLines;
        if (delimiters.EndsTag(byte) || isReleased || byte == '\0' || byte == '\r' ||
            byte == '\n') {
            return ReportFailure(1099, {"Segment tag ", tag, " contains a delimiter."});
        }
        isUsual = isUsual && byte > ' ';
    }
    const int fixedLength = standard.GetFixedTagLength();
    // With a fixed length of 2, "ABC" is refused for its size and "A " for its blank.
    if (fixedLength > 0 && (!isUsual || std::ssize(tag) != fixedLength)) {
        return ReportFailure(1099, {"Segment tag ", tag, " is no record type."});
    }
    if (isUsual) {
        return 0;
    }
    // The first three bytes make a line a header.
    const std::string read = TagAsRead(tag);
    // The comparison uses the stripped form, because a tag such as "U NB" would be read as UNB and
    // open an interchange that the writer knows nothing of.
    const bool beginsHeader = hasLines && standard.NamesDelimiters(read.substr(0, 3));
    if (beginsHeader || standard.Classify(read) != Envelope::None) {
        return ReportFailure(1099, {"Segment tag ", tag, " names a level of the output."});
    }
    // Other readers than those of HL7 pass over blanks in a tag. One alone stands for no tag.
    const bool losesBlanks = !hasLines && tag != " " && std::ranges::any_of(tag, IsBlankChar);
    return losesBlanks ? ReportFailure(1099, {"Segment tag ", tag, " contains a blank."}) : 0;
}

// The segment before this one is written here and not when its last element was set, so an error
// returned from here may concern that earlier segment.
int EdiWriter::StartSegment(const SegmentStart& start) {
    // Checked before Flush as well, so that a start at the wrong level leaves the pending segment
    // in place and the host can go on with it.
    RETURN_IF_ERROR(CheckLevel(start));
    RETURN_IF_ERROR(Flush());
    RETURN_IF_ERROR(CheckLevel(start));  // a handler may have ended it
    const SchemaSegment* definition = start.definition;
    // A copy keeps what it brought, even if that is no definition. Any other start must be found
    // in the schema, or else among the envelope segments, once a schema is loaded. Without a
    // definition ValidateSegment lets the segment pass unchecked.
    if (definition == nullptr && schema_ != nullptr && !start.isCopy) {
        definition = FindDefinition(*schema_, start.path);
        if (definition == nullptr) {
            definition = Standard().GetEnvelopeDefinition(start.path);
        }
        if (definition == nullptr) {
            return ReportFailure(1004, {"The segment with tag ", start.path,
                                        " is not defined in the specified schema"});
        }
    }
    // An explicit tag comes first. Otherwise the definition gives it, so that a path like
    // "N1Loop1/N1" is written as N1, and without a definition the path itself is the tag.
    const std::string_view tag = !start.tag.empty()      ? start.tag
                                 : definition == nullptr ? start.path
                                                         : definition->GetTag();
    RETURN_IF_ERROR(CheckTag(tag));
    pending_.Reset(definition);
    RETURN_IF_ERROR(tag == pending_.Tag() ? 0 : pending_.SetTag(tag));
    if (!start.segmentName.empty()) {
        pending_.SetSegmentName(start.segmentName);
    }
    BeginSegment();
    return 0;
}

// Writes a segment that was built elsewhere. The pending one goes out first, which keeps the order
// of the calls. The segment carries the writer's next number only during the write and gets its
// own back afterwards, also when the write fails.
int EdiWriter::WriteComplete(EdiSegment& segment, bool isTrailer) {
    const SegmentStart start{.path = segment.Tag(), .isTrailer = isTrailer};
    RETURN_IF_ERROR(CheckLevel(start));
    if (HasPendingSegment()) {
        RETURN_IF_ERROR(Flush());
        RETURN_IF_ERROR(CheckLevel(start));
    }
    RETURN_IF_ERROR(CheckTag(segment.Tag()));
    const int number = segment.Number();
    segment.SetNumber(segmentNumber_++);
    const int code = WriteSegment(segment, !isTrailer);
    segment.SetNumber(number);
    return code;
}

// The number is taken at the start, so a segment that Flush drops or that fails its checks has
// still used one up.
void EdiWriter::BeginSegment() {
    cursor_ = {};
    pending_.SetNumber(segmentNumber_++);
}

// Once WriteSegment is called, the segment has left pending_ for good, whether the write succeeds
// or not: a refused segment is not tried again by the next Flush.
int EdiWriter::Flush() {
    if (!HasPendingSegment()) {
        return 0;
    }
    // Where envelopes are optional, an envelope segment without elements that ranks before the
    // transaction header is dropped without output, and that is no error.
    if (pending_.ElementCount() == 0 && Standard().Table().envelopesAreOptional &&
        Standard().Classify(pending_.Tag()) < Envelope::TransactionHeader) {
        pending_.Reset();
        return 0;
    }
    // A tag alone would be text to readers of HL7.
    if (pending_.ElementCount() == 0 && pending_.Definition() == nullptr &&
        Standard().Table().segmentsAreLines) {
        RETURN_IF_ERROR(pending_.AddElement());
    }
    // Handlers may start the next segment while this one goes out.
    EdiSegment segment = std::move(pending_);
    // Reset before the write, so that a handler that starts a segment finds nothing pending and
    // does not flush this one a second time.
    pending_.Reset();
    cursor_ = {};
    const int code = WriteSegment(segment);
    // A segment that a handler began in the meantime must survive, so the old one is put back only
    // into an empty place.
    if (!HasPendingSegment()) {
        segment.Reset();
        pending_ = std::move(segment);  // for its memory
    }
    return code;
}

// All checks and the rendering come before WriteOutput, so a segment that fails in them leaves no
// bytes in the output. With isData off, the control number must be present, and NoteWritten gets
// to see the segment.
int EdiWriter::WriteSegment(const EdiSegment& segment, bool isData) {
    // Validation reports to handlers, and one of them may end the document. A changed document_
    // shows this, and the segment must then not land in whatever comes next.
    const int document = document_;
    RETURN_IF_ERROR(isData ? 0 : Standard().CheckControlNumberPresent(segment));
    RETURN_IF_ERROR(ValidateSegment(segment));
    if (document != document_) {
        return ReportFailure(kDocumentEnded);
    }
    RETURN_IF_ERROR(CheckPackage(segment));
    ByteString serviceString;
    RETURN_IF_ERROR(level_ == Level::Interchange ? RenderServiceString(segment, serviceString) : 0);
    // The buffer is moved out to reuse its memory, and no other write can touch it while this one
    // runs. It goes back at the end on failure too.
    ByteString text = std::move(rendered_);
    int code = RenderSegment(segment, text);
    if (code == 0) {
        const bool isObject = IsObject(segment);
        // The object of a package is raw data and no segment, so it is left out of the count.
        segments_ += isObject ? 0 : 1;
        if (!isData) {
            NoteWritten(segment);
        }
        // In EDI, whatever stands before the object would be its first bytes.
        const bool isAlone =
            (isObject || package_.AwaitsObject()) && Standard().GetInnerStandard() == nullptr;
        const std::string_view suffix = isAlone ? std::string_view() : SuffixText();
        if (serviceString.IsEmpty()) {
            code = WriteOutput({text.View()}, suffix);
        } else {
            serviceStringWritten_ = true;
            code = WriteOutput({serviceString.View(), text.View()}, suffix);
        }
    }
    text.Recycle();
    rendered_ = std::move(text);
    return code;
}

// The tag alone does not decide: where the envelope standard has no packages, a segment with the
// same tag is an ordinary one.
bool EdiWriter::IsObject(const EdiSegment& segment) const {
    return segment.Tag() == EdifactPackage::kObject && EnvelopeStandard().HasPackages();
}

// Readers count the bytes that an UNO tells, whatever they are.
int EdiWriter::CheckPackage(const EdiSegment& segment) {
    if (!package_.Concerns(segment.Tag()) || !EnvelopeStandard().HasPackages()) {
        return 0;
    }
    const bool isObject = IsObject(segment);
    // The length is measured on the single element that holds the object. With any other number of
    // elements it is taken as 0, which differs from every announced length above 0.
    const std::size_t length =
        isObject && segment.ElementCount() == 1 ? segment.ValueAt(0).size() : 0;
    const bool protectsObject =
        package_.MayBeProtected() && EdifactPackage::OpensProtection(segment.Tag());
    // Refused are an object that no UNO announced, another segment where the object is due, and an
    // object of the wrong size: after an UNO that tells 120 bytes, one of 118 fails. A segment
    // that opens protection may come between, as long as the package still allows it.
    if ((isObject != package_.AwaitsObject() && !protectsObject) ||
        (isObject && length != package_.ObjectLength())) {
        return ReportFailure(
            1099, {"The length in UNO is not that of the object behind it: ",
                   std::to_string(package_.AwaitsObject() ? package_.ObjectLength() : 0), "."});
    }
    if (level_ != Level::Transaction && segment.Tag() == EdifactPackage::kHeader) {
        CountTransaction();  // as one of the messages
    }
    // Pass moves the state of the package on and therefore comes last: a refused segment leaves
    // the state as it was.
    package_.Pass(segment);
    return 0;
}

int EdiWriter::ValidateSegment(const EdiSegment& segment) {
    if (segment.Definition() == nullptr || !WantsFindings()) {
        return 0;
    }
    RETURN_IF_ERROR(ValidateSegmentElements(segment, Standard().DefinitionToCheck(segment), this,
                                            true, EnvelopeStandard().GetFixedTagLength() > 0));
    // Rules between elements are looked at only when the checks of the single elements have
    // returned 0.
    return crossFieldValidation_ ? ValidateSegmentRules(segment, this) : 0;
}

// What it has to name depends on the interchange header, so both leave together.
int EdiWriter::RenderServiceString(const EdiSegment& segment, ByteString& out) {
    const EdiStandard& standard = Standard();
    if (!includeUna_ || !standard.IsTag(Envelope::InterchangeHeader, segment.Tag())) {
        return 0;
    }
    const EdiDelimiters chosen = standard.ChosenFor(segment);
    // A document whose separators are not the usual ones cannot be read without it.
    if (serviceStringWritten_ && standard.Delimiters() == standard.Table().delimiters &&
        standard.NamedBy(segment, chosen) == chosen) {
        // Reached for a later interchange at the earliest: the delimiters are those of the table,
        // and the header by itself leads readers to the chosen ones.
        return 0;
    }
    RETURN_IF_ERROR(standard.GetServiceStringAdvice(chosen, out));
    // Once an advice is rendered its delimiters count, and hasServiceString_ keeps RenderSegment
    // from replacing them with those that the header names.
    if (!out.IsEmpty()) {
        hasServiceString_ = true;
        namedDelimiters_ = chosen;
    }
    return 0;
}

SegmentLayout EdiWriter::LayoutOf(const EdiSegment& segment) const {
    const EdiStandard& standard = Standard();
    const SegmentLayout headerLayout = standard.Table().headerLayout;
    if (headerLayout != SegmentLayout::Delimited && standard.NamesDelimiters(segment.Tag())) {
        return headerLayout;
    }
    // A fixed tag length alone does not make a record. If an element separator is set, the segment
    // is written with delimiters all the same.
    return standard.GetFixedTagLength() > 0 && standard.Delimiters().elementSeparator == 0
               ? SegmentLayout::Record
               : SegmentLayout::Delimited;
}

// Appends to out. An object goes out byte for byte, without tag, separators or release characters,
// since its length has to match the one in the UNO.
int EdiWriter::RenderSegment(const EdiSegment& segment, ByteString& out) {
    if (IsObject(segment)) {
        return out.Append(segment.ValueAt(0));
    }
    const SegmentLayout layout = LayoutOf(segment);
    if (layout == SegmentLayout::X12Header && segment.ElementCount() > kIsaElements) {
        return ReportFailure(kIsaTooLong);  // its terminator is known by its place
    }
    // Done before the call below, because that asks for the delimiters in force and the header
    // itself must already be written with them.
    if (!hasServiceString_ && Standard().NamesDelimiters(segment.Tag())) {
        namedDelimiters_ = Standard().NamedBy(segment, Standard().Delimiters());
    }
    // The leading colons select the free function. Without them the name would find this member,
    // which takes other arguments.
    const int code = ::RenderSegment(segment, DelimitersInForce(), layout, includeEmptyElements_,
                                     out, Standard().BinaryElementOf(segment.Tag()));
    // No setting would help then.
    return code == kNoRepeatDelimiter.code && !AllowsRepetition() ? ReportFailure(kNoRepetition)
                                                                  : code;
}

// Trailers are built from the headers as the host completed them.
void EdiWriter::NoteWritten(const EdiSegment& segment) {
    if (level_ != Level::None && segment.Tag() == HeaderOf(level_).Tag()) {
        HeaderOf(level_) = segment;
    }
    if (!Standard().Table().envelopesAreOptional) {
        return;
    }
    const Envelope which = Standard().Classify(segment.Tag());
    batches_ += which == Envelope::GroupHeader ? 1 : 0;
    // A group trailer clears the group header, and an interchange trailer clears both, so that no
    // later trailer is built from a header whose level is closed.
    if (which == Envelope::GroupTrailer || which == Envelope::InterchangeTrailer) {
        HeaderOf(Level::Group).Reset();
    }
    if (which == Envelope::InterchangeTrailer) {
        HeaderOf(Level::Interchange).Reset();
    }
}

// --- Elements and their parts ---

int EdiWriter::CheckSegmentStarted() {
    return HasPendingSegment() ? 0 : ReportFailure(kNoSegment);
}

// While isStarted is set, cursor_.element is the place of the open element, and otherwise that of
// the next one. A start with place 0 open therefore counts it and opens place 1.
int EdiWriter::StartElement() {
    RETURN_IF_ERROR(CountPendingElement());
    const SchemaSegment* definition = pending_.Definition();
    // Places count from 0, so a definition with 5 elements refuses place 5.
    if (definition != nullptr && cursor_.element >= definition->ElementCount()) {
        return ReportFailure(1010,
                             {"Transaction schema does not include a data element at position ",
                              std::to_string(cursor_.element)});
    }
    // Component and sub-component fall back to their defaults here, so the parts of each element
    // are counted afresh.
    cursor_ = {.element = cursor_.element, .isStarted = true};
    return 0;
}

// Clearing isStarted makes a second call harmless: an element is counted once.
int EdiWriter::CountPendingElement() {
    RETURN_IF_ERROR(CheckSegmentStarted());
    if (cursor_.isStarted) {
        ++cursor_.element;
        cursor_.isStarted = false;
    }
    return 0;
}

bool EdiWriter::BinaryIsNext() const {
    const int next = cursor_.element + (cursor_.isStarted ? 1 : 0);
    const SchemaSegment* segment = pending_.Definition();
    const SchemaElement* element = segment == nullptr ? nullptr : segment->GetElement(next);
    // BinaryElementOf counts from 1 and the cursor from 0, so an answer of 2 means place 1.
    return EnvelopeStandard().BinaryElementOf(pending_.Tag()) == next + 1 ||
           (element != nullptr && element->dataType == SchemaDataType::B);
}

// The place of a value that is refused is passed, and stays empty: hosts count on theirs.
int EdiWriter::WriteElementValue(std::string_view value) {
    RETURN_IF_ERROR(StartElement());
    // On failure the element stays open, and the next StartElement counts it. That is how its
    // place is kept.
    RETURN_IF_ERROR(pending_.SetElementValue(cursor_.element, value));
    return CountPendingElement();
}

// Moves the cursor and leaves pending_ alone, so places skipped at the end of a segment add no
// elements to it.
int EdiWriter::SkipElement() {
    RETURN_IF_ERROR(StartElement());
    return CountPendingElement();
}

int EdiWriter::StartRepetition() {
    RETURN_IF_ERROR(CheckSegmentStarted());
    if (!AllowsRepetition()) {
        return ReportFailure(kNoRepetition);
    }
    if (DelimitersInForce().repetitionSeparator == 0) {
        return ReportFailure(kNoRepeatDelimiter);
    }
    // After WriteElementValue the element is already counted, so the repetition belongs to the
    // place before the cursor. With the cursor at 3 it is added to place 2, and the cursor goes
    // back to 2, where the next value fills the new repetition.
    const int element = cursor_.isStarted ? cursor_.element : cursor_.element - 1;
    RETURN_IF_ERROR(pending_.AddRepetition(element));
    cursor_ = {.element = element, .isStarted = cursor_.isStarted};
    return 0;
}

int EdiWriter::StartComponent() {
    RETURN_IF_ERROR(CheckSegmentStarted());
    ++cursor_.component;
    // The first WriteSubComponentString raises this to 0.
    cursor_.subComponent = -1;
    return 0;
}

// Moves on to the next component by itself. A StartComponent just before it would leave an empty
// component in between.
int EdiWriter::WriteComponentString(std::string_view value) {
    RETURN_IF_ERROR(CheckSegmentStarted());
    if (!cursor_.isStarted) {
        return ReportFailure(kNoElement);
    }
    RETURN_IF_ERROR(StartComponent());
    return pending_.SetComponentValue(cursor_.element, cursor_.component, value);
}

// Stays in the component that StartComponent opened; calls in a row fill its parts 0, 1, 2.
int EdiWriter::WriteSubComponentString(std::string_view value) {
    RETURN_IF_ERROR(CheckSegmentStarted());
    if (!cursor_.isStarted) {
        return ReportFailure(kNoElement);
    }
    ++cursor_.subComponent;
    return pending_.SetSubComponentValue(cursor_.element, cursor_.component, cursor_.subComponent,
                                         value);
}
