// Finds the end of an interchange header, from which the delimiters are then taken, and builds the
// envelope segments that some standards leave out.
#include "edi/engine/parser/EdiParser.h"
#include "edi/engine/standards/EdifactStandard.h"
#include "edi/engine/standards/X12Standard.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kIsaLength = 106;
constexpr std::size_t kLongestIsa = 2 * kIsaLength;
constexpr int kIsaElements = 16;

bool IsLineEnd(char byte) {
    return byte == '\r' || byte == '\n';
}

}  // namespace

void EdiParser::ForgetHeader() {
    unit_.clear();
    headerSeparators_ = 0;
    headerLength_ = 0;
    headerEscaped_ = false;
}

int EdiParser::CollectHeader(std::string_view block, std::size_t& used) {
    if (standard_->Id() == StandardId::XmlInput || standard_->Id() == StandardId::JsonInput) {
        return ReadDocument(block, used);
    }
    for (; used < block.size(); ++used) {
        const char byte = block[used];
        if (unit_.empty() && IsBlankChar(byte)) {
            continue;
        }
        unit_.push_back(byte);
        if (unit_ == kByteOrderMark) {
            unit_.clear();
            continue;
        }
        const HeaderEnd end = DetectFormat(byte);
        if (end == HeaderEnd::No) {
            continue;
        }
        const bool here = end == HeaderEnd::Here;
        used += here ? 1 : 0;
        RETURN_IF_ERROR(TakeBytes(block.substr(0, used), here));
        return ProcessHeaderSegment();
    }
    return TakeBytes(block, false);
}

EdiParser::HeaderEnd EdiParser::DetectFormat(char byte) {
    switch (standard_->Id()) {
        case StandardId::X12:
            return DetectX12Header(byte);
        case StandardId::Edifact:
            return DetectEdifactHeader(byte);
        case StandardId::Tradacoms:
            return DetectTerminator(byte);
        case StandardId::Hl7:
            return DetectHl7Header(byte);
        default:
            return HeaderEnd::No;
    }
}

// An ISA has 106 bytes. Partners also send it unpadded, or with values that are too long; then
// the separators tell where it ends: two bytes behind the sixteenth.
EdiParser::HeaderEnd EdiParser::DetectX12Header(char byte) {
    const std::size_t length = unit_.size();
    if (length > 3 && byte == unit_[3] && ++headerSeparators_ == kIsaElements) {
        headerLength_ = length + 2;
    }
    auto& x12 = static_cast<X12Standard&>(*standard_);
    if (allowShortIsa && length < kIsaLength && headerLength_ == 0 && IsLineEnd(byte)) {
        x12.AcceptUnusualHeader();
        unit_.pop_back();
        return HeaderEnd::Here;
    }
    if (!allowShortIsa || headerLength_ == 0 || headerLength_ == kIsaLength) {
        const std::size_t longest = allowShortIsa && headerLength_ == 0 ? kLongestIsa : kIsaLength;
        return length == std::max(longest, headerLength_) ? HeaderEnd::Here : HeaderEnd::No;
    }
    if (length < headerLength_) {
        return HeaderEnd::No;
    }
    x12.AcceptUnusualHeader();
    if (length == headerLength_) {
        // The line end behind the terminator still belongs to a short header.
        return headerLength_ > kIsaLength || IsLineEnd(byte) ? HeaderEnd::Here : HeaderEnd::No;
    }
    unit_.pop_back();
    return IsLineEnd(byte) ? HeaderEnd::Here : HeaderEnd::BeforeThisByte;
}

// Whether a header is whole that the end of the input leaves unfinished.
bool EdiParser::EndOfInputEndsHeader() const {
    return !unit_.empty() && (standard_->Id() == StandardId::Hl7 ||
                              (standard_->Id() == StandardId::X12 &&
                               (unit_.size() == headerLength_ || unit_.size() >= kIsaLength)));
}

