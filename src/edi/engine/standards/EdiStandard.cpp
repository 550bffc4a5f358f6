/*
 * Gives the EDI standards their common behaviour, steered by the constant table that each handler
 * hands to the constructor. Tags from that table are reduced to sketches, by which Classify tells
 * envelope segments from data; the checks and the host numbers build on its answer. Trailers are
 * built from a finished header: its control number is read at the position the table gives and
 * written behind the count. Delimiters are the state that changes while reading: ChangeDelimiters
 * sets those of one interchange, and BeginInterchange must run before the next to bring the
 * earlier ones back. Restart returns to the table's settings but leaves the tags alone.
 */
#include "edi/engine/standards/EdiStandard.h"

#include <algorithm>

#include "edi/engine/standards/EdifactPackage.h"
#include "edi/engine/standards/EdifactStandard.h"
#include "edi/engine/standards/Hl7Standard.h"
#include "edi/engine/standards/TradacomsStandard.h"
#include "edi/engine/standards/VdaStandard.h"
#include "edi/engine/standards/X12Standard.h"
#include "edi/schema/SchemaModel.h"
#include "edi/translate/JsonInputStandard.h"
#include "edi/translate/XmlInputStandard.h"

namespace {

// A name, not an address: nothing is ever loaded from it.
constexpr std::string_view kNamespaceUri = "urn:quorveledi:edi";

// The length, the first two bytes and the last: all of most tags.
std::uint32_t SketchOf(std::string_view tag) {
    // Tags that a standard lacks are empty and get 0, which Classify takes as no match.
    if (tag.size() < 2) {
        return 0;
    }
    // Without the step through unsigned char, a byte from 0x80 up could be negative and spill ones
    // over the other three fields.
    const auto at = [tag](std::size_t i) {
        return std::uint32_t{static_cast<unsigned char>(tag[i])};
    };
    // ISA gives 0x03415349: length 3, then A, S and I. With two or three bytes nothing is left
    // out, so equal sketches mean equal tags.
    return at(0) | at(1) << 8 | at(tag.size() - 1) << 16 |
           static_cast<std::uint32_t>(tag.size()) << 24;
}

}  // namespace

// Only a reference to the table is kept, so it must outlive the handler.
EdiStandard::EdiStandard(const StandardTable& table) : table_(table) {
    SetTags(table.tags);
    EdiStandard::Restart();
}

// Also drops a namespace set by the host. An override has to call this one, or the delimiters of
// the last interchange stay.
void EdiStandard::Restart() {
    // A sub-component separator that a host chose survives where the standard has none.
    const char subComponentSeparator = delimiters_.subComponentSeparator;
    delimiters_ = table_.delimiters;
    if (delimiters_.subComponentSeparator == 0) {
        delimiters_.subComponentSeparator = subComponentSeparator;
    }
    delimitersBefore_.reset();
    version_.Clear();
    (void)namespaceUri_.Assign(kNamespaceUri);
    checkQualifiers_ = false;
}

void EdiStandard::BeginInterchange() {
    // Without a saved set, the one in force stays, so a host's own choice lasts from one
    // interchange to the next.
    delimiters_ = delimitersBefore_.value_or(delimiters_);
    delimitersBefore_.reset();
    version_.Clear();
}

void EdiStandard::ChangeDelimiters(const EdiDelimiters& delimiters) {
    // Keeps the oldest set when called twice: with A in force, changes to B and then C still save
    // A. It is stored after SetDelimiters, which is virtual, so that an override cannot lose it.
    const EdiDelimiters before = delimitersBefore_.value_or(delimiters_);
    SetDelimiters(delimiters);
    delimitersBefore_ = before;
}

// Tags and sketches must change together, since Classify compares both by the same position.
void EdiStandard::SetTags(const std::array<std::string_view, 6>& tags) {
    tags_ = tags;
    std::transform(tags.begin(), tags.end(), sketches_.begin(), SketchOf);
}

// This runs for every segment.
Envelope EdiStandard::Classify(std::string_view tag) const {
    const std::uint32_t sketch = SketchOf(tag);
    for (std::size_t i = 0; i < sketches_.size() && sketch != 0; ++i) {
        // Longer tags need the full comparison: BATCH and BAXXH have the same sketch.
        if (sketch == sketches_[i] && (tag.size() <= 3 || tag == tags_[i])) {
            return static_cast<Envelope>(i);
        }
    }
    return Envelope::None;
}

int EdiStandard::ClassifyEnvelopeTag(const EdiSegment& segment) const {
    // Indexed by Envelope, so the order must follow that enum; the assertion below only checks the
    // count.
    static constexpr int kNumbers[] = {4, 11, 6, 9, 10, 5, 7};
    static_assert(std::size(kNumbers) == static_cast<std::size_t>(Envelope::None) + 1);
    return kNumbers[static_cast<std::size_t>(Classify(segment.Tag()))];
}

