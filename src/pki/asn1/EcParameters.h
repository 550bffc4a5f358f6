// The curve of a key, as certificates and key files name it (SEC 1, section C.2).
#pragma once

#include <string_view>

#include "crypto/publickey/KeyParts.h"

// Sets the curve id from an identifier (-1 for an unknown one), or from the numbers of P-256, P-384
// or P-521 written out (446 for others). Any other element changes nothing.
[[nodiscard]] int DecodeEcParameters(std::string_view der, EcKeyParts& parts);
