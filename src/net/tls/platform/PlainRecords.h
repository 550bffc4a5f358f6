// What the platform path reads for itself in the unprotected records of a first handshake.
// Both look only at the record with which the bytes start.
#pragma once

#include <optional>
#include <string_view>

#include "net/tls/TlsProtocol.h"

// The type of the first message, if this is a handshake record that whole messages fill exactly.
std::optional<HandshakeType> TlsHandshakeMessageType(std::string_view bytes);

// The first certificate of the first Certificate message, in the form of TLS 1.2 and older. Empty
// unless the record holds that message whole.
std::string_view FindServerCertificate(std::string_view bytes);
