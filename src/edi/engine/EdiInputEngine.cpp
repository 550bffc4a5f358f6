/*
 * Feeds input to the parser and turns what the parser reports into events for the host. The parser
 * calls back into this object for envelopes, loops, segments and schemas. The callbacks keep flags
 * of the envelopes that are open, and NoteCutOff remembers those that another header or trailer
 * overtook. CheckEndOfInput reads both after the last piece to decide whether the document was
 * complete, so ResetParseState must clear them before another document begins.
 */
#include "edi/engine/EdiInputEngine.h"

#include "edi/engine/EdiEvents.h"
#include "edi/schema/SchemaModel.h"
#include "runtime/encoder/CodecStream.h"

namespace {

// The one failure of GetGroupControlNumber that StartFunctionalGroup turns into a finding; other
// codes end the parse.
constexpr int kNoElement = 1011;
constexpr Failure kBusy{1100, "Component is busy."};
constexpr Failure kIncompleteSegment{1014, "Invalid input: Document contains incomplete segments."};

int CountIn(const EdiSegment& trailer) {
    // In X12, SE*12*0001 gives 12. A trailer without this element gives 0, which a host cannot
    // tell from a written 0.
    const EdiElement count = trailer.GetElement(0);
    return count ? StrToInt(count.Value().data()) : 0;
}

std::string_view LoopOf(const EdiSegment& segment) {
    // Only the direct parent counts. A segment without a definition, or one that lies outside
    // loops, gives an empty view.
    const SchemaSegment* definition = segment.Definition();
    const SchemaNode* parent = definition == nullptr ? nullptr : definition->Parent();
    return parent != nullptr && parent->Kind() == SchemaNodeKind::Loop
               ? std::string_view(parent->name)
               : std::string_view();
}

}  // namespace

EdiInputEngine::EdiInputEngine()
    : inputData_(std::make_shared<ByteString>()), parser_(*this, *this, *this) {
    // The base constructor has already selected X12, but with its own SelectStandard, as the
    // override cannot run before this class is constructed. So the parser learns of the handler
    // here.
    parser_.SetStandard(&Standard());
}

EdiInputEngine::~EdiInputEngine() = default;

int EdiInputEngine::CheckBusy() {
    return busy_ ? ReportFailure(kBusy) : 0;
}

int EdiInputEngine::SelectStandard(int id) {
    // Checked before the base call, which restarts the handler that a running parse works with.
    RETURN_IF_ERROR(CheckBusy());
    RETURN_IF_ERROR(EdiEngine::SelectStandard(id));
    parser_.SetStandard(&Standard());
    return 0;
}

// --- Input ---

int EdiInputEngine::SetInputText(std::string_view text) {
    // A new buffer is filled instead of the old one, so a failed Assign leaves the former input in
    // place, and other holders of the shared pointer keep their text.
    const auto data = std::make_shared<ByteString>();
    RETURN_IF_ERROR(data->Assign(text));
    inputData_ = data;
    if (!text.empty()) {
        inputFile_.Clear();  // what was written last is read
    }
    return 0;
}

int EdiInputEngine::FeedStream(CodecStream& stream) {
    while (KeepsWaiting()) {
        const std::string_view block = stream.Peek();
        if (block.empty()) {
            break;
        }
        // The block is consumed only after the parser has taken it, so after an error it is still
        // in the stream. The result is 0 both when the stream has no more to give and when
        // KeepsWaiting() ends the loop.
        RETURN_IF_ERROR(parser_.Feed(block));
        stream.Consume(block.size());
    }
    return 0;
}

void EdiInputEngine::ResetInput() {
    inputData_ = std::make_shared<ByteString>();
    inputFile_.Clear();
}

void EdiInputEngine::ResetParseState() {
    interchangeOpen_ = false;
    groupOpen_ = false;
    transactionOpen_ = false;
    cutOff_ = {};
    parser_.ResetState();
}

// Two patients must never mix.
bool EdiInputEngine::EndPendingText() {
    // The result tells whether text was left over, not whether it was ended here.
    if (!parser_.HasPendingText()) {
        return false;
    }
    // For other standards the text stays in the parser, and the caller only learns that it is
    // there.
    if (Standard().Table().everyHeaderNamesDelimiters) {
        parser_.EndPendingText();
    }
    return true;
}

