// The names of the XML form of EDI, which its documents and the XSD generated for them share. The
// functions append to their text.
#pragma once

#include <string_view>

#include "edi/schema/SchemaModel.h"
#include "runtime/ByteString.h"

// What precedes a name that does not begin with a letter or "_".
inline constexpr char kSegmentNamePrefix = 'S';  // also of loops
inline constexpr char kElementNamePrefix = '_';

// Whether MakeXmlName would leave the name as it is.
bool IsXmlName(std::string_view name);
// Replaces what XML does not allow in names by "_". An empty name stays empty.
[[nodiscard]] int MakeXmlName(std::string_view name, char prefix, ByteString& out);
// Makes the view one of such a name. The buffer is used when that has to differ.
[[nodiscard]] int UseXmlName(std::string_view& name, char prefix, ByteString& buffer);
// Whether documents call the element of that id so, as it is or as an XML name.
bool IsElementNameOf(std::string_view name, std::string_view id);
// The element around a transaction: TX-, version, -, document type; "TX-NoSchema" without schema.
[[nodiscard]] int TransactionSetName(const SchemaTransactionSet* schema, ByteString& out);
// The same for the transaction set that the node belongs to.
[[nodiscard]] int FindTransactionSetName(const SchemaNode* node, ByteString& out);
