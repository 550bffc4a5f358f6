// The small XML documents of AS2: certificate exchange, and what a sender keeps for later.
#pragma once

#include <string>
#include <string_view>

#include "xml/XmlReader.h"

// "<name>text</name>", with the text escaped.
std::string XmlElement(std::string_view name, std::string_view text);
std::string XmlEscaped(std::string_view text);

// A whole document, read tolerantly.
class As2XmlReader : public XmlReader {
public:
    [[nodiscard]] int ParseDocument(const ByteString& text);
    // Selects that element and takes its text, without the white space around it.
    [[nodiscard]] int ReadText(std::string_view path, ByteString& text);
};
