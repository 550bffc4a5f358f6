// What differs between the EDI standards: each has a constant table and a handler, and a new rule
// belongs there. Others ask for a standard by name only where they cut or fill in its header, or
// choose a schema.
//
// An engine owns one handler for each standard that it has selected. The built-in definitions of
// envelope segments are constant, shared by the whole process and valid for its whole life.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string_view>

#include "edi/engine/segments/EdiDelimiters.h"
#include "edi/engine/segments/EdiSegment.h"
#include "edi/engine/segments/SegmentRendering.h"
#include "runtime/ObjectBase.h"

class SchemaTransactionSet;

// The numbers that hosts use.
enum class StandardId : int { X12, Edifact, XmlInput, Tradacoms, Vda, Hl7, JsonInput };
inline constexpr int kStandardCount = 7;

// Whether it is the XML or JSON form of an EDI standard.
constexpr bool IsForm(StandardId id) {
    return id == StandardId::XmlInput || id == StandardId::JsonInput;
}

// What an input in UTF-8 may begin with. It is no part of the document.
inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// Positions in the list of envelope tags.
enum class Envelope : int {
    InterchangeHeader,
    GroupHeader,
    TransactionHeader,
    TransactionTrailer,
    GroupTrailer,
    InterchangeTrailer,
    None,  // a data segment
};

// A segment with an element, counted from 1, whose bytes are data whatever they are. The element
// before it says how many there are.
struct BinarySegment {
    std::string_view tag;
    int element = 0;
};

struct StandardTable {
    StandardId id;
    std::array<std::string_view, 6> tags;  // by Envelope; empty where there is no such segment
    EdiDelimiters delimiters;
    // Elements (from 1) with the control number of the interchange, group and transaction header;
    // 0 where there is none. Where they are optional, a header may be too short for them.
    std::array<int, 3> controlNumbers;
    bool controlNumbersOptional;
    int transactionTypeElement;  // from 1: its first component, or its value without components
    bool typeHasTriggerEvent;    // "_" and the second component follow (ADT_A01)
    bool headerInData;           // interchange headers are part of the data
    bool interchangeTrailer;
    bool transactionHeader;
    bool transactionTrailer;
    bool trailerControlNumber;  // trailers repeat the control number of their header
    bool repetition;
    int fixedTagLength;  // of records without delimiters; -1 where delimiters end the tag
    SegmentLayout headerLayout = SegmentLayout::Delimited;  // of headers that name delimiters
    bool everyHeaderNamesDelimiters = false;                // not only that of the interchange
    bool segmentsAreLines = false;                          // and any other line is text
    std::string_view serviceString = {};  // the tag of what may come before the header
    // Messages may stand alone: a header without elements is none, and has no trailer.
    bool envelopesAreOptional = false;
    bool lastElementMayBeEmpty = false;  // whatever the host has chosen
    // Whether messages outside groups are counted one by one, and not as one group.
    bool countsMessages = false;
    std::array<BinarySegment, 2> binarySegments = {};
    bool textMayBeBuffer = false;  // see EdiStandard::TextIn
};

// The table of an EDI standard; those of the XML and JSON forms lie beside their handlers.
const StandardTable& TableOf(StandardId id);

class EdiStandard : public RootObject {
public:
    explicit EdiStandard(const StandardTable& table);

    const StandardTable& Table() const { return table_; }
    StandardId Id() const { return table_.id; }

    // Default delimiters, no version, no built-in code lists. Runs before every selection.
    virtual void Restart();
    // No interchange is open, and the next one begins, with its service string if it has one. What
    // the last one had of delimiters and versions is forgotten.
    virtual void BeginInterchange();

    // --- Envelope tags ---
    std::string_view Tag(Envelope which) const { return tags_[static_cast<std::size_t>(which)]; }
    bool IsTag(Envelope which, std::string_view tag) const { return tag == Tag(which); }
    Envelope Classify(std::string_view tag) const;
    // The number by which the readers tell hosts the kind of a segment: 4 and 5 interchange header
    // and trailer, 11 and 10 group, 6 and 9 transaction, 7 any other.
    int ClassifyEnvelopeTag(const EdiSegment& segment) const;