int EdiInputEngine::CheckEndOfInput() {
    RETURN_IF_ERROR(CheckBusy());
    if (EndPendingText()) {
        return ReportFailure(kIncompleteSegment);
    }
    {
        // The braces limit the busy state to this call: a handler that runs during it and tries to
        // select a standard gets 1100.
        const BusyScope scope(*this);
        TellEndOfMessage();
    }
    // Envelopes are checked from the inside out, so the innermost open one is reported. Without
    // transaction trailers the flag stays set after a complete message and proves nothing.
    if ((transactionOpen_ || cutOff_.transaction) && Standard().HasTransactionTrailer()) {
        return ReportFailure(kOpenTransaction);
    }
    // Of a message without trailer, only its schema can tell that it is not complete.
    if (const std::string missing = parser_.MissingInMessage(); !missing.empty()) {
        return ReportFailure(kOpenTransaction.code, {kOpenTransaction.text, " (", missing, ")"});
    }
    if (groupOpen_ || cutOff_.group) {
        return ReportFailure(kOpenGroup);
    }
    // NoteCutOff has already asked for the interchange trailer before setting its flag, so only
    // the open flag needs the question here.
    return cutOff_.interchange || (interchangeOpen_ && Standard().HasInterchangeTrailer())
               ? ReportFailure(kOpenInterchange)
               : 0;
}

// What is open at this level and below it can no longer get its own trailer. A later one would only
// seem to end it.
void EdiInputEngine::NoteCutOff(Envelope level) {
    // Callers must come here before they set or clear their own flag, or a header would cut off
    // itself. The marks outlast later trailers: with ST, ST, SE the second ST marks the first, SE
    // clears transactionOpen_, and the end of input still reports an open transaction.
    cutOff_.transaction |= transactionOpen_;
    cutOff_.group |= groupOpen_ && level <= Envelope::GroupHeader;
    cutOff_.interchange |= interchangeOpen_ && level == Envelope::InterchangeHeader &&
                           Standard().HasInterchangeTrailer();
}

// --- What the parser reports ---

int EdiInputEngine::ReportMissingControlNumber(const EdiSegment& segment, std::string_view text,
                                               std::string_view interchangeCode) {
    // The position is the one after the last element present: a trailer with one element reports
    // 2. Whether the parse goes on depends on the strictness, as Report returns 0 for a warning.
    return Report({.code = kMissingElement,
                   .text = text,
                   .segmentNumber = segment.Number(),
                   .segmentTag = segment.Tag(),
                   .interchangeCode = interchangeCode,
                   .elementCode = "1",
                   .elementPosition = segment.ElementCount() + 1});
}

int EdiInputEngine::CheckTrailerControlNumber(const EdiSegment& trailer, const char* missing,
                                              ByteString& controlNumber) {
    // A missing number is reported here when the trailer has no definition in a schema, or when
    // the parser is set to repeat findings. Otherwise this stays silent and the event goes out
    // without waiting for a finding.
    const bool isPresent = Standard().GetTrailerControlNumber(trailer, controlNumber) == 0;
    // The definition will say the same.
    const bool isTold = !parser_.repeatsFindings && trailer.Definition() != nullptr;
    return isPresent || isTold ? 0 : ReportMissingControlNumber(trailer, missing);
}

int EdiInputEngine::StartInterchange(EdiSegment& header) {
    NoteCutOff(Envelope::InterchangeHeader);
    interchangeOpen_ = true;
    ByteString controlNumber;
    // Any failure counts as a missing number here, whereas StartFunctionalGroup accepts only 1011
    // as such. If the finding is a warning, the start event still follows.
    if (Standard().GetInterchangeControlNumber(header, controlNumber) != 0) {
        RETURN_IF_ERROR(ReportMissingControlNumber(header, "IX Control Number is missing."));
    }
    RaiseEvent(edi_events::kStartInterchange, header.Tag(), controlNumber, parser_.FullSegment());
    return 0;
}

