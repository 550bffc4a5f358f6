// Texts that show what a parse gave.
#pragma once

#include <string>
#include <string_view>

#include "xml/XmlNodeRef.h"
#include "xml/XmlParser.h"

// Every event as a line, with the attributes of start tags.
class EventLog : public XmlParserEvents {
public:
    explicit EventLog(XmlParser& parser) : parser_(parser) { parser.SetEvents(this); }

    std::string text;
    int endAt = 0;  // ends the parse at this event, by the code 4711

    int OnText(std::string_view text) override { return Add("text", {text}); }
    int OnComment(std::string_view text) override { return Add("comment", {text}); }
    int OnEndElement(const XmlName& name, bool empty) override {
        return Add(empty ? "end/" : "end", {name.uri, name.local, name.qualified});
    }
    int OnEndPrefixMapping(std::string_view prefix) override { return Add("unmap", {prefix}); }
    int OnError(int code, std::string_view text) override {
        return Add("error", {std::to_string(code), text});
    }
    int OnEvalEntity(std::string_view name, std::string_view& value) override {
        return Add("entity", {name, value});
    }
    int OnIgnorableWhitespace(std::string_view text) override { return Add("blank", {text}); }
    int OnMeta(std::string_view text) override { return Add("meta", {text}); }
    int OnProcessingInstruction(std::string_view text) override { return Add("pi", {text}); }
    int OnSpecialSection(std::string_view name, std::string_view content) override {
        return Add("section", {name, content});
    }
    int OnStartElement(const XmlName& name, bool empty) override {
        std::string line(name.qualified);
        for (int i = 0; i < parser_.GetAttributeCount(); ++i) {
            line +=
                std::string(" ") + parser_.GetAttributeName(i) + "=" + parser_.GetAttributeValue(i);
        }
        return Add(empty ? "start/" : "start", {name.uri, name.local, line});
    }
    int OnStartPrefixMapping(std::string_view prefix, std::string_view uri) override {
        return Add("map", {prefix, uri});
    }

private:
    int Add(std::string_view kind, std::initializer_list<std::string_view> parts) {
        text += kind;
        for (const std::string_view part : parts) {
            text += "|";
            text += part;
        }
        text += "\n";
        return ++count_ == endAt ? 4711 : 0;
    }

    XmlParser& parser_;
    int count_ = 0;
};

// The elements below the node, one a line: {URI}name, its attributes sorted by name, its text.
// White space is left out. Stops at the limit.
std::string OutlineOf(XmlDocument& document, std::size_t limit = 1 << 20);
