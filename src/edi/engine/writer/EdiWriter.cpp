/*
 * Keeps an EDI document open as nested levels and turns calls into envelope headers, trailers and
 * counts. A start call first closes what lies deeper, opens the output if no level is open, lets
 * the standard build the header and leaves a copy of it pending. An end call flushes the pending
 * segment, lowers the level and builds the trailer from the kept header and the counters. Finished
 * text goes through WriteOutput, whose events may call back into the writer. Therefore level_ is
 * read again after a flush, and document_ tells whether the document at hand is still the same
 * one.
 */
#include "edi/engine/writer/EdiWriter.h"

#include <algorithm>

#include "edi/engine/EdiEvents.h"
#include "runtime/encoder/CodecStream.h"

namespace {

constexpr std::int64_t kFileBuffer = 256 * 1024;

constexpr Failure kNoAppending{1000, "Appending is not currently supported."};
constexpr Failure kSuffixRequired{1010, "Suffix is required when segment delimiter is empty."};
constexpr Failure kSuffixSeparates{1010, "The suffix may not hold the element separator."};
constexpr Failure kNoOpenGroup{1010, "There is no open functional group"};
constexpr Failure kNoDocument{1010, "Cannot write a transaction before starting a document."};
constexpr Failure kTransactionOpen{
    1010, "Cannot write a new transaction until the previous one has been closed."};

}  // namespace

EdiWriter::EdiWriter() {
    pending_.SetOwner(this);
    for (EdiSegment& header : headers_) {
        header.SetOwner(this);
    }
}

EdiWriter::~EdiWriter() = default;

// The output is closed while outputFile_ still holds its name, which a failure text needs. The
// rest is cleared even when closing fails, and that code is returned at the end.
int EdiWriter::ResetState() {
    const int code = CloseOutput();
    ResetDocument();
    serviceStringWritten_ = false;
    overwrite_ = false;
    suffix_ = 0;
    SetSchemaFormat(0);
    outputFile_.Clear();
    outputData_.Clear();
    return code;
}

void EdiWriter::ResetDocument() {
    level_ = Level::None;
    levelBeforeTransaction_ = Level::None;
    groups_ = 0;
    batches_ = 0;
    transactions_ = 0;
    segments_ = 0;
    segmentNumber_ = 0;
    cursor_ = {};
    pending_.Reset();
    for (EdiSegment& header : headers_) {
        header.Reset();
    }
    package_.Reset();
    schema_.reset();
    namedDelimiters_.reset();
    hasServiceString_ = false;
}

// --- Output ---

int EdiWriter::SetFileWriteMode(int mode) {
    if (mode == 2) {
        return ReportFailure(kNoAppending);
    }
    overwrite_ = mode == 1;
    return 0;
}

int EdiWriter::SetOutputFile(const char* path) {
    serviceStringWritten_ = false;
    return outputFile_.AssignStr(path);
}

int EdiWriter::GetOutputData(std::string_view& text) const {
    text = outputData_.View();
    return 0;
}

void EdiWriter::SetSuffix(int suffix) {
    if (level_ == Level::None) {
        suffix_ = suffix;
    }
}

std::string_view EdiWriter::SuffixText() const {
    if (suffix_ == 0 || Standard().Id() == StandardId::JsonInput) {
        return "";
    }
    return suffix_ == 1 ? "\r" : suffix_ == 2 ? "\n" : "\r\n";
}

