// Segments and their values as EDI text. No value ever becomes structure: what cannot be written so
// that it is read back in its place fails, with a text for the owner (of the segment). What was
// appended before stays.
#pragma once

#include <string_view>

#include "edi/engine/segments/EdiDelimiters.h"
#include "edi/engine/segments/EdiSegment.h"
#include "runtime/ObjectBase.h"

inline constexpr Failure kNoRepeatDelimiter{
    1010,
    "A RepeatDelimiter must be set before starting a new document if repeated elements are used."};

enum class SegmentLayout {
    Delimited,
    X12Header,  // read before its delimiters are known: only two of them count, and none is escaped
    Hl7Header,  // its first element is the separator itself, the second names the others
    Record,     // no separators: fields have the lengths of their definitions
};

// Appends the value with its delimiters escaped. 1099 when there is one and the set has no release
// character, and for a NUL.
[[nodiscard]] int EscapeValue(std::string_view value, const EdiDelimiters& delimiters,
                              ObjectBase* owner, ByteString& out);
// The same, and filled to the minimum length as the data type wants it: identifiers and
// alphanumerics with spaces, numbers with zeros.
[[nodiscard]] int FormatValue(const SchemaElement* definition, std::string_view value,
                              const EdiDelimiters& delimiters, ObjectBase* owner, ByteString& out);
// The whole segment with its terminator. Without keepAll, empty parts at the ends are left out.
// kNoRepeatDelimiter or 1099 when it needs a separator that the set does not have. The binary
// element, by its position from 1, needs no escapes if the one before it gives its length.
[[nodiscard]] int RenderSegment(const EdiSegment& segment, const EdiDelimiters& delimiters,
                                SegmentLayout layout, bool keepAll, ByteString& out,
                                int binaryElement = 0);
