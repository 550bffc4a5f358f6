// The one reader of parameters, as in `multipart/signed; micalg=sha-256; boundary="a;b"`.
//
// Names are compared whole and without regard to case, and the first of two counts. In a quoted
// string only \" and \\ are escapes, so that the backslashes of a path stay. What has no "=" is
// passed over: a text may start with its main value. Code pages are those of CodePages.h.
#pragma once

#include <string_view>

#include "mime/headers/CodePages.h"
#include "runtime/ByteString.h"

struct HeaderParameter {
    std::string_view name;  // trimmed, with the "*" marks of RFC 2231
    std::string_view text;  // between "=" and the separator, as written
    bool hasBlankAtEquals = false;
};

// Takes the next parameter from the text; false at its end.
bool NextHeaderParameter(std::string_view& text, HeaderParameter& parameter, char separator = ';');

// Where a value without quotes ends, besides at a ";".
enum class UnquotedValue { EndsAtBlank, KeepsBlanks };

// The value at the start of the text behind "name=": unfolded, without quotes and escapes.
[[nodiscard]] int TakeParameterValue(std::string_view text, ByteString& value,
                                     UnquotedValue unquoted = UnquotedValue::EndsAtBlank);

struct ParameterValue {
    ByteString text;
    bool found = false;
    bool isRfc2231 = false;  // extended or continued, which goes before a plain one of its name
};

// Looks a parameter up. The sections of RFC 2231 are joined and converted into the code page.
[[nodiscard]] int FindHeaderParameter(std::string_view parameters, std::string_view name,
                                      ParameterValue& value, int codePage = kNoCodePage,
                                      UnquotedValue unquoted = UnquotedValue::EndsAtBlank);
// The same for a text that people read, such as a file name: encoded words are decoded too. `value`
// stays as it is when there is no such parameter.
[[nodiscard]] int FindDecodedParameter(std::string_view parameters, std::string_view name,
                                       int codePage, ByteString& value);
// The boundary of a Content-Type; empty when it has none, or blanks at its "=" that are not
// allowed. Whoever cuts a body into parts asks here, so that all of them see the same parts.
[[nodiscard]] int FindBoundary(std::string_view parameters, bool allowBlanks, ByteString& boundary);

// Rewrites a list as plain parameters with quoted values, separated by "; ". `isRfc2231` tells
// whether one of them was extended or continued.
[[nodiscard]] int DecodeContinuedParameters(std::string_view parameters, ByteString& out,
                                            int codePage, bool& isRfc2231, char separator = ';');
// Decodes charset'language'percent%20escapes in place. A text without a known charset is taken to
// be in `sourceCodePage`; a known one is stored there.
[[nodiscard]] int DecodeRfc2231Value(ByteString& text, int targetCodePage, int& sourceCodePage);