// Does nothing inside an open document, so whichever level starts first opens the output. It
// resets the counters, the schema and the kept headers, so callers set level_ and their counts
// only after it.
int EdiWriter::OpenOutput() {
    if (level_ != Level::None) {
        return 0;
    }
    // Before the output is opened, for that may empty a file.
    const EdiStandard& standard = Standard();
    const bool isForm = IsForm(standard.Id());
    if (!isForm && standard.Delimiters().segmentTerminator == 0 && suffix_ == 0 &&
        standard.GetFixedTagLength() < 1) {
        return ReportFailure(kSuffixRequired);
    }
    if (!isForm && SuffixText().find(standard.Delimiters().TagEnd()) != std::string_view::npos) {
        return ReportFailure(kSuffixSeparates);
    }
    // A transaction that stood alone leaves its output open.
    RETURN_IF_ERROR(CloseOutput());
    ResetDocument();
    if (!outputFile_.IsEmpty()) {
        return OpenOutputFile();
    }
    // Neither CloseOutput nor ResetDocument clears the text, so the host can read it after the end
    // and until the next document starts.
    outputData_.Clear();
    output_ = std::make_unique<StringStream>(outputData_);
    return 0;
}

int EdiWriter::OpenOutputFile() {
    auto file = std::make_unique<CodecFileStream>(
        CodecFileOptions{.overwrite = overwrite_, .codePage = GetCodePage()});
    const int code = file->Open(outputFile_.View(), CodecAccess::Write, true, kFileBuffer);
    if (code == kCodecFileExists) {
        return ReportFailure(306,
                             {"File \"", outputFile_.View(),
                              "\" exists and FileWriteMode is not set to overwrite or append."});
    }
    RETURN_IF_ERROR(ReportOutput(code));
    output_ = std::move(file);
    return 0;
}

int EdiWriter::CloseOutput() {
    // Counts up even when nothing is open, so that an end call further out sees that its document
    // is over. The stream leaves output_ before it is closed, and a second call finds nothing to
    // close.
    ++document_;
    const std::unique_ptr<CodecStream> output = std::move(output_);
    return output == nullptr ? 0 : ReportOutput(output->CloseSource());
}

int EdiWriter::ReportOutput(int code) {
    if (code == 0) {
        return 0;
    }
    return code == kOutOfMemory.code
               ? ReportFailure(kOutOfMemory)
               : ReportFailure(code, CodecErrorText(code, outputFile_.View()));
}

// Everything is stored before the first event: its handler may write on, or end the document.
int EdiWriter::WriteOutput(std::initializer_list<std::string_view> texts, std::string_view suffix) {
    for (const std::string_view text : texts) {
        if (output_ != nullptr) {
            (void)output_->WriteString(text);
            RETURN_IF_ERROR(ReportOutput(output_->WriteString(suffix)));
        }
    }
    // With a suffix each text makes two events: texts A and B with LF arrive as A, LF, B, LF.
    for (const std::string_view text : texts) {
        RaiseEvent(edi_events::kOutput, text);
        if (!suffix.empty()) {
            RaiseEvent(edi_events::kOutput, suffix);
        }
    }
    return 0;
}

// --- Failures and findings ---

int EdiWriter::FireError(int code, std::string_view text) {
    return RaiseEvent(kErrorEvent, code, text);
}

// The handler may call the writer, and so change the last error.
int EdiWriter::RaiseFailure(int code) {
    if (code == 0) {
        return 0;
    }
    const ByteString text(LastErrorText());
    FireError(code, text.View());
    // Sets the first failure again after the handler, so that the caller gets the code and text
    // that the event carried.
    return ReportFailure(code, text.View());
}

int EdiWriter::ReportWarning(const ValidationWarning& warning) {
    RaiseEvent(edi_events::kWriterWarning, warning.code, warning.text, warning.segmentNumber,
               warning.segmentTag, warning.segmentCode, warning.elementCode,
               warning.elementPosition);
    return 0;
}

// --- Starting levels ---

int EdiWriter::StartInterchangeHeader(std::string_view version) {
    if (level_ != Level::None) {
        RETURN_IF_ERROR(EndDocument());
    }
    return RaiseFailure(OpenInterchange(version));
}

int EdiWriter::StartFunctionalGroupHeader() {
    RETURN_IF_ERROR(CloseLevelsAbove(Level::Interchange));
    return RaiseFailure(OpenGroup());
}

