// The login of RFC 2195, for SMTP, POP and IMAP.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// Challenge and response are base64.
[[nodiscard]] int CramMd5Response(std::string_view challenge, std::string_view user,
                                  std::string_view password, ByteString& response);
