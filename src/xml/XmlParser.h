// The one XML reader of the library. Input arrives in blocks of any size; events and records come
// out as soon as they are complete, and are the same however the document was cut.
//
// In strict mode, the default, tags must balance and prefixes need a declaration. HTML mode has
// neither, and takes attributes without quotes or values and the text of SCRIPT elements as it is.
//
// The parser reads 8-bit text, in which characters beyond ASCII of UTF-8, UTF-16 and UTF-32 input
// are references (XmlInputDecoder). References are decoded while a document is built, or when the
// settings ask for it; else the events carry them as they are. Shift-JIS needs no mode of its own:
// no trail byte looks like markup.
//
// A parser is made and reset for every segment of the XML form of EDI: both cost what was used, not
// what could be.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "xml/ResourceTable.h"
#include "xml/XmlDocument.h"
#include "xml/XmlInputDecoder.h"
#include "xml/XmlParserEvents.h"

struct XmlParserSettings {
    bool preserveWhitespace = false;   // keep it at both ends of character data
    bool validateLessThanSign = true;  // in strict mode, a "<" that starts no markup is an error
    bool htmlComments = false;         // comments end at "-->" only, and "<![" opens a declaration
    bool ignoreBadAttributePrefixes = true;  // report them by OnError instead of failing
    bool ignoreBadElementPrefixes = true;
    bool includeUnknownPrefixes = false;  // keep an ignored prefix in the local name
    bool allowMoreThanOneRoot = true;     // these two hold while a document is built
    bool allowTextOutsideRoot = true;
    bool allowLeadingDigit = false;  // digits may start names
    bool decodeReferences = false;   // for the events too, not only while a document is built
    bool disableEvalEntityEvent = false;
    bool keepOriginalText = true;  // the whole input, for GetOriginalText
    std::uint32_t codePage = 0;    // into which references are decoded
};

class XmlParser : public XmlDocument {
public:
    XmlParserSettings settings;

    bool IsStrict() const { return strict_; }
    // HTML mode builds no document and keeps no text.
    void SetStrict(bool strict);
    // Building turns strict mode on; with it, the original text is kept, and not without.
    void SetBuildDOM(bool build);
    void SetEvents(XmlParserEvents* events) { events_ = events; }

    // An unknown name means bytes that are taken as they are. Holds for all documents, while a
    // document that names its encoding decides for itself alone.
    void SetEncoding(std::string_view name);
    void SetDocumentEncoding(std::string_view name) { decoder_.SetEncoding(name); }
    const char* GetEncodingName() const { return decoder_.EncodingName(); }

    // Reports pending character data and expects a new document. Settings stay.
    void Reset();
    // The same without a report, but overwrites the texts first: for keys. A text that grew piece
    // by piece has left copies behind.
    void Wipe();
    // After a failure, these return its code until the next reset; so they do after an event
    // handler ended the parse. ErrorText() says more.
    [[nodiscard]] int Feed(std::string_view bytes);
    // 306 while the encoding is UTF-16.
    [[nodiscard]] int FeedText(const char* text);
    // Reports what is pending and checks that the document was complete.
    [[nodiscard]] int Finish(bool markupRequired);
    const char* ErrorText() const { return errorText_.Data(); }

    // The attributes of the tag during OnStartElement, of the selected element at other times. In
    // HTML mode a name keeps its prefix.
    int GetAttributeCount() const;
    const char* GetAttributeName(int index) const;
    const char* GetAttributeValue(int index) const;

    // The names of the open elements, as in /a/b/c. In HTML mode there are none.
    std::string OpenPath() const;

    // The input of the selected element, with or without its tags. False when the text was not
    // kept or the element came from a file.
    bool GetOriginalText(bool withTags, std::string_view& text) const;

private:
    enum class State : std::uint8_t {
        // Up to EndTagName, the character data before the markup is still pending.
        Text,
        AfterTag,
        TextEntity,
        Markup,
        ElementName,
        EndTagName,
        AfterEndTagName,
        EndTagRest,
        Tag,
        AttributeName,
        AfterAttributeName,
        BeforeValue,
        QuotedValue,
        UnquotedValue,
        ValueEntity,
        Instruction,
        DeclarationStart,
        CommentStart,
        Comment,
        CommentEnd,
        HtmlComment,
        Declaration,
        DeclarationPart,
        SectionName,
        SectionContent,
        Count,
    };
    // Where things lie in the input. Nothing before `text` is needed any more.
    struct Marks {
        int position = 0;  // the next character to read
        int text = 0;      // pending character data, or the markup that is being read
        int line = 0;      // only white space lies between `text` and here
        int markup = 0;    // the "<" of the markup
        int nameEnd = 0;   // of an element, or of a special section
        int attribute = 0;
        int attributeEnd = 0;
        int value = 0;
        int entity = 0;  // an "&"
    };
    using Action = int (XmlParser::*)();
    static const Action kActions[static_cast<int>(State::Count)];

