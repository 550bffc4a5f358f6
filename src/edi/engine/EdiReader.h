// Reads one EDI standard for the reader components: feeds its input to the parser, keeps the
// document tree, raises the events and answers what hosts ask about the current segment.
//
// While a parse runs, whatever would disturb it answers 1100: another parse, Reset and the choice
// of the standard. LoadSchema, settings and reads work in event handlers. What a handler returns
// never ends the parse.
//
// Sources: EdiReader.cpp (input and settings), ReaderEvents.cpp (what the parser reports),
// ReaderDocument.cpp (selecting and showing nodes).
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "edi/engine/DocumentTree.h"
#include "edi/engine/EdiEngine.h"
#include "edi/engine/EdiParser.h"
#include "edi/engine/EdiParserListener.h"

class EdiReader : public EdiEngine, private EdiParserListener {
public:
    EdiReader();
    ~EdiReader() override;

    [[nodiscard]] int SelectStandard(int id) override;
    [[nodiscard]] int Config(const ConfigSetting& request, ByteString& reply) override;

    // --- Input ---
    const ByteString& GetInputData() const { return *inputData_; }
    [[nodiscard]] int SetInputData(const char* text);
    const ByteString& GetInputFile() const { return inputFile_; }
    [[nodiscard]] int SetInputFile(const char* path) { return inputFile_.AssignStr(path); }

    // The file when one is named, else the data. Data goes on where the last call ended; a file
    // starts anew.
    [[nodiscard]] int Parse();
    [[nodiscard]] int Reset();
    // 1014 inside a segment, 1015 inside an envelope that should have a trailer.
    [[nodiscard]] int CheckEndOfInput();
    std::int64_t BytesParsed() const {
        return static_cast<std::int64_t>(parser_.BytesParsed(parsingFile_));
    }

    // --- The document ---
    int GetBuildDom() const { return static_cast<int>(buildDom_); }
    void SetBuildDom(int mode);
    const DocumentTree& Tree() const { return tree_; }
    const ByteString& GetXPath() const { return path_; }
    [[nodiscard]] int SetXPath(const char* path);
    [[nodiscard]] int HasXPath(const char* path, bool& found);
    [[nodiscard]] int TrySelectPath(const char* path, bool& found);
    // The tree as indented text, valid until the next listing.
    [[nodiscard]] int DumpAll(const char*& text);
    // The segment behind the selected node; without a tree that of the latest event; else null.
    EdiSegment* CurrentSegment();
    bool UsesSchemaIds() const { return useSchemaId_; }
    const char* FullSegment() const { return parser_.FullSegment().c_str(); }

private:
    static const struct SettingRow kSettings[];
    template <bool EdiParser::*kFlag>
    int ConfigParserFlag(const ConfigSetting& request, ByteString& reply);
    template <char EdiDelimiters::*kDelimiter>
    int ConfigDelimiter(const ConfigSetting& request, ByteString& reply);
    template <bool EdiReader::*kFlag>
    int ConfigReaderFlag(const ConfigSetting& request, ByteString& reply);
    int ConfigHasXPath(const ConfigSetting& request, ByteString& reply);
    int ConfigPrintTree(const ConfigSetting& request, ByteString& reply);

    // --- EdiParserListener ---
    int StartInterchange(EdiSegment& header) override;
    int EndInterchange(EdiSegment& trailer) override;
    int StartFunctionalGroup(EdiSegment& header) override;
    int EndFunctionalGroup(EdiSegment& trailer) override;
    int StartTransaction(EdiSegment& header) override;
    int EndTransaction(EdiSegment& trailer) override;
    int StartLoop(std::string_view name) override;
    int EndLoop() override;
    int Segment(EdiSegment& segment) override;
    int ResolveSchema(const EdiStandard& standard, std::string_view transactionType,
                      std::shared_ptr<const SchemaTransactionSet>& schema) override;

    bool BuildsTree() const { return buildDom_ != BuildDom::Nothing; }
    void OpenLevel(DomNodeKind kind, bool& isOpen, EdiSegment& header);
    int CloseLevel(DomNodeKind kind, bool& isOpen, EdiSegment& trailer, const char* missing,
                   ByteString& controlNumber);
    int ReportMissingControlNumber(const EdiSegment& segment, std::string_view text,
                                   std::string_view interchangeCode = "000");

    int CheckBusy();
    int ParseData();
    int ParseFile();
    int FeedFile();
    void ResetParseState();
    int SelectPath(std::string_view path, bool& found);

    std::shared_ptr<const ByteString> inputData_;  // a running parse holds on to its own
    ByteString inputFile_;
    ByteString encoding_{"ASCII"};
    ByteString path_;
    BuildDom buildDom_ = BuildDom::Document;
    bool busy_ = false;
    bool parsingFile_ = false;
    bool interchangeOpen_ = false;
    bool groupOpen_ = false;
    bool transactionOpen_ = false;
    bool resolveXPathOnSet_ = false;
    bool useSchemaId_ = false;
    bool preserveWhitespace_ = false;
    DocumentTree tree_;
    EdiSegment selectedSegment_;         // read from the selected node
    EdiSegment* lastSegment_ = nullptr;  // of the latest event, the parser's own
    EdiParser parser_;
};
