#include "edi/engine/parser/EdiParser.h"

#include "edi/schema/SchemaModel.h"

EdiParser::EdiParser(ObjectBase& owner, EdiParserListener& listener, ValidationReportHook& hook)
    : owner_(owner), listener_(listener), hook_(hook) {
    for (EdiSegment* segment : {&segment_, &builtInterchange_, &builtTransaction_}) {
        segment->SetOwner(&owner);
    }
    tokenizer_.SetOwner(&owner);
}

EdiParser::~EdiParser() = default;

void EdiParser::SetStandard(EdiStandard* standard) {
    standard_ = standard;
    if (standard_->GetFixedTagLength() > 0) {
        records_.SetTagLength(standard_->GetFixedTagLength());
    }
    scanner_.Reset();
    tokenizer_.Reset();
    records_.Reset();
}

void EdiParser::ResetState() {
    ForgetHeader();
    reading_ = Reading::Header;
    raw_.clear();
    serviceStringRead_ = false;
    delimitersKnown_ = false;
    insideByte_ = false;
    bytesDone_ = 0;
    scanner_.Reset();
    tokenizer_.Reset();
    records_.Reset();
    if (standard_ != nullptr) {
        standard_->RestartDocument();
    }
    envelope_ = {};
    cursor_.Clear();
    schema_.reset();
    structureFindings_ = -1;
}

int EdiParser::BeginParse() {
    if (reading_ != Reading::Header || standard_->HasHeaderInData()) {
        return 0;
    }
    const int code = OpenInterchange();
    StartBody(false);
    return code;
}

int EdiParser::Feed(std::string_view block) {
    insideByte_ = false;
    while (!block.empty()) {
        // Every unit may end with another way to read on: an interchange trailer, an HL7 header.
        std::size_t used = 0;
        RETURN_IF_ERROR(reading_ == Reading::Header ? CollectHeader(block, used)
                                                    : ReadBody(block, used));
        block.remove_prefix(used);
    }
    return 0;
}

int EdiParser::ReadBody(std::string_view block, std::size_t& used) {
    switch (reading_) {
        case Reading::Scanner:
            return ScanBlock(block, used);
        case Reading::Tokenizer:
            return TokenizeBlock(block, used);
        case Reading::Records:
            return ReadRecords(block, used);
        default:
            return ReadDocument(block, used);
    }
}

int EdiParser::TakeBytes(std::string_view bytes, bool endsUnit) {
    insideByte_ = endsUnit && !bytes.empty();
    bytesDone_ += bytes.size() - (insideByte_ ? 1 : 0);
    if (bytes.size() >= EdiSegment::kMaxTextLength - raw_.size()) {
        return owner_.ReportFailure(kOutOfMemory);
    }
    raw_.append(bytes);
    return 0;
}

void EdiParser::EndUnit() {
    bytesDone_ += insideByte_ ? 1 : 0;
    insideByte_ = false;
}

// Takes the delimiters that are in force now: a handler of StartInterchange may have changed them.
void EdiParser::StartBody(bool anyLineEnd) {
    if (standard_->GetFixedTagLength() > 0) {
        reading_ = Reading::Records;
        return;
    }
    EdiDelimiters delimiters = standard_->Delimiters();
    if (anyLineEnd) {
        delimiters.segmentTerminator = '\0';
    }
    scanner_.SetDelimiters(delimiters);
    scanner_.SetStopTags(
        {standard_->Tag(Envelope::InterchangeHeader), standard_->Tag(Envelope::GroupHeader),
         standard_->Tag(Envelope::TransactionHeader), standard_->Tag(Envelope::TransactionTrailer),
         standard_->Tag(Envelope::GroupTrailer), standard_->Tag(Envelope::InterchangeTrailer)});
    scanner_.Reset();
    tokenizer_.SetDelimiters(delimiters);
    tokenizer_.Reset();
    reading_ = Reading::Scanner;
}

// --- Segments with delimiters ---

int EdiParser::ScanBlock(std::string_view block, std::size_t& used) {
    EdiSegmentScanner::Step step = EdiSegmentScanner::Step::More;
    const int code = scanner_.Scan(block, raw_.size(), used, step);
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), step == EdiSegmentScanner::Step::SegmentRead));
    if (code != 0) {
        return owner_.ReportFailure(kOutOfMemory);
    }
    if (step == EdiSegmentScanner::Step::TagRead) {
        return ResolveTag();
    }
    if (step == EdiSegmentScanner::Step::More) {
        return 0;
    }
    RETURN_IF_ERROR(scanner_.TakeSegment(raw_, segment_));
    return FinishSegment();
}

// The scanner has read the tag of an envelope segment.
int EdiParser::ResolveTag() {
    const std::string tag(scanner_.Tag());
    const Envelope which = standard_->Classify(tag);
    if (standard_->Id() == StandardId::Hl7 && which <= Envelope::TransactionHeader) {
        // Each header names its own delimiters, so the rest of its line is read as a new one.
        scanner_.Reset();
        ForgetHeader();
        unit_ = tag + standard_->Delimiters().elementSeparator;
        reading_ = Reading::Header;
        return 0;
    }
    const SchemaSegment* definition = standard_->GetEnvelopeDefinition(tag);
    if (definition == nullptr) {
        return 0;
    }
    scanner_.Reset();
    reading_ = Reading::Tokenizer;
    return tokenizer_.StartSegment(tag, definition);
}

