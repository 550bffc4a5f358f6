#include "edi/translate/EdiFormStandard.h"

#include "edi/engine/standards/EdifactStandard.h"
#include "runtime/text/TextHelpers.h"

EdiFormStandard::EdiFormStandard(const StandardTable& table) : EdiStandard(table) {}

EdiFormStandard::~EdiFormStandard() = default;

void EdiFormStandard::Restart() {
    EdiStandard::Restart();
    SetTags(Table().tags);
    settings = {};
    inner_ = nullptr;
    isa11IsSeparator_ = true;
    delimitersFromDocument_ = false;
    RestartDocument();
}

void EdiFormStandard::SelectInnerStandard(StandardId id) {
    inner_ = nullptr;
    if (id == StandardId::XmlInput || id == StandardId::JsonInput) {
        return;
    }
    std::unique_ptr<EdiStandard>& standard = standards_[static_cast<std::size_t>(id)];
    if (standard == nullptr) {
        standard = MakeEdiStandard(id);
        standard->SetOwner(Owner());
    }
    inner_ = standard.get();
    inner_->Restart();
    inner_->SetCheckQualifiers(ChecksQualifiers());
    inner_->SetRepetitionFlag(isa11IsSeparator_);
}

// --- What documents tell ---

std::string_view EdiFormStandard::InnerTag(const EdiSegment& segment, Envelope which) const {
    return which == Envelope::None || inner_ == nullptr ? segment.Tag() : inner_->Tag(which);
}

int EdiFormStandard::DescribeDelimiters(ByteString& out) const {
    if (delimiters_.elementSeparator == 0) {
        return 0;
    }
    const auto shown = [](char delimiter) { return delimiter == 0 ? ' ' : delimiter; };
    const bool hasRelease = inner_ == nullptr || inner_->Id() != StandardId::X12;
    const char bytes[] = {shown(delimiters_.componentSeparator),
                          shown(delimiters_.elementSeparator),
                          delimiters_.decimalMark,
                          hasRelease ? shown(delimiters_.releaseCharacter) : ' ',
                          shown(delimiters_.repetitionSeparator),
                          delimiters_.segmentTerminator};
    return out.Append(bytes, delimiters_.segmentTerminator == 0 ? 5 : 6);
}

void EdiFormStandard::ReadDelimiters(std::string_view text) {
    namedDelimiters_ = {};
    if (text.size() >= 5) {
        ParseServiceStringAdvice("UNA" + std::string(text), namedDelimiters_);
    }
    delimitersFromDocument_ = !namedDelimiters_.IsEmpty();
}

bool EdiFormStandard::StartDocument(std::string_view firstElement, bool hasElements) {
    static constexpr StandardId kNamedByHeader[] = {StandardId::X12, StandardId::Edifact,
                                                    StandardId::Tradacoms, StandardId::Hl7};
    if (hasElements) {
        inner_ = nullptr;
        for (const StandardId id : kNamedByHeader) {
            if (firstElement.starts_with(TableOf(id).tags[0])) {
                SelectInnerStandard(id);
            }
        }
    }
    const bool mayBeEmpty =
        inner_ != nullptr && (inner_->Id() == StandardId::Hl7 || !inner_->HasHeaderInData());
    if (inner_ == nullptr || (!hasElements && !mayBeEmpty)) {
        return false;
    }
    SetTags(inner_->Table().tags);
    // Documents name five delimiters; the others are those of the standard.
    if (delimitersFromDocument_ || delimiters_.elementSeparator == 0) {
        delimiters_ = inner_->Table().delimiters;
    }
    if (delimitersFromDocument_) {
        delimiters_.componentSeparator = namedDelimiters_.componentSeparator;
        delimiters_.elementSeparator = namedDelimiters_.elementSeparator;
        delimiters_.releaseCharacter = namedDelimiters_.releaseCharacter;
        delimiters_.repetitionSeparator = namedDelimiters_.repetitionSeparator;
        delimiters_.segmentTerminator = namedDelimiters_.segmentTerminator;
        delimiters_.decimalMark = namedDelimiters_.decimalMark;
    }
    return true;
}

void EdiFormStandard::ReadHeader(const EdiSegment& header) {
    if (inner_->Id() == StandardId::Hl7) {
        const EdiElement encoding = header.GetElement(1);
        if (encoding && encoding.Value().size() >= 4) {
            delimiters_.subComponentSeparator = encoding.Value()[3];
        }
    } else if (inner_->Id() == StandardId::Edifact &&
               IsTag(Envelope::InterchangeHeader, header.Tag())) {
        const EdiElement syntax = header.GetElement(0);
        const EdiComponentValue version = syntax ? syntax.GetComponent(1) : EdiComponentValue();
        if (version && !version.Value().empty()) {
            static_cast<EdifactStandard&>(*inner_).SetSyntaxVersion(
                StrToInt(version.Value().data()));
        }
    }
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
    found = false;
    return 0;
}

int EdiFormStandard::CheckHeader(EdiSegment& segment) {
    return inner_ != nullptr ? inner_->CheckHeader(segment) : 0;
}

const SchemaSegment* EdiFormStandard::GetEnvelopeDefinition(std::string_view tag) const {
    return inner_ != nullptr ? inner_->GetEnvelopeDefinition(tag) : nullptr;
}

int EdiFormStandard::GetTransactionType(const EdiSegment& header, ByteString& out) const {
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

int EdiFormStandard::BuildTransactionTrailer(const SchemaTransactionSet* schema,
                                             const EdiSegment& header, EdiSegment& trailer,
                                             int count) {
    RETURN_IF_ERROR(
        inner_ != nullptr ? inner_->BuildTransactionTrailer(schema, header, trailer, count) : 0);
    return trailer.SetTag(Tag(Envelope::TransactionTrailer));
}
