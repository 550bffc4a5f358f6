// Small questions about header texts. Types go by the parsed Content-Type, never by a word that
// stands somewhere in the headers.
#pragma once

#include <string>
#include <string_view>

// With a blank for every CR, LF and NUL.
std::string OneLine(std::string_view text);
// Takes the next line from the text; CR and LF each end one. False at the end.
bool NextNonEmptyLine(std::string_view& text, std::string_view& line);
// Every line ends with CR LF, and none is empty: more headers can follow.
std::string WithoutEmptyLines(std::string_view headers);

// These are empty when the block has no such field or parameter.
std::string HeaderValueOf(std::string_view headers, std::string_view field);
std::string ParameterOf(std::string_view headers, std::string_view field, std::string_view name);

bool IsCertificateExchange(std::string_view headers);
// What an AS2Sender verifies.
bool IsReceipt(std::string_view headers);
// A payload with attachments.
bool IsRelatedMultipart(std::string_view headers);
// S/MIME that names no kind, as RFC 8551 allows, or one that we do not know.
bool IsUnknownSmime(std::string_view headers);