int EdiWriter::StartTransactionHeader(std::string_view type) {
    RETURN_IF_ERROR(CloseLevelsAbove(Level::Group));
    return RaiseFailure(OpenTransaction(type));
}

int EdiWriter::OpenInterchange(std::string_view version) {
    EdiStandard& standard = Standard();
    RETURN_IF_ERROR(OpenOutput());
    standard.SetVersion(version);
    level_ = Level::Interchange;
    return standard.HasHeaderInData()
               ? BeginHeader(standard.BuildInterchangeHeader(HeaderOf(Level::Interchange)))
               : 0;
}

int EdiWriter::OpenGroup() {
    RETURN_IF_ERROR(FlushBeforeHeader(Level::Interchange));
    RETURN_IF_ERROR(OpenOutput());
    level_ = Level::Group;
    // The trailer of a group counts its own transactions, so this restarts with every group, while
    // groups_ runs on to the trailer of the interchange.
    transactions_ = 0;
    ++groups_;
    return BeginHeader(Standard().BuildGroupHeader(HeaderOf(Level::Group)));
}

int EdiWriter::OpenTransaction(std::string_view type) {
    RETURN_IF_ERROR(FlushBeforeHeader(Level::Group));
    RETURN_IF_ERROR(OpenOutput());
    EdiStandard& standard = Standard();
    schema_ = ResolveTransactionSchema(type);
    // A transaction may start at None, Interchange or Group; EndTransaction goes back to the level
    // kept here unless a transaction is a whole document.
    levelBeforeTransaction_ = level_;
    level_ = Level::Transaction;
    segments_ = 0;
    CountTransaction();
    if (standard.HasTransactionHeader()) {
        EdiStandard* inner = standard.GetInnerStandard();
        (inner == nullptr ? standard : *inner).SetControllingAgency(controllingAgency_.View());
        RETURN_IF_ERROR(BeginHeader(
            standard.BuildTransactionHeader(schema_.get(), type, HeaderOf(Level::Transaction))));
    }
    // Raised last, with the level open and any header pending, so a handler can already write
    // segments; the result stays 0.
    if (schema_ == nullptr) {
        const std::string text =
            std::string("Could not find schema for transaction set ").append(type);
        FireError(kNoSchemaFound, text);
    }
    return 0;
}

void EdiWriter::CountTransaction() {
    ++transactions_;
    // Messages before any group make up one batch: two of them leave transactions_ at 2 and
    // batches_ at 1.
    batches_ = std::max(batches_, 1);
}

int EdiWriter::FlushBeforeHeader(Level outer) {
    RETURN_IF_ERROR(Flush());
    return CloseLevelsAbove(outer);  // a handler may have opened them anew
}

int EdiWriter::BeginHeader(int built) {
    RETURN_IF_ERROR(built);
    // A copy goes out, and the original stays in headers_ for the trailer. level_ must be set
    // before, since it picks the header.
    pending_ = HeaderOf(level_);
    BeginSegment();
    return 0;
}

// --- Ending levels. Each ends before its trailer goes out: a handler that ends it once more, or
// a trailer that is refused, does no further harm. ---

int EdiWriter::CloseLevelsAbove(Level level) {
    // Callers pass Interchange or Group. With None the loop would ask EndFunctionalGroup to end an
    // interchange, which it refuses. The level is read afresh on each pass because a handler may
    // have moved it.
    while (level_ > level) {
        RETURN_IF_ERROR(level_ == Level::Transaction ? EndTransaction() : EndFunctionalGroup());
    }
    return 0;
}

