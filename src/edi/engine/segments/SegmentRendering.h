// Segments and their values as EDI text.
#pragma once

#include <string_view>

#include "edi/engine/segments/EdiDelimiters.h"
#include "edi/engine/segments/EdiSegment.h"
#include "runtime/ObjectBase.h"

// Appends the value with its delimiters escaped. 1099, with a text for the owner, when there is one
// and the set has no release character; what was written before stays.
[[nodiscard]] int EscapeValue(std::string_view value, const EdiDelimiters& delimiters,
                              ObjectBase* owner, ByteString& out);
// As the data type wants it: identifiers and alphanumerics are filled with spaces, numbers with
// zeros up to the minimum length.
[[nodiscard]] int FormatValue(const SchemaElement* definition, std::string_view value,
                              const EdiDelimiters& delimiters, ObjectBase* owner, ByteString& out);
// One repetition. Without keepAll, empty components at the end are left out.
[[nodiscard]] int RenderElementValue(const EdiElement& element, const EdiDelimiters& delimiters,
                                     bool keepAll, ObjectBase* owner, ByteString& out);
// The whole segment with its terminator, from the given element on: the first element of an HL7
// header is the separator itself.
[[nodiscard]] int RenderSegment(const EdiSegment& segment, const EdiDelimiters& delimiters,
                                int firstElement, bool keepAll, ByteString& out);
