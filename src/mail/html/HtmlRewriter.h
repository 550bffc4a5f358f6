// Reads the HTML of a mail: rewrites its references to local files as "cid:" references, lists
// those files, and derives the plain text. It opens no file, and takes its input in any cutting.
#pragma once

#include <string>
#include <vector>

#include "xml/ResourceTable.h"
#include "xml/XmlParser.h"
#include "xml/XmlParserEvents.h"

struct HtmlImage {
    ByteString file;  // as the HTML names it
    ByteString contentId;
    ByteString contentType;
    ByteString data;  // goes before the file
};

struct HtmlContent {
    ByteString html;
    ByteString plainText;
    std::vector<HtmlImage> images;  // at most ResourceTable::kMaxCount
    ResourceTable linkedFiles;      // path and content id
};

// Letters and digits stay; every other byte becomes its value in decimal.
std::string MakeContentIdText(std::string_view path);
bool IsImageFileName(std::string_view path);
std::string_view ContentTypeForExtension(std::string_view path);

class HtmlRewriter : private XmlParserEvents {
public:
    struct Options {
        bool convertsDataUris = false;
        std::uint32_t codePage = 0;  // into which character references are decoded
    };
    // What is wrong without ending the work.
    struct Warning {
        int code;
        std::string text;
    };

    // Adds to the content, which must outlive it.
    HtmlRewriter(const Options& options, HtmlContent& content);
    virtual ~HtmlRewriter() = default;

    [[nodiscard]] int Feed(std::string_view bytes) { return parser_.Feed(bytes); }
    // Before the first bytes of a file are fed: a byte order mark in them names its encoding.
    void DetectEncoding(std::string_view firstBytes);
    [[nodiscard]] int Finish() { return parser_.Finish(false); }

    const char* ErrorText() const { return parser_.ErrorText(); }
    const std::vector<Warning>& Warnings() const { return warnings_; }

private:
    enum class Reference { None, Picture, Link, Background, Base };

    int OnText(std::string_view text) override;
    int OnComment(std::string_view text) override;
    int OnEndElement(const XmlName& name, bool empty) override;
    int OnError(int code, std::string_view text) override;
    int OnEvalEntity(std::string_view name, std::string_view& value) override;
    int OnIgnorableWhitespace(std::string_view text) override;
    int OnMeta(std::string_view text) override;
    int OnProcessingInstruction(std::string_view text) override;
    int OnSpecialSection(std::string_view name, std::string_view content) override;
    int OnStartElement(const XmlName& name, bool empty) override;

    static Reference ReferenceOf(std::string_view element, std::string_view attribute);
    int WriteAttribute(std::string_view element, std::string_view name, std::string_view value);
    std::string RewriteValue(Reference reference, std::string_view value, bool isFileUrl);
    std::string ContentIdFor(std::string_view path) const;
    std::string ConvertDataUri(std::string_view uri);
    void AddImage(HtmlImage image);
    std::string DecodeReferences(std::string_view text) const;
    int AppendPlainBlank();

    const Options options_;
    HtmlContent& content_;
    XmlParser parser_;
    bool inPre_ = false;
    bool inCode_ = false;
    std::string baseHref_;
    std::vector<Warning> warnings_;
};
