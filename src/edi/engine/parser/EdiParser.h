// Turns bytes into checked structure: finds the interchange header of its standard, cuts what
// follows into segments, follows envelope and schema, checks, and tells a listener.
//
// Bytes arrive in blocks of any size, and no state depends on where a block ends. The parser owns
// its tokenizers, the segment that it works on and the cursor. It borrows the standard, the
// listener and the report hook, which must outlive it, and holds the schema of the open transaction
// together with others. The listener may do anything but feed, reset or destroy the parser.
//
// Sources: EdiParser.cpp (bytes to segments), HeaderDetection.cpp (interchange headers),
// RecordReading.cpp (records of fixed length), ObjectReading.cpp (objects of EDIFACT),
// SegmentProcessing.cpp (what follows a complete segment).
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "edi/engine/parser/EdiFixedTokenizer.h"
#include "edi/engine/parser/EdiParserListener.h"
#include "edi/engine/parser/EdiSegmentScanner.h"
#include "edi/engine/parser/EdiTokenizer.h"
#include "edi/engine/parser/HeaderLookahead.h"
#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/standards/EdiStandard.h"
#include "edi/engine/standards/EdifactPackage.h"
#include "edi/engine/validation/SchemaCursor.h"
#include "edi/engine/validation/Validation.h"

inline constexpr Failure kOpenInterchange{1015,
                                          "Invalid input: Document contains an open interchange."};

class EdiParser {
public:
    // The owner keeps the texts of errors.
    EdiParser(ObjectBase& owner, EdiParserListener& listener, ValidationReportHook& hook);
    EdiParser(const EdiParser&) = delete;
    EdiParser& operator=(const EdiParser&) = delete;
    ~EdiParser();

    // Settings; ResetState keeps them.
    bool allowShortIsa = false;
    bool allowTrailingSeparator = true;
    bool crossFieldValidation = false;
    // Tells what is wrong with a value when its segment gets its place in the schema, and once more
    // behind its event: hosts of readers count both.
    bool repeatsFindings = true;
    // Whether an HL7 message ends with the segment that its schema lists last, and not only when
    // the next one begins. What senders add there then stands outside.
    bool lastSegmentEndsHl7 = true;
    void SetSplitPlainValues(bool split) { scanner_.splitPlainValues = split; }

    void SetStandard(EdiStandard* standard);
    EdiStandard* Standard() const { return standard_; }
    // Forgets everything that was read.
    void ResetState();

    // Opens the interchange of a standard whose data has no interchange header.
    [[nodiscard]] int BeginParse();
    // The first error ends the block; the byte that caused it is lost, and the state stays.
    [[nodiscard]] int Feed(std::string_view block);
    [[nodiscard]] int FeedChar(char byte) { return Feed({&byte, 1}); }
    // End of the input: ends the segment in progress, and the structures that have no trailer.
    [[nodiscard]] int Finish();

    // Every byte since the last segment that was read from the input and processed; during an event
    // the text of its segment, with the line end that followed the one before. NUL-ended.
    const std::string& FullSegment() const { return raw_; }
    // Whether more than filler was read that belongs to no segment yet.
    bool HasPendingText() const {
        return !SkipFiller(raw_).empty() || !SkipFiller(held_).empty() ||
               !SkipFiller(opening_).empty();
    }
    // A header that is fed next begins another input. Anything else still goes on with this one.
    void EndPendingText() { pendingTextEnded_ = true; }
    // The first finding about what an open message lacks by its schema, if it has no trailer in the
    // data; empty when there is none.
    std::string MissingInMessage() const;
    // Whether the end of the input would end a message that has no trailer in the data, and was not
    // told yet. Reports what the message lacks by now, and builds its trailer. It stays open.
    [[nodiscard]] bool TellEndOfMessage(EdiSegment& trailer);
    // Since the last segment.
    bool EndOfMessageIsTold() const { return envelope_.endIsTold; }
    // Bytes that were read without error. The byte whose event is running, or that failed, counts
    // only when asked for.
    std::uint64_t BytesParsed(bool withCurrentByte) const {
        return bytesDone_ + held_.size() + opening_.size() +
               (withCurrentByte && insideByte_ ? 1 : 0);
    }
    // Whether the input itself told the delimiters of the open interchange.
    bool DelimitersKnown() const { return delimitersKnown_; }

private:
    // What the next byte belongs to.
    enum class Reading {
        Header,     // an interchange header, or what stands before it
        Scanner,    // a segment, in blocks
        Tokenizer,  // a segment whose tag told more about it
        Records,    // records of fixed length
        Object,     // any bytes, up to the end of an EDIFACT object
        Document,   // the XML or JSON form
    };

