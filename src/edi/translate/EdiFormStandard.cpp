/*
 * Stands between a document form and the EDI standard whose data it carries: it is an EdiStandard
 * itself, but passes questions on to inner_. Until SelectInnerStandard has chosen one, directly or
 * through StartDocument, inner_ is null and many methods give a neutral answer. Reading needs
 * ReadDelimiters, StartDocument, ReadSyntaxVersion and ReadNamedDelimiters in this order.
 * DescribeDelimiters and ShowHeader go the other way and replace delimiters that the document
 * cannot show. Restart drops the choice, but standards once made stay in standards_ for reuse.
 */
#include "edi/translate/EdiFormStandard.h"

#include <algorithm>
#include <span>

#include "edi/engine/standards/EdifactStandard.h"
#include "edi/engine/standards/Hl7Standard.h"
#include "edi/engine/standards/StandardNumbers.h"
#include "edi/schema/SchemaModel.h"
#include "edi/translate/FormCharacters.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Delimiter = char EdiDelimiters::*;

constexpr Failure kBinaryNotInForm{
    1014,
    "A binary element has bytes that are no text. This form of the document cannot hold them."};
constexpr Failure kWideDelimiter{1099, "Invalid input: A delimiter is no single byte."};

// Pointers to members, so that ShownDelimiters can put each delimiter through the same test. The
// decimal mark is not among them.
constexpr Delimiter kDelimiters[] = {
    &EdiDelimiters::segmentTerminator,   &EdiDelimiters::elementSeparator,
    &EdiDelimiters::componentSeparator,  &EdiDelimiters::subComponentSeparator,
    &EdiDelimiters::repetitionSeparator, &EdiDelimiters::releaseCharacter};
constexpr Delimiter kElementSeparator[] = {&EdiDelimiters::elementSeparator};
constexpr Delimiter kComponentSeparator[] = {&EdiDelimiters::componentSeparator};
constexpr Delimiter kRepetitionSeparator[] = {&EdiDelimiters::repetitionSeparator};

// Of those that are bytes in every code page.
constexpr bool IsCharacterOfXml(char byte) {
    // The cast makes bytes from 0x80 up compare as large; where char is signed they would be
    // negative and fail.
    return static_cast<unsigned char>(byte) >= ' ' || byte == '\t' || byte == '\r' || byte == '\n';
}

// An element of a header whose bytes are delimiters, and which ones.
struct NamingElement {
    int index;
    std::span<const Delimiter> delimiters;
};

// X12 names two delimiters in its ISA, in the 11th and 16th elements, which are 10 and 15 when
// counted from 0. For HL7 the first two elements are taken in each of the three headers. The
// arrays are static because the returned spans point into them.
std::span<const NamingElement> NamingElementsOf(const EdiStandard* standard, Envelope header) {
    static constexpr NamingElement kX12[] = {{10, kRepetitionSeparator}, {15, kComponentSeparator}};
    static constexpr NamingElement kHl7[] = {{0, kElementSeparator}, {1, kEncodingCharacters}};
    if (standard == nullptr || header > Envelope::TransactionHeader) {
        return {};
    }
    if (standard->Id() == StandardId::X12 && header == Envelope::InterchangeHeader) {
        return kX12;
    }
    return standard->Id() == StandardId::Hl7 ? kHl7 : std::span<const NamingElement>();
}

}  // namespace

EdiFormStandard::EdiFormStandard(const StandardTable& table) : EdiStandard(table) {}

EdiFormStandard::~EdiFormStandard() = default;

void EdiFormStandard::Restart() {
    EdiStandard::Restart();
    // StartDocument puts the tags of the inner standard in place; this brings back the form's own.
    SetTags(Table().tags);
    settings = {};
    inner_ = nullptr;
    isa11IsSeparator_ = true;
    delimitersFromDocument_ = false;
    RestartDocument();
}