    // --- Settings in force ---
    virtual const ByteString& GetVersion() const { return version_; }
    virtual void SetVersion(std::string_view version) { (void)version_.Assign(version); }
    const EdiDelimiters& Delimiters() const { return delimiters_; }
    virtual void SetDelimiters(const EdiDelimiters& delimiters) { delimiters_ = delimiters; }
    // For the open interchange alone.
    void ChangeDelimiters(const EdiDelimiters& delimiters);
    // Whether the envelope definitions carry the built-in code lists.
    bool ChecksQualifiers() const { return checkQualifiers_; }
    virtual void SetCheckQualifiers(bool check) { checkQualifiers_ = check; }
    // X12: whether ISA11 of newer versions names the repetition separator. Restart clears it.
    virtual void SetRepetitionFlag(bool /*isa11IsSeparator*/) {}
    // X12: whether elements of the interchange header may have other lengths than defined.
    virtual void AcceptUnusualHeader(bool /*accept*/) {}
    // EDIFACT: the version chooses the definitions of envelope segments. 0 for the others.
    virtual int SyntaxVersion() const { return 0; }
    virtual void SetSyntaxVersion(int /*version*/) {}
    // EDIFACT: repetitions are wanted with the separator that is set, whatever the version.
    virtual void NameRepetitionSeparator() {}
    // EDIFACT: where nobody names their separator, there are none before syntax version 4.
    virtual void DropRepetitions(int /*syntaxVersion*/, EdiDelimiters& /*delimiters*/) const {}
    // EDIFACT: written into message headers.
    virtual void SetControllingAgency(std::string_view /*agency*/) {}
    const ByteString& NamespaceUri() const { return namespaceUri_; }
    void SetNamespaceUri(std::string_view uri) { (void)namespaceUri_.Assign(uri); }

    // --- Reading ---
    // The text that a host has given. Where no value is binary, its length may be that of the
    // buffer: behind the text may stand a NUL, and the end of an earlier one.
    std::string_view TextIn(std::string_view given) const;
    // Takes the delimiters from the text of an interchange header and cuts it into the segment.
    // `found` stays false when the text is no header of this standard.
    [[nodiscard]] virtual int ParseHeader(std::string_view text, EdiSegment& segment,
                                          bool& found) = 0;
    // Checks a header segment and takes the version from it; other segments pass.
    [[nodiscard]] virtual int CheckHeader(EdiSegment& segment) = 0;
    // The built-in definition of an envelope segment, or null.
    virtual const SchemaSegment* GetEnvelopeDefinition(std::string_view tag) const = 0;
    // What the values of a segment are checked against: its definition, unless they or the
    // settings call for another.
    virtual const SchemaSegment* DefinitionToCheck(const EdiSegment& segment) const {
        return segment.Definition();
    }
    // These append to the text; 1011 when the element is missing.
    [[nodiscard]] virtual int GetTransactionType(const EdiSegment& header, ByteString& out) const;
    [[nodiscard]] virtual int GetControlNumber(Envelope header, const EdiSegment& segment,
                                               ByteString& out) const;
    [[nodiscard]] virtual int GetTrailerControlNumber(const EdiSegment& trailer,
                                                      ByteString& out) const;
    int GetInterchangeControlNumber(const EdiSegment& header, ByteString& out) const {
        return GetControlNumber(Envelope::InterchangeHeader, header, out);
    }
    int GetGroupControlNumber(const EdiSegment& header, ByteString& out) const {
        return GetControlNumber(Envelope::GroupHeader, header, out);
    }
    int GetTransactionControlNumber(const EdiSegment& header, ByteString& out) const {
        return GetControlNumber(Envelope::TransactionHeader, header, out);
    }

