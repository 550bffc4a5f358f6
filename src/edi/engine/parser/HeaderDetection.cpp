// Finds the end of an interchange header, from which the delimiters are then taken, and builds the
// envelope segments that some standards leave out.
#include <algorithm>
#include <utility>

#include "edi/engine/parser/EdiParser.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr std::size_t kIsaLength = 106;
constexpr std::size_t kLongestIsa = 2 * kIsaLength;
constexpr int kIsaElements = 16;
constexpr std::size_t kTagLength = 3;
constexpr std::size_t kServiceStringLength = 9;
constexpr std::size_t kLongestStub = 9;   // an HL7 header that ends with its encoding characters
constexpr std::size_t kLongestRun = 256;  // to search at once: a block may have no CR at all
constexpr int kNoHeader = 1102;

}  // namespace

void EdiParser::ForgetHeader() {
    unit_.clear();
    headerSeparators_ = 0;
    headerLength_ = 0;
    headerEscaped_ = false;
}

int EdiParser::CollectHeader(std::string_view block, std::size_t& used) {
    if (IsForm(standard_->Id())) {
        return ReadDocument(block, used);
    }
    if (unit_.empty() && IsFillerByte(block.front())) {
        return SkipFillerBytes(block, used);
    }
    HeaderEnd end = HeaderEnd::No;
    do {
        if (standard_->Table().segmentsAreLines && unit_.size() >= kTagLength) {
            // One for each message, and nothing but its line's end matters here.
            std::string_view run =
                block.substr(used, std::min(block.size() - used - 1, kLongestRun));
            run = run.substr(0, run.find('\r'));
            run = run.substr(0, run.find('\n'));
            unit_.append(run);
            used += run.size();
        }
        unit_.push_back(block[used++]);
        if (unit_ == kByteOrderMark) {
            unit_.clear();
        } else {
            end = DetectFormat(unit_.back());
        }
    } while (end == HeaderEnd::No && used < block.size() && !unit_.empty());
    used -= end == HeaderEnd::BeforeThisByte ? 1 : 0;
    RETURN_IF_ERROR(
        TakeBytes(block.substr(0, used), end == HeaderEnd::Here || end == HeaderEnd::Missing));
    if (end == HeaderEnd::No) {
        return 0;
    }
    return end == HeaderEnd::Missing ? ReportMissingHeader() : ProcessHeaderSegment();
}

// Blanks and line ends stay in the header's text, as before any segment. A NUL would end it.
int EdiParser::SkipFillerBytes(std::string_view block, std::size_t& used) {
    for (; used < block.size() && IsFillerByte(block[used]); ++used) {
        if (IsBlankChar(block[used])) {
            RETURN_IF_ERROR(TakeBytes(block.substr(used, 1), false));
        } else {
            ++bytesDone_;
        }
    }
    return 0;
}

int EdiParser::ReportMissingHeader() {
    ForgetHeader();
    serviceStringRead_ = false;
    return owner_.ReportFailure(kNoHeader,
                                {"Invalid input: The interchange header is missing. Expected ",
                                 standard_->Tag(Envelope::InterchangeHeader), "."});
}

// HL7 files often lack their last line end. Where one is joined to the next, no count would tell
// that a second patient's segments have entered the message. The fourth encoding character is not
// compared: some senders double the backslash before it.
int EdiParser::CheckForHiddenHeader() {
    if (!standard_->Table().segmentsAreLines) {
        return 0;
    }
    const EdiDelimiters& delimiters = scanner_.Delimiters();
    const char bytes[] = {delimiters.elementSeparator, delimiters.componentSeparator,
                          delimiters.repetitionSeparator, delimiters.releaseCharacter};
    const std::string_view encoding(bytes, sizeof bytes);
    const std::string_view text = raw_;
    // A segment has many of the first two bytes, and hardly ever the others.
    const std::string_view rare = encoding.substr(2);
    for (std::size_t at = text.find(rare, kTagLength + 2); at != std::string_view::npos;
         at = text.find(rare, at + 1)) {
        const std::string_view tag = text.substr(at - 2 - kTagLength, kTagLength);
        if (text.substr(at - 2, encoding.size()) == encoding &&
            standard_->Classify(tag) <= Envelope::TransactionHeader) {
            return owner_.ReportFailure(
                kNoHeader, {"Invalid input: The line end before ", tag, " is missing."});
        }
    }
    return 0;
}

EdiParser::HeaderEnd EdiParser::DetectFormat(char byte) {
    // Segments of HL7 end with CR. Where the header's line ends with LF alone, so do the others.
    if (standard_->Table().segmentsAreLines) {
        return IsLineEnd(byte) ? HeaderEnd::Here : HeaderEnd::No;
    }
    if (unit_.size() <= kTagLength && !kByteOrderMark.starts_with(unit_) &&
        !lookahead_.BeginsTag(unit_)) {
        return HeaderEnd::Missing;
    }
    if (unit_.size() == 1 && !serviceStringRead_) {
        standard_->BeginInterchange();
    }
    switch (standard_->Id()) {
        case StandardId::X12:
            return DetectX12Header(byte);
        case StandardId::Edifact:
            return DetectEdifactHeader(byte);
        case StandardId::Tradacoms:
            return DetectTerminator(byte);
        case StandardId::Vda:
        case StandardId::Hl7:
        case StandardId::XmlInput:
        case StandardId::JsonInput:
            break;
    }
    return HeaderEnd::No;
}