void EdiFormStandard::SelectInnerStandard(StandardId id) {
    inner_ = nullptr;
    if (IsForm(id)) {
        return;
    }
    std::unique_ptr<EdiStandard>& standard = standards_[static_cast<std::size_t>(id)];
    if (standard == nullptr) {
        standard = MakeEdiStandard(id);
        standard->SetOwner(Owner());
    }
    inner_ = standard.get();
    // The object may have served an earlier document, so it is restarted first. The settings
    // follow, so that Restart cannot undo them.
    inner_->Restart();
    inner_->SetCheckQualifiers(ChecksQualifiers());
    inner_->SetRepetitionFlag(isa11IsSeparator_);
    if (settings.allowShortIsa) {
        inner_->AcceptUnusualHeader(true);
    }
}

// --- What documents tell ---

std::string_view EdiFormStandard::InnerTag(const EdiSegment& segment, Envelope which) const {
    return which == Envelope::None || inner_ == nullptr ? segment.Tag() : inner_->Tag(which);
}

bool EdiFormStandard::HoldsAsText(std::string_view bytes) const {
    if (!IsTextOfCodePage(bytes, platform::ResolveCodePage(CodePage()))) {
        return false;
    }
    if (Id() != StandardId::XmlInput) {
        return true;
    }
    // Readers of XML cut the blanks around a value, unless the element before it tells its length.
    return (!inner_->HasPackages() || Trimmed(bytes).size() == bytes.size()) &&
           std::ranges::all_of(bytes, IsCharacterOfXml);
}

// Needs inner_ to be set. With packages the bytes are written as Base64; without them the call
// fails with 1014.
int EdiFormStandard::EncodeBinary(std::string_view bytes, ByteString& out) const {
    return inner_->HasPackages()
               ? out.AppendBase64(bytes.data(), static_cast<std::int64_t>(bytes.size()))
               : ReportToOwner(kBinaryNotInForm);
}

// XML has no control characters but tab and line ends.
bool EdiFormStandard::CanShow(char delimiter) const {
    // Whether such a byte is a character of its own or a part of a longer one depends on the code
    // page.
    if (static_cast<unsigned char>(delimiter) >= 0x80) {
        const std::uint32_t codePage = platform::ResolveCodePage(CodePage());
        return IsTextOfCodePage(DelimitersAsText({&delimiter, 1}, codePage), codePage);
    }
    // '\0' passes because it marks a delimiter that is not in use.
    return IsCharacterOfXml(delimiter) || delimiter == '\0' || Id() != StandardId::XmlInput;
}

// Those of the standard in place of the ones that cannot be shown; all of them, if one is in use.
EdiDelimiters EdiFormStandard::ShownDelimiters() const {
    const EdiDelimiters& usual = (inner_ != nullptr ? inner_->Table() : Table()).delimiters;
    EdiDelimiters shown = delimiters_;
    for (const Delimiter delimiter : kDelimiters) {
        if (CanShow(shown.*delimiter)) {
            continue;
        }
        // If the usual byte already serves as another delimiter, two roles would share it. Say the
        // element separator is 0x1D, which XML cannot show, while its usual replacement '*' is in
        // use as component separator: then the whole usual set is taken, apart from the decimal
        // mark.
        if (usual.*delimiter != '\0' && shown.IsAnyDelimiter(usual.*delimiter)) {
            shown = usual;
            shown.decimalMark = delimiters_.decimalMark;
            break;
        }
        shown.*delimiter = usual.*delimiter;
    }
    return shown;
}

std::string EdiFormStandard::DescribeDelimiters() const {
    if (delimiters_.elementSeparator == 0) {
        return {};
    }
    const EdiDelimiters delimiters = ShownDelimiters();
    const auto shown = [](char delimiter) { return delimiter == 0 ? ' ' : delimiter; };
    const bool hasRelease = inner_ == nullptr || inner_->Id() != StandardId::X12;
    // This is the order of the EDIFACT UNA segment, so ReadDelimiters can parse the text after
    // putting "UNA" in front. A blank fills the place of a release character or repetition
    // separator that is not in use. Without a segment terminator five bytes remain, which
    // ReadDelimiters still accepts.
    const char bytes[] = {shown(delimiters.componentSeparator),
                          shown(delimiters.elementSeparator),
                          delimiters.decimalMark,
                          hasRelease ? shown(delimiters.releaseCharacter) : ' ',
                          shown(delimiters.repetitionSeparator),
                          delimiters.segmentTerminator};
    return DelimitersAsText({bytes, delimiters.segmentTerminator == 0 ? 5U : 6U}, CodePage());
}