bool EdiStandard::BelongsToNoTransaction(std::string_view tag) const {
    static constexpr std::string_view kX12[] = {"TA1", "TA3", "ISB", "ISE", "ISX",
                                                "S1S", "S1E", "S3S", "S3E", "SVA"};
    // Where there are packages, this answer is final and the X12 list is not consulted.
    if (HasPackages()) {
        return tag == EdifactPackage::kHeader || tag == EdifactPackage::kObject ||
               tag == EdifactPackage::kTrailer || EdifactPackage::ProtectsObject(tag);
    }
    return Id() == StandardId::X12 && std::ranges::find(kX12, tag) != std::end(kX12);
}

std::string_view EdiStandard::TextIn(std::string_view given) const {
    if (!table_.textMayBeBuffer || !given.ends_with('\0')) {
        return given;
    }
    // For nothing but NULs the search gives npos, and adding 1 makes that 0: the text is empty.
    given = given.substr(0, given.find_last_not_of('\0') + 1);
    for (std::size_t end = 0; (end = given.find('\0', end)) != given.npos;) {
        // Always finds a byte, because the NULs at the end are already gone. In ABC, two NULs, XY,
        // the run is from 3 to 5, and EndsText sees ABC and XY.
        const std::size_t next = given.find_first_not_of('\0', end);
        if (EndsText(given.substr(0, end), given.substr(next))) {
            return given.substr(0, end);
        }
        // This run belongs to the data, so the search goes on behind it and the NULs stay in the
        // text.
        end = next;
    }
    return given;
}

// NULs may also fill a record, or stand between two documents.
bool EdiStandard::EndsText(std::string_view text, std::string_view behind) const {
    const bool endsLine = text.ends_with('\r') || text.ends_with('\n');
    // Fixed records may contain NULs as filling, so only a run behind a line end can end the text.
    if (table_.fixedTagLength > 0) {
        return endsLine;
    }
    const bool isWhole = endsLine || text.ends_with(delimiters_.segmentTerminator);
    // Text that breaks off inside a segment ends here. After a whole segment it goes on only if a
    // header that names delimiters follows, as the next document would begin with one.
    return !isWhole || !NamesDelimiters(behind.substr(0, 3));
}

int EdiStandard::BinaryElementOf(std::string_view tag) const {
    for (const BinarySegment& segment : table_.binarySegments) {
        if (segment.element != 0 && segment.tag == tag) {
            return segment.element;
        }
    }
    return 0;
}

bool EdiStandard::HasPackages() const {
    return BinaryElementOf(EdifactPackage::kObject) != 0;
}

// Fills gaps in order, and each separator filled in counts as taken for the next. If the header
// uses the usual release character as its element separator, the release character stays unset.
EdiDelimiters EdiStandard::NamedBy(const EdiSegment&, EdiDelimiters delimiters) const {
    const EdiDelimiters& usual = table_.delimiters;
    for (const auto delimiter :
         {&EdiDelimiters::componentSeparator, &EdiDelimiters::repetitionSeparator,
          &EdiDelimiters::releaseCharacter}) {
        if (delimiters.*delimiter == '\0' && !delimiters.IsAnyDelimiter(usual.*delimiter)) {
            delimiters.*delimiter = usual.*delimiter;
        }
    }
    return delimiters;
}

int EdiStandard::GetTransactionType(const EdiSegment& header, ByteString& out) const {
    const EdiElement element = header.GetElement(table_.transactionTypeElement - 1);
    const EdiComponentValue first = element ? element.FirstComponent() : EdiComponentValue();
    // An element that is there but has no components adds nothing where a trigger event is
    // expected; otherwise its plain value is the type, and a missing element fails.
    if (!first) {
        return table_.typeHasTriggerEvent && element
                   ? 0
                   : header.AppendElementText(table_.transactionTypeElement - 1, out);
    }
    RETURN_IF_ERROR(out.Append(first.Value()));
    const EdiComponentValue second = first.Next();
    // ADT and A01 become ADT_A01. Without trigger events, further components are ignored:
    // ORDERS:D:96A gives ORDERS.
    if (table_.typeHasTriggerEvent && second) {
        RETURN_IF_ERROR(out.AppendChar('_'));
        RETURN_IF_ERROR(out.Append(second.Value()));
    }
    return 0;
}

int EdiStandard::GetControlNumber(Envelope header, const EdiSegment& segment,
                                  ByteString& out) const {
    // The table has three entries, so only the three header values of Envelope may be passed.
    const int element = table_.controlNumbers[static_cast<std::size_t>(header)];
    if (element == 0 || (table_.controlNumbersOptional && segment.ElementCount() < element)) {
        return 0;
    }
    return segment.AppendElementText(element - 1, out);
}