int EdiInputEngine::StartFunctionalGroup(EdiSegment& header) {
    NoteCutOff(Envelope::GroupHeader);
    groupOpen_ = true;
    ByteString controlNumber;
    const int code = Standard().GetGroupControlNumber(header, controlNumber);
    if (code == kNoElement) {
        // Copied because reporting the finding may set a new error text while this one is still in
        // use.
        const ByteString text(LastErrorText());
        RETURN_IF_ERROR(ReportMissingControlNumber(header, text.View(), "024"));
    } else if (code != 0) {
        return code;
    }
    RaiseEvent(edi_events::kStartFunctionalGroup, header.Tag(), controlNumber,
               parser_.FullSegment());
    return 0;
}

int EdiInputEngine::StartTransaction(EdiSegment& header) {
    NoteCutOff(Envelope::TransactionHeader);
    transactionOpen_ = true;
    ByteString controlNumber;
    ByteString type;
    // Unlike a missing number of an interchange or group, a failure here ends the parse whatever
    // the strictness.
    RETURN_IF_ERROR(Standard().GetTransactionControlNumber(header, controlNumber));
    RETURN_IF_ERROR(Standard().GetTransactionType(header, type));
    RaiseEvent(edi_events::kStartTransaction, header.Tag(), controlNumber, type,
               parser_.FullSegment());
    return 0;
}

int EdiInputEngine::StartLoop(std::string_view name) {
    RaiseEvent(edi_events::kStartLoop, name);
    return 0;
}

int EdiInputEngine::Segment(EdiSegment& segment) {
    // Texts that come as pointers are not searched for NULs. Only that of the segment may have
    // some.
    RaiseEvent(edi_events::kSegment, segment.Tag().data(), segment.GetTag().data(),
               LoopOf(segment).data(), parser_.FullSegment());
    return 0;
}

int EdiInputEngine::EndLoop() {
    RaiseEvent(edi_events::kEndLoop);
    return 0;
}

int EdiInputEngine::EndTransaction(EdiSegment& trailer) {
    // Cleared before the check, so a trailer whose control number fails still closes the
    // transaction.
    transactionOpen_ = false;
    ByteString controlNumber;
    RETURN_IF_ERROR(
        CheckTrailerControlNumber(trailer, "TX End Control Number is missing.", controlNumber));
    RaiseEvent(edi_events::kEndTransaction, trailer.Tag(), controlNumber, CountIn(trailer),
               parser_.FullSegment());
    return 0;
}

int EdiInputEngine::EndFunctionalGroup(EdiSegment& trailer) {
    // A transaction still open here has lost its trailer. The level leaves the group unmarked,
    // since this trailer is its proper end.
    NoteCutOff(Envelope::TransactionHeader);
    groupOpen_ = false;
    ByteString controlNumber;
    RETURN_IF_ERROR(
        CheckTrailerControlNumber(trailer, "GS End Control Number is missing.", controlNumber));
    RaiseEvent(edi_events::kEndFunctionalGroup, trailer.Tag(), controlNumber, CountIn(trailer),
               parser_.FullSegment());
    return 0;
}

int EdiInputEngine::EndInterchange(EdiSegment& trailer) {
    // At this level an open transaction and an open group are marked, but not the interchange that
    // ends here.
    NoteCutOff(Envelope::GroupHeader);
    interchangeOpen_ = false;
    ByteString controlNumber;
    RETURN_IF_ERROR(
        CheckTrailerControlNumber(trailer, "IX End Control Number is missing.", controlNumber));
    RaiseEvent(edi_events::kEndInterchange, trailer.Tag(), controlNumber, parser_.FullSegment());
    return 0;
}

int EdiInputEngine::ResolveSchema(const EdiStandard& standard, std::string_view transactionType,
                                  std::shared_ptr<const SchemaTransactionSet>& schema) {
    // The first lookup spares the host an event when a schema is loaded already. If the second
    // finds nothing either, schema stays null and the result is still 0, so the caller must test
    // the pointer.
    schema = ResolveTransactionSchema(transactionType);
    if (schema == nullptr) {
        // The handler may load it.
        RaiseEvent(edi_events::kResolveSchema, transactionType, standard.GetVersion());
        schema = ResolveTransactionSchema(transactionType);
    }
    return 0;
}
