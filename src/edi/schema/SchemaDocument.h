// The XML document of a schema, as the loaders of the XML formats read it.
//
// Texts stay valid as long as the document. Elements are named without their prefixes.
#pragma once

#include <string>
#include <string_view>

#include "edi/schema/SchemaLoad.h"
#include "xml/XmlNodeRef.h"
#include "xml/XmlReader.h"

class SchemaDocument {
public:
    // The load is borrowed; its owner gets the texts of failures.
    explicit SchemaDocument(const SchemaLoad& load) : load_(load) {}

    // An XML file, or one that XmlReader::WriteDomFile wrote. `root` becomes its first element.
    [[nodiscard]] int Parse(const std::string& path, XmlNodeRef& root);
    [[nodiscard]] int LoadDomFile(const std::string& path, XmlNodeRef& root);

    std::string_view Name(const XmlNodeRef& element);
    std::string_view Text(const XmlNodeRef& element);
    int CountChildren(const XmlNodeRef& element);
    // Tells the elements apart.
    std::uint32_t Offset(const XmlNodeRef& element);

    // A missing attribute is the empty text.
    std::string_view Attribute(const XmlNodeRef& element, std::string_view name);
    std::string_view AttributeInAnyCase(const XmlNodeRef& element, std::string_view name);
    int Number(const XmlNodeRef& element, std::string_view name, int missing = 0);

    // Calls visit(child, name) for every child element, up to its first failure.
    template <class Visit>
    int ForEachChild(const XmlNodeRef& element, Visit visit) {
        XmlNodeRef child;
        for (int code = element.FirstChild(child); code == 0; code = child.NextSibling(child)) {
            RETURN_IF_ERROR(visit(child, Name(child)));
        }
        return 0;
    }

private:
    int Finish(int code, XmlNodeRef& root);

    const SchemaLoad& load_;
    XmlReader reader_;
};