int EdiParser::TokenizeBlock(std::string_view block, std::size_t& used) {
    EdiTokenizer::Step step = EdiTokenizer::Step::More;
    const int code = tokenizer_.PutText(block, used, step);
    const bool endsUnit = code != 0 || step == EdiTokenizer::Step::SegmentRead;
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), endsUnit));
    if (!endsUnit) {
        return 0;
    }
    reading_ = Reading::Scanner;
    RETURN_IF_ERROR(code);
    std::swap(segment_, tokenizer_.Segment());
    return FinishSegment();
}

int EdiParser::FinishSegment() {
    structureFindings_ = -1;
    if (segment_.Definition() == nullptr) {
        RETURN_IF_ERROR(MatchSegment(segment_));
    }
    RETURN_IF_ERROR(ProcessSegment(segment_));
    raw_.clear();
    EndUnit();
    if (reading_ == Reading::Header) {
        serviceStringRead_ = false;
        delimitersKnown_ = false;
    }
    return 0;
}

// --- Records of fixed length ---

int EdiParser::ReadRecords(std::string_view block, std::size_t& used) {
    auto step = EdiFixedTokenizer::Step::More;
    while (used < block.size() && step == EdiFixedTokenizer::Step::More) {
        step = records_.Put(block[used++]);
    }
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), step != EdiFixedTokenizer::Step::More));
    if (step == EdiFixedTokenizer::Step::SegmentRead) {
        RETURN_IF_ERROR(records_.TakeSegment(segment_));
        return FinishSegment();
    }
    if (step != EdiFixedTokenizer::Step::More) {
        RETURN_IF_ERROR(ResolveRecord(step == EdiFixedTokenizer::Step::VersionRead));
        EndUnit();
    }
    return 0;
}

// The length of a record comes from its definition, so that must be known before its end. The type
// of a message's first record names the schema, together with the version that follows it.
int EdiParser::ResolveRecord(bool versionRead) {
    const std::string tag(records_.Tag());
    EdiSegment probe;
    RETURN_IF_ERROR(probe.SetTag(tag));
    if (!versionRead) {
        if (cursor_.IsActive()) {
            RETURN_IF_ERROR(MatchSegment(probe));
            records_.SetRecordDefinition(probe.Definition());
        }
        return 0;
    }
    standard_->SetVersion(records_.Text());
    RETURN_IF_ERROR(ResolveTransactionSchema(tag));
    if (schema_ != nullptr && !envelope_.transactionOpen) {
        // Only looked up: the record takes its place when the transaction has been opened.
        SchemaCursor preview;
        preview.Start(*schema_);
        int findings = 0;
        RETURN_IF_ERROR(preview.Match(probe, {}, findings));
        records_.SetRecordDefinition(probe.Definition());
    }
    return 0;
}

// --- The XML and JSON forms ---

int EdiParser::ReadDocument(std::string_view block, std::size_t& used) {
    using Step = EdiStandard::DocumentStep;
    Step step = Step::More;
    const int code = standard_->ReadDocument(block, used, segment_, step);
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), code != 0 || step != Step::More));
    RETURN_IF_ERROR(code);
    if (step == Step::Skipped) {
        raw_.clear();
        EndUnit();
    }
    if (step != Step::SegmentRead) {
        return 0;
    }
    reading_ = Reading::Document;
    delimitersKnown_ = standard_->DelimitersFromDocument();
    return FinishSegment();
}

// --- The end of the input ---

int EdiParser::FlushSegment() {
    bool hasSegment = false;
    if (reading_ == Reading::Scanner) {
        hasSegment = scanner_.Flush(raw_.size());
        if (hasSegment) {
            RETURN_IF_ERROR(scanner_.TakeSegment(raw_, segment_));
        }
    } else if (reading_ == Reading::Tokenizer) {
        reading_ = Reading::Scanner;
        RETURN_IF_ERROR(tokenizer_.Flush(hasSegment));
        std::swap(segment_, tokenizer_.Segment());
    } else if (reading_ == Reading::Records) {
        hasSegment = records_.Flush();
        if (hasSegment) {
            RETURN_IF_ERROR(records_.TakeSegment(segment_));
        }
    } else if (reading_ == Reading::Header && EndOfInputEndsHeader()) {
        return ProcessHeaderSegment();
    }
    return hasSegment ? FinishSegment() : 0;
}

int EdiParser::Finish() {
    insideByte_ = false;
    RETURN_IF_ERROR(FlushSegment());
    if (envelope_.interchangeOpen && !standard_->HasInterchangeTrailer()) {
        return CloseInterchange();
    }
    if (envelope_.transactionOpen && !standard_->HasTransactionTrailer()) {
        return CloseTransaction();
    }
    return 0;
}
