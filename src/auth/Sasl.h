// The SASL mechanisms that have one response and no state. `output` becomes that response in
// base64, on one line; it is as secret as the password.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// RFC 4616. The authorization id may be empty.
[[nodiscard]] int SaslPlainResponse(std::string_view user, std::string_view password,
                                    std::string_view authorizationId, ByteString& output);
// The token may come with or without "Bearer ".
[[nodiscard]] int SaslXoauth2Response(std::string_view user, std::string_view token,
                                      ByteString& output);
