// What the parser tells while it reads.
#pragma once

#include <string_view>

// The name of an element: «p:a» with p bound to "u" is {"u", "a", "p:a"}. In HTML mode the URI is
// empty and the local name is the whole name.
struct XmlName {
    std::string_view uri;
    std::string_view local;
    std::string_view qualified;
};

// A result other than 0 ends the parse with that code. Texts live only during the call, and a NUL
// follows each of them, so that `data()` is a C text. Handlers must neither feed nor reset the
// parser that calls them.
class XmlParserEvents {
public:
    // Character data comes in chunks: one or more a line, and each entity apart.
    virtual int OnText(std::string_view) { return 0; }
    virtual int OnComment(std::string_view) { return 0; }
    virtual int OnEndElement(const XmlName&, bool /*empty*/) { return 0; }
    virtual int OnEndPrefixMapping(std::string_view /*prefix*/) { return 0; }
    // A prefix without declaration that the settings ignore; the result counts for nothing.
    virtual int OnError(int /*code*/, std::string_view /*text*/) { return 0; }
    // The handler may put another text in place of the value.
    virtual int OnEvalEntity(std::string_view /*name*/, std::string_view& /*value*/) { return 0; }
    virtual int OnIgnorableWhitespace(std::string_view) { return 0; }
    // The inside of <!...>.
    virtual int OnMeta(std::string_view) { return 0; }
    // The inside of <?...?>, the XML declaration included.
    virtual int OnProcessingInstruction(std::string_view) { return 0; }
    // <![name[content]]>
    virtual int OnSpecialSection(std::string_view /*name*/, std::string_view /*content*/) {
        return 0;
    }
    // The attributes of the tag can be read from the parser during this call.
    virtual int OnStartElement(const XmlName&, bool /*empty*/) { return 0; }
    virtual int OnStartPrefixMapping(std::string_view /*prefix*/, std::string_view /*uri*/) {
        return 0;
    }

protected:
    ~XmlParserEvents() = default;
};