    // --- EdiParser.cpp ---
    void PassRefusedUnit();
    int EndCutOffSegment();
    int ReadBlock(std::string_view block);
    int ReadUnits(std::string_view block, bool isLast);
    HeaderLookahead::Answer LookForHeader(std::string_view text);
    int MeetHeader(std::string_view block, std::size_t& used);
    int EndSegmentAtLineFeed();
    int ReadUnit(std::string_view block, std::size_t& used);
    int ScanBlock(std::string_view block, std::size_t& used);
    int FinishScanned(EdiSegmentScanner::Step step);
    bool PassesLine(bool endsLine) const;
    int TokenizeBlock(std::string_view block, std::size_t& used);
    int ReadDocument(std::string_view block, std::size_t& used);
    int ResolveTag();
    int EndSegmentHere(std::string_view terminator);
    // Counts and keeps what was read. After a unit that raises events, EndUnit follows.
    int TakeBytes(std::string_view bytes, bool endsUnit);
    void EndUnit();
    int FinishSegment();
    int FlushSegment();
    int EndInput();
    void StartBody(bool anyLineEnd);

    // --- RecordReading.cpp ---
    int ReadRecords(std::string_view block, std::size_t& used);
    int FinishRecord();
    int PlaceRecord();
    int ResolveRecordSchema();

    // --- ObjectReading.cpp ---
    int ReadObject(std::string_view block, std::size_t& used);
    HeaderLookahead::Answer LookForProtection(std::string_view text) const;
    int MeetObject(std::string_view block, bool isLast, std::size_t& used);
    // Where what follows tells whether the object begins, or where it has ended.
    bool IsAtObjectEdge() const {
        return reading_ == Reading::Object &&
               (package_.MayBeProtected() || raw_.size() == package_.ObjectLength());
    }
    HeaderLookahead::Answer LookBehindObject(std::string_view text, std::size_t& skipped) const;
    int MeetObjectEnd(std::string_view block, bool isLast, std::size_t& used);
    int FinishReadObject(std::size_t skipped);
    int FinishObject();

    // --- HeaderDetection.cpp ---
    enum class HeaderEnd { No, Here, BeforeThisByte, Missing };
    int CollectHeader(std::string_view block, std::size_t& used);
    int SkipFillerBytes(std::string_view block, std::size_t& used);
    int ReportMissingHeader();
    int CheckForHiddenHeader();
    HeaderEnd DetectFormat(char byte);
    HeaderEnd DetectX12Header(char byte);
    bool EndOfInputEndsHeader() const;
    HeaderEnd DetectEdifactHeader(char byte);
    HeaderEnd DetectTerminator(char byte);
    void ForgetHeader();
    int ProcessHeaderSegment();
    int ReadHeaderSegment(bool& found);
    int ReadHl7Header(bool& found);
    int OpenInterchange();
    int CloseInterchange();
    int CloseTransaction();
    int BuildTransactionTrailer(EdiSegment& trailer) const;
    int ProcessBuiltTrailer();

