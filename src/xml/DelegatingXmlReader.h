// A reader whose events go to a handler, which may end the parse by its result.
#pragma once

#include "xml/XmlReader.h"

class DelegatingXmlReader : public XmlReader {
public:
    // The handler is borrowed.
    explicit DelegatingXmlReader(XmlParserEvents* handler = nullptr) : handler_(handler) {}

protected:
    XmlParserEvents* Listener() override { return handler_; }

private:
    XmlParserEvents* handler_;
};