// The caller's header is not changed. When a delimiter in it has to be written differently,
// segment is pointed at shownHeader_, whose content lasts until the next call that needs a copy.
int EdiFormStandard::ShowHeader(const EdiSegment*& segment, Envelope which) {
    for (const NamingElement& element : NamingElementsOf(inner_, which)) {
        std::string_view value;
        if (element.index >= segment->ElementCount() ||
            !segment->GetPlainValue(element.index, value)) {
            continue;
        }
        std::string bytes(value);
        for (std::size_t i = 0; i < std::min(bytes.size(), element.delimiters.size()); ++i) {
            if (!CanShow(bytes[i])) {
                const char shown = ShownDelimiters().*element.delimiters[i];
                // ShownDelimiters has '\0' for a delimiter that is not in use, and the byte of the
                // standard is then written in its place.
                bytes[i] = shown != 0 ? shown : inner_->Table().delimiters.*element.delimiters[i];
            }
        }
        const std::string text = DelimitersAsText(bytes, CodePage());
        if (text != value) {
            shownHeader_ = *segment;
            segment = &shownHeader_;
            RETURN_IF_ERROR(shownHeader_.SetElementValue(element.index, text));
        }
    }
    return 0;
}

int EdiFormStandard::ReadDelimiters(std::string_view text) {
    std::string bytes;
    if (!TextAsDelimiters(text, CodePage(), bytes)) {
        return ReportToOwner(kWideDelimiter);
    }
    // Fewer than five bytes count as no delimiters named. The result is just stored here, because
    // StartDocument applies it once the inner standard is known.
    namedDelimiters_ = {};
    if (bytes.size() >= 5) {
        ParseServiceStringAdvice("UNA" + bytes, namedDelimiters_);
    }
    delimitersFromDocument_ = !namedDelimiters_.IsEmpty();
    return 0;
}

// The name of the first element tells the standard: ISA01 begins with ISA, the tag of the X12
// interchange header. A header without elements tells nothing, so an inner standard must have been
// selected before and must allow an empty one. Otherwise the result is false, which FinishHeader
// turns into 1014.
bool EdiFormStandard::StartDocument(std::string_view firstElement, bool hasElements) {
    if (hasElements) {
        inner_ = nullptr;
        for (const StandardNumbers& row : kStandardNumbers) {
            const StandardTable& table = TableOf(row.id);
            if (!IsForm(row.id) && table.headerInData && firstElement.starts_with(table.tags[0])) {
                SelectInnerStandard(row.id);
            }
        }
    }
    const bool mayBeEmpty =
        inner_ != nullptr && (inner_->Table().envelopesAreOptional || !inner_->HasHeaderInData());
    if (inner_ == nullptr || (!hasElements && !mayBeEmpty)) {
        return false;
    }
    SetTags(inner_->Table().tags);
    // Documents name five delimiters; the others are those of the standard.
    if (delimitersFromDocument_ || delimiters_.elementSeparator == 0) {
        // Delimiters that were set earlier stay when the document names none.
        delimiters_ = inner_->Table().delimiters;
    }
    if (delimitersFromDocument_) {
        delimiters_.componentSeparator = namedDelimiters_.componentSeparator;
        delimiters_.elementSeparator = namedDelimiters_.elementSeparator;
        // No ISA could tell readers of one: what it is meant to hide would be structure to them.
        delimiters_.releaseCharacter =
            inner_->Id() == StandardId::X12 ? '\0' : namedDelimiters_.releaseCharacter;
        delimiters_.repetitionSeparator = namedDelimiters_.repetitionSeparator;
        delimiters_.segmentTerminator = namedDelimiters_.segmentTerminator;
        delimiters_.decimalMark = namedDelimiters_.decimalMark;
    }
    return true;
}

