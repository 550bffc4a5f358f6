// Writes EDI call by call: envelope headers, segments with their elements, trailers with the counts
// and control numbers that they need.
//
// One segment is pending: it goes out when the next one starts or its level ends. Ending or
// starting a level first ends every open level inside it. Files are written in large blocks, so a
// full disk may show only later; the first failure is the result of the call that meets it.
//
// Two kinds of user: the writer components, whose hosts get each written text in an Output event,
// and writers embedded in a translator, which derive from this class, take the text in WriteOutput
// and render segments in other forms than EDI. Handlers of the events may call the writer.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <string_view>

#include "edi/engine/EdiEngine.h"
#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/segments/SegmentRendering.h"
#include "edi/engine/standards/EdifactPackage.h"

class CodecStream;

// Of the Error event for a transaction without schema, which is written all the same.
inline constexpr int kNoSchemaFound = 1005;

class EdiWriter : public EdiEngine {
public:
    enum class Level : int { None, Interchange, Group, Transaction };

    // What a new segment is. A name alone is all that hosts give.
    struct SegmentStart {
        std::string_view path;      // its tag, its name in the schema, or names and tags with "/"
        std::string_view tag = {};  // to write in place of that of the definition
        std::string_view segmentName = {};          // for the XML form
        const SchemaSegment* definition = nullptr;  // when it is known: saves the look-up
        bool isCopy = false;     // of a document, whose reader has looked for the definition
        bool isTrailer = false;  // allowed on every level
    };

    EdiWriter();
    ~EdiWriter() override;

    const SettingTable& GetSettingTable() const override;
    // Drops an open document and its output, and forgets where output goes. Settings, delimiters
    // and schemas stay. Fails when the file that is closed has lost data.
    [[nodiscard]] int ResetState();

    // --- Output ---
    int GetFileWriteMode() const { return overwrite_ ? 1 : 0; }
    [[nodiscard]] int SetFileWriteMode(int mode);
    const char* GetOutputFile() const { return outputFile_.Data(); }
    [[nodiscard]] int SetOutputFile(const char* path);
    // What was written since the document began, when no file is named.
    int GetOutputData(std::string_view& text) const;
    // What follows every segment: 0 nothing, 1 CR, 2 LF, any other number CR LF.
    int GetSuffix() const { return suffix_; }
    void SetSuffix(int suffix);  // ignored while a document is open

    // --- Levels. A failure to start one is also raised as an Error event. ---
    Level OpenLevel() const { return level_; }
    [[nodiscard]] int StartInterchangeHeader(std::string_view version);
    [[nodiscard]] int StartFunctionalGroupHeader();
    // Goes on without a schema when there is none for the type, and raises an Error event for that.
    [[nodiscard]] int StartTransactionHeader(std::string_view type);
    [[nodiscard]] int EndTransaction();
    [[nodiscard]] int EndFunctionalGroup();
    [[nodiscard]] int EndInterchange();
    // A transaction that is EDI text already. 1010 when no document is open.
    [[nodiscard]] int WriteTransactionData(std::string_view text);

    // --- Segments and their parts, in order. All but the first need a pending segment. ---
    [[nodiscard]] int StartSegment(const SegmentStart& start);
    [[nodiscard]] int StartElement();
    [[nodiscard]] int CountPendingElement();  // ends the element, if one was started
    [[nodiscard]] int WriteElementValue(std::string_view value);
    [[nodiscard]] int SkipElement();
    // Whether the next element holds any bytes, and not text.
    bool BinaryIsNext() const;
    // Of the started element, or else of the last one.
    [[nodiscard]] int StartRepetition();
    [[nodiscard]] int StartComponent();  // one that stays empty
    [[nodiscard]] int WriteComponentString(std::string_view value);
    [[nodiscard]] int WriteSubComponentString(std::string_view value);
    // Writes the pending segment. It is gone afterwards, also when it was refused.
    [[nodiscard]] int Flush();

protected:
    // --- What an embedded writer replaces ---
    // Appends the segment in the form that is written: here as EDI text.
    virtual int RenderSegment(const EdiSegment& segment, ByteString& out);
    // 1099 for a tag that would not be read back as the tag of this one segment.
    virtual int CheckTag(std::string_view tag);
    virtual bool AllowsRepetition() const { return Standard().AllowsRepetition(); }
    // Takes finished texts and what follows each: here the file or OutputData, and Output events.
    virtual int WriteOutput(std::initializer_list<std::string_view> texts, std::string_view suffix);
    virtual int FireError(int code, std::string_view text);
    // Without the interchange code, which only readers have.
    int ReportWarning(const ValidationWarning& warning) override;

