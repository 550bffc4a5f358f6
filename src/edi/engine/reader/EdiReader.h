// Reads one EDI standard for the reader components: keeps the document tree and answers what hosts
// ask about the current segment.
//
// Sources: EdiReader.cpp (input, tree and settings), ReaderDocument.cpp (selecting and showing
// nodes).
#pragma once

#include <cstdint>
#include <string_view>

#include "edi/engine/EdiInputEngine.h"
#include "edi/engine/reader/DocumentTree.h"

class EdiReader : public EdiInputEngine {
public:
    EdiReader();
    ~EdiReader() override;

    [[nodiscard]] int SelectStandard(int id) override;
    const SettingTable& GetSettingTable() const override;

    // --- Input ---
    // The file when one is named, else the data. Data goes on where the last call ended; a file
    // starts anew.
    [[nodiscard]] int Parse();
    [[nodiscard]] int Reset();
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
    EdiSegment* CurrentSegment() {
        if (const DomNode* node = tree_.Selected()) {
            return node->Segment() == nullptr ? nullptr : &selectedSegment_;
        }
        return BuildsTree() ? nullptr : lastSegment_;
    }
    bool UsesSchemaIds() const { return useSchemaId_; }
    const std::string& FullSegment() const { return parser_.FullSegment(); }

private:
    template <char EdiDelimiters::*kDelimiter>
    int ConfigDelimiter(const ConfigSetting& request, ByteString& reply);
    int ConfigConvertToXml(const ConfigSetting& request, ByteString& reply);
    int ConfigHasXPath(const ConfigSetting& request, ByteString& reply);
    int ConfigPrintTree(const ConfigSetting& request, ByteString& reply);

    // --- EdiParserListener: each adds to the tree first, so that a handler finds it there ---
    int StartInterchange(EdiSegment& header) override;
    int EndInterchange(EdiSegment& trailer) override;
    int StartFunctionalGroup(EdiSegment& header) override;
    int EndFunctionalGroup(EdiSegment& trailer) override;
    int StartTransaction(EdiSegment& header) override;
    int EndTransaction(EdiSegment& trailer) override;
    int StartLoop(std::string_view name) override;
    int EndLoop() override;
    int Segment(EdiSegment& segment) override;
    void TellEndOfMessage() override;

    bool BuildsTree() const { return buildDom_ != BuildDom::Nothing; }
    void OpenLevel(DomNodeKind kind, EdiSegment& header);
    void CloseLevel(DomNodeKind kind, EdiSegment& trailer);

    int ParseData();
    int ParseFile();
    int FeedFile();
    void ResetDocument();
    int SelectPath(std::string_view path, bool& found);

    ByteString encoding_{"ASCII"};
    ByteString path_;
    BuildDom buildDom_ = BuildDom::Document;
    bool parsingFile_ = false;
    bool resolveXPathOnSet_ = false;
    bool useSchemaId_ = false;
    bool preserveWhitespace_ = false;
    int openLoops_ = 0;
    int toldLoops_ = 0;  // how many of them, from the outermost on, have raised their end already
    DocumentTree tree_;
    EdiSegment selectedSegment_;         // read from the selected node
    EdiSegment* lastSegment_ = nullptr;  // of the latest event, the parser's own
};
