// A place in a document that stays where it is while others are looked at: loops over children hold
// one for each level. The document is borrowed. Removing elements moves those behind them.
#pragma once

#include <cstdint>
#include <string_view>

#include "xml/XmlDocument.h"

class XmlNodeRef {
public:
    XmlNodeRef() = default;
    // The selected element, or the root when none is selected.
    explicit XmlNodeRef(XmlDocument& document)
        : document_(&document), element_(document.Selection()) {}

    // Makes this the selected element, for all that the document tells about one. Every operation
    // below starts with it; on success the document selects what was found.
    int Select() const;

    // 207 when there is none; `node` is then unchanged. It may be this one.
    [[nodiscard]] int FirstChild(XmlNodeRef& node) const;
    [[nodiscard]] int NextSibling(XmlNodeRef& node) const;
    // Down by names between slashes, to the first child of each name; 208 when one is missing.
    [[nodiscard]] int SelectPath(std::string_view path, XmlNodeRef& node) const;
    [[nodiscard]] int RemoveChild(const XmlNodeRef& child) const;

    int GetAttributeCount() const;
    const char* GetAttributeName(int index) const;
    const char* GetAttributeValue(int index) const;

private:
    int Arrive(int code, XmlNodeRef& node) const;

    XmlDocument* document_ = nullptr;
    std::uint32_t element_ = 0;
};