int EdiWriter::EndTransaction() {
    RETURN_IF_ERROR(Flush());
    if (level_ != Level::Transaction) {
        return 0;
    }
    const int document = document_;
    // The local pointer keeps the schema alive for the trailer, while the member is free for a
    // transaction that a handler starts.
    const std::shared_ptr<const SchemaTransactionSet> schema = std::move(schema_);
    level_ = transactionOnly_ ? Level::None : levelBeforeTransaction_;
    if (Standard().HasTransactionTrailer()) {
        // The trailer counts itself: a header and three segments make segments_ 4, and 5 is passed
        // on.
        RETURN_IF_ERROR(WriteTrailer(Standard().BuildTransactionTrailer(
            schema.get(), HeaderOf(Level::Transaction), pending_, segments_ + 1)));
    }
    // If a handler has ended the document meanwhile, the output now open may belong to the next
    // one and is left alone.
    return transactionOnly_ && document == document_ ? CloseOutput() : 0;
}

int EdiWriter::EndFunctionalGroup() {
    RETURN_IF_ERROR(Flush());
    RETURN_IF_ERROR(CloseLevelsAbove(Level::Group));
    if (level_ != Level::Group) {
        return ReportFailure(kNoOpenGroup);
    }
    level_ = Level::Interchange;
    if (Standard().Table().envelopesAreOptional) {
        return WriteOptionalTrailer(Level::Group);
    }
    return WriteTrailer(
        Standard().BuildGroupTrailer(HeaderOf(Level::Group), pending_, transactions_));
}

int EdiWriter::EndInterchange() {
    return RaiseFailure(EndDocument());
}

int EdiWriter::EndDocument() {
    const int document = document_;
    const int code = EndAllLevels();
    if (document != document_) {
        return code;  // a handler has ended it, and may have begun the next
    }
    // Where the output has failed, no further call could end the document.
    if (code != 0 && level_ != Level::None && (output_ == nullptr || output_->Error() == 0)) {
        // With working output and a level still open, the document is kept and the call can be
        // made again.
        return code;
    }
    level_ = Level::None;
    const int closed = CloseOutput();
    return code != 0 ? code : closed;
}

int EdiWriter::EndAllLevels() {
    RETURN_IF_ERROR(CloseLevelsAbove(Level::Interchange));
    RETURN_IF_ERROR(Flush());
    if (level_ != Level::Interchange) {
        return 0;
    }
    level_ = Level::None;
    if (Standard().Table().envelopesAreOptional) {
        return WriteOptionalTrailer(Level::Interchange);
    }
    const EdiSegment& header = HeaderOf(Level::Interchange);
    // Where the header is not part of the data it was never built, has no tag and gets no trailer.
    if (header.Tag().empty() || !Standard().HasInterchangeTrailer()) {
        return 0;
    }
    // Without groups the interchange counts transactions: two groups give 2, no group and three
    // transactions give 3.
    return WriteTrailer(Standard().BuildInterchangeTrailer(header, pending_,
                                                           groups_ > 0 ? groups_ : transactions_));
}

// Only behind a header that was written. A trailer that was copied has emptied its header.
int EdiWriter::WriteOptionalTrailer(Level level) {
    const EdiSegment& header = HeaderOf(level);
    if (header.ElementCount() == 0) {
        return 0;
    }
    const bool isBatch = level == Level::Group;
    const int count = isBatch ? transactions_ : batches_;
    const int built = isBatch ? Standard().BuildGroupTrailer(header, pending_, count)
                              : Standard().BuildInterchangeTrailer(header, pending_, count);
    return WriteTrailer(built != 0 ? built : pending_.SetElementValue(0, std::to_string(count)));
}

int EdiWriter::WriteTrailer(int built) {
    if (built != 0) {
        // A half-built trailer left pending would go out with the next flush.
        pending_.Reset();
        return built;
    }
    BeginSegment();
    // A trailer goes out at once, for the caller may close the output next.
    return Flush();
}

int EdiWriter::WriteTransactionData(std::string_view text) {
    RETURN_IF_ERROR(Flush());
    if (level_ == Level::Transaction) {
        return ReportFailure(kTransactionOpen);
    }
    // Level None with an open output is what a transaction that stood alone leaves behind, so more
    // text may follow it.
    if (level_ == Level::None && output_ == nullptr) {
        return ReportFailure(kNoDocument);
    }
    CountTransaction();
    return WriteRaw(text);
}
