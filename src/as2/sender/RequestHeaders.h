// The header lines of an outgoing message.
#pragma once

#include <string>
#include <string_view>

#include "as2/As2Agent.h"
#include "as2/sender/SenderOptions.h"

// 651 when the name or the value could end its line.
[[nodiscard]] int CheckHeader(std::string_view name, std::string_view value, ObjectBase& owner);
// Between double quotes, with a backslash before quotes and backslashes.
std::string QuotedParameter(std::string_view text);
// name="text", or for other than ASCII name*=UTF-8''percent%20escapes: partners that read headers
// as mail change 8-bit bytes, and then find the signature broken.
std::string TextParameter(std::string_view name, std::string_view text);

// Replaces `headers` by the lines of AS2, of the receipt that is asked for, and of the host. The
// host's headers that the HTTP client writes itself go to that.
[[nodiscard]] int BuildHeaderBlock(As2Agent& agent, const SenderOptions& options,
                                   std::string& headers);
