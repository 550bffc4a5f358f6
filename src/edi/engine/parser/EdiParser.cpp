#include "edi/engine/parser/EdiParser.h"

#include <algorithm>
#include <utility>

#include "edi/schema/SchemaModel.h"
#include "runtime/text/TextHelpers.h"

namespace {

using Answer = HeaderLookahead::Answer;

// Up to the first line feed behind the bytes to pass, and never empty. It looks only as far as most
// segments are long: a block may have no line feed at all.
std::string_view UpToLineFeed(std::string_view block, std::size_t passed) {
    constexpr std::size_t kWindow = 256;
    block = block.substr(0, passed + kWindow);
    return block.substr(0, block.find('\n', std::max<std::size_t>(passed, 1)));
}

}  // namespace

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
    lookahead_.SetStandard(*standard);
    std::vector<std::string_view> stopTags;
    for (int i = 0; i < static_cast<int>(Envelope::None); ++i) {
        const std::string_view tag = standard->Tag(static_cast<Envelope>(i));
        if (standard->GetEnvelopeDefinition(tag) != nullptr) {
            stopTags.push_back(tag);
        }
    }
    for (const BinarySegment& segment : standard->Table().binarySegments) {
        if (segment.element != 0) {
            stopTags.push_back(segment.tag);
        }
    }
    scanner_.SetStopTags(std::move(stopTags));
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
    held_.clear();
    bodyBegun_ = false;
    fillerAhead_ = 0;
    serviceStringRead_ = false;
    delimitersKnown_ = false;
    insideByte_ = false;
    isReading_ = false;
    pendingTextEnded_ = false;
    opening_.clear();
    bytesDone_ = 0;
    scanner_.Reset();
    tokenizer_.Reset();
    records_.Reset();
    if (standard_ != nullptr) {
        standard_->RestartDocument();
    }
    envelope_ = {};
    package_.Reset();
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

// What ended the last call with a failure is lost, and so is what the end of the input has cut off:
// its text is no part of the next segment, and what its message lacks for it is no fault of the
// next one.
void EdiParser::PassRefusedUnit() {
    raw_.clear();
    held_.clear();
    fillerAhead_ = 0;
    ForgetHeader();
    scanner_.Reset();
    records_.Reset();
    reading_ = reading_ == Reading::Tokenizer ? Reading::Scanner : reading_;
    atSegmentStart_ = true;
    envelope_.transactionRefused = envelope_.transactionOpen;
}

// Another input begins. A line feed that waited for it has ended the segment; any other is cut off.
int EdiParser::EndCutOffSegment() {
    if (atSegmentStart_ || !held_.starts_with('\n')) {
        PassRefusedUnit();
        return 0;
    }
    held_.clear();
    fillerAhead_ = 0;
    return EndSegmentHere("\n");
}

int EdiParser::Feed(std::string_view block) {
    if (block.empty()) {
        return 0;
    }
    if (insideByte_ || isReading_) {
        PassRefusedUnit();
    }
    insideByte_ = false;
    isReading_ = true;
    const int code = ReadBlock(block);
    isReading_ = false;
    return code;
}

int EdiParser::ReadBlock(std::string_view block) {
    std::string joined = std::exchange(opening_, {});
    if (!joined.empty()) {
        block = joined.append(block);
    }
    if (pendingTextEnded_) {
        std::size_t filler = 0;
        const Answer answer =
            IsLineEnd(block.front())  // that would end what was cut off
                ? Answer::No
                : lookahead_.Ask(block, HeaderLookahead::Place::InputStart, filler);
        if (answer == Answer::NeedsMore) {
            opening_ = block;
            return 0;
        }
        pendingTextEnded_ = false;
        if (answer == Answer::Header) {
            RETURN_IF_ERROR(EndCutOffSegment());
        }
    }
    while (!held_.empty() && !block.empty()) {
        held_.push_back(block.front());
        block.remove_prefix(1);
        if (LookForHeader(held_) != Answer::NeedsMore) {
            fillerAhead_ = 0;  // counted anew
            RETURN_IF_ERROR(ReadUnits(std::exchange(held_, {}), false));
        }
    }
    return ReadUnits(block, false);
}