// An ISA has 106 bytes. Partners also send it unpadded, or with values that are too long; then
// the separators tell where it ends: two bytes behind the sixteenth.
EdiParser::HeaderEnd EdiParser::DetectX12Header(char byte) {
    const std::size_t length = unit_.size();
    if (length > 3 && byte == unit_[3] && ++headerSeparators_ == kIsaElements) {
        headerLength_ = length + 2;
    }
    if (length == 1) {
        standard_->AcceptUnusualHeader(false);
    }
    if (allowShortIsa && length < kIsaLength && headerLength_ == 0 && IsLineEnd(byte)) {
        standard_->AcceptUnusualHeader(true);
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
    standard_->AcceptUnusualHeader(true);
    if (length == headerLength_) {
        // The line end behind the terminator still belongs to a short header.
        return headerLength_ > kIsaLength || IsLineEnd(byte) ? HeaderEnd::Here : HeaderEnd::No;
    }
    unit_.pop_back();
    return IsLineEnd(byte) ? HeaderEnd::Here : HeaderEnd::BeforeThisByte;
}

// Whether a header is whole that the end of the input leaves unfinished.
bool EdiParser::EndOfInputEndsHeader() const {
    return !unit_.empty() && (standard_->Table().segmentsAreLines ||
                              (standard_->Id() == StandardId::X12 &&
                               (unit_.size() == headerLength_ || unit_.size() >= kIsaLength)));
}

EdiParser::HeaderEnd EdiParser::DetectEdifactHeader(char byte) {
    if (unit_.size() < kTagLength) {
        return HeaderEnd::No;
    }
    if (!unit_.starts_with("UNA")) {
        return DetectTerminator(byte);
    }
    if (serviceStringRead_) {
        return HeaderEnd::Missing;
    }
    if (unit_.size() == kServiceStringLength) {
        serviceStringRead_ = true;
        bool found = false;
        (void)standard_->ParseHeader(unit_, segment_, found);
        unit_.clear();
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

int EdiParser::ProcessHeaderSegment() {
    const bool isLine = standard_->Table().segmentsAreLines;
    const bool anyLineEnd = isLine && unit_.back() == '\n';
    bool found = false;
    int code = isLine ? ReadHl7Header(found) : ReadHeaderSegment(found);
    ForgetHeader();
    if (!found && !isLine) {
        return ReportMissingHeader();
    }
    if (found && code == 0) {
        structureFindings_ = -1;
        code = ProcessSegment(segment_);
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

int EdiParser::ReadHeaderSegment(bool& found) {
    RETURN_IF_ERROR(standard_->ParseHeader(unit_, segment_, found));
    // The tag may go on behind its three letters, or one of them may have become a delimiter.
    found = found && segment_.Tag() == std::string_view(unit_).substr(0, kTagLength);
    delimitersKnown_ = delimitersKnown_ || found;
    return 0;
}

// A first line that is no header is passed over. Behind it, a header that cannot be read would let
// its segments join the message before.
int EdiParser::ReadHl7Header(bool& found) {
    if (IsLineEnd(unit_.back())) {
        unit_.pop_back();
    }
    const std::string_view tag = std::string_view(unit_).substr(0, kTagLength);
    const Envelope which = standard_->Classify(tag);
    if (which == Envelope::InterchangeHeader && envelope_.interchangeOpen &&
        !standard_->HasInterchangeTrailer()) {
        RETURN_IF_ERROR(CloseInterchange());
    }
    if (!envelope_.interchangeOpen) {
        standard_->BeginInterchange();
    }
    RETURN_IF_ERROR(ReadHeaderSegment(found));
    const bool mayPass = !bodyBegun_ && unit_.size() <= kLongestStub;
    if (!found && which <= Envelope::TransactionHeader && !mayPass) {
        return owner_.ReportFailure(
            kNoHeader, {"Invalid segment: Missing elements in ", tag, " or ", tag, " too short."});
    }
    return found && !envelope_.interchangeOpen && which != Envelope::InterchangeHeader
               ? OpenInterchange()
               : 0;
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

// Ends the message also where it lacks something: the next one is another.
int EdiParser::CloseTransaction() {
    MatchContext context = CursorContext();
    const bool isTold = std::exchange(envelope_.transactionRefused, false) || envelope_.endIsTold;
    context.hook = isTold ? nullptr : context.hook;
    const int code = cursor_.Finish(context);
    if (code != 0) {
        const std::string text = owner_.LastErrorText();
        context.hook = nullptr;
        (void)cursor_.Finish(context);  // the other loops end too
        (void)ProcessBuiltTrailer();
        return owner_.ReportFailure(code, text);
    }
    return ProcessBuiltTrailer();
}

bool EdiParser::TellEndOfMessage(EdiSegment& trailer) {
    if (!envelope_.transactionOpen || standard_->HasTransactionTrailer() || envelope_.endIsTold) {
        return false;
    }
    MatchContext context = CursorContext();
    context.listener = nullptr;
    context.hook = envelope_.transactionRefused ? nullptr : context.hook;
    (void)SchemaCursor(cursor_).Finish(context);
    envelope_.endIsTold = true;
    return BuildTransactionTrailer(trailer) == 0;
}

int EdiParser::BuildTransactionTrailer(EdiSegment& trailer) const {
    const EdiSegment noHeader;
    trailer.Reset();
    RETURN_IF_ERROR(standard_->BuildTransactionTrailer(schema_.get(), noHeader, trailer,
                                                       static_cast<int>(envelope_.segments)));
    return trailer.SetTag(standard_->Tag(Envelope::TransactionTrailer));
}

int EdiParser::ProcessBuiltTrailer() {
    RETURN_IF_ERROR(BuildTransactionTrailer(builtTransaction_));
    return ProcessSegment(builtTransaction_);
}