int EdiFormStandard::ReadNamedDelimiters(EdiSegment& header) {
    // The reverse of ShowHeader: the delimiters come as text of the document and go back into the
    // header as single bytes.
    for (const NamingElement& element : NamingElementsOf(inner_, Classify(header.Tag()))) {
        std::string_view text;
        std::string bytes;
        if (element.index >= header.ElementCount() || !header.GetPlainValue(element.index, text)) {
            continue;
        }
        if (!TextAsDelimiters(text, CodePage(), bytes)) {
            return ReportToOwner(kWideDelimiter);
        }
        RETURN_IF_ERROR(bytes == text ? 0 : header.SetElementValue(element.index, bytes));
    }
    // Fetched after the loop, when the element holds bytes. In ^~\& the character at index 3 is
    // '&', the sub-component separator, for which the text given to ReadDelimiters has no place.
    const EdiElement encoding = header.GetElement(1);
    if (inner_->Id() == StandardId::Hl7 && encoding && encoding.Value().size() >= 4) {
        delimiters_.subComponentSeparator = encoding.Value()[3];
    }
    return 0;
}

// In UNB+UNOC:3 the version is 3, the second component of the first element. If it is missing or
// empty, the inner standard keeps the version it has.
void EdiFormStandard::ReadSyntaxVersion(const EdiSegment& header) {
    if (IsTag(Envelope::InterchangeHeader, header.Tag())) {
        const EdiElement syntax = header.GetElement(0);
        const EdiComponentValue version = syntax ? syntax.GetComponent(1) : EdiComponentValue();
        if (version && !version.Value().empty()) {
            inner_->SetSyntaxVersion(StrToInt(version.Value().data()));
        }
    }
}

int EdiFormStandard::ReportAtPlace(int code, std::string_view text) const {
    std::string message(text);
    message.append(" Line ").append(std::to_string(line_));
    const std::string path = PathInDocument();
    return ReportToOwner(code, message.append(path.empty() ? "" : ", ").append(path).append("."));
}

// --- What the inner standard answers ---

const ByteString& EdiFormStandard::GetVersion() const {
    return inner_ != nullptr ? inner_->GetVersion() : version_;
}

void EdiFormStandard::SetVersion(std::string_view version) {
    // The text may be that of the inner standard.
    EdiStandard::SetVersion(version);
    if (inner_ != nullptr) {
        inner_->SetVersion(version_.View());
    }
}

void EdiFormStandard::SetCheckQualifiers(bool check) {
    // Kept here as well, because SelectInnerStandard passes the value on to a standard that is
    // chosen later.
    EdiStandard::SetCheckQualifiers(check);
    if (inner_ != nullptr) {
        inner_->SetCheckQualifiers(check);
    }
}

void EdiFormStandard::SetRepetitionFlag(bool isa11IsSeparator) {
    isa11IsSeparator_ = isa11IsSeparator;
    if (inner_ != nullptr) {
        inner_->SetRepetitionFlag(isa11IsSeparator);
    }
}

bool EdiFormStandard::AllowsRepetition() const {
    return inner_ == nullptr || inner_->AllowsRepetition();
}

int EdiFormStandard::ParseHeader(std::string_view, EdiSegment&, bool& found) {
    // Reports no header whatever the text is; for a form, EdiFormBuilder makes the headers from
    // the elements of the document.
    found = false;
    return 0;
}

