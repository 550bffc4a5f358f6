#include "as2/As2Xml.h"

#include "runtime/text/TextHelpers.h"
#include "xml/XmlEscape.h"

std::string XmlEscaped(std::string_view text) {
    ByteString escaped;
    if (XmlEscape(text, escaped) != 0) {
        throw std::bad_alloc();
    }
    return std::string(escaped.View());
}

std::string XmlElement(std::string_view name, std::string_view text) {
    const std::string tag = std::string(name) + ">";
    return "<" + tag + XmlEscaped(text) + "</" + tag;
}

int As2XmlReader::ParseDocument(const ByteString& text) {
    Parser().SetBuildDOM(true);
    PrepareParse(true);
    RETURN_IF_ERROR(ParseString(text.Data()));
    return Finish(true);
}

int As2XmlReader::ReadText(std::string_view path, ByteString& text) {
    RETURN_IF_ERROR(SetXPath(path));
    return text.Assign(Trimmed(Parser().GetText()));
}