int EdiStandard::GetTrailerControlNumber(const EdiSegment& trailer, ByteString& out) const {
    return table_.trailerControlNumber ? trailer.AppendElementText(1, out) : 0;
}

int EdiStandard::GetServiceStringAdvice(const EdiDelimiters&, ByteString& out) const {
    out.Clear();
    return 0;
}

int EdiStandard::BindTransactionHeader(const SchemaTransactionSet* schema,
                                       EdiSegment& segment) const {
    const std::string_view tag = Tag(Envelope::TransactionHeader);
    const SchemaNode* first = schema == nullptr ? nullptr : schema->Child(0);
    // The kind is tested before the cast below, which checks nothing itself.
    const bool isHeader =
        first != nullptr && first->Kind() == SchemaNodeKind::Segment && first->GetTag() == tag;
    segment.Reset(isHeader ? static_cast<const SchemaSegment*>(first) : nullptr);
    return isHeader ? 0 : segment.SetTag(tag);
}

int EdiStandard::FillTrailer(Envelope header, const EdiSegment& headerSegment, EdiSegment& trailer,
                             int count) const {
    // Elements count from 0 here: the count goes to the first, the control number to the second,
    // where GetTrailerControlNumber reads it.
    RETURN_IF_ERROR(trailer.SetElementValue(0, std::to_string(count)));
    if (!TrailerCarriesControlNumber()) {
        return 0;
    }
    ByteString controlNumber;
    RETURN_IF_ERROR(GetControlNumber(header, headerSegment, controlNumber));
    return trailer.SetElementValue(1, controlNumber.View());
}

int EdiStandard::BuildInterchangeTrailer(const EdiSegment& header, EdiSegment& trailer, int count) {
    trailer.Reset(GetEnvelopeDefinition(Tag(Envelope::InterchangeTrailer)));
    // The header's Envelope is passed, not the trailer's, because it selects where the control
    // number is read.
    return FillTrailer(Envelope::InterchangeHeader, header, trailer, count);
}

int EdiStandard::BuildGroupTrailer(const EdiSegment& header, EdiSegment& trailer, int count) {
    trailer.Reset(GetEnvelopeDefinition(Tag(Envelope::GroupTrailer)));
    return FillTrailer(Envelope::GroupHeader, header, trailer, count);
}

int EdiStandard::BuildTransactionTrailer(const SchemaTransactionSet* schema,
                                         const EdiSegment& header, EdiSegment& trailer, int count) {
    const std::string_view tag = Tag(Envelope::TransactionTrailer);
    trailer.Reset(schema == nullptr ? nullptr : schema->FindSegmentByPath(tag));
    // Set explicitly, as there may be no schema, or none with a definition for this trailer.
    RETURN_IF_ERROR(trailer.SetTag(tag));
    return FillTrailer(Envelope::TransactionHeader, header, trailer, count);
}

int EdiStandard::CheckControlNumberPresent(const EdiSegment& segment) const {
    const auto header = static_cast<std::size_t>(Classify(segment.Tag()));
    // Trailers and data segments have positions from 3 up and pass here, before the index is used.
    // A number is demanded only where a trailer has to repeat it.
    if (header >= table_.controlNumbers.size() || table_.controlNumbers[header] == 0 ||
        !table_.trailerControlNumber || segment.HasValueAt(table_.controlNumbers[header] - 1)) {
        return 0;
    }
    std::string text = "Segment ";
    text.append(segment.Tag()).append(" does not have a value for field Control Number");
    return ReportToOwner(1011, text);
}

int EdiStandard::ReadDocument(std::string_view block, std::size_t& used, EdiSegment&,
                              DocumentStep& step) {
    // Claims the whole block and never delivers a segment; handlers that read documents override
    // this.
    used = block.size();
    step = DocumentStep::More;
    return 0;
}

std::unique_ptr<EdiStandard> MakeEdiStandard(StandardId id) {
    switch (id) {
        case StandardId::X12:
            return std::make_unique<X12Standard>();
        case StandardId::Edifact:
            return std::make_unique<EdifactStandard>();
        case StandardId::Tradacoms:
            return std::make_unique<TradacomsStandard>();
        case StandardId::Vda:
            return std::make_unique<VdaStandard>();
        case StandardId::Hl7:
            return std::make_unique<Hl7Standard>();
        case StandardId::XmlInput:
            return std::make_unique<XmlInputStandard>();
        case StandardId::JsonInput:
            return std::make_unique<JsonInputStandard>();
    }
    // Reached when a host's number, cast to the enum, matches no case; callers have to test for
    // null.
    return nullptr;
}