int EdiFormStandard::CheckHeader(EdiSegment& segment) {
    // A record in one piece is cut into its fields. One that is too long stays, to be refused.
    const SchemaSegment* record = segment.Definition();
    const bool isWholeRecord = inner_ != nullptr && inner_->GetFixedTagLength() > 0 &&
                               record != nullptr && segment.ElementCount() == 1;
    std::string_view text;
    // Leaves before the inner standard gets to the record. A negative GetRecordLength sets no
    // limit.
    if (isWholeRecord &&
        (!segment.GetPlainValue(0, text) ||
         (record->GetRecordLength() >= 0 && std::ssize(text) > record->GetRecordLength()))) {
        return 0;
    }
    return inner_ != nullptr ? inner_->CheckHeader(segment) : 0;
}

const SchemaSegment* EdiFormStandard::GetEnvelopeDefinition(std::string_view tag) const {
    // Null is an answer that callers must expect: EdiFormBuilder then places no elements and pads
    // nothing.
    return inner_ != nullptr ? inner_->GetEnvelopeDefinition(tag) : nullptr;
}

const SchemaSegment* EdiFormStandard::DefinitionToCheck(const EdiSegment& segment) const {
    return inner_ != nullptr ? inner_->DefinitionToCheck(segment) : segment.Definition();
}

int EdiFormStandard::GetTransactionType(const EdiSegment& header, ByteString& out) const {
    // Without an inner standard, out stays untouched and the call still succeeds. The two methods
    // below do the same.
    return inner_ != nullptr ? inner_->GetTransactionType(header, out) : 0;
}

int EdiFormStandard::GetControlNumber(Envelope header, const EdiSegment& segment,
                                      ByteString& out) const {
    return inner_ != nullptr ? inner_->GetControlNumber(header, segment, out) : 0;
}

int EdiFormStandard::GetTrailerControlNumber(const EdiSegment& trailer, ByteString& out) const {
    return inner_ != nullptr ? inner_->GetTrailerControlNumber(trailer, out) : 0;
}

// --- Envelope segments ---

int EdiFormStandard::BuildInterchangeHeader(EdiSegment& segment) {
    // The inner standard fills the segment first and the tag is set afterwards, so the tag of this
    // object wins over one that the inner standard wrote. The other build methods below keep the
    // same order.
    RETURN_IF_ERROR(inner_ != nullptr ? inner_->BuildInterchangeHeader(segment) : 0);
    return segment.SetTag(Tag(Envelope::InterchangeHeader));
}

int EdiFormStandard::BuildGroupHeader(EdiSegment& segment) {
    RETURN_IF_ERROR(inner_ != nullptr ? inner_->BuildGroupHeader(segment) : 0);
    return segment.SetTag(Tag(Envelope::GroupHeader));
}

int EdiFormStandard::BuildTransactionHeader(const SchemaTransactionSet* schema,
                                            std::string_view type, EdiSegment& segment) {
    RETURN_IF_ERROR(inner_ != nullptr ? inner_->BuildTransactionHeader(schema, type, segment) : 0);
    return segment.SetTag(Tag(Envelope::TransactionHeader));
}

int EdiFormStandard::BuildInterchangeTrailer(const EdiSegment& header, EdiSegment& trailer,
                                             int count) {
    RETURN_IF_ERROR(inner_ != nullptr ? inner_->BuildInterchangeTrailer(header, trailer, count)
                                      : 0);
    return trailer.SetTag(Tag(Envelope::InterchangeTrailer));
}

int EdiFormStandard::BuildGroupTrailer(const EdiSegment& header, EdiSegment& trailer, int count) {
    RETURN_IF_ERROR(inner_ != nullptr ? inner_->BuildGroupTrailer(header, trailer, count) : 0);
    return trailer.SetTag(Tag(Envelope::GroupTrailer));
}

// EdiFormBuilder passes a null schema and a count that includes header and trailer: a message with
// 3 segments between them arrives with 5.
int EdiFormStandard::BuildTransactionTrailer(const SchemaTransactionSet* schema,
                                             const EdiSegment& header, EdiSegment& trailer,
                                             int count) {
    RETURN_IF_ERROR(
        inner_ != nullptr ? inner_->BuildTransactionTrailer(schema, header, trailer, count) : 0);
    return trailer.SetTag(Tag(Envelope::TransactionTrailer));
}