    // --- SegmentProcessing.cpp ---
    // What every complete segment goes through.
    int ProcessSegment(EdiSegment& segment);
    int CheckHeaderSegment(EdiSegment& segment);
    int ProcessInterchangeHeader(EdiSegment& segment);
    int ProcessGroupHeader(EdiSegment& segment);
    int ProcessTransactionHeader(EdiSegment& segment);
    int ProcessTransactionTrailer(EdiSegment& segment);
    int ProcessGroupTrailer(EdiSegment& segment);
    int ProcessInterchangeTrailer(EdiSegment& segment);
    int ProcessDataSegment(EdiSegment& segment);
    int PassPackage(const EdiSegment& segment);
    int OpenTransactionOf(EdiSegment& firstSegment);
    int CloseTransactionWithoutTrailer();
    int ReportOutsideTransaction(const EdiSegment& segment);
    bool EndsTransaction(const EdiSegment& segment) const;
    int ValidateSegment(const EdiSegment& segment, int structureFindings);
    int StartTransactionSchema(const EdiSegment& header);
    MatchContext CursorContext();
    int MatchSegment(EdiSegment& segment);
    int MatchTagAlone(EdiSegment& segment);
    // The standard that the XML and JSON forms are written in, else the selected one.
    const EdiStandard& EnvelopeStandard() const;
    struct HeaderFinding;
    struct TrailerFindings;
    int ReportHeaderWarning(const EdiSegment& header, const HeaderFinding& finding);
    int CheckTrailer(const EdiSegment& trailer, const TrailerFindings& codes, unsigned actualCount,
                     const ByteString& expectedControlNumber);

    // What is open, and what its trailers will be compared with.
    struct EnvelopeState {
        bool interchangeOpen = false;
        bool transactionOpen = false;
        bool transactionRefused = false;  // a segment of it was
        bool endIsTold = false;           // of the transaction, which may still go on
        bool outsideIsExplained = false;  // why segments come without a transaction around them
        unsigned segmentNumber = 0;
        unsigned segments = 0;      // in the transaction
        unsigned transactions = 0;  // in the group, or in the interchange without groups
        unsigned groups = 0;
        ByteString interchangeControlNumber;
        ByteString groupControlNumber;
        ByteString transactionControlNumber;
    };

    ObjectBase& owner_;
    EdiParserListener& listener_;
    ValidationReportHook& hook_;
    EdiStandard* standard_ = nullptr;

    Reading reading_ = Reading::Header;
    std::string raw_;
    std::string unit_;              // an interchange header in progress
    int headerSeparators_ = 0;      // of an X12 header
    std::size_t headerLength_ = 0;  // of an X12 header, once the separators tell it
    bool headerEscaped_ = false;
    bool serviceStringRead_ = false;  // EDIFACT: a UNA was read
    bool bodyBegun_ = false;
    bool delimitersKnown_ = false;
    bool insideByte_ = false;
    bool isReading_ = false;  // still set behind a call that ran out of memory
    bool pendingTextEnded_ = false;
    std::string opening_;  // bytes behind it that may begin another input
    std::uint64_t bytesDone_ = 0;

    HeaderLookahead lookahead_;
    bool atSegmentStart_ = false;    // and not yet known to begin no header
    bool watchesLineFeeds_ = false;  // HL7 with CR: a header behind an LF ends the segment
    std::string held_;               // bytes that may begin a header: the next block will tell
    std::size_t fillerAhead_ = 0;    // that they begin with

    EdiSegmentScanner scanner_;
    EdiTokenizer tokenizer_;
    EdiFixedTokenizer records_;
    EdiSegment segment_;           // read from the input
    EdiSegment builtInterchange_;  // headers and trailers that the data leaves out
    EdiSegment builtTransaction_;

    EdifactPackage package_;

    EnvelopeState envelope_;
    SchemaCursor cursor_;
    std::shared_ptr<const SchemaTransactionSet> schema_;
    int structureFindings_ = -1;  // of the segment in progress; -1 when not checked
};