    // --- Answers that do not only depend on the table ---
    virtual bool AllowsRepetition() const { return table_.repetition; }
    virtual bool HasInterchangeTrailer() const { return table_.interchangeTrailer; }
    virtual bool TrailerCarriesControlNumber() const { return table_.trailerControlNumber; }
    // Whether a trailer carries data of its own, and so is copied by a translation.
    virtual bool SegmentHasElements(const EdiSegment&) const { return false; }
    bool HasHeaderInData() const { return table_.headerInData; }
    bool HasTransactionHeader() const { return table_.transactionHeader; }
    bool HasTransactionTrailer() const { return table_.transactionTrailer; }
    int GetFixedTagLength() const { return table_.fixedTagLength; }
    // Acknowledgments, delivery requests, security and objects have their place between the
    // envelopes.
    bool BelongsToNoTransaction(std::string_view tag) const;
    // HL7: a tag alone says nothing, and segments that begin with Z are the partners' own. No
    // schema has to have a place for them.
    bool IsTagAlone(const EdiSegment& segment) const {
        return table_.segmentsAreLines && segment.ElementCount() == 0 && IsHl7Tag(segment.Tag());
    }
    bool NeedsNoPlace(const EdiSegment& segment) const {
        return IsTagAlone(segment) || (table_.segmentsAreLines && segment.Tag().starts_with('Z') &&
                                       IsHl7Tag(segment.Tag()));
    }
    // The position, from 1, of the binary element in segments with this tag; 0 for none.
    int BinaryElementOf(std::string_view tag) const;
    // Whether its data may hold packages: see EdifactPackage.
    bool HasPackages() const;
    bool NamesDelimiters(std::string_view tag) const {
        return table_.everyHeaderNamesDelimiters ? Classify(tag) <= Envelope::TransactionHeader
                                                 : IsTag(Envelope::InterchangeHeader, tag);
    }
    // The set with the separators that readers take from such a header, when no service string
    // comes before it. Where it cannot name one, they take the usual one for what it is.
    virtual EdiDelimiters NamedBy(const EdiSegment& header, EdiDelimiters delimiters) const;
    // The set that a service string in front of such a header names.
    virtual EdiDelimiters ChosenFor(const EdiSegment& /*header*/) const { return delimiters_; }

    // --- Building envelope segments, for the writer and for what the data leaves out ---
    // Empties the text, or gives the UNA of EDIFACT.
    [[nodiscard]] virtual int GetServiceStringAdvice(const EdiDelimiters& delimiters,
                                                     ByteString& out) const;
    [[nodiscard]] virtual int BuildInterchangeHeader(EdiSegment& segment) = 0;
    [[nodiscard]] virtual int BuildGroupHeader(EdiSegment& segment) = 0;
    [[nodiscard]] virtual int BuildTransactionHeader(const SchemaTransactionSet* schema,
                                                     std::string_view type,
                                                     EdiSegment& segment) = 0;
    [[nodiscard]] virtual int BuildInterchangeTrailer(const EdiSegment& header, EdiSegment& trailer,
                                                      int count);
    [[nodiscard]] virtual int BuildGroupTrailer(const EdiSegment& header, EdiSegment& trailer,
                                                int count);
    [[nodiscard]] virtual int BuildTransactionTrailer(const SchemaTransactionSet* schema,
                                                      const EdiSegment& header, EdiSegment& trailer,
                                                      int count);
    // 1011 when a header segment has no control number.
    [[nodiscard]] int CheckControlNumberPresent(const EdiSegment& segment) const;

    // --- The XML and JSON forms of EDI as input ---
    // The standard that the document is written in; none for the EDI standards themselves.
    virtual EdiStandard* GetInnerStandard() const { return nullptr; }
    // Whether the document named its delimiters.
    virtual bool DelimitersFromDocument() const { return false; }
    enum class DocumentStep {
        More,
        Skipped,  // what was read since the last segment belongs to none
        SegmentRead,
    };
    // Reads on, at most to the end of a segment; `used` tells how far.
    [[nodiscard]] virtual int ReadDocument(std::string_view block, std::size_t& used,
                                           EdiSegment& segment, DocumentStep& step);
    // Documents may leave out elements and name those behind them. Moves the elements of the
    // segment that was read last to where the definition, if any, has their names.
    [[nodiscard]] virtual int PlaceElements(EdiSegment&, const SchemaSegment*) { return 0; }
    // Forgets a document that was begun.
    virtual void RestartDocument() {}

protected:
    // For the XML and JSON forms, which take over the tags of their inner standard.
    void SetTags(const std::array<std::string_view, 6>& tags);
    // The schema's first child when it is the segment with this tag; else only the tag is set.
    [[nodiscard]] int BindTransactionHeader(const SchemaTransactionSet* schema,
                                            EdiSegment& segment) const;
    [[nodiscard]] int FillTrailer(Envelope header, const EdiSegment& headerSegment,
                                  EdiSegment& trailer, int count) const;

    EdiDelimiters delimiters_;
    std::optional<EdiDelimiters> delimitersBefore_;  // where the open interchange has its own
    ByteString version_;

private:
    // Whether NULs between the two end what TextIn gives.
    bool EndsText(std::string_view text, std::string_view behind) const;

    const StandardTable& table_;
    std::array<std::string_view, 6> tags_;
    std::array<std::uint32_t, 6> sketches_;  // of the tags
    ByteString namespaceUri_;
    bool checkQualifiers_ = false;
};

// A new handler; null for an unknown number.
std::unique_ptr<EdiStandard> MakeEdiStandard(StandardId id);