    // --- The states: XmlParserStates.cpp. Each reads on as far as it can. ---
    int ReadText();
    int ReadAfterTag();
    int ReadTextEntity();
    int ReadMarkup();
    int ReadElementName();
    int ReadEndTagName();
    int ReadAfterEndTagName();
    int ReadEndTagRest();
    int ReadTag();
    int ReadAttributeName();
    int ReadAfterAttributeName();
    int ReadBeforeValue();
    int ReadQuotedValue();
    int ReadUnquotedValue();
    int ReadValueEntity();
    int ReadInstruction();
    int ReadDeclarationStart();
    int ReadCommentStart();
    int ReadComment();
    int ReadCommentEnd();
    int ReadHtmlComment();
    int ReadDeclaration();
    int ReadDeclarationPart();
    int ReadSectionName();
    int ReadSectionContent();

    char CharAt(int position) const { return input_.Data()[position]; }
    std::string_view Slice(int begin, int end) const {
        return {input_.Data() + begin, static_cast<std::size_t>(end - begin)};
    }
    // Move on over characters of the classes, or up to one that is sought; false at the end of the
    // input.
    bool SkipWhile(unsigned classes);
    bool SkipUntil(unsigned classes);
    bool SkipTo(char character);
    bool SkipEntityName();
    void EnterText();
    void EnterAfterTag(bool startTag);
    unsigned NameStart() const;
    int FailAtAttributeName(char character);

    // --- What was read: XmlParserElements.cpp. ---
    struct ResolvedName : XmlName {
        int scope = -1;  // the declaration that its prefix stands for
    };
    int FlushLine(int lineFeed);
    int FlushText(int end);  // before markup: white space at the end is cut off
    int ReportText(std::string_view text);
    int AddText(std::string_view text);
    int ReportWhitespace(std::string_view text);
    int ReportComment(std::string_view text);
    int ReportMeta(std::string_view text);
    bool DecodesReferences() const { return buildDocument_ || settings.decodeReferences; }
    int ResolveEntity(std::string_view name, bool terminated);  // into entity_
    int DecodeEntity(std::string_view name, bool& decoded);
    int AddAttribute(std::string_view value);
    int DeclareNamespace(std::string_view prefix, std::string_view uri);
    int EndStartTag(bool empty);
    int AppendRecords(const ResolvedName& name, bool empty);
    int Resolve(std::string_view name, bool attribute, ResolvedName& resolved);
    int ReportUnknownPrefix(std::string_view prefix, bool attribute, ResolvedName& resolved);
    int EndElement(std::string_view written, bool empty);
    int CloseNamespaces();
    int EndInstruction(std::string_view text);
    void ApplyDeclaredEncoding(std::string_view instruction);
    int EndSection(std::string_view writtenName, std::string_view content);
    int DecodeSection(std::string_view content, ByteString& text);

    void ResetState();
    int FeedPiece(std::string_view bytes);
    void CompactInput();
    int CheckEnd(bool markupRequired);
    // Keeps the text of a failure and returns its code.
    int Fail(int code, std::string_view text) {
        (void)errorText_.Assign(text);
        return code;
    }
    int Fail(const Failure& failure) { return Fail(failure.code, failure.text); }
    int Stop(int code);
    // A copy of a piece of the input with a NUL behind it.
    int CopyText(std::string_view text, std::string_view& copy);

    struct Scope {
        int depth;             // of the element that declared it
        std::uint32_t record;  // in the document
    };

    bool strict_ = true;
    bool buildDocument_ = false;
    bool readingTag_ = false;  // OnStartElement runs
    bool inScript_ = false;    // of HTML
    bool textLost_ = false;    // a part of the input is gone
    bool afterStartTag_ = false;
    char delimiter_ = 0;  // the quote of a value, or what ends a part of a declaration
    State state_ = State::Text;
    int failure_ = 0;
    Marks marks_;
    XmlParserEvents* events_ = nullptr;
    XmlInputDecoder decoder_;
    XmlInputDecoder ownDecoder_;  // as SetEncoding left it, for the next document

    ByteString input_;
    // The references of the decoder, as long as they may lie in a CDATA section.
    std::vector<std::uint32_t> references_;
    ResourceTable attributes_;
    ResourceTable openElements_;     // name, and the text collected for the document
    ResourceTable namespaces_;       // prefix and URI of every declaration in scope
    std::vector<Scope> scopes_;      // beside the namespaces
    std::uint32_t firstRecord_ = 0;  // of the element whose tag is being read
    ByteString value_;               // of an attribute, up to its last entity
    ByteString entity_;              // the value of the last one
    ByteString blankText_;           // all that an element holds so far, when that is white space
    ByteString scratch_;
    ByteString errorText_;
};
