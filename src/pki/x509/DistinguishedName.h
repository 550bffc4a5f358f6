// The names of subjects and issuers, in DER and as texts like `CN=host, O="Smith, Jones"`.
// Of an RDN with several values only the first one counts.
#pragma once

#include "pki/asn1/DerWriter.h"
#include "runtime/lists/PackedStringList.h"

// Texts that are not in the table are given back. Short names count in any case.
std::string_view AttributeOidToShortName(std::string_view oid);
std::string_view AttributeShortNameToOid(std::string_view name);

// With `inner`, the first and the last character don't count.
bool NeedsDnQuoting(std::string_view value, bool inner = false);
// Appends a name that is shown to a host: a zero byte, where a C text would end, becomes `\00`.
[[nodiscard]] int AppendNameText(std::string_view name, ByteString& out);

// A BMPString becomes UTF-8 (434 when it is malformed); other strings keep their bytes.
[[nodiscard]] int DistinguishedNameToText(std::string_view der, ByteString& text);
// The first common name, neither quoted nor escaped; empty when there is none.
[[nodiscard]] int FindCommonName(std::string_view der, ByteString& value);

// The form in which names are compared: whatever their order, spacing and spelling of keys.
// A text that is no name gives 0 and the empty text, so two of those prove nothing by being equal.
[[nodiscard]] int NormalizeDistinguishedName(std::string_view text, ByteString& out);

// Fills the list with identifier, value, identifier, value and so on.
[[nodiscard]] int SplitDistinguishedName(std::string_view text, PackedStringList& pairs);
// One RDN, with the type of string that suits the identifier and the value, which is UTF-8.
int EncodeNameAttribute(std::string_view oid, std::string_view value, DerWriter& writer);
// 445 for a key that is neither a short name nor a dotted identifier.
int EncodeNameFromText(std::string_view text, DerWriter& writer);
