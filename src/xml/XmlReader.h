// Reads XML for the rest of the library: texts, files and host streams, with error texts, settings
// and events.
//
// Owners set up the parser themselves: Parser().SetBuildDOM(true) gives a document, which is then
// read through the parser (names, texts, paths) or through an XmlNodeRef.
//
//     XmlReader reader;
//     reader.Parser().SetBuildDOM(true);
//     RETURN_IF_ERROR(reader.ParseFile(path));
//     RETURN_IF_ERROR(reader.SetXPath("/schema/element[@name='Order']"));
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/ObjectBase.h"
#include "runtime/io/HostStream.h"
#include "runtime/io/StreamAdapter.h"
#include "xml/XmlParser.h"

class XmlReader : public ObjectBase, protected XmlParserEvents {
public:
    XmlParser& Parser() { return parser_; }
    const XmlParser& Parser() const { return parser_; }

    // Keeps the settings of the parser and the document that was read.
    void Reset();
    // Every parse starts with this; with `reset`, a new document starts too.
    void PrepareParse(bool reset);
    // Overwrites the document and every text taken from it.
    void Wipe();

    // Adds to the present document and doesn't end it: whoever holds a whole document calls
    // PrepareParse(true) before and Finish(true) after.
    [[nodiscard]] int ParseString(const char* text);
    // A whole document. 302 when the file cannot be opened.
    [[nodiscard]] int ParseFile(std::string_view name) { return ParseStream(name, nullptr, false); }
    // Reads the stream when the name is empty.
    [[nodiscard]] int ParseStream(std::string_view fileName, HostStream* stream, bool closeStream);
    [[nodiscard]] int Finish(bool check);

    [[nodiscard]] int SetXPath(std::string_view path);
    bool HasXPath(std::string_view path) { return parser_.HasXPath(path); }

    // Of the selected element or, during a start tag event, of that tag. Null, with 101, 102, 105
    // or 106 as the last error, for a bad index. A text lives until the next call.
    const char* GetAttributeName(int index);
    const char* GetAttributeValue(int index);
    const char* GetChildName(int index);  // from 0; with its prefix
    const char* GetChildText(int index);
    // By name without prefix, in any case; null when it is missing.
    const char* GetAttribute(std::string_view name) const;
    // A missing attribute is the empty text, or 107 while ErrorOnEmptyAttr is set.
    [[nodiscard]] int GetRequiredAttribute(std::string_view name, ByteString& value);

    // The input of the selected element, with or without its tags; null and 214 when it is gone.
    const char* GetSubTree() { return GetOriginalText(true, subTree_); }
    const char* GetContents() { return GetOriginalText(false, contents_); }

    [[nodiscard]] int WriteDomFile(std::string_view path);
    [[nodiscard]] int LoadDomFile(std::string_view path);

    const SettingTable& GetSettingTable() const override;

protected:
    // Who hears the parser; null spares it the work.
    virtual XmlParserEvents* Listener() { return Sink() == nullptr ? nullptr : this; }

private:
    int Report(int code);  // with the parser's text
    int ReadStream(StreamAdapter& stream);
    std::size_t DetectEncoding(std::string_view start);
    bool CheckAttributeIndex(int index);
    int SelectChild(int index);
    const char* GetOriginalText(bool withTags, ByteString& text);

    int ConfigCodePage(const ConfigSetting& request, ByteString& reply);
    int ConfigEncoding(const ConfigSetting& request, ByteString& reply);
    int ConfigSubTree(const ConfigSetting& request, ByteString& reply);
    int ConfigContents(const ConfigSetting& request, ByteString& reply);

    int OnText(std::string_view text) override;
    int OnComment(std::string_view text) override;
    int OnEndElement(const XmlName& name, bool empty) override;
    int OnEndPrefixMapping(std::string_view prefix) override;
    int OnError(int code, std::string_view text) override;
    int OnEvalEntity(std::string_view name, std::string_view& value) override;
    int OnIgnorableWhitespace(std::string_view text) override;
    int OnMeta(std::string_view text) override;
    int OnProcessingInstruction(std::string_view text) override;
    int OnSpecialSection(std::string_view name, std::string_view content) override;
    int OnStartElement(const XmlName& name, bool empty) override;
    int OnStartPrefixMapping(std::string_view prefix, std::string_view uri) override;

    bool errorOnEmptyAttribute_ = false;
    XmlParser parser_;
    ByteString subTree_;
    ByteString contents_;
    ByteString childName_;
    ByteString entityValue_;
};

// The events as a sink sees them.
extern const EventType kXmlTextEvent;
extern const EventType kXmlCommentEvent;
extern const EventType kXmlEndElementEvent;
extern const EventType kXmlEndPrefixMappingEvent;
extern const EventType kXmlEvalEntityEvent;
extern const EventType kXmlIgnorableWhitespaceEvent;
extern const EventType kXmlMetaEvent;
extern const EventType kXmlProcessingInstructionEvent;
extern const EventType kXmlSpecialSectionEvent;
extern const EventType kXmlStartElementEvent;
extern const EventType kXmlStartPrefixMappingEvent;
