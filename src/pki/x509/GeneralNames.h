// Alternative names (RFC 5280, section 4.2.1.6), as texts like "dns:a.example,ip:192.0.2.1".
// These texts are for people: a name may hold a comma, so decisions are made on the elements.
#pragma once

#include "pki/asn1/DerWriter.h"

// From the SEQUENCE of names. Without prefixes they are joined with ", ".
[[nodiscard]] int GeneralNamesToText(std::string_view der, ByteString& text, bool withPrefixes);

// Write the whole extension from items that start with "email:", "uri:", "dns:", "rid:", "ip:" or
// "dirname:"; other items are passed over. 445 for an item that is not what its prefix says, and
// when no name is left.
int AppendSubjectAltNames(std::string_view text, DerWriter& writer);
[[nodiscard]] int EncodeSubjectAltNames(std::string_view text, ByteString& out);