EdiParser::HeaderEnd EdiParser::DetectEdifactHeader(char byte) {
    if (serviceStringRead_) {
        return DetectTerminator(byte);
    }
    if (unit_.size() == 9) {
        serviceStringRead_ = true;
        if (unit_.starts_with("UNA")) {
            bool found = false;
            (void)standard_->ParseHeader(unit_, segment_, found);
            unit_.clear();
        } else {
            static_cast<EdifactStandard&>(*standard_).ForgetServiceString();
        }
    }
    return HeaderEnd::No;
}

EdiParser::HeaderEnd EdiParser::DetectTerminator(char byte) {
    const EdiDelimiters& delimiters = standard_->Delimiters();
    if (headerEscaped_) {
        headerEscaped_ = false;
        return HeaderEnd::No;
    }
    headerEscaped_ = byte == delimiters.releaseCharacter && byte != '\0';
    const bool ends = !headerEscaped_ && byte != '\0' && delimiters.IsSegmentTerminator(byte);
    return ends ? HeaderEnd::Here : HeaderEnd::No;
}

// Segments end with CR. Where the header's line ends with LF alone, so do the others.
EdiParser::HeaderEnd EdiParser::DetectHl7Header(char byte) {
    const bool ends = byte == '\r' ||
                      (byte == '\n' && standard_->Classify(std::string_view(unit_).substr(0, 3)) <=
                                           Envelope::TransactionHeader);
    return ends ? HeaderEnd::Here : HeaderEnd::No;
}

int EdiParser::ProcessHeaderSegment() {
    const StandardId id = standard_->Id();
    if (!envelope_.interchangeOpen) {
        standard_->BeginInterchange();
    }
    bool anyLineEnd = false;
    if (id == StandardId::Hl7 && IsLineEnd(unit_.back())) {
        anyLineEnd = unit_.back() == '\n';
        unit_.pop_back();
    }
    bool found = false;
    int code = standard_->ParseHeader(unit_, segment_, found);
    ForgetHeader();
    if (found && code == 0) {
        delimitersKnown_ = true;
        if (id == StandardId::Hl7 && !envelope_.interchangeOpen &&
            !standard_->IsTag(Envelope::InterchangeHeader, segment_.Tag())) {
            code = OpenInterchange();
        }
        if (code == 0) {
            structureFindings_ = -1;
            code = ProcessSegment(segment_);
        }
    }
    // The body begins even when the header was wrong.
    StartBody(anyLineEnd);
    RETURN_IF_ERROR(code);
    if (found) {
        raw_.clear();
    }
    EndUnit();
    return 0;
}

int EdiParser::OpenInterchange() {
    RETURN_IF_ERROR(standard_->BuildInterchangeHeader(builtInterchange_));
    RETURN_IF_ERROR(builtInterchange_.SetTag(standard_->Tag(Envelope::InterchangeHeader)));
    return ProcessSegment(builtInterchange_);
}

int EdiParser::CloseInterchange() {
    const EdiSegment noHeader;
    const unsigned count = envelope_.groups != 0 ? envelope_.groups : envelope_.transactions;
    builtInterchange_.Reset();
    RETURN_IF_ERROR(
        standard_->BuildInterchangeTrailer(noHeader, builtInterchange_, static_cast<int>(count)));
    RETURN_IF_ERROR(builtInterchange_.SetTag(standard_->Tag(Envelope::InterchangeTrailer)));
    return ProcessSegment(builtInterchange_);
}

int EdiParser::CloseTransaction() {
    const EdiSegment noHeader;
    builtTransaction_.Reset();
    RETURN_IF_ERROR(standard_->BuildTransactionTrailer(schema_.get(), noHeader, builtTransaction_,
                                                       static_cast<int>(envelope_.segments)));
    RETURN_IF_ERROR(builtTransaction_.SetTag(standard_->Tag(Envelope::TransactionTrailer)));
    return ProcessSegment(builtTransaction_);
}
