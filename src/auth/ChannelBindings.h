// What ties a login to the TLS connection that carries it.
#pragma once

#include <string_view>

#include "runtime/ByteString.h"

// "tls-server-end-point" (RFC 5929, section 4) for the server's certificate in DER. Fails with the
// code of the DER reader.
[[nodiscard]] int MakeEndPointBindings(std::string_view certificate, ByteString& bindings);
