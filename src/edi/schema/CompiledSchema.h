// Compiled schemas: the model of an XSD schema as a small XML document, saved as a DOM file.
//
// They load much faster than the XSD. Choices become loops, and notes, descriptions, aliases and
// positions are lost.
#pragma once

#include <string_view>

#include "edi/schema/SchemaSet.h"

// Reads the schema file as XSD, whatever its name. Codes and texts are those of the XSD loader and
// of XmlReader::WriteDomFile; nothing is written when the schema cannot be read.
[[nodiscard]] int CompileXsdSchema(std::string_view xsdPath, std::string_view outPath,
                                   const SchemaSettings& settings, ObjectBase* owner);
