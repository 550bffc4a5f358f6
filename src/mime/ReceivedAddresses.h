// The address fields of received mail. A name in them is a stranger's text: decoded, it may hold
// quotes, brackets and commas, and pass for another sender. So a field is taken apart first, then
// the names are decoded, and one that could be read as more than a name is written back between
// quotes.
#pragma once

#include <functional>
#include <string_view>

#include "mime/AddressList.h"

// Appends the decoded text.
using WordDecoder = std::function<int(ByteString& out, std::string_view text)>;

// Appends the name as it is shown, without control characters.
[[nodiscard]] int DecodeDisplayName(ByteString& out, std::string_view name,
                                    const WordDecoder& decode);

// Adds the addresses of a field to the list, with decoded names, and replaces `text` by the whole
// field, in which any parser finds the same addresses. What needs no change stays as written.
[[nodiscard]] int ReadAddressField(std::string_view field, int kind, const WordDecoder& decode,
                                   AddressList& list, ByteString& text);
