// The one reader of header fields, for MIME, mail and HTTP, and the look-ups that stand on it.
//
// Lines end with CR LF or LF; a line that starts with a blank or a TAB continues the field above
// (a fold). Nothing here fails on bad input, and every walk takes linear time. Where a block holds
// a field twice, the first one counts.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Views into the header text. Folds stay in them.
struct HeaderField {
    std::string_view text;        // all lines of the field, without the last line end
    std::string_view name;        // trimmed; the whole text without a colon; empty for a stray fold
    std::string_view value;       // behind the colon and the white space that follows it
    std::string_view mainValue;   // the value up to its first ";"
    std::string_view parameters;  // what follows that ";"
    bool hasColon = false;

    // The main value, and "; " with the parameters when there are any.
    [[nodiscard]] int AppendFullValue(ByteString& out) const;
};

// Takes the next line with its continuations from the text, also an empty one. False at the end.
bool NextHeaderLine(std::string_view& text, HeaderField& field);
// The same, passing over what is no "name: value". A name with nothing at all behind its colon, not
// even a line end, ends the walk.
bool NextHeaderField(std::string_view& text, HeaderField& field);
// The first field of that name, in any case.
bool FindHeaderField(std::string_view headers, std::string_view name, HeaderField& field);
// The full value of that field; `value` stays as it is when there is none.
[[nodiscard]] int GetHeaderParameter(std::string_view headers, std::string_view name,
                                     ByteString& value);

// Whether the text is not empty and every line in it is empty or a field with a printable name.
bool IsHeaderBlock(std::string_view text);
// Whether such a block stands before the first CR LF CR LF.
bool HasMimeHeaders(std::string_view buffer);

// The text without what stands in parentheses, trimmed.
[[nodiscard]] int StripComments(std::string_view text, ByteString& out);
// Makes a received name safe inside a folder: control characters, separators and what some systems
// forbid become "_", and so do the names "." and "..".
void SanitizeFileName(ByteString& name);