// Every unit may end with another way to read on: an interchange trailer, an HL7 header.
[[gnu::flatten]] int EdiParser::ReadUnits(std::string_view block, bool isLast) {
    std::size_t headerFree = 0;  // bytes ahead that were found to begin no header
    while (!block.empty()) {
        const bool inBody = reading_ == Reading::Scanner || reading_ == Reading::Tokenizer;
        Answer answer = Answer::No;
        if (inBody && headerFree == 0 &&
            (atSegmentStart_ ? lookahead_.MayBeginSegment(block, headerFree)
                             : watchesLineFeeds_ && block.front() == '\n')) {
            answer = LookForHeader(block);
            if (answer == Answer::NeedsMore && !isLast) {
                held_ = block;
                return 0;
            }
            headerFree = std::exchange(fillerAhead_, 0);
            // The end of the input ends a line as a header does.
            const bool endsInput = answer == Answer::NeedsMore && headerFree == block.size();
            answer = endsInput && !atSegmentStart_ ? Answer::Header : answer;
        }
        std::size_t used = 0;
        if (IsAtObjectEdge()) {
            RETURN_IF_ERROR(package_.MayBeProtected() ? MeetObject(block, isLast, used)
                                                      : MeetObjectEnd(block, isLast, used));
        } else if (answer == Answer::Segment) {
            used = 1;
            RETURN_IF_ERROR(EndSegmentAtLineFeed());
            headerFree = 0;
        } else if (answer == Answer::Header) {
            RETURN_IF_ERROR(MeetHeader(block, used));
            headerFree = 0;
        } else {
            atSegmentStart_ = false;
            const bool stops = inBody && watchesLineFeeds_;
            RETURN_IF_ERROR(ReadUnit(stops ? UpToLineFeed(block, headerFree) : block, used));
            headerFree -= std::min(headerFree, used);
        }
        block.remove_prefix(used);
    }
    return 0;
}

Answer EdiParser::LookForHeader(std::string_view text) {
    if (std::size_t skipped = 0; IsAtObjectEdge()) {
        return package_.MayBeProtected() ? LookForProtection(text)
                                         : LookBehindObject(text, skipped);
    }
    using Place = HeaderLookahead::Place;
    return lookahead_.Ask(text, atSegmentStart_ ? Place::SegmentStart : Place::LineFeed,
                          fillerAhead_);
}

// The block begins with a header that names its own delimiters, or with the line feed before one.
int EdiParser::MeetHeader(std::string_view block, std::size_t& used) {
    if (!atSegmentStart_) {
        used = 1;
        return EndSegmentHere(block.substr(0, used));
    }
    if (envelope_.interchangeOpen && !standard_->Table().everyHeaderNamesDelimiters) {
        return owner_.ReportFailure(kOpenInterchange);
    }
    reading_ = Reading::Header;
    serviceStringRead_ = false;  // that of an interchange whose trailer was refused
    return 0;
}

int EdiParser::EndSegmentAtLineFeed() {
    RETURN_IF_ERROR(EndSegmentHere("\n"));
    return hook_.WantsFindings()
               ? hook_.Report({.code = kUndefinedElement,
                               .text = "The segment ends with a line feed, and not with a CR.",
                               .segmentNumber = static_cast<int>(envelope_.segmentNumber),
                               .segmentTag = segment_.Tag(),
                               .elementCode = "6",
                               .elementPosition = segment_.ElementCount()})
               : 0;
}

int EdiParser::ReadUnit(std::string_view block, std::size_t& used) {
    switch (reading_) {
        case Reading::Scanner:
            return ScanBlock(block, used);
        case Reading::Header:
            return CollectHeader(block, used);
        case Reading::Tokenizer:
            return TokenizeBlock(block, used);
        case Reading::Records:
            return ReadRecords(block, used);
        case Reading::Object:
            return ReadObject(block, used);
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
    bodyBegun_ = true;
    if (standard_->GetFixedTagLength() > 0) {
        reading_ = Reading::Records;
        return;
    }
    EdiDelimiters delimiters = standard_->Delimiters();
    if (anyLineEnd) {
        delimiters.segmentTerminator = '\0';
    }
    scanner_.SetDelimiters(delimiters);
    scanner_.Reset();
    tokenizer_.SetDelimiters(delimiters);
    tokenizer_.Reset();
    lookahead_.SetDelimiters(delimiters);
    atSegmentStart_ = true;
    watchesLineFeeds_ = standard_->Table().segmentsAreLines && !anyLineEnd;
    reading_ = Reading::Scanner;
}

// --- Segments with delimiters ---

int EdiParser::ScanBlock(std::string_view block, std::size_t& used) {
    using Step = EdiSegmentScanner::Step;
    Step step = Step::More;
    const int code = scanner_.Scan(block, raw_.size(), used, step);
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), step != Step::More && step != Step::TagRead));
    if (code != 0) {
        return owner_.ReportFailure(kOutOfMemory);
    }
    if (step == Step::More) {
        return 0;
    }
    return step == Step::TagRead ? ResolveTag() : FinishScanned(step);
}