    // Writes a segment that is complete already, without building it anew. It is as before when
    // this returns.
    [[nodiscard]] int WriteComplete(EdiSegment& segment, bool isTrailer);
    // Writes a text between segments, with the suffix; nothing for an empty one.
    [[nodiscard]] int WriteRaw(std::string_view text) {
        return text.empty() ? 0 : WriteOutput({text}, SuffixText());
    }
    // Empty for the JSON form, whatever the host chose.
    std::string_view SuffixText() const;
    bool HasPendingSegment() const { return !pending_.Tag().empty(); }
    EdiSegment& PendingSegment() { return pending_; }

    // --- Settings ---
    bool includeUna_ = true;
    bool includeEmptyElements_ = true;  // also those at the end of a segment
    bool expandQualifierValues_ = false;
    bool crossFieldValidation_ = false;
    ByteString controllingAgency_{"UN"};  // of EDIFACT message headers

    bool serviceStringWritten_ = false;

private:
    // Where the next part of the pending segment goes, from 0; -1 before the first one.
    struct Cursor {
        int element = 0;
        int component = -1;
        int subComponent = -1;
        bool isStarted = false;  // between StartElement and CountPendingElement
    };

    template <char EdiDelimiters::*kDelimiter>
    int ConfigDelimiter(const ConfigSetting& request, ByteString& reply);
    int ConfigSyntaxVersion(const ConfigSetting& request, ByteString& reply);
    int ConfigSuffix(const ConfigSetting& request, ByteString& reply);
    int ConfigEncoding(const ConfigSetting& request, ByteString& reply);

    int OpenInterchange(std::string_view version);
    int OpenGroup();
    int OpenTransaction(std::string_view type);
    int FlushBeforeHeader(Level outer);
    void CountTransaction();
    int BeginHeader(int built);

    int CloseLevelsAbove(Level level);
    int EndDocument();
    int EndAllLevels();
    int WriteOptionalTrailer(Level level);
    int WriteTrailer(int built);

    int CheckLevel(const SegmentStart& start);
    int CheckPackage(const EdiSegment& segment);
    bool IsObject(const EdiSegment& segment) const;
    // The standard that the XML and JSON forms carry, else the selected one.
    const EdiStandard& EnvelopeStandard() const {
        const EdiStandard* inner = Standard().GetInnerStandard();
        return inner == nullptr ? Standard() : *inner;
    }
    void BeginSegment();
    int CheckSegmentStarted();
    // Data needs none of what headers and trailers need.
    int WriteSegment(const EdiSegment& segment, bool isData = false);
    int ValidateSegment(const EdiSegment& segment);
    int RenderServiceString(const EdiSegment& segment, ByteString& out);
    SegmentLayout LayoutOf(const EdiSegment& segment) const;
    void NoteWritten(const EdiSegment& segment);
    const EdiDelimiters& DelimitersInForce() const {
        return namedDelimiters_ ? *namedDelimiters_ : Standard().Delimiters();
    }

    int OpenOutput();
    int OpenOutputFile();
    int CloseOutput();
    int ReportOutput(int code);
    int RaiseFailure(int code);
    void ResetDocument();
    // The interchange, group or transaction header as it was written.
    EdiSegment& HeaderOf(Level level) { return headers_[static_cast<int>(level) - 1]; }

    Level level_ = Level::None;
    Level levelBeforeTransaction_ = Level::None;
    int groups_ = 0;
    int batches_ = 0;  // HL7: groups whose header was written; messages before any are one too
    int transactions_ = 0;
    int segments_ = 0;       // written in the open transaction, its header included
    int segmentNumber_ = 0;  // of the next segment
    int document_ = 0;       // changes with every document: a handler may have ended this one
    Cursor cursor_;
    EdiSegment pending_;     // without a tag when there is none
    EdiSegment headers_[3];  // the trailers repeat their control numbers
    EdifactPackage package_;
    std::shared_ptr<const SchemaTransactionSet> schema_;
    // Readers go by what the last interchange or HL7 header names, whatever the settings say.
    std::optional<EdiDelimiters> namedDelimiters_;
    bool hasServiceString_ = false;  // the open document

    bool overwrite_ = false;
    bool transactionOnly_ = false;  // a transaction is a whole document
    int suffix_ = 0;
    ByteString outputFile_;
    ByteString outputData_;
    ByteString rendered_;
    std::unique_ptr<CodecStream> output_;
};
