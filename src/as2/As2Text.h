// Small tools for the headers, names and ids of AS2 messages.
#pragma once

#include <string>
#include <string_view>

#include "runtime/ByteString.h"

inline constexpr char kAs2FromHeader[] = "AS2-From";
inline constexpr char kAs2ToHeader[] = "AS2-To";
inline constexpr char kAs2VersionHeader[] = "AS2-Version";
inline constexpr char kFeaturesHeader[] = "EDIINT-Features";

// --- Header values. ---

// Between quotes, with escapes, if it has a blank, a backslash or a quote; else as it is.
[[nodiscard]] int AppendHeaderValueQuoted(std::string_view value, ByteString& out);
// Both undo that. For the empty value the first leaves `out` as it is, and the second empties it.
[[nodiscard]] int UnquoteHeaderValue(std::string_view value, ByteString& out);
[[nodiscard]] int UnquoteHeaderText(std::string_view value, ByteString& out);
// Replaces `out` by that parameter of the value, or empties it.
[[nodiscard]] int GetHeaderValueParameter(std::string_view value, std::string_view name,
                                          ByteString& out);
// Without one "<" in front and one ">" behind.
std::string_view WithoutAngleBrackets(std::string_view id);
// The Content-Type of a header block, without its parameters and in lower case.
std::string MediaTypeOf(std::string_view headers);
// The text with the CR LFs that it lacks to end with an empty line.
std::string WithEmptyLine(std::string_view headers);

// A new GUID, "@", and the domain with "_" for all that a message id may not hold, dots too.
[[nodiscard]] int NewMessageIdAt(std::string_view domain, ByteString& id);

// --- Names of files. ---

// For an AS2 name, a message id or an Etag: separators, control bytes and a leading dot become %XX.
std::string EscapeFileName(std::string_view text);
// Replaces `out` by the SHA-1 of the text, in lower-case hex.
[[nodiscard]] int HashLogName(std::string_view text, ByteString& out);
// Appends the ASCII letters, digits, "_" and "-" of the text.
[[nodiscard]] int SanitizeFileNameText(std::string_view text, bool stopsAtDot, ByteString& out);

// --- For logs and events. ---

// Asterisks for its password.
std::string MaskedUrl(std::string_view url);
// The same for headers that hold a URL, and for the values of Authorization, Proxy-Authorization,
// Cookie and Set-Cookie.
std::string MaskSecretHeaders(std::string_view headers);