int EdiParser::FinishScanned(EdiSegmentScanner::Step step) {
    using Step = EdiSegmentScanner::Step;
    const bool isBare = step == Step::BareTagRead;
    const bool endsLine = !raw_.empty() && (raw_.back() == '\r' || raw_.back() == '\n');
    if (step == Step::More || (isBare && PassesLine(endsLine))) {
        // A whole line waits for nothing. One without its end may be cut off, and stays pending; so
        // does a first line that was no header.
        if (isBare && endsLine) {
            raw_.resize(scanner_.TagOffset());
        }
        scanner_.Reset();
        atSegmentStart_ = true;
        EndUnit();
        return 0;
    }
    RETURN_IF_ERROR(scanner_.HasEscapes() ? CheckForHiddenHeader() : 0);
    RETURN_IF_ERROR(scanner_.TakeSegment(raw_, segment_));
    if (isBare) {
        segment_.BindDefinition(standard_->GetEnvelopeDefinition(segment_.Tag()));
        if (standard_->Table().segmentsAreLines && segment_.Definition() == nullptr) {
            segment_.RemoveElement(0, false);
        }
    }
    return FinishSegment();
}

// A line of HL7 without field separator is text that a line end has cut off its field, and stays as
// it is; even three capitals may be a result. Only filler is passed over, and at the end of the
// input what may be the start of a segment.
bool EdiParser::PassesLine(bool endsLine) const {
    if (!standard_->Table().segmentsAreLines ||
        standard_->IsTag(Envelope::GroupTrailer, scanner_.Tag()) ||
        standard_->IsTag(Envelope::InterchangeTrailer, scanner_.Tag())) {
        return false;
    }
    const std::string_view line =
        Trimmed(SkipFiller(std::string_view(raw_).substr(scanner_.TagOffset())));
    const bool mayBeCutOff = line.size() <= kHl7TagLength && MayBeginHl7Tag(line);
    return line.empty() || (!endsLine && mayBeCutOff);
}

// The scanner has read the tag of an envelope segment, or of one that holds binary data.
int EdiParser::ResolveTag() {
    const std::string tag(scanner_.Tag());
    const SchemaSegment* definition = standard_->GetEnvelopeDefinition(tag);
    const int binaryElement = standard_->BinaryElementOf(tag);
    if (definition == nullptr && binaryElement == 0) {
        return 0;
    }
    scanner_.Reset();
    reading_ = Reading::Tokenizer;
    RETURN_IF_ERROR(tokenizer_.StartSegment(tag, definition));
    tokenizer_.ExpectBinary(binaryElement);
    return 0;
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
    atSegmentStart_ = true;
    RETURN_IF_ERROR(code);
    std::swap(segment_, tokenizer_.Segment());
    return FinishSegment();
}

// Ends the segment in progress with what is no terminator to the tokenizers, or with nothing.
int EdiParser::EndSegmentHere(std::string_view terminator) {
    const std::size_t textLength = raw_.size();
    RETURN_IF_ERROR(TakeBytes(terminator, true));
    if (reading_ == Reading::Scanner) {
        const EdiSegmentScanner::Step step = scanner_.Flush(textLength);
        if (step == EdiSegmentScanner::Step::BareTagRead && !standard_->Table().segmentsAreLines) {
            scanner_.Reset();  // it may be cut off; its text stays pending
            return 0;
        }
        return FinishScanned(step);
    }
    reading_ = Reading::Scanner;
    bool hasSegment = false;
    RETURN_IF_ERROR(tokenizer_.Flush(hasSegment));
    std::swap(segment_, tokenizer_.Segment());
    return hasSegment ? FinishSegment() : 0;
}

int EdiParser::FinishSegment() {
    if (reading_ == Reading::Document && segment_.Tag() == EdifactPackage::kObject &&
        EnvelopeStandard().HasPackages()) {
        return FinishObject();
    }
    atSegmentStart_ = true;
    structureFindings_ = -1;
    if (segment_.Definition() == nullptr && cursor_.IsActive()) {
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
    switch (reading_) {
        case Reading::Scanner:
        case Reading::Tokenizer:
            return EndSegmentHere({});
        case Reading::Records:
            return records_.Flush() ? FinishRecord() : 0;
        case Reading::Header:
            return EndOfInputEndsHeader() ? ProcessHeaderSegment() : 0;
        default:
            return 0;
    }
}

int EdiParser::Finish() {
    isReading_ = true;
    const int code = EndInput();
    isReading_ = false;
    return code;
}

int EdiParser::EndInput() {
    insideByte_ = false;
    RETURN_IF_ERROR(ReadUnits(std::exchange(held_, {}), true));
    RETURN_IF_ERROR(FlushSegment());
    const int code = CloseTransactionWithoutTrailer();
    const int closed =
        envelope_.interchangeOpen && !standard_->HasInterchangeTrailer() ? CloseInterchange() : 0;
    return code != 0 ? code : closed;
}
